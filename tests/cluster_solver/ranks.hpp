// The test bed of the cluster solver. Every rank runs every test, and all end with the same verdict. A test that one
// rank leaves early hangs the others: so EXPECT, never ASSERT, what may differ between ranks.
#pragma once

#include <gtest/gtest.h>
#include <mpi.h>
#include <unistd.h>
#include <vok/service.h>
#include <vok/solver.h>

#ifdef __SANITIZE_ADDRESS__
#    include <sanitizer/lsan_interface.h>
#endif

#include "core/testing.h"

namespace vok::test {

// A hang ends the program after so many seconds in one test.
constexpr unsigned seconds_for_a_test = 240;

inline int own_rank()
{
    int rank;
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    return rank;
}

inline int rank_count()
{
    int size;
    MPI_Comm_size(MPI_COMM_WORLD, &size);
    return size;
}

// All ranks, as the library takes them.
inline const int32_t* world()
{
    static const int32_t handle = MPI_Comm_c2f(MPI_COMM_WORLD);
    return &handle;
}

// MPI's own waits spin, which on a crowded machine keeps the awaited rank from running.
inline void await(MPI_Request request)
{
    for (int over = 0; MPI_Test(&request, &over, MPI_STATUS_IGNORE), !over;) usleep(20);
}

inline int64_t over_ranks(MPI_Op operation, int64_t value)
{
    MPI_Request request;
    MPI_Iallreduce(MPI_IN_PLACE, &value, 1, MPI_INT64_T, operation, MPI_COMM_WORLD, &request);
    await(request);
    return value;
}

inline bool same_everywhere(int64_t value) { return over_ranks(MPI_MIN, value) == over_ranks(MPI_MAX, value); }

// Repeats a call, which returns a status, with more and more allocations allowed on one rank, until it succeeds. All
// ranks must hear of each failure. Returns the number of failures.
template <class Call> int64_t starve(int rank, const Call& call, int64_t step = 1)
{
    for (int64_t failures = 0;; ++failures) {
        if (own_rank() == rank) vok_core_test_fail_allocations_after(failures * step);
        const int64_t status = call();
        vok_core_test_fail_allocations_after(-1);
        const int64_t failed = over_ranks(MPI_SUM, status != 0);
        if (failed == 0) return failures;
        EXPECT_EQ(failed, rank_count()) << "after " << failures * step << " allocations";
        EXPECT_EQ(status, VOK_PDS_NO_MEMORY) << "after " << failures * step << " allocations";
        if (failures > 5000) {
            ADD_FAILURE() << "it never succeeds";
            return failures;
        }
    }
}

// For as long as this lasts, MPI returns its errors instead of ending the program.
class ReturnedErrors {
public:
    ReturnedErrors() { handle_by(MPI_ERRORS_RETURN); }
    ReturnedErrors(const ReturnedErrors&) = delete;
    ~ReturnedErrors() { handle_by(MPI_ERRORS_ARE_FATAL); }

private:
    static void handle_by(MPI_Errhandler handler)
    {
        for (const MPI_Comm comm : {MPI_COMM_WORLD, MPI_COMM_SELF}) MPI_Comm_set_errhandler(comm, handler);
    }
};

inline void start_mpi()
{
#ifdef __SANITIZE_ADDRESS__
    const __lsan::ScopedDisabler not_ours;  // the plug-ins with which MPI looks at the machine leak
#endif
    int provided;
    MPI_Init_thread(nullptr, nullptr, MPI_THREAD_FUNNELED, &provided);
}

struct RankListener : testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override { alarm(seconds_for_a_test); }
    void OnTestPartResult(const testing::TestPartResult& result) override
    {
        if (own_rank() == 0 || !result.failed()) return;
        std::fprintf(stderr, "Rank %d, %s:%d: %s\n", own_rank(), result.file_name(), result.line_number(),
                     result.message());
    }
};

}  // namespace vok::test

int main(int count, char** arguments)
{
    using namespace vok::test;
    start_mpi();
    testing::InitGoogleTest(&count, arguments);
    testing::TestEventListeners& listeners = testing::UnitTest::GetInstance()->listeners();
    if (own_rank() != 0) delete listeners.Release(listeners.default_result_printer());
    listeners.Append(new RankListener);
    vok_serv_set_num_threads_local(2);
    const int64_t failed = over_ranks(MPI_MAX, RUN_ALL_TESTS());
    MPI_Finalize();
    return int(failed);
}
