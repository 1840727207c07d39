// Factorizations of square matrices of all sizes, and of very tall ones.
#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include "layer/blas/threaded.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Matrices to be overwritten, one for each call of a reading.
template <class T> class Fresh {
public:
    // Stored by columns with leading dimension m, so entry (i, j) is at i + j * m.
    Fresh(i64 m, i64 n) : original_(test::random_values<T>(m * n))
    {
        // A step of m + 1 goes from one diagonal entry to the next: with m = 100000 and n = 30
        // they are at 0, 100001, 200002 and so on up to the 30th. While the random values are
        // about one in size at most, adding 2n makes the diagonal outweigh the rest of its row in
        // a square matrix, so that potrf meets no pivot that stops it and trtri no zero on the
        // diagonal.
        for (i64 i = 0; i < std::min(m, n); ++i) original_[size_t(i * (m + 1))] += T(test::Real<T>(2 * n));
    }
    // Must run before a reading, with at least as many copies as next() will be called. All
    // copying is done here, so that next() only hands out a pointer.
    void prepare(int count)
    {
        copies_.resize(size_t(count));
        for (auto& copy : copies_) copy = original_;
        // Starting again from the first copy is right only because every copy has just been
        // restored.
        used_ = 0;
    }
    // There is no check against the end, so the count given to prepare() is the limit. Each matrix
    // is handed out once, as the routine that gets it destroys it.
    T* next() { return copies_[used_++].data(); }

private:
    std::vector<T> original_;
    std::vector<std::vector<T>> copies_;
    size_t used_ = 0;
};

template <class T, class Threaded, class Single>
void factorization(benchmark::State& state, Threaded&& threaded, Single&& single)
{
    // The first two arguments of the benchmark are rows and columns; a routine that takes only n
    // needs them equal.
    Fresh<T> a(state.range(0), state.range(1));
    // Both sides take their matrices from the same Fresh, so they work on equal input. The last
    // callable gets the number of calls to prepare for.
    compare(
        state, "speedup", [&] { threaded(a.next()); }, [&] { single(a.next()); }, [&](int n) { a.prepare(n); });
}

template <class T> void lu(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1);
    // One pivot for each eliminated column: 30 for a matrix of 100000 by 30.
    std::vector<i64> ipiv(size_t(std::min(m, n)));
    i64 info;
    factorization<T>(
        state, [&](T* a) { threaded::getrf(m, n, a, m, ipiv.data(), &info); },
        [&](T* a) { core::getrf(m, n, a, m, ipiv.data(), &info); });
}

template <class T> void cholesky(benchmark::State& state)
{
    // Only the lower triangle is used, and n stands for both sizes, so this may be registered with
    // square arguments only.
    const i64 n = state.range(0);
    i64 info;
    factorization<T>(
        state, [&](T* a) { threaded::potrf('L', n, a, n, &info); }, [&](T* a) { core::potrf('L', n, a, n, &info); });
}

template <class T> void inverse_of_triangle(benchmark::State& state)
{
    // The matrix is not factored first: the lower triangle of the random matrix is inverted as it
    // is. 'N' means that its diagonal is read and not taken as ones, so the values added in Fresh
    // matter here.
    const i64 n = state.range(0);
    i64 info;
    factorization<T>(
        state, [&](T* a) { threaded::trtri('L', 'N', n, a, n, &info); },
        [&](T* a) { core::trtri('L', 'N', n, a, n, &info); });
}

template <class T> void qr(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1);
    // geqrf needs at least n entries of workspace; 64 * n leaves room for blocks of up to 64
    // columns.
    std::vector<T> tau(size_t(std::min(m, n))), work(size_t(64 * n));
    i64 info;
    factorization<T>(
        state, [&](T* a) { threaded::geqrf(m, n, a, m, tau.data(), work.data(), i64(work.size()), &info); },
        [&](T* a) { core::geqrf(m, n, a, m, tau.data(), work.data(), i64(work.size()), &info); });
}

// What the machine gives at this moment.
template <class T> void product(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto a = test::random_values<T>(n * n), b = a;
    std::vector<T> c(size_t(n * n));
    // No fresh matrices are needed: a and b are only read, and with a factor of zero for c each
    // call overwrites the last result.
    speedup(
        state, [&] { threaded::gemm('N', 'N', n, n, n, T(1), a.data(), n, b.data(), n, T(0), c.data(), n); },
        [&] { core::gemm('N', 'N', n, n, n, T(1), a.data(), n, b.data(), n, T(0), c.data(), n); });
}

void large(benchmark::internal::Benchmark* b)
{
    // Both arguments are given although they are equal, because Fresh, lu and qr read the second
    // one.
    b->Args({3000, 3000});
    settings(b);
}

void small(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {8, 32, 100, 200, 300, 500, 1000}) b->Args({n, n});
    settings(b);
}

void tall(benchmark::internal::Benchmark* b)
{
    // For lu and qr alone, as the other routines need square matrices.
    b->Args({100000, 30})->Args({100000, 200});
    settings(b);
}

// The product is registered with the same sizes as the factorizations, so that their speedups can
// be read beside its own.
#define FACTORIZATIONS(T, sizes)                     \
    BENCHMARK(product<T>)->Apply(sizes);             \
    BENCHMARK(lu<T>)->Apply(sizes);                  \
    BENCHMARK(cholesky<T>)->Apply(sizes);            \
    BENCHMARK(inverse_of_triangle<T>)->Apply(sizes); \
    BENCHMARK(qr<T>)->Apply(sizes);

FACTORIZATIONS(float, large)
FACTORIZATIONS(double, large)
FACTORIZATIONS(std::complex<float>, large)
FACTORIZATIONS(std::complex<double>, large)
FACTORIZATIONS(double, small)
FACTORIZATIONS(std::complex<float>, small)
BENCHMARK(lu<double>)->Apply(tall);
BENCHMARK(qr<double>)->Apply(tall);

}  // namespace
}  // namespace vok::bench
