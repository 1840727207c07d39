// Products of integers.
//
// The operand on the longer side of C goes through the first-level cache strip by strip: elements that follow each
// other along the depth become pairs of 16-bit numbers, which one instruction multiplies with those of the small
// operand and adds up in 32 bits. Offsets are added on the way. Of the small operand, a block of rows is packed at a
// time.
#pragma once

#include "core/blas/kept_memory.hpp"
#include "core/blas/panels.hpp"
#include "core/blas/results.hpp"

namespace vok::core::integers {

constexpr i64 block_rows = 48;         // of the small operand, unless they are so deep that they take more than this:
constexpr i64 most_packed = 16 << 20;  // bytes
constexpr i64 span = 64;          // of the long operand: positions whose cache lines are used up before they are left
constexpr i64 block_depth = 240;  // so many products of a 16-bit number and a part of another add up in 32 bits

// Where sums of 16-bit numbers might not fit into 32 bits, those of the small operand are split: 256 * high + low.
template <class T> constexpr i64 most_parts = sizeof(T);

// A word has so many elements that follow each other along the depth. Those of 8 bits make two pairs: the first with
// the third, and the second with the fourth.
template <class T> constexpr i64 in_word = 4 / sizeof(T);
template <class T> constexpr i64 in_run = 32 / sizeof(T);  // a run fills a register
template <class T> constexpr i64 pairs_of(i64 depth) { return round_up(depth, in_word<T>) / 2; }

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

constexpr i64 edge = 8;         // of a tile: so many pairs fill a register
constexpr i64 length_run = 16;  // positions that are packed together where they adjoin

// Of `count` rows of a strip whose elements adjoin along the depth. It reads whole runs of 8 rows at a time, and takes
// what follows the depth as 0.
template <class T>
void pack_along_depth(const T* x, i64 ld, i64 count, i64 depth, __m256i offset, i64 height, i32* pairs)
{
    const i64 words = round_up(depth, in_word<T>) / in_word<T>, step = height * in_word<T> / 2;
    const __m256i places = _mm256_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18, 19, 20,
                                            21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31);
    // So few rows at a time stay in the cache even when their distance puts all of them into the same places of it.
    for (i64 i = 0; i < count; i += edge)
        for (i64 q = 0; q < words; q += edge) {
            const i64 bytes = std::min<i64>((depth - q * in_word<T>)*i64(sizeof(T)), 32);
            const __m256i within = _mm256_cmpgt_epi8(_mm256_set1_epi8(char(bytes)), places);
            trans::Register<i32>::type rows[edge];
#pragma GCC unroll 8
            for (i64 r = 0; r < edge; ++r)
                rows[r] = trans::Register<i32>::type(within & load_run(x + (i + r) * ld + q * in_word<T>));
            trans::transpose_registers(rows);
            i32* const to = pairs + q * step + i;
            if (q + edge <= words) {
#pragma GCC unroll 8
                for (i64 r = 0; r < edge; ++r) write_pairs<T>(__m256i(rows[r]), offset, height, to + r * step);
            } else {
                for (i64 r = 0; r < words - q; ++r) write_pairs<T>(__m256i(rows[r]), offset, height, to + r * step);
            }
        }
}

// Of a strip whose elements adjoin along its length. It reads 16 rows at a time.
template <class T>
void pack_along_length(const T* x, i64 ld, i64 count, i64 depth, __m256i offset, i64 height, i32* pairs)
{
    // Unpacking works in halves of a register. This order makes neighbours of its results.
    const __m256i order = _mm256_setr_epi8(0, 1, 2, 3, 8, 9, 10, 11, -1, -1, -1, -1, -1, -1, -1, -1, 4, 5, 6, 7, 12, 13,
                                           14, 15, -1, -1, -1, -1, -1, -1, -1, -1);
    for (i64 l = 0; l < depth; l += in_word<T>, pairs += height * in_word<T> / 2)
        for (i64 i = 0; i < count; i += length_run) {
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

// Packs a block of `count` rows of the operand, from position i and depth l on. What can't be read in whole runs, as
// the operand ends there, is copied first.
template <class T>
void pack_strip(Operand<T> x, i64 i, i64 count, i64 length, i64 l, i64 depth, i64 all_depth, i32 x_offset, i64 height,
                i32* pairs)
{
    const __m256i offset = _mm256_set1_epi16(int16_t(x_offset));
    const T* const first = x.from(i, l).first;
    T copy[widest_strip * round_up(block_depth, in_run<T>)];
    if (x.step == 1) {
        const i64 wide = round_up(count, length_run), ld = x.depth_step;
        const i64 spare = (all_depth - l) * ld + length - i - wide;  // between that run and the end, and ld
        i64 whole = std::clamp<i64>(spare / ld, 0, depth);
        if (whole < depth) whole = whole / in_word<T> * in_word<T>;
        pack_along_length(first, ld, count, whole, offset, height, pairs);
        for (i64 q = whole; q < depth; ++q) std::copy_n(first + q * ld, count, copy + (q - whole) * wide);
        pack_along_length(copy, wide, count, depth - whole, offset, height, pairs + whole / 2 * height);
    } else {
        const i64 wide = round_up(depth, in_run<T>), missing = std::max<i64>(wide - (all_depth - l), 0);
        const i64 rows_left = length - i - round_up(missing, x.step) / x.step;
        const i64 whole = std::clamp<i64>(rows_left, 0, round_up(count, edge)) / edge * edge;
        pack_along_depth(first, x.step, whole, depth, offset, height, pairs);
        for (i64 r = whole; r < count; ++r) std::copy_n(first + r * x.step, depth, copy + (r - whole) * wide);
        pack_along_depth(copy, wide, count - whole, depth, offset, height, pairs + whole);
    }
    // Beyond the last row stands whatever followed it. Valgrind takes the products of two rows together, and would call
    // those of an odd last row undefined.
    if (count % 2)
        for (i64 p = 0; p < pairs_of<T>(depth); ++p) pairs[p * height + count] = 0;
}

// Adds the offset to pairs of 16-bit numbers. False if one has no room for it, or if a row's products with other 16-bit
// numbers might not add up in 32 bits.
inline bool add_offset(i64 rows, i64 steps, i32 offset, i64 height, i32* pairs)
{
    constexpr i32 largest_number = 32766;  // saturated sums are larger
    constexpr i32 largest_row = 65535;     // times 32768, the largest of the other numbers, it still fits
    const __m256i places = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
    for (i64 r = 0; r < rows; r += edge) {
        __m256i sizes = _mm256_setzero_si256(), largest = sizes;
        for (i64 p = 0; p < steps; ++p) {
            i32* const at = pairs + p * height + r;
            const __m256i numbers = _mm256_adds_epi16(load_run(at), _mm256_set1_epi16(int16_t(offset)));
            const __m256i size = _mm256_abs_epi16(numbers);
            store_run(at, numbers);
            largest = _mm256_max_epu16(largest, size);
            sizes = _mm256_add_epi32(sizes, _mm256_madd_epi16(size, _mm256_set1_epi16(1)));
        }
        const __m256i too_large = _mm256_or_si256(_mm256_subs_epu16(largest, _mm256_set1_epi16(largest_number)),
                                                  _mm256_cmpgt_epi32(sizes, _mm256_set1_epi32(largest_row)));
        if (!_mm256_testz_si256(too_large, _mm256_cmpgt_epi32(_mm256_set1_epi32(i32(rows - r)), places))) return false;
    }
    return true;
}

// Splits 16-bit numbers with their offset: the high parts of all rows come first, and then the low ones.
inline void split(i64 rows, i64 steps, i32 offset, i64 height, const i32* pairs, i64 columns, i32* parts)
{
    const auto upper = [=](__m256i numbers) {
        return _mm256_srai_epi32(_mm256_add_epi32(numbers, _mm256_set1_epi32(offset + 128)), 8);
    };
    for (i64 p = 0; p < steps; ++p, pairs += height, parts += columns) {
        for (i64 r = 0; r < rows; r += edge) {
            const __m256i both = load_run(pairs + r), second = upper(_mm256_srai_epi32(both, 16));
            const __m256i first = upper(_mm256_srai_epi32(_mm256_slli_epi32(both, 16), 16));
            store_run(parts + r, _mm256_blend_epi16(first, _mm256_slli_epi32(second, 16), 0xaa));
        }
        for (i64 r = 0; r < rows; r += edge) {
            const __m256i both = _mm256_add_epi16(load_run(pairs + r), _mm256_set1_epi16(int16_t(offset)));
            store_run(parts + rows + r, _mm256_srai_epi16(_mm256_slli_epi16(both, 8), 8));
        }
    }
}

// The sum that has two parts, or one.
inline double joined(i64 parts, const i32* sum, i64 apart) { return parts == 1 ? *sum : 256.0 * *sum + sum[apart]; }

constexpr i64 beyond = 2 * edge;  // runs may go so far beyond the end of what follows

// Packs the small operand into the kernel's strips, a block of the depth after the other. False if it needs more parts.
// If `sums` aren't null, they become those of its rows.
template <class T> bool pack_small(Operand<T> y, i64 rows, i64 depth, i32 offset, i64 parts, double* sums, i32* to)
{
    constexpr i64 apart = in_word<T> / 2;  // from the first element of a pair to the second
    constexpr i64 most_steps = block_depth / 2;
    const i64 width = panel_kernel<i32>().width, height = round_up(rows, length_run), columns = parts * rows;
    alignas(64) i32 pairs[round_up(block_rows, length_run) * most_steps + beyond];
    alignas(64) i32 halves[most_parts<T> * block_rows * most_steps + beyond];
    if (sums) std::fill_n(sums, rows, 0.0);
    for (i64 l = 0; l < depth; l += block_depth) {
        const i64 block = std::min(block_depth, depth - l), steps = pairs_of<T>(block);
        pack_strip(y, 0, rows, rows, l, block, depth, offset, height, pairs);
        i32* from = pairs;
        i64 step = height;
        if constexpr (sizeof(T) == 2) {
            if (parts == 2)
                split(rows, steps, offset, height, pairs, step = columns, from = halves);
            else if (!add_offset(rows, steps, offset, height, pairs))
                return false;
        }
        for (i64 p = block / in_word<T> * apart; p < steps; ++p) {  // what follows the depth is 0
            const i64 q = p / apart * in_word<T> + p % apart;
            const i32 within = (q < block ? 0xffff : 0) | (q + apart < block ? -0x10000 : 0);
            for (i64 c = 0; c < columns; ++c) from[p * step + c] &= within;
        }
        if (sums) {
            i32 of_columns[most_parts<T> * block_rows] = {};
            for (i64 p = 0; p < steps; ++p)
                for (i64 c = 0; c < columns; ++c)
                    of_columns[c] += int16_t(from[p * step + c]) + (from[p * step + c] >> 16);
            for (i64 r = 0; r < rows; ++r) sums[r] += joined(parts, of_columns + r, rows);
        }
        for (i64 c = 0; c < columns; c += width)
            for (i64 p = 0; p < steps; ++p, to += width)
                for (i64 r = 0; r < width; r += edge) store_run(to + r, load_run(from + p * step + c + r));
    }
    return true;
}

// Calls take(i, count, height, sums) for the positions of each strip: a row's sums stand `height` apart from the next.
// They are integers, in two parts where need be, and doubles where there were more blocks of the depth.
template <class X, class Y, class Take>
void multiply_rows(i64 length, Operand<X> x, i32 x_offset, i64 rows, Operand<Y> y, i32 y_offset, i64 depth, i32* room,
                   const Take& take)
{
    const PanelKernel<i32>& kernel = panel_kernel<i32>();
    // What the offset of x adds, where its elements have no room for it.
    double extra[block_rows] = {};
    const bool has_extra = sizeof(X) == 2 && x_offset;
    double* const row_sums = has_extra ? extra : nullptr;
    i64 parts = 1;
    if (!pack_small(y, rows, depth, y_offset, parts, row_sums, room))
        pack_small(y, rows, depth, y_offset, parts = 2, row_sums, room);
    for (i64 r = 0; r < rows; ++r) extra[r] *= x_offset;

    alignas(64) i32 pairs[widest_strip * block_depth / 2];
    alignas(64) i32 sums[most_parts<X> * block_rows * widest_strip];
    alignas(64) double totals[block_rows * span];
    const i64 height = kernel.height, columns = parts * rows, apart = rows * height;
    for (i64 first = 0; first < length; first += span)
        for (i64 l = 0; l < depth; l += block_depth)
            for (i64 i = first; i < std::min(first + span, length); i += height) {
                const i64 count = std::min(height, length - i);
                const i64 block = std::min(block_depth, depth - l), steps = pairs_of<X>(block);
                const i32* const panel = room + l / 2 * round_up(columns, kernel.width);
                pack_strip(x, i, count, length, l, block, depth, x_offset, height, pairs);
                for (i64 c = 0; c < columns; c += kernel.width)
                    kernel.multiply(steps, pairs, panel + c * steps, count, std::min(kernel.width, columns - c),
                                    sums + c * height);
                if (depth <= block_depth && !has_extra) {
                    if (parts == 1)
                        take(i, count, height, static_cast<const i32*>(sums));
                    else
                        take(i, count, height, SplitSums{sums, sums + apart});
                    continue;
                }
                double* const total = totals + (i - first) * rows;
                for (i64 r = 0; r < rows; ++r)
                    for (i64 s = r * height; s < r * height + count; ++s)
                        total[s] = joined(parts, sums + s, apart) + (l ? total[s] : extra[r]);
                if (l + block == depth) take(i, count, height, static_cast<const double*>(total));
            }
}

// Columns of C are long: each strip goes to its place.
struct ToColumns {
    const IntegerResult& result;
    i64 first, rows;
    template <class Sums> void operator()(i64 i, i64 count, i64 height, Sums sums) const
    {
        for (i64 r = 0; r < rows; ++r) result.column(i, first + r, count, sums + r * height);
    }
};

// Rows of C are long: the same is done in a transposed copy of the columns in question.
struct ToRows {
    const IntegerResult& result;
    i64 first, rows, length;

    template <class Sums> void operator()(i64 j, i64 count, i64 height, Sums sums) const
    {
        if constexpr (std::is_same_v<Sums, const i32*>)
            if (result.keeps_sums()) return write(j, count, height, sums);
        alignas(32) i32 values[block_rows * widest_strip];
        if (result.beta != 0) read(j, count, height, values);
        IntegerResult transposed = result;
        transposed.c = values, transposed.ldc = height;
        transposed.offset.first = result.offset.from(first, j);
        std::swap(transposed.offset.row_step, transposed.offset.column_step);
        for (i64 r = 0; r < rows; ++r) transposed.column(0, r, count, sums + r * height);
        write(j, count, height, values);
    }

private:
    void read(i64 j, i64 count, i64 height, i32* values) const
    {
        const __m256i places = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
        for (i64 r = 0; r < rows; r += edge) {
            const __m256i within = _mm256_cmpgt_epi32(_mm256_set1_epi32(i32(rows - r)), places);
            for (i64 i = 0; i < count; i += edge) {
                trans::Register<i32>::type tile[edge];
#pragma GCC unroll 8
                for (i64 q = 0; q < edge; ++q) {
                    const i32* const column = result.c + first + (j + std::min(i + q, count - 1)) * result.ldc;
                    tile[q] = trans::Register<i32>::type(_mm256_maskload_epi32(column + r, within));
                }
                trans::transpose_registers(tile);
#pragma GCC unroll 8
                for (i64 q = 0; q < edge; ++q) store_run(values + (r + q) * height + i, __m256i(tile[q]));
            }
        }
    }

    void write(i64 j, i64 count, i64 height, const i32* values) const
    {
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
            for (i64 i = 0; i < count; i += edge) {
                trans::Register<i32>::type tile[edge];
#pragma GCC unroll 8
                for (i64 q = 0; q < edge; ++q)
                    tile[q] = trans::Register<i32>::type(load_run(values + std::min(r + q, rows - 1) * height + i));
                trans::transpose_registers(tile);
#pragma GCC unroll 8
                for (i64 q = 0; q < edge; ++q) store_run(to + (i + q) * ld + r, __m256i(tile[q]));
            }
        if (direct) return;
        if (result.ldc == rows)
            std::copy_n(room, count * rows, c);
        else
            for (i64 i = 0; i < count; ++i) std::copy_n(room + i * rows, rows, c + i * result.ldc);
    }
};

// Only the sums are wanted, of which there are few.
struct ToSums {
    double* first;
    i64 rows, row_step, step;
    template <class Sums> void operator()(i64 i, i64 count, i64 height, Sums sums) const
    {
        for (i64 r = 0; r < rows; ++r)
            for (i64 q = 0; q < count; ++q) first[r * row_step + (i + q) * step] = sums[r * height + q];
    }
};

template <class X, class Y, class Take>
bool multiply(i64 length, Operand<X> x, i32 x_offset, i64 rows, Operand<Y> y, i32 y_offset, i64 depth,
              const Take& take_from)
{
    const i64 width = panel_kernel<i32>().width, bytes = most_parts<X> * round_up(depth, 4) * i64(sizeof(int16_t));
    const i64 block = std::clamp(most_packed / bytes / width * width, width, block_rows);
    const i64 columns = round_up(std::min(rows, block), width);
    i32* const room = reinterpret_cast<i32*>(kept_memory(columns * bytes + beyond * i64(sizeof(i32))));
    if (!room) return false;
    for (i64 r = 0; r < rows; r += block) {
        const i64 count = std::min(block, rows - r);
        multiply_rows(length, x, x_offset, count, y.from(r, 0), y_offset, depth, room, take_from(r, count));
    }
    return true;
}

// False when there is no memory.
template <class A, class B>
bool multiply(i64 m, i64 n, i64 k, Operand<A> a, i32 ao, Operand<B> b, i32 bo, const IntegerResult& result)
{
    // Reading rows of C takes longer than reading columns, which shows where the products are short.
    constexpr i64 least_column = 64, short_depth = 64;
    const bool by_columns = m > n || (result.beta != 0 && m >= least_column && k <= short_depth);
    if (!by_columns)
        return multiply(n, b, bo, m, a, ao, k, [&](i64 first, i64 rows) { return ToRows{result, first, rows, n}; });
    return multiply(m, a, ao, n, b, bo, k, [&](i64 first, i64 rows) { return ToColumns{result, first, rows}; });
}

template <class A, class B>
bool multiply(i64 m, i64 n, i64 k, Operand<A> a, i32 ao, Operand<B> b, i32 bo, const RealResult<double, double>& sums)
{
    const auto place = [&](i64 i, i64 j) { return sums.c + i + j * sums.ldc; };
    if (m <= n)
        return multiply(n, b, bo, m, a, ao, k, [&](i64 first, i64 rows) {
            return ToSums{place(first, 0), rows, 1, sums.ldc};
        });
    return multiply(m, a, ao, n, b, bo, k, [&](i64 first, i64 rows) {
        return ToSums{place(0, first), rows, sums.ldc, 1};
    });
}

}  // namespace vok::core::integers
