// Programs whose main returns while some of their threads still compute, as servers end.
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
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

// The status of a program that ends after so many microseconds. Then it still has text for a pipe that is full until we
// read, so that its threads go on without any static objects.
int status_after(int time)
{
    static char text[1 << 18];  // more than a pipe takes
    int output[2];
    if (pipe(output) != 0) return -1;
    const pid_t child = fork();
    if (child == 0) {
        alarm(20);
        dup2(output[1], STDOUT_FILENO);
        close(output[0]);
        close(output[1]);
        std::setvbuf(stdout, text, _IOFBF, sizeof text);
        std::fprintf(stdout, "%*c", int(sizeof text) - 1, '.');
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
    close(output[1]);
    usleep(useconds_t(time + 5000));
    while (read(output[0], text, sizeof text) > 0) {
    }
    close(output[0]);
    int status = -1;
    waitpid(child, &status, 0);
    return status;
}

#ifdef __SANITIZE_ADDRESS__
constexpr int rounds = 20;  // each looks for leaks, which takes half a second
#else
constexpr int rounds = 200;
#endif

TEST(Exit, ThreadsMayStillCompute)
{
    int died = 0;
    for (int round = 0; round < rounds; ++round) died += status_after(300 + 20 * round) != 0;
    EXPECT_EQ(died, 0);
}

}  // namespace
}  // namespace vok::test
