// What the library is for, in one table: routines on one thread and on all, with the result checked.
#include <vok/blas.h>
#include <vok/lapack.h>
#include <vok/service.h>
#include <vok/solver.h>
#include <vok/sparse.h>
#include <vok/transforms.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <complex>
#include <cstdio>
#include <functional>
#include <random>
#include <utility>
#include <vector>

using vok::i32;
using vok::i64;

namespace {

std::vector<double> numbers(i64 n)
{
    // The generator has its default seed, so every call yields the same sequence: the a and b of
    // dense_rows() are equal. Values run from -0.5 to 0.5.
    std::mt19937 random;
    std::vector<double> values(static_cast<size_t>(n));
    for (double& value : values) value = double(random()) / double(std::mt19937::max()) - 0.5;
    return values;
}

double best_of_three(const std::function<void()>& prepare, const std::function<void()>& call)
{
    // Starts above any real time in seconds. The minimum drops runs that something else slowed
    // down.
    double best = 1e9;
    for (int run = 0; run < 3; ++run) {
        // Runs before each of the three calls, not once, because some calls overwrite their own
        // input.
        prepare();
        const auto start = std::chrono::steady_clock::now();
        call();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

// Runs `call` with one thread and with all; both must leave the same result. `prepare` isn't timed.
void row(const char* what, const std::function<void()>& prepare, const std::function<void()>& call,
         const std::function<std::vector<double>()>& result)
{
    vok_serv_set_num_threads_local(1);
    const double one = best_of_three(prepare, call);
    // A copy, taken before the runs on all threads write to the same place.
    const std::vector<double> expected = result();
    // 0 lifts the limit of one thread again, also for the work between this row and the next.
    vok_serv_set_num_threads_local(0);
    const double all = best_of_three(prepare, call);
    const std::vector<double> found = result();

    double largest = 0;
    for (const double value : expected) largest = std::max(largest, std::abs(value));
    // An empty or all-zero result never passes. Nor does one with a NaN: std::max skips it here,
    // but the comparison below is false for it.
    bool same = largest > 0 && found.size() == expected.size();
    // The tolerance is relative to the largest entry, not to each one: with a largest entry of
    // 500, differences up to 5e-7 pass.
    for (size_t i = 0; same && i < found.size(); ++i) same = std::abs(found[i] - expected[i]) <= 1e-9 * largest;
    std::printf("%-46s %8.1f ms %8.1f ms %7.1fx   %s\n", what, one * 1e3, all * 1e3, one / all,
                same ? "same result" : "DIFFERENT RESULT");
}

void dense_rows()
{
    const i64 n = 2000;
    const double one = 1, zero = 0;
    const auto a = numbers(n * n), b = numbers(n * n);
    std::vector<double> c(a.size());
    const auto result = [&] { return c; };
    // With a beta of zero the product must not read c, so any NaN that remains or spreads shows up
    // as a different result.
    row(
        "matrix product, 2000 x 2000", [&] { std::ranges::fill(c, std::nan("")); },
        [&] { vok_blas_dgemm("N", "N", &n, &n, &n, &one, a.data(), &n, b.data(), &n, &zero, c.data(), &n); }, result);
    std::vector<i64> pivots(static_cast<size_t>(n));
    i64 info;
    // The factors replace the matrix in c, so each run needs a fresh copy of a. Only the factors
    // are compared, not the pivots.
    row(
        "LU factorization, 2000 x 2000", [&] { c = a; },
        [&] { vok_lapack_dgetrf(&n, &n, c.data(), &n, pivots.data(), &info); }, result);
}

void transform_row()
{
    const i64 lengths[] = {256, 256, 256};
    // Real and imaginary parts alternate, hence twice 256^3 values. The transform is in place, so
    // `before` is kept to restore data for each run.
    const std::vector<double> before = numbers(2 * 256 * 256 * 256);
    std::vector<double> data;
    vok_dft_descriptor* cube = vok_dft_create_descriptor(3, lengths, 0, VOK_DFT_IN_PLACE, vok_dft_bless_node_thr);
    if (!cube || vok_dft_commit_node_d_c2c_md_omp(cube->node) != 0) return;
    row(
        "Fourier transform, 256 x 256 x 256 complex", [&] { data = before; },
        [&] { vok_dft_compute_forward_z_par(cube, reinterpret_cast<vok_complex16*>(data.data()), nullptr); },
        [&] { return data; });
    vok_dft_free_descriptor(cube);
}

// Ten entries in each row, at irregular places.
void sparse_row()
{
    const i32 n = 500'000, per_row = 10;
    std::mt19937 random;
    std::vector<i32> starts{0}, columns;
    for (i32 i = 0; i < n; ++i) {
        // Columns come unsorted and may repeat within a row.
        for (i32 j = 0; j < per_row; ++j) columns.push_back(i32(random() % unsigned(n)));
        // starts has n + 1 entries, so one array serves as both the rows' beginnings and, shifted
        // by one, their ends.
        starts.push_back(i32(columns.size()));
    }
    std::vector<double> values = numbers(i64(columns.size()));
    vok_sparse_handle_i4 *by_rows = nullptr, *by_columns = nullptr;
    vok_sparse_d_create_csr_i4(&by_rows, 0, n, n, starts.data(), starts.data() + 1, columns.data(), values.data());
    // Each prepare destroys the handle of the previous run, and the exchange leaves null behind so
    // that none is destroyed twice. The last handle remains for the result and is destroyed after
    // the row.
    row(
        "sparse rows to columns, 5 million entries", [&] { vok_sparse_destroy_i4(std::exchange(by_columns, nullptr)); },
        [&] { vok_sparse_convert_csc_i4(by_rows, VOK_SPARSE_NON_TRANSPOSE, &by_columns); },
        [&] {
            i32 indexing, rows, width, *first, *last, *indices;
            // If the export leaves this null, the result is empty, and row() reports a difference.
            double* entries = nullptr;
            vok_sparse_d_export_csc_i4(by_columns, &indexing, &rows, &width, &first, &last, &indices, &entries);
            return entries ? std::vector<double>(entries, entries + values.size()) : std::vector<double>();
        });
    vok_sparse_destroy_i4(by_columns);

    const vok_sparse_descr general = {VOK_SPARSE_GENERAL, 0, 0};
    // Hint and optimization come before the row, so their cost isn't in the times.
    vok_sparse_set_mv_hint_i4(by_rows, VOK_SPARSE_NON_TRANSPOSE, general, 1000);
    vok_sparse_optimize_i4(by_rows);
    std::vector<double> x = numbers(n), y = x;
    row(
        "sparse matrix times vector, the same matrix", [&] { std::ranges::fill(y, std::nan("")); },
        [&] { vok_sparse_d_mv_i4(VOK_SPARSE_NON_TRANSPOSE, 1, by_rows, general, x.data(), 0, y.data()); },
        [&] { return y; });
    vok_sparse_destroy_i4(by_rows);
}

// The Laplacian of a cube: ordered, factored and solved in one call.
void solver_row()
{
    const i32 side = 40, n = side * side * side, one = 1, silent = 0, type = VOK_PDS_REAL_DEFINITE;
    // Indices count from 1 here, hence the + 1 on every column and start.
    std::vector<i32> starts{1}, columns;
    std::vector<double> values, b = numbers(n), x(n);
    for (i32 i = 0; i < n; ++i) {
        columns.push_back(i + 1);
        values.push_back(6);
        // i / step % side is the coordinate along one axis. Only the next neighbour is stored, as
        // the matrix is symmetric. For i = 39 there is none at step 1, but one at step 40, in
        // column 80.
        for (const i32 step : {1, side, side * side})
            if (i / step % side < side - 1) {
                columns.push_back(i + step + 1);
                values.push_back(-1);
            }
        starts.push_back(i32(columns.size()) + 1);
    }
    void* state[64] = {};
    // state carries the solver's data from call to call, while iparm starts from zeros each time.
    // All runs share one state, which is released once, after the row.
    const auto run = [&](i32 phase) {
        i32 iparm[64] = {}, error;
        vok_pds_lp64_vavoviv(state, &one, &one, &type, &phase, &n, values.data(), starts.data(), columns.data(),
                             nullptr, &one, iparm, &silent, b.data(), x.data(), &error);
    };
    row(
        "sparse direct solve, 40 x 40 x 40 grid", [&] { std::ranges::fill(x, std::nan("")); }, [&] { run(13); },
        [&] { return x; });
    run(VOK_PDS_RELEASE);
}

}  // namespace

int main()
{
    // Both headings are 11 characters wide, like the "%8.1f ms" columns in row().
    std::printf("%-46s %11s %3d threads speed-up\n", "", "1 thread", vok_serv_get_max_threads());
    dense_rows();
    transform_row();
    sparse_row();
    solver_row();
}
