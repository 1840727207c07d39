// The places of A's entries in the factor: the analysis finds them once for all factorizations.
#pragma once

#include "core/solver/pattern.hpp"
#include "core/solver/symbolic.hpp"

namespace vok::solver {

// Makes the entry maps of a structure. `a` counts rows, or fixed blocks, from 0, and `order` orders them. It is the
// upper triangle if the structure has no U. Else row k of what is factored is row match[k] of `a` (null: row k).
template <class I> void map_entries(Symbolic<I>& symbolic, const Pattern<I>& a, const Order<I>& order, const I* match);

}  // namespace vok::solver
