// k sequences of plane rotations against the core's kernel for one sequence, called k times on one thread.
#include <vok/core_lapack.h>

#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

template <class T, char side> void rotate(benchmark::State& state)
{
    const i64 n = state.range(0), k = state.range(1);
    // Sequence j has its cosines in column 2j and its sines in column 2j + 1, each n long: with n
    // = 100, those of sequence 3 begin at 600 and 700.
    std::vector<T> cs(size_t(2 * k * n)), a = test::random_values<T>(n * n);
    for (i64 j = 0; j < k; ++j)
        for (i64 i = 0; i < n; ++i) {
            // Cosine and sine of one angle make a true rotation, so a keeps its size although
            // every call changes it in place.
            cs[size_t(i + 2 * j * n)] = std::cos(T(i + j));
            cs[size_t(i + (2 * j + 1) * n)] = std::sin(T(i + j));
        }
    T* const none = nullptr;
    speedup(
        state, [&] { threaded::lasr3(side, 'V', 'F', n, n, k, cs.data(), n, a.data(), n, none, none, none); },
        [&] {
            // The sequences must go in this order, as each works on the result of the one before.
            for (i64 j = 0; j < k; ++j)
                core::lasr(side, 'V', 'F', n, n, &cs[size_t(2 * j * n)], &cs[size_t((2 * j + 1) * n)], a.data(), n);
        });
}

void sizes(benchmark::internal::Benchmark* b)
{
    for (const i64 n : {20, 100, 500, 1500}) b->Args({n, 1})->Args({n, 32});
    settings(b);
}

BENCHMARK(rotate<double, 'L'>)->Apply(sizes);
BENCHMARK(rotate<double, 'R'>)->Apply(sizes);
BENCHMARK(rotate<float, 'R'>)->Apply(sizes);

}  // namespace
}  // namespace vok::bench
