/* A program that loads the library, uses its threads and closes it again. */
#include <dirent.h>
#include <dlfcn.h>
#include <stdint.h>
#include <stdio.h>
#include <stdlib.h>
#include <unistd.h>

/* Loads the library given as the first argument three times, multiplies two matrices with it on
   its threads and closes it again. Each failure prints a reason and ends the program with 1. The
   library is found at run time, so the signature of the product is declared here. */
typedef void gemm(const char* transa, const char* transb, const int64_t* m, const int64_t* n, const int64_t* k,
                  const double* alpha, const double* a, const int64_t* lda, const double* b, const int64_t* ldb,
                  const double* beta, double* c, const int64_t* ldc);

static int thread_count(void)
{
    int threads = 0;
    DIR* const directory = opendir("/proc/self/task");
    /* The directory has an entry for each thread, named by its number, besides the two that start
       with a dot. */
    for (struct dirent* entry; (entry = readdir(directory));) threads += entry->d_name[0] != '.';
    closedir(directory);
    return threads;
}

int main(int count, char** arguments)
{
    const int64_t n = 300;
    const double one = 1, zero = 0;
    double *a = calloc(n * n, sizeof *a), *c = calloc(n * n, sizeof *c);
    /* Twice the unit matrix, whose square has 4 on the diagonal and 0 elsewhere. */
    for (int64_t i = 0; i < n; ++i) a[i * (n + 1)] = 2;
    for (int round = 0; round < 3; ++round) {
        void* library = count > 1 ? dlopen(arguments[1], RTLD_NOW | RTLD_LOCAL) : NULL;
        gemm* const dgemm = library ? (gemm*)dlsym(library, "vok_blas_dgemm") : NULL;
        if (!dgemm) {
            puts("the library can't be loaded");
            return 1;
        }
        /* Asked in the first round alone, before a product has had a reason to start threads. */
        if (round == 0 && thread_count() != 1) {
            puts("loading it started threads");
            return 1;
        }
        dgemm("N", "N", &n, &n, &n, &one, a, &n, a, &n, &zero, c, &n);
        if (c[0] != 4 || c[1] != 0) {
            puts("wrong product");
            return 1;
        }
        dlclose(library);
        usleep(20000); /* the threads go to sleep meanwhile */
    }
    free(a);
    free(c);
    return 0;
}
