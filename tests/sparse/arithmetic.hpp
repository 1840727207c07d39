// What the tests of sums and products of sparse matrices share.
#pragma once

#include "layer/sparse/arithmetic/exported.hpp"
#include "sparse/stored.hpp"

namespace vok::test {

// The matrix in three arrays of blocks; entries at the same place add up.
template <class T, class I>
Reference<T> added_up(const Storage& how, i64 rows, i64 cols, const I* starts, const I* columns, const T* values)
{
    const i64 b = how.block;
    Reference<T> a(rows, cols);
    EXPECT_EQ(starts[0], how.base);
    for (i64 row = 0; row < rows / b; ++row)
        for (i64 p = starts[row] - how.base; p < starts[row + 1] - how.base; ++p)
            for (i64 i = 0; i < b; ++i)
                for (i64 j = 0; j < b; ++j)
                    a(row * b + i, (columns[p] - how.base) * b + j) +=
                        values[p * b * b + (how.by_columns ? i + j * b : i * b + j)];
    return a;
}

inline Places in_order(Places places, bool wanted = true)
{
    if (wanted) std::ranges::sort(places);
    return places;
}

}  // namespace vok::test
