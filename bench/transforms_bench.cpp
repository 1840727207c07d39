// Transpositions against a plain parallel copy of the same memory.
#include "common/parallel.hpp"
#include "common/split.hpp"
#include "support.hpp"
#include "transforms/threaded.hpp"

namespace vok::bench {
namespace {

template <class T> void copy_in_parallel(const std::vector<T>& from, std::vector<T>& to)
{
    // Slices are taken of the whole vector, without regard to where one matrix ends, so this is a
    // bare copy even for a batch of small matrices.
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
    // The copy gives b its size and has its memory written to before the first reading.
    auto b = a;
    compare(
        state, "of copy",
        [&] {
            // The matrices lie by columns without gaps: the leading dimension is rows in a and
            // cols in b, and the next matrix starts rows * cols elements on.
            threaded::omatcopy_batch_strided_par('C', 'T', rows, cols, T(1), a.data(), rows, rows * cols, b.data(),
                                                 cols, rows * cols, count);
        },
        [&] { copy_in_parallel(a, b); });
}

template <class T> void transposition_in_place(benchmark::State& state)
{
    const i64 rows = state.range(0), cols = state.range(1), count = state.range(2);
    // b is only the target of the copy; the transposition works within a.
    auto a = test::random_values<T>(rows * cols * count), b = a;
    compare(
        state, "of copy",
        [&] {
            threaded::imatcopy_batch_strided_par('C', 'T', rows, cols, T(1), a.data(), rows, cols, rows * cols, count);
        },
        [&] { copy_in_parallel(a, b); });
}

void matrices(benchmark::internal::Benchmark* b)
{
    b->Args({3000, 3000, 4})
        ->Args({1000, 700, 50})
        ->Args({512, 512, 128})
        ->Args({100, 100, 3000})
        ->Args({16, 16, 100000});
    // compare() hands its times over with SetIterationTime, which counts only with the manual time
    // that settings() turns on.
    settings(b);
}

BENCHMARK(transposition<float>)->Apply(matrices);
BENCHMARK(transposition<double>)->Apply(matrices);
BENCHMARK(transposition<std::complex<double>>)->Apply(matrices);
BENCHMARK(transposition_in_place<double>)->Apply(matrices);

}  // namespace
}  // namespace vok::bench
