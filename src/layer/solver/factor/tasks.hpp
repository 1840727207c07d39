// The factorization in memory, left-looking: workers take supernodes in the order of a schedule, and each waits
// for the sources of its supernode one by one. Whoever does a supernode applies its updates in the order of its
// links, so the factor is the same to the bit on any number of threads.
#pragma once

#include "core/solver/factor/schur.hpp"
#include "core/solver/factor/supernode_step.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/solver/factor/progress.hpp"

namespace vok::solver {

template <class T, class I> struct Factorization {
    Factor<T, I> factor;
    Links<I> links;
    EntryMaps<I> maps;  // without them, the panels hold the entries of A already
    MatrixValues<T, I> entries;
    SmallPivots<Real<T>> small_pivots;

    // For exported steps. If set, both receive order() values in the factor's order: the diagonal of A, and that of the
    // factor.
    T* matrix_diagonal = nullptr;
    T* factor_diagonal = nullptr;

    PivotCounts* counts = nullptr;  // if set, receives those of each supernode
};

// A Schur complement takes two passes. The first leaves the trailing supernodes updated by all others, but not by
// each other, and unfactored. The second, if it is wanted, goes on from there.
struct Pass {
    i64 trailing = INT64_MAX;  // the first trailing supernode
    bool second = false;

    bool takes(i64 s) const { return !second || s >= trailing; }
    bool applies(i64 source) const { return (source >= trailing) == second; }
    bool factors(i64 s) const { return second || s < trailing; }
};

// Does all that a pass asks for supernode s. ready(source) returns when that source is factored, or false to give up.
// Returns whether s was factored; a bad pivot goes to the outcome.
template <class T, class I, class Ready>
bool factor_supernode(const Factorization<T, I>& job, Pass pass, i64 s, SupernodeStep<T, I>& step, Outcome& outcome,
                      const Ready& ready)
{
    const Structure<I>& structure = job.factor.structure;
    const Shape shape = structure.shape(s);
    step.aim(s, job.factor.panel(shape), structure.list(s));
    if (job.maps.l_start && !pass.second) {
        step.assemble(job.maps, job.entries);
        if (job.matrix_diagonal)
            step.copy_matrix_diagonal(lower_places(job.maps), job.entries, job.matrix_diagonal + shape.first);
    }
    for (i64 slot = job.links.start[s], end = job.links.end(s); slot < end; ++slot) {
        const i64 k = job.links.source[slot] - 1, nodes = job.links.rows[slot];
        if (!pass.applies(k) || nodes < 1) continue;
        if (!ready(k)) return false;
        step.subtract(source_in(job.factor.kind, structure, job.factor.panel(k), structure.list(k).last(nodes)));
    }
    if (!pass.factors(s)) return false;
    PivotCounts counts;
    const i64 column = step.factor(job.small_pivots, counts);
    outcome.counts += counts;
    if (job.counts) job.counts[s] = counts;
    if (column) {
        outcome += {status::singular, shape.first + column - 1};
        return false;
    }
    if (job.factor_diagonal) step.copy_factor_diagonal(job.factor_diagonal + shape.first);
    return true;
}

// Runs one pass over the supernodes of a schedule (see factor.hpp) on at most so many threads. done[s] becomes 1
// when s is factored. Each source must stand before its target in the schedule, or be done already.
template <class T, class I>
Outcome factor_by_tasks(const Factorization<T, I>& job, Pass pass, std::span<const I> schedule, I* done,
                        Progress& progress, i64 threads = most_runners());

// Writes the dense Schur complement after a first pass.
template <class T, class I> void export_dense_schur(const Factor<T, I>& factor, i64 trailing, T* schur)
{
    const Structure<I>& structure = factor.structure;
    const i64 origin = structure.shape(trailing).first, order = structure.order() - origin;
    std::fill_n(schur, order * order, T(0));
    run_parallel(structure.supernodes - trailing, [&](i64 t) {
        copy_to_dense_schur(factor.kind, structure, structure.list(trailing + t), factor.panel(trailing + t), origin,
                            schur);
    });
}

}  // namespace vok::solver
