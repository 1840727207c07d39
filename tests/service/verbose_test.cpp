// Verbose lines and the count of MPI processes. Both keep something for the life of the process, so each
// case runs in a process of its own.
#include <gtest/gtest.h>
#include <vok/core_service.h>
#include <vok/service.h>

#include <cstdlib>
#include <fstream>
#include <functional>
#include <map>
#include <sstream>
#include <string>
#include <vector>

#include "core/testing.h"

namespace vok::test {
namespace {

// Collects the verbose lines that a call writes and compares them word by word. The call runs in a
// child process, because the banner is written once per process and the settings last as long. The
// child writes to the file named here and exits, then the parent reads the file and removes it.
// The count of MPI processes is tested in the same way, but answers through the exit code.
struct Verbose : testing::Test {
    const std::string file = testing::TempDir() + "vok_verbose.txt";
    void SetUp() override { std::remove(file.c_str()); }

    // The lines that `call` writes in a fresh process.
    std::vector<std::string> lines(const std::function<void()>& call) const
    {
        const auto run = [&] {
            // A status of 0 shows as FastMM:1 in the lines and a status of 1 as FastMM:0.
            vok_core_test_set_fast_mm_status(0);
            vok_serv_set_verbose_output_file(file.c_str());
            call();
            std::exit(0);
        };
        EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
        std::ifstream stream(file);
        std::vector<std::string> found;
        for (std::string line; std::getline(stream, line);) found.push_back(line);
        std::remove(file.c_str());
        return found;
    }
};

TEST_F(Verbose, BannerComesOnceBeforeTheFirstCall)
{
    const auto found = lines([] {
        vok_serv_print_verbose_info(7, "DGEMM(N,N)", 2.5);
        // The call before has brought the banner already, so this adds nothing and three lines
        // remain.
        vok_serv_print_verbose_header(1);
        vok_serv_cbwr_set(VOK_CBWR_STRICT);
        vok_core_test_set_cbwr_branch(12);
        // One second still counts as 1000.00ms, while the 2.5 seconds above are shown in seconds.
        vok_serv_print_verbose_info(7, "DGEMM(N,T)", 1.0);
    });
    ASSERT_EQ(found.size(), 3u);
    EXPECT_TRUE(found[0].starts_with("VOK_VERBOSE Xanlib 1 Product build ")) << found[0];
    EXPECT_TRUE(found[0].ends_with("GHz iface7 tbb_thread")) << found[0];
    EXPECT_EQ(found[1], "VOK_VERBOSE DGEMM(N,N) 2.50s CNR:AUTO Dyn:1 FastMM:1");
    EXPECT_EQ(found[2], "VOK_VERBOSE DGEMM(N,T) 1000.00ms CNR:AVX512,STRICT Dyn:1 FastMM:1");
}

TEST_F(Verbose, TimesChooseTheirUnitAndUnknownBranchesShowTheirCode)
{
    // Nanoseconds are shown without decimals, and a negative time is shown as zero.
    const std::map<double, std::string> times{{0.0005, "500.00us"}, {4e-7, "400ns"}, {-1, "0.00s"}};
    for (const auto& [seconds, text] : times) {
        const auto found = lines([&, seconds = seconds] {
            vok_serv_cbwr_set(0);
            // This code has no name, so the line shows a question mark and the code in
            // hexadecimal: 11 is b.
            vok_core_test_set_cbwr_branch(11);
            vok_serv_print_verbose_info(0, "X", seconds);
        });
        ASSERT_EQ(found.size(), 2u);
        EXPECT_EQ(found[1], "VOK_VERBOSE X " + text + " CNR:?b Dyn:1 FastMM:1");
    }
}

TEST_F(Verbose, LinesGoToStandardOutputWhenTheirFileCantBeOpened)
{
    const auto found = lines([this] {
        // Standard output now goes to the file that lines() reads, so what is written there as a
        // fallback is found too.
        ASSERT_TRUE(std::freopen(file.c_str(), "w", stdout));
        vok_core_test_set_fast_mm_status(1);
        vok_serv_set_verbose_output_file("/no such directory/file");
        vok_serv_print_verbose_info(2, "DGEMM(N,N)", 0.25);
    });
    const std::string warning = "VOK_VERBOSE WARNING: unable to open output file. Print to STDOUT";
    // The warning comes twice, once before the banner and once before the line of the call.
    ASSERT_EQ(found.size(), 4u);
    EXPECT_EQ(found[0], warning);
    EXPECT_TRUE(found[1].ends_with("GHz ilp64 tbb_thread")) << found[1];
    EXPECT_EQ(found[2], warning);
    EXPECT_EQ(found[3], "VOK_VERBOSE DGEMM(N,N) 250.00ms CNR:AUTO Dyn:1 FastMM:0");
}

TEST(MpiProcesses, ComeFromTheFirstVariableThatGivesACount)
{
    // A variable counts if its whole value is a positive number that fits: 0, 8x and 99999999999
    // are passed over for the next one. The pin mapping gives the number before its colon, so
    // 3:0,1,2 means 3, and without a colon it gives nothing. With no count at all the answer is
    // -1.
    const std::pair<std::map<const char*, const char*>, i32> cases[] = {
        {{}, -1},
        {{{"OMPI_COMM_WORLD_LOCAL_SIZE", "4"}}, 4},
        {{{"VOK_MPI_PPN", "0"}, {"MPI_LOCALNRANKS", "2"}}, 2},
        {{{"VOK_MPI_PPN", "8x"}, {"Q_MPI_PIN_MAPPING", "3:0,1,2"}}, 3},
        {{{"Q_MPI_PIN_MAPPING", "3"}}, -1},
        {{{"VOK_MPI_PPN", "99999999999"}, {"MPI_LOCALNRANKS", "5"}}, 5},
    };
    for (const auto& [environment, expected] : cases) {
        const auto ask = [&] {
            for (const auto& [name, value] : environment) setenv(name, value, 1);
            const i32 first = vok_serv_mpi_get_ppn();
            setenv("VOK_MPI_PPN", "7", 1);  // too late
            std::exit(first == expected && vok_serv_mpi_get_ppn() == expected ? 0 : 1);
        };
        EXPECT_EXIT(ask(), testing::ExitedWithCode(0), "") << "expected " << expected;
    }
}

}  // namespace
}  // namespace vok::test
