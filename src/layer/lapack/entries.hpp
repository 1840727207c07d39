// Entries that look at their arguments before the core's kernel runs on one thread, or in place of it.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/core_service.h>

#include <algorithm>
#include <initializer_list>

#include "common/letters.hpp"
#include "common/names.hpp"
#include "common/scalar.hpp"
#include "core/lapack/getrfnp.hpp"
#include "core/lapack/no_kernel.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {

// Thin entries around the core's kernels. Some look at their arguments and then call a kernel, one
// builds its result from several kernels, and the rest, which have no kernel behind them, say so
// through report_no_kernel. Where arguments are tested, the tests go as a braced list to
// arguments_good, and the entry returns at once when that gives false, with info already set.
struct WrongArgument {
    bool wrong;
    i64 position;
};

// Sets info to 0, or for the first wrong argument to minus its position, which is then reported.
template <class T> bool arguments_good(const char* name, i64* info, std::initializer_list<WrongArgument> tests)
{
    *info = 0;
    // The order of the list decides what is reported, so callers list the tests by rising
    // position. In dttrsb, n = -1 with ldb = -5 fails tests 2 and 8, and info becomes -2.
    const auto* const failed = std::find_if(tests.begin(), tests.end(), [](const auto& test) { return test.wrong; });
    if (failed == tests.end()) return true;
    *info = -failed->position;
    // The handler gets the positive position, info the negated one. The pointer into the list is
    // good only during this call.
    const std::string routine = blas::routine_name<T>(name);
    vok_serv_xerbla(routine.c_str(), &failed->position, i32(routine.size()));
    return false;
}

// The loop ends at a match or at the terminating zero, and that character, taken as a bool, is the
// answer.
inline bool one_of(char letter, const char* values)
{
    while (*values && !blas::is(letter, *values)) ++values;
    return *values;
}

// One panel of a symmetric indefinite factorization; a panel of one column has no room for a pivot of two.
template <class T> void lasyf(char uplo, i64 n, i64 nb, i64* kb, T* a, i64 lda, i64* ipiv, T* w, i64 ldw, i64* info)
{
    *info = 0;
    // When the kernel is skipped, info is 0 and kb keeps whatever the caller had in it.
    if (n > 0 && nb > 1) core::lasyf(uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);
}

template <class T> void lahef(char uplo, i64 n, i64 nb, i64* kb, T* a, i64 lda, i64* ipiv, T* w, i64 ldw, i64* info)
{
    *info = 0;
    if (n > 0 && nb > 1) core::lahef(uplo, n, nb, kb, a, lda, ipiv, w, ldw, info);
}

// The first k steps of an LU factorization without interchanges.
template <class T> void getrfnpi(i64 m, i64 n, i64 k, T* a, i64 lda, i64* info)
{
    *info = 0;
    // After this neither m - k nor n - k is negative. With m = 5, n = 3, k = 4, k becomes 3 and no
    // columns are left to update.
    k = std::min({k, m, n});
    if (k < 1) return;
    *info = core::getrfnp(m, k, a, lda);
    T *const left = a + k, *const top = a + k * lda;
    // The panel call has already put the multipliers for all m rows in place. The rows of U in
    // `top` must be solved for before the product, which subtracts `left` times them from the
    // rest.
    core::trsm('L', 'L', 'N', 'U', k, n - k, T(1), a, lda, top, lda);
    core::gemm('N', 'N', m - k, n - k, k, T(-1), left, lda, top, lda, T(1), top + k, lda);
}

// A band matrix to tridiagonal form, with the transformation.
template <class T>
void sbrdbm(char vect, char uplo, i64 n, i64 kd, T* ab, i64 ldab, Real<T>* d, Real<T>* e, T* q, i64 ldq, T* work,
            i64 lwork, i64* info)
{
    // The kernel takes no lwork, so only the query is told apart here.
    if (lwork != -1) return core::sbtrd(vect, uplo, n, kd, ab, ldab, d, e, q, ldq, work, info);
    *info = 0;
    work[0] = work_size<T>(std::max<i64>(1, n));
}

// From here on: routines that the core has no kernel for. What can be said about their arguments is.

template <class T> void dttrsb(char trans, i64 n, i64 nrhs, const T*, const T*, const T*, T*, i64 ldb, i64* info)
{
    if (!arguments_good<T>("DTTRSB", info, {{!one_of(trans, "NTC"), 1}, {n < 0, 2}, {nrhs < 0, 3}, {ldb < n, 8}}))
        return;
    if (n > 0 && nrhs > 0) core::report_no_kernel(blas::routine_name<T>("DTTRSB"), info);
}

template <class T>
void gbbrdm(char vect, const void*, i64 m, i64 n, i64 columns, i64 kl, i64 ku, T*, i64 lda, T*, i64 ldq, T*, i64 ldp,
            T*, i64 ldc, T* work, i64 lwork, i64* info)
{
    // For m = 100, n = 80, kl = 2, ku = 3 this is 2 * (100 + 5) = 210. A query then answers 211
    // for real types and 311 for complex ones.
    const i64 longest = std::max(m, n), least = 2 * (longest + kl + ku);
    const bool both = blas::is(vect, 'B'), query = lwork == -1;
    const i64 q_rows = both || blas::is(vect, 'Q') ? m : 1, p_rows = both || blas::is(vect, 'P') ? n : 1;
    // The positions leave out the unnamed pointer after vect, so m counts as 2 and lwork as 16.
    if (!arguments_good<T>("GBBRDM", info,
                           {{!one_of(vect, "BQPN"), 1},
                            {m < 0, 2},
                            {n < 0, 3},
                            {columns < 0, 4},
                            {kl < 0, 5},
                            {ku < 0, 6},
                            {lda < m, 8},
                            {ldq < std::max<i64>(1, q_rows), 10},
                            {ldp < std::max<i64>(1, p_rows), 12},
                            {ldc < 1, 14},
                            {least > lwork && !query, 16}}))
        return;
    if (m == 0 || n == 0) return;
    if (query)
        work[0] = work_size<T>(least + 1 + (is_complex<T> ? longest : 0));
    else
        core::report_no_kernel(blas::routine_name<T>("GBBRDM"), info);
}

template <class T>
void laspf(char option, const void*, const void*, const void*, const T*, const void*, const void*, const void*,
           i64* info)
{
    *info = 1;
    // For 'T' nothing is reported, and info stays 1.
    if (!blas::is(option, 'T')) core::report_no_kernel(blas::routine_name<T>("LASPF"), info);
}

template <class T>
void lahpf(char option, const void*, const void*, const void*, const T*, const void*, const void*, const void*,
           i64* info)
{
    *info = 1;
    if (!blas::is(option, 'T')) core::report_no_kernel(blas::routine_name<T>("LAHPF"), info);
}

template <class T, class... Others>
void lasinc(const void*, const void*, i64 size3, i64 size4, i64 size5, i64 size6, const T*, Others...)
{
    // A size of zero or less means no work, so the call returns silently.
    if (std::min({size3, size4, size5, size6}) > 0) core::report_no_kernel(blas::routine_name<T>("LASINC"));
}

// Here and below, the unnamed pointer serves only to deduce T, which routine_name needs.
template <class T> void laeh2(const T*) { core::report_no_kernel(blas::routine_name<T>("LAEH2")); }
template <class T> void spffrt2(const T*) { core::report_no_kernel(blas::routine_name<T>("SPFFRT2")); }
template <class T> void spffrtx(const T*) { core::report_no_kernel(blas::routine_name<T>("SPFFRTX")); }
template <class T> void gghrd_applycr(const T*) { core::report_no_kernel(blas::routine_name<T>("GGHRD_APPLYCR")); }
template <class T> void hgeqz_applycr(const T*) { core::report_no_kernel(blas::routine_name<T>("HGEQZ_APPLYCR")); }

}  // namespace vok::lapack
