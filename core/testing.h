// Switches that let a test put the core into a state it can't reach by itself. Only tests include this.
#pragma once

#include <vok/types.h>

extern "C" {

// The next `count` allocations succeed, all later ones fail; a negative count ends the failures.
void vok_core_test_fail_allocations_after(int64_t count);

// What vok_serv_cbwr_get answers, and vok_serv_cpu_detect.
void vok_core_test_set_cbwr(int32_t mode, int32_t branch);
void vok_core_test_set_cpu(int32_t code);

// The version that the core states for its interfaces to packed products (core_packed.h).
void vok_core_test_set_packed_version(int32_t version);

// 1: the core's own products do without the widest vectors that the processor has.
void vok_core_test_use_narrow_vectors(int32_t on);

// What the verbose lines tell: the memory manager's status and the file they go to.
void vok_core_test_set_verbose(int32_t fast_mm_status, const char* file);

// The function that hears of the progress of long runs; null for none.
void vok_core_test_set_progress(int32_t (*hear)(int32_t thread, int32_t percent, const char* text));

}
