// From the pattern of A to its fronts: the columns are ordered by nested dissection of the graph of A'A.
#pragma once

#include "core/sparse/qr/tree.hpp"

namespace vok::sparse::qr {

// The same on any number of threads. Throws std::bad_alloc.
FrontTree analyse(Rows a);

}  // namespace vok::sparse::qr
