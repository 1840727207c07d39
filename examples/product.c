/* The smallest program that uses the library: one matrix product. */
#include <stdio.h>
#include <vok/blas.h>

int main(void)
{
    /* Matrices are stored by columns, and every argument goes by reference. */
    const double a[] = {1, 2, 3, 4}, b[] = {5, 6, 7, 8};
    double c[4];
    const int64_t n = 2;
    const double one = 1, zero = 0;

    vok_blas_dgemm("N", "N", &n, &n, &n, &one, a, &n, b, &n, &zero, c, &n);

    printf("%g %g\n%g %g\n", c[0], c[2], c[1], c[3]);
    return 0;
}
