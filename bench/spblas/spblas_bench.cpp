// Sparse products and solves on one thread, against the memory's speed: `of_copy` is the share of the bandwidth
// that a plain copy gets. With several columns, `speedup` is against one column at a time. `of_csr` is against the
// same matrix in compressed rows.
#include <cstring>

#include "layer/spblas/threaded.hpp"
#include "sparse/grid.hpp"

namespace vok::bench {
namespace {

// Kernels that take raw arrays are timed, each against a baseline that puts its speed in
// proportion. Products with one vector and triangular solves go against a memcpy through
// `against_copy`; the others go against a second kernel, or against the same one with less to do.
// Apart from the skyline, the matrices come from Grid, whose indices are zero-based and are
// shifted where a call needs them from one. The benchmark arguments pick the size, the form and
// the layout.
template <class Function> void against_copy(benchmark::State& state, size_t bytes, Function&& function)
{
    // Half the bytes are read and half written, so the copy moves `bytes` in total.
    std::vector<char> from(bytes / 2, 1), to(bytes / 2);
    compare(state, "of_copy", function, [&] {
        std::memcpy(to.data(), from.data(), from.size());
        // Makes the compiler treat the copied bytes as used; otherwise it could drop the copy.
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
        // Row i lies between `starts[i]` and `starts[i + 1]`, so one array passed twice, the
        // second time one further on, gives the row begins and ends.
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
        // The grid stores both halves, and the descriptor selects the lower triangle with its
        // diagonal. With 'T' the solve runs from the last row to the first.
        threaded::csrsv(state.range(2) ? 'T' : 'N', m, T(1), "TLNC", a.val.data(), a.indx.data(), a.starts.data(),
                        a.starts.data() + 1, x.data(), y.data());
    });
}

// The values are also places in the string of `diagonals`, so their order must match it.
enum Form { plain, transposed, symmetric, diagonal };

template <class T, class I> void several_columns(benchmark::State& state)
{
    const Grid<T, I> a(state.range(0), state.range(1));
    const I m = a.rows(), n = I(state.range(2));
    const bool by_rows = state.range(3);
    const char operation = state.range(4) == transposed ? 'T' : 'N', kind = state.range(4) == symmetric ? 'S' : 'G';
    const char descr[] = {kind, 'L', 'N', by_rows ? 'C' : 'F'}, of_vector[] = {kind, 'L', 'N', 'C'};
    const std::vector<T> b(size_t(m) * size_t(n), T(1));
    std::vector<T> c(b.size());
    // Only the index base makes the difference between the layouts.
    std::vector<I> indx = a.indx, starts = a.starts;
    // The shift works on copies, as the calls with one column still read the zero-based arrays of
    // `a`.
    if (!by_rows)
        for (auto* indices : {&indx, &starts})
            for (I& index : *indices) ++index;
    const I ld = by_rows ? n : m;
    speedup(
        state,
        [&] {
            threaded::csrmm(operation, m, n, m, T(1), descr, a.val.data(), indx.data(), starts.data(),
                            starts.data() + 1, b.data(), ld, T(0), c.data(), ld);
        },
        [&] {
            // Here the columns lie one after another for both layouts. This needs no conversion of
            // `b`, since all its numbers are 1. j is 64 bits wide, and so is `j * m`.
            for (i64 j = 0; j < n; ++j)
                threaded::csrmv(operation, m, m, T(1), of_vector, a.val.data(), a.indx.data(), a.starts.data(),
                                a.starts.data() + 1, &b[size_t(j * m)], T(0), &c[size_t(j * m)]);
        });
}

template <class T> void diagonals(benchmark::State& state)
{
    const Grid<T, i32> a(state.range(0), 27);
    const i32 m = a.rows(), side = i32(state.range(0)), count = 27;
    std::vector<i32> distances;
    // A neighbour's distance from the diagonal in the numbering of the grid. For side 12 they run
    // from -157 at p = 0 through 0 at p = 13 to 157 at p = 26.
    for (i32 p = 0; p < count; ++p) distances.push_back(p % 3 - 1 + side * (p / 3 % 3 - 1 + side * (p / 9 - 1)));
    // The diagonals are filled over their full length, also where a point at the edge has no
    // neighbour, so this matrix holds somewhat more than the rows it is compared with.
    std::vector<T> values(size_t(m) * count, T(0.5)), x(size_t(m), T(1)), y = x;
    const char operation = state.range(1) == transposed ? 'T' : 'N';
    // Plain and transposed both take 'G', as the operation tells them apart; the symmetric form
    // takes 'S' and the diagonal one 'D'.
    const char descr[] = {"GGSD"[state.range(1)], 'L', 'N', 'C'};
    compare(
        state, "of_csr",
        [&] {
            threaded::diamv(operation, m, m, T(1), descr, values.data(), m, distances.data(), count, x.data(), T(0),
                            y.data());
        },
        [&] {
            threaded::csrmv(operation, m, m, T(1), descr, a.val.data(), a.indx.data(), a.starts.data(),
                            a.starts.data() + 1, x.data(), T(0), y.data());
        });
}

// A product with the diagonal of a skyline, against that with a skyline that has nothing else.
void skyline_diagonal(benchmark::State& state)
{
    const i32 m = 2000;
    std::vector<i32> starts{0}, alone{0};
    for (i32 row = 1; row <= m; ++row) {
        // A row holds at most the given width and no more than its own number. Width 30 gives 1,
        // 2, up to 29 entries, then 30 in each later row: 435 + 1971 * 30 = 59565 in all.
        starts.push_back(starts.back() + std::min(row, i32(state.range(0))));
        alone.push_back(row);
    }
    std::vector<double> values(size_t(starts.back()), 0.5), x(m, 1), y = x;
    // Both sides use the same `values`; with `alone` just the first 2000 of them belong to the
    // matrix.
    const auto run = [&](const i32* pntr) {
        threaded::skymv('N', m, m, 1.0, "DLNF", values.data(), pntr, x.data(), 0.0, y.data());
    };
    compare(
        state, "of_diagonal", [&] { run(starts.data()); }, [&] { run(alone.data()); });
}

// The call that counts the entries of a matrix's square, against the one that then computes them.
void counting(benchmark::State& state)
{
    Grid<double, i32> a(state.range(0), 27);
    for (auto* indices : {&a.indx, &a.starts})
        for (i32& index : *indices) ++index;
    // Two steps on the grid reach up to two points away in each direction, so a row of the square
    // has at most 5 * 5 * 5 = 125 entries. Side 24 gives room for 13824 * 125 = 1728000.
    const i32 m = a.rows(), most = 125 * m;
    std::vector<double> c(static_cast<size_t>(most));
    std::vector<i32> jc(c.size()), ic(a.starts.size());
    // Request 1 fills the row starts in `ic`, and request 2 relies on them to place columns and
    // values, so the counting has to come first.
    const auto run = [&](i32 request) {
        i32 info;
        threaded::csrmultcsr('N', request, 0, m, m, m, a.val.data(), a.indx.data(), a.starts.data(), a.val.data(),
                             a.indx.data(), a.starts.data(), c.data(), jc.data(), ic.data(), &most, &info);
    };
    compare(
        state, "of_product", [&] { run(1); }, [&] { run(2); });
}

void forms(benchmark::internal::Benchmark* b)
{
    settings(b->ArgsProduct({{12, 80}, {plain, transposed, symmetric, diagonal}})->ArgNames({"side", "form"}));
}

void grids(benchmark::internal::Benchmark* b)
{
    // The last argument means symmetric to `vector_product` and transposed to `triangular_solve`.
    for (const i64 last : {0, 1}) b->Args({180, 7, last})->Args({110, 27, last});
    settings(b);
}

void columns(benchmark::internal::Benchmark* b)
{
    for (const i64 by_rows : {0, 1}) b->Args({100, 7, 8, by_rows, plain})->Args({70, 27, 8, by_rows, plain});
    // The small grid runs through the forms, the large ones above only the plain one. `diagonal`
    // is left out because `several_columns` has no case for it and would treat it as plain.
    b->ArgsProduct({{16}, {27}, {3, 8, 64}, {0, 1}, {plain, transposed, symmetric}});
    settings(b);
}

BENCHMARK(vector_product<double, i32>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(vector_product<double, i64>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(vector_product<float, i32>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(vector_product<std::complex<double>, i64>)->Apply(grids)->ArgNames({"side", "neighbours", "symmetric"});
BENCHMARK(triangular_solve<double, i64>)->Apply(grids)->ArgNames({"side", "neighbours", "transposed"});
BENCHMARK(several_columns<double, i64>)->Apply(columns)->ArgNames({"side", "neighbours", "columns", "by_rows", "form"});
BENCHMARK(diagonals<double>)->Apply(forms);
BENCHMARK(diagonals<std::complex<float>>)->Apply(forms);
BENCHMARK(skyline_diagonal)->Arg(30)->ArgName("width")->Apply(settings);
BENCHMARK(counting)->Arg(24)->ArgName("side")->Apply(settings);

}  // namespace
}  // namespace vok::bench
