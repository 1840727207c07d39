// What a refinement is asked for, and what it reports.
#pragma once

#include <cstdio>

#include "core/solver/problem.hpp"
#include "layer/solver/refinement/residual.hpp"

namespace vok::solver {

struct RefinementRequest {
    i64 most_steps;
    bool extended;
    float tolerance;

    template <class I> static RefinementRequest of(const I* iparm)
    {
        const i64 steps = iparm[VOK_PDS_MOST_STEPS], digits = iparm[VOK_PDS_TOLERANCE];
        return {steps < 0 ? -std::max(steps, -INT64_MAX) : steps, steps < 0,
                digits ? std::pow(10.0f, -float(digits)) : 0.0f};
    }
};

struct Refined {
    i32 status = status::ok;  // of the correction that failed
    i64 steps = 0;            // the one that stopped counts, though it corrects nothing
    double error = 0;         // at the last step
    bool corrected_since = true;

    void print(const RefinementRequest& request) const
    {
        if (steps < 1) return;
        std::printf("Number of iterative refinement steps performed        %d\n", int(steps));
        std::printf("Tolerance level in the iterative refinement process   %e\n", double(request.tolerance));
        std::printf("Backward error after the iterative refinement process %e\n", double(float(error)));
    }
};

}  // namespace vok::solver
