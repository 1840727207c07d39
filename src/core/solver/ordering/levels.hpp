// Cuts that a breadth-first search finds: each of its levels is a separator, and between two connected components
// lies an empty one.
#pragma once

#include "core/solver/ordering/partition.hpp"

namespace vok::solver::ordering {

template <class I> class Levels {
public:
    explicit Levels(const Graph<I>& graph) : graph_(graph), order_(graph.size() + i64(1)), seen_(graph.size()) {}

    // Visits the component of `root`, and then all others.
    void search(I root)
    {
        std::ranges::fill(seen_, Seen::no);
        levels_.clear();
        visited_ = weight_ = largest_ = components_ = 0;
        for (I next = 0;; root = next) {
            search_component(root);
            if (visited_ == graph_.size()) return;
            while (seen_[next] == Seen::yes) ++next;
            levels_.push_back({visited_, weight_});
        }
    }

    bool connected() const { return components_ == 1; }

    // The last vertex of the largest component: a search from there has more and narrower levels.
    I farthest() const { return farthest_; }

    // Whether the largest component has fewer levels than a mesh would, as a network of hubs does.
    bool shallow() const { return depth_ < I(std::bit_width(uint64_t(graph_.size()))); }

    Partition<I> best_level(const Price& price) const
    {
        return cheapest([&](const SideWeights& weights) { return price(weights[between], weights); });
    }

    // The most even cut between components, however uneven it is.
    Partition<I> between_components() const
    {
        return cheapest([](const SideWeights& weights) {
            return weights[between] > 0 ? HUGE_VAL : double(std::abs(weights[left] - weights[right]));
        });
    }

private:
    enum class Seen : uint8_t { no, yes };

    // The vertices visited up to a level's end, and their weight.
    struct End {
        I visited, weight;
    };

    void search_component(I root)
    {
        I* const order = order_.data();
        Seen* const seen = seen_.data();
        I next = visited_, found = next, weight = weight_;
        const size_t levels_before = levels_.size();
        order[found++] = root;
        seen[root] = Seen::yes;
        while (next < found) {
            for (const I end = found; next < end; ++next) {
                weight += graph_.weights[order[next]];
                for (const I u : graph_.row(order[next])) {
                    order[found] = u;
                    found += std::exchange(seen[u], Seen::yes) == Seen::no;
                }
            }
            levels_.push_back({next, weight});
        }
        if (found - visited_ > largest_) {
            largest_ = found - visited_;
            farthest_ = order[found - 1];
            depth_ = I(levels_.size() - levels_before);
        }
        visited_ = found;
        weight_ = weight;
        ++components_;
    }

    template <class Cost> Partition<I> cheapest(const Cost& cost) const
    {
        Partition<I> cut{Array<Side>(graph_.size(), right), {}};
        End before{0, 0};
        I first = 0, last = 0;
        for (const End end : levels_) {
            const SideWeights weights{before.weight, graph_.weight - end.weight, end.weight - before.weight};
            if (const double price = cost(weights); price < cut.price) {
                cut.price = price;
                cut.weights = weights;
                first = before.visited;
                last = end.visited;
            }
            before = end;
        }
        cut.separator.assign(order_.begin() + first, order_.begin() + last);
        for (I k = 0; k < first; ++k) cut.side[order_[k]] = left;
        for (const I v : cut.separator) cut.side[v] = between;
        return cut;
    }

    const Graph<I>& graph_;
    Array<I> order_;
    Array<Seen> seen_;
    Array<End> levels_;
    I visited_ = 0, weight_ = 0, components_ = 0, largest_ = 0, farthest_ = 0, depth_ = 0;
};

}  // namespace vok::solver::ordering
