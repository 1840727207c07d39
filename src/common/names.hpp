// Names of routines as warnings give them.
#pragma once

#include <string>

#include "common/scalar.hpp"

namespace vok::blas {

// "DSYRK" for SYRK and double. Too short to need memory of its own.
template <class T> std::string routine_name(const char* name)
{
    constexpr bool wide = sizeof(Real<T>) == sizeof(double);
    return (is_complex<T> ? wide ? 'Z' : 'C' : wide ? 'D' : 'S') + std::string(name);
}

}  // namespace vok::blas
