// Clean-up at unloading and the choice of libraries to load. None of it leaves the library, so this test
// has its own copy.
#include "layer/service/lifetime.cpp"
#include "layer/service/loading.cpp"
#include "layer/service/platform.cpp"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>
#include <vector>

namespace vok {
namespace {

// Drives the clean-up handlers, the loading hook and the processor count through their internal
// functions. The handlers append their argument to this vector, so its content shows which of them
// ran and in what order. The hook is tried with symbolic links put into the program's own
// directory and removed afterwards. The processor count is taken on the main thread and again on a
// thread bound to one processor.
std::vector<i64> order;
void note(i64 argument) { order.push_back(argument); }

TEST(ExitHandlers, RunLastFirstAndOnlyWhenTheProcessGoesOn)
{
    for (const i64 argument : {1, 2, 3}) EXPECT_EQ(register_exit_handler(note, argument), 0);
    EXPECT_EQ(library_entry(Event::thread_ended, false), 1);
    EXPECT_EQ(library_entry(Event::unloaded, true), 1);
    EXPECT_TRUE(order.empty());
    EXPECT_EQ(library_entry(Event::unloaded, false), 1);
    EXPECT_EQ(order, (std::vector<i64>{3, 2, 1}));
    // The handlers have run once at the unloading event, so a second run must find none left and
    // the size stays 3.
    run_exit_handlers();
    EXPECT_EQ(order.size(), 3u);
}

TEST(ExitHandlers, OneTooManyEndsTheProcess)
{
    const auto register_all = [] {
        // The bound is inclusive, which makes one registration more than there is room for.
        for (i32 i = 0; i <= most_exit_handlers; ++i) register_exit_handler(note, i);
    };
    EXPECT_EXIT(register_all(), testing::ExitedWithCode(3), "");
}

TEST(LoadingHook, TakesLibrariesFromTheLayersOwnDirectory)
{
    // This program stands in for the layer, so its directory is where the hook looks.
    EXPECT_FALSE(loading_hook(0, "libvok_core.so"));
    EXPECT_FALSE(loading_hook(about_to_load, nullptr));
    EXPECT_FALSE(loading_hook(about_to_load, "libm.so.6"));
    EXPECT_FALSE(loading_hook(about_to_load, "libvok_missing.so"));

    const auto here = platform::own_file().parent_path();
    const auto link_to_library = [](const std::filesystem::path& link, const char* symbol_owner) {
        Dl_info info;
        // The address of a loaded symbol leads to the file of the library that holds it, so the
        // link points to a library that can surely be loaded.
        ASSERT_TRUE(dladdr(dlsym(RTLD_DEFAULT, symbol_owner), &info));
        std::filesystem::create_directories(link.parent_path());
        // Creating a link fails where one exists already, for example after an interrupted run.
        std::filesystem::remove(link);
        std::filesystem::create_symlink(std::filesystem::absolute(info.dli_fname), link);
    };
    link_to_library(here / "libvok_here.so", "vok_serv_malloc");
    EXPECT_TRUE(loading_hook(about_to_load, "libvok_here.so"));
    std::filesystem::remove(here / "libvok_here.so");

    // The scheduler has a directory of its own beside the layer's, which comes first.
    const auto apart = here / "../tbb/vc14/libtbb.so.12";
    link_to_library(here / "libtbb.so.12", "vok_serv_malloc");
    void* const beside = loading_hook(about_to_load, "libtbb.so.12");
    // This link leads to another library than the first one. With the same target both calls could
    // give equal handles, and the comparison below would show nothing.
    link_to_library(apart, "cos");
    void* const preferred = loading_hook(about_to_load, "libtbb.so.12");
    EXPECT_TRUE(beside);
    EXPECT_TRUE(preferred);
    EXPECT_NE(beside, preferred);
    std::filesystem::remove_all(here / "../tbb");
    std::filesystem::remove(here / "libtbb.so.12");
}

TEST(Processors, AreTheSameForABoundThread)
{
    const auto expected = platform::count_processors();
    ASSERT_TRUE(expected);
    // The affinity is set for the calling thread, so it ends with this thread and later tests keep
    // all processors.
    std::thread([&] {
        cpu_set_t here;
        CPU_ZERO(&here);
        CPU_SET(sched_getcpu(), &here);
        ASSERT_EQ(sched_setaffinity(0, sizeof here, &here), 0);
        EXPECT_EQ(platform::count_processors()->logical, expected->logical);
    }).join();
}

}  // namespace
}  // namespace vok
