// Waiting for work that a running thread has already taken.
#pragma once

#include <vok/core_service.h>

namespace vok {

// A short spin; then others may need the processor, the awaited thread among them.
template <class Condition> void wait_until(const Condition& done)
{
    constexpr int spins = 1000;
    for (int i = 0; i < spins; ++i) {
        if (done()) return;
        __builtin_ia32_pause();
    }
    while (!done()) vok_serv_thread_yield();
}

}  // namespace vok
