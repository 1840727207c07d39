/* Runs through the signatures of the short and integer products and of all products with packed
 * operands. Whoever includes this defines PRODUCT, PACK and COMPUTE, each with a product's name and its
 * parameters (signature.h), and they are taken back. */
#define VOK_REAL_ARGUMENTS(T, C)                                                                          \
    letter(transa), letter(transb), size(m), size(n), size(k), value(C, alpha), in(T, a), size(lda),      \
        in(T, b), size(ldb), value(C, beta), out(C, c), size(ldc)
/* AO types both offsets, ao and bo, so bo doesn't follow B. Whatever the types of the operands
   are, alpha and beta are float, while c and its offsets co are int32_t. */
#define VOK_INTEGER_ARGUMENTS(A, B, AO)                                                                   \
    letter(transa), letter(transb), in(char, offsetc), size(m), size(n), size(k), value(float, alpha),    \
        in(A, a), size(lda), value(AO, ao), in(B, b), size(ldb), value(AO, bo), value(float, beta),             \
        out(int32_t, c), size(ldc), in(int32_t, co)

/* Makes no PRODUCT row. Only PACK takes alpha, and COMPUTE has just beta, so a new alpha means
   packing again. The operands of COMPUTE are void because a packed one has no element type that a
   caller could index. */
#define SCALED(name, T, queries)                                                                                   \
    PACK(name, letter(identifier), in(char, trans), size(m), size(n), size(k), value(T, alpha),           \
         in(T, src), size(ld), out(void, dest))                                                           \
    COMPUTE(name, letter(transa), letter(transb), size(m), size(n), size(k), in(void, a), size(lda),      \
            in(void, b), size(ldb), value(T, beta), out(T, c), size(ldc))
/* Unlike SCALED, alpha is left out of PACK and comes with COMPUTE, so one packed operand serves
   any alpha. COMPUTE reuses the list of PRODUCT with void operands, which keeps the order of the
   two signatures the same. */
#define SHORT(name, T, queries)                                                                                    \
    PRODUCT(name, VOK_REAL_ARGUMENTS(T, float))                                                           \
    PACK(name, letter(identifier), in(char, trans), size(m), size(n), size(k), in(T, src), size(ld),      \
         out(void, dest))                                                                                 \
    COMPUTE(name, VOK_REAL_ARGUMENTS(void, float))
/* A is passed twice, as the type of a and as that of both offsets: with A = int8_t and B =
   uint8_t, b is const uint8_t* but bo is const int8_t*. COMPUTE makes the operands void and still
   keeps A for the offsets. */
#define INTEGER(name, A, B, queries)                                                                               \
    PRODUCT(name, VOK_INTEGER_ARGUMENTS(A, B, A))                                                      \
    PACK(name, letter(identifier), in(char, trans), size(m), size(n), size(k), in(void, src), size(ld),   \
         out(void, dest))                                                                                 \
    COMPUTE(name, VOK_INTEGER_ARGUMENTS(void, void, A))
#include <vok/rows/packed_products.inc>

/* gemm in half precision. */
PRODUCT(hgemm, VOK_REAL_ARGUMENTS(vok_half, vok_half))

#undef VOK_REAL_ARGUMENTS
#undef VOK_INTEGER_ARGUMENTS
#undef PRODUCT
#undef PACK
#undef COMPUTE
