// What the types of matrices that callers name (<vok/solver.h>) have in common.
#pragma once

#include <vok/solver.h>

#include "common/scalar.hpp"

namespace vok::solver {

// Classifies the integer code of a matrix type through stateless tests that build on one another,
// the broader ones calling the narrower. A code that none of them lists gives false throughout, so
// arbitrary integers may be passed.
inline bool is_complex_type(i64 type)
{
    switch (type) {
        case VOK_PDS_COMPLEX_SYMMETRIC_PATTERN:
        case VOK_PDS_HERMITIAN_DEFINITE:
        case VOK_PDS_HERMITIAN_INDEFINITE:
        case VOK_PDS_COMPLEX_SYMMETRIC:
        case VOK_PDS_COMPLEX_GENERAL:
            return true;
        default:
            return false;
    }
}

inline bool is_definite_type(i64 type) { return type == VOK_PDS_REAL_DEFINITE || type == VOK_PDS_HERMITIAN_DEFINITE; }

inline bool is_hermitian_type(i64 type)
{
    return type == VOK_PDS_HERMITIAN_DEFINITE || type == VOK_PDS_HERMITIAN_INDEFINITE;
}

// Whether only the upper triangle is passed.
inline bool is_triangle_type(i64 type)
{
    // Both symmetric-pattern types give false here, as the general ones do: symmetry of the
    // pattern alone doesn't reduce the input to a triangle.
    return is_definite_type(type) || is_hermitian_type(type) || type == VOK_PDS_REAL_INDEFINITE ||
           type == VOK_PDS_COMPLEX_SYMMETRIC;
}

// Accepts what the complex and triangle tests accept, plus the two real types outside both; a new
// real type passed in full must be added here by name.
inline bool is_matrix_type(i64 type)
{
    return is_complex_type(type) || is_triangle_type(type) || type == VOK_PDS_REAL_SYMMETRIC_PATTERN ||
           type == VOK_PDS_REAL_GENERAL;
}

}  // namespace vok::solver
