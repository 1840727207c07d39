// Parts of vectors with any increment.
#pragma once

#include <vok/core_blas.h>

#include "common/buffer.hpp"
#include "common/split.hpp"
#include "core/lapack/eigen_vectors.hpp"

namespace vok::blas {

// The address to hand a kernel for a part of an n-element vector. With a negative increment the vector
// runs backwards from its end, so that its first elements lie last.
template <class T> T* part_of(T* x, i64 incx, i64 n, Slice part)
{
    return x + incx * (incx < 0 ? part.first + part.size - n : part.first);
}

// A copy without gaps, and with i x beside a complex x, as the core's own loops take it. It tests as false when there
// is no memory.
template <class T> class PlainVector {
public:
    PlainVector(i64 n, const T* x, i64 incx) : memory_(is_complex<T> ? 2 * n : n)
    {
        if (!memory_) return;
        core::copy(n, x, incx, memory_.data(), 1);
        turned_ = core::turn(n, memory_.data(), is_complex<T> ? memory_.data() + n : nullptr);
    }
    explicit operator bool() const { return bool(memory_); }
    core::Turned<T> turned() const { return turned_; }

private:
    Buffer<T> memory_;
    core::Turned<T> turned_{};
};

}  // namespace vok::blas
