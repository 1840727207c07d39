// Products of a matrix of blocks in any form, whole blocks at once: Y += alpha op(A) X.
#pragma once

#include "core/sparse/blocks.hpp"

namespace vok::core::sparse {

// What a simplified form does with a stored number or block: as it stands it adds to its own row of the result,
// turned over to the row of its column.
template <class T> struct BlockUse {
    bool gathers, scatters, conjugates_turned;
    T alpha, turned_alpha;

    BlockUse(const Form& form, T factor)
        : gathers(!form.transpose),
          scatters(form.transpose || is_mirrored(form.kind)),
          conjugates_turned(form.conjugate != (form.kind == Kind::hermitian)),
          alpha(factor),
          turned_alpha(form.kind == Kind::antisymmetric ? -factor : factor)
    {
    }
};

// A block on the diagonal that the form cuts through.
template <bool by_columns, class T>
[[gnu::always_inline]] inline void add_cut_block(i64 order, const T* block, const Form& form, const BlockUse<T>& use,
                                                 Segment<const T> x, Segment<T> y)
{
    const bool has_diagonal = !form.unit && form.kind != Kind::antisymmetric;
    for (i64 i = 0; i < order; ++i) {
        // A Hermitian matrix's diagonal is its own conjugate.
        const T diagonal = conjugate(block[i * order + i], form.conjugate && form.kind != Kind::hermitian);
        const T scaled = times(use.turned_alpha, x[i]);
        T sum = has_diagonal ? times(diagonal, x[i]) : T(0);
        for (i64 j = form.lower ? 0 : i + 1, end = form.lower ? i : order; j < end; ++j) {
            const T value = block[by_columns ? i + j * order : i * order + j];
            if (use.gathers) sum += times(conjugate(value, form.conjugate), x[j]);
            if (use.scatters) y[j] += times(conjugate(value, use.conjugates_turned), scaled);
        }
        y[i] += times(use.alpha, sum);
    }
}

template <int fixed, bool by_columns, class T, class I>
void add_block_rows(const Bsr<T, I> a, const Form form, T alpha, const Strided<const T> x, const Strided<T> y, i64 n)
{
    const i64 order = fixed ? fixed : a.block;
    const BlockUse<T> use(form, alpha);
    const bool general = form.kind == Kind::general, cuts = form.kind == Kind::triangular || is_mirrored(form.kind);
    const bool takes_left = general || (form.kind != Kind::diagonal && form.lower);
    const bool takes_right = general || (form.kind != Kind::diagonal && !form.lower);
    for (i64 row = 0; row < a.rows / order; ++row)
        for (i64 c = 0; c < n; ++c) {
            BlockSum<T, fixed, by_columns> sum(order, alpha, form.conjugate, segment(y, row * order, c));
            for (i64 p = a.begin(row), end = a.end(row); p < end; ++p) {
                const i64 column = a.indices[p] - a.base;
                const T* const block = a.values + p * order * order;
                if (column == row && cuts) {
                    add_cut_block<by_columns>(order, block, form, use, segment(x, row * order, c),
                                              segment(y, row * order, c));
                    continue;
                }
                if (column < row ? !takes_left : column > row ? !takes_right : form.unit) continue;
                if (use.gathers) sum.add(block, segment(x, column * order, c));
                if (!use.scatters) continue;
                BlockSum<T, fixed, !by_columns> turned(order, use.turned_alpha, use.conjugates_turned,
                                                       segment(y, column * order, c));
                turned.add(block, segment(x, row * order, c));
                turned.finish();
            }
            if (use.gathers) sum.finish();
        }
}

// For a simplified form; a diagonal of ones is left out.
template <class T, class I>
void add_block_product(const Bsr<T, I>& a, const Form& form, T alpha, const Strided<const T>& x, const Strided<T>& y,
                       i64 n)
{
    if (a.rows < 1) return;
    with_block_shape<T>(a.block, a.by_columns, [&](auto order, auto by_columns) {
        add_block_rows<order(), by_columns()>(a, form, alpha, x, y, n);
    });
}

}  // namespace vok::core::sparse
