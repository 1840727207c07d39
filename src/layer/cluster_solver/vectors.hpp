// Vectors on their way between the root, which has all rows, and the ranks that have some each. All ranks call these;
// they may throw a Failure. Rows are scalar rows; the columns of a rank's own rows follow each other without gaps.
#pragma once

#include "core/solver/tree_table.hpp"
#include "layer/cluster_solver/communicator.hpp"

namespace vok::cluster {

inline solver::Range scalar_rows(solver::Range rows, i64 block) { return {rows.first * block, rows.end * block}; }

// The root's `whole` becomes the sum of what the ranks have.
template <class T>
void assemble_vectors(const Communicator& ranks, i64 order, i64 columns, solver::Range rows, const T* own, T* whole)
{
    Array<T> padded;
    ranks.together([&] { padded.resize(ranks.is_root() ? 0 : order, T(0)); });
    for (i64 c = 0; c < columns; ++c) {
        T* const column = ranks.is_root() ? whole + c * order : padded.data();
        if (ranks.is_root()) std::fill_n(column, order, T(0));
        if (!rows.empty()) std::copy_n(own + c * rows.size(), rows.size(), column + rows.first);
        ranks.sum_at(0, column, order);
    }
}

// Each rank gets its rows of the root's `whole`.
template <class T>
void distribute_vectors(const Communicator& ranks, i64 order, i64 columns, solver::Range rows, const T* whole, T* own)
{
    Array<T> received;
    ranks.together([&] { received.resize(ranks.is_root() ? 0 : order); });
    for (i64 c = 0; c < columns; ++c) {
        T* const column = ranks.is_root() ? const_cast<T*>(whole) + c * order : received.data();
        ranks.broadcast(column, order);
        if (!rows.empty()) std::copy_n(column + rows.first, rows.size(), own + c * rows.size());
    }
}

}  // namespace vok::cluster
