// Products of a matrix of blocks in any form, whole blocks at once: Y += alpha op(A) X.
#pragma once

#include "core/sparse/block_runs.hpp"

namespace vok::core::sparse {

// What a simplified form does with a stored number or block: as it stands it adds to its own row of the result,
// turned over to the row of its column.
constexpr bool gathers(const Form& form) { return !form.transpose; }
constexpr bool scatters(const Form& form) { return form.transpose || is_mirrored(form.kind); }

// Whether it takes only a part of the blocks on the diagonal.
constexpr bool cuts(const Form& form) { return form.kind == Kind::triangular || is_mirrored(form.kind); }

// The blocks of a row of blocks that the form takes whole.
template <class T, class I> BlockChoice whole_blocks(const Bsr<T, I>& a, const Form& form, i64 row)
{
    BlockChoice choice{a.begin(row), a.end(row)};
    if (form.kind == Kind::general) return choice;
    const bool diagonal = form.kind == Kind::diagonal, with_own = !cuts(form) && !form.unit;
    if (diagonal || form.lower) choice.last = row + with_own;
    if (diagonal || !form.lower) choice.first = diagonal || with_own ? row : row + 1;
    return choice;
}

// The block at position p, which lies on the diagonal, where the form cuts through it.
template <class Kernel> void add_cut_block(const Kernel& kernel, const Form& form, i64 row, i64 p)
{
    const auto& to = kernel.to;
    const i64 order = kernel.order(), top = row * order;
    const i64 down = to.a.by_columns ? 1 : order, across = to.a.by_columns ? order : 1;
    const auto* const block = to.a.values + p * order * order;
    for (i64 i = 0; i < order; ++i) {
        // A Hermitian matrix's diagonal is its own conjugate.
        const auto diagonal = conjugate(block[i * order + i], form.conjugate && form.kind != Kind::hermitian);
        if (!form.unit && form.kind != Kind::antisymmetric) kernel.add_row(times(to.alpha, diagonal), top + i, top + i);
        for (i64 j = form.lower ? 0 : i + 1, end = form.lower ? i : order; j < end; ++j) {
            const auto value = block[i * down + j * across];
            if (gathers(form)) kernel.add_row(times(to.alpha, conjugate(value, to.conjugates)), top + j, top + i);
            if (scatters(form))
                kernel.add_row(times(to.turned_alpha, conjugate(value, to.conjugates_turned)), top + i, top + j);
        }
    }
}

// Apart from the other forms, since a short row notices every test.
template <class Kernel> [[gnu::noinline, VOK_FLATTEN]] void gather_block_rows(const Kernel kernel, i64 first, i64 last)
{
    for (i64 row = first; row < last; ++row) kernel.gather(row, kernel.to.a.begin(row), kernel.to.a.end(row));
}

template <class Kernel>
[[gnu::noinline, VOK_FLATTEN]] void add_block_rows(const Kernel kernel, const Form form, i64 first, i64 last)
{
    const auto& a = kernel.to.a;
    for (i64 row = first; row < last; ++row)
        each_run(
            a, whole_blocks(a, form, row),
            [&](i64 begin, i64 end) {
                if (gathers(form)) kernel.gather(row, begin, end);
                if (scatters(form)) kernel.scatter(row, begin, end);
            },
            [&](i64 p, i64 column) {
                if (column == row && cuts(form)) add_cut_block(kernel, form, row, p);
            });
}

// The share of some rows of blocks, for a simplified form; a diagonal of ones is left out.
template <class T, class I>
void add_block_product(const Bsr<T, I>& a, Form form, i64 first, i64 last, T alpha, const Strided<const T>& x,
                       const Strided<T>& y, i64 n)
{
    if (form.kind == Kind::triangular && a.block == 1) form.kind = Kind::block_triangular;  // there is nothing to cut
    const T turned_alpha = form.kind == Kind::antisymmetric ? -alpha : alpha;
    const bool conjugates_turned = form.conjugate != (form.kind == Kind::hermitian);
    with_block_kernel<T, I>({a, x, y, n, alpha, turned_alpha, form.conjugate, conjugates_turned},
                            [&](const auto& kernel) {
                                if (form.kind == Kind::general && gathers(form))
                                    return gather_block_rows(kernel, first, last);
                                add_block_rows(kernel, form, first, last);
                            });
}

}  // namespace vok::core::sparse
