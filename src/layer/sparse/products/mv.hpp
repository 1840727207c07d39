#pragma once

#include "layer/sparse/sharing.hpp"

namespace vok::sparse {

// What the stages store for mv and dotmv; `dot` is null for mv.
template <class T, class I> using VectorProduct = void(const Handle<I>&, const OpHint<I>&, const Operands<T>&, T* dot);

}  // namespace vok::sparse
