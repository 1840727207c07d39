// Workspace sizes as LAPACK hands them out: as a value in the workspace's first entry.
#pragma once

#include <limits>

#include "common/buffer.hpp"
#include "common/scalar.hpp"

namespace vok::lapack {

// The nearest value that isn't below the size; rounding down would make the caller's array too short.
template <class T> T work_size(i64 size)
{
    const Real<T> nearest = Real<T>(size);
    return i64(nearest) < size ? std::nextafter(nearest, std::numeric_limits<Real<T>>::infinity()) : nearest;
}

// There is nowhere to put a length then. LAPACK refuses it, but some of its routines write the length first.
constexpr bool has_no_entry(i64 lwork) { return lwork < 1 && lwork != -1; }

// The caller's workspace if it is long enough, or else one of our own.
template <class T> class LapackWork {
public:
    LapackWork(T* given, i64 given_length, i64 length)
        : own_(given_length >= length ? 0 : length), data_(given_length >= length ? given : own_.data())
    {
    }
    explicit operator bool() const { return data_; }
    T* data() const { return data_; }

private:
    Buffer<T> own_;
    T* data_;
};

}  // namespace vok::lapack
