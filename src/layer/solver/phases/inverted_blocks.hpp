// With VOK_PDS_INVERT_BLOCKS, the inverses of the diagonal blocks as they were factored. They are for whoever works on
// the record behind `pt`: no phase and no exported step reads them.
#pragma once

#include "core/solver/solve/substitution.hpp"
#include "layer/solver/disk/slot_on_disk.hpp"

namespace vok::solver {

template <class T, class I> void invert_block(Kind kind, const Panel<T, I>& panel, T* inverse)
{
    const Vectors<T> x{inverse, panel.width, panel.width};
    std::fill_n(inverse, panel.width * panel.width, T(0));
    for (i64 j = 0; j < panel.width; ++j) x.column(j)[j] = 1;
    forward_block(kind, false, panel, x);
    if (kind.has_d()) diagonal_block(kind, panel.width, panel.lower, panel.height + 1, panel.piv, x);
    backward_block(kind, false, panel, x);
}

// Those of the supernodes before `end`. All have their places.
template <class T, class I> void invert_diagonal_blocks(Problem<T, I>& problem, i64 end)
{
    const Factor<T, I> factor = problem.factor();
    const Structure<I>& structure = factor.structure;
    FactorSlot<T, I>& slot = problem.slot();
    Array<i64>& start = slot.inverse_start;
    if (start.empty()) problem.memory.obtain(start, structure.supernodes + 1);
    start[0] = 0;
    for (i64 s = 0; s < structure.supernodes; ++s)
        start[s + 1] = start[s] + structure.shape(s).width * structure.shape(s).width;
    if (slot.inverses.empty()) problem.memory.obtain(slot.inverses, start.back());

    const auto invert = [&](i64 s, const Panel<T, I>& panel) {
        invert_block(factor.kind, panel, slot.inverses.data() + start[s]);
    };
    if (problem.on_disk()) return for_panels_on_disk<T, I>(problem, {0, end}, invert);
    run_parallel(end, [&](i64 s) { invert(s, factor.panel(s)); });
}

}  // namespace vok::solver
