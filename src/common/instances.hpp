// Calls a macro for each value type and index type: for templates that are compiled in one place only.
#pragma once

#include <vok/types.h>

#include <complex>

#define VOK_EACH_INDEX(make, T) make(T, vok::i32) make(T, vok::i64)
#define VOK_EACH_REAL_AND_INDEX(make) VOK_EACH_INDEX(make, float) VOK_EACH_INDEX(make, double)
#define VOK_EACH_COMPLEX_AND_INDEX(make) \
    VOK_EACH_INDEX(make, std::complex<float>) VOK_EACH_INDEX(make, std::complex<double>)
#define VOK_EACH_VALUE_AND_INDEX(make) VOK_EACH_REAL_AND_INDEX(make) VOK_EACH_COMPLEX_AND_INDEX(make)
