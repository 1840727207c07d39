// The factorization in memory on the calling thread: first the parts of a plan, then the supernodes above them.
#pragma once

#include <array>

#include "core/solver/tree_table.hpp"
#include "layer/solver/factor/tasks.hpp"

namespace vok::solver {

// The two levels of a plan: a pair (first, last) for each of its parts, and one for the top. One thread has no use
// for parts, so they are folded into one range.
template <class I> std::array<Range, 2> fold_plan(const I* pairs, i64 parts)
{
    Range folded;
    for (i64 part = 0; part < parts; ++part) {
        const Range range = TreeTable<I>::range_at(pairs + 2 * part);
        if (range.empty() || range.first < 0) continue;
        folded = folded.empty() ? range : Range{std::min(folded.first, range.first), std::max(folded.end, range.end)};
    }
    return {folded, TreeTable<I>::range_at(pairs + 2 * parts)};
}

// Writes the supernodes of a range to its places in `order`: the leaves, negated, then each parent as soon as its
// last child stands there.
template <class I> void make_ready_order(Range range, const I* parent, I* order)
{
    Array<I> children(range.size(), 0);
    const auto parent_inside = [&](i64 s) { return parent[s] > s + 1 && parent[s] <= range.end; };
    i64 end = range.first;
    for (i64 s = range.first; s < range.end; ++s) {
        if (parent_inside(s)) ++children[parent[s] - 1 - range.first];
        if (children[s - range.first] == 0) order[end++] = I(-(s + 1));
    }
    for (i64 at = range.first; at < end; ++at) {
        const i64 s = scheduled_supernode(order[at]);
        if (parent_inside(s) && --children[parent[s] - 1 - range.first] == 0) order[end++] = parent[s];
    }
}

// After a failure or a stop, the rest of the level is only marked as done.
template <class T, class I>
Outcome factor_by_levels(const Factorization<T, I>& job, const std::array<Range, 2>& levels, const I* parent, I* order,
                         I* done, Progress& progress)
{
    const Structure<I>& structure = job.factor.structure;
    SupernodeStep<T, I> step(job.factor.kind, structure);
    Outcome outcome;
    for (const Range planned : levels) {
        const Range level = planned.within({0, structure.supernodes});
        if (level.empty() || !outcome.ok()) continue;
        make_ready_order(level, parent, order);
        // Sources before the level may be those of an earlier call. For any other, no thread would come.
        const auto ready = [&](i64 source) {
            if (source >= level.first && !done[source]) outcome += {status::bad_argument};
            return outcome.ok();
        };
        for (i64 at = level.first; at < level.end; ++at) {
            const i64 s = scheduled_supernode(order[at]);
            if (outcome.ok() && !done[s] && factor_supernode(job, {}, s, step, outcome, ready) &&
                !progress.advance(work_of(structure, s)))
                outcome += {status::stopped};
            done[s] = 1;
        }
    }
    return outcome;
}

}  // namespace vok::solver
