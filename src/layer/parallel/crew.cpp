/*
 * Gives C callers a switch for the threshold that keeps short calls single-threaded.
 */
#include "layer/parallel/crew.hpp"

#include "layer/service/testing.h"

// Not atomic, so set it while no other thread starts a call.
extern "C" void vok_thread_test_always_wake_workers(int32_t on) { vok::Crew::always_wake = on; }
