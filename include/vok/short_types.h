/* Numbers shorter than a float, by their bits. */
#ifndef VOK_SHORT_TYPES_H
#define VOK_SHORT_TYPES_H

#include <vok/types.h>

typedef struct vok_half { /* IEEE 754 binary16 */
    uint16_t bits;
} vok_half;

typedef struct vok_bfloat16 { /* the upper half of a float */
    uint16_t bits;
} vok_bfloat16;

typedef struct vok_e4m3 { /* 4 exponent and 3 fraction bits; no infinities, all ones is not a number */
    uint8_t bits;
} vok_e4m3;

typedef struct vok_e5m2 { /* the upper half of a vok_half */
    uint8_t bits;
} vok_e5m2;

#endif
