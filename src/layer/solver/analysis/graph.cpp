/*
 * Builds symmetric patterns by merging each row of a matrix with the same row of its transpose,
 * and tests whether a pattern is symmetric already.
 */
#include "layer/solver/analysis/graph.hpp"

namespace vok::solver {

template <class I> void symmetric_pattern(const Pattern<I>& a, Array<I>& start, Array<I>& column)
{
    Array<I> t_start(a.n + 1), t_column(a.entries());
    transpose(a, t_start.data(), t_column.data());
    const Pattern<I> transposed{a.n, t_start.data(), t_column.data(), a.base};
    const auto for_row = [&](i64 i, const auto& visit) {
        for_union(transposed.row(i), a.row(i), [&](I j) { visit(I(j - a.base)); });
    };
    collect_rows(a.n, 2 * a.entries(), for_row, start, column);
}

template <class I> bool is_symmetric(const Pattern<I>& a)
{
    // The rows are the columns as well, so a pass over all rows meets the entries of each column in their order.
    Array<I> next(a.start, a.start + a.n);
    // Each entry (i, j) uses up the next entry of row j, which has to be i. As each uses up a
    // different one, none is left over when all have passed. The end of row j is tested first, so
    // next[j] never runs into the row behind.
    for (i64 i = 0; i < a.n; ++i)
        for (const I j : a.row(i))
            if (next[j] == a.start[j + 1] || a.column[next[j]++] != i) return false;
    return true;
}

template <class I> void create_graph(Analysis<I>& h, const Pattern<I>& transposed)
{
    const Pattern<I> a{h.n, h.ia, h.ja};
    const auto for_neighbours = [&](i64 i, const auto& visit) {
        const auto visit_other = [&](I j) {
            if (j != i) visit(j);
        };
        if (h.unsym) return for_union(transposed.row(i), a.row(i), visit_other);
        // For a triangle the transposed row holds the columns up to i, and the row itself those
        // from i on. They share only the diagonal, which is left out, so one after the other gives
        // ascending neighbours without duplicates.
        std::ranges::for_each(transposed.row(i), visit_other);
        std::ranges::for_each(a.row(i), visit_other);
    };
    Array<I> start, neighbours;
    collect_rows(a.n, 2 * a.entries(), for_neighbours, start, neighbours);
    h.memory.replace(h.xadj, start);
    h.memory.replace(h.adjncy, neighbours);
}

template void symmetric_pattern(const Pattern<i32>&, Array<i32>&, Array<i32>&);
template void symmetric_pattern(const Pattern<i64>&, Array<i64>&, Array<i64>&);
template bool is_symmetric(const Pattern<i32>&);
template bool is_symmetric(const Pattern<i64>&);
template void create_graph(Analysis<i32>&, const Pattern<i32>&);
template void create_graph(Analysis<i64>&, const Pattern<i64>&);

}  // namespace vok::solver
