// The kernels of processors without the widest vectors, on any processor.
#pragma once

#include "core/testing.h"

namespace vok::test {

// Has the kernels do without the widest vectors for as long as it lives.
struct NarrowVectors {
    explicit NarrowVectors(bool on) { vok_core_test_use_narrow_vectors(on); }
    ~NarrowVectors() { vok_core_test_use_narrow_vectors(0); }
};

}  // namespace vok::test
