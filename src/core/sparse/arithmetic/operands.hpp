// Operands and results of sums and products of sparse matrices. An entry is a square block; CSR has blocks of one
// number. What doesn't need values stands apart from them, so that it is compiled once for all value types.
#pragma once

#include <vok/types.h>

#include <algorithm>

#include "core/sparse/dense.hpp"

namespace vok::core::sparse {

template <class I> struct Row {
    const I* indices;
    i64 size, base;

    i64 column(i64 entry) const { return indices[entry] - base; }
};

// Rows, columns and positions are counted from 0, whatever the arrays count from.
template <class I> struct Pattern {
    const I *starts, *ends, *indices;
    i64 base;

    i64 begin(i64 row) const { return starts[row] - base; }
    i64 end(i64 row) const { return ends[row] - base; }
    i64 column(i64 position) const { return indices[position] - base; }
    Row<I> operator[](i64 row) const { return {indices + begin(row), end(row) - begin(row), base}; }
};

template <class I> bool rows_are_sorted(const Pattern<I>& a, i64 first, i64 last)
{
    for (i64 row = first; row < last; ++row)
        if (a.begin(row) < a.end(row) && !std::is_sorted(a.indices + a.begin(row), a.indices + a.end(row)))
            return false;
    return true;
}

template <class T> struct BlockValues {
    T* values;
    i64 order = 1;
    bool by_columns = false;

    BlockValues from(i64 position) const { return {values + position * order * order, order, by_columns}; }

    Strided<T> operator[](i64 position) const
    {
        return {values + position * order * order, by_columns ? 1 : order, by_columns ? order : 1};
    }
};

template <class T, class I> struct Operand : Pattern<I> {
    BlockValues<const T> blocks;
};

// The arrays that the rows of a result go to.
template <class T, class I> struct Result {
    I* indices;
    i64 base;
    BlockValues<T> blocks;
};

}  // namespace vok::core::sparse
