// Conversions and row sorts of large sparse matrices: all threads against one, and against plain passes
// over the same data.
#include <vok/sparse.h>

#include "grid.hpp"
#include "layer/service/threads.hpp"

namespace vok::bench {
namespace {

constexpr i32 rows = 1000000, row_entries = 10, entries = rows * row_entries;

// Ten entries in each row, at most `reach` columns from the diagonal, in no order.
struct Matrix {
    std::vector<i32> starts, row_indx, columns;
    std::vector<double> values;

    explicit Matrix(i64 reach) : starts(rows + 1), row_indx(entries), columns(entries), values(entries, 1)
    {
        std::mt19937 bits(1);
        for (i32 i = 0; i <= rows; ++i) starts[size_t(i)] = i * row_entries;
        for (i32 k = 0; k < entries; ++k) {
            row_indx[size_t(k)] = k / row_entries;
            const i64 column = k / row_entries + i64(bits() % uint64_t(2 * reach)) - reach;
            columns[size_t(k)] = i32((column + rows) % rows);
        }
    }
};

void reaches(benchmark::internal::Benchmark* b)
{
    for (const i64 reach : {20, 20000, rows / 2}) b->Arg(reach);
    b->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
}

void csr_to_csc(benchmark::State& state)
{
    Matrix m(state.range(0));
    vok_sparse_handle_i4* a;
    vok_sparse_d_create_csr_i4(&a, 0, rows, rows, &m.starts[0], &m.starts[1], m.columns.data(), m.values.data());
    all_against_one(state, [&] {
        vok_sparse_handle_i4* result = nullptr;
        vok_sparse_convert_csc_i4(a, VOK_SPARSE_NON_TRANSPOSE, &result);
        vok_sparse_destroy_i4(result);
    });
    vok_sparse_destroy_i4(a);
}

// The entries listed by rows, or in no order. `passes` is the time on one thread in copies of the three arrays.
void coo_to_csr(benchmark::State& state)
{
    Matrix m(20000);
    std::mt19937 bits(2);
    for (size_t k = size_t(entries); state.range(0) && k > 1; --k) {
        const size_t other = bits() % k;
        std::swap(m.row_indx[k - 1], m.row_indx[other]);
        std::swap(m.columns[k - 1], m.columns[other]);
    }
    vok_sparse_handle_i4* a;
    vok_sparse_d_create_coo_i4(&a, 0, rows, rows, entries, m.row_indx.data(), m.columns.data(), m.values.data());
    const auto convert = [&] {
        vok_sparse_handle_i4* result = nullptr;
        vok_sparse_convert_csr_i4(a, VOK_SPARSE_NON_TRANSPOSE, &result);
        vok_sparse_destroy_i4(result);
    };
    all_against_one(state, convert);
    std::vector<double> one, copy;
    for (int i = 0; i < 5; ++i) {
        const ThreadCap cap(1);
        one.push_back(seconds(convert));
        copy.push_back(seconds([&] {
            vok_sparse_handle_i4* result = nullptr;
            const vok_sparse_descr general = {VOK_SPARSE_GENERAL, 0, 0};
            vok_sparse_copy_i4(a, general, &result);
            vok_sparse_destroy_i4(result);
        }));
    }
    state.counters["passes"] = median(one) / median(copy);
    vok_sparse_destroy_i4(a);
}

// Each run sorts a fresh copy, so the time of the copy, the same on both sides, is in it.
void sort_rows(benchmark::State& state)
{
    Matrix m(state.range(0));
    std::vector<i32> columns(m.columns);
    vok_sparse_handle_i4* a;
    vok_sparse_d_create_csr_i4(&a, 0, rows, rows, &m.starts[0], &m.starts[1], columns.data(), m.values.data());
    std::vector<double> all, one;
    for (auto _ : state) {
        for (auto* times : {&all, &one}) {
            const ThreadCap cap(times == &one ? 1 : 0);
            columns = m.columns;
            times->push_back(seconds([&] { vok_sparse_order_i4(a); }));
        }
        state.SetIterationTime(all.back());
    }
    state.counters["speedup"] = median(one) / median(all);
    vok_sparse_destroy_i4(a);
}

// Full blocks of 4 x 4 to the size and layout of the arguments. `copies` is the time on one thread in copies of the
// matrix.
void reblock(benchmark::State& state)
{
    constexpr i32 lines = 100'000, per_line = 8;
    std::vector<i32> starts{0}, columns;
    for (i32 line = 0; line < lines; ++line) {
        for (i32 k = 0; k < per_line; ++k) columns.push_back(std::min(line / 2 * 2, lines - per_line) + k);
        starts.push_back(i32(columns.size()));
    }
    std::vector<double> values(16 * columns.size(), 1);
    vok_sparse_handle_i4 *a, *result = nullptr;
    vok_sparse_d_create_bsr_i4(&a, 0, VOK_SPARSE_ROW_MAJOR, lines, lines, 4, &starts[0], &starts[1], columns.data(),
                               values.data());
    const auto convert = [&](i64 size, i64 layout) {
        vok_sparse_convert_bsr_i4(a, i32(size), i32(layout), VOK_SPARSE_NON_TRANSPOSE, &result);
        vok_sparse_destroy_i4(result);
    };
    const ThreadCap one(1);
    compare(
        state, "copies", [&] { convert(4, VOK_SPARSE_ROW_MAJOR); }, [&] { convert(state.range(0), state.range(1)); });
    vok_sparse_destroy_i4(a);
}

BENCHMARK(reblock)->Args({8, 101})->Args({2, 101})->Args({4, 102})->Apply(settings);
BENCHMARK(csr_to_csc)->Apply(reaches);
BENCHMARK(coo_to_csr)->Arg(0)->Arg(1)->UseManualTime()->Iterations(5)->Unit(benchmark::kMillisecond);
BENCHMARK(sort_rows)->Apply(reaches);

}  // namespace
}  // namespace vok::bench
