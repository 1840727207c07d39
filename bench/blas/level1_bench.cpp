// Vector routines: against one thread, and beyond the caches against a plain parallel copy.
#include <vok/core_blas.h>

#include "common/split.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/parallel/runner.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Times vector routines against two kinds of reference. Up to 10,000,000 entries, the threaded
// layer runs against a core routine on the same vectors: its twin or, for amax, asum. At
// 50,000,000 entries, three benchmarks hand a routine to against_copy, which sets it against a
// parallel copy and turns the ratio of times into one of bytes moved. Results that nobody uses
// pass through DoNotOptimize, so that the calls are not removed.
template <class T> void axpy(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto x = test::random_values<T>(n, 1);
    auto y = test::random_values<T>(n, 2);
    speedup(
        state, [&] { threaded::axpy(n, T(0.1), x.data(), 1, y.data(), 1); },
        [&] { core::axpy(n, T(0.1), x.data(), 1, y.data(), 1); });
}

template <class T> void dot(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto x = test::random_values<T>(n, 1), y = test::random_values<T>(n, 2);
    speedup(
        state, [&] { benchmark::DoNotOptimize(threaded::dot(n, x.data(), 1, y.data(), 1)); },
        [&] { benchmark::DoNotOptimize(core::dot(n, x.data(), 1, y.data(), 1)); });
}

// So short that all it shows is the cost of the way to the kernel.
void short_dot(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto x = test::random_values<std::complex<double>>(n);
    compare(
        state, "of_kernel", [&] { benchmark::DoNotOptimize(threaded::dotc(n, x.data(), 1, x.data(), 1)); },
        [&] { benchmark::DoNotOptimize(core::dotc(n, x.data(), 1, x.data(), 1)); });
}

template <class T> void amax(benchmark::State& state)
{
    const i64 n = state.range(0);
    const auto x = test::random_values<T>(n);
    // The reference is another routine that goes over the same vector once, so the number is a
    // yardstick and not a speedup over one thread.
    compare(
        state, "of_asum", [&] { benchmark::DoNotOptimize(threaded::amax(n, x.data(), 1)); },
        [&] { benchmark::DoNotOptimize(core::asum(n, x.data(), 1)); });
}

// Bytes a second, as a share of what a parallel copy moves. `streams` counts what the routine reads and
// writes; the copy has two.
template <class Routine> void against_copy(benchmark::State& state, double streams, const Routine& routine)
{
    // Each vector takes 400 MB, so the data has to come from memory.
    const i64 n = 50'000'000, pieces = 64;
    auto x = test::random_values<double>(n, 1), y = x;
    const auto copy = [&] {
        // The pieces write to separate parts of y and need no locking.
        run_parallel(pieces, [&](i64 piece) {
            const Slice s = slice_even(n, pieces, piece);
            std::copy_n(x.data() + s.first, s.size, y.data() + s.first);
        });
    };
    compare(
        state, "of_copy", [&] { routine(n, x.data(), y.data()); }, copy);
    // This has to follow compare, which sets the counter from times alone. An axpy that takes 1.5
    // times as long as the copy enters as 0.67; with 3 streams against 2 it becomes 0.67 * 3 / 2 =
    // 1, the same bytes a second.
    state.counters["of_copy"] = state.counters["of_copy"] * streams / 2;
}

void axpy_bandwidth(benchmark::State& state)
{
    // The three streams are reading x, reading y and writing y.
    against_copy(state, 3, [](i64 n, const double* x, double* y) { threaded::axpy(n, 0.1, x, 1, y, 1); });
}
void scal_bandwidth(benchmark::State& state)
{
    // One vector, but two streams, as y is read and written back. The runs work in place, and a
    // factor just below 1 shrinks y slowly: 1000 runs leave 0.999^1000 = 0.37 of it.
    against_copy(state, 2, [](i64 n, const double*, double* y) { threaded::scal(n, 0.999, y, 1); });
}
void dot_bandwidth(benchmark::State& state)
{
    // Two streams again, this time both of them reads.
    against_copy(state, 2, [](i64 n, const double* x, const double* y) {
        benchmark::DoNotOptimize(threaded::dot(n, x, 1, y, 1));
    });
}

void sizes(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {1000, 10'000, 40'000, 100'000, 1'000'000, 10'000'000}) b->Arg(n);
    settings(b);
    b->Iterations(9);
}
BENCHMARK(axpy<double>)->Apply(sizes);
BENCHMARK(dot<float>)->Apply(sizes);
BENCHMARK(short_dot)->Arg(4)->Arg(64)->Apply(settings);
BENCHMARK(amax<double>)->Apply(sizes);
BENCHMARK(amax<std::complex<float>>)->Apply(sizes);
BENCHMARK(axpy_bandwidth)->Apply(settings);
BENCHMARK(scal_bandwidth)->Apply(settings);
BENCHMARK(dot_bandwidth)->Apply(settings);

}  // namespace
}  // namespace vok::bench
