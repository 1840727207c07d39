// Products of integers in which C has few rows or few columns.
//
// One operand is long then and read only once, so it goes through the first-level cache strip by strip: elements that
// follow each other along the depth become pairs of 16-bit numbers, which one instruction multiplies with those of the
// small operand and adds up in 32 bits. Offsets are added on the way.
#pragma once

#include "core/blas/kept_memory.hpp"
#include "core/blas/panels.hpp"
#include "core/blas/results.hpp"

namespace vok::core::integers {

constexpr i64 block_rows = 24;    // of the small operand
constexpr i64 block_depth = 240;  // so many products of a 16-bit number and a part of another add up in 32 bits

// Where sums of 16-bit numbers might not fit into 32 bits, those of the small operand are split: 256 * high + low.
template <class T> constexpr i64 most_parts = sizeof(T);

// A word has so many elements that follow each other along the depth. Those of 8 bits make two pairs: the first with
// the third, and the second with the fourth.
template <class T> constexpr i64 in_word = 4 / sizeof(T);
template <class T> constexpr i64 in_run = 32 / sizeof(T);  // a run fills a register
template <class T> constexpr i64 pairs_of(i64 depth) { return round_up(depth, in_word<T>) / 2; }

#ifdef __AVX2__
// Writes the pairs of 8 positions. The offset stays out of 16-bit numbers, which have no room for it.
template <class T> [[gnu::always_inline]] inline void write_pairs(__m256i words, __m256i offset, i64 height, i32* to)
{
    if constexpr (sizeof(T) == 2) {
        store_run(to, words);
    } else {
        const auto widen = [=](__m256i odd) {
            return _mm256_add_epi16(offset,
                                    std::is_signed_v<T> ? _mm256_srai_epi16(odd, 8) : _mm256_srli_epi16(odd, 8));
        };
        store_run(to, widen(_mm256_slli_epi16(words, 8)));
        store_run(to + height, widen(words));
    }
}

// Of a strip whose elements adjoin along the depth. It reads whole runs, and takes what follows the depth as 0.
template <class T> void pack_along_depth(const T* x, i64 ld, i64 depth, __m256i offset, i64 height, i32* pairs)
{
    constexpr i64 edge = 8;
    const i64 words = round_up(depth, in_word<T>) / in_word<T>, step = height * in_word<T> / 2;
    const __m256i places = _mm256_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20,
                                            21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31);
    // So few rows at a time stay in the cache even when their distance puts all of them into the same places of it.
    for (i64 i = 0; i < height; i += edge)
        for (i64 q = 0; q < words; q += edge) {
            const i64 bytes = std::min<i64>((depth - q * in_word<T>)*i64(sizeof(T)), 32);
            const __m256i within = _mm256_cmpgt_epi8(_mm256_set1_epi8(char(bytes)), places);
            trans::Register<i32>::type rows[edge];
#    pragma GCC unroll 8
            for (i64 r = 0; r < edge; ++r)
                rows[r] = trans::Register<i32>::type(within & load_run(x + (i + r) * ld + q * in_word<T>));
            trans::transpose_registers(rows);
            i32* const to = pairs + q * step + i;
            if (q + edge <= words) {
#    pragma GCC unroll 8
                for (i64 r = 0; r < edge; ++r) write_pairs<T>(__m256i(rows[r]), offset, height, to + r * step);
            } else {
                for (i64 r = 0; r < words - q; ++r) write_pairs<T>(__m256i(rows[r]), offset, height, to + r * step);
            }
        }
}

// Of a strip whose elements adjoin along its length.
template <class T> void pack_along_length(const T* x, i64 ld, i64 depth, __m256i offset, i64 height, i32* pairs)
{
    // Unpacking works in halves of a register. This order makes neighbours of its results.
    const __m256i order = _mm256_setr_epi8(0, 1, 2, 3, 8, 9, 10, 11, -1, -1, -1, -1, -1, -1, -1, -1, 4, 5, 6, 7, 12, 13,
                                           14, 15, -1, -1, -1, -1, -1, -1, -1, -1);
    for (i64 l = 0; l < depth; l += in_word<T>, pairs += height * in_word<T> / 2)
        for (i64 i = 0; i < height; i += 16) {
            const auto row = [&](i64 r) {
                const T* const from = x + std::min(l + r, depth - 1) * ld + i;
                if constexpr (sizeof(T) == 2) return _mm256_permute4x64_epi64(load_run(from), 0xd8);
                return _mm256_shuffle_epi8(_mm256_broadcastsi128_si256(load_bytes(from)), order);
            };
            const __m256i a = row(0), b = row(1);
            __m256i low = a, high = b;
            if constexpr (sizeof(T) == 1) low = _mm256_unpacklo_epi8(a, b), high = _mm256_unpacklo_epi8(row(2), row(3));
            write_pairs<T>(_mm256_unpacklo_epi16(low, high), offset, height, pairs + i);
            write_pairs<T>(_mm256_unpackhi_epi16(low, high), offset, height, pairs + i + 8);
        }
}

// Packs a block of the strip at position i, from depth l on. What can't be read in whole runs is copied first.
template <class T>
void pack_strip(Operand<T> x, i64 i, i64 length, i64 l, i64 depth, i64 all_depth, i32 x_offset, i64 height, i32* pairs)
{
    const __m256i offset = _mm256_set1_epi16(int16_t(x_offset));
    const T* const first = x.from(i, l).first;
    const i64 count = std::min(height, length - i), whole = round_up(depth, in_run<T>);
    // From the first element of the last run to the end of the operand.
    const i64 up_to_end = x.step == 1 ? (all_depth - l - depth) * x.depth_step + length - i
                                      : (length - i - height) * x.step + all_depth - l;
    if (x.step == 1 && up_to_end >= height) return pack_along_length(first, x.depth_step, depth, offset, height, pairs);
    if (x.step != 1 && up_to_end >= whole) return pack_along_depth(first, x.step, depth, offset, height, pairs);

    T copy[widest_strip * round_up(block_depth, in_run<T>)];
    std::fill_n(copy, height * whole, T(0));
    if (x.step == 1) {
        for (i64 q = 0; q < depth; ++q) std::copy_n(first + q * x.depth_step, count, copy + q * height);
        pack_along_length(copy, height, depth, offset, height, pairs);
    } else {
        for (i64 r = 0; r < count; ++r) std::copy_n(first + r * x.step, depth, copy + r * whole);
        pack_along_depth(copy, whole, depth, offset, height, pairs);
    }
}

// A block of the small operand, as pairs in the kernel's strips. What follows the depth is 0. Those of 8 bits are
// packed like the long operand first.
template <class T> void pack_small(Operand<T> y, i64 rows, i64 first, i64 depth, i64 all_depth, i32 offset, i32* to)
{
    constexpr i64 apart = in_word<T> / 2;  // from the first element of a pair to the second
    const i64 width = panel_kernel<i32>().width, steps = pairs_of<T>(depth), height = round_up(rows, 16);
    std::fill_n(to, steps * round_up(rows, width), 0);
    alignas(64) i32 pairs[widest_strip * block_depth / 2];
    pack_strip(y, 0, rows, first, depth, all_depth, offset, height, pairs);
    for (i64 c = 0; c < rows; c += width)
        for (i64 p = 0; p < steps; ++p, to += width) {
            const i64 l = p / apart * in_word<T> + p % apart, count = std::min(width, height - c);
            const i32 within = (l < depth ? 0xffff : 0) | (l + apart < depth ? -0x10000 : 0);
            for (i64 r = 0; r < count; ++r) to[r] = pairs[p * height + c + r] & within;
        }
}

// Those of 16 bits may have two parts, of which the high ones are the first rows.
inline void pack_small(Operand<int16_t> y, i64 rows, i64 depth, i32 offset, i64 parts, i32* to)
{
    const i64 width = panel_kernel<i32>().width, steps = pairs_of<int16_t>(depth);
    std::fill_n(to, steps * round_up(parts * rows, width), 0);
    const auto place = [=](i64 column) { return to + column / width * width * steps + column % width; };
    const auto pair = [](i32 first, i32 second) { return i32((uint32_t(second) << 16) | (uint32_t(first) & 0xffff)); };
    const auto upper = [](i32 value) { return (value + 128) >> 8; };
    i32 values[block_depth + 1];
    for (i64 r = 0; r < rows; ++r) {
        const int16_t* const row = y.from(r, 0).first;
        for (i64 l = 0; l < depth; ++l) values[l] = row[l * y.depth_step] + offset;
        values[depth] = 0;
        i32 *high = place(r), *low = place(rows + r);
        for (i64 l = 0; l < depth; l += 2, high += width) {
            const i32 first = values[l], second = values[l + 1];
            if (parts == 1) {
                *high = pair(first, second);
            } else {
                *high = pair(upper(first), upper(second));
                *low = pair(first - 256 * upper(first), second - 256 * upper(second));
                low += width;
            }
        }
    }
}

// Whether the sum of a block fits into 32 bits for each row, whatever 16-bit numbers it is multiplied with.
template <class T> bool is_short(Operand<T> y, i64 rows, i64 depth, i32 offset)
{
    for (i64 r = 0; r < rows; ++r)
        for (i64 l = 0, sum = 0; l < depth; ++l) {
            const i64 value = std::abs(*y.from(r, l).first + offset);
            sum = (l % block_depth ? sum : 0) + value;
            if (value > 32767 || sum > 65535) return false;
        }
    return true;
}

// sums := 256 * high + low, if all of them fit into 32 bits
inline bool join(i64 count, const i32* high, const i32* low, i32* sums)
{
    i32 lost = 0;
    for (i64 i = 0; i < count; ++i) {
        const i32 upper = high[i] + (low[i] >> 8);  // what the sum has above its last 8 bits
        lost |= upper ^ (i32(uint32_t(upper) << 8) >> 8);
        sums[i] = i32((uint32_t(high[i]) << 8) + uint32_t(low[i]));
    }
    return !lost;
}

// Calls take(i, count, height, sums) for the positions of each strip: a row's sums stand `height` apart from the next.
// They are integers of 32 bits where all of a strip fit, and doubles elsewhere.
template <class X, class Y, class Take>
void multiply_rows(i64 length, Operand<X> x, i32 x_offset, i64 rows, Operand<Y> y, i32 y_offset, i64 depth, i32* room,
                   const Take& take)
{
    const PanelKernel<i32>& kernel = panel_kernel<i32>();
    const i64 parts = most_parts<X> == 1 || is_short(y, rows, depth, y_offset) ? 1 : 2;
    const i64 height = kernel.height, columns = parts * rows, all_columns = round_up(columns, kernel.width);
    const auto block_at = [=](i64 l) { return room + l / 2 * all_columns; };
    for (i64 l = 0; l < depth; l += block_depth) {
        const i64 block = std::min(block_depth, depth - l);
        if constexpr (most_parts<Y> == 1)
            pack_small(y, rows, l, block, depth, y_offset, block_at(l));
        else
            pack_small(y.from(0, l), rows, block, y_offset, parts, block_at(l));
    }

    // What the offset of x adds, where its elements have no room for it.
    double extra[block_rows] = {};
    const bool has_extra = sizeof(X) == 2 && x_offset;
    for (i64 r = 0; r < rows && has_extra; ++r)
        for (i64 l = 0; l < depth; ++l) extra[r] += double(x_offset) * (*y.from(r, l).first + y_offset);

    alignas(64) i32 pairs[widest_strip * block_depth / 2];
    alignas(64) i32 sums[most_parts<X> * block_rows * widest_strip], joined[block_rows * widest_strip];
    alignas(64) double totals[block_rows * widest_strip];
    const i64 size = rows * height;
    const auto multiply_block = [&](i64 i, i64 l) {
        const i64 block = std::min(block_depth, depth - l), steps = pairs_of<X>(block);
        pack_strip(x, i, length, l, block, depth, x_offset, height, pairs);
        for (i64 c = 0; c < columns; c += kernel.width)
            kernel.multiply(steps, pairs, block_at(l) + c * steps, height, std::min(kernel.width, columns - c),
                            sums + c * height);
    };
    bool fit = depth <= block_depth && !has_extra;  // once sums don't, the next ones hardly will
    for (i64 i = 0; i < length; i += height) {
        const i64 count = std::min(height, length - i);
        multiply_block(i, 0);
        fit = fit && (parts == 1 || join(size, sums, sums + size, joined));
        if (fit) {
            take(i, count, height, parts == 1 ? sums : joined);
            continue;
        }
        for (i64 l = 0; l < depth; l += block_depth) {
            if (l) multiply_block(i, l);
            for (i64 r = 0; r < rows; ++r)
                for (i64 s = r * height; s < (r + 1) * height; ++s) {
                    const double sum = parts == 1 ? sums[s] : 256.0 * sums[s] + sums[s + size];
                    totals[s] = sum + (l ? totals[s] : extra[r]);
                }
        }
        take(i, count, height, totals);
    }
}

// Columns of C are long: each strip goes to its place.
struct ToColumns {
    const IntegerResult& result;
    i64 first, rows;
    template <class Sum> void operator()(i64 i, i64 count, i64 height, const Sum* sums) const
    {
        for (i64 r = 0; r < rows; ++r) result.column(i, first + r, count, sums + r * height);
    }
};

// Rows of C are long: the same is done in a transposed copy of the columns in question.
struct ToRows {
    const IntegerResult& result;
    i64 first, rows, length;

    void operator()(i64 j, i64 count, i64 height, const i32* sums) const
    {
        if (result.keeps_sums())
            write(j, count, height, sums);
        else
            compute(j, count, height, sums);
    }
    void operator()(i64 j, i64 count, i64 height, const double* sums) const { compute(j, count, height, sums); }

private:
    template <class Sum> void compute(i64 j, i64 count, i64 height, const Sum* sums) const
    {
        alignas(32) i32 values[block_rows * widest_strip];
        if (result.beta != 0)
            for (i64 i = 0; i < count; ++i)
                for (i64 r = 0; r < rows; ++r) values[r * height + i] = result.c[first + r + (j + i) * result.ldc];
        IntegerResult transposed = result;
        transposed.c = values, transposed.ldc = height;
        transposed.offset.first = result.offset.from(first, j);
        std::swap(transposed.offset.row_step, transposed.offset.column_step);
        for (i64 r = 0; r < rows; ++r) transposed.column(0, r, count, sums + r * height);
        write(j, count, height, values);
    }

    void write(i64 j, i64 count, i64 height, const i32* values) const
    {
        constexpr i64 edge = 8;
        i32 room[widest_strip * block_rows + edge];
        i32* const c = result.c + first + j * result.ldc;
        if (rows == 1) {
            for (i64 i = 0; i < count; ++i) c[i * result.ldc] = values[i];
            return;
        }
        // Tiles write beyond the last row. What follows there is written later, unless it isn't ours.
        const bool more = result.ldc == rows && result.beta == 0 && (length - j - count) * rows >= edge;
        const bool direct = count == height && (rows % edge == 0 || more);
        i32* const to = direct ? c : room;
        const i64 ld = direct ? result.ldc : rows;
        for (i64 r = round_up(rows, edge) - edge; r >= 0; r -= edge)
            for (i64 i = 0; i < height; i += edge) {
                trans::Register<i32>::type tile[edge];
#    pragma GCC unroll 8
                for (i64 q = 0; q < edge; ++q)
                    tile[q] = trans::Register<i32>::type(load_run(values + std::min(r + q, rows - 1) * height + i));
                trans::transpose_registers(tile);
#    pragma GCC unroll 8
                for (i64 q = 0; q < edge; ++q) store_run(to + (i + q) * ld + r, __m256i(tile[q]));
            }
        if (direct) return;
        if (result.ldc == rows)
            std::copy_n(room, count * rows, c);
        else
            for (i64 i = 0; i < count; ++i) std::copy_n(room + i * rows, rows, c + i * result.ldc);
    }
};

template <class X, class Y, class Take>
bool multiply(i64 length, Operand<X> x, i32 x_offset, i64 rows, Operand<Y> y, i32 y_offset, i64 depth,
              const Take& take_from)
{
    const i64 columns = round_up(most_parts<X> * std::min(rows, block_rows), panel_kernel<i32>().width);
    i32* const room = reinterpret_cast<i32*>(kept_memory(columns * round_up(depth, 4) / 2 * i64(sizeof(i32))));
    if (!room) return false;
    for (i64 r = 0; r < rows; r += block_rows) {
        const i64 count = std::min(block_rows, rows - r);
        multiply_rows(length, x, x_offset, count, y.from(r, 0), y_offset, depth, room, take_from(r, count));
    }
    return true;
}

// False when there is no memory.
template <class A, class B>
bool multiply(i64 m, i64 n, i64 k, Operand<A> a, i32 ao, Operand<B> b, i32 bo, const IntegerResult& result)
{
    if (m <= n)
        return multiply(n, b, bo, m, a, ao, k, [&](i64 first, i64 rows) { return ToRows{result, first, rows, n}; });
    return multiply(m, a, ao, n, b, bo, k, [&](i64 first, i64 rows) { return ToColumns{result, first, rows}; });
}
#else
template <class... Arguments> bool multiply(const Arguments&...) { return false; }
#endif

}  // namespace vok::core::integers
