// What a rank keeps of an analysis that was made on the root, and its shares of the factors. The other ranks get copies
// of the tables that all need, of their own portions of the entry maps, and of the lists of their leaves and of the
// top of the tree. The root works on the arrays of the analysis.
#pragma once

#include "core/solver/problem.hpp"
#include "layer/cluster_solver/level_factor.hpp"
#include "layer/cluster_solver/level_solve.hpp"

namespace vok::cluster {

// What the root brings to a factorization. The pivots of the job are not used; its panels, if it has any, receive the
// root's share.
template <class T, class I> struct WholeProblem {
    solver::Factorization<T, I> job;
    solver::TreeTable<I> tree;
    i64 entries = 0;  // of A
    i64 values = 0;
};

// Where a rank other than the root keeps the lists: that of its leaves, and behind it that of the top.
struct ListLayout {
    i64 leaf_start = 1;  // in the whole array, from 1
    i64 leaf_length = 0;
    i64 top = 0;  // its first supernode

    // The row_ptr for that array, out of the whole one.
    Array<i64> starts(const i64* row_ptr, i64 supernodes) const
    {
        Array<i64> start(supernodes + 1);
        for (i64 s = 0; s <= supernodes; ++s)
            start[s] = 1 + row_ptr[s] - (s < top ? leaf_start : row_ptr[top] - leaf_length);
        return start;
    }
};

template <class I> i64 first_of_top(solver::TreeTable<I> tree, i64 supernodes)
{
    return tree.top().empty() ? supernodes : tree.top().first;
}

template <class T, class I> class Replica : public solver::Record {
public:
    struct Share {
        Array<T> l_val, u_val;
        Array<I> piv, piv2;          // of all rows; 0 in those of other ranks
        solver::PivotCounts counts;  // of its own rows
    };

    // All ranks call these two, which may throw a Failure. `whole` is read on the root. The structure is sent only if
    // a rank lacks it.
    solver::Outcome factor(const Communicator& ranks, const WholeProblem<T, I>& whole, i64 number, bool prints);
    void solve(const Communicator& ranks, i64 number, const solver::Plan& plan, Vectors<T> x);

    Distribution distribution;
    Array<Level> levels;  // empty until there is a plan
    Array<Share> shares;  // by the slot of the factor

    Kind kind;
    Structure<I> structure;  // with this rank's lists
    ListLayout lists;
    const i64* whole_row_ptr = nullptr;
    solver::TreeTable<I> tree;

private:
    // One of the two entry maps.
    struct Map {
        solver::EntryPlaces<I> places;
        Packing packing;
        Array<I> start, source, row;
        Array<i64> position;
    };

    bool has_copy_of(const WholeProblem<T, I>& whole) const;
    void plan(const Communicator& ranks, const WholeProblem<T, I>& whole);
    void copy_tables(const Communicator& ranks, const WholeProblem<T, I>& whole);
    void copy_lists(const Communicator& ranks);
    i64 first_record(const Map& map, i64 s) const;
    template <class X>
    const X* portion_of(const Communicator& ranks, const Map& map, const X* roots, Array<X>& room) const;
    void copy_map(const Communicator& ranks, bool reuse, solver::EntryPlaces<I> roots, Map& map) const;
    PanelsInMemory<T, I> panels_of(const Communicator& ranks, Share& share) const;

    bool copied_ = false;
    solver::Links<I> links_;
    Map lower_, upper_;
    Array<I> sn_first_, rows_, link_source_, link_rows_, link_count_, tree_;
    Array<i64> whole_row_ptr_, row_ptr_, l_ptr_, u_ptr_, vb_row_, vb_val_, link_start_;
};

}  // namespace vok::cluster
