// Operands and results of sums and products of sparse matrices. An entry is a square block; CSR has blocks of one
// number. What doesn't need values stands apart from them, so that it is compiled once for all value types.
#pragma once

#include <vok/types.h>

#include "core/sparse/dense.hpp"

namespace vok::core::sparse {

// Rows, columns and positions are counted from 0, whatever the arrays count from.
template <class I> struct Pattern {
    const I *starts, *ends, *indices;
    i64 base;

    i64 begin(i64 row) const { return starts[row] - base; }
    i64 end(i64 row) const { return ends[row] - base; }
    i64 column(i64 position) const { return indices[position] - base; }
};

template <class T> struct Blocks {
    T* values;
    i64 order = 1;
    bool by_columns = false;

    Strided<T> operator[](i64 position) const
    {
        return {values + position * order * order, by_columns ? 1 : order, by_columns ? order : 1};
    }
};

template <class T, class I> struct Operand : Pattern<I> {
    Blocks<const T> blocks;
};

// The arrays that the rows of a result go to.
template <class T, class I> struct Result {
    I* indices;
    i64 base;
    Blocks<T> blocks;
};

}  // namespace vok::core::sparse
