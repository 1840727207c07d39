// The ways to carry out a plan with a factor in memory. Without memory they throw before anything is written.
#pragma once

#include "core/solver/solve/row_map.hpp"
#include "layer/solver/solve/tree_runner.hpp"

namespace vok::solver {

template <class T, class I> struct Solve {
    Factor<T, I> factor;
    i64 most_below;  // no supernode has more rows below its diagonal block
    Plan plan;
    Tree<I> tree = Tree<I>::one_leaf(factor.structure.supernodes);
    RowMaps<T, I> maps = {};

    // For exported steps. In place and on this thread: the supernodes one after the other, all columns at once. Needs
    // no tree and no maps.
    void in_turn(Vectors<T> x) const;

    // From b to x, which may be the same. Chunks of columns run side by side; threads that are left walk the tree.
    void on_threads(i64 threads, Vectors<const T> b, Vectors<T> x) const;
};

#define VOK_DECLARE(T, I) extern template struct Solve<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_DECLARE)
#undef VOK_DECLARE

}  // namespace vok::solver
