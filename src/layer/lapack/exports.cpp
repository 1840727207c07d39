// The exported LAPACK: one C function for each row of the lists, handing plain values to its driver.
#include <vok/core_lapack.h>
#include <vok/lapack.h>

#include "layer/lapack/band_block.hpp"
#include "layer/lapack/band_reduce.hpp"
#include "layer/lapack/entries.hpp"
#include "layer/lapack/gelqf.hpp"
#include "layer/lapack/geqrf.hpp"
#include "layer/lapack/getrf.hpp"
#include "layer/lapack/ggev.hpp"
#include "layer/lapack/laed0.hpp"
#include "layer/lapack/latrd.hpp"
#include "layer/lapack/latrsm.hpp"
#include "layer/lapack/orthogonal.hpp"
#include "layer/lapack/potrf.hpp"
#include "layer/lapack/pptrf.hpp"
#include "layer/lapack/rotations.hpp"
#include "layer/lapack/stedc_merge.hpp"
#include "layer/lapack/stein.hpp"
#include "layer/lapack/sytrd.hpp"
#include "layer/lapack/tall_skinny.hpp"
#include "layer/lapack/triangular_pack.hpp"
#include "layer/lapack/trtri.hpp"

namespace vok::lapack {

// Not threaded: the core's kernels serve as they are.
using core::gbtrf, core::gbtrs, core::gghrd, core::gttrs, core::hetrs, core::hgeqz, core::hptrs, core::labrd,
    core::lacpy, core::laed2, core::laed3, core::lange, core::lanhe, core::lansy, core::laset, core::orglq, core::orgql,
    core::orgrq, core::pbtrs, core::pptrs, core::pttrs, core::sptrd, core::sptrs, core::sytrs, core::tbtrs, core::tptrs;

}  // namespace vok::lapack

extern "C" {

// Pastes the type's letter and the routine's name behind a common prefix: p = d and name = getrf
// give vok_lapack_dgetrf.
#define VOK_NAME(p, name) vok_lapack_##p##name
// Has to be defined before the rows are included. The call is qualified with vok::lapack, so a row
// finds a threaded driver and a kernel brought in by the using-declaration above in the same way;
// a routine that gets a driver of its own should leave that list. The element type isn't named
// here, so a template driver has to deduce it from its arguments. Returning the call's result also
// works for rows whose result is void.
#define LAYER_ROW(letters, result, name, overload, ...)                     \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        return vok::lapack::overload(VOK_LIST(CONTENTS, __VA_ARGS__));      \
    }
#include <vok/rows/lapack_rows.h>

}  // extern "C"
