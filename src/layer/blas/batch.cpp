// Batches of BLAS operations. Both forms of a routine meet in one driver: a strided batch is a single group
// whose operands lie at a fixed distance.
#include "common/batch.hpp"

#include <vok/blas_batch.h>
#include <vok/service.h>

#include <bit>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/split.hpp"
#include "core/blas/diagonal.hpp"
#include "core/blas/small_gemm.hpp"
#include "layer/blas/gemm.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::blas {

namespace {

// How many operations each group has.
struct Groups {
    i64 count;
    Integers sizes;
};

// Calls operation(group, number) for all operations, numbered through the groups. One is complete before the
// next begins: they may share operands, and each sees what those before it wrote.
template <class Operation> void in_order(const Groups& groups, const Operation& operation)
{
    i64 number = 0;
    for (i64 g = 0; g < groups.count; ++g)
        for (i64 i = 0; i < groups.sizes[g]; ++i) operation(g, number++);
}

// How many results can be computed at the same time. Products in a row with one result add to it in their order; if a
// result returns after others, all products must keep theirs.
template <class T> i64 results_apart(Operands<T> results, i64 first, i64 size)
{
    const i64 end = first + size;
    i64 count = 1, next = first + 1;
    for (; next < end && results[next - 1] <= results[next]; ++next) count += results[next - 1] != results[next];
    if (next >= end) return count;  // none lies before the last one, as it mostly is

    // Else a hash table tells, a third of which stays empty at the least.
    constexpr uint64_t golden = 0x9e3779b97f4a7c15;  // spreads neighbours over the table
    const uint64_t last = std::bit_ceil(uint64_t(size) * 3 / 2) - 1;
    const Buffer<const T*> found(i64(last + 1));
    if (!found) return 1;
    std::fill_n(found.data(), last + 1, nullptr);
    count = 0;
    for (i64 i = first; i < end; ++i) {
        if (i > first && results[i] == results[i - 1]) continue;
        uint64_t place = reinterpret_cast<uintptr_t>(results[i]) * golden >> 32 & last;
        for (; found[i64(place)]; place = (place + 1) & last)
            if (found[i64(place)] == results[i]) return 1;
        found[i64(place)] = results[i];
        ++count;
    }
    return count;
}

constexpr double multiplications_per_call = 1000;  // that a product takes at the least

// The products from `first` on, which share all but their operands. Those of vectors have a faster kernel.
template <class T>
void multiply_group(const Product<T>& all, bool vectors, Operands<const T> a, Operands<const T> b, Operands<T> c,
                    i64 first, i64 size)
{
    const i64 threads = vok_serv_get_max_threads();
    const double work = std::max(work_of<T>(all.m, all.n, all.k), multiplications_per_call);
    const double nanoseconds = double(size) * work * nanoseconds_per_work;
    const i64 wanted = pieces_lasting(nanoseconds, size, threads);
    // What the kernels refuse goes to them in order, too: they know more letters than we do.
    const i64 results = wanted > 1 && all.fits() ? results_apart(c, first, size) : 1;

    const bool stored = as_stored(all.transa);
    const i64 a_rows = stored ? all.m : all.k, a_columns = stored ? all.k : all.m;
    // Too few results to go round: each product is divided by itself, if it is enough for two threads.
    if (results < 2 * threads && work >= 2 * least_work) {
        for (i64 i = first; i < first + size; ++i)
            if (vectors)
                threaded::gemv(all.transa, a_rows, a_columns, all.alpha, a[i], all.lda, b[i], 1, all.beta, c[i], 1);
            else
                threaded::gemm(all.transa, all.transb, all.m, all.n, all.k, all.alpha, a[i], all.lda, b[i], all.ldb,
                               all.beta, c[i], all.ldc);
        return;
    }
    // The small kernel checks nothing, and reads A and B even if alpha is 0.
    const bool tiny = std::min({all.m, all.n, all.k}) >= 0 && all.alpha != T(0) && all.fits() &&
                      std::max({all.m, all.n, all.k}) <= core::small::gemm_limit<T>;
    const auto multiply = [&](i64 i) {
        if (vectors)
            core::gemv(all.transa, a_rows, a_columns, all.alpha, a[i], all.lda, b[i], 1, all.beta, c[i], 1);
        else if (tiny)
            core::small::gemm(all.transa, all.transb, all.m, all.n, all.k, all.alpha, a[i], all.lda, b[i], all.ldb,
                              all.beta, c[i], all.ldc);
        else
            core::gemm(all.transa, all.transb, all.m, all.n, all.k, all.alpha, a[i], all.lda, b[i], all.ldb, all.beta,
                       c[i], all.ldc);
    };
    // A piece leaves the products that continue a result to the piece before it.
    const i64 pieces = std::min(wanted, results), end = first + size;
    const auto next_result = [&](i64 i) {
        while (i > first && i < end && c[i] == c[i - 1]) ++i;
        return i;
    };
    const Crew crew(std::min(threads, pieces), nanoseconds);
    run_parallel(pieces, crew.threads(), [&](i64 piece) {
        const Slice s = slice_even(size, pieces, piece);
        const i64 stop = next_result(first + s.first + s.size);
        for (i64 i = next_result(first + s.first); i < stop; ++i) multiply(i);
    });
}

template <class T>
void gemm_batch(const char* transa, const char* transb, Integers m, Integers n, Integers k, const T* alpha,
                Operands<const T> a, Integers lda, Operands<const T> b, Integers ldb, const T* beta, Operands<T> c,
                Integers ldc, const Groups& groups)
{
    bool vectors = true;
    for (i64 g = 0; g < groups.count; ++g) vectors = vectors && n[g] == 1 && as_stored(transb[g]) && k[g] != 0;

    i64 first = 0;
    for (i64 g = 0; g < groups.count; first += std::max<i64>(groups.sizes[g], 0), ++g) {
        Product<T> all{transa[g], transb[g], m[g],   n[g],    k[g],    alpha[g], nullptr,
                       lda[g],    nullptr,   ldb[g], beta[g], nullptr, ldc[g]};
        if (vectors) {  // which have no leading dimensions, whatever the caller says
            all.ldb = all.k;
            all.ldc = all.m;
        }
        multiply_group(all, vectors, a, b, c, first, groups.sizes[g]);
    }
}

template <class T>
void gemm3m_batch(const char* transa, const char* transb, Integers m, Integers n, Integers k, const T* alpha,
                  Operands<const T> a, Integers lda, Operands<const T> b, Integers ldb, const T* beta, Operands<T> c,
                  Integers ldc, const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) {
        core::gemm3m(transa[g], transb[g], m[g], n[g], k[g], alpha[g], a[i], lda[g], b[i], ldb[g], beta[g], c[i],
                     ldc[g]);
    });
}

template <class T>
void gemv_batch(const char* trans, Integers m, Integers n, const T* alpha, Operands<const T> a, Integers lda,
                Operands<const T> x, Integers incx, const T* beta, Operands<T> y, Integers incy, const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) {
        threaded::gemv(trans[g], m[g], n[g], alpha[g], a[i], lda[g], x[i], incx[g], beta[g], y[i], incy[g]);
    });
}

template <class T>
void axpy_batch(Integers n, const T* alpha, Operands<const T> x, Integers incx, Operands<T> y, Integers incy,
                const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) { threaded::axpy(n[g], alpha[g], x[i], incx[g], y[i], incy[g]); });
}

template <class T>
void copy_batch(Integers n, Operands<const T> x, Integers incx, Operands<T> y, Integers incy, const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) { threaded::copy(n[g], x[i], incx[g], y[i], incy[g]); });
}

template <class T>
void dgmm_batch(const char* side, Integers m, Integers n, Operands<const T> a, Integers lda, Operands<const T> x,
                Integers incx, Operands<T> c, Integers ldc, const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) {
        core::dgmm(is(side[g], 'R'), m[g], n[g], a[i], lda[g], x[i], incx[g], c[i], ldc[g]);
    });
}

template <class T>
void syrk_batch(const char* uplo, const char* trans, Integers n, Integers k, const T* alpha, Operands<const T> a,
                Integers lda, const T* beta, Operands<T> c, Integers ldc, const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) {
        threaded::syrk(uplo[g], trans[g], n[g], k[g], alpha[g], a[i], lda[g], beta[g], c[i], ldc[g]);
    });
}

template <class T>
void trsm_batch(const char* side, const char* uplo, const char* transa, const char* diag, Integers m, Integers n,
                const T* alpha, Operands<const T> a, Integers lda, Operands<T> b, Integers ldb, const Groups& groups)
{
    in_order(groups, [&](i64 g, i64 i) {
        threaded::trsm(side[g], uplo[g], transa[g], diag[g], m[g], n[g], alpha[g], a[i], lda[g], b[i], ldb[g]);
    });
}

}  // namespace

}  // namespace vok::blas

// The drivers' arguments out of those of the two forms.
#define VOK_FROM_GROUPED_letter(x) , x
#define VOK_FROM_GROUPED_size(x) , vok::Integers(x, batch_lp64_flag)
#define VOK_FROM_GROUPED_value(type, x) , x
#define VOK_FROM_GROUPED_in(type, x, ld) , vok::Operands<const type>(x), vok::Integers(ld, batch_lp64_flag)
#define VOK_FROM_GROUPED_out(type, x, ld) , vok::Operands<type>(x), vok::Integers(ld, batch_lp64_flag)

#define VOK_FROM_STRIDED_letter(x) , x
#define VOK_FROM_STRIDED_size(x) , vok::Integers(x, 0)
#define VOK_FROM_STRIDED_value(type, x) , x
#define VOK_FROM_STRIDED_in(type, x, ld) , vok::Operands<const type>(x, *stride_##x), vok::Integers(ld, 0)
#define VOK_FROM_STRIDED_out(type, x, ld) , vok::Operands<type>(x, *stride_##x), vok::Integers(ld, 0)

extern "C" {

#define VOK_NAME(p, name) vok_blas_##p##name
#define BATCH(letters, name, ...)                                                                                 \
    void VOK_##letters(VOK_NAME, name##_batch)(VOK_LIST(GROUPED, __VA_ARGS__), const void* group_count,           \
                                               const void* group_size, int32_t batch_lp64_flag)                   \
    {                                                                                                             \
        const vok::Integers sizes(group_size, batch_lp64_flag);                                                   \
        vok::blas::name##_batch<T>(VOK_LIST(FROM_GROUPED, __VA_ARGS__),                                           \
                                   {vok::Integers(group_count, batch_lp64_flag)[0], sizes});                      \
    }                                                                                                             \
    void VOK_##letters(VOK_NAME, name##_batch_strided)(VOK_LIST(STRIDED, __VA_ARGS__), const int64_t* batch_size) \
    {                                                                                                             \
        vok::blas::name##_batch<T>(VOK_LIST(FROM_STRIDED, __VA_ARGS__), {1, vok::Integers(batch_size, 0)});       \
    }
#include <vok/rows/blas_batch_rows.h>

}  // extern "C"
