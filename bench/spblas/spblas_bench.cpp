// Sparse products and solves on one thread, against the memory's speed: `of_copy` is the share of the bandwidth
// that a plain copy gets. With several columns, `speedup` is against one column at a time.
#include <cstring>

#include "layer/spblas/threaded.hpp"
#include "sparse/grid.hpp"

namespace vok::bench {
namespace {

template <class Function> void against_copy(benchmark::State& state, size_t bytes, Function&& function)
{
    std::vector<char> from(bytes / 2, 1), to(bytes / 2);
    compare(state, "of_copy", function, [&] {
        std::memcpy(to.data(), from.data(), from.size());
        benchmark::ClobberMemory();
    });
}

template <class T, class I> void vector_product(benchmark::State& state)
{
    const Grid<T, I> a(state.range(0), state.range(1));
    const I m = a.rows();
    const std::vector<T> x(size_t(m), T(1));
    std::vector<T> y(static_cast<size_t>(m));
    const char* const descr = state.range(2) ? "SLNC" : "GLNC";
    against_copy(state, a.bytes(), [&] {
        threaded::csrmv('N', m, m, T(1), descr, a.val.data(), a.indx.data(), a.starts.data(), a.starts.data() + 1,
                        x.data(), T(0), y.data());
    });
}

template <class T, class I> void triangular_solve(benchmark::State& state)
{
    const Grid<T, I> a(state.range(0), state.range(1));
    const I m = a.rows();
    const std::vector<T> x(size_t(m), T(1));
    std::vector<T> y(static_cast<size_t>(m));
    against_copy(state, a.bytes(), [&] {
        threaded::csrsv(state.range(2) ? 'T' : 'N', m, T(1), "TLNC", a.val.data(), a.indx.data(), a.starts.data(),
                        a.starts.data() + 1, x.data(), y.data());
    });
}

template <class T, class I> void several_columns(benchmark::State& state)
{
    const Grid<T, I> a(state.range(0), state.range(1));
    const I m = a.rows(), n = I(state.range(2));
    const bool by_rows = state.range(3);
    const std::vector<T> b(size_t(m) * size_t(n), T(1));
    std::vector<T> c(b.size());
    // Only the index base makes the difference between the layouts.
    std::vector<I> indx = a.indx, starts = a.starts;
    if (!by_rows)
        for (auto* indices : {&indx, &starts})
            for (I& index : *indices) ++index;
    const I ld = by_rows ? n : m;
    speedup(
        state,
        [&] {
            threaded::csrmm('N', m, n, m, T(1), by_rows ? "GLNC" : "GLNF", a.val.data(), indx.data(), starts.data(),
                            starts.data() + 1, b.data(), ld, T(0), c.data(), ld);
        },
        [&] {
            for (i64 j = 0; j < n; ++j)
                threaded::csrmv('N', m, m, T(1), "GLNC", a.val.data(), a.indx.data(), a.starts.data(),
                                a.starts.data() + 1, &b[size_t(j * m)], T(0), &c[size_t(j * m)]);
        });
}

void grids(benchmark::internal::Benchmark* b)
{
    for (const i64 last : {0, 1}) b->Args({180, 7, last})->Args({110, 27, last});
    settings(b);
}

void columns(benchmark::internal::Benchmark* b)
{
    for (const i64 by_rows : {0, 1}) b->Args({100, 7, 8, by_rows})->Args({70, 27, 8, by_rows});
    settings(b);
}

BENCHMARK(vector_product<double, i32>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(vector_product<double, i64>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(vector_product<float, i32>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(vector_product<std::complex<double>, i64>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(triangular_solve<double, i64>)->Apply(grids)->ArgNames({"side", "neighbours", "transposed"});
BENCHMARK(several_columns<double, i64>)->Apply(columns)->ArgNames({"side", "neighbours", "columns", "by_rows"});

}  // namespace
}  // namespace vok::bench
