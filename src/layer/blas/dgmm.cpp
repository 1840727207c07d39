// The products with diagonal matrices have this file to themselves, because it is compiled without fused
// multiply-add.
#include "core/blas/diagonal.hpp"

namespace vok::core {

template Dgmm<float> dgmm;
template Dgmm<double> dgmm;
template Dgmm<vok_complex8> dgmm;
template Dgmm<vok_complex16> dgmm;

}  // namespace vok::core
