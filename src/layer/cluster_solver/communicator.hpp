// The ranks that share a problem, and the messages between them. Counts are 64-bit; what is only moved may be of any
// plain type. Only the thread that called the library may call these. None throws unless it says so.
//
// One rule keeps ranks from waiting for each other for ever: whatever can fail on one rank, every allocation above
// all, runs inside together(), and all ranks leave by the same exception.
#pragma once

#include <span>

#include "common/array.hpp"
#include "common/function_ref.hpp"
#include "common/mpi_table.hpp"

namespace vok::cluster {

// In bytes. MPI counts in 32 bits, so longer messages go in pieces. Tests lower it.
inline i64 longest_message = i64(1) << 30;

// Thrown on all ranks of a communicator at the same place.
struct Failure {
    i32 status;
    i32 failed_ranks;  // how many ranks failed themselves,
    bool own;          // and whether this one did
};

// What solver::status_of gives, also for a Failure.
i32 status_of_failures(FunctionRef<void()> call);

class Communicator {
public:
    // This process alone, without MPI.
    Communicator() = default;
    // The ranks of a caller's Fortran handle, for calls that all of them make together. Throws a Failure with
    // status::bad_argument if MPI can't be reached, isn't running, or doesn't know the handle.
    static Communicator borrowed(const i32* handle);
    // The same with messages between two ranks, which then can't be mistaken for the caller's.
    static Communicator of_handle(const i32* handle) { return borrowed(handle).split(0); }

    Communicator(Communicator&& other) noexcept { *this = std::move(other); }
    Communicator& operator=(Communicator&& other) noexcept;
    ~Communicator();

    i32 rank() const { return rank_; }
    i32 size() const { return size_; }
    bool is_root() const { return rank_ == 0; }

    // The same ranks, for as long as this communicator lasts.
    Communicator view() const { return {word_, rank_, size_, false}; }
    // The ranks that pass the same colour, which isn't negative, in their order. Throws a Failure with
    // status::no_memory if MPI has no communicator left for one of the groups.
    Communicator split(i32 colour) const;

    // The status of the lowest rank whose status isn't 0, or 0.
    i32 agree(i32 status) const { return agreement(status).status; }
    // Throws a Failure unless the status is 0 on all ranks.
    void require(i32 status) const;
    // Runs local work, which makes no call to other ranks, and throws a Failure if it threw on any rank.
    void together(FunctionRef<void()> work) const { require(status_of_failures(work)); }

    void barrier() const;
    template <class X> void broadcast(X* data, i64 count, i32 root = 0) const
    {
        broadcast_bytes(data, count * sizeof(X), root);
    }
    template <class X> X broadcast_value(X value, i32 root = 0) const
    {
        broadcast(&value, 1, root);
        return value;
    }
    // The root's array, which may be null; on the other ranks a copy of it in `room`. May throw a Failure.
    template <class X> const X* copy_of(const X* roots, i64 count, Array<X>& room) const
    {
        count = broadcast_value(roots ? count : -1);
        if (count < 0) return nullptr;
        together([&] { room.resize(is_root() ? 0 : count); });
        X* const data = is_root() ? const_cast<X*>(roots) : room.data();
        broadcast(data, count);
        return data;
    }
    // Gives the other ranks an array of the root's size and values; may throw a Failure.
    template <class X> void replicate(Array<X>& array, i32 root = 0) const
    {
        const i64 count = broadcast_value(std::ssize(array), root);
        together([&] { array.resize(count); });
        broadcast(array.data(), count, root);
    }

    // In place; the data of the other ranks stays as it is.
    template <class X> void sum_at(i32 root, X* data, i64 count) const
    {
        reduce(data, count, sizeof(X), code_of<X>(), mpi::code::sum, root);
    }
    template <class X> void sum_everywhere(X* data, i64 count) const
    {
        reduce(data, count, sizeof(X), code_of<X>(), mpi::code::sum, everybody);
    }
    template <class X> X sum(X value) const { return combined(value, mpi::code::sum); }
    template <class X> X minimum(X value) const { return combined(value, mpi::code::minimum); }
    template <class X> X maximum(X value) const { return combined(value, mpi::code::maximum); }

    // `all`, `out` and `in` have one element for each rank.
    template <class X> void all_gather(const X& own, X* all) const { each(mpi::all_gather, &own, all, sizeof(X)); }
    template <class X> void all_to_all(const X* out, X* in) const { each(mpi::all_to_all, out, in, sizeof(X)); }

    // Messages between two ranks arrive in the order in which they were sent. Empty ones aren't sent.
    template <class X> void send(const X* data, i64 count, i32 to) const { send_bytes(data, count * sizeof(X), to); }
    template <class X> void receive(X* data, i64 count, i32 from) const
    {
        receive_bytes(data, count * sizeof(X), from);
    }
    // Both at once, so that ranks in a ring don't wait for each other; `to` and `from` may both be this rank.
    template <class X> void exchange(const X* out, i64 out_count, i32 to, X* in, i64 in_count, i32 from) const
    {
        exchange_bytes(out, out_count * sizeof(X), to, in, in_count * sizeof(X), from);
    }
    // Calls visit(to, from) once for each rank, this one first, so that every `to` meets a `from`.
    template <class Visit> void for_partners(const Visit& visit) const
    {
        for (i32 step = 0; step < size_; ++step) visit((rank_ + step) % size_, (rank_ + size_ - step) % size_);
    }

    // In the root's `all`, the parts of the ranks follow each other; its own may be in its place already. These two may
    // throw a Failure.
    template <class X> void gather(const X* own, i64 count, X* all, i32 root = 0) const
    {
        move_parts(true, const_cast<X*>(own), count * sizeof(X), all, root);
    }
    template <class X> void scatter(const X* all, X* own, i64 count, i32 root = 0) const
    {
        move_parts(false, own, count * sizeof(X), const_cast<X*>(all), root);
    }
    // The part of rank r lies from start[r] to start[r + 1] - 1.
    template <class X> void all_to_all(const X* out, const i64* out_start, X* in, const i64* in_start) const
    {
        for_partners([&](i32 to, i32 from) {
            exchange(out + out_start[to], out_start[to + 1] - out_start[to], to, in + in_start[from],
                     in_start[from + 1] - in_start[from], from);
        });
    }

private:
    friend class Outbox;
    static constexpr i32 everybody = -1;

    Communicator(i64 word, i32 rank, i32 size, bool owned) : word_(word), rank_(rank), size_(size), owned_(owned) {}
    static Communicator of_word(i64 word, bool owned);

    template <class X> static constexpr i32 code_of()
    {
        if constexpr (std::is_integral_v<X>) return sizeof(X) == 4 ? mpi::code::int32 : mpi::code::int64;
        if constexpr (is_complex<X>) return sizeof(X) == 8 ? mpi::code::complex_float : mpi::code::complex_double;
        return sizeof(X) == 4 ? mpi::code::real_float : mpi::code::real_double;
    }
    template <class X> X combined(X value, i32 operation) const
    {
        static_assert(sizeof(X) >= 4);
        reduce(&value, 1, sizeof(X), code_of<X>(), operation, everybody);
        return value;
    }

    Failure agreement(i32 status) const;
    void broadcast_bytes(void* data, i64 bytes, i32 root) const;
    void reduce(void* data, i64 count, i64 size, i32 type, i32 operation, i32 root) const;
    void each(decltype(mpi::all_gather) slot, const void* out, void* in, i64 bytes) const;
    void move_parts(bool to_root, void* own, i64 bytes, void* all, i32 root) const;
    void send_bytes(const void* data, i64 bytes, i32 to) const;
    void receive_bytes(void* data, i64 bytes, i32 from) const;
    void exchange_bytes(const void* out, i64 out_bytes, i32 to, void* in, i64 in_bytes, i32 from) const;

    i64 word_ = mpi::no_communicator;
    i32 rank_ = 0, size_ = 1;
    bool owned_ = false;
};

// Sends that go on while their sender works. The data must stay as it is until the outbox is emptied or ends.
class Outbox {
public:
    explicit Outbox(const Communicator& ranks) : ranks_(ranks) {}
    Outbox(const Outbox&) = delete;
    ~Outbox() { empty(); }

    template <class X> void send(const X* data, i64 count, i32 to) { send_bytes(data, count * sizeof(X), to); }
    // Gives MPI the chance to move what is under way.
    void nudge();
    void empty();

private:
    friend class Communicator;
    static constexpr i64 capacity = 256;  // beyond it, a send waits for the oldest

    void send_bytes(const void* data, i64 bytes, i32 to);

    const Communicator& ranks_;
    i64 requests_[capacity];
    i64 started_ = 0, finished_ = 0;
};

}  // namespace vok::cluster
