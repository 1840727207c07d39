/*
 * Carries the traffic between ranks through a table of MPI functions. Long messages of bytes are
 * cut into pieces that a 32-bit count can express; both ends cut alike, so they have to name the
 * same length. A communicator of one rank copies locally or does nothing in its collective calls.
 * Errors travel as statuses: agreement() makes them known to all ranks and require() throws on all
 * or none, which works only if all ranks make the same collective calls in the same order.
 */
#include "layer/cluster_solver/communicator.hpp"

#include <cstring>
#include <numeric>

#include "core/solver/problem.hpp"

namespace vok::cluster {
namespace {

namespace status = solver::status;

// Our communicators carry no messages but ours, and these are received in their order.
constexpr i32 tag = 0;

template <class Signature> Signature* call(mpi::Slot<Signature> slot) { return slot.in(vok_serv_get_mpi_wrappers()); }

// Calls move(start, bytes) for the pieces of a message.
template <class Move> void in_pieces(const void* data, i64 bytes, const Move& move)
{
    // Without bytes there is no piece, so an empty message makes no MPI call on either side.
    for (i64 done = 0; done < bytes; done += longest_message)
        move(static_cast<char*>(const_cast<void*>(data)) + done, i32(std::min(bytes - done, longest_message)));
}

}  // namespace

// The status is ok if `work` returns; a Failure is reduced to its status, without the number of
// ranks that failed.
i32 status_of_failures(FunctionRef<void()> work)
try {
    return solver::status_of([&] {
        work();
        return status::ok;
    });
} catch (const Failure& failure) {
    return failure.status;
}

Communicator Communicator::of_word(i64 word, bool owned)
{
    Communicator ranks(word, 0, 1, owned);
    call(mpi::rank)(word, &ranks.rank_);
    call(mpi::size)(word, &ranks.size_);
    return ranks;
}

// The Failure is thrown without asking other ranks, as there is no communicator to ask them
// through. The caller's communicator is not owned and so not released.
Communicator Communicator::borrowed(const i32* handle)
{
    const i64 word = handle && vok_serv_get_mpi_wrappers() ? call(mpi::convert)(handle) : mpi::no_communicator;
    if (word == mpi::no_communicator) throw Failure{status::bad_argument, 1, true};
    return of_word(word, false);
}

Communicator& Communicator::operator=(Communicator&& other) noexcept
{
    // What this object had moves to `other` and is released by its destructor, not here.
    std::swap(word_, other.word_);
    std::swap(rank_, other.rank_);
    std::swap(size_, other.size_);
    std::swap(owned_, other.owned_);
    return *this;
}

Communicator::~Communicator()
{
    if (owned_) call(mpi::release)(&word_);
}

Communicator Communicator::split(i32 colour) const
{
    if (size_ == 1) return {};
    barrier();  // which, unlike the split, lets those who come early sleep
    i64 part;
    // With equal keys, MPI keeps the ranks of a group in their old order.
    call(mpi::split)(word_, colour, 0, &part);
    const bool made = part != mpi::no_communicator;
    Communicator group = made ? of_word(part, true) : Communicator();
    // If the split failed on another rank only, this throws here too, and the destructor of
    // `group` releases the part that was made.
    require(made ? status::ok : status::no_memory);
    return group;
}

// All ranks get the status of the lowest rank that failed. If ranks 1 and 3 of 4 fail, the sum is
// 2 and the minimum of 4, 1, 4 and 3 is 1, so rank 1 broadcasts its status. Only ranks 1 and 3 are
// told that they failed themselves.
Failure Communicator::agreement(i32 own) const
{
    const i32 failed = sum<i32>(own != 0);
    if (failed == 0) return {0, 0, false};
    return {broadcast_value(own, minimum(own != 0 ? rank_ : size_)), failed, own != 0};
}

void Communicator::require(i32 own) const
{
    if (const Failure failure = agreement(own); failure.status != 0) throw failure;
}

void Communicator::barrier() const
{
    if (size_ > 1) call(mpi::barrier)(word_);
}

void Communicator::broadcast_bytes(void* data, i64 bytes, i32 root) const
{
    if (size_ == 1) return;
    in_pieces(data, bytes,
              [&](char* piece, i32 size) { call(mpi::broadcast)(piece, size, mpi::code::byte, root, word_); });
}

void Communicator::reduce(void* data, i64 count, i64 size, i32 type, i32 operation, i32 root) const
{
    if (size_ == 1) return;
    // The result replaces the data. Elements must not be cut, so longest_message has to be a
    // multiple of `size` when there is more than one piece.
    in_pieces(data, count * size, [&](char* piece, i32 bytes) {
        if (root == everybody) return call(mpi::all_reduce)(piece, piece, i32(bytes / size), type, operation, word_);
        call(mpi::reduce)(piece, rank_ == root ? piece : nullptr, i32(bytes / size), type, operation, root, word_);
    });
}

// `bytes` is what one rank has for another. It is not cut into pieces, so it has to fit in 32
// bits.
void Communicator::each(decltype(mpi::all_gather) slot, const void* out, void* in, i64 bytes) const
{
    if (size_ == 1) return void(std::memmove(in, out, bytes));
    call(slot)(out, i32(bytes), mpi::code::byte, in, i32(bytes), mpi::code::byte, word_);
}

// MPI's offsets into `all` have 32 bits like its counts: so each call serves one piece of `all`, with what the ranks
// have of it.
void Communicator::move_parts(bool to_root, void* own, i64 bytes, void* all, i32 root) const
{
    Array<i64> start;
    Array<i32> counts, places;
    together([&] {
        start.resize(size_ + 1, 0);
        counts.resize(size_);
        places.resize(size_);
    });
    all_gather(bytes, start.data() + 1);
    // Sizes of 5, 3 and 4 bytes become the starts 0, 5, 8, 12.
    std::partial_sum(start.begin(), start.end(), start.begin());
    // The root's own part never goes through MPI, and is not copied if it is in place already.
    if (char* const place = rank_ == root ? static_cast<char*>(all) + start[root] : nullptr;
        place && place != own && bytes > 0)
        std::memmove(to_root ? place : own, to_root ? own : place, bytes);

    for (i64 first = 0; size_ > 1 && first < start.back(); first += longest_message) {
        // If longest_message were 6, those starts would give places 0, 5, 6 in the first piece and
        // 0, 0, 2 in the second. Rank 1 then moves one byte first and two later, the latter from 6
        // + 0 - 5 = 1 in its own part.
        const auto place_of = [&](i32 rank) { return i32(std::clamp<i64>(start[rank] - first, 0, longest_message)); };
        for (i32 r = 0; r < size_; ++r) {
            places[r] = place_of(r);
            counts[r] = r == root ? 0 : place_of(r + 1) - places[r];
        }
        const i32 count = counts[rank_], byte = mpi::code::byte;
        char* const part = count > 0 ? static_cast<char*>(own) + (first + places[rank_] - start[rank_]) : nullptr;
        char* const piece = rank_ == root ? static_cast<char*>(all) + first : nullptr;
        if (to_root)
            call(mpi::gather)(part, count, byte, piece, counts.data(), places.data(), byte, root, word_);
        else
            call(mpi::scatter)(piece, counts.data(), places.data(), byte, part, count, byte, root, word_);
    }
}

void Communicator::send_bytes(const void* data, i64 bytes, i32 to) const
{
    in_pieces(data, bytes,
              [&](char* piece, i32 size) { call(mpi::send)(piece, size, mpi::code::byte, to, tag, word_); });
}

void Communicator::receive_bytes(void* data, i64 bytes, i32 from) const
{
    in_pieces(data, bytes, [&](char* piece, i32 size) {
        call(mpi::receive)(piece, size, mpi::code::byte, from, tag, word_, nullptr);
    });
}

void Communicator::exchange_bytes(const void* out, i64 out_bytes, i32 to, void* in, i64 in_bytes, i32 from) const
{
    // A rank that sends to itself needs room for out_bytes in `in`; in_bytes and `from` are not
    // looked at.
    if (to == rank_) {
        if (out_bytes > 0) std::memmove(in, out, out_bytes);
        return;
    }
    // The sends are started without waiting, so ranks that all send before they receive do not
    // block each other.
    Outbox outbox(*this);
    outbox.send_bytes(out, out_bytes, to);
    receive_bytes(in, in_bytes, from);
}

// The requests form a ring, and the counters only grow. With a capacity of 4, 7 started and 3
// finished, the ring is full: the request at 3 is waited for, and its place, 7 % 4 = 3, is used
// again. `data` must stay unchanged until its sends have finished.
void Outbox::send_bytes(const void* data, i64 bytes, i32 to)
{
    in_pieces(data, bytes, [&](char* piece, i32 size) {
        if (started_ - finished_ == capacity) call(mpi::finish)(&requests_[finished_++ % capacity], true);
        call(mpi::start_send)(piece, size, mpi::code::byte, to, tag, ranks_.word_, &requests_[started_++ % capacity]);
    });
}

// Finishes sends without waiting, oldest first, and stops at the first that is still under way,
// even if later ones are done.
void Outbox::nudge()
{
    while (finished_ < started_ && call(mpi::finish)(&requests_[finished_ % capacity], false)) ++finished_;
}

// Waits for all open sends; afterwards their data may be changed or freed.
void Outbox::empty()
{
    while (finished_ < started_) call(mpi::finish)(&requests_[finished_++ % capacity], true);
}

}  // namespace vok::cluster
