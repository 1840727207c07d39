// The transposition routines by their C names.
#include "core/transforms/copies.hpp"

#include <vok/core_trans.h>

namespace vok::core::trans {

// A matrix of rows x cols as its columns lie in memory.
struct Shape {
    i64 m, n;

    // Ordering 'R' swaps the sizes, since such a matrix stores its rows one after another: 2 x 3
    // by rows is handled as 3 x 2 by columns, with m = 3 and n = 2.
    Shape(char ordering, i64 rows, i64 cols) : m(rows), n(cols)
    {
        if (blas::is(ordering, 'R')) std::swap(m, n);
    }
    // Negative sizes count as empty too, so imatcopy and omatcopy then return without touching
    // either matrix.
    bool empty() const { return m < 1 || n < 1; }
};

// The shape is that of the matrix before the operation, stored with lda; the result takes its
// place with ldb. Turning the shape leaves op.transposed valid for either ordering.
template <class T> void imatcopy(char ordering, char trans, i64 rows, i64 cols, T alpha, T* ab, i64 lda, i64 ldb)
{
    const Shape shape(ordering, rows, cols);
    const Operation op(trans);
    if (!shape.empty()) copy_in_place(op.transposed, shape.m, shape.n, {alpha, op.conjugated}, ab, lda, ldb);
}

template <class T>
void omatcopy(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda, T* b, i64 ldb)
{
    const Shape shape(ordering, rows, cols);
    const Operation op(trans);
    if (!shape.empty()) copy(op.transposed, shape.m, shape.n, {alpha, op.conjugated}, a, lda, b, ldb);
}

template <class T>
void omatcopy2_seq(char ordering, char trans, i64 rows, i64 cols, T alpha, const T* a, i64 lda, i64 stridea, T* b,
                   i64 ldb, i64 strideb)
{
    // With unit strides both matrices are ordinary ones, so the plain copy serves.
    if (stridea == 1 && strideb == 1) return omatcopy(ordering, trans, rows, cols, alpha, a, lda, b, ldb);
    const Shape shape(ordering, rows, cols);
    const Operation op(trans);
    copy_strided(op.transposed, shape.m, shape.n, {alpha, op.conjugated}, a, lda, stridea, b, ldb, strideb);
}

template <class T>
void omatadd_seq(char ordering, char transa, char transb, i64 rows, i64 cols, T alpha, const T* a, i64 lda, T beta,
                 const T* b, i64 ldb, T* c, i64 ldc)
{
    const Shape shape(ordering, rows, cols);
    const Operation op_a(transa), op_b(transb);
    // One turned shape serves A, B and C, as they share the ordering, while A and B each bring
    // their own transposition, conjugation and factor.
    add(shape.m, shape.n, op_a.transposed, {alpha, op_a.conjugated}, a, lda, op_b.transposed, {beta, op_b.conjugated},
        b, ldb, c, ldc);
}

template <class T>
void omatadd(char ordering, char transa, char transb, i64 rows, i64 cols, T alpha, const T* a, i64 lda, T beta,
             const T* b, i64 ldb, T* c, i64 ldc)
{
    omatadd_seq(ordering, transa, transb, rows, cols, alpha, a, lda, beta, b, ldb, c, ldc);
}

}  // namespace vok::core::trans

extern "C" {

#define VOK_FILE <vok/rows/trans.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
// The call names no element type, so T is deduced, and the scalars and matrices of a row must
// agree on it.
#define ROUTINE(letters, result, name, ...)                             \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                                   \
        return vok::core::trans::name(VOK_LIST(NAMES, __VA_ARGS__));    \
    }
#include <vok/rows/each_sdcz.h>

}  // extern "C"
