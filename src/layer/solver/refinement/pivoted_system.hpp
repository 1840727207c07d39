// A system with another factor than its own, whose pivots are from anywhere.
#pragma once

#include "core/solver/factor/pivoting_factor.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/solver/refinement/measured_system.hpp"

namespace vok::solver {

// Lets refinement go on with a second factor: residuals still come from the wrapped system, and
// just the corrections are solved with the given factor. Both are held by reference and must
// outlive this object.
template <class T> class PivotedSystem final : public MeasuredSystem<T> {
public:
    PivotedSystem(MeasuredSystem<T>& system, const PivotingFactor<T>& factor, Operation operation)
        : MeasuredSystem<T>(system.n, system.units, system.weights, true, system.shares_columns),
          system_(system),
          factor_(factor),
          operation_(operation)
    {
    }

    void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes, bool exact_sums) override
    {
        system_.measure(columns, x, b, r, sizes, exact_sums);
    }
    i32 correct(i64 columns, const T* r, T* c) override
    {
        return status_of([&] {
            // Column k starts at k * n in both r and c, so the solves write to separate ranges and
            // can run side by side.
            run_parallel(columns, [&](i64 k) { factor_.solve(operation_, r + k * this->n, c + k * this->n); });
            return status::ok;
        });
    }
    void join(Parts& parts) override { system_.join(parts); }

private:
    MeasuredSystem<T>& system_;
    const PivotingFactor<T>& factor_;
    const Operation operation_;
};

}  // namespace vok::solver
