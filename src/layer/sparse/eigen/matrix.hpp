// A handle and its descriptor as the eigensolvers see them, without the index width.
#pragma once

#include <vok/sparse.h>

#include <memory>

#include "common/array.hpp"

namespace vok::sparse::eigen {

// Ends a call with this status of the sparse routines.
struct Failure {
    i32 status;
};

inline void must(i32 status)
{
    if (status != VOK_SPARSE_SUCCESS) throw Failure{status};
}
inline void require(bool condition, i32 status = VOK_SPARSE_INTERNAL_ERROR) { must(condition ? 0 : status); }

// The upper triangle of a symmetric matrix in compressed rows, counted from 1.
template <class T> struct Triangle {
    Array<i64> ia, ja;
    Array<T> a;

    i64 order() const { return i64(ia.size()) - 1; }
};

// Counted from 0, in any order; repeated ones add up.
template <class T> struct Entries {
    Array<i64> row, column;
    Array<T> value;
};

template <class T> class Matrix {
public:
    const i64 rows, cols;

    virtual ~Matrix() = default;

    // Prepares the handle for products with single vectors and, if a layout is given, with blocks that lie so.
    virtual void prepare(bool with_transpose, i32 layout = 0) const = 0;
    // y := op(A) x for so many vectors, which lie without gaps.
    virtual void multiply(i32 operation, const T* x, T* y, i64 vectors = 1,
                          i32 layout = VOK_SPARSE_ROW_MAJOR) const = 0;

    // Whether blocks lie on that side of the diagonal (VOK_SPARSE_UPPER or _LOWER).
    virtual bool has_blocks(i32 side) const = 0;
    // As products see them, so with both triangles of a symmetric matrix.
    virtual Entries<T> entries() const = 0;
    virtual Triangle<T> triangle() const = 0;
    // That of A - shift B. B is stored as A is; null stands for the identity.
    virtual Triangle<T> shifted_triangle(T shift, const Matrix* b) const = 0;
    // A copy whose entry (i, j) is multiplied by 2^(powers[i] + powers[j]).
    virtual std::unique_ptr<Matrix> scaled(const Array<int>& powers) const = 0;
    virtual std::unique_ptr<Matrix<double>> in_double() const = 0;

protected:
    Matrix(i64 m, i64 n) : rows(m), cols(n) {}
};

// For a CSR or BSR handle, which stays the caller's.
template <class T, class I> std::unique_ptr<Matrix<T>> matrix_of(Handle<I>* handle, vok_sparse_descr descr);

// For compressed rows from 0, whose arrays stay the caller's.
template <class T>
std::unique_ptr<Matrix<T>> matrix_of(i64 m, i64 n, const Array<T>& a, const Array<i64>& ia, const Array<i64>& ja);

// For the arrays of a triangle (VOK_SPARSE_UPPER or _LOWER) in compressed rows from 1, which stay the caller's.
template <class T> std::unique_ptr<Matrix<T>> matrix_of(i64 n, const T* a, const i64* ia, const i64* ja, i32 mode);
template <class T> std::unique_ptr<Matrix<T>> matrix_of(const Triangle<T>& upper)
{
    return matrix_of(upper.order(), upper.a.data(), upper.ia.data(), upper.ja.data(), VOK_SPARSE_UPPER);
}

}  // namespace vok::sparse::eigen
