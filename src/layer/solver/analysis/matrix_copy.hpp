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

// Whether the rows first to end - 1 look just as in the copy.
template <class I> bool are_tidy(const Pattern<I>& a, bool triangle, i64 first, i64 end)
{
    bool tidy = true;
    for (i64 i = first; i < end; ++i) {
        const std::span<const I> row = a.row(i);
        if (row.empty() ? triangle : triangle ? row.front() != i + a.base : row.front() < a.base) return false;
        for (size_t k = 1; k < row.size(); ++k) tidy &= row[k - 1] < row[k];
        tidy &= row.empty() || row.back() < a.base + a.n;
    }
    return tidy;
}

// False if the pattern is malformed; `triangle` allows no entry below the diagonal.
template <class I> bool copy_pattern(const Pattern<I>& a, bool triangle, Array<I>& start, Array<I>& column)
{
    if (!starts_ascend(a)) return false;
    // The analysis counts the entries of A + A^T in I.
    if (a.entries() > std::numeric_limits<I>::max() / 2 - a.n) throw std::bad_alloc();
    start.resize(a.n + 1);
    column.resize(a.entries());
    start[a.n] = I(a.entries());
    std::atomic<bool> tidy = true, in_range = true;
    for_slices(a.n, a.entries(), [&](i64 first, i64 end) {
        if (!are_tidy(a, triangle, first, end)) return tidy.store(false, std::memory_order_relaxed);
        for (i64 i = first; i < end; ++i) start[i] = I(a.first(i));
        for (i64 p = a.first(first); p < a.first(end); ++p) column[p] = I(a.column[p] - a.base);
    });
    if (tidy) return true;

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
    collect_rows(a.n, 2 * a.entries(), for_row, start, column);
    return in_range;
}

template <class T> bool are_finite(std::span<const T> values)
{
    constexpr i64 parts = sizeof(T) / sizeof(Real<T>);
    const Real<T>* const part = reinterpret_cast<const Real<T>*>(values.data());
    Real<T> sum = 0;
#pragma omp simd reduction(+ : sum)
    for (i64 k = 0; k < parts * std::ssize(values); ++k) sum += part[k] * 0;
    return sum == 0;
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

template <class I> bool have_same_rows(const Pattern<I>& a, const Pattern<I>& own, i64 first, i64 end)
{
    bool same = true;
    for (i64 i = first; i <= end; ++i) same &= a.first(i) == own.first(i);
    for (i64 p = a.first(first), last = same ? a.first(end) : p; p < last; ++p)
        same &= a.column[p] == own.column[p] + I(a.base);
    return same;
}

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
        std::fill(to.data() + size * own.first(i), to.data() + size * end, T(0));
        for (i64 p = a.first(i), place = own.first(i); p < a.first(i + 1); ++p, ++place) {
            if (a.column[p] < a.base || a.column[p] >= a.base + a.n) return false;
            const i64 j = a.column[p] - a.base;
            if (place == end || own.column[place] != j) place = own.find(i, j);
            if (place < 0) return false;
            from.add_entry(p, to.data() + size * place);
        }
        return true;
    };
    std::atomic<bool> sound = true;
    for_slices(a.n, 2 * size * a.entries(), [&](i64 first, i64 end) {
        bool found = true;
        if (from.block == 1 && have_same_rows(a, own, first, end))
            std::copy(from.values + a.first(first), from.values + a.first(end), to.data() + a.first(first));
        else
            for (i64 i = first; i < end && found; ++i) found = copy_row(i);
        const std::span<T> copied(to.data() + size * own.first(first), to.data() + size * own.first(end));
        if (!found || (from.must_be_finite && !are_finite<T>(copied))) sound.store(false, std::memory_order_relaxed);
        // A triangle's row starts on the diagonal.
        for (i64 i = first; from.hermitian && i < end; ++i)
            make_diagonal_real(from.block, to.data() + size * own.first(i));
    });
    return sound;
}

}  // namespace vok::solver
