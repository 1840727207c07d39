// All eigenvalues and eigenvectors of a dense symmetric matrix, in three steps that use all threads.
#include <vok/lapack.h>

#include <cmath>
#include <cstdio>
#include <vector>

int main()
{
    // |i - j| for the places i and j of a line. Only the lower triangle is looked at.
    const int64_t n = 1000;
    std::vector<double> a(n * n), vectors(n * n);
    for (int64_t j = 0; j < n; ++j) {
        for (int64_t i = j; i < n; ++i) a[i + j * n] = double(i - j);
        vectors[j + j * n] = 1;
    }

    // A = Q T Q' with a tridiagonal T: d is its diagonal, and e stands beside it.
    std::vector<double> d(n), e(n), tau(n), work(n * (n + 4));
    std::vector<int64_t> integers(5 * n + 3);
    const int64_t length = int64_t(work.size());
    int64_t info;
    vok_lapack_dsytrd("L", &n, a.data(), &n, d.data(), e.data(), tau.data(), work.data(), &length, &info);

    // T's eigenvalues replace d, and its eigenvectors the unit matrix.
    const int64_t of_tridiagonal = 2;
    vok_lapack_dlaed0(&of_tridiagonal, &n, &n, d.data(), e.data(), vectors.data(), &n, nullptr, &n, work.data(),
                      integers.data(), &info);
    if (info != 0) return std::puts("no eigenvalues found"), 1;

    // Times Q, which leaves the first row alone. Its reflectors lie below the diagonal of a.
    const int64_t rest = n - 1;
    vok_lapack_dormqr("L", "N", &rest, &n, &rest, &a[1], &n, tau.data(), &vectors[1], &n, work.data(), &length, &info);

    // Row 0 of A x = lambda x tells how good they are.
    double off = 0;
    for (int64_t k = 0; k < n; ++k) {
        double sum = -d[k] * vectors[k * n];
        for (int64_t i = 0; i < n; ++i) sum += double(i) * vectors[i + k * n];
        off = std::fmax(off, std::fabs(sum));
    }
    std::printf("eigenvalues from %g to %g, off by %.0e\n", d.front(), d.back(), off);
    return 0;
}
