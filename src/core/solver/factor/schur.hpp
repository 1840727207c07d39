// The Schur complement: the trailing supernodes, once all others have updated them and before they are factored.
#pragma once

#include "core/solver/factor.hpp"

namespace vok::solver {

// Calls visit(i, j, value) for the stored values of one trailing supernode, with i and j counted from `origin`, the
// first trailing row; for symmetric kinds, those of the lower triangle. The columns of each row come in ascending
// order, also from one supernode to the next.
template <class T, class I, class Visit>
void for_trailing_values(Kind kind, const Structure<I>& structure, std::span<const I> list, const Panel<T, I>& panel,
                         i64 origin, const Visit& visit)
{
    const i64 first = structure.row_of(list[0] - 1) - origin;
    structure.for_rows(list, [&](i64 i, i64 row) {
        const i64 columns = kind.has_upper() ? panel.width : std::min(panel.width, i + 1);
        for (i64 j = 0; j < columns; ++j) {
            const T value = panel.lower[i + j * panel.height];
            const bool real = i == j && kind.conjugates();
            visit(row - origin, first + j, real ? T(std::real(value)) : value);
        }
    });
    for (i64 j = 0; kind.has_upper() && j < panel.width; ++j)
        structure.for_rows(list, [&](i64 i, i64 row) {
            if (i >= panel.width) visit(first + j, row - origin, panel.upper[i - panel.width + j * panel.below()]);
        });
}

// Writes them to the dense complement, which lies by rows and has both triangles.
template <class T, class I>
void copy_to_dense_schur(Kind kind, const Structure<I>& structure, std::span<const I> list, const Panel<T, I>& panel,
                         i64 origin, T* schur)
{
    const i64 order = structure.order() - origin;
    for_trailing_values(kind, structure, list, panel, origin, [&](i64 i, i64 j, T value) {
        if (!kind.has_upper()) schur[j * order + i] = kind.conjugates() ? conjugate(value) : value;
        schur[i * order + j] = value;
    });
}

}  // namespace vok::solver
