// What the library is for, in one table: routines on one thread and on all, with the result checked.
#include <vok/core_blas.h>
#include <vok/service.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <vector>

#include "blas/threaded.hpp"

using vok::i64;

namespace {

double seconds(const std::function<void()>& call)
{
    double best = 1e9;
    for (int run = 0; run < 3; ++run) {
        const auto start = std::chrono::steady_clock::now();
        call();
        best = std::min(best, std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    }
    return best;
}

std::vector<double> numbers(i64 n)
{
    std::vector<double> values(static_cast<size_t>(n));
    for (i64 i = 0; i < n; ++i) values[size_t(i)] = double((i * 7919 + 13) % 1000) / 1000 - 0.3;
    return values;
}

// Runs a routine on one thread and on all of them; both must find the same result.
void row(const char* what, std::vector<double>& result, const std::function<void()>& single,
         const std::function<void()>& threaded)
{
    const double one = seconds(single);
    const std::vector<double> expected = result;
    std::ranges::fill(result, std::nan(""));
    const double all = seconds(threaded);
    double largest = 0, difference = 0;
    for (size_t i = 0; i < result.size(); ++i) {
        largest = std::max(largest, std::abs(expected[i]));
        if (!(std::abs(result[i] - expected[i]) <= difference)) difference = std::abs(result[i] - expected[i]);
    }
    std::printf("%-44s %9.2f ms %9.2f ms %7.1fx   %s\n", what, one * 1e3, all * 1e3, one / all,
                difference <= 1e-10 * largest ? "same result" : "DIFFERENT RESULT");
}

}  // namespace

int main()
{
    namespace core = vok::core;
    namespace threaded = vok::threaded;
    std::printf("%-44s %12s %9d threads  speed-up\n", "", "1 thread", vok_serv_get_max_threads());

    const i64 n = 2000;
    const auto a = numbers(n * n), b = numbers(n * n);
    std::vector<double> c(size_t(n * n));
    row(
        "matrix product, 2000 x 2000", c,
        [&] { core::gemm('N', 'N', n, n, n, 1.0, a.data(), n, b.data(), n, 0.0, c.data(), n); },
        [&] { threaded::gemm('N', 'N', n, n, n, 1.0, a.data(), n, b.data(), n, 0.0, c.data(), n); });

    std::vector<double> small(100 * 100);
    row(
        "long inner product, 100 x 100 from 40000", small,
        [&] { core::gemm('T', 'N', 100, 100, 40000, 1.0, a.data(), 40000, b.data(), 40000, 0.0, small.data(), 100); },
        [&] {
            threaded::gemm('T', 'N', 100, 100, 40000, 1.0, a.data(), 40000, b.data(), 40000, 0.0, small.data(), 100);
        });

    const i64 wide = 8000;
    const auto matrix = numbers(wide * wide), x = numbers(wide);
    std::vector<double> y(static_cast<size_t>(wide));
    row(
        "matrix times vector, 8000 x 8000", y,
        [&] { core::gemv('N', wide, wide, 1.0, matrix.data(), wide, x.data(), 1, 0.0, y.data(), 1); },
        [&] { threaded::gemv('N', wide, wide, 1.0, matrix.data(), wide, x.data(), 1, 0.0, y.data(), 1); });
}
