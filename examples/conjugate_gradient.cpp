// The conjugate gradient method on a prepared handle: heat in a square plate whose edge is kept cold.
#include <vok/sparse.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

static void check(int status)
{
    if (status == VOK_SPARSE_SUCCESS) return;
    std::fprintf(stderr, "failed with status %d\n", status);
    std::exit(1);
}

int main()
{
    // The lower triangle of the five-point matrix, row by row.
    const int32_t side = 300, n = side * side, most_steps = 2000;
    std::vector<int32_t> starts{0}, columns;
    std::vector<double> values;
    for (int32_t row = 0; row < n; ++row) {
        if (row >= side) columns.push_back(row - side);
        if (row % side > 0) columns.push_back(row - 1);
        values.resize(columns.size(), -1);
        columns.push_back(row);
        values.push_back(4);
        starts.push_back(int32_t(columns.size()));
    }

    // Announce the product, and let the handle prepare for it: it keeps the full matrix, whose rows threads can share.
    const vok_sparse_descr symmetric = {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    vok_sparse_handle_i4* a = nullptr;
    check(vok_sparse_d_create_csr_i4(&a, 0, n, n, starts.data(), starts.data() + 1, columns.data(), values.data()));
    check(vok_sparse_set_dotmv_hint_i4(a, VOK_SPARSE_NON_TRANSPOSE, symmetric, most_steps));
    check(vok_sparse_optimize_i4(a));

    const std::vector<double> heat(n, 1.0);
    std::vector<double> x(n, 0.0), residual = heat, direction = heat, image(n);
    double square, curvature;
    check(vok_sparse_d_dot_i4(n, residual.data(), residual.data(), &square));
    const double goal = 1e-20 * square;
    int32_t steps = 0;
    for (; square > goal && steps < most_steps; ++steps) {
        check(vok_sparse_d_dotmv_i4(VOK_SPARSE_NON_TRANSPOSE, 1, a, symmetric, direction.data(), 0, image.data(),
                                    &curvature));
        const double length = square / curvature, before = square;
        for (int32_t i = 0; i < n; ++i) {
            x[i] += length * direction[i];
            residual[i] -= length * image[i];
        }
        check(vok_sparse_d_dot_i4(n, residual.data(), residual.data(), &square));
        for (int32_t i = 0; i < n; ++i) direction[i] = residual[i] + square / before * direction[i];
    }

    // What is really left: heat - A x.
    residual = heat;
    check(vok_sparse_d_mv_i4(VOK_SPARSE_NON_TRANSPOSE, -1, a, symmetric, x.data(), 1, residual.data()));
    check(vok_sparse_d_dot_i4(n, residual.data(), residual.data(), &square));
    const double error = std::sqrt(square / n);
    std::printf("%d unknowns, %d steps, relative residual %.1e\n", n, steps, error);
    vok_sparse_destroy_i4(a);
    return error < 1e-8 ? 0 : 1;
}
