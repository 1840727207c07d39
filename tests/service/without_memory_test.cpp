// Calls of a process that has run out of memory or threads, most of them its first. Each has a process of its own.
#include <vok/core_blas.h>
#include <vok/core_service.h>
#include <vok/service.h>
#include <vok/threaders.h>

#include <dlfcn.h>
#include <oneapi/tbb/info.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <functional>
#include <thread>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

// Runs library calls in child processes that have lost their memory or can't start threads, and
// checks that they answer as they would otherwise. answer_of_child makes the process, and the
// test's own function then takes the resources away inside it, so the parent stays intact. This
// flag makes the replaced pthread_create refuse new threads. The fixture skips these tests where
// the address sanitizer is in use.
static constinit bool threads_are_refused = false;

#ifndef __SANITIZE_ADDRESS__
// A definition in the program comes before the one in the system library, so thread creation from
// shared libraries arrives here as well. EAGAIN is the answer the system gives when it lacks
// resources for a thread.
extern "C" int pthread_create(pthread_t* thread, const pthread_attr_t* attributes, void* (*run)(void*),
                              void* argument) noexcept
{
    // Looked up at the first call. In a child that is the start of its thread in answer_of_child,
    // or earlier, when memory is still there.
    static const auto create = reinterpret_cast<decltype(&pthread_create)>(dlsym(RTLD_NEXT, "pthread_create"));
    return threads_are_refused ? EAGAIN : create(thread, attributes, run, argument);
}
#endif

namespace vok::test {
namespace {

class WithoutMemory : public testing::Test {
protected:
    void SetUp() override
    {
#ifdef __SANITIZE_ADDRESS__
        GTEST_SKIP();  // the sanitizer needs memory itself
#endif
    }
};

// What `call` answers in a new process, if that lives to tell.
int answer_of_child(const std::function<int()>& call)
{
    const pid_t child = fork();
    if (child == 0) {
        // A child that hangs is ended by the signal after 20 seconds and then counts as one that
        // gave no answer.
        alarm(20);
        std::thread([&] { _exit(call()); }).join();  // the stack of a first thread would have to grow
    }
    int status = -1;
    waitpid(child, &status, 0);
    // An exit code keeps 8 bits, so a call must answer from 0 to 255. The -1 is left for a child
    // that was killed or crashed.
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

void limit_memory(rlim_t bytes)
{
    // The hard limit stays infinite, so the same process can raise the soft limit again later.
    const rlimit limits{bytes, RLIM_INFINITY};
    setrlimit(RLIMIT_AS, &limits);
}

// Stops the address space from growing, then takes what the allocator still holds. Sizes halve
// from 1 MiB down to 2048 and then fall by 8, to 2040 and so on down to 8, each until it fails.
// The blocks are never freed, so this belongs in a child. The pointer is volatile to keep the
// compiler from dropping the allocations.
void end_memory()
{
    limit_memory(0);
    // What the process has already, down to the smallest blocks.
    for (size_t bytes = 1 << 20; bytes > 0; bytes = bytes > 2048 ? bytes / 2 : bytes - 8)
        for (void* volatile block = &bytes; block;) block = std::malloc(bytes);
}

TEST_F(WithoutMemory, ServicesAnswerAsEver)
{
    const std::pair<const char*, int (*)()> calls[] = {
        {"threads", [] { return vok_serv_get_max_threads(); }},
        {"frequency", [] { return int(vok_serv_get_max_cpu_frequency() > 0); }},
        {"progress",
         [] {
             static constexpr char text[] = "a step with a long name";
             vok_serv_set_progress([](i32, i32, const char* heard) { return i32(std::strcmp(heard, text) == 0); });
             const i32 thread = 0, percent = 50;
             // The length leaves out the terminating zero, yet the callback compares with strcmp
             // and so needs a terminated text.
             return vok_serv_progress(&thread, &percent, text, sizeof text - 1);
         }},
        {"kernels",
         [] {
             void* slot;
             i32 loaded = 0;
             // Without a name, dlopen gives a handle of the program itself, so no library has to
             // be loaded for this.
             void* const program = dlopen(nullptr, RTLD_NOW);
             vok_vml_serv_LoadFunctions(program, &slot, &slot, &slot, &slot, &slot, &slot, &slot, &loaded);
             return loaded;
         }},
    };
    for (const auto& [name, call] : calls) {
        const auto without_memory = [call = call] {
            end_memory();
            return call();
        };
        const int expected = answer_of_child(call);
        // A child that dies even with memory answers -1, and two equal failures would otherwise
        // pass.
        EXPECT_GE(expected, 0) << name;
        EXPECT_EQ(answer_of_child(without_memory), expected) << name;
    }
}

TEST_F(WithoutMemory, VerboseLinesStayInTheirFile)
{
    const auto stay = [] {
        const auto go_to = [](const char* file, const char* expected) {
            vok_serv_set_verbose_output_file(file);
            return std::strcmp(vok_serv_verbose_output_file_mode(), expected) == 0;
        };
        constexpr char first[] = "/tmp/the first file", second[] = "/tmp/the second file";
        const bool before = go_to(first, first);
        end_memory();
        // With no memory left the second name isn't taken and the first stays. Going to the first
        // again or to none must still work.
        return before && go_to(second, first) && go_to(first, first) && go_to(nullptr, "");
    };
    EXPECT_EQ(answer_of_child(stay), 1);
}

constexpr i64 n = 600;  // some kernels for small products need memory
double ones[n * n], product[n * n];

bool multiplies()
{
    // Clears the last result, so that a product that does nothing can't pass. Each entry of the
    // new one is a sum of 600 ones.
    std::fill_n(product, n * n, 0);
    threaded::gemm('N', 'N', n, n, n, 1.0, ones, n, ones, n, 0.0, product, n);
    return std::count(product, product + n * n, n) == n * n;
}

i64 thread_count()
{
    // Reading a directory needs memory, so this is called before the resources end and after they
    // are back.
    const std::filesystem::directory_iterator threads("/proc/self/task");
    return std::distance(begin(threads), end(threads));
}

TEST_F(WithoutMemory, ProductsAreComputedOnOneThread)
{
    std::fill_n(ones, n * n, 1);
    const struct {
        const char* missing;
        void (*end)();
        bool only_for_now;  // or else the scheduler is stuck
    } cases[] = {
        {"all memory", end_memory, false},
        {"memory for a thread that comes to the scheduler",
         [] {
             tbb::info::default_concurrency();  // the scheduler has counted the processors
             end_memory();
         },
         true},
        {"memory for the scheduler's threads",
         [] {
             rlim_t pages = 0;
             std::ifstream("/proc/self/statm") >> pages;
             // Leaves 20 MiB more address space than the process has now. The first number in
             // statm is its size in pages.
             limit_memory(pages * 4096 + (20 << 20));
         },
         true},
        {"threads", [] { threads_are_refused = true; }, false},
    };
    for (const auto& [missing, end, only_for_now] : cases) {
        const auto multiply = [end = end, only_for_now = only_for_now] {
            core::gemm('N', 'N', n, n, n, 1.0, ones, n, ones, n, 0.0, product, n);  // has a workspace from now on
            const i64 threads = thread_count();
            end();
            // The second product meets whatever state the first failure has left behind.
            if (!multiplies() || !multiplies()) return 1;
            limit_memory(RLIM_INFINITY);
            threads_are_refused = false;
            if (!multiplies()) return 2;
            const bool shared = thread_count() > threads;
            // With resources back, new threads must appear if the shortage was a passing one and
            // the machine has more than one thread to give. In the other cases the work stays on
            // one thread. The codes 1, 2 and 3 tell which check failed.
            return shared == (only_for_now && vok_serv_get_max_threads() > 1) ? 0 : 3;
        };
        EXPECT_EQ(answer_of_child(multiply), 0) << missing;
    }
}

}  // namespace
}  // namespace vok::test
