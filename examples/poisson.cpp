// Solves -laplace(u) = F on a square with u given on its sides, and compares with the known solution.
//
// F and the sides belong to u = sin(2 x) exp(y), so that the error is that of the grid: it falls by a
// factor of four with each finer one.
#include <vok/poisson.h>

#include <cmath>
#include <cstdio>
#include <numbers>
#include <vector>

static double solution(double x, double y) { return std::sin(2 * x) * std::exp(y); }
static double right_side(double x, double y) { return 3 * solution(x, y); }

// The largest error on a grid of n x n steps, or -1 when the solver reports a failure.
static double solve(int64_t n)
{
    const double step = 1.0 / double(n);
    std::vector<double> grid(size_t((n + 1) * (n + 1)));
    const auto at = [&](int64_t i, int64_t j) -> double& { return grid[size_t(i + j * (n + 1))]; };
    const auto exact = [&](int64_t i, int64_t j) { return solution(double(i) * step, double(j) * step); };

    // 4 u(i, j) minus its four neighbours is step^2 F; neighbours on a side are known and go to the right.
    for (int64_t j = 1; j < n; ++j)
        for (int64_t i = 1; i < n; ++i) {
            double side = step * step * right_side(double(i) * step, double(j) * step);
            if (i == 1) side += exact(0, j);
            if (i == n - 1) side += exact(n, j);
            if (j == 1) side += exact(i, 0);
            if (j == n - 1) side += exact(i, n);
            at(i, j) = side;
        }

    // Along x the sine transform turns the differences into a factor for each mode, which joins the diagonal
    // of the systems along y. The two ends have no mode; any factor that can be solved does for them.
    std::vector<double> diagonals(size_t(n + 1), 4.0);
    for (int64_t i = 1; i < n; ++i) diagonals[size_t(i)] = 4 - 2 * std::cos(std::numbers::pi * double(i) / double(n));

    std::vector<int64_t> integers(VOK_PDEPL_INTEGERS);
    integers[VOK_PDEPL_FIRST] = n;
    integers[VOK_PDEPL_FIRST + 1] = VOK_TRIG_SINE;

    vok_pdepl_thread_params problem{};
    problem.f_d = grid.data();
    problem.diag_2d_d = diagonals.data();
    problem.param_int = integers.data();
    problem.nx = problem.ny = n;
    vok_pdepl_d_ft_2d_dd(&problem);
    vok_pdepl_d_lu_2d_dd(&problem);
    vok_pdepl_d_inv_ft_2d_dd(&problem);
    if (problem.status != 0) return -1;

    double error = 0;
    for (int64_t j = 1; j < n; ++j)
        for (int64_t i = 1; i < n; ++i) error = std::fmax(error, std::fabs(at(i, j) - exact(i, j)));
    return error;
}

int main()
{
    std::puts("grid          largest error");
    for (const int64_t n : {32, 64, 128, 256, 512}) {
        const double error = solve(n);
        if (error < 0) {
            std::puts("the solver failed");
            return 1;
        }
        std::printf("%4lld x %-4lld   %.3e\n", static_cast<long long>(n), static_cast<long long>(n), error);
    }
}
