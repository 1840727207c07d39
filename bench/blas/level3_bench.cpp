// Triangular, symmetric and rank-k routines of all sizes, beside the general product, and their twins for vectors.
#include <vok/core_blas.h>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Times are compared between the layer's routine and the core's of the same name.
#define COMPARE(state, routine, ...) \
    speedup(                         \
        state, [&] { threaded::routine(__VA_ARGS__); }, [&] { core::routine(__VA_ARGS__); })

// A triangle that leaves the values it is applied to near 1 however often that happens.
template <class T> std::vector<T> triangle(i64 order)
{
    auto a = test::random_values<T>(order * order);
    // Dividing by the order keeps the sum along a row from growing with the matrix: at order 1000,
    // a row has up to 999 entries beside the diagonal, each a thousandth of a random value.
    for (T& value : a) value /= T(order);
    // This must come after the division, which would otherwise shrink the ones too. A unit
    // diagonal means that a solve divides by 1.
    for (i64 i = 0; i < order; ++i) a[i + i * order] = T(1);
    return a;
}

template <class T> void gemm(benchmark::State& state)
{
    const i64 n = state.range(0), k = state.range(1);
    // b has the shape of a because the product transposes it, as in a rank-k update. With {4000,
    // 10}, 40,000 entries on each side fill a result of 16,000,000.
    const auto a = test::random_values<T>(n * k), b = test::random_values<T>(n * k);
    std::vector<T> c(size_t(n * n));
    COMPARE(state, gemm, 'N', 'T', n, n, k, T(1), a.data(), n, b.data(), n, T(0), c.data(), n);
}

template <class T> void solve(benchmark::State& state, char side, char uplo, char transa)
{
    const i64 order = state.range(0), right_sides = state.range(1);
    // The triangle's order has to match the side of b that it is applied to. For {4000, 10}, b is
    // 4000 by 10 when solving from the left and 10 by 4000 from the right.
    const i64 m = side == 'L' ? order : right_sides, n = side == 'L' ? right_sides : order;
    const auto a = triangle<T>(order);
    auto b = test::random_values<T>(m * n);
    // The solution replaces b, and the next run starts from it. That is why the matrix comes from
    // triangle and not straight from random values.
    COMPARE(state, trsm, side, uplo, transa, 'N', m, n, T(1), a.data(), order, b.data(), m);
}

// BENCHMARK takes a function of the state alone, so these wrappers fix the side, the triangle and
// the transposition.
template <class T> void trsm(benchmark::State& state) { solve<T>(state, 'L', 'L', 'N'); }
template <class T> void trsm_right(benchmark::State& state) { solve<T>(state, 'R', 'U', 'T'); }

template <class T> void trmm(benchmark::State& state)
{
    const i64 order = state.range(0), right_sides = state.range(1);
    const auto a = triangle<T>(order);
    auto b = test::random_values<T>(order * right_sides);
    // The product replaces b as well, so repeated runs apply the same triangle again and again.
    COMPARE(state, trmm, 'L', 'U', 'N', 'N', order, right_sides, T(1), a.data(), order, b.data(), order);
}

template <class T> void symm(benchmark::State& state)
{
    const i64 order = state.range(0), columns = state.range(1);
    const auto a = test::random_values<T>(order * order), b = test::random_values<T>(order * columns);
    std::vector<T> c(size_t(order * columns));
    // The second 'L' makes the routine read the lower triangle of a and take the rest by symmetry,
    // so it does not matter that the random a is not symmetric.
    COMPARE(state, symm, 'L', 'L', order, columns, T(1), a.data(), order, b.data(), order, T(0), c.data(), order);
}

template <class T> void syrk(benchmark::State& state)
{
    const i64 n = state.range(0), k = state.range(1);
    const auto a = test::random_values<T>(n * k);
    std::vector<T> c(size_t(n * n));
    // Just the lower triangle of c is written, about half of what gemm computes for the same n and
    // k.
    COMPARE(state, syrk, 'L', 'N', n, k, T(1), a.data(), n, T(0), c.data(), n);
}

template <class T> void syr2k(benchmark::State& state)
{
    const i64 n = state.range(0), k = state.range(1);
    const auto a = test::random_values<T>(n * k), b = test::random_values<T>(n * k);
    std::vector<T> c(size_t(n * n));
    // With 'T' the operands are k by n, hence the leading dimension k where syrk has n. The count
    // of entries, n * k, is the same.
    COMPARE(state, syr2k, 'U', 'T', n, k, T(1), a.data(), k, b.data(), k, T(0), c.data(), n);
}

template <class T> void gemmt(benchmark::State& state)
{
    const i64 n = state.range(0), k = state.range(1);
    const auto a = test::random_values<T>(n * k), b = test::random_values<T>(n * k);
    std::vector<T> c(size_t(n * n));
    // Unlike in gemm above, b is not transposed: it is k by n with leading dimension k. The
    // routine fills the upper triangle of the general product.
    COMPARE(state, gemmt, 'U', 'N', 'N', n, k, T(1), a.data(), n, b.data(), k, T(0), c.data(), n);
}

template <class T> void symv(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto a = test::random_values<T>(n * n), x = test::random_values<T>(n);
    std::vector<T> y(static_cast<size_t>(n));
    COMPARE(state, symv, 'L', n, T(1), a.data(), n, x.data(), 1, T(0), y.data(), 1);
}

template <class T> void trmv(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto a = triangle<T>(n);
    auto x = test::random_values<T>(n);
    // x is both input and output, so it goes through the triangle once more with each run. The
    // same holds for trsv.
    COMPARE(state, trmv, 'L', 'N', 'N', n, a.data(), n, x.data(), 1);
}

template <class T> void trsv(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto a = triangle<T>(n);
    auto x = test::random_values<T>(n);
    COMPARE(state, trsv, 'L', 'N', 'N', n, a.data(), n, x.data(), 1);
}

template <class T> void syr2(benchmark::State& state)
{
    const i64 n = state.range(0);
    auto a = test::random_values<T>(n * n);
    const auto x = test::random_values<T>(n), y = test::random_values<T>(n);
    // The update is added to a and never undone. Its entries grow by the same amount with each
    // run, which is steady growth and not a doubling.
    COMPARE(state, syr2, 'L', n, T(1), x.data(), 1, y.data(), 1, a.data(), n);
}

void all_sizes(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {8, 32, 64, 100, 200, 500, 1000, 3000}) b->Args({n, n});
    // Lopsided shapes. The second number is the inner dimension for the products and the count of
    // right-hand sides or columns for the others, so {4000, 1} is a rank-one update for syrk and a
    // single right-hand side for trsm.
    b->Args({4000, 1})->Args({4000, 10})->Args({2000, 100})->Args({100, 4000})->Args({30, 2000});
    settings(b);
}

void few_sizes(benchmark::internal::Benchmark* b)
{
    b->Args({32, 32})->Args({100, 100})->Args({1000, 1000})->Args({2000, 10})->Args({100, 4000});
    settings(b);
}

// The double version runs through the long list of sizes and the other three types through the
// short one. The last line has no semicolon, as the place of use supplies it.
#define ALL_TYPES(routine)                                     \
    BENCHMARK(routine<double>)->Apply(all_sizes);              \
    BENCHMARK(routine<float>)->Apply(few_sizes);               \
    BENCHMARK(routine<std::complex<float>>)->Apply(few_sizes); \
    BENCHMARK(routine<std::complex<double>>)->Apply(few_sizes)

ALL_TYPES(gemm);
ALL_TYPES(trsm);
ALL_TYPES(trsm_right);
ALL_TYPES(trmm);
ALL_TYPES(symm);
ALL_TYPES(syrk);
ALL_TYPES(syr2k);
ALL_TYPES(gemmt);

// These routines work on vectors, so the order is their one argument; at 3000, a matrix of doubles
// takes 72 MB.
void orders(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {300, 1000, 3000}) b->Arg(n);
    settings(b);
}
BENCHMARK(symv<double>)->Apply(orders);
BENCHMARK(trmv<double>)->Apply(orders);
BENCHMARK(trsv<double>)->Apply(orders);
BENCHMARK(syr2<double>)->Apply(orders);

}  // namespace
}  // namespace vok::bench
