// Sums and products of sparse matrices: all threads against one.
#include <vok/core_service.h>
#include <vok/sparse_arithmetic.h>

#include "common/array.hpp"
#include "grid.hpp"

namespace vok::bench {
namespace {

// A grid with 7 or 27 entries in a row, or with 16 the same number of entries anywhere.
struct Matrix : Grid<double, i32> {
    vok_sparse_handle_i4* handle = nullptr;

    // For 16 entries a row the grid with 27 is built first, and scatter() then reuses its arrays.
    explicit Matrix(const benchmark::State& state) : Grid(state.range(0), state.range(1) == 7 ? 7 : 27)
    {
        // Has to come before the handle is created, which is given these arrays.
        if (state.range(1) == 16) scatter();
        vok_sparse_d_create_csr_i4(&handle, 0, rows(), rows(), &starts[0], &starts[1], indx.data(), val.data());
    }
    ~Matrix() { vok_sparse_destroy_i4(handle); }

    // Writes over the grid's arrays without resizing them, so 16 entries for each row must fit. A
    // grid of side s with 27 entries in an inner row, and none beyond its edges, has (3s - 2)^3:
    // 64000 for side 14, where 16 * 2744 = 43904 are needed. The values stay as they were.
    void scatter()
    {
        // The fixed seed gives the same pattern in every run.
        std::mt19937 bits(1);
        for (size_t row = 0; row < size_t(rows()); ++row) {
            starts[row + 1] = starts[row] + 16;
            const auto first = indx.begin() + starts[row];
            // Columns are drawn independently, so one may occur twice in a row.
            std::generate_n(first, 16, [&] { return i32(bits() % uint32_t(rows())); });
            // Puts the columns of the row in ascending order.
            std::sort(first, first + 16);
        }
    }
};

// The five arguments that describe a matrix: index base, values, columns, and the starts and ends
// of the rows. The ends are the starts shifted by one.
#define ARRAYS(a) 0, a.val.data(), a.indx.data(), &a.starts[0], &a.starts[1]

void square(benchmark::State& state)
{
    const Matrix a(state);
    const i32 n = a.rows();
    // One more entry than rows, so that the last one gives the length of the result.
    Array<i32> starts(size_t(n) + 1), columns;
    Array<double> values;
    all_against_one(state, [&] {
        i64 length;
        i32 threads, *work;
        // The number of threads returned here must go unchanged to both stages below, along with
        // the workspace allocated for it.
        vok_sparse_csr__g_n_spmm_set_workspace_len_i4(1000, n, 0, &length, &threads);
        vok_sparse_csr__g_n_spmm_allocate_workspace_i4(length, &work);
        // The first stage fills only the row starts; columns and values can't be sized before it
        // is done.
        vok_sparse_d_csr__g_n_spmm_compute_nnz_i4(n, n, ARRAYS(a), ARRAYS(a), 0, starts.data(), threads, work);
        // As indices count from zero, the last start is the number of entries.
        columns.resize(size_t(starts.back()));
        values.resize(columns.size());
        vok_sparse_d_csr__g_n_spmm_finalize_i4(n, n, ARRAYS(a), ARRAYS(a), 0, values.data(), columns.data(),
                                               starts.data(), 0, threads, work, VOK_SPARSE_FINALIZE_PRODUCT);
        vok_sparse_csr__g_n_spmm_deallocate_workspace_i4(&work);
    });
}

// A grid is its own transpose.
template <bool triple> void symmetric(benchmark::State& state)
{
    const Matrix a(state);
    // Describes the middle matrix of the triple product: symmetric, with its lower triangle to be
    // read.
    const vok_sparse_descr lower{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    all_against_one(state, [&] {
        // The routine allocates the result itself, so each run starts from null pointers and frees
        // what it got.
        double* values = nullptr;
        i32 *columns = nullptr, *starts = nullptr;
        if (triple)
            vok_sparse_d_csr__g_n_sypr_i4(VOK_SPARSE_WHOLE_PRODUCT, VOK_SPARSE_NON_TRANSPOSE, a.rows(), a.rows(),
                                          ARRAYS(a), ARRAYS(a), &lower, a.handle, 0, &values, &columns, &starts);
        else
            vok_sparse_d_csr__g_n_syrk_i4(VOK_SPARSE_WHOLE_PRODUCT, VOK_SPARSE_NON_TRANSPOSE, a.rows(), a.rows(),
                                          ARRAYS(a), ARRAYS(a), 0, &values, &columns, &starts);
        for (void* array : std::initializer_list<void*>{values, columns, starts}) vok_serv_free(array);
    });
}

void add(benchmark::State& state)
{
    const Matrix a(state);
    all_against_one(state, [&] {
        vok_sparse_handle_i4* sum = nullptr;
        // Adds twice the transpose of a to a. For a grid both terms have the same pattern; for the
        // scattered matrix they differ and the rows have to be merged.
        vok_sparse_d_add_i4(VOK_SPARSE_TRANSPOSE, a.handle, 2, a.handle, &sum);
        vok_sparse_destroy_i4(sum);
    });
}

enum DenseProduct { sp2md, syrkd, syrkd_transposed, syprd };

template <DenseProduct which> void dense(benchmark::State& state)
{
    const Matrix a(state);
    const i32 n = a.rows(), plain = VOK_SPARSE_NON_TRANSPOSE, layout = VOK_SPARSE_ROW_MAJOR;
    const vok_sparse_descr general{VOK_SPARSE_GENERAL, 0, VOK_SPARSE_NON_UNIT};
    // Dense n by n arrays, which is why the sides are small: side 14 gives 2744 rows and about 60
    // MB for each array, while side 50 would need 125 GB.
    Array<double> b(size_t(n) * size_t(n), 1), c = b;
    all_against_one(state, [&] {
        // The results are multiplied by zero before the product is added, so c needs no reset
        // between runs.
        if (which == sp2md)
            vok_sparse_d_sp2md_i4(plain, general, a.handle, plain, general, a.handle, 1, 0, c.data(), layout, n);
        else if (which == syprd)
            vok_sparse_d_syprd_i4(plain, a.handle, b.data(), layout, n, 1, 0, c.data(), layout, n);
        else
            vok_sparse_d_syrkd_i4(which == syrkd ? plain : VOK_SPARSE_TRANSPOSE, a.handle, 1, 0, c.data(), layout, n);
    });
}

// The arguments are the side of the grid and the entries in a row.
BENCHMARK(square)->Args({80, 7})->Args({50, 27})->Args({50, 16})->Apply(settings);
// The symmetric products are given grids only, since a scattered matrix is not its own transpose.
BENCHMARK(symmetric<true>)->Name("sypr")->Args({60, 7})->Apply(settings);
BENCHMARK(symmetric<false>)->Name("syrk")->Args({50, 27})->Apply(settings);
BENCHMARK(add)->Args({80, 7})->Args({50, 16})->Apply(settings);
BENCHMARK(dense<sp2md>)->Name("sp2md")->Args({14, 16})->Apply(settings);
BENCHMARK(dense<syrkd>)->Name("syrkd")->Args({14, 16})->Apply(settings);
BENCHMARK(dense<syrkd_transposed>)->Name("syrkd_transposed")->Args({14, 16})->Apply(settings);
BENCHMARK(dense<syprd>)->Name("syprd")->Args({14, 16})->Apply(settings);

}  // namespace
}  // namespace vok::bench
