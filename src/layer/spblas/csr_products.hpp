// Products of a CSR matrix with a dense one as plain functions, one for each combination of options, so
// that a caller can choose once and keep the pointer:
//
//   vok_spblas_dcsr1ntunf__mmout_full     C = alpha A B + beta C for an upper triangle that counts from 1
//
// The letters after csr are the index base; the operation (n none, t transpose, c conjugate transpose,
// s conjugate); the kind of matrix (g, s, h, t, a); its triangle (l, u); its diagonal (n stored, u all
// ones); and the layout of B and C (f by columns, c by rows). For s and a, whose transpose is known, c
// stands for the conjugate. 32-bit indices add lp64_ after vok_spblas_.
#pragma once

#include <vok/types.h>

#include <array>

#include "core/sparse/product.hpp"

namespace vok::spblas {

template <class T, class I>
using CsrProduct = void(const I* m, const I* n, const I* k, const T* alpha, const T* val, const I* indx, const I* pntrb,
                        const I* pntre, const T* b, const I* ldb, T* c, const I* ldc, const T* beta);

// The options that a name spells out, or that a caller wants.
struct CsrCode {
    core::sparse::Form form;
    bool one_based, by_rows;

    // From the letters after csr.
    static constexpr CsrCode named(const char* letters)
    {
        using core::sparse::Kind;
        CsrCode code{{}, letters[0] == '1', letters[5] == 'c'};
        const char operation = letters[1], kind = letters[2];
        code.form.kind = kind == 's'   ? Kind::symmetric
                         : kind == 'h' ? Kind::hermitian
                         : kind == 't' ? Kind::triangular
                         : kind == 'a' ? Kind::antisymmetric
                                       : Kind::general;
        code.form.lower = letters[3] == 'l';
        code.form.unit = letters[4] == 'u';
        if (core::sparse::is_mirrored(code.form.kind)) {
            code.form.conjugate = operation != 'n';
        } else {
            code.form.transpose = operation == 't' || operation == 'c';
            code.form.conjugate = operation == 'c' || operation == 's';
        }
        return code;
    }

    static constexpr int count = 5 << 6;
    constexpr int position() const
    {
        int position = int(form.kind);
        for (const bool bit : {form.lower, form.unit, form.transpose, form.conjugate, one_based, by_rows})
            position = 2 * position + bit;
        return position;
    }
};

// The function for a form without superfluous options (see simplified()), or null when there is none.
template <class T, class I> CsrProduct<T, I>* csr_product(const CsrCode& code);

}  // namespace vok::spblas
