// The exported sums and products for callers that are templates: exported::add(as<double>, ...).
#pragma once

#include <vok/sparse_arithmetic.h>

#include "layer/sparse/exported.hpp"

namespace vok::sparse::exported {

#define VOK_SPARSE_ROWS <vok/rows/sparse_arithmetic_rows.h>
#include "layer/sparse/overloads.inc"

}  // namespace vok::sparse::exported
