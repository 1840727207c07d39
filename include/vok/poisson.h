/* The passes of Poisson and Helmholtz solvers on regular grids, each on all threads, callable from C and C++.
 *
 * A solve transforms the lines of the grid along all directions but one, solves the tridiagonal systems
 * that remain along that one, and transforms back:
 *
 *   vok_pdepl_d_ft_2d_dd(&grid);        forward along x
 *   vok_pdepl_d_lu_2d_nn(&grid);        solves along y
 *   vok_pdepl_d_inv_ft_2d_dd(&grid);    back along x
 *
 * The letters at the end are the conditions at the two ends of the pass's lines: d Dirichlet, n Neumann,
 * p periodic. The library's sources come with a program that fills the record and solves a whole problem,
 * examples/poisson.cpp; it isn't installed.
 *
 * Passes of one solve share a record. `status` is 0 after a pass without failure, else minus the number of
 * chunks with a line that couldn't be solved; a pass that finds a negative status does nothing. */
#ifndef VOK_POISSON_H
#define VOK_POISSON_H

#include <vok/rows/macros_begin.h>
#include <vok/core_trig.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Places in param_int, counted from 0. A vok_trig_parameters starts at each of the first four. Periodic
 * lines have an even number of points, half of which go through either transform. */
enum {
    VOK_PDEPL_FIRST = 40,       /* along x, or z in the non-uniform problem; periodic: the odd part, VOK_TRIG_SINE */
    VOK_PDEPL_SECOND = 60,      /* along y */
    VOK_PDEPL_FIRST_EVEN = 80,  /* periodic: the even part, VOK_TRIG_COSINE */
    VOK_PDEPL_SECOND_EVEN = 100,
    VOK_PDEPL_FIRST_REALS = 19, /* where in param_d or param_s, counted from 1, the real parameters of these four start */
    VOK_PDEPL_SECOND_REALS = 21,
    VOK_PDEPL_FIRST_EVEN_REALS = 25,
    VOK_PDEPL_SECOND_EVEN_REALS = 27,
    VOK_PDEPL_NEGATE = 3, /* non-uniform: solutions change their sign when this isn't 0 */
    VOK_PDEPL_STEPS = 120 /* non-uniform: where in param_s the inverse steps along x start */
};

/* Members in pairs: _d for the double precision passes, _s for the single precision ones. The grid has
 * nx + 1 points along x, its fastest direction, and so on. */
typedef struct vok_pdepl_thread_params {
    double* f_d; /* the right side, replaced by the solution */
    float* f_s;
    double* param_d;
    float* param_s;       /* non-uniform: element 3 is the Helmholtz coefficient */
    double* diag_2d_d;    /* diagonals of the systems along y, one for each x */
    float* diag_2d_s;
    double* diag_3d_a_d;  /* diagonals of the systems along z: the part of x ... */
    float* diag_3d_a_s;   /* (non-uniform: the part of z) */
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
    void *tt_handle_2d, *tt_handle_3d_a, *tt_handle_3d_b; /* for the core's transforms: plane, x or z, y */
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
