/*
 * Joins neighbouring rows with similar patterns into blocks, then shrinks the handle's graph to
 * one vertex for each block.
 */
#include "layer/solver/analysis/blocks.hpp"

#include "core/solver/analysis/likeness.hpp"
#include "core/solver/parameters.hpp"

namespace vok::solver {

template <class I> RowBlocks<I> blocks_of_alike_rows(const Analysis<I>& h)
{
    const Pattern<I> graph = pattern_of(h.xadj, h.adjncy);
    // A parameter of -80 gives a share of 0.8.
    const double share = -double(h.iparm[VOK_PDS_BLOCKS]) * 0.01;
    const bool marks = asks_for_marks(h.iparm);
    // Asked only for i > 0. Only neighbours are compared, so the first and last rows of a long
    // block may be less alike than the share asks.
    return find_blocks<I>(h.n, h.step_threads, [&](i64 i) {
        return !(marks && (h.row_select[i - 1] == 1 || h.row_select[i] == 1)) &&
               neighbours_alike(i - 1, graph.row(i - 1), i, graph.row(i), share, true);
    });
}

template <class I> void group_rows(Analysis<I>& h, RowBlocks<I> blocks)
{
    Array<I> start, neighbours;
    // Reads the old graph, so it has to come before the handle changes. Afterwards n counts blocks
    // and orig_n rows.
    blocks.pattern(pattern_of(h.xadj, h.adjncy), false, start, neighbours);
    h.orig_n = std::exchange(h.n, blocks.count());
    h.memory.replace(h.xadj, start);
    h.memory.replace(h.adjncy, neighbours);
    h.memory.replace(h.block_start, blocks.start);
}

#define VOK_INSTANCE(I)                                             \
    template RowBlocks<I> blocks_of_alike_rows(const Analysis<I>&); \
    template void group_rows(Analysis<I>&, RowBlocks<I>);
VOK_INSTANCE(i32)
VOK_INSTANCE(i64)

}  // namespace vok::solver
