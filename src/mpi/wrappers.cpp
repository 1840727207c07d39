// libvok_mpi: the one file that knows MPI. For another MPI than MPICH, compile it against that one.
#include <mpi.h>

#include <chrono>
#include <cstdio>
#include <numeric>
#include <thread>

#include "common/mpi_table.hpp"

namespace vok::mpi {
namespace {

using namespace std::chrono_literals;

// MPI waits by spinning, on a core that another rank's threads could use. So a wait for a short message spins only as
// long as most take between free cores. Then it offers its core after each look, and sleeps between looks once the
// delay of waking up hardly counts. Long ones move only while both sides keep asking.
constexpr i64 short_message = 16384;
// Both limits count from the start of the wait, so yielding lasts 170us at most. After that, the
// end of an operation may be noticed a nap late.
constexpr auto spins_until = 30us, yields_until = 200us, nap = 20us;

// The word holds the handle's Fortran integer in its lower bits; the cast drops the rest.
MPI_Comm comm_of(i64 word) { return MPI_Comm_f2c(MPI_Fint(word)); }

// An unknown code counts as bytes, so its count must be one of bytes too.
MPI_Datatype type_of(i32 type)
{
    switch (type) {
        case code::real_float:
            return MPI_FLOAT;
        case code::real_double:
            return MPI_DOUBLE;
        case code::complex_float:
            return MPI_C_FLOAT_COMPLEX;
        case code::complex_double:
            return MPI_C_DOUBLE_COMPLEX;
        case code::int32:
            return MPI_INT32_T;
        case code::int64:
            return MPI_INT64_T;
        default:
            return MPI_BYTE;
    }
}

// Any other code means a sum. MPI has no maximum or minimum of complex values, so those take sums
// only.
MPI_Op operation_of(i32 operation)
{
    return operation == code::maximum ? MPI_MAX : operation == code::minimum ? MPI_MIN : MPI_SUM;
}

// MPI allows these two questions at any time, even before its start and after its end. Both are
// needed, since MPI_Initialized stays true after MPI_Finalize.
bool is_running()
{
    int started = 0, ended = 0;
    MPI_Initialized(&started);
    MPI_Finalized(&ended);
    return started && !ended;
}

// Takes the request by reference, because a successful MPI_Test frees it and sets it to
// MPI_REQUEST_NULL.
bool is_over(MPI_Request& request)
{
    int over = 0;
    MPI_Test(&request, &over, MPI_STATUS_IGNORE);
    return over;
}

// Starts an operation with these arguments, and waits for its end.
template <class Start, class... Arguments> void run(i32 count, i32 type, Start start, Arguments... arguments)
{
    MPI_Request request;
    // Start is a nonblocking MPI function, which takes the request as its last argument.
    start(arguments..., &request);
    int bytes;
    MPI_Type_size(type_of(type), &bytes);
    // The product is taken in i64, as an int could overflow. 2048 doubles are 16384 bytes and
    // still polled below; one more goes to MPI_Wait.
    if (i64(count) * bytes > short_message) return void(MPI_Wait(&request, MPI_STATUS_IGNORE));
    for (const auto begin = std::chrono::steady_clock::now(); !is_over(request);) {
        const auto waited = std::chrono::steady_clock::now() - begin;
        if (waited > yields_until)
            std::this_thread::sleep_for(nap);
        else if (waited > spins_until)
            std::this_thread::yield();
    }
}

// Some bits of MPICH's handles tell what they stand for. Others number theirs from 0, and would end the program at the
// first call with such a handle.
bool is_of_another_mpi(i32 handle)
{
    // The null communicator serves as the sample of this MPI's handles. A handle of 0 or 1 has
    // none of these bits set, so it differs from MPICH's null one.
    constexpr i32 kind = 0x3c000000;
    return (handle & kind) != (MPI_Comm_c2f(MPI_COMM_NULL) & kind);
}

bool is_known(i32 handle)
{
    // This comes first, before the handle is passed to any MPI function.
    if (is_of_another_mpi(handle)) {
        std::fputs(
            "vok: the cluster solver got a communicator that isn't MPICH's: build the program with mpicxx.mpich\n",
            stderr);
        return false;
    }
    int size;
    // The order matters: MPI must run before it can be asked for a size, and the null communicator
    // has none. The size itself isn't used, only whether the call succeeds.
    return is_running() && comm_of(handle) != MPI_COMM_NULL && MPI_Comm_size(comm_of(handle), &size) == MPI_SUCCESS;
}

void fill_communicators(vok_mpi_wrapper* table)
{
    // Going through uint32_t keeps a handle with its top bit set from turning into a negative
    // word. Only this entry checks a handle; the others rely on the word they get.
    convert.fill(table,
                 [](const i32* handle) -> i64 { return is_known(*handle) ? i64(uint32_t(*handle)) : no_communicator; });
    rank.fill(table, [](i64 comm, i32* result) { MPI_Comm_rank(comm_of(comm), result); });
    size.fill(table, [](i64 comm, i32* result) { MPI_Comm_size(comm_of(comm), result); });
    split.fill(table, [](i64 comm, i32 colour, i32 key, i64* part) {
        MPI_Comm made;
        // Collective: all ranks of comm must call it. `made` is set only on success, so it isn't
        // read otherwise.
        const bool split = MPI_Comm_split(comm_of(comm), colour, key, &made) == MPI_SUCCESS;
        *part = split ? i64(uint32_t(MPI_Comm_c2f(made))) : no_communicator;
    });
    release.fill(table, [](i64* comm) {
        // A communicator may be released after MPI_Finalize, when MPI_Comm_free is no longer
        // allowed. The caller's word isn't changed, so it must not be used again.
        if (!is_running()) return;
        MPI_Comm made = comm_of(*comm);
        MPI_Comm_free(&made);
    });
}

void fill_collectives(vok_mpi_wrapper* table)
{
    // The collectives start in their nonblocking form so that run can choose how to wait. MPI
    // doesn't match these with blocking ones, so all ranks must come through such calls, in the
    // same order. A barrier counts as 0 bytes and is always polled.
    barrier.fill(table, [](i64 comm) { run(0, code::byte, MPI_Ibarrier, comm_of(comm)); });
    broadcast.fill(table, [](void* data, i32 count, i32 type, i32 root, i64 comm) {
        run(count, type, MPI_Ibcast, data, count, type_of(type), root, comm_of(comm));
    });
    reduce.fill(table, [](const void* in, void* out, i32 count, i32 type, i32 operation, i32 root, i64 comm) {
        run(count, type, MPI_Ireduce, in == out ? MPI_IN_PLACE : in, out, count, type_of(type), operation_of(operation),
            root, comm_of(comm));
    });
    // MPI forbids passing one buffer as both input and output; MPI_IN_PLACE makes it read the
    // input from `out`.
    all_reduce.fill(table, [](const void* in, void* out, i32 count, i32 type, i32 operation, i64 comm) {
        run(count, type, MPI_Iallreduce, in == out ? MPI_IN_PLACE : in, out, count, type_of(type),
            operation_of(operation), comm_of(comm));
    });
    all_gather.fill(table, [](const void* in, i32 count, i32 type, void* out, i32 out_count, i32 out_type, i64 comm) {
        run(count, type, MPI_Iallgather, in, count, type_of(type), out, out_count, type_of(out_type), comm_of(comm));
    });
    // count is what goes to one rank, and that alone decides how to wait: 1000 doubles for each of
    // 8 ranks count as 8000 bytes, not 64000.
    all_to_all.fill(table, [](const void* in, i32 count, i32 type, void* out, i32 out_count, i32 out_type, i64 comm) {
        run(count, type, MPI_Ialltoall, in, count, type_of(type), out, out_count, type_of(out_type), comm_of(comm));
    });
}

// What a rank moves in a gather or a scatter: the root all parts.
i32 moved(i32 own, const i32* counts, i32 root, i64 comm)
{
    int rank, size;
    MPI_Comm_rank(comm_of(comm), &rank);
    MPI_Comm_size(comm_of(comm), &size);
    // Only the root reads counts, as they mean nothing on other ranks. With counts of 100, 200 and
    // 300 the root gets 600, the others their own count. The sum must fit an i32.
    return rank == root ? std::reduce(counts, counts + size) : own;
}

void fill_uneven_collectives(vok_mpi_wrapper* table)
{
    gather.fill(table, [](const void* in, i32 count, i32 type, void* out, const i32* counts, const i32* places,
                          i32 out_type, i32 root, i64 comm) {
        // The root may block in MPI_Wait while the others poll: the way of waiting is each rank's
        // own matter.
        run(moved(count, counts, root, comm), type, MPI_Igatherv, in, count, type_of(type), out, counts, places,
            type_of(out_type), root, comm_of(comm));
    });
    scatter.fill(table, [](const void* in, const i32* counts, const i32* places, i32 type, void* out, i32 count,
                           i32 out_type, i32 root, i64 comm) {
        run(moved(count, counts, root, comm), type, MPI_Iscatterv, in, counts, places, type_of(type), out, count,
            type_of(out_type), root, comm_of(comm));
    });
}

void fill_messages(vok_mpi_wrapper* table)
{
    // Returning means that data may be reused, not that the message has been received.
    send.fill(table, [](const void* data, i32 count, i32 type, i32 to, i32 tag, i64 comm) {
        run(count, type, MPI_Isend, data, count, type_of(type), to, tag, comm_of(comm));
    });
    // count is the most that fits; the last argument is ignored, so the caller isn't told the real
    // length.
    receive.fill(table, [](void* data, i32 count, i32 type, i32 from, i32 tag, i64 comm, void*) {
        run(count, type, MPI_Irecv, data, count, type_of(type), from, tag, comm_of(comm));
    });
    // Returns without waiting: data must stay unchanged until finish reports the end of this word.
    start_send.fill(table, [](const void* data, i32 count, i32 type, i32 to, i32 tag, i64 comm, i64* word) {
        MPI_Request request;
        MPI_Isend(data, count, type_of(type), to, tag, comm_of(comm), &request);
        *word = MPI_Request_c2f(request);
    });
    // With `wait` it blocks and returns 1; without, it looks once and returns whether the send is
    // over. The request is a local copy and the word stays as it was, so after a 1 it must not be
    // passed again.
    finish.fill(table, [](i64* word, i32 wait) -> i32 {
        MPI_Request request = MPI_Request_f2c(MPI_Fint(*word));
        if (wait) MPI_Wait(&request, MPI_STATUS_IGNORE);
        return wait || is_over(request);
    });
}

}  // namespace
}  // namespace vok::mpi

// Filling the table calls no MPI function; whether MPI runs is asked once an entry is used.
extern "C" void vok_mpi_fill_wrappers(vok_mpi_wrapper* table)
{
    vok::mpi::fill_communicators(table);
    vok::mpi::fill_collectives(table);
    vok::mpi::fill_uneven_collectives(table);
    vok::mpi::fill_messages(table);
}
