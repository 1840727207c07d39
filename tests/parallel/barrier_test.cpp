// Threads that wait for each other, and share the update of a triangle.
#include "layer/parallel/barrier.hpp"

#include <vok/core_service.h>

#include <functional>
#include <thread>

#include "core/testing.h"
#include "layer/blas/rank_k_team.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Each member needs a thread of its own, since members wait for each other. All are joined before
// the return, so the body may refer to the caller's variables.
void run_together(i64 members, const std::function<void(i64 member)>& body)
{
    std::vector<std::thread> threads;
    for (i64 member = 0; member < members; ++member) threads.emplace_back(body, member);
    for (std::thread& thread : threads) thread.join();
}

TEST(Barrier, NobodyGoesAheadOfTheOthers)
{
    constexpr int steps = 300;
    for (const i64 members : {1, 2, 4, 5}) {
        Barrier barrier(members);
        std::vector<int> done(size_t(members), 0);  // plain values: the barrier must make them visible
        run_together(members, [&](i64 member) {
            for (int step = 1; step <= steps; ++step) {
                done[size_t(member)] = step;
                // The first wait lets nobody read before all have written this step. The second
                // lets nobody write the next step while others still compare.
                barrier.wait(member);
                for (const int other : done) ASSERT_EQ(other, step);
                barrier.wait(member);
            }
        });
    }
}

template <class T> class TeamUpdate : public testing::Test {
protected:
    // Allocations work again even if a test ends early.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }
};
TYPED_TEST_SUITE(TeamUpdate, ValueTypes);

TYPED_TEST(TeamUpdate, GivesTheWholeTriangle)
{
    using T = TypeParam;
    // Two extra rows in each column, compared like the rest, would show writes beyond the
    // triangle.
    const i64 n = 30, k = 200, ldc = n + 2;
    const auto a = random_values<T>(n * k, 1);
    const auto before = random_values<T>(ldc * n, 2);
    for (const char uplo : {'U', 'L'})
        for (const i64 members : {1, 2, 5})
            for (const i64 allocations : {-1, 0}) {
                auto c = before, expected = before;
                core::syrk(uplo, 'N', n, k, T(2), a.data(), n, T(3), expected.data(), ldc);
                // All members share this one description and write to the same `c`.
                const blas::RankK<T, T> update{uplo, n, k, T(2), {'N', a.data(), n}, T(3), c.data(), ldc};
                blas::UpdateTeam<T> team(members);
                // Set after the team is built, so that just the update itself has to manage
                // without memory; -1 lets allocations succeed.
                vok_core_test_fail_allocations_after(allocations);
                // The number of threads must be the one the team was made for, each with its own
                // member number.
                run_together(members, [&](i64 member) { blas::update_in_team(update, team, member, "SYRK"); });
                vok_core_test_fail_allocations_after(-1);
                expect_near(c, expected, tolerance<T>(2 * k));
            }
}

}  // namespace
}  // namespace vok::test
