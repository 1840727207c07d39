// Who updates whom, and the order in which the workers of a factorization take the supernodes.
#pragma once

#include <cmath>

#include "core/solver/pattern.hpp"
#include "core/solver/symbolic.hpp"

namespace vok::solver {

// So many subtrees for each thread even out their loads.
constexpr i64 subtrees_per_thread = 8;

// Subtrees that hold less than this share of a full one's work go into one item with their neighbours.
constexpr double least_share_of_an_item = 1.0 / 16;

// What a supernode or an update costs before its first multiplication, in multiplications.
constexpr double overhead_of_a_step = 500;

// Calls visit(target, nodes in the target's columns, nodes from there to the list's end) for each supernode that
// `source` updates.
template <class I, class Visit> void for_targets(const Symbolic<I>& symbolic, i64 source, const Visit& visit)
{
    const std::span<const I> below = symbolic.structure().list_below(source);
    for (auto at = below.begin(); at != below.end();) {
        const i64 target = symbolic.sn_of_col[*at - 1] - 1;
        const auto next = std::lower_bound(at, below.end(), symbolic.sn_first[target + 1]);
        visit(target, next - at, below.end() - at);
        at = next;
    }
}

// Makes the links, and returns for each supernode the work of its updates and its factorization, counted in nodes.
template <class I> Array<double> link_supernodes(Symbolic<I>& symbolic)
{
    const i64 n = symbolic.supernodes;
    const Structure<I> structure = symbolic.structure();
    Array<i64>& start = symbolic.link_start;
    start.assign(n + 2, 0);
    Array<double> work(n, overhead_of_a_step);
    for (i64 s = 0; s < n; ++s) {
        const double width = double(structure.own_nodes(s));
        work[s] += width * width * double(structure.list(s).size());
        for_targets(symbolic, s, [&](i64 target, i64 columns, i64 rows) {
            ++start[target + 2];
            work[target] += overhead_of_a_step + width * double(columns) * double(rows);
        });
    }
    std::partial_sum(start.begin(), start.end(), start.begin());
    symbolic.link_source.resize(start.back());
    symbolic.link_rows.resize(start.back());
    for (i64 s = 0; s < n; ++s)
        for_targets(symbolic, s, [&](i64 target, i64, i64 rows) {
            const i64 slot = start[target + 1]++;
            symbolic.link_source[slot] = I(s + 1);
            symbolic.link_rows[slot] = I(rows);
        });
    start.pop_back();
    return work;
}

// First whole subtrees, which never wait, the largest first. Then single supernodes, first those with the most work
// on their way to the root. Parents count from 0 here, and that of a root is -1.
template <class I> Array<I> order_forest(const Array<I>& parent, const Array<double>& work, i64 threads)
{
    const i64 n = i64(parent.size());
    Array<double> subtree(work.begin(), work.begin() + n), way(n);
    const double limit = std::reduce(subtree.begin(), subtree.end()) / double(subtrees_per_thread * threads);
    for (i64 s = 0; s < n; ++s)
        if (parent[s] >= 0) subtree[parent[s]] += subtree[s];

    Array<I> root(n), roots, singles;  // root: of the subtree that a supernode goes with, or -1
    for (i64 s = n - 1; s >= 0; --s) {
        const i64 above = parent[s];
        way[s] = work[s] + (above >= 0 ? way[above] : 0);
        root[s] = subtree[s] > limit ? -1 : above >= 0 && root[above] >= 0 ? root[above] : I(s);
        if (root[s] == s) roots.push_back(I(s));
        if (root[s] < 0) singles.push_back(I(s));
    }
    std::ranges::sort(roots, {}, [&](I s) { return std::pair(-subtree[s], s); });
    std::ranges::sort(singles, {}, [&](I s) { return std::pair(-way[s], s); });

    Array<I> start, members, queue;
    list_by_key(
        n, n, [&](i64 s) { return root[s]; }, start, members);
    queue.reserve(n);
    double item = limit;
    for (const I r : roots) {
        const size_t first = queue.size();
        for (const I s : pattern_of(start, members).row(r)) queue.push_back(-(s + 1));
        if (item >= least_share_of_an_item * limit) {
            queue[first] = -queue[first];
            item = 0;
        }
        item += subtree[r];
    }
    for (const I s : singles) queue.push_back(s + 1);
    return queue;
}

// How many threads find something to do, on average, if each supernode waits for those below it.
template <class I> i64 useful_threads(const Symbolic<I>& symbolic, const Array<double>& work)
{
    Array<double> way(work);  // up from the leaves
    Array<double> below(work.size(), 0.0);
    for (i64 s = 0; s < symbolic.supernodes; ++s) {
        way[s] += below[s];
        if (const i64 parent = symbolic.parent[s] - 1; parent >= 0) below[parent] = std::max(below[parent], way[s]);
    }
    return i64(std::ceil(std::reduce(work.begin(), work.end()) / std::ranges::max(way)));
}

// The supernodes of marked rows end the queue.
template <class I> Array<I> order_queue(const Symbolic<I>& symbolic, const Array<double>& work, i64 threads)
{
    const i64 n = symbolic.first_marked_supernode();
    Array<I> parent(n);
    for (i64 s = 0; s < n; ++s) parent[s] = symbolic.parent[s] <= n ? symbolic.parent[s] - 1 : -1;
    Array<I> queue = order_forest(parent, work, threads);
    for (i64 s = n; s < symbolic.supernodes; ++s) queue.push_back(I(s + 1));
    return queue;
}

}  // namespace vok::solver
