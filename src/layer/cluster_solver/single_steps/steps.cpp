// The exported steps of <vok/cluster_steps.h>, on the record of the path that is spread over the ranks.
#include <vok/cluster_steps.h>

#include "layer/cluster_solver/spread/spread_path.hpp"
#include "layer/solver/single_steps/on_handle.hpp"

namespace vok::cluster {
namespace {

// Turns each routine of the step interface into one call on the record behind a handle, and its
// failures into the returned status. run_on gets the record through on_handle and runs the work
// within status_of_failures. Analysis steps go through take_step and need only the index type;
// steps on values call a member of SpreadPath and need the value type too. The macros define the
// routines for the names and types of the included rows.
template <class Kind, class Run> i32 run_on(void* handle, const Run& run)
{
    return solver::on_handle<Kind>(handle, [&](Kind& record) { return status_of_failures([&] { run(record); }); });
}

template <class I> i32 take_step(void* handle, Step step, I* tree_sizes = nullptr)
{
    return run_on<SpreadHandle<I>>(handle, [&](SpreadHandle<I>& record) {
        record.take(step);
        // Reached only if the step succeeded, since a failure throws past it. The caller's array
        // needs room for twice the number of leaves: 3 ranks make 4 leaves and so 8 sizes.
        if (tree_sizes) std::ranges::copy(record.dissection.tree_sizes, tree_sizes);
    });
}

}  // namespace
}  // namespace vok::cluster

using namespace vok::cluster;

#define ROUTINE(name, step)                                                                   \
    int32_t VOK_INDEXED_CPDS(name)(void* handle) { return take_step<I>(handle, Step::step); } \
    int32_t VOK_INDEXED_CPDS(sp_##name)(void* handle) { return take_step<I>(handle, Step::step); }
#define ORDERING(name)                                                                                                 \
    int32_t VOK_INDEXED_CPDS(name)(void* handle, I* tree_sizes) { return take_step(handle, Step::order, tree_sizes); } \
    int32_t VOK_INDEXED_CPDS(sp_##name)(void* handle, I* tree_sizes)                                                   \
    {                                                                                                                  \
        return take_step(handle, Step::order, tree_sizes);                                                             \
    }
#define VOK_INDEX_FILE <vok/rows/cluster_analysis_steps.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#define ROUTINE(name, step)                                                       \
    int32_t VOK_CPDS_FIELD(name)(void* handle)                                    \
    {                                                                             \
        return run_on<SpreadPath<T, I>>(handle, [](auto& path) { path.step(); }); \
    }
#define VOK_FILE <vok/rows/cluster_phase_steps.inc>
#include <vok/rows/each_solver_type.h>
