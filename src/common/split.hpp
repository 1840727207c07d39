// Rules that give each piece of a parallel region its share of the work.
#pragma once

#include <vok/types.h>

#include <algorithm>

namespace vok {

struct Slice {
    i64 first;
    i64 size;  // 0 for a piece that has nothing to do
};

constexpr i64 ceil_div(i64 n, i64 unit) { return (n + unit - 1) / unit; }

// As many pieces as there are units of work, one thread each at the most.
constexpr i64 pieces_for(i64 n, i64 unit, i64 threads) { return std::min(ceil_div(n, unit), threads); }

// How many pieces to make of work that takes so many nanoseconds on one thread. Four for each thread even
// out their speeds, but each of them should last, or starting them costs more than it saves.
constexpr i64 pieces_lasting(double nanoseconds, i64 most, i64 threads)
{
    constexpr double least = 15e3, full = 20e3;
    if (threads < 2) return 1;
    const i64 few = i64(std::min(nanoseconds / least, double(threads)));
    const i64 many = i64(std::min(nanoseconds / full, double(4 * threads)));
    return std::max<i64>(std::min(std::max(few, many), most), 1);
}

// Shares that differ by one at the most, the longer ones first.
constexpr Slice slice_even(i64 n, i64 pieces, i64 piece)
{
    const i64 share = std::max<i64>(n / pieces, 1), longer = std::max<i64>(n - share * pieces, 0);
    const i64 first = std::min(n, piece * share + std::min(piece, longer));
    return {first, std::min(share + (piece < longer), n - first)};
}

// Even shares that begin at multiples of a unit.
constexpr Slice slice_in_units(i64 n, i64 unit, i64 pieces, i64 piece)
{
    const Slice units = slice_even(ceil_div(n, unit), pieces, piece);
    const i64 first = std::min(units.first * unit, n);
    return {first, std::min(units.size * unit, n - first)};
}

// Shares of ceil(n / pieces); the last ones may be short or empty.
constexpr Slice slice_ceil(i64 n, i64 pieces, i64 piece)
{
    const i64 share = ceil_div(n, pieces), first = std::min(n, piece * share);
    return {first, std::min(share, n - first)};
}

}  // namespace vok
