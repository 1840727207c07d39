// Batches of small products against a loop over single calls.
#include <vok/blas_batch.h>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Multiplies a batch of square matrices with one strided batch call and, as the reference, with a
// loop of threaded::gemm calls on the same operands. The matrices lie end to end, so product i
// starts at entry i * stride. Beta is zero, so both ways can write to the same c without an
// earlier run entering the result.
void products(benchmark::State& state)
{
    const i64 n = state.range(0), size = state.range(1), stride = n * n;
    const auto a = test::random_values<double>(stride * size, 1), b = test::random_values<double>(stride * size, 2);
    std::vector<double> c(size_t(stride * size));
    const double one = 1, zero = 0;
    compare(
        state, "to_single_calls",
        [&] {
            vok_blas_dgemm_batch_strided("N", "N", &n, &n, &n, &one, a.data(), &n, &stride, b.data(), &n, &stride,
                                         &zero, c.data(), &n, &stride, &size);
        },
        [&] {
            for (i64 i = 0; i < size; ++i)
                threaded::gemm('N', 'N', n, n, n, one, &a[size_t(i * stride)], n, &b[size_t(i * stride)], n, zero,
                               &c[size_t(i * stride)], n);
        });
}

void cases(benchmark::internal::Benchmark* b)
{
    // The largest case, 1000 products of order 200, takes 40,000,000 doubles or 320 MB in each of
    // the three arrays.
    for (const i64 n : {4, 16, 64, 200})
        for (const i64 size : {10, 1000}) b->Args({n, size});
    settings(b);
    b->Iterations(9);
}
BENCHMARK(products)->Apply(cases);

}  // namespace
}  // namespace vok::bench
