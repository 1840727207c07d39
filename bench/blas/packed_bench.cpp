// Products of short numbers and integers on all threads, and the gain of packing an operand once.
#include <vok/core_packed.h>

#include "../tests/blas/short_numbers.hpp"
#include "layer/blas/threaded_packed.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Times products of short floating-point numbers and of integers on the threaded layer against the
// core, then measures what a packed operand saves. In series, the left matrix is packed once
// before the measurement, and compute with the packed buffer runs against an ordinary gemm that
// gets the plain matrix. Both sides of a comparison share their operands and write to the same c
// with a zero beta.
template <class T, class C> void short_product(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1), k = state.range(2);
    const test::Coded<T> a(m * k, 1), b(k * n, 2);
    // C can be vok_half as well as float, so the one is made by conversion into C's own format.
    const C one = test::from_double<C>(1), zero{};
    std::vector<C> c(size_t(m * n));
    speedup(
        state, [&] { threaded::gemm('N', 'N', m, n, k, one, a.coded.data(), m, b.coded.data(), k, zero, c.data(), m); },
        [&] { core::gemm('N', 'N', m, n, k, one, a.coded.data(), m, b.coded.data(), k, zero, c.data(), m); });
}

template <class A, class B> void integer_product(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1), k = state.range(2);
    // Small constants keep the sums far inside an i32: 2000 terms of 3 * 5 make 30,000 before the
    // offsets come in. The offsets are not zero, so the work they cause is part of the time.
    const std::vector<A> a(size_t(m * k), A(3));
    const std::vector<B> b(size_t(k * n), B(5));
    std::vector<i32> c(size_t(m * n));
    const i32 co = 1;
    // The argument list is written once and given to either side. The callers wrap gemm in a
    // lambda because a set of overloads cannot be passed by name.
    const auto run = [&](auto gemm) {
        gemm('N', 'N', "F", m, n, k, 1.0f, a.data(), m, A(1), b.data(), k, A(2), 0.0f, c.data(), m, &co);
    };
    speedup(
        state, [&] { run([](auto... x) { threaded::gemm(x...); }); },
        [&] { run([](auto... x) { core::gemm(x...); }); });
}

void sizes(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {32, 128, 500, 2000}) b->Args({n, n, n});
    settings(b);
}

BENCHMARK(short_product<vok_bfloat16, float>)->Apply(sizes);
BENCHMARK(short_product<vok_half, float>)->Apply(sizes);
BENCHMARK(short_product<vok_e4m3, float>)->Apply(sizes);
BENCHMARK(short_product<vok_e5m2, float>)->Apply(sizes);
BENCHMARK(short_product<vok_half, vok_half>)->Apply(sizes);
BENCHMARK(integer_product<int16_t, int16_t>)->Apply(sizes);
BENCHMARK(integer_product<int8_t, uint8_t>)->Apply(sizes);

// One matrix times a series of narrow ones: packed once, against the ordinary product each time.
template <class P> void series(benchmark::State& state)
{
    using A = typename P::A;
    const i64 m = state.range(0), n = state.range(1), k = state.range(2);
    const test::Coded<A> a(m * k, 1), b(k * n, 2);
    const auto one = test::from_double<typename P::Scalar>(1), zero = typename P::Scalar{};
    std::vector<typename P::C> c(size_t(m * n));
    // The size depends on the whole shape of the product, n included, so a buffer packed for one
    // shape must not be used for another.
    std::vector<char> buffer(size_t(P::packed_size("A", &m, &n, &k)));
    // Where the scalar has the operands' type, pack takes the factor one; otherwise compute takes
    // it. The same test must choose both calls, or the factor would be passed twice or not at all.
    if constexpr (std::is_same_v<typename P::Scalar, A>)
        threaded::pack(P(), 'A', "N", m, n, k, one, a.coded.data(), m, buffer.data());
    else
        threaded::pack(P(), 'A', "N", m, n, k, a.coded.data(), m, buffer.data());
    // Packing is already done here, so the gain leaves out its cost.
    compare(
        state, "gain",
        [&] {
            if constexpr (std::is_same_v<typename P::Scalar, A>)
                threaded::compute(P(), 'P', 'N', m, n, k, buffer.data(), m, b.coded.data(), k, zero, c.data(), m);
            else
                threaded::compute(P(), 'P', 'N', m, n, k, one, buffer.data(), m, b.coded.data(), k, zero, c.data(), m);
        },
        [&] { threaded::gemm('N', 'N', m, n, k, one, a.coded.data(), m, b.coded.data(), k, zero, c.data(), m); });
}

void narrow(benchmark::internal::Benchmark* b)
{
    // The narrower b is, the more packing weighs: with m = 500, a has 200,000 entries to pack for
    // 800,000 multiplications at n = 4, but for 12,800,000 at n = 64.
    for (const i64 m : {500, 4000, 50000})
        for (const i64 n : {4, 16, 64}) b->Args({m, n, 400});
    b->Args({1500, 1500, 1500});
    settings(b);
}

BENCHMARK(series<products::dgemm>)->Apply(narrow);
BENCHMARK(series<products::sgemm>)->Apply(narrow);
BENCHMARK(series<products::hgemm>)->Apply(narrow);
BENCHMARK(series<products::gemm_bf16bf16f32>)->Apply(narrow);
BENCHMARK(series<products::gemm_e4m3e4m3f32>)->Apply(narrow);

}  // namespace
}  // namespace vok::bench
