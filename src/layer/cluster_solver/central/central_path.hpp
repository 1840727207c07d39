// The path through the phases on which the root has the whole matrix and analyses it.
#pragma once

#include <optional>

#include "layer/cluster_solver/assembly.hpp"
#include "layer/cluster_solver/central/replica.hpp"
#include "layer/cluster_solver/path.hpp"

namespace vok::cluster {

template <class T, class I> class CentralPath final : public Path<I>, solver::Partners<T, I> {
public:
    ~CentralPath() override { solver::release(pt_); }

    void analyse(const Request<I>& request) override;
    void factor(const Request<I>& request) override;
    void drop_factor(i64 number) override;
    void solve(const Request<I>& request) override;

    Replica<T, I> replica;

private:
    enum class Task { end, count, factor, solve };
    struct Command {
        Task task = Task::end;
        i32 status = 0;  // of the phase that ends
        i64 slot = 0, columns = 0;
        std::optional<solver::Plan> plan = {};
    };

    void run_with_matrix(const Request<I>& request, I phase);
    void run(const Request<I>& request, solver::Call<I> call, I phase);
    void follow(const Command& command);

    i64 rank_count() const override { return this->ranks.size(); }
    Array<I> column_counts(const solver::OrderedGraph<I>& graph, const Array<I>& parent) override;
    i32 factor(solver::Problem<T, I>& problem) override;
    i32 solve(const solver::Problem<T, I>& problem, const solver::Plan& plan, const solver::RowMaps<T, I>& maps,
              Vectors<const T> b, Vectors<T> x) override;

    void* pt_[solver::words_of_pt] = {};           // the root's shared-memory solver
    std::optional<AssembledMatrix<T, I>> matrix_;  // between the phases of one call
};

}  // namespace vok::cluster
