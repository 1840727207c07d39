// The path with the analysis spread over the ranks. Its record is the handle of the exported steps. Each rank has a
// block of the matrix's rows and of the graph's; the order and the structure of the factor are known to all.
//
// All ranks call each of the steps, which throw a Failure and nothing else.
#pragma once

#include "core/solver/factor/supernode_step.hpp"
#include "core/solver/solve/plan.hpp"
#include "layer/cluster_solver/local_factor.hpp"
#include "layer/cluster_solver/path.hpp"
#include "layer/cluster_solver/spread/dissection.hpp"
#include "layer/solver/phases/phase_timer.hpp"

namespace vok::cluster {

namespace status = solver::status;

// The steps of the analysis, in their order. Each needs those before it, and voids those behind it.
enum class Step { rows, graph, blocks, order, tree, column_counts, structure, update_counts, links, held_rows, maps };

template <class I> class SpreadHandle : public Path<I> {
public:
    solver::Analysis<I> whole;  // the parameters of the last call, the memory account, the graph and the structure

    // The matrix as it is dealt out. Rows and entries are single values, or fixed blocks.
    Shares shares;
    Rows<I> rows;
    Tracked<char> marks;

    SpreadGraph<I> row_graph, block_graph;
    Runs<I> blocks;  // empty but with variable blocks
    Dissection<I> dissection;
    std::array<Range, 2> tree_ranges;  // the columns for which the elimination tree is grown
    Tracked<I> update_counts;

    Distribution distribution;
    Array<Level> levels;

    // The rows of nodes that this rank may need for its supernodes: those that it factors alone, and all of the shared
    // ones. They have both triangles; numbers are those of A. With variable blocks, each entry is a dense block.
    static constexpr i32 all_ranks = -1;
    Tracked<i32> rank_of_node;
    Rows<I> held;
    Tracked<i64> block_values_start;

    // The entry maps of all supernodes, into `held`. Entries of rows that this rank doesn't hold have the source 0; its
    // own supernodes have none of those.
    Tracked<I> l_entry_start, u_entry_start, entry_source;
    Tracked<i64> l_entry_pos, u_entry_pos;

    void analyse(const Request<I>& request) override;
    // Fails with status::bad_argument if an earlier step is missing. All factors are dropped.
    void take(Step step);
    bool has(Step step) const { return done_ >= step; }

    RankTeam team() { return {this->ranks, whole.memory, whole.message_level != 0}; }
    bool variable() const { return !blocks.start.empty(); }
    i64 block() const { return std::max<i64>(whole.iparm[VOK_PDS_BLOCKS], 1); }
    i64 node_of(i64 row) const { return variable() ? blocks.of_vertex[row] : row; }
    solver::EntryMaps<I> entry_maps() const
    {
        return {l_entry_start.data(), l_entry_pos.data(), u_entry_start.data(), u_entry_pos.data(),
                entry_source.data()};
    }

protected:
    // Takes over the parameters of a call, and the root's message level.
    [[nodiscard]] solver::PhaseTimer begin_phase(const char* name, const Request<I>& request);
    virtual void drop_factors() = 0;

    // Calls visit(rank) for those that hold a node's row.
    template <class Visit> void for_holders(i64 node, const Visit& visit) const
    {
        if (rank_of_node[node] != all_ranks) return visit(rank_of_node[node]);
        for (i32 rank = 0; rank < this->ranks.size(); ++rank) visit(rank);
    }
    // The same as for_entries, for what the caller passes on this rank.
    template <class Visit> static void for_callers_entries(const Request<I>& request, const Visit& visit)
    {
        const solver::Pattern<I> own{request.rows.size(), request.call.ia, request.call.ja, request.base()};
        for_entries(own, {0, own.n}, [&](I i, I j, i64 p) { visit(I(request.rows.first + i), j, p); });
    }

private:
    void deal_rows(const Request<I>& request);
    void make_graph();
    void group_rows();
    void order_graph();
    void grow_tree();
    void count_columns();
    void build_structure();
    void count_updates();
    void link();
    void hold_rows();
    void map_entries();

    const SpreadGraph<I>& graph() const { return variable() ? block_graph : row_graph; }
    solver::Order<I> order() const { return {dissection.order.data(), dissection.position.data()}; }

    Step done_ = Step::rows;
    Claim graph_claim_, structure_claim_, links_claim_;  // for the arrays of `whole`
};

template <class T, class I> class SpreadPath final : public SpreadHandle<I> {
public:
    struct Slot {
        Tracked<T> values;   // in the places of `rows`
        Tracked<T> entries;  // in those of `held`, on their way into the factor
        Tracked<T> l_val, u_val;
        solver::Store store;
        Tracked<I> piv, piv2;
        solver::PivotCounts counts;
        solver::KeptPivotingFactor<T> pivoting;  // the root's

        // How far the values have come: into `values`, into `entries`, into the panels, and through a factorization.
        bool has_values = false, staged = false, holds_matrix = false, valid = false;
        bool sized = false;
    };
    Array<Slot> slots;  // one for each mnum
    i64 slot_in_use = 0;

    // For the steps: the root's Schur complement, right-hand sides and solutions, and all ranks' vectors in the
    // factor's order. `solve_step` counts as solver::step does.
    T *schur = nullptr, *b = nullptr, *x = nullptr;
    i64 nrhs = 0, phase = 33, solve_step = 0;
    Tracked<T> work;

    void factor(const Request<I>& request) override;
    void drop_factor(i64 number) override;
    void solve(const Request<I>& request) override;

    // The steps of the later phases, with the slot in use. The factorization copies the values if that hasn't been
    // done.
    void copy_values();
    void factor_slot();
    void permute_right_sides();
    void sweep_one() { sweep(std::min<i64>(nrhs, 1)); }
    void sweep_all() { sweep(nrhs); }
    void permute_solutions();
    void refine();

    // op(A) x = b for so many of the root's vectors, which on the other ranks are null.
    void solve_unrefined(i64 columns, const T* roots_b, T* roots_x);

private:
    void drop_factors() override { slots.clear(); }
    Slot& slot();  // fails if there is none

    // factor.cpp
    Tracked<T> dealt_values(const Request<I>& request);
    void stage_values();
    void load(const solver::SupernodeStep<T, I>& step);
    void make_room(const PanelsInMemory<T, I>& panels);
    // Hands over this rank's share of the factor, wherever it lies; a fresh one is yet to be computed.
    void with_factor(bool fresh, FunctionRef<void(const LocalFactor<T, I>&, i64 batch_values)> work);
    bool gather_schur(const LocalFactor<T, I>& factor);

    // solve.cpp
    void solve_whole_vectors();
    void require_vectors(bool in_work);
    void sweep(i64 columns);
    void sweep(const solver::Plan& plan, T* vectors, i64 columns);
};

}  // namespace vok::cluster
