// Least squares by sparse QR: the heights of points in a field, from noisy measurements of their differences.
#include <vok/sparse_qr.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <vector>

// Every routine says how it went.
static void check(int status)
{
    if (status == VOK_SPARSE_SUCCESS) return;
    std::fprintf(stderr, "failed with status %d\n", status);
    std::exit(1);
}

int main()
{
    constexpr int32_t side = 100, points = side * side;
    const auto height = [](int32_t point) { return 20 * std::sin(point % side / 15.) * std::cos(point / side / 25.); };

    // One row for each pair of neighbours: height[to] - height[from] = what was measured.
    std::vector<int32_t> starts = {0}, columns;
    std::vector<double> values, measured;
    std::mt19937 bits;
    std::normal_distribution<double> noise(0, 0.01);
    for (int32_t from = 0; from < points; ++from)
        for (const int32_t step : {1, side}) {
            if (from / step % side == side - 1) continue;
            columns.insert(columns.end(), {from, from + step});
            values.insert(values.end(), {-1, 1});
            starts.push_back(int32_t(columns.size()));
            measured.push_back(height(from + step) - height(from) + noise(bits));
        }
    const int32_t rows = int32_t(measured.size());

    vok_sparse_handle_i4* a = nullptr;
    check(vok_sparse_d_create_csr_i4(&a, 0, rows, points, &starts[0], &starts[1], columns.data(), values.data()));

    // Differences don't tell the sea level, so one column depends on the others. With the hint its point gets 0.
    check(vok_sparse_set_qr_hint_i4(a, 1));
    const vok_sparse_descr general = {VOK_SPARSE_GENERAL, 0, 0};
    check(vok_sparse_qr_reorder_i4(a, &general));
    check(vok_sparse_d_qr_factorize_i4(a, nullptr));
    std::vector<double> x(points);
    check(vok_sparse_d_qr_solve_i4(VOK_SPARSE_NON_TRANSPOSE, a, nullptr, VOK_SPARSE_COLUMN_MAJOR, 1, x.data(), points,
                                   measured.data(), rows));
    vok_sparse_destroy_i4(a);

    double error = 0;
    for (int32_t point = 0; point < points; ++point)
        error = std::fmax(error, std::abs(x[point] - x[0] - (height(point) - height(0))));
    std::printf("%d heights from %d differences, each off by about 0.01: the largest error is %.3f\n", points, rows,
                error);
}
