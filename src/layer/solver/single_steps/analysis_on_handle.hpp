// How the exported steps of the analysis find out whether a caller's handle has what they need.
#pragma once

#include "core/solver/handle.hpp"

namespace vok::solver {

// The exported step that makes a graph makes full_ptr last of all; the entry leaves no graph behind `pt`.
template <class I> bool has_graph(const Handle<I>& handle) { return !handle.full_ptr.empty(); }

// Runs a step on the handle of an exported call, if that has what the step needs.
template <class I, class HasInput, class Step>
i32 status_of_step(void* handle, const HasInput& has_input, const Step& step)
{
    return on_handle<Handle<I>>(handle, [&](Handle<I>& h) {
        if (!has_input(h)) return status::bad_argument;
        return status_of([&] {
            step(h);
            return status::ok;
        });
    });
}

}  // namespace vok::solver
