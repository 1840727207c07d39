// Some complex kernels of the BLAS behind the core fetch the element after a vector's last one, which may lie on
// a page that isn't there. The linker leads all calls of them here, those from inside that BLAS and its LAPACK
// too; here they get the last element apart from the others.
#include <vok/types.h>

#include <complex>

#include "common/scalar.hpp"

namespace vok::core {
namespace {

// The kernels take the first element's address, whichever sign its increment has.
template <class R> using Dot = std::complex<R>(i64 n, const R* x, i64 incx, const R* y, i64 incy);
template <class R>
using Gemv = int(i64 m, i64 n, i64, R alpha_real, R alpha_imag, const R* a, i64 lda, const R* x, i64 incx, R* y,
                 i64 incy, R* buffer);

// Only the loop for increments other than 1 looks ahead.
template <class R> std::complex<R> dot(Dot<R>* kernel, i64 n, const R* x, i64 incx, const R* y, i64 incy)
{
    if (n < 1 || (incx == 1 && incy == 1)) return kernel(n, x, incx, y, incy);
    const i64 last = n - 1;
    return kernel(last, x, incx, y, incy) + kernel(1, x + 2 * last * incx, 1, y + 2 * last * incy, 1);
}

// Only the loops for the rows after the last group of four look ahead.
template <class R>
int gemv(Gemv<R>* kernel, i64 m, i64 n, R real, R imag, const R* a, i64 lda, const R* x, i64 incx, R* y, i64 incy,
         R* buffer)
{
    const i64 rest = m % 4, grouped = m - rest, last = n - 1;
    if (grouped > 0) kernel(grouped, n, 0, real, imag, a, lda, x, incx, y, incy, buffer);
    if (rest < 1 || n < 1) return 0;
    a += 2 * grouped;
    y += 2 * grouped * incy;
    const R padded[4] = {x[2 * last * incx], x[2 * last * incx + 1]};
    kernel(rest, last, 0, real, imag, a, lda, x, incx, y, incy, buffer);
    return kernel(rest, 1, 0, real, imag, a + 2 * last * lda, lda, padded, 1, y, incy, buffer);
}

using Hemv = int(i64 n, i64 columns, double alpha_real, double alpha_imag, const vok_complex16* a, i64 lda,
                 const vok_complex16* x, i64 incx, vok_complex16* y, i64 incy, double* buffer);

// The product with an upper triangle in double precision looks ahead in y when the order is odd.
int hemv(Hemv* kernel, i64 n, vok_complex16 alpha, const vok_complex16* a, i64 lda, const vok_complex16* x, i64 incx,
         vok_complex16* y, i64 incy, double* buffer)
{
    const i64 even = n - n % 2;
    if (even > 0) kernel(even, even, alpha.real(), alpha.imag(), a, lda, x, incx, y, incy, buffer);
    if (even == n) return 0;
    const vok_complex16 *const column = a + even * lda, factor = product(alpha, x[even * incx]);
    vok_complex16 sum = column[even].real() * x[even * incx];
    for (i64 i = 0; i < even; ++i) {
        y[i * incy] += product(column[i], factor);
        sum += product(conjugate(column[i]), x[i * incx]);
    }
    y[even * incy] += product(alpha, sum);
    return 0;
}

}  // namespace

#define DOT(R, name)                                                                 \
    Dot<R> __real_##name;                                                            \
    std::complex<R> __wrap_##name(i64 n, const R* x, i64 incx, const R* y, i64 incy) \
    {                                                                                \
        return dot<R>(__real_##name, n, x, incx, y, incy);                           \
    }
#define GEMV(R, name)                                                                                               \
    Gemv<R> __real_##name;                                                                                          \
    int __wrap_##name(i64 m, i64 n, i64, R real, R imag, const R* a, i64 lda, const R* x, i64 incx, R* y, i64 incy, \
                      R* buffer)                                                                                    \
    {                                                                                                               \
        return gemv<R>(__real_##name, m, n, real, imag, a, lda, x, incx, y, incy, buffer);                          \
    }
// Without threads, the kernel is always asked for all columns.
#define HEMV(name)                                                                                                   \
    Hemv __real_##name;                                                                                              \
    int __wrap_##name(i64 n, i64, double real, double imag, const vok_complex16* a, i64 lda, const vok_complex16* x, \
                      i64 incx, vok_complex16* y, i64 incy, double* buffer)                                          \
    {                                                                                                                \
        return hemv(__real_##name, n, {real, imag}, a, lda, x, incx, y, incy, buffer);                               \
    }
// The four products with A as it is stored differ in what they conjugate.
#define KERNELS(R, p, processor)   \
    DOT(R, p##dotc_k_##processor)  \
    DOT(R, p##dotu_k_##processor)  \
    GEMV(R, p##gemv_n_##processor) \
    GEMV(R, p##gemv_o_##processor) \
    GEMV(R, p##gemv_r_##processor) \
    GEMV(R, p##gemv_s_##processor)
#define PROCESSOR(name) KERNELS(float, c, name) KERNELS(double, z, name) HEMV(zhemv_U_##name)

// CMakeLists.txt names the same kernels to the linker.
extern "C" {
#include "processors.inc"
}

}  // namespace vok::core
