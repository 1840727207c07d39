// The numbers by which callers of the exported drivers tell what they want.
#pragma once

#include "core/solver/solve/plan.hpp"

namespace vok::solver {

// The kind as the exported drivers get it. factor_mode: 0 for types 2 and 4, 1 for 1 and 3, else 2. sign: -1 if
// Hermitian, else 1. pivot_mode: 0 for Bunch-Kaufman.
inline Kind kind_of_words(i64 unsymmetric, i64 factor_mode, i64 sign, i64 pivot_mode)
{
    if (unsymmetric) return {factor_mode == 2 ? Method::complete_pivots : Method::lu};
    if (factor_mode != 2) return {Method::cholesky, sign < 0};
    return {pivot_mode == 0 ? Method::bunch_kaufman : Method::diagonal_pivots, sign < 0};
}

// 1 is the transpose and 2 the conjugate transpose: the other way round than in iparm.
inline Operation operation_of_word(i64 word)
{
    return word == 0 ? Operation::plain : word == 2 ? Operation::conjugate_transpose : Operation::transpose;
}

}  // namespace vok::solver
