// The arithmetic of the factorization, on dense panels. It is compiled for each value type and each length of the
// processor's vectors (in this folder), and reached through a table. No kernel allocates, takes a lock or depends on
// how the rows are cut into calls: the bits are the same.
#pragma once

#include <vok/core_solver.h>

#include <algorithm>

#include "core/solver/factor.hpp"

namespace vok::solver {

// Pivots of either index width.
class PivotList {
public:
    PivotList() = default;
    PivotList(const i32* narrow) : narrow_(const_cast<i32*>(narrow)) {}
    PivotList(const i64* wide) : wide_(const_cast<i64*>(wide)) {}

    explicit operator bool() const { return narrow_ || wide_; }
    i64 operator[](i64 j) const { return narrow_ ? narrow_[j] : wide_[j]; }
    void set(i64 j, i64 pivot) const
    {
        if (narrow_) narrow_[j] = i32(pivot);
        if (wide_) wide_[j] = pivot;
    }

private:
    i32* narrow_ = nullptr;
    i64* wide_ = nullptr;
};

// A Panel without its index type.
template <class T> struct DensePanel {
    i64 width, height;
    T* lower;
    T* upper;
    PivotList piv, piv2;

    template <class I>
    DensePanel(const Panel<T, I>& p)
        : width(p.width), height(p.height), lower(p.lower), upper(p.upper), piv(p.piv), piv2(p.piv2)
    {
    }
    T& operator()(i64 i, i64 j) const { return lower[i + j * height]; }
};

// D of a symmetric indefinite factor. Its diagonal lies at values[j * step], and the lower corner of a 2x2 block
// right behind it: so in a panel (step = height + 1), and so packed, with two values for each column (step = 2).
template <class T> struct BlockDiagonal {
    const T* values = nullptr;  // null: the identity
    i64 step = 0;
    PivotList piv = {};  // none: 1x1 blocks only

    bool pair_at(i64 j) const { return piv && piv[j] < 0; }  // asked at the start of a block
};

// C(rows[i] - row_shift, columns[j]) -= (A D B^T)(i, j), or with B^H, for i < m and j < n. All lie by columns.
template <class T> struct PanelProduct {
    i64 m, n, depth;
    const T* a;
    i64 lda;
    const T* b;
    i64 ldb;
    T* c;
    i64 ldc;
    const i32* rows = nullptr;  // ascending; null: 0, 1, 2, ...
    const i32* columns = nullptr;
    i64 row_shift = 0;
    bool hermitian = false;
    BlockDiagonal<T> d = {};
    i64 band = INT32_MAX;  // elements with j > i + band are of no use, and may or may not be updated
};

template <class T> struct PanelKernels {
    // The values of scratch that the kernels need for panels up to this width.
    i64 (*scratch_size)(i64 width);

    void (*subtract)(const PanelProduct<T>&, T* scratch);

    // Factors the diagonal block and adds to the counts. Returns 0, or the column (from 1) of a pivot that is of no
    // use: not positive for Cholesky, else not finite, or so small that its reciprocal isn't. Rows below that overflow
    // show in the pivots of the supernodes to which they belong.
    i64 (*factor_diagonal_block)(Kind, const DensePanel<T>&, SmallPivots<Real<T>>, PivotCounts&, T* scratch);

    // Then makes L21 and U12 of `count` rows below the diagonal block, from the `first` of these on.
    void (*finish_rows)(Kind, const DensePanel<T>&, i64 first, i64 count, T* scratch);
};

struct AllPanelKernels : PanelKernels<float>,
                         PanelKernels<double>,
                         PanelKernels<std::complex<float>>,
                         PanelKernels<std::complex<double>> {};

// The kernels for this processor.
template <class T> const PanelKernels<T>& panel_kernels()
{
    return *static_cast<const AllPanelKernels*>(vok_pds_panel_kernels());
}

}  // namespace vok::solver
