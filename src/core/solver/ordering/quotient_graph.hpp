// Minimum degree for whole graphs. What an elimination joins is never written out: the eliminated vertex becomes an
// element, the list of all vertices that it has joined. Degrees are bounded from above, as Amestoy, Davis and Duff
// proposed, since exact ones would cost more than they save.
#pragma once

#include "core/solver/ordering/graph.hpp"

namespace vok::solver::ordering {

template <class I> class QuotientGraph {
public:
    // Vertices next to a subtree of more than this weight wait until no others are left, and then for larger ones. So
    // they cut the graph: otherwise a chain would be eliminated from one end to the other, which no threads can share.
    explicit QuotientGraph(const Graph<I>& graph, i64 heaviest_subtree = INT64_MAX)
        : heaviest_subtree_(heaviest_subtree),
          waiting_(I(graph.weight) + 1),
          nodes_(graph.size()),
          by_degree_(graph.weight + 2, none),
          by_list_(graph.size(), none),
          remaining_(I(graph.weight)),
          least_(I(graph.weight))
    {
        lists_.reserve(2 * graph.neighbours.size());
        lists_ = graph.neighbours;
        const bool weighted = graph.weight > graph.size();
        for (I v = graph.size() - 1; v >= 0; --v) {
            nodes_[v] = {
                .first = graph.first[v], .length = graph.degree(v), .weight = graph.weights[v], .last_member = v};
            I degree = weighted ? 0 : graph.degree(v);
            for (I k = graph.first[v]; weighted && k < graph.last[v]; ++k) degree += graph.weights[graph.neighbours[k]];
            enter(v, degree);
        }
    }

    // Writes the position of each vertex. Gives up, and returns false, once an elimination joins more than this weight,
    // or when it must be expected to.
    bool order(I* position, i64 widest = INT64_MAX)
    {
        bool has_ends = remaining_ == I(nodes_.size());  // and chains, until all vertices have three neighbours
        for (I next = 0; remaining_ > 0;) {
            while (by_degree_[least_] == none) ++least_;
            if (has_ends && least_ > 2) {
                has_ends = false;
                if (double(remaining_) > core_of_width_1 * double(widest) * double(widest)) return false;
            }
            if (least_ == waiting_) admit_waiting();
            const I pivot = by_degree_[least_];
            eliminate(pivot);
            if (nodes_[pivot].degree > widest) return false;
            for (I v = pivot; v != none; v = nodes_[v].next_member) position[v] = next++;
        }
        return true;
    }

private:
    static constexpr I none = -1;
    static constexpr i64 growth_of_subtrees = 4;
    // What is left of a plane net without its ends and chains has so many vertices for the square of its width.
    static constexpr double core_of_width_1 = 2.65;

    // A vertex, and once it is eliminated an element.
    struct Node {
        I first, length;  // of its list: a vertex's elements and then its neighbours, or an element's vertices
        I elements = 0;   // in the list
        I weight;         // 0 if another vertex stands for it, negative while it is in the new element
        I degree = 0;     // of an element the weight of its vertices
        I step = 0;       // in which `outside` was found: the weight of an element's vertices that the new one lacks
        I outside = 0;
        I subtree = 0;       // the weight eliminated up to an element; of a vertex, that of elements it no longer lists
        bool waits = false;  // until there are no other vertices
        I next = none, previous = none;  // of the same degree; for a while, those that may have the same list
        I next_member = none, last_member;
    };

    std::span<I> list_of(const Node& node) { return {lists_.data() + node.first, size_t(node.length)}; }

    I place_of(const Node& node) const { return node.waits ? waiting_ : node.degree; }

    void enter(I v, I degree)
    {
        Node& node = nodes_[v];
        node.degree = degree;
        const I place = place_of(node);
        node.next = std::exchange(by_degree_[place], v);
        node.previous = none;
        if (node.next != none) nodes_[node.next].previous = v;
        least_ = std::min(least_, place);
    }

    void leave(const Node& node)
    {
        (node.previous == none ? by_degree_[place_of(node)] : nodes_[node.previous].next) = node.next;
        if (node.next != none) nodes_[node.next].previous = node.previous;
    }

    void admit_waiting()
    {
        heaviest_subtree_ *= growth_of_subtrees;
        for (I v = std::exchange(by_degree_[waiting_], none); v != none;) {
            Node& node = nodes_[v];
            node.waits = false;
            enter(std::exchange(v, node.next), node.degree);
        }
    }

    // From now on `leader` stands for v.
    void join(I leader, I v)
    {
        Node &first = nodes_[leader], &node = nodes_[v];
        first.weight += std::exchange(node.weight, 0);
        nodes_[first.last_member].next_member = v;
        first.last_member = node.last_member;
    }

    void eliminate(I pivot)
    {
        Node& element = nodes_[pivot];
        leave(element);
        element.weight = -element.weight;
        ++step_;
        gather(element);
        for (const I v : list_of(element)) measure_elements(nodes_[v]);
        for (const I v : list_of(element)) update(pivot, v);
        for (const I v : list_of(element)) join_equals(v);
        remaining_ += element.weight;
        element.weight = -element.weight;
        close(element);
    }

    // The new element takes the vertices of those that it had as a vertex, and its neighbours.
    void gather(Node& element)
    {
        element.degree = 0;
        element.subtree -= element.weight;
        const I first = element.first, end = first + element.length, elements = element.elements;
        // Without elements there is room in place.
        I last = elements == 0 ? first : I(lists_.size());
        element.first = last;
        const auto take = [&](I from, I to) {
            for (I k = from; k < to; ++k) {
                const I v = lists_[k];
                Node& node = nodes_[v];
                if (node.weight <= 0) continue;
                leave(node);
                element.degree += node.weight;
                node.weight = -node.weight;
                if (elements == 0)
                    lists_[last] = v;
                else
                    lists_.push_back(v);
                ++last;
            }
        };
        for (I k = first; k < first + elements; ++k) {
            Node& old = nodes_[lists_[k]];
            old.degree += element.weight;
            element.subtree += std::exchange(old.subtree, 0);
            take(old.first, old.first + old.length);
        }
        take(first + elements, end);
        element.length = last - element.first;
    }

    void measure_elements(const Node& node)
    {
        for (I k = node.first; k < node.first + node.elements; ++k) {
            Node& old = nodes_[lists_[k]];
            if (std::exchange(old.step, step_) != step_) old.outside = old.degree;
            old.outside += node.weight;
        }
    }

    // Puts the new element into the list of one of its vertices, in place of all that it stands for.
    void update(I pivot, I v)
    {
        Node& node = nodes_[v];
        I end = node.first, degree = 0;
        uint32_t sum = 0;
        const auto keep = [&](I u, I weight) {
            if (weight <= 0) return;
            lists_[end++] = u;
            degree += weight;
            sum += uint32_t(u);
        };
        const I neighbours = node.first + node.elements, old_end = node.first + node.length;
        for (I k = node.first; k < neighbours; ++k) {
            Node& old = nodes_[lists_[k]];
            if (old.outside <= 0) node.subtree += std::exchange(old.subtree, 0);
            keep(lists_[k], old.outside);
        }
        const I elements = end;
        for (I k = neighbours; k < old_end; ++k) keep(lists_[k], nodes_[lists_[k]].weight);
        if (degree == 0 && !node.waits) {  // its neighbours are the pivot's
            nodes_[pivot].degree += node.weight;
            return join(pivot, v);
        }
        lists_[end] = lists_[elements];
        lists_[elements] = lists_[node.first];
        lists_[node.first] = pivot;
        node.elements = elements - node.first + 1;
        node.length = end - node.first + 1;
        node.degree = std::min(node.degree, degree);
        node.previous = I(sum % uint32_t(by_list_.size()));
        node.next = std::exchange(by_list_[node.previous], v);
    }

    // Vertices with the same list will have the same one until they are eliminated.
    void join_equals(I v)
    {
        if (nodes_[v].weight == 0) return;
        for (v = std::exchange(by_list_[nodes_[v].previous], none); v != none && nodes_[v].next != none;
             v = nodes_[v].next) {
            ++step_;
            for (const I u : list_of(nodes_[v])) nodes_[u].step = step_;
            for (I* link = &nodes_[v].next; *link != none;) {
                const Node& other = nodes_[*link];
                const bool equal = other.length == nodes_[v].length && other.elements == nodes_[v].elements &&
                                   std::ranges::all_of(list_of(other), [&](I u) { return nodes_[u].step == step_; });
                if (equal) {
                    join(v, *link);
                    *link = other.next;
                } else
                    link = &nodes_[*link].next;
            }
        }
    }

    // Gives the vertices that are left in the new element their degrees.
    void close(Node& element)
    {
        I last = element.first;
        for (const I v : list_of(element)) {
            Node& node = nodes_[v];
            if (node.weight == 0) continue;
            node.weight = -node.weight;
            node.waits |= node.subtree + element.subtree > heaviest_subtree_;
            enter(v, std::min(node.degree + element.degree, remaining_) - node.weight);
            lists_[last++] = v;
        }
        element.length = last - element.first;
    }

    i64 heaviest_subtree_;
    const I waiting_;  // their place in by_degree_
    Array<Node> nodes_;
    Array<I> lists_;
    Array<I> by_degree_;  // the first vertex of each degree
    Array<I> by_list_;    // the first vertex with a certain sum over its list
    I remaining_, least_, step_ = 0;
};

}  // namespace vok::solver::ordering
