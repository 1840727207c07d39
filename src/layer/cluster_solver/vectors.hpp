// Vectors on their way between the root, which has all rows, and the ranks that have some each. All ranks call these;
// they may throw a Failure. Rows are scalar rows; the columns of a rank's own rows follow each other without gaps.
#pragma once

#include "core/solver/tree_table.hpp"
#include "layer/cluster_solver/path.hpp"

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

// Calls solve(b, x) on all ranks with vectors that are whole on the root, and hands the solution out as the layout
// asks. Unless that is layout::on_root, it is expected in x, whatever the parameters say. Returns the status of solve,
// which is the same on all ranks; a solution that was judged bad is handed out too.
template <class T, class I>
[[nodiscard]] i32 with_whole_vectors(const Communicator& ranks, const Request<I>& request,
                                     FunctionRef<i32(T* b, T* x)> solve)
{
    T *const own_b = static_cast<T*>(request.call.b), *const given_x = static_cast<T*>(request.call.x);
    if (request.layout() == layout::on_root) return solve(own_b, given_x);

    const i64 order = *request.call.n * request.block(), columns = *request.call.nrhs;
    const solver::Range rows = scalar_rows(request.rows, request.block());
    const bool hands_out = request.layout() == layout::own_rows;
    T* const own_x = request.iparm[VOK_PDS_SOLUTION_OVER_B] != 0 ? own_b : given_x;
    Array<T> b, x;
    ranks.together([&] {
        b.resize(ranks.is_root() ? order * columns : 0);
        x.resize(hands_out ? b.size() : 0);
    });
    assemble_vectors(ranks, order, columns, rows, own_b, b.data());
    const i32 status = solve(b.data(), hands_out ? x.data() : given_x);
    if (!solver::has_solution(status)) return status;
    if (hands_out) distribute_vectors(ranks, order, columns, rows, x.data(), own_x);
    if (request.layout() == layout::solution_everywhere) ranks.broadcast(own_x, order * columns);
    return status;
}

}  // namespace vok::cluster
