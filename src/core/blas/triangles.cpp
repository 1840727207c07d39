// The BLAS behind the core solves with triangles by the reciprocals of their diagonals. Those of denormal numbers can
// be infinite, and make NaNs of zeros. The linker leads all such solves here, those from inside that BLAS and its
// LAPACK too; where a reciprocal overflows or loses digits, they divide.
#include <vok/core_blas.h>

#include <algorithm>
#include <cmath>
#include <utility>

#include "core/lapack/small_factor.hpp"

namespace vok::core {
namespace {

// Triangles as their kernels are named: N, T, R (only conjugated) or C, and U or L.
struct Letters {
    char trans, uplo;

    bool plain() const { return trans == 'N' || trans == 'R'; }
    bool upper() const { return uplo == 'U'; }
    bool last_first() const { return upper() == plain(); }  // the order of the unknowns, when X stands on the right
    template <class T> T entry(T x) const { return trans == 'R' || trans == 'C' ? conjugate(x) : x; }
};

// Whether a number on the diagonal lacks a good reciprocal. Zeros and infinities have the one that they need.
template <class Diagonal> bool must_divide(i64 n, const Diagonal& diagonal)
{
    for (i64 i = 0; i < n; ++i)
        if (const auto x = diagonal(i); !small::has_reciprocal(x))
            if (std::abs(x) > 0 && std::isfinite(std::real(x)) && std::isfinite(std::imag(x))) return true;
    return false;
}

// What the kernels for op(A) X = alpha B and X op(A) = alpha B read of their arguments.
template <class T> struct System {
    const T* a;
    T* b;
    const void* unused[3];
    const T* alpha;  // or null, for 1
    i64 m, n, k, lda, ldb;
};

// With alpha = 0, A may hold anything.
template <class T> bool must_divide(const System<T>& s, bool left)
{
    if (s.alpha && *s.alpha == T(0)) return false;
    return must_divide(left ? s.m : s.n, [&](i64 i) { return s.a[i * (s.lda + 1)]; });
}

template <class T> struct Solve {
    int (*kernel)(System<T>*, i64*, i64*, T*, T*, i64);
    T *workspace, *other_workspace;
    bool left;
    Letters letters;

    // Halves the triangle until the kernel can take a block, or a single unknown is left.
    [[gnu::noinline]] int run(System<T> s) const
    {
        if (!must_divide(s, left)) return kernel(&s, nullptr, nullptr, workspace, other_workspace, 0);
        const T alpha = s.alpha ? *s.alpha : T(1);
        const i64 order = left ? s.m : s.n, half = order / 2;
        if (order == 1) {
            for (i64 i = 0; i < (left ? s.n : s.m); ++i) {
                T& x = s.b[left ? i * s.ldb : i];
                x = product(alpha, x) / letters.entry(*s.a);
            }
            return 0;
        }
        System<T> first = s, second = s;
        (left ? first.m : first.n) = half;
        (left ? second.m : second.n) = order - half;
        second.a += half * (s.lda + 1);
        second.b += half * (left ? 1 : s.ldb);
        if (letters.last_first() == left) std::swap(first, second);

        run(first);
        const T* const between = s.a + half * (letters.upper() ? s.lda : 1);
        if (left)
            gemm(letters.trans, 'N', second.m, s.n, first.m, T(-1), between, s.lda, first.b, s.ldb, alpha, second.b,
                 s.ldb);
        else
            gemm('N', letters.trans, s.m, second.n, first.n, T(-1), first.b, s.ldb, between, s.lda, alpha, second.b,
                 s.ldb);
        second.alpha = nullptr;
        return run(second);
    }
};

// Solves op(A) x = b. column(j)[i] is element (i, j) of A, which has at most `reach` elements in a column beside the
// diagonal.
template <class T, class Column>
[[gnu::noinline]] int solve_by_division(Letters letters, i64 n, i64 reach, const Column& column, T* x, i64 incx)
{
    for (i64 step = 0; step < n; ++step) {
        const i64 j = letters.last_first() ? n - 1 - step : step;
        const i64 first = letters.upper() ? std::max<i64>(j - reach, 0) : j + 1;
        const i64 last = letters.upper() ? j : std::min(j + reach + 1, n);
        const auto element = [&](i64 i) { return letters.entry(column(j)[i]); };
        T& unknown = x[j * incx];
        for (i64 i = first; i < last && !letters.plain(); ++i) unknown -= product(element(i), x[i * incx]);
        unknown /= element(j);
        for (i64 i = first; i < last && letters.plain(); ++i) x[i * incx] -= product(element(i), unknown);
    }
    return 0;
}

}  // namespace

// CMakeLists.txt names the same functions to the linker.
extern "C" {

// Small solves take little longer than their kernels, so what is rare stands apart.
#define MATRIX_SOLVE(name, T, left, ...)                                                              \
    int __real_##name(System<T>*, i64*, i64*, T*, T*, i64);                                           \
    int __wrap_##name(System<T>* system, i64*, i64*, T* workspace, T* other_workspace, i64)           \
    {                                                                                                 \
        if (!must_divide(*system, left))                                                              \
            return __real_##name(system, nullptr, nullptr, workspace, other_workspace, 0);            \
        return Solve<T>{__real_##name, workspace, other_workspace, left, {__VA_ARGS__}}.run(*system); \
    }
#define MATRIX_SOLVES(p, T, trans)                               \
    MATRIX_SOLVE(p##trsm_L##trans##UN, T, true, #trans[0], 'U')  \
    MATRIX_SOLVE(p##trsm_L##trans##LN, T, true, #trans[0], 'L')  \
    MATRIX_SOLVE(p##trsm_R##trans##UN, T, false, #trans[0], 'U') \
    MATRIX_SOLVE(p##trsm_R##trans##LN, T, false, #trans[0], 'L')
MATRIX_SOLVES(s, float, N)
MATRIX_SOLVES(s, float, T)
MATRIX_SOLVES(d, double, N)
MATRIX_SOLVES(d, double, T)

// With one right-hand side, the kernels for real numbers divide. Those for complex ones take full, band and packed
// triangles.
#define VECTOR_SOLVES(p, T, letters, ...)                                                               \
    int __real_##p##trsv_##letters(i64, const T*, i64, T*, i64, void*);                                 \
    int __wrap_##p##trsv_##letters(i64 n, const T* a, i64 lda, T* x, i64 incx, void* workspace)         \
    {                                                                                                   \
        const auto column = [=](i64 j) { return a + j * lda; };                                         \
        if (!must_divide(n, [&](i64 j) { return column(j)[j]; }))                                       \
            return __real_##p##trsv_##letters(n, a, lda, x, incx, workspace);                           \
        return solve_by_division({__VA_ARGS__}, n, n, column, x, incx);                                 \
    }                                                                                                   \
    int __real_##p##tbsv_##letters(i64, i64, const T*, i64, T*, i64, void*);                            \
    int __wrap_##p##tbsv_##letters(i64 n, i64 k, const T* a, i64 lda, T* x, i64 incx, void* workspace)  \
    {                                                                                                   \
        const i64 diagonal = Letters{__VA_ARGS__}.upper() ? k : 0;                                      \
        const auto column = [=](i64 j) { return a + diagonal + j * (lda - 1); };                        \
        if (!must_divide(n, [&](i64 j) { return column(j)[j]; }))                                       \
            return __real_##p##tbsv_##letters(n, k, a, lda, x, incx, workspace);                        \
        return solve_by_division({__VA_ARGS__}, n, k, column, x, incx);                                 \
    }                                                                                                   \
    int __real_##p##tpsv_##letters(i64, const T*, T*, i64, void*);                                      \
    int __wrap_##p##tpsv_##letters(i64 n, const T* a, T* x, i64 incx, void* workspace)                  \
    {                                                                                                   \
        const bool upper = Letters{__VA_ARGS__}.upper();                                                \
        const auto column = [=](i64 j) { return a + (upper ? j * (j + 1) : j * (2 * n - j - 1)) / 2; }; \
        if (!must_divide(n, [&](i64 j) { return column(j)[j]; }))                                       \
            return __real_##p##tpsv_##letters(n, a, x, incx, workspace);                                \
        return solve_by_division({__VA_ARGS__}, n, n, column, x, incx);                                 \
    }
#define COMPLEX_SOLVES(trans)                                  \
    MATRIX_SOLVES(c, vok_complex8, trans)                      \
    MATRIX_SOLVES(z, vok_complex16, trans)                     \
    VECTOR_SOLVES(c, vok_complex8, trans##UN, #trans[0], 'U')  \
    VECTOR_SOLVES(c, vok_complex8, trans##LN, #trans[0], 'L')  \
    VECTOR_SOLVES(z, vok_complex16, trans##UN, #trans[0], 'U') \
    VECTOR_SOLVES(z, vok_complex16, trans##LN, #trans[0], 'L')
COMPLEX_SOLVES(N)
COMPLEX_SOLVES(T)
COMPLEX_SOLVES(R)
COMPLEX_SOLVES(C)
}

}  // namespace vok::core
