// A solver's matrix as the sparse kernels take it.
#pragma once

#include "core/sparse/views.hpp"
#include "layer/solver/solve/residual.hpp"

namespace vok::solver {

template <class T, class I> core::sparse::Form form_of(const SystemMatrix<T, I>& a)
{
    using enum core::sparse::Kind;
    return {.kind = !is_triangle_type(a.type)   ? general
                    : is_hermitian_type(a.type) ? hermitian
                                                : symmetric,
            .transpose = a.operation != Operation::plain,
            .conjugate = a.operation == Operation::conjugate_transpose};
}

template <class T, class I, class Body> void with_view(const SystemMatrix<T, I>& a, const Body& body)
{
    const i64 n = a.order();
    if (a.block == 1) return body(core::sparse::Csr<T, I>{n, n, a.values, a.indices, a.starts, a.starts + 1, a.base});
    body(core::sparse::Bsr<T, I>{n, n, a.block, a.values, a.indices, a.starts, a.starts + 1, a.base,
                                 a.blocks_by_columns});
}

// Calls add(row, column, value) for each entry of op(A) that comes from these rows of what is stored.
template <class View, class Add>
void for_entries(const View& a, const core::sparse::Form& form, Slice rows, const Add& add)
{
    using core::sparse::Kind;
    using T = typename View::Value;
    const bool mirrored = core::sparse::is_mirrored(form.kind), hermitian = form.kind == Kind::hermitian;
    const auto place = [&](i64 row, i64 column, T value) {
        if (form.transpose) std::swap(row, column);
        add(row, column, conjugate_if(form.conjugate, value));
    };
    for (i64 row = rows.first; row < rows.first + rows.size; ++row)
        a.each(row, [&](i64 column, T value, int) {
            // Blocks on the diagonal are stored whole.
            if (mirrored && column < row && a.same_block(row, column)) return;
            place(row, column, value);
            if (mirrored && column != row) place(column, row, conjugate_if(hermitian, value));
        });
}

}  // namespace vok::solver
