/* Fourier transforms and transpositions on all threads, callable from C and C++.
 *
 * A transform of 256^3 complex values in place:
 *
 *   const int64_t lengths[] = {256, 256, 256};
 *   vok_dft_descriptor* cube = vok_dft_create_descriptor(3, lengths, 0, VOK_DFT_IN_PLACE, vok_dft_bless_node_thr);
 *   int32_t status = vok_dft_commit_node_d_c2c_md_omp(cube->node);
 *   if (status == 0) status = vok_dft_compute_forward_z_par(cube, data, 0);
 *   vok_dft_free_descriptor(cube);
 *
 * Forward, point k is the sum of x(j) exp(-2 pi i j k / n) over j; backward, the exponent has no minus. Neither divides
 * by n, so that the two after each other give n times the input. To change that, set user_forward_scale or
 * user_backward_scale of cube->node before it is committed, such as to 1.0 / n.
 *
 * lengths[0] belongs to the dimension whose neighbours adjoin in memory: the last one of a C array. A transform from
 * real to complex values keeps lengths[0] / 2 + 1 points of it. Out of place, the input stays as it is. An image of 480
 * rows with 640 pixels each:
 *
 *   const int64_t lengths[] = {640, 480};
 *   vok_dft_descriptor* plane = vok_dft_create_descriptor(2, lengths, 1, VOK_DFT_OUT_OF_PLACE, vok_dft_bless_node_thr);
 *   int32_t status = vok_dft_commit_node_d_r2c_md_omp(plane->node);
 *   if (status == 0) status = vok_dft_compute_forward_dz_out_par(plane, image, spectrum, 0);    480 rows of 321
 *   if (status == 0) status = vok_dft_compute_backward_zd_out_par(plane, spectrum, image, 0);
 *
 * Many transforms go into one call, which is far quicker than many calls. batch.count says how many, distances lead
 * from one to the next, and strides from value to value along a dimension. They count values of their array: `in` those
 * that a forward transform reads, `out` those of the spectrum. Set them before the commit where values don't adjoin.
 * Two channels of sound, left and right in turns, whose spectra lie one behind the other:
 *
 *   const int64_t n = 4096;
 *   vok_dft_descriptor* sound = vok_dft_create_descriptor(1, &n, 1, VOK_DFT_OUT_OF_PLACE, vok_dft_bless_node_thr);
 *   sound->dimension[0].in_stride = 2;
 *   sound->batch.count = 2;
 *   sound->batch.in_distance = 1;
 *
 * Packed spectra (see below) take the room of their lines, and lie as `in` says. In place, though, real lines of n are
 * made n + 2 apart, or n + 1 if n is odd: room for complex spectra. For packed ones that adjoin, set batch.in_distance
 * to n, or the last lines leave the array.
 *
 * A committed descriptor serves any number of threads at once. */
#ifndef VOK_TRANSFORMS_H
#define VOK_TRANSFORMS_H

#include <vok/rows/macros_begin.h>
#include <vok/core_dft.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Batches of transpositions. core_trans.h says what becomes of each matrix; the
 * letters and numbers mean the same here.
 *
 * Groups: the matrices of a group share their parameters, which stand at the group's place in trans, rows,
 * cols, alpha, lda, ldb and group_size. The arrays of matrices have one pointer for each matrix, group after
 * group. int_width tells what the integer arrays hold: 0 or 2 for 64 bits, 1 for 32 bits.
 *
 * Strided: all matrices share one set of parameters and lie `stride` elements apart.
 *
 * The outcome is that of one matrix after the other, also where they overlap; but only matrices whose memory
 * lies apart are worked on at the same time. */
#define VOK_FILE <vok/rows/transposition.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
#define ROUTINE(letters, result, name, ...) result VOK_##letters(VOK_NAME, name)(VOK_LIST(VALUES, __VA_ARGS__));
#include <vok/rows/each_sdcz.h>
#undef ROUTINE
#undef VOK_NAME
#undef VOK_FILE

/* Commits a descriptor's node: d or s for the precision, c2c or r2c for complex or real input, 1d or md for one
 * dimension or more. Returns 0 or one of the statuses in core_dft.h. */
#define COMMIT(form) int32_t vok_dft_commit_node_##form##_omp(vok_dft_node* node);
#include <vok/rows/dft_commit.inc>
#undef COMMIT

/* Transforms with a committed descriptor, in place in `data` or from `input` to `output`; they return 0 or a
 * status of core_dft.h. In place between two types, the second buffer isn't used. `extra` is handed on to the kernel,
 * which ignores it.
 *
 * Between real and complex values, rows lie differently in one array than in two. A descriptor made for one array
 * doesn't serve two, and one made for two serves one only if its strides leave each row the room for its spectrum. */
#define IN_PLACE_AND_OUT(direction, letters, type)                                                               \
    int32_t vok_dft_compute_##direction##_##letters##_par(const vok_dft_descriptor* handle, type* data, void* extra); \
    int32_t vok_dft_compute_##direction##_##letters##_out_par(const vok_dft_descriptor* handle, type* input,     \
                                                              type* output, void* extra);
#define BETWEEN_TYPES(direction, letters, from, to)                                                              \
    int32_t vok_dft_compute_##direction##_##letters##_par(const vok_dft_descriptor* handle, from* data, to* second, \
                                                          void* extra);                                          \
    int32_t vok_dft_compute_##direction##_##letters##_out_par(const vok_dft_descriptor* handle, from* input,     \
                                                              to* output, void* extra);
#include <vok/rows/dft.inc>
#undef IN_PLACE_AND_OUT
#undef BETWEEN_TYPES

/* A one-dimensional transform in two sweeps, for a node that vok_dft_plan_four_step has prepared. */
int32_t vok_dft_c1d_via_2d_f(vok_complex8* input, vok_complex8* output, vok_dft_node* node);
int32_t vok_dft_c1d_via_2d_b(vok_complex8* input, vok_complex8* output, vok_dft_node* node);
int32_t vok_dft_z1d_via_2d_f(vok_complex16* input, vok_complex16* output, vok_dft_node* node);
int32_t vok_dft_z1d_via_2d_b(vok_complex16* input, vok_complex16* output, vok_dft_node* node);

/* Fills a node's table of threading hooks, once. */
void vok_dft_bless_node_thr(vok_dft_node* node);

/* Places where the core calls the threading layer and this one has nothing to do. Callers may pass
 * anything; the second group returns 0. */
void vok_cfft_dsoi_free_par(void);
void vok_pds_metis_createcoarsegraph_omp(void);
void vok_pds_metis_createcoarsegraphnomask_omp(void);
void vok_pds_lp64_metis_createcoarsegraph_omp(void);
void vok_pds_lp64_metis_createcoarsegraphnomask_omp(void);
int32_t vok_trans_vok_cimatcopy_square_t_par(void);
int32_t vok_trans_vok_dimatcopy_square_t_par(void);
int32_t vok_trans_vok_simatcopy_square_t_par(void);
int32_t vok_trans_vok_zimatcopy_square_t_par(void);

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
