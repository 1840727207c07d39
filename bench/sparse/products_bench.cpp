// Products with handles on all threads. `of_read` is against threads that only read as many bytes as the plain arrays
// of the matrix and the vectors have; `of_csr` against the same matrix in rows of single entries.
#include <numeric>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/sparse/exported.hpp"
#include "sparse/grid.hpp"

namespace vok::bench {
namespace {

namespace api = sparse::exported;
using api::as;

// Products and solves run through handles made from the arrays of a Grid. `mv` and `mm` go against
// a parallel read of as many bytes, while `blocks` makes a block matrix, converts it to rows and
// runs one routine on both handles. The grid is declared before its handle and outlives it, as the
// handle is made from pointers into it. A hint has to come before `optimize`, and both before the
// timing.
constexpr vok_sparse_descr general{VOK_SPARSE_GENERAL, 0, 0};
constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE;

// The byte count is rounded down to whole words of 8 bytes. With 8 runners the words are cut into
// 32 slices.
template <class Function> void against_read(benchmark::State& state, size_t bytes, Function&& function)
{
    const std::vector<uint64_t> words(bytes / sizeof(uint64_t), 1);
    const i64 pieces = 4 * most_runners();
    compare(state, "of_read", function, [&] {
        run_parallel(pieces, [&](i64 piece) {
            const Slice share = slice_even(i64(words.size()), pieces, piece);
            const uint64_t* const first = words.data() + share.first;
            // Without this the sums would go unused, and the compiler could drop the reads that
            // are to be timed.
            benchmark::DoNotOptimize(std::accumulate(first, first + share.size, uint64_t(0)));
        });
    });
}

// The caller keeps `a` alive and unchanged in size while it uses the handle, and destroys the
// handle itself.
template <class T, class I> sparse::Handle<I>* handle_of(Grid<T, I>& a)
{
    sparse::Handle<I>* handle = nullptr;
    api::create_csr(as<T>, &handle, 0, a.rows(), a.rows(), &a.starts[0], &a.starts[1], a.indx.data(), a.val.data());
    return handle;
}

// No expected calls leave the handle unprepared; 199 ask for slices by place.
template <class T, class I> void mv(benchmark::State& state)
{
    Grid<T, I> a(state.range(0), state.range(1));
    sparse::Handle<I>* const handle = handle_of(a);
    if (state.range(2)) api::set_mv_hint(handle, plain, general, I(state.range(2)));
    api::optimize(handle);
    std::vector<T> x(size_t(a.rows()), T(1)), y = x;
    against_read(state, a.bytes(), [&] { api::mv(as<T>, plain, T(1), handle, general, x.data(), T(0), y.data()); });
    api::destroy(handle);
}

template <class T, class I> void mm(benchmark::State& state)
{
    Grid<T, I> a(state.range(0), state.range(1));
    sparse::Handle<I>* const handle = handle_of(a);
    // The leading dimension is the distance between rows when stored by rows, and between columns
    // otherwise. For side 80 and 8 columns it is 8 or 512000.
    const I n = I(state.range(2)), ld = state.range(3) ? n : a.rows();
    const i32 layout = state.range(3) ? VOK_SPARSE_ROW_MAJOR : VOK_SPARSE_COLUMN_MAJOR;
    std::vector<T> b(size_t(a.rows() * n), T(1)), c = b;
    // `bytes` already counts one column of each vector block, so the other n - 1 are added for
    // both. Side 80 with 8 columns of doubles adds 2 * 512000 * 7 * 8 = 57344000 bytes.
    against_read(state, a.bytes() + 2 * size_t(a.rows() * (n - 1)) * sizeof(T),
                 [&] { api::mm(as<T>, plain, T(1), handle, general, layout, b.data(), n, ld, T(0), c.data(), ld); });
    api::destroy(handle);
}

// The order matters: `blocks` takes everything from `symmetric_columns` on as eight columns, and
// `orders` runs through the range from `product` to `solve_columns`.
enum Routine { product, eight_columns, symmetric_product, solve, symmetric_columns, solve_columns };

// A grid with a full block for each of its entries.
template <class T> void blocks(benchmark::State& state)
{
    const i32 order = i32(state.range(0)), base = i32(state.range(1)), routine = i32(state.range(2));
    // The grid shrinks as the blocks grow: order 2 gives side 24, order 11 gives side 9.
    Grid<T, i32> a(36 / order + 6, 27);
    std::vector<T> values;
    for (const T value : a.val)
        for (i32 k = 0; k < order * order; ++k) values.push_back(k % (order + 1) ? T(-0.001) : value);
    for (auto* indices : {&a.indx, &a.starts})
        for (i32& index : *indices) index += base;
    // The base also chooses the layout, so the two vary together: zero-based with rows, one-based
    // with columns.
    const i32 layout = base ? VOK_SPARSE_COLUMN_MAJOR : VOK_SPARSE_ROW_MAJOR, m = a.rows() * order;
    sparse::Handle<i32>*by_blocks = nullptr, *by_rows = nullptr;
    api::create_bsr(as<T>, &by_blocks, base, layout, a.rows(), a.rows(), order, &a.starts[0], &a.starts[1],
                    a.indx.data(), values.data());
    api::convert_csr(by_blocks, plain, &by_rows);
    // Room for eight columns whatever the routine; those with one column use the first m numbers.
    std::vector<T> x(size_t(8 * m), T(1)), y = x;
    const auto run = [&](const sparse::Handle<i32>* handle) {
        const bool solves = routine == solve || routine == solve_columns;
        const vok_sparse_descr lower{solves ? VOK_SPARSE_TRIANGULAR : VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER,
                                     VOK_SPARSE_NON_UNIT};
        const vok_sparse_descr descr = routine == product || routine == eight_columns ? general : lower;
        const i32 n = routine == eight_columns || routine >= symmetric_columns ? 8 : 1, ld = base ? m : n;
        // A solve with one column goes through `trsm` as well, with n = 1.
        if (solves)
            api::trsm(as<T>, plain, T(1), handle, descr, layout, x.data(), n, ld, y.data(), ld);
        else if (n > 1)
            api::mm(as<T>, plain, T(1), handle, descr, layout, x.data(), n, ld, T(0), y.data(), ld);
        else
            api::mv(as<T>, plain, T(1), handle, descr, x.data(), T(0), y.data());
    };
    compare(
        state, "of_csr", [&] { run(by_blocks); }, [&] { run(by_rows); });
    api::destroy(by_blocks);
    api::destroy(by_rows);
}

void grids(benchmark::internal::Benchmark* b)
{
    for (const i64 calls : {0, 1000, 199}) b->Args({150, 7, calls})->Args({100, 27, calls})->Args({24, 27, calls});
    settings(b->ArgNames({"side", "neighbours", "calls"}));
}

void columns(benchmark::internal::Benchmark* b)
{
    settings(b->ArgsProduct({{80}, {7, 27}, {8, 32}, {0, 1}})->ArgNames({"side", "neighbours", "columns", "by_rows"}));
}

void orders(benchmark::internal::Benchmark* b)
{
    // The dense range includes both ends, so this makes 5 * 2 * 6 = 60 cases.
    b->ArgsProduct({{2, 3, 4, 8, 11}, {0, 1}, benchmark::CreateDenseRange(product, solve_columns, 1)});
    settings(b->ArgNames({"order", "base", "routine"}));
}

BENCHMARK(mv<double, i32>)->Apply(grids);
BENCHMARK(mv<double, i64>)->Apply(grids);
BENCHMARK(mv<float, i32>)->Apply(grids);
BENCHMARK(mv<std::complex<double>, i32>)->Apply(grids);
BENCHMARK(mm<double, i32>)->Apply(columns);
BENCHMARK(mm<float, i64>)->Apply(columns);
BENCHMARK(blocks<double>)->Apply(orders);
BENCHMARK(blocks<std::complex<double>>)->Apply(orders);

}  // namespace
}  // namespace vok::bench
