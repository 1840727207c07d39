// The graph of A + A^T, of which each rank has some rows, and what is made of it before it is dissected. All ranks call
// these; they may throw a Failure.
#pragma once

#include "layer/cluster_solver/spread/rank_team.hpp"

namespace vok::cluster {

template <class I> struct SpreadGraph {
    Shares shares;
    Rows<I> rows;  // without loops

    i64 size() const { return shares.first.back(); }
};

// Runs of consecutive vertices. All ranks know all of them.
template <class I> struct Runs {
    Tracked<I> of_vertex, start;

    i64 count() const { return std::ssize(start) - 1; }
};

struct Marks {
    std::span<const char> flags;  // for each vertex; empty if none is marked

    bool operator[](i64 v) const { return !flags.empty() && flags[v]; }
};

template <class I> SpreadGraph<I> graph_of_rows(const RankTeam& team, const Shares& shares, const Rows<I>& rows);

// `opens` holds 1 for each of this rank's vertices that starts a run, and else 0.
template <class I> Runs<I> agree_on_runs(const RankTeam& team, Tracked<I> opens);

// The neighbours of the vertex before this rank's first one.
template <class I> Tracked<I> row_before_own(const RankTeam& team, const SpreadGraph<I>& graph);

// Variable blocks: a vertex joins the one before it, also across ranks, if their neighbours are alike to this share.
template <class I> Runs<I> find_blocks(const RankTeam& team, const SpreadGraph<I>& graph, double share, Marks marks);

// Each run becomes a vertex of the rank that has its last one; those that start with a marked vertex are left out.
template <class I>
SpreadGraph<I> graph_of_runs(const RankTeam& team, const SpreadGraph<I>& graph, const Runs<I>& runs, Marks marks = {});

// Gives all rows to the root, where the other ranks get no columns; or to every rank.
enum class Receivers { root, all };
template <class I> Rows<I> whole_graph(const RankTeam& team, const SpreadGraph<I>& graph, Receivers receivers);

}  // namespace vok::cluster
