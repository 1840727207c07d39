// The solve with a handle that no schedule was prepared for, as other routines call it.
#pragma once

#include "core/sparse/record_views.hpp"

namespace vok::sparse {

// Y = alpha inv(op(A)) X for a triangular, block-triangular or diagonal form of a square matrix in any format that
// has passed check_matrix(). X may be Y. It fails only without memory to factor a block, and then leaves Y as
// it was.
template <class T, class I>
i32 solve_unprepared(const Handle<I>& a, const Form& form, bool by_rows, i64 columns, T alpha, const T* x, i64 ldx,
                     T* y, i64 ldy);

// y = alpha inv(op(A)) x from the sorted lines of a handle that was prepared for such solves.
template <class T, class I> i32 solve_sorted(const Handle<I>& a, const Form& form, T alpha, const T* x, T* y);

}  // namespace vok::sparse
