// Cholesky factorization that takes no NaN for a positive pivot, as the kernel behind potrf does.
#pragma once

#include <vok/core_lapack.h>

#include "common/scalar.hpp"

namespace vok::core {

// Returns potrf's info.
template <class T> i64 cholesky(char uplo, i64 n, T* a, i64 lda)
{
    i64 info = 0;
    potrf(uplo, n, a, lda, &info);
    const i64 accepted = info == 0 ? n : info - 1;
    for (i64 j = 0; j < accepted; ++j)
        if (std::isnan(std::real(a[j + j * lda]))) return j + 1;
    return info;
}

}  // namespace vok::core
