// The lowest tones of a square drum: the smallest eigenvalues of the Laplacian on a grid. Most of them are double.
#include <vok/sparse_eigen.h>

#include <cmath>
#include <cstdio>
#include <vector>

int main()
{
    constexpr int32_t side = 100, n = side * side, wanted = 8;

    // The upper triangle in compressed rows: each point, and its neighbours to the right and below.
    std::vector<int32_t> starts{0}, columns;
    std::vector<double> values;
    for (int32_t i = 0; i < n; ++i) {
        columns.push_back(i);
        values.push_back(4);
        if ((i + 1) % side != 0) {
            columns.push_back(i + 1);
            values.push_back(-1);
        }
        if (i + side < n) {
            columns.push_back(i + side);
            values.push_back(-1);
        }
        starts.push_back(int32_t(columns.size()));
    }
    vok_sparse_handle_i4* a = nullptr;
    int32_t status = vok_sparse_d_create_csr_i4(&a, 0, n, n, &starts[0], &starts[1], columns.data(), values.data());

    int32_t pm[VOK_EV_PARAMETERS] = {}, found = 0;
    pm[VOK_EV_VECTORS] = 1;
    std::vector<double> eigenvalues(wanted), residuals(wanted), shapes(wanted * n);
    const vok_sparse_descr upper = {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_UPPER, VOK_SPARSE_NON_UNIT};
    if (status == VOK_SPARSE_SUCCESS)
        status =
            vok_sparse_d_ev_i4("S", pm, a, upper, wanted, &found, eigenvalues.data(), shapes.data(), residuals.data());
    vok_sparse_destroy_i4(a);

    // The status tells whether the call ran, the outcome whether it converged.
    if (status != VOK_SPARSE_SUCCESS || pm[VOK_EV_OUTCOME] != VOK_EV_CONVERGED) {
        std::fprintf(stderr, "failed with status %d and outcome %d\n", status, pm[VOK_EV_OUTCOME]);
        return 1;
    }
    std::printf("eigenvalue    pitch  residual\n");
    for (int32_t i = 0; i < found; ++i)
        std::printf("%.8f  %7.4f  %8.1e\n", eigenvalues[i], std::sqrt(eigenvalues[i] / eigenvalues[0]), residuals[i]);
}
