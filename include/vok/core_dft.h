/* The core's side of Fourier transforms: the descriptor with its chain of nodes, one for each dimension,
 * and the kernels that compute with it. transforms.h shows how a program uses them.
 *
 * Dimension 0 is the one whose neighbours adjoin in memory. A transform from real to complex values
 * keeps length / 2 + 1 values of it; the others follow from symmetry. */
#ifndef VOK_CORE_DFT_H
#define VOK_CORE_DFT_H

#include <vok/rows/macros_begin.h>
#include <vok/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Statuses; 0 is success. */
enum {
    VOK_DFT_NO_MEMORY = 1,
    VOK_DFT_WRONG_LENGTH = 2, /* below 1, or more points than can be counted */
    VOK_DFT_NO_DATA = 3,
    VOK_DFT_NOT_SUPPORTED = 4, /* packed real values in more than one dimension, or a call that contradicts how the
                                * descriptor was made or committed: its precision, its domain, or one array for two */
    VOK_DFT_ALREADY_COMMITTED = 7 /* only for a node whose `prepare` isn't the library's, and leaves the chain of an
                                   * earlier commit there; any other node can be committed again */
};

/* What `placement` holds. */
#define VOK_DFT_IN_PLACE 43
#define VOK_DFT_OUT_OF_PLACE 44

/* What `made_for` holds. A node of another origin has 0 there, and serves both. */
#define VOK_DFT_COMPLEX_VALUES 1
#define VOK_DFT_REAL_VALUES 2

typedef struct vok_dft_node vok_dft_node;

/* How the core's code asks the threading layer for threads. A part gets its number and the number of all
 * parts; the runners return the largest status above 0 of any part. */
typedef int64_t (*vok_dft_part)(int64_t part, int64_t parts, void* context);
typedef struct vok_dft_thread_hooks {
    int32_t (*get_dynamic)(void);
    void (*set_dynamic)(int32_t flag);
    int32_t (*get_max_threads)(void);
    int32_t (*get_cores_per_cpu)(void);
    int32_t (*get_cpus)(void);
    void* own; /* the core's own word */
    int64_t (*run_domains)(int64_t parts, vok_dft_part part, void* context);
    int64_t (*run)(int64_t parts, vok_dft_part part, void* context);
    int64_t (*run_once4)(int64_t, int64_t (*)(int64_t, int64_t, int64_t, void*), void*);
    int64_t (*run_once4_too)(int64_t, int64_t (*)(int64_t, int64_t, int64_t, void*), void*);
    int64_t (*run_once6)(int64_t, int64_t, int64_t,
                         int64_t (*)(int64_t, int64_t, int64_t, int64_t, int64_t, void*), void*);
    void (*ignore)(void);
    int32_t (*return_zero)(void);
    int64_t (*run_once3)(int64_t, int64_t, int64_t (*)(int64_t, int64_t, void*), void*);
} vok_dft_thread_hooks;

/* Strides and distances count values. `in` belongs to what a forward transform reads and a backward one
 * writes, `out` to the spectrum; a complex transform in place uses `in` for both, and so do packed real
 * values. */
typedef struct vok_dft_dimension {
    int64_t length, in_stride, out_stride, reserved[2];
} vok_dft_dimension;
typedef struct vok_dft_batch {
    int64_t count, in_distance, out_distance;
} vok_dft_batch;

/* Transforms one line of adjoining points. The workspace has the node's work_bytes and starts at a multiple of 64. */
typedef int32_t (*vok_dft_line)(void* input, void* output, vok_dft_node* node, void* workspace);

/* A one-dimensional transform of len1 * len2 points, done as two sweeps of short ones. */
typedef struct vok_dft_four_step {
    int64_t len1, len2, reserved_10, ld;
    vok_dft_node *first_node, *second_node;
    int64_t reserved_30;
    int32_t mode; /* 0: through the work matrix; 1: direct; -1: the input is transposed first */
    int32_t reserved_3c, work_busy, reserved_44;
    void* work_cache; /* ld x len1 values, for the one transform that finds it free */
} vok_dft_four_step;

struct vok_dft_node {
    char reserved_00[0x20];
    int64_t memory_mode;
    char reserved_28[12];
    uint8_t flags;
    char reserved_35[47];
    int32_t dims_copy, dims, reserved_6c;
    const vok_dft_dimension* dimension;
    int64_t reserved_78;
    const vok_dft_batch* batch;
    void (*prepare)(vok_dft_node* node);
    int64_t reserved_90, reserved_98;
    vok_dft_thread_hooks* hooks;
    int64_t reserved_a8;
    int32_t reserved_b0, config_b4, config_b8, made_for;
    int64_t count, shared_c8;
    int32_t shared_d0, placement;
    int32_t shared_d8, reserved_dc;
    int64_t in_stride, out_stride, shared_f0, reserved_f8;
    int64_t index, length, half_length, reserved_118, reserved_120;
    double forward_scale, backward_scale; /* what this node applies */
    float forward_scale_s, backward_scale_s;
    double user_forward_scale, user_backward_scale; /* what the program asked for */
    int64_t log2, reserved_158, reserved_160, in_distance, out_distance;
    int32_t not_power_of_two, reserved_17c;
    int64_t product, half_product; /* lengths up to this dimension; the same with half_length of the first */
    vok_dft_node *previous, *next;
    vok_dft_line backward_c, forward_c, backward_z, forward_z;
    void* engine; /* the core's tables for this length */
    void (*fill_hooks)(vok_dft_node* node);
    char reserved_1d0[0x80];
    int64_t max_length;
    char reserved_258[0x38];
    int64_t work_bytes, reserved_298; /* the workspace that a vok_dft_line needs */
    int32_t shared_2a0, one_2a4, reserved_2a8, shared_2ac;
    int64_t reserved_2b0;
    vok_dft_four_step* four_step;
    int64_t reserved_2c0;
    int32_t one_2c8, reserved_2cc;
};

/* The handle of a transform: the compute entries take the address of its first word. */
typedef struct vok_dft_descriptor {
    vok_dft_node* node;
    vok_dft_batch batch;
    vok_dft_thread_hooks hooks;
    vok_dft_dimension dimension[7];
} vok_dft_descriptor;

/* Makes a descriptor for `dims` dimensions, `real` for transforms from and to real values. All lines
 * adjoin; real ones that are replaced in place have room for their spectrum, 2 * (length / 2 + 1) values.
 * Strides, distances, the batch and the scale factors that the program asks for can be changed at any time;
 * changes count from the next commit on. `fill_hooks` is the threading layer's vok_dft_bless_node_thr, or null
 * for one thread.
 * Returns null without memory, or for more than 7 dimensions. */
vok_dft_descriptor* vok_dft_create_descriptor(int32_t dims, const int64_t* lengths, int32_t real, int32_t placement,
                                              void (*fill_hooks)(vok_dft_node* node));

/* Frees a descriptor with its nodes. */
void vok_dft_free_descriptor(vok_dft_descriptor* descriptor);

/* *slot := a new node for `dims` dimensions, which the chain that it is put into owns. Returns a status. */
int32_t vok_dft_create_node(vok_dft_node** slot, int32_t config_b8, int32_t config_b4, int32_t dims,
                            const vok_dft_dimension* dimension, int64_t memory_mode);

/* Builds the tables of a node, and returns a status: d or s for the precision, c2c or r2c for complex or real
 * input, 1d or md for one dimension or more. */
#define COMMIT(form) int32_t vok_dft_commit_descriptor_core_##form(vok_dft_node* node);
#include <vok/rows/dft_commit.inc>
#undef COMMIT

/* The kernels behind the transforms of transforms.h, for a committed node: in place in `data`, or from `input` to
 * `output`. They return a status. Between two types the one in place takes a second buffer, which it ignores. */
#define IN_PLACE_AND_OUT(direction, letters, type)                                                 \
    int32_t vok_dft_x##letters##direction(vok_dft_node* node, type* data, int64_t count, void* extra); \
    int32_t vok_dft_x##letters##direction##_out(vok_dft_node* node, type* input, type* output, int64_t count, void* extra);
#define BETWEEN_TYPES(direction, letters, from, to)                                                 \
    int32_t vok_dft_x##letters##direction(vok_dft_node* node, from* data, to* second, int64_t count, void* extra); \
    int32_t vok_dft_x##letters##direction##_out(vok_dft_node* node, from* input, to* output, int64_t count, void* extra);
#include <vok/rows/dft.inc>
#undef IN_PLACE_AND_OUT
#undef BETWEEN_TYPES

/* Long transforms in two sweeps. vok_dft_plan_four_step gives a committed one-dimensional node its record;
 * len1 * len2 is the node's length. */
int32_t vok_dft_plan_four_step(vok_dft_node* node, int64_t len1, int64_t len2, int32_t mode);

/* The first sweep of such a transform, from source to target, with the twiddle factors; `direction` is 1 for
 * forward and -1 for backward. line, lines, workspace and zero aren't used. */
int32_t vok_dft_xc_4step_1_2(vok_dft_node* node, int64_t len1, int64_t len2, vok_complex8* source,
                             vok_complex8* target, vok_dft_line line, int64_t lines, void* workspace,
                             vok_dft_four_step* record, int64_t zero, int64_t direction);
int32_t vok_dft_xz_4step_1_2(vok_dft_node* node, int64_t len1, int64_t len2, vok_complex16* source,
                             vok_complex16* target, vok_dft_line line, int64_t lines, void* workspace,
                             vok_dft_four_step* record, int64_t zero, int64_t direction);

/* The second sweep, in place, times scale; `line` is the node's forward or backward function. ld, lines
 * and workspace aren't used. */
int32_t vok_dft_xc_4step_3(vok_complex8* data, int64_t len1, int64_t len2, int64_t ld, vok_dft_line line,
                           int64_t lines, vok_dft_node* node, void* workspace, float scale);
int32_t vok_dft_xz_4step_3(vok_complex16* data, int64_t len1, int64_t len2, int64_t ld, vok_dft_line line,
                           int64_t lines, vok_dft_node* node, void* workspace, double scale);

/* x := scale * x for n values that lie incx apart. */
void vok_dft_dft_csscal(const int64_t* n, const float* scale, vok_complex8* x, const int64_t* incx);
void vok_dft_dft_zdscal(const int64_t* n, const double* scale, vok_complex16* x, const int64_t* incx);

/* Stores `columns` columns of `rows` values transposed: row r of column c goes to target[c + r * stride]. */
void vok_dft_scatter_c_c(int64_t rows, int64_t columns, const vok_complex8* x, int64_t ldx, vok_complex8* target,
                         int64_t stride, int64_t one);
void vok_dft_scatter_z_z(int64_t rows, int64_t columns, const vok_complex16* x, int64_t ldx, vok_complex16* target,
                         int64_t stride, int64_t one);

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
