// The smallest eigenvalues of grids with their vectors, against the same call on one thread.
#include <vok/sparse_eigen.h>

#include "../../tests/sparse/spectra.hpp"
#include "layer/service/threads.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// A test problem with known values goes into handles, and one call that finds its smallest
// eigenvalues or singular values is timed. `smallest` picks the routine from the shape of the
// problem, so the cases at the end name a grid, a side, a count and a method. A Matrix keeps the
// arrays and the handle made from pointers into them together. The same lambda runs on both sides,
// the second time under a cap of one thread, and checks its result on each run.
struct Matrix {
    test::Rows<double, i32> rows;
    vok_sparse_handle_i4* handle = nullptr;

    explicit Matrix(const test::Entries& a) : rows(a, 0, [](i64, i64) { return true; })
    {
        // A problem without a second matrix leaves `handle` null here, which `smallest` reads as
        // not generalized.
        if (a.rows == 0) return;
        vok_sparse_d_create_csr_i4(&handle, 0, i32(a.rows), i32(a.cols), &rows.starts[0], &rows.starts[1],
                                   rows.columns.data(), rows.values.data());
    }
    ~Matrix() { vok_sparse_destroy_i4(handle); }
};

void smallest(benchmark::State& state, test::Spectrum (*grid)(i64, i64), i64 side, i32 count, i32 method)
{
    const test::Spectrum problem = grid(side, side);
    const Matrix a(problem.a), b(problem.b);
    const vok_sparse_descr general{VOK_SPARSE_GENERAL, 0, 0};
    // One vector of `cols` numbers for each value: the singular value call asks for right vectors,
    // whose length is the number of columns.
    std::vector<double> e(static_cast<size_t>(count)), res(e), x(size_t(problem.a.cols * count));
    const auto solve = [&] {
        i32 pm[VOK_EV_PARAMETERS] = {}, k = 0;
        pm[VOK_EV_DIGITS] = 9;
        pm[VOK_EV_METHOD] = method;
        pm[VOK_EV_VECTORS] = 1;
        if (b.handle)
            vok_sparse_d_gv_i4("S", pm, a.handle, general, b.handle, general, count, &k, e.data(), x.data(),
                               res.data());
        else if (problem.a.rows == problem.a.cols)
            vok_sparse_d_ev_i4("S", pm, a.handle, general, count, &k, e.data(), x.data(), res.data());
        else
            vok_sparse_d_svd_i4("S", "R", pm, a.handle, general, count, &k, e.data(), nullptr, x.data(), res.data());
        // The comparison is negated so that a NaN fails too: `NaN < 1e-8` is false. Of the values
        // only the last one asked for is compared, so for a count of 10 it is `e[9]` with
        // `values[9]`.
        if (k != count || !(std::abs(e.back() - problem.values[e.size() - 1]) < 1e-8))
            state.SkipWithError("wrong values");
    };
    speedup(state, solve, [&] {
        const ThreadCap cap(1);
        solve();
    });
}

void once(benchmark::internal::Benchmark* benchmark)
{
    benchmark->Apply(settings)->Iterations(1)->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(smallest, krylov_ev_10_of_200x200, test::laplacian, 200, 10, VOK_EV_KRYLOV)->Apply(once);
BENCHMARK_CAPTURE(smallest, krylov_gv_10_of_100x100, test::finite_elements, 100, 10, VOK_EV_KRYLOV)->Apply(once);
BENCHMARK_CAPTURE(smallest, krylov_svd_10_of_200x200, test::gradient, 200, 10, VOK_EV_KRYLOV)->Apply(once);
BENCHMARK_CAPTURE(smallest, feast_ev_100_of_80x80, test::laplacian, 80, 100, VOK_EV_FEAST)->Apply(once);
BENCHMARK_CAPTURE(smallest, feast_gv_100_of_80x80, test::finite_elements, 80, 100, VOK_EV_FEAST)->Apply(once);
BENCHMARK_CAPTURE(smallest, feast_svd_30_of_50x50, test::gradient, 50, 30, VOK_EV_FEAST)->Apply(once);

}  // namespace
}  // namespace vok::bench
