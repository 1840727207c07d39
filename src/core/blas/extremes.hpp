// The position of the largest or smallest magnitude in a vector: the first of equal ones, and a NaN before all.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <limits>

#include "common/scalar.hpp"
#include "common/vectors.hpp"

namespace vok::core::own {

// Magnitudes are compared by their bits, as integers: their order is the same, with the NaNs above infinity, so that
// those need no test of their own. The best one has the largest rank.
template <class T, bool largest> class ExtremeSearch {
    using R = Real<T>;
    using Rank = std::conditional_t<sizeof(R) == 4, i32, i64>;
    static constexpr Rank all_but_sign = std::numeric_limits<Rank>::max();
    static constexpr Rank infinity = std::bit_cast<Rank>(std::numeric_limits<R>::infinity());
    static constexpr Rank highest_of_numbers = largest ? infinity : -1;
    static constexpr i64 least_for_vectors = 64 / sizeof(T);

public:
    // Counted from 1.
    static i64 position(i64 n, const T* x, i64 incx)
    {
        if (n < 1 || incx < 1) return 0;
        if (n == 1) return 1;  // x may be unreadable then
        Found found{rank(x[0]), 0};
        if (incx == 1 && n > least_for_vectors)
            with_widest_vectors([&](auto bytes) { found = search<bytes()>(n, x); });
        else
            for (i64 i = 1; i < n; ++i)
                if (const Rank next = rank(x[i * incx]); next > found.rank) found = {next, i};
        // NaNs differ in rank, and the first one counts.
        if (found.rank > highest_of_numbers)
            for (found.place = 0; rank(x[found.place * incx]) <= highest_of_numbers;) ++found.place;
        return found.place + 1;
    }

private:
    struct Found {
        Rank rank;
        i64 place;
    };

    // For the smallest, the numbers go below zero in reverse order, and the NaNs stay above it.
    static void rank_bits(auto& bits)
    {
        if constexpr (!largest) bits = bits > infinity ? bits : ~bits;
    }

    static Rank rank(T x)
    {
        Rank bits = std::bit_cast<Rank>(magnitude(x));
        rank_bits(bits);
        return bits;
    }

    // Both lanes of a complex number get its rank.
    template <class Ranks> static void load_ranks(const T* x, Ranks& ranks)
    {
        constexpr int lanes = sizeof(Ranks) / sizeof(Rank);
        std::memcpy(&ranks, x, sizeof(ranks));
        ranks &= all_but_sign;
        if constexpr (is_complex<T>) {
            const auto parts = typename VectorOf<R, lanes>::type(ranks);
            ranks = Ranks(parts + crossed(parts));
        }
        rank_bits(ranks);
    }

    // Each lane keeps its best rank and the group of vectors where it first met it; only the best group is searched.
    template <int bytes> static Found search(i64 n, const T* x)
    {
        constexpr i64 lanes = bytes / sizeof(Rank), width = bytes / sizeof(T), vectors = 4, group = vectors * width;
        using Ranks = typename VectorOf<Rank, lanes>::type;
        Ranks best = Ranks() + ~all_but_sign, where = {}, number = {};
        const auto take_group = [&](const auto& start_of) {
            Ranks top, next;
            load_ranks(x + start_of(0), top);
            unrolled<vectors - 1>([&](int k) {
                load_ranks(x + start_of(k + 1), next);
                top = next > top ? next : top;
            });
            where = top > best ? number : where;
            best = top > best ? top : best;
            number += 1;
        };
        i64 first = 0;
        for (; first + group <= n; first += group) take_group([&](int k) { return first + k * width; });
        if (first < n) take_group([&](int k) { return std::min(first + k * width, n - width); });

        Rank top = best[0], earliest = all_but_sign;
        for (int lane = 0; lane < lanes; ++lane) top = std::max<Rank>(top, best[lane]);
        where = best == top ? where : all_but_sign;
        for (int lane = 0; lane < lanes; ++lane) earliest = std::min<Rank>(earliest, where[lane]);
        i64 place = earliest * group;
        while (top <= highest_of_numbers && rank(x[place]) != top) ++place;
        return {top, place};
    }
};

template <class T> i64 amax(i64 n, const T* x, i64 incx) { return ExtremeSearch<T, true>::position(n, x, incx); }
template <class T> i64 amin(i64 n, const T* x, i64 incx) { return ExtremeSearch<T, false>::position(n, x, incx); }

}  // namespace vok::core::own
