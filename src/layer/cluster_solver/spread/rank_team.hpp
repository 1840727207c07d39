// Ranks that obtain memory together and deal items out among themselves. All of them call what is here; it may throw a
// Failure.
#pragma once

#include <limits>

#include "core/solver/pattern.hpp"
#include "core/solver/problem.hpp"
#include "layer/cluster_solver/communicator.hpp"

namespace vok::cluster {

// Bytes that count in an account for as long as this lasts.
class Claim {
public:
    Claim() = default;
    Claim(solver::MemoryAccount& account, i64 bytes) : account_(&account), bytes_(bytes)
    {
        account.current += bytes;
        account.peak = std::max(account.peak, account.current);
    }
    Claim(Claim&& other) noexcept { *this = std::move(other); }
    Claim& operator=(Claim&& other) noexcept
    {
        std::swap(account_, other.account_);
        std::swap(bytes_, other.bytes_);
        return *this;
    }
    ~Claim()
    {
        if (account_) account_->current -= bytes_;
    }

private:
    solver::MemoryAccount* account_ = nullptr;
    i64 bytes_ = 0;
};

template <class X> struct Tracked : Array<X> {
    Claim claim;
};

// Compressed rows, from 0, with ascending and single columns. All rows have a start; those of other ranks are empty.
template <class I> struct Rows {
    Tracked<I> start, column;

    solver::Pattern<I> pattern() const { return solver::pattern_of<I>(start, column); }
};

// Consecutive rows for each rank, in the order of the ranks.
struct Shares {
    Array<i64> first;  // for each rank, and the end

    // Local; throws bad_alloc.
    static Shares even(i64 rows, i64 ranks);

    solver::Range of(i64 rank) const { return {first[rank], first[rank + 1]}; }
    i32 holder(i64 row) const { return i32(std::ranges::upper_bound(first, row) - first.begin() - 1); }
};

struct RankTeam {
    const Communicator& ranks;
    solver::MemoryAccount& memory;
    bool prints;  // the first rank tells who found no memory

    // Numbers start without a value.
    template <class X> Tracked<X> obtain(i64 count) const
    {
        Tracked<X> array;
        array.claim = claim(count * i64(sizeof(X)), [&] { array.resize(count); });
        return array;
    }
    template <class X> Tracked<X> obtain(i64 count, X value) const
    {
        Tracked<X> array = obtain<X>(count);
        std::ranges::fill(array, value);
        return array;
    }
    Claim claim(i64 bytes, FunctionRef<void()> allocate) const;

    // The root prints what each rank holds, and the most that it has held.
    void report_memory(i32 phase) const;

    // for_items(put) calls put(rank, item) for all that this rank sends; it is asked twice and may not throw. Returns
    // what has come for this rank, in the order of the senders.
    template <class X, class ForItems> Tracked<X> deliver(const ForItems& for_items) const
    {
        const i64 size = ranks.size();
        // Items are counted two places on: after the sums, out_start[to + 1] is the next free place for rank `to`, and
        // once all are put, the start of the next rank.
        Tracked<i64> table = obtain<i64>(2 * size + 3, 0);
        i64 *const out_start = table.data(), *const in_start = out_start + size + 2;
        for_items([&](i32 to, const X&) { ++out_start[to + 2]; });
        ranks.all_to_all(out_start + 2, in_start + 1);
        std::partial_sum(out_start, in_start, out_start);
        std::partial_sum(in_start, in_start + size + 1, in_start);
        Tracked<X> out = obtain<X>(out_start[size + 1]);
        for_items([&](i32 to, const X& item) { out[out_start[to + 1]++] = item; });
        if (size == 1) return out;
        Tracked<X> in = obtain<X>(in_start[size]);
        ranks.all_to_all(out.data(), out_start, in.data(), in_start);
        return in;
    }

    template <class I> struct Place {
        I row, column;
    };
    // The same for the places of a pattern of n rows.
    template <class I, class ForPlaces> Rows<I> deliver_rows(i64 n, const ForPlaces& for_places) const
    {
        return rows_of(n, deliver<Place<I>>(for_places));
    }

private:
    template <class I> Rows<I> rows_of(i64 n, const Tracked<Place<I>>& places) const;
};

}  // namespace vok::cluster
