/* Solves -laplace(u) + q u = F on regular grids, on all threads. Callable from C and C++.
 *
 * A solve transforms the lines of the grid along all directions but one, solves the tridiagonal systems that
 * remain along that one, and transforms back. The letters at the end of a pass are the conditions at the two ends
 * of its lines: d Dirichlet, n Neumann, p periodic. A plate that nothing leaves at x = 0 and 1, with u = 0 at its
 * other sides:
 *
 *   #include <math.h>
 *   #include <stdio.h>
 *   #include <vok/poisson.h>
 *
 *   enum { nx = 64, ny = 96 };
 *   static double u[(nx + 1) * (ny + 1)], diagonals[nx + 1];
 *   static int64_t integers[VOK_PDEPL_INTEGERS];
 *
 *   int main(void)
 *   {
 *       const double pi = 3.14159265358979, hx = 1.0 / nx, hy = 1.0 / ny;
 *       for (int j = 0; j <= ny; ++j)
 *           for (int i = 0; i <= nx; ++i) {
 *               const double F = 2 * pi * pi * cos(pi * i * hx) * sin(pi * j * hy);
 *               u[i + j * (nx + 1)] = hy * hy * F * (i == 0 || i == nx ? 0.5 : 1);
 *           }
 *       for (int m = 0; m <= nx; ++m) diagonals[m] = 2 + hy * hy * (2 - 2 * cos(pi * m / nx)) / (hx * hx);
 *       integers[VOK_PDEPL_FIRST] = nx;
 *       integers[VOK_PDEPL_FIRST + 1] = VOK_TRIG_COSINE;
 *
 *       vok_pdepl_thread_params grid = {0};
 *       grid.f_d = u;
 *       grid.diag_2d_d = diagonals;
 *       grid.param_int = integers;
 *       grid.nx = nx;
 *       grid.ny = ny;
 *       vok_pdepl_d_ft_2d_nn(&grid);
 *       vok_pdepl_d_lu_2d_dd(&grid);
 *       vok_pdepl_d_inv_ft_2d_nn(&grid);
 *       printf("status %d, u(0, 1/2) = %.3f\n", (int)grid.status, u[ny / 2 * (nx + 1)]);
 *       return grid.status != 0;
 *   }
 *
 * TRANSFORMS. The ends of a direction of n steps decide which transform it needs, and which factor c its places m
 * from 0 to n have:
 *
 *            kind                 length   c(m)
 *   dd       VOK_TRIG_SINE        n        2 - 2 cos(pi m / n)
 *   dn, nd   VOK_TRIG_STAGGERED   n        2 - 2 cos(pi (2 m + 1) / (2 n))
 *   nn       VOK_TRIG_COSINE      n        2 - 2 cos(pi m / n)
 *   pp       VOK_TRIG_SINE        n / 2    2 - 2 cos(2 pi m / n), with an even n
 *     and    VOK_TRIG_COSINE      n / 2    at VOK_PDEPL_FIRST_EVEN or VOK_PDEPL_SECOND_EVEN
 *
 * The last place has no mode unless the ends are nn, nor has the first one for dd. The diagonal there must be one
 * that can be solved, such as 4. Compute diagonals in double and round them last: where the steps differ much, their
 * terms cancel. Single precision keeps few digits of a small number that is added to 2: on 2000 x 2000 points solutions
 * are 2 % off, and on 8000 x 8000 points 20 %. Use double from 500 points a side on.
 *
 * PLANE: transforms along x, solves along y. With the steps hx and hy, diag_2d[m] = 2 + hy^2 (q + c(m) / hx^2). The
 * right side is hy^2 F, but
 *   - half of that on a Neumann face, and a quarter where two of them meet. If u has the slope s out of the grid
 *     there, first add 2 s / h to F, with the step h across the face;
 *   - unused on a Dirichlet face. If u is v there, add v / h^2 to F at the point beside it;
 *   - at the last point of a periodic line the same as at its first.
 *
 * SPACE: ft_3d_x, ft_3d_y, lu_3d along z, inv_ft_3d_y, inv_ft_3d_x. The right side is hz^2 F, with the same exceptions,
 * diag_3d_a[m] = 2 + hz^2 (q + c(m) / hx^2) for x, and diag_3d_b[m] = hz^2 c(m) / hy^2 for y.
 *
 * SPACE WITH UNEVEN STEPS ALONG X, in single precision: ft_3d_y, ft_3d_z, lu_nonuniform_3d along x, inv_ft_3d_z,
 * inv_ft_3d_y. The right side is F itself, with the same exceptions, diag_3d_a[m] = c(m) / hz^2 for z, and
 * diag_3d_b[m] = c(m) / hy^2 for y. param_s holds q, and 1 / h for each of the nx steps. Beside a Dirichlet face of x
 * add 2 v / (h (h + k)), with the step h to the face and k to the other side.
 *
 * SPHERE: ft_2d along the longitude x, mostly _pp, lu_sph_2d along the angle t from the pole, and inv_ft_2d. With
 * sph_weights[j] = sin t(j), sph_shift = hy^2 q and diag_2d[m] = hy^2 c(m) / hx^2, the right side is hy^2 F sin t.
 * lu_sph_2d_pp goes from pole to pole, and takes hy^2 F at all points of a pole. lu_sph_2d_dd solves the part between
 * two circles. If u is v on one, add v (sin t + sin t') / 2 to the right side beside it, with t and t' of the two.
 *
 * Without q, and with Neumann or periodic ends all around, any constant may be added to u, and F needs a mean of 0.
 * Set zero_mode_pin to 1 then, or such a problem may fail. A whole sphere doesn't need that; its mean is weighted by
 * sin t, and at the poles by sin(hy) / 8.
 *
 * Waves have a negative q. Where one resonates, most F have no solution, and the solve fails.
 *
 * `status` is 0 after a pass without failure, else minus the number of chunks with a line that couldn't be solved;
 * a pass that finds a negative status does nothing. */
#ifndef VOK_POISSON_H
#define VOK_POISSON_H

#include <vok/rows/macros_begin.h>
#include <vok/core_trig.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Places in param_int, counted from 0. The length and the kind of a transform stand at each of the first four. */
enum {
    VOK_PDEPL_FIRST = 40,        /* along x, or z with uneven steps */
    VOK_PDEPL_SECOND = 60,       /* along y */
    VOK_PDEPL_FIRST_EVEN = 80,   /* the second transform of periodic lines */
    VOK_PDEPL_SECOND_EVEN = 100,
    VOK_PDEPL_FIRST_REALS = 19,  /* where in param_d or param_s, counted from 1, the real parameters of these four */
    VOK_PDEPL_SECOND_REALS = 21, /* start, if they had any; those of core_trig.h have none */
    VOK_PDEPL_FIRST_EVEN_REALS = 25,
    VOK_PDEPL_SECOND_EVEN_REALS = 27,
    VOK_PDEPL_NEGATE = 3,        /* uneven steps: solutions change their sign when this isn't 0 */
    VOK_PDEPL_STEPS = 120,       /* uneven steps: where in param_s their inverses start */
    VOK_PDEPL_INTEGERS = 121     /* how many there are */
};

/* Members in pairs: _d for the double precision passes, _s for the single precision ones. The grid has
 * nx + 1 points along x, its fastest direction, and so on. What a problem doesn't need stays 0. */
typedef struct vok_pdepl_thread_params {
    double* f_d; /* the right side, replaced by the solution */
    float* f_s;
    double* param_d;
    float* param_s;       /* uneven steps: element 3 is q */
    double* diag_2d_d;    /* the diagonals of the systems along y, one for each x */
    float* diag_2d_s;
    double* diag_3d_a_d;  /* diagonals of the systems along z: the part of x ... */
    float* diag_3d_a_s;   /* (uneven steps: the part of z) */
    double* diag_3d_b_d;  /* ... and the part of y */
    float* diag_3d_b_s;
    int64_t* param_int;
    double* sph_weights_d; /* sphere: one weight for each y */
    float* sph_weights_s;
    double sph_shift_d;
    float sph_shift_s;
    int32_t reserved_116;
    int64_t nx, ny, nz;
    int64_t zero_mode_pin; /* 1: a singular problem is fine, its free constant becomes 0 */
    int64_t status;
    int64_t edge_pad; /* single precision in three dimensions: 1 takes Dirichlet ends into the lines */
    void *tt_handle_2d, *tt_handle_3d_a, *tt_handle_3d_b; /* handed on to the transforms, which don't use them */
    int64_t item_count;
    struct {
        void* ptr;
        int64_t size;
    } work[7]; /* not used: each pass brings its own memory */
} vok_pdepl_thread_params;

#define PAIRS(stem)                                    \
    void stem##_dd(vok_pdepl_thread_params* grid);     \
    void stem##_dn(vok_pdepl_thread_params* grid);     \
    void stem##_nd(vok_pdepl_thread_params* grid);     \
    void stem##_nn(vok_pdepl_thread_params* grid);     \
    void stem##_pp(vok_pdepl_thread_params* grid);
#define TRANSFORMS(precision, direction)               \
    PAIRS(vok_pdepl_##precision##_ft_##direction)      \
    PAIRS(vok_pdepl_##precision##_inv_ft_##direction)
#define SOLVES(precision, problem) PAIRS(vok_pdepl_##precision##_lu_##problem)
#define SPHERE(precision)                                                       \
    void vok_pdepl_##precision##_lu_sph_2d_dd(vok_pdepl_thread_params* grid);   \
    void vok_pdepl_##precision##_lu_sph_2d_pp(vok_pdepl_thread_params* grid);
#include <vok/rows/poisson.inc>
#undef PAIRS
#undef TRANSFORMS
#undef SOLVES
#undef SPHERE

/* The threads that a caller has to provide work memory for: always 1, and 0 more. */
void vok_pdepl_pl_get_max_thread(int64_t* threads, int64_t* more);

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
