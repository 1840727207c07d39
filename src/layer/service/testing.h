// Switches that let a test put the layer into a state it can't reach by itself. Only tests use them.
#pragma once

#include <vok/types.h>

// As if the machine had these NUMA nodes, physical cores and logical processors.
extern "C" void vok_thread_test_set_topology(int32_t nodes, int32_t cores, int32_t logical);

// 1: short calls are shared as if they stood in a row of others.
extern "C" void vok_thread_test_always_wake_workers(int32_t on);
