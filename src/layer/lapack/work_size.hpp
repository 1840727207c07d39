// Workspace sizes as LAPACK hands them out: as a value in the workspace's first entry.
#pragma once

#include <limits>

#include "common/scalar.hpp"

namespace vok::lapack {

// The nearest value that isn't below the size; rounding down would make the caller's array too short.
template <class T> T work_size(i64 size)
{
    const Real<T> nearest = Real<T>(size);
    return i64(nearest) < size ? std::nextafter(nearest, std::numeric_limits<Real<T>>::infinity()) : nearest;
}

}  // namespace vok::lapack
