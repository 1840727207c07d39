// Transposition of a small square tile in vector registers.
#pragma once

#include <vok/types.h>

#include <type_traits>
#include <utility>

namespace vok::core::trans {

// A register of 32 bytes in units that shuffles can move; an element of 16 bytes takes two.
template <class T> struct Register {
    using Unit = std::conditional_t<sizeof(T) == 4, uint32_t, uint64_t>;
    using type [[gnu::vector_size(32)]] = Unit;
    using InMemory [[gnu::aligned(alignof(T)), gnu::may_alias]] = type;
    static constexpr int units_each = sizeof(T) / sizeof(Unit);
};

// How many elements a register holds, and so the edge of a tile.
template <class T> constexpr int tile_edge = 32 / sizeof(T);

// Where unit `unit` of a result comes from when two rows swap the blocks that lie off the diagonal:
// the first row keeps its even blocks of `block` units and takes the other row's into its odd ones.
template <int block, int units> constexpr int from_first(int unit)
{
    return unit & block ? unit - block + units : unit;
}
template <int block, int units> constexpr int from_second(int unit)
{
    return unit & block ? unit + units : unit + block;
}

// Inline, or the rows would go through memory.
template <int units_each, int block, class Row, int... unit>
[[gnu::always_inline]] inline void swap_blocks(Row* rows, std::integer_sequence<int, unit...> each_unit)
{
    constexpr int units = sizeof...(unit), distance = block / units_each;
#pragma GCC unroll 16
    for (int row = 0; row < units / units_each; ++row) {
        if (row & distance) continue;
        const Row first = rows[row], second = rows[row + distance];
        rows[row] = __builtin_shufflevector(first, second, from_first<block, units>(unit)...);
        rows[row + distance] = __builtin_shufflevector(first, second, from_second<block, units>(unit)...);
    }
    if constexpr (distance > 1) swap_blocks<units_each, block / 2>(rows, each_unit);
}

// Transposes a square of elements whose rows are registers of any width.
template <int units_each = 1, class Row> [[gnu::always_inline]] inline void transpose_registers(Row* rows)
{
    constexpr int units = sizeof(Row) / sizeof(rows[0][0]);
    swap_blocks<units_each, units / 2>(rows, std::make_integer_sequence<int, units>());
}

// b(j, i) = a(i, j) for a whole tile, both stored by columns.
template <class T> [[gnu::always_inline]] inline void transpose_tile(const T* a, i64 lda, T* b, i64 ldb)
{
    using InMemory = typename Register<T>::InMemory;
    typename Register<T>::type rows[tile_edge<T>];
#pragma GCC unroll 8
    for (int j = 0; j < tile_edge<T>; ++j) rows[j] = *reinterpret_cast<const InMemory*>(a + j * lda);
    transpose_registers<Register<T>::units_each>(rows);
#pragma GCC unroll 8
    for (int i = 0; i < tile_edge<T>; ++i) *reinterpret_cast<InMemory*>(b + i * ldb) = rows[i];
}

}  // namespace vok::core::trans
