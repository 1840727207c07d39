// What the analysis delivers: the arrays behind the views of factor.hpp, whose conventions they follow.
#pragma once

#include "common/array.hpp"
#include "core/solver/factor.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

// Supernodes come behind their children: the leaves of the tree table from left to right, each nearly in postorder,
// then its inner nodes level by level. Marked rows come last of all and start a supernode.
template <class I> struct Symbolic {
    i64 nodes = 0;
    i64 supernodes = 0;
    i64 block = 1;
    i64 marked = 0;  // rows; each is a node

    // Scalar rows, from 0: column k of the factor is column perm[k] of A.
    Array<I> perm, iperm;

    Array<I> sn_first;
    Array<I> sn_of_col;  // nodes: the supernode of each
    Array<I> parent;     // supernodes: that of the first row below, 0 for a root; a subtree need not be a range
    Array<i64> row_ptr;
    Array<I> rows;
    Array<i64> l_ptr, u_ptr;    // u_ptr is empty without U
    Array<i64> vb_row, vb_val;  // empty but with variable blocks

    Array<i64> link_start;
    Array<I> link_source, link_rows;

    Array<I> schedule;             // the order of the queue; the supernodes of marked rows come last, ascending
    i64 most_threads = INT64_MAX;  // for a factorization: on a small one, more would only wait for each other

    i64 leaves = 1;
    Array<I> tree_table;

    // An entry is a single value, but with fixed blocks. `entry_source` counts the entries of Problem's own matrix.
    Array<I> l_entry_start, u_entry_start, entry_source;
    Array<i64> l_entry_pos, u_entry_pos;

    // In scalars.
    i64 widest = 0;
    i64 tallest = 0;
    i64 total_work = 0;     // the sum of width * height
    double operations = 0;  // multiplications and additions of one factorization

    i64 order() const { return i64(perm.size()); }
    i64 first_marked_supernode() const { return marked > 0 ? sn_of_col[nodes - marked] - 1 : supernodes; }

    Structure<I> structure() const
    {
        return {nodes,        supernodes,     sn_first.data(), row_ptr.data(),  rows.data(),
                l_ptr.data(), or_null(u_ptr), block,           or_null(vb_row), or_null(vb_val)};
    }
    Links<I> links() const { return {link_start.data(), link_source.data(), link_rows.data()}; }
    TreeTable<I> tree() const { return {tree_table.data(), leaves}; }
    EntryMaps<I> entry_maps() const
    {
        return {l_entry_start.data(), l_entry_pos.data(), or_null(u_entry_start), u_entry_pos.data(),
                entry_source.data()};
    }

private:
    template <class X> static const X* or_null(const Array<X>& array) { return array.empty() ? nullptr : array.data(); }
};

}  // namespace vok::solver
