// Operands packed as ordinary matrices, and the room that a packed operand takes.
#pragma once

#include "blas/low_precision.hpp"

namespace vok::core::own {

// dest := alpha * op(src), not transposed, with the leading dimension ldp. Only the products whose result
// has the operands' type come with an alpha.
template <class T, class Scale>
void pack_plain(char identifier, const char* trans, i64 m, i64 n, i64 k, const Scale& scale, const T* src, i64 ld,
                T* dest, i64 ldp)
{
    const bool is_a = identifier == 'A' || identifier == 'a', stored = !trans || as_stored(*trans);
    const i64 rows = is_a ? m : k, columns = is_a ? k : n;
    constexpr i64 edge = 64;  // rows that stay in the cache while a transposed source is read across
    for (i64 top = 0; top < rows; top += edge)
        for (i64 j = 0; j < columns; ++j)
            for (i64 i = top; i < std::min(rows, top + edge); ++i)
                dest[i + j * ldp] = scale(stored ? src[i + j * ld] : src[j + i * ld]);
}

}  // namespace vok::core::own
