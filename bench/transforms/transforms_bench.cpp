// Fourier transforms and Poisson solves on all threads against one; transpositions against a plain parallel copy of the
// same memory.
#include <vok/poisson.h>

#include <memory>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/service/threads.hpp"
#include "layer/transforms/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

void fourier(benchmark::State& state, const std::vector<i64>& lengths)
{
    // The deleter frees the descriptor when the benchmark returns, after compare() has taken its
    // last reading.
    const std::unique_ptr<vok_dft_descriptor, void (*)(vok_dft_descriptor*)> descriptor(
        vok_dft_create_descriptor(i32(lengths.size()), lengths.data(), 0, VOK_DFT_IN_PLACE, vok_dft_bless_node_thr),
        vok_dft_free_descriptor);
    i64 points = 1;
    for (const i64 length : lengths) points *= length;
    // Each call transforms the output of the one before, and an unscaled transform multiplies the
    // vector's norm by sqrt(points). This factor keeps the norm steady, so the values don't grow
    // over up to 10000 repeats a reading. For 100 x 100 points it is 1/100.
    descriptor->node->user_forward_scale = 1 / std::sqrt(double(points));
    vok_dft_commit_node_d_c2c_md_omp(descriptor->node);
    auto x = test::random_values<std::complex<double>>(points);
    const auto run = [&] { vok_dft_compute_forward_z_par(descriptor.get(), x.data(), nullptr); };
    // Both sides make the same call on the same x. The cap is local to the lambda, so it is gone
    // before the next threaded reading.
    speedup(state, run, [&] {
        const ThreadCap cap(1);
        run();
    });
}

// The cube, the square and the line of 1 << 24 all hold 2^24 points, so only their shape tells
// them apart.
BENCHMARK_CAPTURE(fourier, cube, std::vector<i64>{256, 256, 256})->Apply(settings);
BENCHMARK_CAPTURE(fourier, square, std::vector<i64>{4096, 4096})->Apply(settings);
// 3375 is 3^3 * 5^3 and 5000 is 2^3 * 5^4, which makes 16,875,000 points, nearly as many as in the
// cube.
BENCHMARK_CAPTURE(fourier, odd_square, std::vector<i64>{3375, 5000})->Apply(settings);
BENCHMARK_CAPTURE(fourier, line, std::vector<i64>{1 << 24})->Apply(settings);
BENCHMARK_CAPTURE(fourier, prime_line, std::vector<i64>{1000003})->Apply(settings);
BENCHMARK_CAPTURE(fourier, small_square, std::vector<i64>{100, 100})->Apply(settings);
BENCHMARK_CAPTURE(fourier, short_line, std::vector<i64>{1024})->Apply(settings);

// A cube with zeros on all sides: two transforms there, the systems, and two transforms back.
void poisson(benchmark::State& state)
{
    const i64 n = state.range(0);
    // n intervals have n + 1 points on a side: for n = 256 the grid takes 257^3 = 16,974,593
    // values.
    std::vector<double> diagonal(size_t(n + 1), 2.5), more(diagonal), grid(size_t((n + 1) * (n + 1) * (n + 1)), 1.0);
    std::vector<i64> integers(128);
    for (const int place : {VOK_PDEPL_FIRST, VOK_PDEPL_SECOND}) {
        integers[size_t(place)] = n;
        integers[size_t(place) + 1] = VOK_TRIG_SINE;
    }
    vok_pdepl_thread_params cube{};
    cube.f_d = grid.data();
    cube.diag_3d_a_d = diagonal.data();
    cube.diag_3d_b_d = more.data();
    cube.param_int = integers.data();
    cube.nx = cube.ny = cube.nz = n;
    // The way back undoes the transforms in reverse order, y before x. Nothing refills the grid
    // between calls, so each solve starts from what the last one left there.
    const auto solve = [&] {
        vok_pdepl_d_ft_3d_x_dd(&cube);
        vok_pdepl_d_ft_3d_y_dd(&cube);
        vok_pdepl_d_lu_3d_dd(&cube);
        vok_pdepl_d_inv_ft_3d_y_dd(&cube);
        vok_pdepl_d_inv_ft_3d_x_dd(&cube);
    };
    speedup(state, solve, [&] {
        const ThreadCap cap(1);
        solve();
    });
}

BENCHMARK(poisson)->Arg(256)->Arg(64)->Apply(settings);

template <class T> void copy_in_parallel(const std::vector<T>& from, std::vector<T>& to)
{
    // The number of pieces is fixed, whatever the number of threads. `to` must be at least as long
    // as `from`.
    constexpr i64 pieces = 32;
    run_parallel(pieces, [&](i64 piece) {
        const Slice s = slice_even(i64(from.size()), pieces, piece);
        std::copy_n(from.data() + s.first, s.size, to.data() + s.first);
    });
}

template <class T> void transposition(benchmark::State& state)
{
    const i64 rows = state.range(0), cols = state.range(1), count = state.range(2);
    const auto a = test::random_values<T>(rows * cols * count);
    auto b = a;
    // The counter is the copy's median time over the transposition's: 0.5 means that transposing
    // takes twice as long as copying.
    compare(
        state, "of copy",
        [&] {
            threaded::omatcopy_batch_strided_par('C', 'T', rows, cols, T(1), a.data(), rows, rows * cols, b.data(),
                                                 cols, rows * cols, count);
        },
        [&] { copy_in_parallel(a, b); });
}

template <class T> void transposition_in_place(benchmark::State& state)
{
    const i64 rows = state.range(0), cols = state.range(1), count = state.range(2);
    auto a = test::random_values<T>(rows * cols * count), b = a;
    compare(
        state, "of copy",
        [&] {
            // Each call takes the last one's output as rows x cols again. That fits even when rows
            // and cols differ, since the number of elements stays the same.
            threaded::imatcopy_batch_strided_par('C', 'T', rows, cols, T(1), a.data(), rows, cols, rows * cols, count);
        },
        [&] { copy_in_parallel(a, b); });
}

void matrices(benchmark::internal::Benchmark* b)
{
    // Rows, columns and count. The total stays between 25.6 and 36 million elements while a single
    // matrix shrinks from 9 million to 256.
    b->Args({3000, 3000, 4})
        ->Args({1000, 700, 50})
        ->Args({512, 512, 128})
        ->Args({100, 100, 3000})
        ->Args({16, 16, 100000});
    settings(b);
}

BENCHMARK(transposition<float>)->Apply(matrices);
BENCHMARK(transposition<double>)->Apply(matrices);
BENCHMARK(transposition<std::complex<double>>)->Apply(matrices);
BENCHMARK(transposition_in_place<double>)->Apply(matrices);

}  // namespace
}  // namespace vok::bench
