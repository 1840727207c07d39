/*
 * Checks agreement on a status, replication, gathers, scatters, exchanges, sums and broadcasts
 * among the ranks, and the refusal of bad handles. The ranks make the same collective calls in the
 * same order, so what holds on one rank only is a condition inside an expectation, not a branch
 * around a call. Expected values follow from rank numbers and counts alone. The message tests
 * share the global cluster::longest_message, which their fixture sets and puts back.
 */
#include "layer/cluster_solver/communicator.hpp"

#include <numeric>

#include "cluster_solver/ranks.hpp"

namespace vok::test {
namespace {

using cluster::Communicator;

TEST(Communicator, AllHearOfTheFirstFailure)
{
    const Communicator ranks = Communicator::of_handle(world());
    const int last = rank_count() - 1;
    EXPECT_EQ(ranks.agree(0), 0);
    EXPECT_EQ(ranks.agree(own_rank() == last ? -4 : 0), -4);
    // Each rank brings a status of its own, rank 2 for instance -3, and all must get that of rank
    // 0.
    EXPECT_EQ(ranks.agree(-1 - own_rank()), -1);

    Array<double> values(own_rank() == 0 ? 5 : 0, 1.5);
    const i64 failures = starve(last, [&] { return cluster::status_of_failures([&] { ranks.replicate(values); }); });
    // Rank 0 has its five values already, so a single rank needs no memory and nothing fails.
    EXPECT_EQ(failures, last > 0);
    EXPECT_EQ(values, Array<double>(5, 1.5));
}

// Whole, and in pieces that end within the parts.
struct Messages : testing::TestWithParam<i64> {
    void SetUp() override { cluster::longest_message = GetParam(); }
    void TearDown() override { cluster::longest_message = usual; }

    const i64 usual = cluster::longest_message;
    const Communicator ranks = Communicator::of_handle(world());
    const i64 unit = 30000, own = own_rank();  // long enough for sends to wait for their receivers
};
INSTANTIATE_TEST_SUITE_P(Pieces, Messages, testing::Values(cluster::longest_message, 100'000));

std::vector<i64> counting(i64 first, i64 count)
{
    std::vector<i64> numbers(count);
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

TEST_P(Messages, PartsOfUnequalLengthArrive)
{
    // Rank r's part has r * unit numbers, so rank 0 has none. With four ranks `start` is 0, 0,
    // 30000, 90000, 180000, and on rank 2 `in_start` rises by 60000.
    std::vector<i64> start(1, 0), in_start(1, 0);
    for (i64 r = 0; r < rank_count(); ++r) {
        start.push_back(start.back() + r * unit);
        in_start.push_back((r + 1) * own * unit);
    }
    const std::vector<i64> all = counting(0, start.back()), part = counting(start[own], own * unit);

    for (const int root : {0, rank_count() / 2}) {
        std::vector<i64> gathered(own == root ? all.size() : 0), scattered(part.size());
        ranks.gather(part.data(), own * unit, gathered.data(), root);
        EXPECT_TRUE(own != root || gathered == all);
        ranks.scatter(gathered.data(), scattered.data(), own * unit, root);
        EXPECT_TRUE(scattered == part);
    }
    std::vector<i64> in(in_start.back());
    // All ranks send from the same numbers, so each receives its own part once from every rank.
    ranks.all_to_all(all.data(), start.data(), in.data(), in_start.data());
    for (i64 r = 0; r < rank_count(); ++r) EXPECT_TRUE(std::equal(part.begin(), part.end(), in.begin() + in_start[r]));
}

TEST_P(Messages, AreSummedAndBroadcast)
{
    const int last = rank_count() - 1;
    std::vector<i64> at_last = counting(own, unit), everywhere = at_last, sums(unit);
    // Rank r brings r + i at place i. With four ranks, place 10 sums to 4 * 10 + 6 = 46.
    for (i64 i = 0; i < unit; ++i) sums[i] = rank_count() * i + rank_count() * last / 2;
    ranks.sum_at(last, at_last.data(), unit);
    // The sum may appear at `last` only; the other ranks keep what they passed.
    EXPECT_TRUE(at_last == (own == last ? sums : counting(own, unit)));
    ranks.broadcast(at_last.data(), unit, last);
    ranks.sum_everywhere(everywhere.data(), unit);
    EXPECT_TRUE(at_last == sums && everywhere == sums);
}

TEST(Communicator, GroupsSumOnTheirOwn)
{
    const Communicator group = Communicator::of_handle(world()).split(own_rank() % 2);
    // Ranks 0, 2 and 4 become 0, 1 and 2 of the even group.
    EXPECT_EQ(group.rank(), own_rank() / 2);
    std::complex<float> value(1, 2);
    group.sum_at(group.size() - 1, &value, 1);
    EXPECT_EQ(value, std::complex<float>(1, 2) * float(group.rank() == group.size() - 1 ? group.size() : 1));
}

TEST(Communicator, RefusesAHandleOfNoRanks)
{
    MPI_Comm freed;
    MPI_Comm_dup(MPI_COMM_SELF, &freed);
    // Both numbers are taken before the communicator is freed, since MPI_Comm_free sets `freed` to
    // MPI_COMM_NULL.
    const int32_t handles[] = {MPI_Comm_c2f(MPI_COMM_NULL), MPI_Comm_c2f(freed)};
    MPI_Comm_free(&freed);
    const ReturnedErrors errors;
    for (const int32_t handle : handles)
        EXPECT_EQ(cluster::status_of_failures([&] { Communicator::of_handle(&handle); }), VOK_PDS_BAD_ARGUMENT);
}

TEST(Communicator, TellsThatAHandleIsOfAnotherMpi)
{
    const int32_t first_of_others = 0;
    testing::internal::CaptureStderr();
    const int32_t status = cluster::status_of_failures([&] { Communicator::of_handle(&first_of_others); });
    EXPECT_NE(testing::internal::GetCapturedStderr().find("mpicxx.mpich"), std::string::npos);
    EXPECT_EQ(status, VOK_PDS_BAD_ARGUMENT);
}

}  // namespace
}  // namespace vok::test
