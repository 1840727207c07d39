#pragma once

#include <vok/types.h>

namespace vok::sparse {

// The sum of conj(x[i]) y[i], with the same bits on every machine.
template <class T> T dot_product(i64 n, const T* x, const T* y);

}  // namespace vok::sparse
