// The graph of the ordering routines, and the kernels that copy it and take parts of it.
#pragma once

#include <vok/types.h>

#include <span>
#include <utility>

#include "common/array.hpp"
#include "common/split.hpp"

namespace vok::solver::ordering {

// Symmetric, without loops. Rows may have gaps between them, so that a run of rows can be written without knowing
// how long those before it turn out. The sums of all vertex weights and of all edge weights fit into an I.
template <class I> struct Graph {
    Array<I> first, last;  // the row of v is neighbours[first[v]] to neighbours[last[v] - 1]
    Array<I> neighbours;
    Array<I> edge_weights;  // empty: all are 1
    Array<I> weights;
    i64 edges = 0;   // entries of all rows
    i64 weight = 0;  // of all vertices

    Graph() = default;
    explicit Graph(i64 vertices) : first(vertices), last(vertices), weights(vertices) {}

    I size() const { return I(first.size()); }
    I degree(I v) const { return last[v] - first[v]; }
    std::span<const I> row(I v) const { return {neighbours.data() + first[v], neighbours.data() + last[v]}; }
    I edge_weight(I entry) const { return edge_weights.empty() ? 1 : edge_weights[entry]; }
};

// A caller's graph: 0-based, symmetric, without repeated neighbours. Loops are ignored; rows need not be sorted.
template <class S, class I> struct Adjacency {
    i64 vertices;
    const S* start;
    const I* neighbours;
    const I* weights = nullptr;  // the matrix rows that each vertex stands for, at least 1; null: one each
    i64 base = 0;                // of the numbers in start and neighbours
};

// Bits that look unrelated for keys that are not the same (the finalizer of SplitMix64).
constexpr uint64_t scrambled(uint64_t key)
{
    key = (key ^ key >> 30) * 0xbf58476d1ce4e5b9;
    key = (key ^ key >> 27) * 0x94d049bb133111eb;
    return key ^ key >> 31;
}

// Chance that is the same in every run: each use derives its own seed from the one that it was given.
struct Seed {
    uint64_t bits = 0;

    Seed operator[](i64 use) const { return {scrambled(bits + uint64_t(use + 1) * 0x9e3779b97f4a7c15)}; }
    i64 below(i64 limit) const { return i64(bits % uint64_t(limit)); }
};

// The kernels that write rows fill those of `rows`, from entry `at` on.

template <class S, class J, class I> void copy_rows(const Adjacency<S, J>& from, Slice rows, I at, Graph<I>& to)
{
    for (i64 v = rows.first; v < rows.first + rows.size; ++v) {
        to.weights[v] = from.weights ? I(from.weights[v]) : 1;
        to.first[v] = at;
        for (i64 k = from.start[v] - from.base; k < from.start[v + 1] - from.base; ++k) {
            const I u = I(from.neighbours[k] - from.base);
            to.neighbours[at] = u;
            at += u != v;
        }
        to.last[v] = at;
    }
}

// Vertex v of the part is members[v] of the whole. The other way leads through number[], less `lowest`: vertices
// that get no number within the part's size that way are left out.
template <class I>
void select_rows(const Graph<I>& whole, const I* members, const I* number, I lowest, Slice rows, I at, Graph<I>& part)
{
    using Unsigned = std::make_unsigned_t<I>;
    const Unsigned size = Unsigned(part.size());
    for (i64 v = rows.first; v < rows.first + rows.size; ++v) {
        part.weights[v] = whole.weights[members[v]];
        part.first[v] = at;
        for (const I neighbour : whole.row(members[v])) {
            const I u = number[neighbour] - lowest;
            part.neighbours[at] = u;
            at += Unsigned(u) < size;
        }
        part.last[v] = at;
    }
}

}  // namespace vok::solver::ordering
