/*
 * Tests triangular solves with one right-hand side against results that `System` works out in
 * double precision. `solves_of` pairs descriptors and operations with their expected vectors, and
 * `expect_solved` runs one such solve on a handle and compares. Hints come first, then `optimize`,
 * then the solves; as a solve is right without preparation too, tests also ask the handle whether
 * an analysis exists. The remaining tests follow NaN through the rows, compare bits across numbers
 * of threads, let memory run out at each point of `optimize`, and check the status of bad calls.
 */
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/task_arena.h>

#include "core/testing.h"
#include "sweep_systems.hpp"

namespace vok::test {
namespace {

constexpr i32 triangular = VOK_SPARSE_TRIANGULAR;
constexpr Descr lower_triangle{triangular, lower, non_unit};

// One call and its result. `expected` already includes `alpha`, so it is compared without further
// scaling.
struct Solve {
    i32 operation;
    Descr descr;
    Exact alpha;
    ExactVector expected = {};
};

// A unit hint is prepared before the other one of its triangle: hints are taken from the latest to the first.
template <class T> std::vector<Solve> solves_of(const System& a, const ExactVector& x)
{
    std::vector<Solve> solves;
    for (const i32 diag : {non_unit, unit})
        for (const i32 operation : operations)
            for (Descr descr : {Descr{triangular, lower, 0},
                                {VOK_SPARSE_BLOCK_TRIANGULAR, upper, 0},
                                {diag == unit ? VOK_SPARSE_BLOCK_DIAGONAL : VOK_SPARSE_DIAGONAL, 0, 0}}) {
                descr.diag = diag;
                // The factor alternates while the descriptors come in threes, so a descriptor
                // meets both factors: the lower triangle is solve 0 with a factor of 1, and solve
                // 3 with the other.
                const Exact alpha = solves.size() % 2 ? value<T>(2.5, -1) : T(1);
                // Starting from zeros, the relaxation step is an exact solve for these types. The
                // block types count as plain ones here, because each entry is a block of its own
                // in a matrix stored by entries.
                solves.push_back(
                    {operation, descr, alpha, a.as(operation, descr).relaxed(alpha * x, ExactVector(x.size()))});
            }
    return solves;
}

template <class T, class I>
void expect_solved(const sparse::Handle<I>* handle, const Solve& solve, const ExactVector& x, bool in_place = false)
{
    SCOPED_TRACE(testing::Message() << solve.operation << ' ' << solve.descr.type << ' ' << solve.descr.mode << ' '
                                    << solve.descr.diag);
    // The right-hand side is a fresh copy in each call, so a solve in place doesn't disturb the
    // vector that the next solve starts from.
    std::vector<T> rhs = rounded<T>(x), y = spoilt<T>(i64(x.size()));
    // In place, both pointers passed below are the same, and the solve overwrites what it reads.
    std::vector<T>& result = in_place ? rhs : y;
    ASSERT_EQ(
        api::trsv(as<T>, solve.operation, rounded<T>({solve.alpha})[0], handle, solve.descr, rhs.data(), result.data()),
        0);
    expect_exact(result, solve.expected);
}

template <class Pair> struct Trsv : testing::Test {
};
TYPED_TEST_SUITE(Trsv, SweepTypes);

TYPED_TEST(Trsv, SolvesWithAndWithoutPreparation)
{
    using T = typename TypeParam::Value;
    using I = typename TypeParam::Index;
    // The second way is the full case. The last two differ from it in one thing each, 3 calls
    // instead of 4 and 80 instead of 81 for memory, and either is enough to leave out the
    // analysis. The first sets no hints at all.
    const struct {
        i32 threads, calls, memory;
        uint32_t family;
        bool tidy;
    } ways[] = {{8, 0, 81, wide_family, false},   {8, 4, 81, wide_family, true},  {3, 4, 81, wide_family, false},
                {8, 4, 81, narrow_family, false}, {1, 4, 81, wide_family, false}, {8, 3, 81, wide_family, true},
                {8, 4, 80, wide_family, true}};
    for (const Sample& sample : samples(is_complex<T>)) {
        const ExactVector x = random_vector<T>(sample.system.size(), 2);
        // Computed once per sample, since the expected results don't depend on the way.
        const std::vector<Solve> solves = solves_of<T>(sample.system, x);
        for (const auto& way : ways) {
            SCOPED_TRACE(testing::Message() << sample.name << ", way " << &way - ways);
            // Stays in force for the rest of the round, so preparation and solves run under the
            // same cap.
            const ThreadCap cap(way.threads);
            const SystemHandle<T, I> a(sample.system, way.tidy, way.family);
            api::set_memory_hint(a.get(), way.memory);
            for (const Solve& solve : solves)
                if (way.calls) api::set_trsv_hint(a.get(), solve.operation, solve.descr, I(way.calls));
            ASSERT_EQ(api::optimize(a.get()), 0);
            // The transposed solves are worth an analysis on one thread, too.
            const bool worth_it = way.calls > 3 && way.memory == VOK_SPARSE_MEMORY_AGGRESSIVE;
            // Both triangles must have an analysis, though the hints name them through different
            // descriptor types.
            for (const i32 fill : {lower, upper}) {
                const auto* const analysis = a.analysis(fill);
                ASSERT_EQ(analysis != nullptr, worth_it);
                const bool gains = analysis && analysis->schedule().gains_from_threads();
                // Small samples get an analysis as well, but none that gains from threads; nor
                // does one made under a cap of 1.
                EXPECT_EQ(gains, worth_it && sample.for_threads && way.threads > 1);
            }
            EXPECT_FALSE(a.handle->lower_part || a.handle->upper_part) << "nothing reads them";
            // The ways with 3 threads and with 1 solve in place, those with 8 into a separate
            // vector.
            for (const Solve& solve : solves) expect_solved<T>(a.get(), solve, x, way.threads < 8);
        }
    }
}

TYPED_TEST(Trsv, TakesHalfOfAGaussSeidelStep)
{
    using T = typename TypeParam::Value;
    using I = typename TypeParam::Index;
    for (const Sample& sample : samples(is_complex<T>)) {
        SCOPED_TRACE(sample.name);
        const ExactVector x = random_vector<T>(sample.system.size(), 2);
        for (const uint32_t family : {narrow_family, wide_family}) {
            // Each family gets one form of the arrays: the wide one tidy, the narrow one untidy.
            const SystemHandle<T, I> a(sample.system, family == wide_family, family);
            // Only the Gauss-Seidel step is announced, with the whole symmetric matrix; no hint
            // mentions a triangular solve.
            api::set_symgs_hint(a.get(), as_is, {VOK_SPARSE_SYMMETRIC, full, non_unit}, I(many_calls));
            ASSERT_EQ(api::optimize(a.get()), 0);
            for (const i32 fill : {lower, upper}) {
                // Expected from the triangular type, because `System::as` would mirror a symmetric
                // triangle into a whole matrix, while a solve with that descriptor takes the one
                // triangle alone.
                const ExactVector y =
                    sample.system.as(as_is, {triangular, fill, non_unit}).relaxed(x, ExactVector(x.size()));
                expect_solved<T>(a.get(), {as_is, {VOK_SPARSE_SYMMETRIC, fill, non_unit}, 1, y}, x);
            }
        }
    }
}

// What was prepared for the transpose of the lower triangle doesn't serve the triangle itself. New hints for few calls
// get nothing in its place, while the upper triangle keeps what it has.
TEST(TrsvHints, FewCallsOfAnotherSideReplaceMany)
{
    System system = random_pattern(70, 70, 5);
    system.give_values(false);
    const ExactVector x = random_vector<double>(70, 2);
    const SystemHandle<double, i32> a(system, true);
    // With 100 calls announced for each triangle, both get an analysis for the transpose.
    for (const i32 fill : {lower, upper})
        api::set_trsv_hint(a.get(), VOK_SPARSE_TRANSPOSE, {triangular, fill, non_unit}, many_calls);
    ASSERT_EQ(api::optimize(a.get()), 0);
    // One call each, fewer than the 4 from which an analysis is made above, and only for the lower
    // triangle.
    for (const i32 operation : {i32(VOK_SPARSE_TRANSPOSE), as_is})
        api::set_trsv_hint(a.get(), operation, lower_triangle, 1);
    ASSERT_EQ(api::optimize(a.get()), 0);
    // Checked before the solve, which would give the right result either way.
    EXPECT_TRUE(a.analysis(upper) && !a.analysis(lower));
    expect_solved<double>(
        a.get(), {as_is, lower_triangle, 1, system.as(as_is, lower_triangle).relaxed(x, ExactVector(x.size()))}, x);
}

// Blocks of 3 x 3 by rows: the block types take whole blocks, the triangular one cuts through those on the diagonal.
TEST(TrsvFormats, SolveAsTheirDescriptorSays)
{
    System system = random_pattern(30, 30, 8);
    system.give_values(false);
    const ExactVector x = random_vector<double>(30, 2);
    const SystemHandle<double, i32> a(system, true);
    const auto coo = owned<i32>([&](auto** to) { return api::convert_coo(a.get(), as_is, to); });
    const auto csc = owned<i32>([&](auto** to) { return api::convert_csc(a.get(), as_is, to); });
    const auto bsr =
        owned<i32>([&](auto** to) { return api::convert_bsr(a.get(), 3, VOK_SPARSE_ROW_MAJOR, as_is, to); });
    // The same entries in four formats, so one set of expected results serves them all.
    for (sparse::Handle<i32>* handle : {coo.get(), csc.get(), bsr.get(), a.get()}) {
        api::set_trsv_hint(handle, as_is, lower_triangle, many_calls);
        api::set_symgs_hint(handle, as_is, lower_triangle, many_calls);  // leaves nothing for solves, and harms none
        ASSERT_EQ(api::optimize(handle), 0);
        // For blocks of 3 x 3 the block types mean another matrix than for single entries, so the
        // block handle is given only the triangular type here and is tested with the others below.
        for (const Solve& solve : solves_of<double>(system, x))
            if (handle != bsr.get() || solve.descr.type == triangular) expect_solved<double>(handle, solve, x);
    }
    for (const Descr descr : {Descr{25, lower, non_unit}, {25, upper, non_unit}, {26, 0, non_unit}}) {
        System blocks = system;
        // Keeps what the block types take. In row 4, column 5 shares the diagonal block and stays
        // for each of them; column 2 lies in an earlier block and stays only for the lower block
        // triangle.
        for (i64 i = 0; i < 30; ++i)
            std::erase_if(blocks.rows[i], [&](const auto& entry) {
                return entry.first / 3 != i / 3 && (descr.type == 26 || (entry.first < i) != (descr.mode == lower));
            });
        // Runs the other way round: `x` is the wanted solution, and the right-hand side is the
        // product with it. A relaxation step solves no full diagonal blocks, so it can't supply
        // the result here.
        expect_solved<double>(bsr.get(), {as_is, descr, 1, x}, blocks.times(x));
        std::vector<double> y(30);
        // Block types aren't solved with the transpose on this handle, and the refusal is status
        // 6.
        EXPECT_EQ(api::trsv(as<double>, VOK_SPARSE_TRANSPOSE, 1, bsr.get(), descr, y.data(), y.data()), 6);
    }
}

// The NaN comes from a missing diagonal entry. Rows that don't depend on it share chunks and slices with rows that do.
TEST(TrsvValues, NanReachesOnlyTheRowsThatDependOnIt)
{
    for (Sample& sample : samples(false)) {
        if (!sample.for_threads) continue;
        // For the 8640 rows of the first sample this is row 4333, far from both ends, so that NaN
        // can spread in either direction of solving.
        const i64 n = sample.system.size(), bad = n / 2 + 13;
        // The first and the last row lose their diagonal too, which tests the ends of the sweep.
        for (const i64 row : {i64(0), bad, n - 1}) sample.system.rows[row].erase(row);
        // For a column, `% (n - 1) == 0` holds just for 0 and n - 1, and likewise for a row.
        // Clearing both keeps the NaN of the end rows from spreading to the others.
        for (i64 i = 0; i < n; ++i)  // the first row and the last are alone
            std::erase_if(sample.system.rows[i],
                          [&](const auto& entry) { return entry.first % (n - 1) == 0 || i % (n - 1) == 0; });
        for (const uint32_t family : {narrow_family, wide_family})
            for (const i32 fill : {lower, upper}) {
                const ThreadCap cap(8);
                const SystemHandle<double, i32> a(sample.system, true, family);
                const Descr descr{triangular, fill, non_unit};
                // With zeros on the right, a row that depends on no missing diagonal gives zero,
                // so NaN can't come from large values.
                const std::vector<double> x(n, 0.0);
                std::vector<double> plain(n), prepared(n);
                // Solved before any hint is set; this result is the reference for which rows have
                // to be NaN.
                api::trsv(as<double>, as_is, 1, a.get(), descr, x.data(), plain.data());
                api::set_trsv_hint(a.get(), as_is, descr, many_calls);
                ASSERT_EQ(api::optimize(a.get()), 0);
                // Without an analysis both solves would take the same path, and comparing them
                // would show nothing.
                ASSERT_TRUE(a.analysis(fill));
                api::trsv(as<double>, as_is, 1, a.get(), descr, x.data(), prepared.data());
                EXPECT_TRUE(std::isnan(prepared[bad]));
                for (i64 i = 0; i < n; ++i)
                    ASSERT_EQ(std::isnan(prepared[i]), std::isnan(plain[i])) << sample.name << ' ' << i;
            }
    }
}

TEST(TrsvThreads, SweepsEndWithTheSameBitsWhereverTheyRun)
{
    System system = ragged_grid();
    system.give_values(false);
    const std::vector<double> x = random_values<double>(system.size());
    const auto repeat = [&](i32 prepared_for) {
        // Each run has its own handle, and so has each of those running side by side below.
        const SystemHandle<double, i32> a(system, true);
        {
            // The inner scope ends this cap before the rounds set theirs, so the number of threads
            // prepared for and the number solving are independent.
            const ThreadCap cap(prepared_for);
            for (const i32 operation : {as_is, i32(VOK_SPARSE_TRANSPOSE)})
                api::set_trsv_hint(a.get(), operation, lower_triangle, many_calls);
            ASSERT_EQ(api::optimize(a.get()), 0);
            ASSERT_TRUE(a.analysis(lower));
        }
        std::vector<double> first[2];
        for (int round = 0; round < 200; ++round) {
            // The first two rounds use one thread, one for each operation. After that, pairs of
            // rounds share a number from 2 to 8: rounds 2 and 3 have 3 threads, 12 and 13 have 8,
            // and 14 and 15 are back at 2.
            const ThreadCap cap(round < 2 ? 1 : 2 + round / 2 % 7);
            std::vector<double> y = spoilt<double>(system.size());
            api::trsv(as<double>, as_is + round % 2, 1, a.get(), lower_triangle, x.data(), y.data());
            // Kept from one thread, separately for both operations, as the later rounds take turns
            // in the same way.
            if (round < 2) first[round] = y;
            // Exact equality without tolerance, so the order of additions within a row must not
            // depend on the threads. A NaN left over from `spoilt` would fail as well, since it
            // never equals itself.
            ASSERT_TRUE(y == first[round % 2]) << round;
        }
    };
    repeat(8);
    repeat(32);
    // Here the surrounding arena has fewer threads than the solves are prepared for.
    for (const int threads : {1, 2}) tbb::task_arena(threads).execute([&] { repeat(8); });
    // Four runs that may overlap in time, each from inside a parallel loop.
    tbb::parallel_for(0, 4, [&](int) { repeat(8); });
}

TEST(TrsvStages, LeaveAHandleThatSolvesWhenMemoryEnds)
{
    System system = grid(48, 18, 10, false);
    system.give_values(false);
    const ExactVector x = random_vector<double>(system.size(), 2);
    const Solve solve{as_is, lower_triangle, 1, system.as(as_is, lower_triangle).relaxed(x, ExactVector(x.size()))};
    const ThreadCap cap(3);
    // Untidy, so that preparation meets unsorted rows and entries in two parts.
    const SystemHandle<double, i32> stored(system, false);
    // Grants one more allocation each time until `optimize` succeeds, so the failure moves through
    // each of its allocations in turn.
    for (i64 allowed = 0, status = -1; status != 0; ++allowed) {
        // A fresh copy for each round, made while memory is still available, so that only
        // `optimize` can fail and nothing remains from the round before.
        const auto a = owned<i32>([&](auto** to) { return api::copy(stored.get(), general, to); });
        api::set_trsv_hint(a.get(), as_is, lower_triangle, many_calls);
        vok_core_test_fail_allocations_after(allowed);
        status = api::optimize(a.get());
        vok_core_test_fail_allocations_after(-1);
        // Status 0 counts only together with an analysis, so that success can't hide one given up
        // for lack of memory.
        ASSERT_TRUE(status == 2 || status == 5 || (status == 0 && sparse::analysis_of<double>(*a, lower))) << status;
        // Also runs after a failed `optimize`, when the handle must still solve correctly.
        expect_solved<double>(a.get(), solve, x);
    }
}

TEST(TrsvStatus, TellsTheFirstThingThatIsWrong)
{
    const SystemHandle<double, i32> square(random_pattern(4, 4, 1), true), wide(random_pattern(4, 5, 1), true),
        announced(random_pattern(4, 4, 1), true);
    const SystemHandle<float, i32> single(random_pattern(4, 4, 1), true);
    const auto by_columns =
        owned<i32>([&](auto** to) { return api::convert_bsr(square.get(), 2, VOK_SPARSE_COLUMN_MAJOR, as_is, to); });
    // This handle is prepared for a Gauss-Seidel step with the lower triangle, not for a solve.
    api::set_symgs_hint(announced.get(), as_is, {21, lower, non_unit}, many_calls);
    ASSERT_EQ(api::optimize(announced.get()), 0);
    // Many cases have more than one fault, and the status tells which is noticed first. The wide
    // matrix is refused for its general type with 6, but with the symmetric type for its shape
    // with 3. On the announced handle, only the very operation and descriptor of the hint give 5;
    // another operation or a unit diagonal gives 6, as on a handle without hints.
    const struct {
        const sparse::Handle<i32>* matrix;
        i32 operation;
        Descr descr;
        i32 status;
    } cases[] = {{nullptr, 9, {19, 0, 0}, 1},
                 {square.get(), 13, {20, 0, 0}, 3},
                 {wide.get(), 10, {20, 0, 0}, 6},
                 {square.get(), 10, {27, 40, 50}, 3},
                 {square.get(), 10, {23, 43, 50}, 3},
                 {square.get(), 10, {23, 40, 52}, 3},
                 {square.get(), 10, {24, 42, 50}, 3},
                 {square.get(), 10, {21, 40, 50}, 6},
                 {wide.get(), 10, {21, 40, 50}, 3},
                 {single.get(), 10, {23, 40, 50}, 6},
                 {by_columns.get(), 10, {23, 40, 50}, 6},
                 {announced.get(), 10, {21, 40, 50}, 5},
                 {announced.get(), 11, {21, 40, 50}, 6},
                 {announced.get(), 10, {21, 40, 51}, 6}};
    for (const auto& c : cases) {
        // Five entries suit the widest matrix here. The 7s show that a refused call leaves the
        // result alone.
        std::vector<double> x(5, 1.0), y(5, 7.0);
        EXPECT_EQ(api::trsv(as<double>, c.operation, 1, c.matrix, c.descr, x.data(), y.data()), c.status) << &c - cases;
        EXPECT_EQ(y, std::vector<double>(5, 7.0));
    }
    // A triangular type with the mode `full` names no triangle. The stage called directly with
    // this hint has to refuse it, and the next line hands the same hint to a matrix of blocks.
    api::set_trsv_hint(square.get(), as_is, {23, full, non_unit}, many_calls);
    EXPECT_EQ(api::optimize_csr_trsv(square.get(), square.handle->trsv_hints, nullptr), 6);
    EXPECT_EQ(api::optimize_csr_trsv(by_columns.get(), square.handle->trsv_hints, nullptr), 6);
    EXPECT_EQ(vok_sparse_optimize_bsr_trsv_i4(nullptr), 1);
}

}  // namespace
}  // namespace vok::test
