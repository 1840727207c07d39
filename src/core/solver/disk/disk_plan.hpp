// How much of a factor on disk is in memory at a time, and in which order it is made.
#pragma once

#include "core/solver/disk/branch_schedule.hpp"
#include "core/solver/symbolic.hpp"

namespace vok::solver {

// The sizes count values of L; U has as much room again.
template <class I> struct DiskPlan {
    i64 resident = 0;  // for the supernodes that are being made
    i64 window = 0;    // for their sources, at the least

    // Without one, the factor is made in runs of supernodes, each of which reads all that reaches it.
    std::optional<BranchSchedule<I>> branches;
};

// The parts of the factor that the two buffers hold, and the most values for the first: it needs no more to keep
// the processors busy.
constexpr i64 resident_part = 16, window_part = 32, most_resident = i64(1) << 26;

// Without marked rows, the supernodes should have been in postorder before they were cut into panels.
template <class I> DiskPlan<I> plan_for_disk(const Symbolic<I>& symbolic)
{
    const Structure<I> structure = symbolic.structure();
    const i64 count = symbolic.supernodes;
    Array<i64> start(count + 1), parent(count);
    i64 largest = 0;
    for (i64 s = 0; s < count; ++s) {
        const Shape shape = structure.shape(s);
        start[s] = shape.l_start;
        parent[s] = symbolic.parent[s] > 0 ? symbolic.parent[s] - 1 : count;
        largest = std::max(largest, shape.width * shape.height);
    }
    start[count] = structure.l_size();

    const i64 resident = std::clamp(start[count] / resident_part, largest, std::max(largest, most_resident));
    DiskPlan<I> plan{resident, std::max(resident * resident_part / window_part, largest), std::nullopt};
    if (symbolic.marked == 0) plan.branches = BranchSchedule<I>::fitting(start, parent, resident);
    return plan;
}

}  // namespace vok::solver
