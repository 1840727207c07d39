// Copies of a matrix for products with vectors: slices of eight rows, each a series of runs with one number for
// each of its rows, zero where the row has none.
#pragma once

#include <bit>

#include "common/array.hpp"
#include "common/split.hpp"
#include "core/sparse/record_views.hpp"
#include "core/sparse/row_products.hpp"

namespace vok::sparse {

constexpr i64 slice_height = 8;

enum class Runs {
    by_place,    // ESB: run j has the j-th entry of each row, and a column for each of them
    by_diagonal  // sliced DIA: a run lies on a diagonal, and has the column in which that meets the first row
};

template <class T, class I, Runs runs> struct Slices : StageData {
    static constexpr i64 indices_of_run = runs == Runs::by_place ? slice_height : 1;
    static constexpr i64 most_at_once = 64;

    i64 rows = 0, columns = 0;
    Array<i64> starts;  // the first run of each slice, and the number of all
    Array<I> indices;   // counted from 0; diagonals rise within a slice
    Array<T> values, conj_values;

    i64 count() const { return i64(starts.size()) - 1; }

    // y = alpha A x + beta y for at most `most_at_once` slices; y starts with the first of them.
    void multiply(bool conjugated, i64 first, i64 last, const core::sparse::Operands<T>& to) const
    {
        const T* const numbers = (conjugated ? conj_values : values).data();
        with_widest_vectors([&, to](auto bytes) {
            alignas(64) Real<T> room[most_at_once * slice_height * sizeof(T) / sizeof(Real<T>)];
            T* const sums = reinterpret_cast<T*>(room);
            // A padding zero times an infinite number of x must not spoil a row that doesn't use it.
            if (!sum_in_packs<std::min<int>(bytes() / sizeof(T), slice_height)>(numbers, first, last, to.b, sums))
                for (i64 slice = first; slice < last; ++slice)
                    sum_nonzeros(numbers, slice, to.b, sums + (slice - first) * slice_height);
            const i64 height = std::min(last * slice_height, rows) - first * slice_height;
            if (to.beta == T(0))
                for (i64 i = 0; i < height; ++i) to.c[i] = product(to.alpha, sums[i]);
            else
                for (i64 i = 0; i < height; ++i) to.c[i] = product(to.alpha, sums[i]) + product(to.beta, to.c[i]);
        });
    }

private:
    // False when some sum is NaN.
    template <int width> bool sum_in_packs(const T* numbers, i64 first, i64 last, const T* x, T* sums) const
    {
        using Numbers = core::sparse::RegisterPack<T, width>;
        constexpr int packs = slice_height / width;
        constexpr i64 line = 64 / sizeof(T), ahead = 32 * line;
        const I* const index = indices.data();
        // The ends of x with zeros beyond them, for the diagonals that leave the matrix within a slice.
        const i64 last_whole = columns - slice_height;
        T left[2 * slice_height] = {}, right[2 * slice_height] = {};
        if (runs == Runs::by_diagonal) {
            std::copy_n(x, slice_height, left + slice_height);
            std::copy_n(x + last_whole, slice_height, right);
        }
        const auto padded = [&](i64 column) -> const T* {
            if (column < 0) return left + slice_height + column;
            return column > last_whole ? right + (column - last_whole) : x + column;
        };
        Numbers all;
        for (i64 slice = first; slice < last; ++slice, sums += slice_height) {
            const i64 begin = starts[size_t(slice)], end = starts[size_t(slice) + 1];
            // Asked once for a slice: for each diagonal, it would slow down the many slices that lie inside.
            const bool leaves = begin < end && (index[begin] < 0 || index[end - 1] > last_whole);
            Numbers sum[packs];
            for (i64 run = begin; run < end; ++run) {
                const T* const from = numbers + run * slice_height;
                for (i64 k = 0; k < slice_height; k += line) __builtin_prefetch(from + ahead + k);
                if (runs == Runs::by_place) __builtin_prefetch(index + run * slice_height + ahead);
#pragma GCC unroll 4
                for (int k = 0; k < packs; ++k) {
                    Numbers a, b;
                    a.load(from + k * width);
                    if constexpr (runs == Runs::by_place)
                        b.gather(x, index + run * slice_height + k * width);
                    else
                        b.load((leaves ? padded(index[run]) : x + index[run]) + k * width);
                    sum[k].add_product(a, b);
                }
            }
#pragma GCC unroll 4
            for (int k = 0; k < packs; ++k) {
                sum[k].store(sums + k * width);
                all.add(sum[k]);
            }
        }
        return !all.has_nan();
    }

    [[gnu::noinline]] void sum_nonzeros(const T* numbers, i64 slice, const T* x, T* sums) const
    {
        std::fill_n(sums, slice_height, T(0));
        for (i64 run = starts[size_t(slice)]; run < starts[size_t(slice) + 1]; ++run)
            for (i64 row = 0; row < slice_height; ++row) {
                const i64 place = run * slice_height + row;
                const i64 column = runs == Runs::by_place ? indices[size_t(place)] : indices[size_t(run)] + row;
                if (numbers[place] != T(0)) sums[row] += product(numbers[place], x[column]);
            }
    }
};

template <class T, class I> Slice rows_of_slice(const Csr<T, I>& a, i64 slice)
{
    return {slice * slice_height, std::min(slice_height, a.rows - slice * slice_height)};
}

template <class T, class I> i64 longest_row(const Csr<T, I>& a, i64 slice)
{
    const auto [top, height] = rows_of_slice(a, slice);
    i64 longest = 0;
    for (i64 row = top; row < top + height; ++row) longest = std::max(longest, a.end(row) - a.begin(row));
    return longest;
}

// Calls use(diagonal) for all diagonals of a slice, for some of them repeatedly: most entries of a grid's matrix
// continue the one above them, and are left out.
template <class T, class I, class Use> void each_diagonal(const Csr<T, I>& a, i64 slice, const Use& use)
{
    const auto [top, height] = rows_of_slice(a, slice);
    for (i64 i = 0; i < height; ++i) {
        i64 above = i > 0 ? a.begin(top + i - 1) : 0;
        const i64 above_end = i > 0 ? a.end(top + i - 1) : 0;
        for (i64 p = a.begin(top + i); p < a.end(top + i); ++p, ++above)
            if (above >= above_end || a.indices[p] - 1 != a.indices[above]) use(I(a.indices[p] - a.base - i));
    }
}

// The diagonals of a slice in rising order, each once.
template <class T, class I> void list_diagonals(const Csr<T, I>& a, i64 slice, Array<I>& diagonals)
{
    diagonals.clear();
    each_diagonal(a, slice, [&](I diagonal) { diagonals.push_back(diagonal); });
    std::sort(diagonals.begin(), diagonals.end());
    diagonals.erase(std::unique(diagonals.begin(), diagonals.end()), diagonals.end());
}

// Their number, by a hash table: where nearly every entry has a diagonal of its own, sorting takes ten times as long.
template <class I> class DiagonalCounter {
public:
    template <class T> i64 operator()(const Csr<T, I>& a, i64 slice)
    {
        const auto [top, height] = rows_of_slice(a, slice);
        i64 entries = 0, count = 0;
        for (i64 row = top; row < top + height; ++row) entries += std::max<i64>(a.end(row) - a.begin(row), 0);
        if (entries == 0) return 0;
        if (entries > most_hashed) {
            list_diagonals(a, slice, listed_);
            return i64(listed_.size());
        }
        if (2 * entries > i64(places_.size())) {
            places_.assign(std::bit_ceil(size_t(4 * entries)), Place());
            shift_ = 64 - std::countr_zero(places_.size());
        }
        ++turn_;
        each_diagonal(a, slice, [&](I diagonal) { count += insert(diagonal); });
        return count;
    }

private:
    static constexpr i64 most_hashed = 4096;  // so that the table stays in the cache

    struct Place {
        I diagonal = 0;
        I turn = 0;  // in which it was taken: after that, it's free again
    };

    bool insert(I diagonal)
    {
        constexpr uint64_t golden_ratio = 0x9E3779B97F4A7C15;  // spreads neighbours
        for (size_t at = uint64_t(diagonal) * golden_ratio >> shift_;; at = (at + 1) & (places_.size() - 1)) {
            Place& place = places_[at];
            if (place.turn != turn_) {
                place = {diagonal, turn_};
                return true;
            }
            if (place.diagonal == diagonal) return false;
        }
    }

    Array<Place> places_;
    Array<I> listed_;
    int shift_ = 0;
    I turn_ = 0;
};

template <class T, class I>
void fill_slice(const Csr<T, I>& a, i64 slice, Slices<T, I, Runs::by_place>& to, T* numbers, Array<I>&)
{
    const auto [top, height] = rows_of_slice(a, slice);
    const i64 begin = to.starts[size_t(slice)] * slice_height, end = to.starts[size_t(slice) + 1] * slice_height;
    std::fill(numbers + begin, numbers + end, T(0));
    std::fill(to.indices.begin() + begin, to.indices.begin() + end, I(0));
    for (i64 i = 0; i < height; ++i)
        for (i64 p = a.begin(top + i), place = begin + i; p < a.end(top + i); ++p, place += slice_height) {
            to.indices[size_t(place)] = I(a.indices[p] - a.base);
            numbers[place] = a.values[p];
        }
}

template <class T, class I>
void fill_slice(const Csr<T, I>& a, i64 slice, Slices<T, I, Runs::by_diagonal>& to, T* numbers, Array<I>& diagonals)
{
    const auto [top, height] = rows_of_slice(a, slice);
    list_diagonals(a, slice, diagonals);
    const i64 begin = to.starts[size_t(slice)];
    std::copy(diagonals.begin(), diagonals.end(), to.indices.begin() + begin);
    numbers += begin * slice_height;
    std::fill_n(numbers, diagonals.size() * slice_height, T(0));
    for (i64 i = 0; i < height; ++i) {
        auto next = diagonals.begin();
        for (i64 p = a.begin(top + i); p < a.end(top + i); ++p, ++next) {
            const I diagonal = I(a.indices[p] - a.base - i);
            if (next == diagonals.end() || *next != diagonal) next = std::ranges::lower_bound(diagonals, diagonal);
            numbers[(next - diagonals.begin()) * slice_height + i] += a.values[p];  // repeated entries add up
        }
    }
}

}  // namespace vok::sparse
