// The buffer that a caller keeps between packing an operand and using it. The layer fills and reads it; the
// core tells how large it must be.
#pragma once

#include <vok/types.h>

#include <algorithm>

namespace vok {

// Stands at the first multiple of 128 in the buffer.
struct PackedHeader {
    i64 data;                              // plain form: elements from the start of the buffer to the matrix
    i64 rows, columns;                     // blocks: the sizes they were made for,
    i64 depth;                             // how deep a panel is,
    i64 all_rows, all_columns, all_depth;  // and what all blocks together cover
    i64 reserved[4];
    i64 operand;  // blocks: 0 for A, 1 for B; written last
    i64 plain;    // 1: an ordinary matrix; 0: blocks
};
constexpr i64 header_alignment = 128;

// An ordinary matrix stands right after a multiple of 2 MiB, and its columns begin in different cache sets.
constexpr i64 plain_alignment = i64(1) << 21, plain_distance = 4096;

constexpr i64 plain_ld(i64 rows, i64 element_size)
{
    const i64 unit = 2048 / element_size;
    return (rows + unit - 1) / unit * unit + unit / 4;
}

// Blocks fill up their strips, which are no wider than this.
constexpr i64 widest_strip = 32;

// Enough for either form, wherever the buffer begins.
constexpr i64 packed_size(bool is_a, i64 m, i64 n, i64 k, i64 element_size)
{
    const i64 rows = std::max<i64>(is_a ? m : k, 0), columns = std::max<i64>(is_a ? k : n, 0);
    const i64 extent = is_a ? rows : columns, depth = is_a ? columns : rows;
    const i64 plain = plain_ld(rows, element_size) * columns, blocks = (extent + widest_strip) * depth;
    return plain_alignment + plain_distance + std::max(plain, blocks) * element_size;
}

}  // namespace vok
