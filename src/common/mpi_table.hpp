// The table of vok_serv_get_mpi_wrappers: where each function stands and how it is called. libvok_mpi fills it, the
// layer reads it. Arguments come in MPI's order; a communicator is the word that `convert` or `split` gave.
#pragma once

#include <vok/core_service.h>

namespace vok::mpi {

// Types and operations, by the numbers that any user of the table passes.
namespace code {
constexpr i32 byte = 100000001, complex_float = 100000005, real_double = 100000006, complex_double = 100000008,
              real_float = 100000013, int32 = 100000014, int64 = 100000016;
constexpr i32 maximum = 100000022, minimum = 100000023, sum = 100000024;
}  // namespace code

template <class Signature> struct Slot {
    i32 index;

    Signature* in(const vok_mpi_wrapper* table) const { return reinterpret_cast<Signature*>(table[index]); }
    void fill(vok_mpi_wrapper* table, Signature* function) const
    {
        table[index] = reinterpret_cast<vok_mpi_wrapper>(function);
    }
};

constexpr i32 slots = 64;

constexpr i64 no_communicator = -1;

// The communicator of a Fortran handle; none if MPI doesn't know it or isn't running.
constexpr Slot<i64(const i32* handle)> convert{63};
constexpr Slot<void(i64 comm, i32* rank)> rank{18};
constexpr Slot<void(i64 comm, i32* size)> size{19};
// Gives none where MPI has run out of them and the program has asked to hear of that, instead of being ended.
constexpr Slot<void(i64 comm, i32 colour, i32 key, i64* part)> split{20};
constexpr Slot<void(i64* comm)> release{15};

// Where `in` and `out` are the same, the operation works in place.
constexpr Slot<void(i64 comm)> barrier{6};
constexpr Slot<void(void* data, i32 count, i32 type, i32 root, i64 comm)> broadcast{7};
constexpr Slot<void(const void* in, void* out, i32 count, i32 type, i32 operation, i32 root, i64 comm)> reduce{40};
constexpr Slot<void(const void* in, void* out, i32 count, i32 type, i32 operation, i64 comm)> all_reduce{3};
constexpr Slot<void(const void*in, i32 count, i32 type, void*out, i32 out_count, i32 out_type, i64 comm)> all_gather{1},
    all_to_all{4};
constexpr Slot<void(const void* in, i32 count, i32 type, void* out, const i32* counts, const i32* places, i32 out_type,
                    i32 root, i64 comm)>
    gather{23};
constexpr Slot<void(const void* in, const i32* counts, const i32* places, i32 type, void* out, i32 count, i32 out_type,
                    i32 root, i64 comm)>
    scatter{42};

constexpr Slot<void(const void* data, i32 count, i32 type, i32 to, i32 tag, i64 comm)> send{43};
constexpr Slot<void(void* data, i32 count, i32 type, i32 from, i32 tag, i64 comm, void* status)> receive{39};

// A send that returns at once, and the question whether it is over, or with `wait` the wait for that.
constexpr Slot<void(const void* data, i32 count, i32 type, i32 to, i32 tag, i64 comm, i64* request)> start_send{44};
constexpr Slot<i32(i64* request, i32 wait)> finish{45};

}  // namespace vok::mpi
