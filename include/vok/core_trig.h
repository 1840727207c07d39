/* The core's trigonometric transforms of lines. Backward exactly undoes forward; with f as the input,
 * n and the kind from the parameters:
 *
 *   VOK_TRIG_SINE        f[1] .. f[n-1]: sum f[j] sin(pi j k / n)
 *   VOK_TRIG_COSINE      f[0] .. f[n]: sum f[j] cos(pi j k / n), the first and the last term halved
 *   VOK_TRIG_STAGGERED   f[0] .. f[n-1]: sum f[j] cos(pi (2 j + 1) k / (2 n))
 *
 * These are the backward sums. The forward ones have the factor 2 / n; that of the staggered kind has j
 * and k exchanged, with the first term halved. */
#ifndef VOK_CORE_TRIG_H
#define VOK_CORE_TRIG_H

#include <vok/rows/macros_begin.h>
#include <vok/types.h>

#ifdef __cplusplus
extern "C" {
#endif

enum { VOK_TRIG_SINE = 1, VOK_TRIG_COSINE = 2, VOK_TRIG_STAGGERED = 3 };

/* What a transform reads of its integer parameters. */
typedef struct vok_trig_parameters {
    int64_t n, kind;
} vok_trig_parameters;

/* The status becomes 0, or 1 for parameters that make no transform and without memory. The handle and the
 * real parameters aren't used. */
#define TRIG_TRANSFORM(p, type, direction)                                                                     \
    void vok_pdett_##p##_##direction##_trig_transform(type* f, void* handle, const int64_t* parameters,        \
                                                      const type* reals, int64_t* status);
TRIG_TRANSFORM(d, double, forward)
TRIG_TRANSFORM(d, double, backward)
TRIG_TRANSFORM(s, float, forward)
TRIG_TRANSFORM(s, float, backward)
#undef TRIG_TRANSFORM

/* The same for `count` lines side by side, which is much quicker: value j of line l is f[l + j * step], for j below
 * `length`. No line has any effect on another. The status also becomes 1 when the transform needs more values. */
#define TRIG_TRANSFORM_LINES(p, type, direction)                                                                    \
    void vok_pdett_##p##_##direction##_trig_transform_lines(type* f, int64_t count, int64_t length, int64_t step,   \
                                                            void* handle, const int64_t* parameters,                \
                                                            const type* reals, int64_t* status);
TRIG_TRANSFORM_LINES(d, double, forward)
TRIG_TRANSFORM_LINES(d, double, backward)
TRIG_TRANSFORM_LINES(s, float, forward)
TRIG_TRANSFORM_LINES(s, float, backward)
#undef TRIG_TRANSFORM_LINES

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
