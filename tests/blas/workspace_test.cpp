// The kernels' workspaces where there are many threads, little memory or a program that ends.
#include <vok/core_blas.h>

#include <sys/resource.h>

#include <atomic>
#include <barrier>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>

#include "support.hpp"

namespace vok::test {
namespace {

// Whether as many threads as said get the right product at the same time. One of them calls `prepare` when all of
// them are there.
template <class Prepare> bool multiply_at_once(i64 threads, const Prepare& prepare)
{
    constexpr i64 n = 100, k = 10'000;
    const std::vector<double> ones(size_t(n * k), 1);
    std::vector<std::vector<double>> products(size_t(threads), std::vector<double>(n * n));
    std::barrier start(threads, [&]() noexcept { prepare(); });
    std::vector<std::jthread> running;
    for (auto& product : products)
        running.emplace_back([&] {
            start.arrive_and_wait();
            core::gemm('N', 'N', n, n, k, 1.0, ones.data(), n, ones.data(), k, 0.0, product.data(), n);
        });
    running.clear();
    const std::vector<double> expected(n * n, double(k));
    return std::count(products.begin(), products.end(), expected) == threads;
}

// Each call is long enough to be interrupted, so that most of them are under way at once.
TEST(Workspaces, ServeAnyNumberOfThreads)
{
    EXPECT_TRUE(multiply_at_once(900, [] {}));
}

// Eight workspaces don't fit.
TEST(Workspaces, AreSharedWhereMemoryIsShort)
{
    const auto multiply = [] {
        const bool right = multiply_at_once(8, [] {
            rlim_t pages = 0;
            std::ifstream("/proc/self/statm") >> pages;
            const rlim_t limit = pages * 4096 + (rlim_t(300) << 20);
            const rlimit limits{limit, limit};
            setrlimit(RLIMIT_AS, &limits);
        });
        std::_Exit(right ? 0 : 1);
    };
    EXPECT_EXIT(multiply(), testing::ExitedWithCode(0), "");
}

#ifndef __SANITIZE_ADDRESS__  // which maps terabytes
TEST(Workspaces, AreOnlyMappedForCalls)
{
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_EQ(std::system(("ulimit -v 120000; '" + program + "' --gtest_list_tests >/dev/null").c_str()), 0);
}
#endif

TEST(Workspaces, StayWhenTheProgramEndsDuringACall)
{
    const auto end_early = [] {
        constexpr i64 n = 300;
        static std::atomic<i64> calls = 0;
        static double a[n * n];
        for (int thread = 0; thread < 4; ++thread)
            std::thread([] {
                for (std::vector<double> c(n * n);; ++calls)
                    core::gemm('N', 'N', n, n, n, 1.0, a, n, a, n, 0.0, c.data(), n);
            }).detach();
        while (calls < 8) std::this_thread::yield();
        std::exit(0);
    };
    for (int round = 0; round < 5; ++round) EXPECT_EXIT(end_early(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace vok::test
