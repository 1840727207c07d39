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

template <class T> Reference<T> operator*(const Reference<T>& a, const Reference<T>& b)
{
    Reference<T> c(a.rows, b.cols);
    for (i64 j = 0; j < b.cols; ++j)
        for (i64 k = 0; k < a.cols; ++k)
            for (i64 i = 0; i < a.rows && b(k, j) != T(0); ++i) c(i, j) += product(a(i, k), b(k, j));
    return c;
}

// Storages of two operands: every pair of bases and of layouts, gaps, and blocks of each kind of kernel.
inline const std::pair<Storage, Storage> storage_pairs[] = {
    {{sparse::csr, 0}, {sparse::csr, 0}},
    {{sparse::csr, 1}, {sparse::csr, 0, 1, false, true}},
    {{sparse::csr, 0, 1, false, true}, {sparse::csr, 1}},
    {{sparse::bsr, 1, 1, true}, {sparse::bsr, 1, 1, true}},
    {{sparse::bsr, 1, 2, true}, {sparse::bsr, 1, 2, true}},
    {{sparse::bsr, 0, 3, false}, {sparse::bsr, 1, 3, true, true}},
    {{sparse::bsr, 1, 4, true, true}, {sparse::bsr, 0, 4, false}},
    {{sparse::bsr, 0, 5, false}, {sparse::bsr, 0, 5, false}},
    {{sparse::bsr, 1, 5, true}, {sparse::bsr, 1, 5, true}},
    {{sparse::bsr, 0, 6, false}, {sparse::bsr, 0, 6, true}},
    {{sparse::bsr, 0, 6, true}, {sparse::bsr, 0, 6, false}},
};

// The arguments that stand for a stored matrix.
#define ARRAYS(a) (a).storage.base, (a).values.data(), (a).indices.data(), (a).starts.data(), (a).ends.data()

inline Places in_order(Places places, bool wanted = true)
{
    if (wanted) std::ranges::sort(places);
    return places;
}

}  // namespace vok::test
