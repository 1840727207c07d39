// The solver's own copy of the caller's matrix: from 0, columns ascending and single. A triangle gets all its diagonal
// entries; a whole matrix doesn't, since a matching would move them off the diagonal, where they cause fill.
// All that the caller passes is checked on the way.
#pragma once

#include <atomic>
#include <cmath>
#include <limits>

#include "layer/solver/analysis/graph.hpp"

namespace vok::solver {

template <class I> bool starts_ascend(const Pattern<I>& a)
{
    return a.start[0] == a.base && std::is_sorted(a.start, a.start + a.n + 1);
}

// False if the pattern is malformed; `triangle` allows no entry below the diagonal.
template <class I> bool copy_pattern(const Pattern<I>& a, bool triangle, Array<I>& start, Array<I>& column)
{
    if (!starts_ascend(a)) return false;
    // The analysis counts the entries of A + A^T in I.
    if (a.entries() > std::numeric_limits<I>::max() / 2 - a.n) throw std::bad_alloc();
    std::atomic<bool> in_range = true;
    const auto for_row = [&](i64 i, const auto& visit) {
        std::span<const I> row = a.row(i);
        Array<I> sorted;
        if (std::ranges::adjacent_find(row, std::greater_equal()) != row.end()) {
            sorted.assign(row.begin(), row.end());
            std::ranges::sort(sorted);
            row = {sorted.begin(), std::unique(sorted.begin(), sorted.end())};
        }
        if (!row.empty() && (row.front() < a.base + (triangle ? i : 0) || row.back() >= a.base + a.n))
            return in_range.store(false, std::memory_order_relaxed);
        const I diagonal = I(i + a.base);
        for_union<I>(row, {&diagonal, size_t(triangle)}, [&](I j) { visit(I(j - a.base)); });
    };
    MemoryAccount uncounted;
    collect_rows(a.n, 2 * a.entries(), for_row, start, column, uncounted);
    return in_range;
}

template <class T> bool are_finite(std::span<const T> values)
{
    return std::ranges::all_of(
        values, [](T value) { return std::isfinite(std::real(value)) && std::isfinite(std::imag(value)); });
}

// Of a square block of a Hermitian matrix. Its imaginary parts there count as 0, whatever the caller passes.
template <class T> void make_diagonal_real(i64 order, T* block)
{
    for (i64 i = 0; i < order; ++i) block[i * (order + 1)] = std::real(block[i * (order + 1)]);
}

// The values of the caller: single ones, or square blocks.
template <class T> struct CallerValues {
    const T* values;
    i64 block;
    bool by_rows;
    bool must_be_finite = true;
    bool hermitian = false;

    void add_entry(i64 entry, T* sum) const
    {
        if (block == 1) {
            *sum += values[entry];
            return;
        }
        const T* const from = values + entry * block * block;
        for (i64 j = 0; j < block; ++j)
            for (i64 i = 0; i < block; ++i) sum[i + j * block] += from[by_rows ? j + i * block : i + j * block];
    }
};

// Sums the values into the places of `own`. False if one isn't finite, or has no place there.
template <class T, class I>
bool copy_values(const Pattern<I>& a, const CallerValues<T>& from, const Pattern<I>& own, Array<T>& to)
{
    if (!starts_ascend(a)) return false;
    const i64 size = from.block * from.block;
    if (double(size) * double(own.entries()) > double(to.max_size()) / 2) throw std::bad_alloc();
    to.resize(size * own.entries());
    const auto copy_row = [&](i64 i) {
        const i64 end = own.first(i + 1);
        const std::span<T> row(to.data() + size * own.first(i), to.data() + size * end);
        std::ranges::fill(row, T(0));
        for (i64 p = a.first(i), place = own.first(i); p < a.first(i + 1); ++p, ++place) {
            if (a.column[p] < a.base || a.column[p] >= a.base + a.n) return false;
            const i64 j = a.column[p] - a.base;
            if (place == end || own.column[place] != j) place = own.find(i, j);
            if (place < 0) return false;
            from.add_entry(p, to.data() + size * place);
        }
        const bool sound = !from.must_be_finite || are_finite<T>(row);
        if (from.hermitian) make_diagonal_real(from.block, row.data());  // a triangle's row starts on the diagonal
        return sound;
    };
    std::atomic<bool> sound = true;
    for_items(a.n, 2 * size * a.entries(), [&](i64 i) {
        if (!copy_row(i)) sound.store(false, std::memory_order_relaxed);
    });
    return sound;
}

}  // namespace vok::solver
