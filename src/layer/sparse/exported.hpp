// The exported routines for callers that are templates: exported::order(handle) calls that of the handle's index
// width; those that exist for each value type take it first, as in exported::mv(as<double>, ...).
#pragma once

#include <vok/sparse.h>

namespace vok::sparse::exported {

template <class T> struct As {
};
template <class T> constexpr As<T> as;

#define VOK_SPARSE_ROWS <vok/rows/sparse_rows.h>
#include "layer/sparse/overloads.inc"

}  // namespace vok::sparse::exported
