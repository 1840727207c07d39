// The layer's own transpositions as C++ code calls them, whatever the value type:
//
//   threaded::omatcopy_batch_strided_par('C', 'T', rows, cols, alpha, a, lda, stridea, b, ldb, strideb, count);
#pragma once

#include <vok/transforms.h>

namespace vok::threaded {

#define VOK_FILE <vok/rows/transposition.inc>
#define VOK_NAME(p, name) vok_trans_vok_##p##name
#define ROUTINE(letters, result, name, ...)                                 \
    inline result name(VOK_LIST(VALUES, __VA_ARGS__))                       \
    {                                                                       \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(NAMES, __VA_ARGS__)); \
    }
#include <vok/rows/each_sdcz.h>
#undef ROUTINE
#undef VOK_NAME
#undef VOK_FILE

}  // namespace vok::threaded
