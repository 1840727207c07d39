// Which supernodes have to be factored again when rows of the matrix have changed.
#pragma once

#include <ranges>

#include "layer/solver/fused/fused.hpp"

namespace vok::solver {

// The supernode in whose panels entry (row, column) of the solver's matrix lies.
template <class T, class I> i64 supernode_of_entry(const Problem<T, I>& problem, i64 row, i64 column)
{
    const Symbolic<I>& symbolic = problem.symbolic;
    const Structure<I> structure = symbolic.structure();
    if (!problem.inverse_match.empty()) row = problem.inverse_match[row];
    const i64 first = std::min(symbolic.iperm[row * symbolic.block], symbolic.iperm[column * symbolic.block]);
    const auto ends_before = [&](i64 s) { return structure.row_of(structure.first_node(s + 1)) <= first; };
    return *std::ranges::partition_point(std::views::iota(i64(0), structure.supernodes), ends_before);
}

// Copies the listed rows of `values` over those that the slot has saved, and clears kept[s] for the supernodes in
// which one of them differs.
template <class T, class I>
void take_changed_rows(const Problem<T, I>& problem, ChangedRows<I> changed, const Array<T>& values, Array<T>& saved,
                       Array<I>& kept)
{
    const i64 size = problem.symbolic.block * problem.symbolic.block;
    for (i64 k = 0; k < changed.count(); ++k)
        for (i64 row = changed[k], entry = problem.start[row]; entry < problem.start[row + 1]; ++entry) {
            if (std::equal(&values[entry * size], &values[entry * size] + size, &saved[entry * size])) continue;
            std::copy_n(&values[entry * size], size, &saved[entry * size]);
            kept[supernode_of_entry(problem, row, problem.column[entry])] = 0;
        }
}

// For a new threshold of small pivots. It may treat pivots differently up to `size`, the larger of it and the old one:
// clears kept[s] for the supernodes that have such a pivot, or one that was replaced.
template <class T, class I>
void drop_small_pivots(const Factor<T, I>& factor, const Array<PivotCounts>& counts, Real<T> size, Array<I>& kept)
{
    for (i64 s = 0; s < factor.structure.supernodes; ++s) {
        const Panel<T, I> panel = factor.panel(s);
        if (counts[s].replaced > 0) kept[s] = 0;
        for (i64 j = 0; j < panel.width && kept[s]; ++j) kept[s] = std::abs(panel.diagonal(j)) > size;
    }
}

// A supernode stays only if all its sources do; they come before it.
template <class I> void drop_targets(const Links<I>& links, Array<I>& kept)
{
    for (i64 s = 0; s < std::ssize(kept); ++s)
        for (i64 slot = links.start[s]; slot < links.end(s) && kept[s]; ++slot) kept[s] = kept[links.source[slot] - 1];
}

// The additions and multiplications, of real numbers, that the supernodes take which aren't kept.
template <class T, class I>
double operations_for(const Factor<T, I>& factor, const Links<I>& links, const Array<I>& kept)
{
    const Structure<I>& structure = factor.structure;
    const auto rows_in = [&](std::span<const I> nodes) {
        if (!structure.variable()) return double(nodes.size()) * double(structure.block);
        double rows = 0;
        for (const I node : nodes) rows += double(structure.rows_in(node - 1));
        return rows;
    };
    double sum = 0;
    for (i64 s = 0; s < structure.supernodes; ++s) {
        if (kept[s]) continue;
        const Shape shape = structure.shape(s);
        sum += double(shape.width * shape.width) * (double(shape.width) / 3 + double(shape.below()));
        for (i64 slot = links.start[s]; slot < links.end(s); ++slot) {
            const i64 source = links.source[slot] - 1;
            const std::span<const I> nodes = structure.list(source).last(links.rows[slot]);
            const double columns =
                rows_in({nodes.begin(), std::ranges::upper_bound(nodes, structure.first_node(s + 1))});
            sum += double(structure.shape(source).width) * columns * (2 * rows_in(nodes) - columns + 1);
        }
    }
    return sum * (factor.kind.has_upper() ? 2 : 1) * (is_complex<T> ? 4 : 1);
}

}  // namespace vok::solver
