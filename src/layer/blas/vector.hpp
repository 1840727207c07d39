// Parts of vectors with any increment.
#pragma once

#include "common/split.hpp"

namespace vok::blas {

// The address to hand a kernel for a part of an n-element vector. With a negative increment the vector
// runs backwards from its end, so that its first elements lie last.
template <class T> T* part_of(T* x, i64 incx, i64 n, Slice part)
{
    return x + incx * (incx < 0 ? part.first + part.size - n : part.first);
}

}  // namespace vok::blas
