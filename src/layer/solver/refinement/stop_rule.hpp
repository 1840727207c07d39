// What a refinement is asked for, when it has done enough, and what it reports.
#pragma once

#include <cstdio>

#include "core/solver/problem.hpp"
#include "layer/solver/refinement/residual.hpp"

namespace vok::solver {

struct StopRule {
    enum class Against { previous_step, first_step };

    i64 most_steps;
    bool extended;
    float tolerance;
    Against against;

    template <class I> static StopRule of(const I* iparm, Against against)
    {
        const i64 steps = iparm[VOK_PDS_MOST_STEPS], digits = iparm[VOK_PDS_TOLERANCE];
        return {steps < 0 ? -std::max(steps, -INT64_MAX) : steps, steps < 0,
                digits ? std::pow(10.0f, -float(digits)) : 0.0f, against};
    }

    // For exported refinements: a step has to gain a tenth on one of the two measures. The entries have their own rule.
    bool stops(i64 step, const Fit& now, const Fit& previous, const Fit& first) const
    {
        constexpr double gain = 0.9;
        if (std::isnan(now.error)) return true;
        if (against == Against::previous_step)
            return now.error <= tolerance ||
                   (step > 0 && now.error >= gain * previous.error && now.residual >= gain * previous.residual);
        return now.error < tolerance ||
               (step > 0 && now.error > gain * first.error && now.residual > gain * first.residual);
    }
};

struct Refined {
    i32 status = status::ok;  // of the correction that failed
    i64 steps = 0;            // the one that stopped counts, though it corrects nothing
    double error = 0;         // at the last step
    bool corrected_since = true;

    void print(const StopRule& rule) const
    {
        if (steps < 1) return;
        std::printf("Number of iterative refinement steps performed        %d\n", int(steps));
        std::printf("Tolerance level in the iterative refinement process   %e\n", double(rule.tolerance));
        std::printf("Backward error after the iterative refinement process %e\n", double(float(error)));
    }
};

}  // namespace vok::solver
