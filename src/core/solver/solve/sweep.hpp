// The substitution with a supernodal factor, for every kind and storage form. With x1 the rows of a supernode and x2
// those below it:
//
//   forward    x1 = inv(L11) x1,   x2 -= L21 x1
//   diagonal   x1 = inv(D) x1
//   backward   x1 -= U12 x2,   x1 = inv(U11) x1      (U = L^H in the symmetric kinds)
//
// A transposed solve with L U swaps the roles of the two.
#pragma once

#include <span>

#include "core/solver/solve/substitution.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

// Where a forward sweep leaves the updates of some rows, if not all go to x. Targets come in ascending order: each
// takes the nodes before its `end_node` that no earlier one has taken.
template <class V> struct Target {
    i64 end_node;
    i64 first_row;      // the row that `values` start with
    Vectors<V> values;  // updates are added
};

// Neighbours among the rows below a diagonal block.
template <class I> struct RowsBelow {
    std::span<const I> nodes;
    i64 offset, count;  // in scalar rows, from the first row below
};

template <class T, class I, class V = T> struct Sweep {
    using Targets = std::span<const Target<V>>;

    Factor<T, I> factor;
    bool transposed = false;  // for the kinds with an upper panel only
    Vectors<V> x;
    V* work = nullptr;  // for each column of x, as many rows as any supernode has below its diagonal block

    void forward(Range range, Targets targets = {}) const;
    void diagonal(Range range) const;
    void backward(Range range) const;

    // The steps of supernode s, whose panel may lie anywhere. The factor's values are not read.
    void forward_step(i64 s, const Panel<T, I>& panel, Targets targets = {}) const;
    void backward_step(i64 s, const Panel<T, I>& panel) const;

    // Pieces of the steps, for those who share a panel's rows. multiply() leaves the updates of some rows in `work`,
    // spread() adds them where they belong; collect() subtracts the share of some solved rows from the panel's own.
    void forward_own(i64 s, const Panel<T, I>& panel) const;
    void backward_own(i64 s, const Panel<T, I>& panel) const;
    void multiply(i64 s, const Panel<T, I>& panel, const RowsBelow<I>& rows) const;
    void spread(const RowsBelow<I>& rows, Targets targets) const;
    void collect(i64 s, const Panel<T, I>& panel, const RowsBelow<I>& rows) const;

    Vectors<V> own_rows(i64 s) const { return x.from_row(factor.structure.row_of(factor.structure.first_node(s))); }
    Block<T> forward_rows(const Panel<T, I>& p) const { return transposed ? upper(p) : lower(p, false); }
    Block<T> backward_rows(const Panel<T, I>& p) const
    {
        if (!factor.kind.has_upper()) return lower(p, factor.kind.hermitian);
        return transposed ? lower(p, false) : upper(p);
    }

private:
    static Block<T> lower(const Panel<T, I>& p, bool conjugated)
    {
        return {p.lower + p.width, p.height, p.below(), p.width, conjugated};
    }
    static Block<T> upper(const Panel<T, I>& p) { return {p.upper, p.below(), p.below(), p.width}; }

    // Small panels pass too quickly for the processor to foresee the next: each asks for as many bytes as it has
    // itself, some way further in the direction of the sweep.
    static void prefetch_beyond(const Panel<T, I>& p, i64 way, bool reads_upper)
    {
        constexpr i64 distance = 2048, most = 8192, line = 64;
        const auto prefetch = [&](const T* values, i64 count) {
            const i64 bytes = count * i64(sizeof(T)), asked = std::min(bytes, most);
            const i64 first = way > 0 ? bytes + distance - asked : -distance;
            for (i64 byte = 0; byte < asked; byte += line) prefetch_near(values, first + byte);
        };
        prefetch(p.lower, p.height * p.width);
        if (reads_upper) prefetch(p.upper, p.below() * p.width);
    }

    // Calls update(i, value) for the i-th row of the nodes, with its value in a column of x or of its target.
    template <class Update> void for_targets(std::span<const I> nodes, Targets targets, i64 column, Update update) const
    {
        const Target<V> everything{factor.structure.nodes, 0, x};
        i64 done = 0;
        for (const Target<V>* target = targets.empty() ? &everything : targets.data(); !nodes.empty(); ++target) {
            const auto end =
                nodes.back() <= target->end_node ? nodes.end() : std::ranges::upper_bound(nodes, target->end_node);
            V* const values = target->values.column(column);
            const i64 first_row = target->first_row;
            factor.structure.for_rows({nodes.begin(), end},
                                      [&](i64, i64 row) { update(done++, values[row - first_row]); });
            nodes = {end, nodes.end()};
        }
    }
};

template <class T, class I, class V> void Sweep<T, I, V>::forward(Range range, Targets targets) const
{
    for (i64 s = range.first; s < range.end; ++s) {
        const Panel<T, I> panel = factor.panel(s);
        prefetch_beyond(panel, 1, transposed);
        forward_step(s, panel, targets);
    }
}

template <class T, class I, class V> void Sweep<T, I, V>::diagonal(Range range) const
{
    for (i64 s = range.first; s < range.end && factor.kind.has_d(); ++s) {
        const Panel<T, I> panel = factor.panel(s);
        diagonal_block(factor.kind, panel.width, panel.lower, panel.height + 1, panel.piv, own_rows(s));
    }
}

template <class T, class I, class V> void Sweep<T, I, V>::backward(Range range) const
{
    for (i64 s = range.end - 1; s >= range.first; --s) {
        const Panel<T, I> panel = factor.panel(s);
        prefetch_beyond(panel, -1, panel.upper && !transposed);
        backward_step(s, panel);
    }
}

template <class T, class I, class V>
void Sweep<T, I, V>::forward_step(i64 s, const Panel<T, I>& panel, Targets targets) const
{
    const Vectors<V> own = own_rows(s);
    forward_own(s, panel);
    const RowsBelow<I> rows{factor.structure.list_below(s), 0, panel.below()};
    if (panel.width > narrow_width) {
        multiply(s, panel, rows);
        return spread(rows, targets);
    }
    const Block<T> a = forward_rows(panel);
    with_narrow_width(panel.width, [&](auto width) {
        for (i64 c = 0; c < x.columns; ++c) {
            V solved[width()];
            std::copy_n(own.column(c), width(), solved);
            for_targets(rows.nodes, targets, c, [&](i64 i, V& value) { value = value - row_times(a, i, solved); });
        }
    });
}

template <class T, class I, class V> void Sweep<T, I, V>::backward_step(i64 s, const Panel<T, I>& panel) const
{
    const Vectors<V> own = own_rows(s);
    const RowsBelow<I> rows{factor.structure.list_below(s), 0, panel.below()};
    if (panel.width > narrow_width) {
        collect(s, panel, rows);
    } else {
        const Block<T> a = backward_rows(panel);
        with_narrow_width(panel.width, [&](auto width) {
            for (i64 c = 0; c < x.columns; ++c) {
                V sums[width()] = {};
                factor.structure.for_rows(rows.nodes, [&, solved = x.column(c)](i64 i, i64 row) {
                    for (int j = 0; j < width(); ++j)
                        sums[j] = sums[j] + product(conjugate_if(a.conjugated, a.column(j)[i]), solved[row]);
                });
                for (int j = 0; j < width(); ++j) own.column(c)[j] = own.column(c)[j] - sums[j];
            }
        });
    }
    backward_own(s, panel);
}

template <class T, class I, class V> void Sweep<T, I, V>::forward_own(i64 s, const Panel<T, I>& panel) const
{
    forward_block(factor.kind, transposed, panel, own_rows(s));
}

template <class T, class I, class V> void Sweep<T, I, V>::backward_own(i64 s, const Panel<T, I>& panel) const
{
    backward_block(factor.kind, transposed, panel, own_rows(s));
}

template <class T, class I, class V>
void Sweep<T, I, V>::multiply(i64 s, const Panel<T, I>& panel, const RowsBelow<I>& rows) const
{
    std::fill_n(work, rows.count * x.columns, V{});
    subtract_product<false>(forward_rows(panel).some_rows(rows.offset, rows.count), own_rows(s),
                            Vectors<V>{work, x.columns, rows.count});
}

template <class T, class I, class V> void Sweep<T, I, V>::spread(const RowsBelow<I>& rows, Targets targets) const
{
    for (i64 c = 0; c < x.columns; ++c)
        for_targets(rows.nodes, targets, c,
                    [updates = work + c * rows.count](i64 i, V& value) { value = value + updates[i]; });
}

template <class T, class I, class V>
void Sweep<T, I, V>::collect(i64 s, const Panel<T, I>& panel, const RowsBelow<I>& rows) const
{
    const Vectors<V> solved{work, x.columns, rows.count};
    for (i64 c = 0; c < x.columns; ++c)
        factor.structure.for_rows(rows.nodes,
                                  [to = solved.column(c), from = x.column(c)](i64 i, i64 row) { to[i] = from[row]; });
    subtract_product<true>(backward_rows(panel).some_rows(rows.offset, rows.count), solved, own_rows(s));
}

}  // namespace vok::solver
