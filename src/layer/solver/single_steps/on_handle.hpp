// Exported steps that get a handle may get any, so they look first whether it has what they need.
#pragma once

#include "core/solver/problem.hpp"

namespace vok::solver {

// Runs an exported step on its caller's handle, if that is a record of the step's kind.
template <class Kind, class Step> i32 on_handle(void* handle, const Step& step)
{
    Kind* const record = dynamic_cast<Kind*>(static_cast<Record*>(handle));
    return record ? step(*record) : status::bad_argument;
}

// The same for a step of the analysis, if the handle has what the step needs.
template <class I, class HasInput, class Step>
i32 status_of_step(void* handle, const HasInput& has_input, const Step& step)
{
    return on_handle<Analysis<I>>(handle, [&](Analysis<I>& h) {
        if (!has_input(h)) return status::bad_argument;
        return status_of([&] {
            step(h);
            return status::ok;
        });
    });
}

// The exported step that makes a graph makes full_ptr last of all; the entry leaves no graph behind `pt`.
template <class I> bool has_graph(const Analysis<I>& handle) { return !handle.full_ptr.empty(); }

}  // namespace vok::solver
