// The recursion of nested dissection. Each part has a seed and a range of positions of its own, so it doesn't matter
// which thread takes it, or when.
#pragma once

#include <atomic>
#include <mutex>
#include <numeric>
#include <optional>

#include "core/solver/ordering/minimum_degree.hpp"
#include "layer/solver/ordering/bisection.hpp"

namespace vok::solver::ordering {

// Smaller parts are finished by the thread that made them.
constexpr i64 offered_from = 1000;

// Where a part stands in the order and in the separator tree, whose inner nodes are numbered in preorder.
struct Place {
    i64 end;     // one past its last position
    i64 leaf;    // the first of the tree's leaves below it
    i64 leaves;  // 0 below the tree
    i64 node;    // its own node is the one after this; 0 or less if it has none

    Place left_half(i64 end) const { return {end, leaf, leaves / 2, node > 0 ? node + 1 : node}; }
    Place right_half(i64 end) const
    {
        return {end, leaf + leaves / 2, leaves / 2, node > 0 ? node + leaves / 2 : node};
    }
};

template <class I> class Dissection {
public:
    // position[] gets a word for each vertex, and tree[] the first and last position of each node that is reached.
    Dissection(const Graph<I>& whole, const OrderingOptions& options, I* position, I* tree)
        : whole_(whole), options_(options), position_(position), tree_(tree)
    {
    }

    void run(Place place)
    {
        if (whole_.size() == 0) return;
        Array<I> labels(whole_.size());
        std::iota(labels.begin(), labels.end(), 0);
        record(place, whole_.size(), false);
        for (Part& half : split(whole_, labels, separator_of(whole_, Seed{}), place, Seed{})) offer(std::move(half));
        run_on_demand(1 + whole_.size() / offered_from, [&](Reserve& reserve, i64) {
            while (std::optional<Part> part = take(reserve)) order(std::move(*part));
        });
    }

private:
    struct Part {
        Graph<I> graph;
        Array<I> labels;  // its vertices in the whole graph
        Place place;
        Seed seed;

        bool operator<(const Part& other) const { return labels.size() < other.labels.size(); }
    };

    void order(Part part)
    {
        const I size = part.graph.size();
        if (size == 0) return;
        std::optional<Partition<I>> cut = options_.components ? cut_between_components(part.graph) : std::nullopt;
        record(part.place, size, size <= largest_leaf);
        if (!cut && size <= largest_leaf)
            return MinimumDegree<I>(whole_, part.labels).order(I(part.place.end - size), position_);
        if (!cut) cut = separator_of(part.graph, part.seed);
        std::array halves = split(part.graph, part.labels, *std::exchange(cut, {}), part.place, part.seed);
        part = {};
        for (Part& half : halves)
            if (half.graph.size() >= offered_from) offer(std::exchange(half, {}));
        for (Part& half : halves) order(std::move(half));
    }

    Partition<I> separator_of(const Graph<I>& graph, Seed seed)
    {
        Partition<I> cut = options_.cover_edge_cuts ? covered(graph, edge_cut(graph, options_, seed))
                                                    : vertex_separator(graph, options_, seed);
        return cut;
    }

    Partition<I> covered(const Graph<I>& graph, Partition<I> cut)
    {
        const double start = vok_serv_dsecnd();
        MinimumCover<I>(graph, cut).make_separator();
        if (options_.cover_seconds) std::atomic_ref(*options_.cover_seconds) += vok_serv_dsecnd() - start;
        return cut;
    }

    static std::optional<Partition<I>> cut_between_components(const Graph<I>& graph)
    {
        Levels<I> levels(graph);
        levels.search(0);
        if (levels.connected()) return {};
        return levels.between_components();
    }

    // The separator takes the part's last positions, the right half those before them.
    std::array<Part, 2> split(const Graph<I>& graph, const Array<I>& labels, const Partition<I>& cut, Place place,
                              Seed seed)
    {
        const I size = graph.size(), on_left = I(std::ranges::count(cut.side, left));
        const I in_halves = size - I(cut.separator.size());
        Array<I> order(size), number(size);
        std::array<I, 3> next{0, on_left, in_halves};
        for (I v = 0; v < size; ++v) order[number[v] = next[cut.side[v]]++] = v;

        i64 end = place.end;
        for (I k = in_halves; k < size; ++k) position_[labels[order[k]]] = I(--end);
        if (place.leaves > 1 && place.node > 0) set_range(place.node + 1, end, place.end);

        const auto half = [&](Slice members, Place place, Seed seed) {
            Part part{subgraph(graph, order, number, members), Array<I>(members.size), place, seed};
            for (i64 k = 0; k < members.size; ++k) part.labels[k] = labels[order[members.first + k]];
            return part;
        };
        const I on_right = in_halves - on_left;
        return {half({0, on_left}, place.left_half(end - on_right), seed[-2]),
                half({on_left, on_right}, place.right_half(end), seed[-3])};
    }

    // A leaf of the tree holds its whole part, and so does an inner node whose part isn't split.
    void record(Place place, i64 size, bool unsplit)
    {
        if (place.leaves == 1) set_range(place.leaf, place.end - size, place.end);
        if (place.leaves > 1 && place.node > 0 && unsplit) set_range(place.node + 1, place.end - size, place.end);
    }

    void set_range(i64 node, i64 first, i64 end) { tree_[2 * node] = I(first), tree_[2 * node + 1] = I(end - 1); }

    void offer(Part part)
    {
        const std::lock_guard lock(mutex_);
        offered_.push_back(std::move(part));
        std::push_heap(offered_.begin(), offered_.end());
    }

    // The largest part first; others are called for what remains.
    std::optional<Part> take(Reserve& reserve)
    {
        std::unique_lock lock(mutex_);
        if (offered_.empty()) return {};
        std::pop_heap(offered_.begin(), offered_.end());
        Part part = std::move(offered_.back());
        offered_.pop_back();
        const i64 remaining = i64(offered_.size());
        lock.unlock();
        reserve.call(remaining);
        return part;
    }

    const Graph<I>& whole_;
    const OrderingOptions& options_;
    I* const position_;
    I* const tree_;
    std::mutex mutex_;
    Array<Part> offered_;
};

}  // namespace vok::solver::ordering
