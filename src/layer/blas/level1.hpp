// Vector routines: long vectors are cut into slices, and the core's kernel runs on each.
#pragma once

#include <vok/core_blas.h>
#include <vok/service.h>

#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/blas/vector.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

// A slice holds this much of one vector; less is through before another thread has woken up.
constexpr i64 slice_bytes = 512 << 10;
constexpr i64 most_slices = 512;
constexpr double nanoseconds_per_entry = 0.2;

// How a vector is cut depends on its length and the thread count alone, so that sums don't change with
// what else the machine is doing. Two slices for each thread let fast cores take more.
template <class T> i64 slices_of(i64 n)
{
    const i64 worth = n * i64(sizeof(T)) / slice_bytes;
    if (worth < 2) return 1;
    const i64 threads = vok_serv_get_max_threads();
    return threads < 2 ? 1 : std::min({worth, 2 * threads, most_slices});
}

// Calls kernel(slice) for all slices; on the calling thread alone when the others are busy.
template <class Kernel> void run_slices(i64 n, i64 slices, const Kernel& kernel)
{
    if (slices == 1) return kernel(Slice{0, n}, 0);
    const auto run = [&](i64 i) { kernel(slice_even(n, slices, i), i); };
    const Crew crew(std::min(slices, i64(vok_serv_get_max_threads())), double(n) * nanoseconds_per_entry);
    if (crew.threads() > 1) return run_parallel(slices, run);
    for (i64 i = 0; i < slices; ++i) run(i);
}

// Slices are apart only where the vectors that are written have a step.
template <class T, class Kernel> void update(i64 n, bool apart, const Kernel& kernel)
{
    if (n >= 1) run_slices(n, apart ? slices_of<T>(n) : 1, [&](Slice s, i64) { kernel(s); });
}

template <class T> void axpy(i64 n, T alpha, const T* x, i64 incx, T* y, i64 incy)
{
    if (alpha == T(0)) return;
    update<T>(n, incx * incy != 0,
              [=](Slice s) { core::axpy(s.size, alpha, part_of(x, incx, n, s), incx, part_of(y, incy, n, s), incy); });
}

template <class T> void axpby(i64 n, T alpha, const T* x, i64 incx, T beta, T* y, i64 incy)
{
    if (alpha == T(0) && beta == T(1)) return;
    update<T>(n, incx * incy != 0, [=](Slice s) {
        core::axpby(s.size, alpha, part_of(x, incx, n, s), incx, beta, part_of(y, incy, n, s), incy);
    });
}

template <class T> void copy(i64 n, const T* x, i64 incx, T* y, i64 incy)
{
    update<T>(n, incy != 0,
              [=](Slice s) { core::copy(s.size, part_of(x, incx, n, s), incx, part_of(y, incy, n, s), incy); });
}

template <class T> void swap(i64 n, T* x, i64 incx, T* y, i64 incy)
{
    update<T>(n, incx * incy != 0,
              [=](Slice s) { core::swap(s.size, part_of(x, incx, n, s), incx, part_of(y, incy, n, s), incy); });
}

template <class Scalar, class T> void scal(i64 n, Scalar alpha, T* x, i64 incx)
{
    update<T>(n, incx != 0, [=](Slice s) { core::scal(s.size, alpha, part_of(x, incx, n, s), incx); });
}

template <class T, class Scalar> void rot(i64 n, T* x, i64 incx, T* y, i64 incy, Real<T> c, Scalar s)
{
    update<T>(n, incx * incy != 0, [=](Slice part) {
        core::rot(part.size, part_of(x, incx, n, part), incx, part_of(y, incy, n, part), incy, c, s);
    });
}

template <class T> void rotm(i64 n, T* x, i64 incx, T* y, i64 incy, const T* param)
{
    if (param[0] == T(-2)) return;
    update<T>(n, incx * incy != 0,
              [=](Slice s) { core::rotm(s.size, part_of(x, incx, n, s), incx, part_of(y, incy, n, s), incy, param); });
}

// The sum of kernel(slice) over all slices, added in their order.
template <class Sum, class T, class Kernel> Sum total(i64 n, bool apart, const Kernel& kernel)
{
    if (n < 1) return Sum(0);
    const i64 slices = apart ? slices_of<T>(n) : 1;
    if (slices == 1) return kernel(Slice{0, n});
    Sum partial[most_slices];
    run_slices(n, slices, [&](Slice s, i64 i) { partial[i] = kernel(s); });
    Sum sum = partial[0];
    for (i64 i = 1; i < slices; ++i) sum += partial[i];
    return sum;
}

#define DOT(name, Sum, T)                                                                          \
    inline Sum name(i64 n, const T* x, i64 incx, const T* y, i64 incy)                             \
    {                                                                                              \
        return total<Sum, T>(n, incx * incy != 0, [=](Slice s) {                                   \
            return core::name(s.size, part_of(x, incx, n, s), incx, part_of(y, incy, n, s), incy); \
        });                                                                                        \
    }
DOT(dot, float, float)
DOT(dot, double, double)
DOT(dsdot, double, float)
DOT(dotc, vok_complex8, vok_complex8)
DOT(dotc, vok_complex16, vok_complex16)
DOT(dotu, vok_complex8, vok_complex8)
DOT(dotu, vok_complex16, vok_complex16)
#undef DOT

inline float sdsdot(i64 n, float sb, const float* x, i64 incx, const float* y, i64 incy)
{
    return float(sb + dsdot(n, x, incx, y, incy));
}

template <class T> Real<T> asum(i64 n, const T* x, i64 incx)
{
    return total<Real<T>, T>(n, incx != 0, [=](Slice s) { return core::asum(s.size, part_of(x, incx, n, s), incx); });
}

// The norm of the slices' norms, which overflows no earlier than the norm itself.
template <class T> Real<T> nrm2(i64 n, const T* x, i64 incx)
{
    if (n < 1) return 0;
    Real<T> partial[most_slices];
    const i64 slices = incx != 0 ? slices_of<T>(n) : 1;
    run_slices(n, slices, [&](Slice s, i64 i) { partial[i] = core::nrm2(s.size, part_of(x, incx, n, s), incx); });
    return slices == 1 ? partial[0] : core::nrm2(slices, partial, 1);
}

}  // namespace vok::blas
