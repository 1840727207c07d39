/*
 * Gives ranks their memory in step, and sorts the places that deliver() has brought into
 * compressed rows. claim() is under each obtain(): it charges the bytes to the account only after
 * the common allocation has succeeded, and otherwise has the root print how the failed ranks stood
 * before it passes the failure on. rows_of() obtains its arrays this way too, so all ranks have to
 * go through it together.
 */
#include "layer/cluster_solver/spread/rank_team.hpp"

#include <cstdio>

#include "common/split.hpp"
#include "core/solver/sort_index.hpp"

namespace vok::cluster {
namespace {

constexpr double megabyte = 1 << 20, gigabyte = 1 << 30;

}

Shares Shares::even(i64 rows, i64 ranks)
{
    // One entry more than there are ranks, as of() reads the end of a rank's rows from the next
    // entry.
    Shares shares{Array<i64>(ranks + 1)};
    for (i64 rank = 0; rank <= ranks; ++rank) shares.first[rank] = slice_even(rows, ranks, rank).first;
    return shares;
}

Claim RankTeam::claim(i64 bytes, FunctionRef<void()> allocate) const
try {
    ranks.together(allocate);
    return {memory, bytes};
} catch (const Failure& failure) {
    for (i32 rank = 0; rank < ranks.size(); ++rank) {
        // A broadcast needs every rank, so those that did get their memory take part in the loop
        // too.
        const auto [failed, asked, held] =
            ranks.broadcast_value(std::to_array<i64>({failure.own, bytes, memory.current}), rank);
        if (failed && prints && ranks.is_root())
            std::printf("RANK #%3d failed to allocate %4.4f Gb (%lld). Memory already allocated %4.4f Gb\n", rank,
                        double(asked) / gigabyte, static_cast<long long>(asked), double(held) / gigabyte);
    }
    throw;
}

void RankTeam::report_memory(i32 phase) const
{
    const auto report = [&](const char* format, i64 own_bytes) {
        for (i32 rank = 0; rank < ranks.size(); ++rank)
            if (const i64 bytes = ranks.broadcast_value(own_bytes, rank); ranks.is_root())
                std::printf(format, phase, rank, double(bytes) / megabyte);
    };
    report("Memory allocated on phase %3d on Rank # %d\t%4.4lf MB\n", memory.current);
    report("Peak of memory until phase %3d on Rank # %d\t%4.4lf MB\n", memory.peak);
}

template <class I> Rows<I> RankTeam::rows_of(i64 n, const Tracked<Place<I>>& places) const
{
    ranks.require(std::ssize(places) <= std::numeric_limits<I>::max() ? 0 : solver::status::no_memory);
    Rows<I> rows{obtain<I>(n + 2, 0), obtain<I>(std::ssize(places))};
    I *const start = rows.start.data(), *const column = rows.column.data();
    for (const Place<I> place : places) ++start[place.row + i64(2)];
    // After the sums, start[row + 1] is the next free slot of a row, and once the row is filled,
    // its end. Places (1, 4), (0, 3), (1, 4) give starts 0, 0, 1, 3, then 0, 1, 3, 3 with columns
    // 3, 4, 4. The loop below leaves starts 0, 1, 2 and columns 3, 4.
    std::partial_sum(start, start + n + 2, start);
    for (const Place<I> place : places) column[start[place.row + 1]++] = place.column;
    I kept = 0;
    for (i64 i = 0, first = 0; i < n; ++i) {
        const i64 end = start[i + 1];
        if (!std::is_sorted(column + first, column + end)) solver::sort_index(column + first, end - first);
        // start[i] has been rewritten by the turn before, so kept equals it as long as the row has
        // no column. Without this test a row could lose its first column to an equal one that ends
        // the row before.
        for (; first < end; ++first)
            if (kept == start[i] || column[kept - 1] != column[first]) column[kept++] = column[first];
        start[i + 1] = kept;
    }
    rows.start.pop_back();
    // The second array is obtained by all ranks or by none, so one rank with duplicates makes all
    // of them copy.
    if (ranks.maximum(std::ssize(places) - kept) == 0) return rows;
    Tracked<I> single = obtain<I>(kept);
    std::copy_n(column, kept, single.data());
    rows.column = std::move(single);
    return rows;
}

template Rows<i32> RankTeam::rows_of(i64, const Tracked<Place<i32>>&) const;
template Rows<i64> RankTeam::rows_of(i64, const Tracked<Place<i64>>&) const;

}  // namespace vok::cluster
