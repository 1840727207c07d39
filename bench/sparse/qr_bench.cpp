// The three steps of a sparse least-squares problem, the gradient on a square grid: all threads against one.
#include <vok/sparse_qr.h>

#include "layer/service/threads.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// A tall system with three rows for each grid point is built once, and one of its steps is then
// timed over and over on the same handle. `qr` gets that step as a member pointer. It first sets
// the hint, reorders and factorizes, in this order, so that a timed factorization has its ordering
// and a timed solve its factors.
constexpr vok_sparse_descr general = {VOK_SPARSE_GENERAL, 0, 0};

// For each point its differences to two neighbours, and the point itself.
struct Gradient {
    std::vector<i32> starts = {0}, columns;
    std::vector<double> values, b, x;
    vok_sparse_handle_i4* a = nullptr;

    explicit Gradient(i32 side) : x(side * side)
    {
        const auto add = [&](i32 column, double value) {
            columns.push_back(column);
            values.push_back(value);
        };
        // Point j gets rows 3j to 3j + 2. For side 40 and j = 0 they hold 0.1 in column 0, then -1
        // and 1 in columns 0 and 1, then -1 and 1 in columns 0 and 40.
        for (i32 j = 0; j < side * side; ++j)
            for (const i32 step : {0, 1, side}) {
                add(j, step ? -1 : 0.1);
                // Testing `step` first avoids a division by zero. The quotient is the place along
                // the step's direction: for side 40 and j = 39, step 1 gives 39, so the row keeps
                // its -1 alone, while step 40 gives 0 and adds column 79.
                if (step && j / step % side < side - 1) add(j + step, 1);
                starts.push_back(i32(columns.size()));
            }
        b = test::random_values<double>(3 * side * side);
        vok_sparse_d_create_csr_i4(&a, 0, i32(b.size()), i32(x.size()), &starts[0], &starts[1], columns.data(),
                                   values.data());
    }
    ~Gradient() { vok_sparse_destroy_i4(a); }

    void reorder() { vok_sparse_qr_reorder_i4(a, &general); }
    void factorize() { vok_sparse_d_qr_factorize_i4(a, nullptr); }
    void solve()
    {
        vok_sparse_d_qr_solve_i4(VOK_SPARSE_NON_TRANSPOSE, a, nullptr, VOK_SPARSE_COLUMN_MAJOR, 1, x.data(), 0,
                                 b.data(), 0);
    }
};

void qr(benchmark::State& state, void (Gradient::*step)(), i32 hint)
{
    Gradient problem(i32(state.range(0)));
    vok_sparse_set_qr_hint_i4(problem.a, hint);
    problem.reorder();
    problem.factorize();
    const auto run = [&] { (problem.*step)(); };
    speedup(state, run, [&] {
        const ThreadCap one(1);
        run();
    });
}

void sides(benchmark::internal::Benchmark* b) { settings(b->Arg(40)->Arg(400)); }

BENCHMARK_CAPTURE(qr, reorder, &Gradient::reorder, 0)->Apply(sides);
BENCHMARK_CAPTURE(qr, factorize, &Gradient::factorize, 0)->Apply(sides);
BENCHMARK_CAPTURE(qr, factorize_tolerant, &Gradient::factorize, 1)->Apply(sides);
BENCHMARK_CAPTURE(qr, solve, &Gradient::solve, 0)->Apply(sides);

}  // namespace
}  // namespace vok::bench
