// The separator of one part. A multilevel search cuts a much coarser graph and improves the cut on each finer one;
// beside it runs a search among the levels of the graph itself, which finds the slanted cuts of regular grids.
#pragma once

#include "core/solver/ordering/edge_cut.hpp"
#include "core/solver/ordering/levels.hpp"
#include "layer/solver/ordering/graphs.hpp"
#include "layer/solver/ordering/nested_dissection.hpp"

namespace vok::solver::ordering {

constexpr int coarsest_share = 8;
constexpr int least_coarsest = 30;
constexpr int trials_from = 5000;
constexpr int trials = 5;
constexpr int trials_share = 30;
constexpr int first_cuts = 5;
constexpr int first_cuts_small = 3;
constexpr int use_levels = 1;
constexpr int use_multi = 1;
constexpr int edge_start = 0;
constexpr double least_shrinking = 0.9;
// Searches of smaller graphs don't get threads of their own.
constexpr i64 shared_search_from = 20000;

// The cheapest of search(0), search(1), ...; the first among equals.
template <class I, class Search> Partition<I> best_of(i64 count, bool side_by_side, const Search& search)
{
    if (count == 1) return search(0);
    Array<Partition<I>> found(count);
    run_parallel(count, side_by_side ? count : 1, [&](i64 k) { found[k] = search(k); });
    return std::move(*std::ranges::min_element(found, {}, &Partition<I>::price));
}

// Refiner decides whether the cut goes through vertices or through edges.
template <class I, class Refiner> class Multilevel {
public:
    Multilevel(const Graph<I>& graph, const Price& price, i64 coarsest)
        : graph_(graph),
          price_(price),
          coarsest_(
              std::max<i64>(std::min<i64>(coarsest, std::max<i64>(graph.size() / coarsest_share, least_coarsest)), 2)),
          heaviest_pair_(std::max<i64>(3 * graph.weight / (2 * coarsest_), 2))
    {
    }

    // Where the cut comes to lie is decided on the coarse graphs, which cost little: a large graph tries them
    // several times.
    Partition<I> cut(Seed seed) const
    {
        if (graph_.size() < trials_from) return trial(graph_, seed);
        Refiner refiner(graph_.size(), price_);
        const i64 fork = std::max<i64>(graph_.size() / trials_share, coarsest_);
        return descend(graph_, fork, refiner, seed, [&](const Graph<I>& coarse, Seed seed) {
            return best_of<I>(trials, graph_.size() >= shared_search_from,
                              [&](i64 k) { return trial(coarse, seed[k]); });
        });
    }

private:
    Partition<I> trial(const Graph<I>& graph, Seed seed) const
    {
        Refiner refiner(graph.size(), price_);
        return descend(graph, coarsest_, refiner, seed, [&](const Graph<I>& coarse, Seed seed) {
            Levels<I> levels(coarse);
            return best_of<I>(graph_.size() < trials_from ? first_cuts_small : first_cuts, false, [&](i64 k) {
                levels.search(I(seed[k].below(coarse.size())));
                Partition<I> cut = levels.best_level(price_);
                if (edge_start && std::is_same_v<Refiner, SeparatorRefiner<I>>) {
                    EdgeCutRefiner<I>(coarse.size(), price_).refine(coarse, cut);
                    MinimumCover<I>(coarse, cut).make_separator();
                }
                refiner.refine(coarse, cut);
                return cut;
            });
        });
    }

    // Coarsens down to `target` vertices, has that graph cut, and carries the cut back.
    template <class Cut>
    Partition<I> descend(const Graph<I>& graph, i64 target, Refiner& refiner, Seed seed, const Cut& cut_coarse) const
    {
        if (graph.size() <= target) return cut_coarse(graph, seed);
        Groups<I> pairs = matched_pairs(graph, heaviest_pair_, seed[0]);
        if (pairs.size() > least_shrinking * graph.size()) return cut_coarse(graph, seed);
        Partition<I> cut = descend(contracted(graph, pairs), target, refiner, seed[1], cut_coarse);
        cut = projected(cut, pairs.of);
        refiner.refine(graph, cut);
        return cut;
    }

    const Graph<I>& graph_;
    const Price price_;
    const i64 coarsest_, heaviest_pair_;
};

template <class I> Partition<I> level_separator(const Graph<I>& graph, const Price& price, Seed seed)
{
    Levels<I> levels(graph);
    levels.search(I(seed.below(graph.size())));
    levels.search(levels.farthest());
    Partition<I> cut = levels.best_level(price);
    SeparatorRefiner<I>(graph.size(), price).refine(graph, cut);
    return cut;
}

template <class I> Partition<I> vertex_separator(const Graph<I>& graph, const OrderingOptions& options, Seed seed)
{
    const Price price(graph.weight, options.imbalance);
    const Multilevel<I, SeparatorRefiner<I>> multilevel(graph, price, options.coarsest);
    if (!use_multi) return level_separator(graph, price, seed);
    const i64 searches = options.separators + use_levels;
    return best_of<I>(searches, graph.size() >= shared_search_from, [&](i64 k) {
        return k < options.separators ? multilevel.cut(seed[k]) : level_separator(graph, price, seed[k]);
    });
}

template <class I> Partition<I> edge_cut(const Graph<I>& graph, const OrderingOptions& options, Seed seed)
{
    return Multilevel<I, EdgeCutRefiner<I>>(graph, Price(graph.weight, options.imbalance), options.coarsest).cut(seed);
}

}  // namespace vok::solver::ordering
