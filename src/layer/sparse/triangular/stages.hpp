// The stages that prepare a handle for one hint of trsv, symgs or sorv. They may sort the matrix.
#pragma once

#include "core/sparse/handle.hpp"

namespace vok::sparse {

// For any format: "not supported" where there is nothing to prepare.
template <class I> i32 prepare_trsv(Handle<I>* matrix, OpHint<I>* hint);
template <class I> i32 prepare_symgs(Handle<I>* matrix, OpHint<I>* hint);
template <class I> i32 prepare_sorv(Handle<I>* matrix, OpHint<I>* hint);

}  // namespace vok::sparse
