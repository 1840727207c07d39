// The solve with a factor on disk. The sweeps are those of a factor in memory; the panels come in windows, which are
// read ahead while earlier ones are at work.
#pragma once

#include "core/solver/disk/stored_factor.hpp"
#include "layer/solver/solve/sweeps.hpp"

namespace vok::solver {

// Carries out a plan in place. Throws StoreError or std::bad_alloc; x is then of no use.
template <class T, class I> void solve_from_disk(const StoredFactor<T, I>& stored, const Plan& plan, Vectors<T> x);

// The buffers that let all threads of a solve read at once.
template <class T, class I> Room room_for_solves(const StoredFactor<T, I>& stored);

// The forward step for one right-hand side, done by the factorization while it has each panel at hand. A solve whose
// plan has no forward range goes on from there.
template <class T, class I> class FusedForward {
public:
    FusedForward(const StoredFactor<T, I>& stored, Operation operation, T* x)
        : plan_(Plan::whole(stored.factor.kind, operation, step::all, 0)),
          x_(x, stored.factor.structure.order()),
          work_(stored.most_below())
    {
        conjugate_x();
    }

    // For each supernode, after its sources.
    void step(const PanelBuffers<T, I>& buffers, i64 s)
    {
        Sweep<T, I>{buffers.view(), plan_.transposed, {x_.data()}, work_.data()}.forward_step(s, buffers.panel(s));
    }
    void end() { conjugate_x(); }

private:
    void conjugate_x() { plan_.conjugate_if_needed(Vectors<T>{x_.data()}, std::ssize(x_)); }

    Plan plan_;
    std::span<T> x_;
    Array<T> work_;
};

}  // namespace vok::solver
