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

// The caller's workspace if it is long enough, or else one of our own.
template <class T> class Workspace {
public:
    Workspace(T* given, i64 given_length, i64 length)
        : own_(given_length >= length ? 0 : length), data_(given_length >= length ? given : own_.data())
    {
    }
    explicit operator bool() const { return data_; }
    T* data() const { return data_; }

private:
    Buffer<T> own_;
    T* data_;
};

// Calls routine(work, lwork), one of the core's, which sets info and refuses a workspace shorter than `least`. It gets
// one of our own then, as the drivers on several threads do: so the number of threads doesn't decide about a refusal.
template <class T, class Routine>
void with_enough_workspace(T* work, i64 lwork, i64 least, const i64* info, const Routine& routine)
{
    if (lwork == -1 || lwork >= std::max<i64>(least, 1)) return routine(work, lwork);
    T wanted = 0;
    routine(&wanted, i64(-1));
    if (*info != 0) return;
    const i64 length = i64(std::real(wanted));
    const Buffer<T> own(length);
    if (!own) return routine(work, lwork);
    routine(own.data(), length);
    *work = wanted;
}

}  // namespace vok::lapack
