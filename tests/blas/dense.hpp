// Matrices written out in full, and their products: what the routines for special matrices are
// compared with.
#pragma once

#include <vok/core_blas.h>

#include <vector>

#include "values.hpp"

namespace vok::test {

template <class T> struct Dense {
    i64 rows, columns, ld;
    std::vector<T> values;

    Dense(i64 rows, i64 columns, i64 padding = 0)
        : rows(rows), columns(columns), ld(rows + padding), values(size_t(ld * columns))
    {
    }
    T& operator()(i64 i, i64 j) { return values[size_t(i + j * ld)]; }
    const T& operator()(i64 i, i64 j) const { return values[size_t(i + j * ld)]; }
    T* data() { return values.data(); }
    const T* data() const { return values.data(); }
};

// The rows below the matrix hold numbers as well, so that a routine that writes there is found out.
template <class T> Dense<T> random_matrix(i64 rows, i64 columns, unsigned seed)
{
    Dense<T> a(rows, columns, 2);
    a.values = random_values<T>(a.ld * columns, seed);
    return a;
}

// Replaces each entry of a by f(i, j).
template <class T, class Function> Dense<T> with_entries(Dense<T> a, const Function& f)
{
    for (i64 j = 0; j < a.columns; ++j)
        for (i64 i = 0; i < a.rows; ++i) a(i, j) = f(i, j);
    return a;
}

template <class T> Dense<T> operation(char trans, const Dense<T>& a)
{
    if (trans == 'N') return a;
    return with_entries(Dense<T>(a.columns, a.rows),
                        [&](i64 i, i64 j) { return trans == 'C' ? conjugate(a(j, i)) : a(j, i); });
}

template <class T> Dense<T> operator*(const Dense<T>& a, const Dense<T>& b)
{
    Dense<T> c(a.rows, b.columns);
    core::gemm('N', 'N', a.rows, b.columns, a.columns, T(1), a.data(), a.ld, b.data(), b.ld, T(0), c.data(), c.ld);
    return c;
}

}  // namespace vok::test
