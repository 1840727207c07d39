// Switches that let a test put the core into a state it can't reach by itself. Only tests use them.
#pragma once

#include <vok/types.h>

extern "C" {

// The next `count` allocations succeed, all later ones fail; a negative count ends the failures.
void vok_core_test_fail_allocations_after(int64_t count);

// The code branch that vok_serv_cbwr_get answers, and what vok_serv_cpu_detect does.
void vok_core_test_set_cbwr_branch(int32_t branch);
void vok_core_test_set_cpu(int32_t code);

// The version that the core states for its interfaces to packed products (core_packed.h); a negative one ends that.
void vok_core_test_set_packed_version(int32_t version);

// 1: the core's own products do without the widest vectors that the processor has.
void vok_core_test_use_narrow_vectors(int32_t on);

// 1: large LU factorizations pack their multipliers even where that doesn't pay; 0: they never do; -1: where it pays.
// Returns how many panels have been packed since it was last called.
int64_t vok_core_test_pack_multipliers(int32_t choice);

// What the verbose lines tell of the memory manager.
void vok_core_test_set_fast_mm_status(int32_t status);

}
