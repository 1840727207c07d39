/* Defines the exported functions of the rows in VOK_FILE, inside extern "C". Each hands plain values to its
 * driver in vok::spblas; one that exists for both bases passes the base first. */
#define ROUTINE(result, name, ...)                                         \
    result VOK_P(VOK_SPBLAS, name)(VOK_LIST(REFERENCES, __VA_ARGS__))      \
    {                                                                      \
        vok::spblas::name(VOK_LIST(CONTENTS, __VA_ARGS__));                \
    }
#define BOTH_BASES(result, name, ...)                                            \
    result VOK_P(VOK_SPBLAS, name)(VOK_LIST(REFERENCES, __VA_ARGS__))            \
    {                                                                            \
        vok::spblas::name(1, VOK_LIST(CONTENTS, __VA_ARGS__));                   \
    }                                                                            \
    result VOK_P(VOK_SPBLAS_ZERO_BASED, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                            \
        vok::spblas::name(0, VOK_LIST(CONTENTS, __VA_ARGS__));                   \
    }
#define VOK_INDEX_FILE <vok/rows/each_sdcz.h>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef VOK_FILE
#undef ROUTINE
#undef BOTH_BASES
