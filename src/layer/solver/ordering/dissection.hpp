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

template <class I> class Dissector {
public:
    // position[] gets a word for each vertex, and tree[] the first and last position of each node that is reached.
    Dissector(const Graph<I>& whole, const OrderingOptions& options, I* position, I* tree)
        : whole_(whole), options_(options), position_(position), tree_(tree)
    {
    }

    // The whole graph is split however small it is.
    void run(Branch branch)
    {
        if (whole_.size() == 0) return;
        Part root{{}, Array<I>(whole_.size()), branch, {}, {}};
        std::iota(root.labels.begin(), root.labels.end(), 0);
        for (Part& half : split(whole_, root)) offer(std::move(half));
        run_on_demand(1 + whole_.size() / offered_from, [&](Reserve& reserve, i64) {
            while (std::optional<Part> part = take(reserve)) order(std::move(*part));
        });
    }

private:
    struct Part {
        Graph<I> graph;
        Array<I> labels;  // its vertices in the whole graph
        Branch branch;
        Seed seed;
        Experience experience;

        I size() const { return I(labels.size()); }
        bool operator<(const Part& other) const { return size() < other.size(); }
    };

    void order(Part part)
    {
        if (part.size() == 0) return;
        if (!needs_splitting(part)) return finish(part);
        std::array halves = split(part.graph, part);
        part = {};
        for (Part& half : halves)
            if (half.size() >= offered_from) offer(std::exchange(half, {}));
        for (Part& half : halves) order(std::move(half));
    }

    // Vertices without edges keep their order, split or not: only the tree can want them split.
    bool needs_splitting(const Part& part) const
    {
        if (part.graph.edges == 0) return part.size() > largest_leaf && part.branch.leaves > 1;
        return part.size() > largest_leaf || (options_.components && cut_between_components(part.graph));
    }

    // An inner node of the tree that isn't split holds its whole part, as a leaf does.
    void finish(const Part& part)
    {
        const Branch& branch = part.branch;
        I first = I(branch.end - part.size());
        record(branch, first, first);
        if (part.graph.edges > 0) return MinimumDegree<I>(whole_, part.labels).order(first, position_);
        for (const I v : part.labels) position_[v] = first++;
    }

    // The separator takes the part's last positions, and the right half those before them.
    std::array<Part, 2> split(const Graph<I>& graph, Part& part)
    {
        const Partition<I> cut = separator_of(graph, part.seed[0], part.experience);
        const I size = graph.size(), in_halves = size - I(cut.separator.size());
        const I on_left = I(std::ranges::count(cut.side, left)), on_right = in_halves - on_left;
        Array<I> order(size), place(size);
        std::array<I, 3> next{0, on_left, in_halves};
        for (I v = 0; v < size; ++v) order[place[v] = next[cut.side[v]]++] = v;

        auto [end, leaf, leaves, node] = part.branch;
        for (I k = in_halves; k < size; ++k) position_[part.labels[order[k]]] = I(--end);
        record(part.branch, part.branch.end - size, end);

        const auto half = [&](Slice members, Branch branch, Seed seed) {
            Array<I> labels(members.size);
            for (i64 k = 0; k < members.size; ++k) labels[k] = part.labels[order[members.first + k]];
            return Part{subgraph(graph, order, place, members), std::move(labels), branch, seed, part.experience};
        };
        leaves /= 2;
        return {half({0, on_left}, {end - on_right, leaf, leaves, node > 0 ? node + 1 : 0}, part.seed[1]),
                half({on_left, on_right}, {end, leaf + leaves, leaves, node > 0 ? node + leaves : 0}, part.seed[2])};
    }

    Partition<I> separator_of(const Graph<I>& graph, Seed seed, Experience& experience) const
    {
        if (options_.components || graph.edges == 0)
            if (std::optional<Partition<I>> cut = cut_between_components(graph)) return std::move(*cut);
        if (!options_.cover_edge_cuts) return vertex_separator(graph, options_, seed, experience);

        Partition<I> cut = edge_cut(graph, options_, seed);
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

    // A leaf of the tree holds all positions of its branch, an inner node those from `own_first` on.
    void record(const Branch& branch, i64 first, i64 own_first)
    {
        if (branch.leaves == 1) set_range(branch.leaf, first, branch.end);
        if (branch.leaves > 1 && branch.node > 0) set_range(branch.node + 1, own_first, branch.end);
    }

    void set_range(i64 node, i64 first, i64 end)
    {
        tree_[2 * node] = I(first);
        tree_[2 * node + 1] = I(end - 1);
    }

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
