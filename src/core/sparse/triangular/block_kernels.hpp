// Solves and products with one block of rows, from its slices.
#pragma once

#include "core/sparse/triangular/chunk_sums.hpp"
#include "core/sparse/triangular/slices.hpp"

namespace vok::sparse {

// What a sweep does with a row's rest: its right-hand side less the side's entries times x.
enum class SweepKind {
    solve,        // x = rest / d
    from_zero,    // the same, and the rest is kept for the way back
    from_start,   // the rest is kept, and x = (rest - start_product) / d
    with_product  // x = rest / d, and the side's entries times x are kept
};

template <class T> struct SweepVectors {
    const T* inverse;  // of the diagonal; null for ones
    const T* rhs;      // may be x
    T* x;
    T* kept = nullptr;
    const T* start_product = nullptr;

    template <SweepKind kind> [[gnu::always_inline]] T finish(i64 row, T rest) const
    {
        if constexpr (kind == SweepKind::from_zero || kind == SweepKind::from_start) kept[row] = rest;
        if constexpr (kind == SweepKind::from_start) rest -= start_product[row];
        if constexpr (kind == SweepKind::with_product) kept[row] = rhs[row] - rest;
        return x[row] = kind == SweepKind::solve && !inverse ? rest : product(rest, inverse[row]);
    }
};

// Goes through the chunks of a block once.
template <class T, class I, ChunkLayout layout, Side side> class BlockReader {
    static constexpr int width = chunk_rows(layout);
    static constexpr i64 direction = direction_of(side);
    using Sums = ChunkSums<T, width>;

public:
    BlockReader(const SideSlices<T, I>& slices, const SlicePlace& start)
        : heads_(slices.heads.data() + start.chunk),
          values_(slices.values.data() + start.value),
          indices_(slices.indices.data() + start.index),
          masks_(slices.masks.data() + start.mask)
    {
    }

    // Reads x only in the block's rows and where they have entries.
    template <SweepKind kind> [[gnu::always_inline]] void solve(Slice block, const SweepVectors<T> v)
    {
        for_chunks(
            block, width, side, [&](Slice rows) __attribute__((always_inline)) {
                const ChunkHead<I> head = *heads_++;
                const Sums sums = outer_sums(head, rows.first, v.x);
                const auto finish = [&](i64 row, T sum) { v.template finish<kind>(row, v.rhs[row] - sum); };
                if constexpr (layout == ChunkLayout::regular)
                    solve_chain<kind>({rows.first, width}, sums, v);
                else if constexpr (layout == ChunkLayout::narrow)
                    with_inner_rows(head, rows, sums, v.x, finish);
                else if (head.inner_distances == beside_diagonal)
                    solve_chain<kind>(rows, sums, v);
                else
                    with_inner_slices(head, rows, sums, v.x, finish);
            });
    }

    // y += the side times x.
    [[gnu::always_inline]] void multiply(Slice block, const T* x, T* y)
    {
        for_chunks(
            block, width, side, [&](Slice rows) __attribute__((always_inline)) {
                const ChunkHead<I> head = *heads_++;
                Sums sums = outer_sums(head, rows.first, x);
                if constexpr (layout == ChunkLayout::narrow) {
                    with_inner_rows(head, rows, sums, x, [&](i64 row, T sum) { y[row] += sum; });
                } else {
                    for (unsigned left = head.inner_distances; left; left &= left - 1)
                        sums.add_diagonal(next_slice(), *masks_++, x + rows.first - direction * std::countr_zero(left));
                    for (i64 slot = 0; slot < rows.size; ++slot) y[rows.first + slot] += sums[slot];
                }
            });
    }

private:
    [[gnu::always_inline]] const T* next_slice()
    {
        constexpr int ahead = 2048 / sizeof(T), line = 64 / sizeof(T);
        for (int i = 0; i < width; i += line) __builtin_prefetch(values_ + ahead + i);
        return std::exchange(values_, values_ + width);
    }

    [[gnu::always_inline]] Sums outer_sums(const ChunkHead<I>& head, i64 top, const T* x)
    {
        Sums sums;
        if (head.banded)
            for (I slice = 0; slice < head.outer_slices; ++slice)
                sums.add_diagonal(next_slice(), *masks_++, x + top + *indices_++);
        else
            for (I slice = 0; slice < head.outer_slices; ++slice, indices_ += width)
                sums.add_gathered(next_slice(), *masks_++, x, indices_);
        return sums;
    }

    // Each row needs the one before it, which comes in a register instead of through memory.
    template <SweepKind kind>
    [[gnu::always_inline]] void solve_chain(Slice rows, const Sums& sums, const SweepVectors<T>& v)
    {
        const T* const values = next_slice();
        const unsigned mask = *masks_++;
        const i64 leader = in_sweep_order(side, rows.size, 0);
        T before = mask >> leader & 1 ? v.x[rows.first + leader - direction] : T(0);
        for (i64 step = 0; step < rows.size; ++step) {
            const i64 slot = leader + direction * step, row = rows.first + slot;
            T rest = v.rhs[row] - sums[slot];
            if (mask >> slot & 1) rest -= product(values[slot], before);
            before = v.template finish<kind>(row, rest);
        }
    }

    // These two call take(row, all its entries times x) in the order of the sweep, which may write that row of x.
    template <class Take>
    [[gnu::always_inline]] void with_inner_rows(const ChunkHead<I>& head, Slice rows, const Sums& sums, const T* x,
                                                const Take& take)
    {
        for (i64 step = 0; step < rows.size; ++step) {
            const i64 slot = in_sweep_order(side, rows.size, step), row = rows.first + slot;
            T sum = sums[slot];
            for (unsigned left = head.inner_distances ? *masks_++ : 0; left; left &= left - 1)
                sum += product(*values_++, x[row - direction * std::countr_zero(left)]);
            take(row, sum);
        }
    }

    template <class Take>
    [[gnu::always_inline]] void with_inner_slices(const ChunkHead<I>& head, Slice rows, const Sums& sums, const T* x,
                                                  const Take& take)
    {
        const int slices = std::popcount(head.inner_distances);
        i64 offsets[width];
        for (unsigned left = head.inner_distances, slice = 0; left; left &= left - 1)
            offsets[slice++] = -direction * std::countr_zero(left);
        for (i64 step = 0; step < rows.size; ++step) {
            const i64 slot = in_sweep_order(side, rows.size, step), row = rows.first + slot;
            T sum = sums[slot];
            // The nearest unknown is the latest. An empty place multiplies its own zero: a branch would be guessed
            // wrong.
            for (int slice = slices - 1; slice >= 0; --slice) {
                const T* const value = values_ + slice * width + slot;
                const T* const factors[] = {value, x + row + offsets[slice]};
                sum += product(*value, *factors[masks_[slice] >> slot & 1]);
            }
            take(row, sum);
        }
        masks_ += slices;
        values_ += slices * width;
    }

    const ChunkHead<I>* heads_;
    const T* values_;
    const I* indices_;
    const uint8_t* masks_;
};

}  // namespace vok::sparse
