// Clean-up when the layer is unloaded. Loading it only has forks watched (runner.cpp): the rest is set up on first use.
// As a library of its own the layer is never unloaded (CMakeLists.txt); a plug-in that has it inside calls
// library_entry.
#pragma once

#include <vok/types.h>

namespace vok {

constexpr i32 most_exit_handlers = 8;

enum class Event : i32 { unloaded = 0, loaded = 1, thread_started = 2, thread_ended = 3 };

// Runs function(argument) when the layer is unloaded, the last registered first; not when the process
// ends. More than most_exit_handlers end the process with code 3.
i32 register_exit_handler(void (*function)(i64), i64 argument);

void run_exit_handlers();

// What to call when the layer is loaded or unloaded; always answers 1. The handlers run on Event::unloaded
// alone, and only if the process goes on.
i32 library_entry(Event event, bool process_ends);

}  // namespace vok
