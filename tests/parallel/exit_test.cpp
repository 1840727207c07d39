// Programs whose main returns while some of their threads still compute, as servers end.
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

void multiply()
{
    constexpr i64 n = 100;
    const std::vector<double> a(n * n, 1);
    std::vector<double> c(n * n);
    threaded::gemm('N', 'N', n, n, n, 1.0, a.data(), n, a.data(), n, 0.0, c.data(), n);
}

// The status of a program that ends after so many microseconds.
int status_after(int time)
{
    const pid_t child = fork();
    if (child == 0) {
        alarm(20);
        const auto serve = [] {
            for (;;) multiply();
        };
        const auto serve_by_new_threads = [] {
            for (;;) std::thread(multiply).join();
        };
        std::thread(serve).detach();
        std::thread(serve_by_new_threads).detach();
        usleep(useconds_t(time));
        std::exit(0);
    }
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

TEST(Exit, ThreadsMayStillCompute)
{
    int died = 0;
    for (int round = 0; round < 300; ++round) died += status_after(300 + 20 * round) != 0;
    EXPECT_EQ(died, 0);
}

}  // namespace
}  // namespace vok::test
