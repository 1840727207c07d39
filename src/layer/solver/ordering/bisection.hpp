// The separator of one part. A multilevel search cuts a much coarser graph and improves the cut on each finer one;
// beside it runs a search among the levels of the graph itself, which finds the slanted cuts of regular grids.
#pragma once

#include "core/solver/ordering/edge_cut.hpp"
#include "core/solver/ordering/levels.hpp"
#include "layer/solver/ordering/graphs.hpp"
#include "layer/solver/ordering/nested_dissection.hpp"

namespace vok::solver::ordering {

// A small graph is coarsened further than the options say: to an eighth, but not below so many vertices.
constexpr i64 least_reduction = 8, fewest_coarse_vertices = 20;
// Coarsening ends where matching leaves more of the vertices than this.
constexpr double stalled_share = 0.9;

// Where a cut comes to lie is decided on the coarse graphs, which cost little. So a large graph has several trials,
// which branch off at a fraction of its size, and each of them tries several first cuts.
constexpr i64 trials_from = 5000, trials = 5, reduction_before_trials = 20, first_cuts = 4;

// The searches of smaller graphs don't get threads of their own.
constexpr i64 shared_search_from = 20000;

// The cheapest of search(0), search(1), ...; the first among equals.
template <class I, class Search> Partition<I> best_of(i64 count, i64 vertices, const Search& search)
{
    if (count == 1) return search(0);
    Array<Partition<I>> found(count);
    run_parallel(count, vertices >= shared_search_from ? count : 1, [&](i64 k) { found[k] = search(k); });
    return std::move(*std::ranges::min_element(found, {}, &Partition<I>::price));
}

// Refiner decides whether the cut goes through vertices or through edges.
template <class I, class Refiner> class Multilevel {
public:
    Multilevel(const Graph<I>& graph, const Price& price, i64 coarsest)
        : graph_(graph),
          price_(price),
          coarsest_(std::clamp<i64>(coarsest, 2, std::max(graph.size() / least_reduction, fewest_coarse_vertices))),
          heaviest_pair_(std::max<i64>(3 * graph.weight / (2 * coarsest_), 2))
    {
    }

    Partition<I> cut(Seed seed) const
    {
        if (graph_.size() < trials_from) return trial(graph_, 1, seed);
        Refiner refiner(graph_.size(), price_);
        const i64 target = std::max(graph_.size() / reduction_before_trials, coarsest_);
        return descend(graph_, target, refiner, seed, [&](const Graph<I>& coarse, Seed seed) {
            return best_of<I>(trials, graph_.size(), [&](i64 k) { return trial(coarse, first_cuts, seed[k]); });
        });
    }

private:
    // The first cuts are grown around vertices picked by chance.
    Partition<I> trial(const Graph<I>& graph, i64 cuts, Seed seed) const
    {
        Refiner refiner(graph.size(), price_);
        return descend(graph, coarsest_, refiner, seed, [&](const Graph<I>& coarse, Seed seed) {
            Levels<I> levels(coarse);
            Partition<I> best;
            for (i64 k = 0; k < cuts; ++k) {
                levels.search(I(seed[k].below(coarse.size())));
                Partition<I> cut = levels.best_level(price_);
                refiner.refine(coarse, cut);
                if (cut.price < best.price) best = std::move(cut);
            }
            return best;
        });
    }

    // Coarsens down to `target` vertices, has that graph cut, and carries the cut back.
    template <class Cut>
    Partition<I> descend(const Graph<I>& graph, i64 target, Refiner& refiner, Seed seed, const Cut& cut_coarse) const
    {
        if (graph.size() <= target) return cut_coarse(graph, seed);
        MergedVertices<I> pairs = matched_pairs(graph, heaviest_pair_, seed[0]);
        if (pairs.size() > stalled_share * graph.size()) return cut_coarse(graph, seed);
        Partition<I> cut = descend(contracted(graph, pairs), target, refiner, seed[1], cut_coarse);
        cut = projected(cut, pairs.of);
        refiner.refine(graph, cut);
        return cut;
    }

    const Graph<I>& graph_;
    const Price price_;
    const i64 coarsest_, heaviest_pair_;
};

// May find none, at an infinite price.
template <class I> Partition<I> level_separator(const Graph<I>& graph, const Price& price, Seed seed)
{
    Levels<I> levels(graph);
    levels.search(I(seed.below(graph.size())));
    levels.search(levels.farthest());
    Partition<I> cut = levels.best_level(price);
    // Such a cut only chips at the tangle of hubs, and looks even because the small components fill the other side.
    if (levels.shallow() && !levels.connected() && !cut.separator.empty()) return {};
    SeparatorRefiner<I>(graph.size(), price).refine(graph, cut);
    return cut;
}

// How the two searches fared in the parts above this one. A graph's parts tend to be alike, so once the same search
// has won twice without a loss between, it runs alone; the levels only as long as their cuts don't grow.
class Experience {
public:
    bool favours_levels() const { return levels_lead_ >= decisive_lead; }
    bool favours_multilevel() const { return levels_lead_ <= -decisive_lead; }

    bool accepts_levels(double price)
    {
        if (price > tolerated_growth * levels_price_) return false;
        levels_price_ = price;
        return true;
    }

    // A tie, as across a long bar, says nothing about the shapes that are to come.
    void compare(double levels, double multilevel)
    {
        if (tie * levels < multilevel) levels_lead_ = std::max(levels_lead_, 0) + 1;
        if (tie * multilevel < levels) levels_lead_ = std::min(levels_lead_, 0) - 1;
        levels_price_ = levels;
    }

private:
    static constexpr int decisive_lead = 2;
    static constexpr double tie = 1.03, tolerated_growth = 1.15;

    int levels_lead_ = 0;
    double levels_price_ = 0;
};

template <class I>
Partition<I> vertex_separator(const Graph<I>& graph, const OrderingOptions& options, Seed seed, Experience& experience)
{
    const Price price(graph.weight, options.imbalance);
    const auto by_levels = [&] { return level_separator(graph, price, seed[0]); };
    const auto by_multilevel = [&] {
        const Multilevel<I, SeparatorRefiner<I>> multilevel(graph, price, options.coarsest);
        return best_of<I>(options.separators, graph.size(), [&](i64 k) { return multilevel.cut(seed[1][k]); });
    };
    if (experience.favours_multilevel()) return by_multilevel();

    Partition<I> levels, multilevel;
    if (experience.favours_levels()) {
        levels = by_levels();
        if (experience.accepts_levels(levels.price)) return levels;
        multilevel = by_multilevel();
    } else {
        run_parallel(2, graph.size() >= shared_search_from ? 2 : 1,
                     [&](i64 k) { k == 0 ? multilevel = by_multilevel() : levels = by_levels(); });
    }
    experience.compare(levels.price, multilevel.price);
    return std::move(levels.price < multilevel.price ? levels : multilevel);
}

template <class I> Partition<I> edge_cut(const Graph<I>& graph, const OrderingOptions& options, Seed seed)
{
    return Multilevel<I, EdgeCutRefiner<I>>(graph, Price(graph.weight, options.imbalance), options.coarsest).cut(seed);
}

}  // namespace vok::solver::ordering
