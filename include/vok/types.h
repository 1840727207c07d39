/* The types that every interface of the library is written in. */
#ifndef VOK_TYPES_H
#define VOK_TYPES_H

#include <stdint.h>

#ifdef __cplusplus
#include <complex>
typedef std::complex<float> vok_complex8;
typedef std::complex<double> vok_complex16;

namespace vok {
using i32 = int32_t;
using i64 = int64_t;
}  // namespace vok
#else
typedef float _Complex vok_complex8;
typedef double _Complex vok_complex16;
#endif

#endif
