/*
 * A fixed array serves as a stack of clean-up calls: registration pushes, and an unload while the
 * process goes on pops until none is left. Registering and running each have a lock of their own.
 */
#include "layer/service/lifetime.hpp"

#include <vok/core_service.h>

#include <mutex>

namespace vok {

namespace {

struct Handler {
    void (*function)(i64);
    i64 argument;
};

// All constant at load, so that no code runs then.
Handler handlers[most_exit_handlers];
i32 handler_count = 0;
constinit std::mutex registration;
constinit std::mutex running;

}  // namespace

i32 register_exit_handler(void (*function)(i64), i64 argument)
{
    std::unique_lock lock(registration);
    if (handler_count >= most_exit_handlers) {
        lock.unlock();
        vok_serv_exit(3);
    }
    handlers[handler_count++] = {function, argument};
    return 0;
}

void run_exit_handlers()
{
    const std::scoped_lock lock(running);
    while (handler_count > 0) {
        // The count drops before the call, so a handler that has run isn't found again by a later
        // run.
        const Handler handler = handlers[--handler_count];
        handler.function(handler.argument);
    }
}

i32 library_entry(Event event, bool process_ends)
{
    if (event == Event::unloaded && !process_ends) run_exit_handlers();
    return 1;
}

}  // namespace vok
