// The exported batches of LAPACK: one C function for each row of the list.
#include <vok/lapack_batch.h>

#include "layer/lapack/batch_factor.hpp"
#include "layer/lapack/batch_gels.hpp"
#include "layer/lapack/batch_gesvda.hpp"
#include "layer/lapack/batch_solve.hpp"

extern "C" {

#define VOK_NAME(p, name) vok_lapack_##p##name
#define VOK_TEXT(p, name) #p #name
#define BATCH(letters, name, ...)                                                                  \
    void VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__), int32_t batch_lp64_flag) \
    {                                                                                              \
        vok::lapack::name(VOK_##letters(VOK_TEXT, name), VOK_LIST(BATCH, __VA_ARGS__));            \
    }
#define VOK_FILE <vok/rows/lapack_batch.inc>
#include <vok/rows/each_sdcz.h>

}  // extern "C"
