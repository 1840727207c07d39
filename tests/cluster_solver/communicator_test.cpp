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
    EXPECT_EQ(ranks.agree(-1 - own_rank()), -1);

    Array<double> values(own_rank() == 0 ? 5 : 0, 1.5);
    const i64 failures = starve(last, [&] { return cluster::status_of_failures([&] { ranks.replicate(values); }); });
    EXPECT_EQ(failures, last > 0);
    EXPECT_EQ(values, Array<double>(5, 1.5));
}

TEST(Communicator, PartsOfUnequalLengthArrive)
{
    const Communicator ranks = Communicator::of_handle(world());
    const i64 unit = 30000, own = own_rank();  // long enough for sends to wait for their receivers
    std::vector<i64> start(1, 0), in_start(1, 0);
    for (i64 r = 0; r < rank_count(); ++r)
        start.push_back(start.back() + r * unit), in_start.push_back((r + 1) * own * unit);
    std::vector<i64> all(start.back()), part(own * unit), back(start.back()), in(in_start.back());
    std::iota(all.begin(), all.end(), 0);
    std::iota(part.begin(), part.end(), start[own]);

    ranks.gather(part.data(), own * unit, back.data(), start.data());
    EXPECT_TRUE(own != 0 || back == all);
    ranks.all_to_all(all.data(), start.data(), in.data(), in_start.data());
    for (i64 r = 0; r < rank_count(); ++r) EXPECT_TRUE(std::equal(part.begin(), part.end(), in.begin() + in_start[r]));
}

TEST(Communicator, GroupsSumOnTheirOwn)
{
    const Communicator group = Communicator::of_handle(world()).split(own_rank() % 2);
    EXPECT_EQ(group.rank(), own_rank() / 2);
    std::complex<float> value(1, 2);
    group.sum_at(group.size() - 1, &value, 1);
    EXPECT_EQ(value, std::complex<float>(1, 2) * float(group.rank() == group.size() - 1 ? group.size() : 1));
}

TEST(Communicator, RefusesAHandleOfNoRanks)
{
    const int32_t handle = MPI_Comm_c2f(MPI_COMM_NULL);
    EXPECT_EQ(cluster::status_of_failures([&] { Communicator::of_handle(&handle); }), -1);
}

}  // namespace
}  // namespace vok::test
