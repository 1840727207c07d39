// Variable blocks: for the graph of a handle, and for a matrix with its values. The two have rules of their own.
#include "layer/solver/analysis/blocks.hpp"

#include <vok/solver_analysis.h>

#include <memory>

#include "core/solver/analysis/likeness.hpp"
#include "core/solver/parameters.hpp"
#include "layer/solver/analysis/graph.hpp"

namespace vok::solver {

namespace {

constexpr i64 least_rows_of_a_chunk = 3;

// The status of the step on a handle if it is the block patterns that find no room.
constexpr i32 no_memory_for_blocks = -1;

template <class I> struct Blocks {
    Array<I> of_row, start;

    i64 count() const { return i64(start.size()) - 1; }
    i64 size(i64 block) const { return start[block + 1] - start[block]; }
    void pattern(const Pattern<I>& a, bool with_diagonal, Array<I>& to_start, Array<I>& to_column,
                 MemoryAccount& memory) const
    {
        const auto rows_of = [&](I block) { return std::views::iota(start[block], start[block + 1]); };
        pattern_of_groups(a, count(), rows_of, of_row.data(), with_diagonal, to_start, to_column, memory);
    }
};

// joins(i) tells whether row i continues the block of row i - 1. Each chunk numbers its blocks from 0; then the
// chunks are joined at their seams.
template <class I, class Joins> Blocks<I> find_blocks(i64 n, i64 chunks, const Joins& joins)
{
    chunks = std::max<i64>(std::min(chunks, n / least_rows_of_a_chunk), 1);
    Blocks<I> blocks{Array<I>(n), {}};
    Array<I>& of_row = blocks.of_row;
    run_parallel(chunks, [&](i64 chunk) {
        const Slice rows = slice_even(n, chunks, chunk);
        for (i64 i = rows.first; i < rows.first + rows.size; ++i)
            of_row[i] = i == rows.first ? 0 : of_row[i - 1] + !joins(i);
    });
    for (i64 chunk = 1; chunk < chunks; ++chunk) {
        const Slice rows = slice_even(n, chunks, chunk);
        const I offset = of_row[rows.first - 1] + !joins(rows.first);
        for (I& block : std::span(of_row).subspan(rows.first, rows.size)) block += offset;
    }
    blocks.start.assign(n > 0 ? of_row[n - 1] + 2 : 1, 0);
    for (i64 i = 0; i < n; ++i) blocks.start[of_row[i] + 1] = I(i + 1);
    return blocks;
}

// Whether row i is like the row before it, in parts of that one's length.
template <class I> bool alike_in_pattern(const Pattern<I>& a, i64 i, double tolerance)
{
    const double before = double(a.length(i - 1)), length = double(a.length(i));
    if (before == 0 || length == 0 || std::abs(before - length) / before > tolerance) return false;
    return (before - double(shared_columns(a.row(i - 1), a.row(i)))) / before <= tolerance;
}

// An array for the caller: his own, or a new one that he gets if all goes well.
template <class X> class Result {
public:
    Result(X** variable, i64 count)
        : variable_(variable), fresh_(*variable ? nullptr : CoreAllocator<X>().allocate(count), vok_serv_free)
    {
    }
    X* data() const { return fresh_ ? fresh_.get() : *variable_; }
    void hand_over() { *variable_ = fresh_ ? fresh_.release() : *variable_; }

private:
    X** variable_;
    std::unique_ptr<X, void (*)(void*)> fresh_;
};

// Where rows are marked, the marks are needed. They are the caller's array, and gone once the entry has analysed.
template <class I> bool can_group_rows(const Handle<I>& h)
{
    return has_graph(h) && h.block_start.empty() && (h.row_select || !asks_for_marks(h.iparm));
}

template <class I> i32 group_rows_of_handle(void* handle)
{
    return on_handle<Handle<I>>(handle,
                                [](Handle<I>& h) { return can_group_rows(h) ? group_rows(h) : status::bad_argument; });
}

template <class R, class I>
void convert_to_vbsr(const I* n, const R* values, const I* ia, const I* ja, I* nb, R** vbsr_values, I** vbsr_ia,
                     I** vbsr_ja, I** vbsr_part, I* max_block_size, I percent, I* vbsr_nval, I kind)
try {
    const Pattern<I> a{*n, ia, ja, 1};
    Array<I> start, column;
    symmetric_pattern(a, start, column);
    // Rounded by itself: fused with the subtraction, it would move rows that lie right at the threshold.
    const volatile R share = R(double(R(percent)) * 0.01);
    const double tolerance = R(1) - share;
    const Blocks<I> blocks = find_blocks<I>(a.n, vok_serv_get_max_threads(), [&](i64 i) {
        return alike_in_pattern(pattern_of(start, column), i, tolerance);
    });
    MemoryAccount uncounted;
    blocks.pattern(a, true, start, column, uncounted);
    const Pattern<I> grouped = pattern_of(start, column);

    Array<i64> block_place(grouped.entries() + 1);
    i64 largest = 1;
    for (i64 b = 0; b < grouped.n; ++b) {
        largest = std::max(largest, blocks.size(b));
        for (i64 p = start[b]; p < start[b + 1]; ++p) block_place[p + 1] = blocks.size(b) * blocks.size(column[p]);
    }
    lengths_to_starts(block_place.data(), grouped.entries());

    Result<I> to_part(vbsr_part, grouped.n + 1), to_start(vbsr_ia, grouped.n + 1),
        to_column(vbsr_ja, grouped.entries());
    Result<R> to_values(vbsr_values, kind * block_place.back());
    const auto from_one = [](I number) { return number + 1; };
    std::ranges::transform(blocks.start, to_part.data(), from_one);
    std::ranges::transform(start, to_start.data(), from_one);
    std::ranges::transform(column, to_column.data(), from_one);
    std::fill_n(to_values.data(), kind * block_place.back(), R(0));
    for_items(a.n, 4 * a.entries(), [&](i64 i) {
        const i64 b = blocks.of_row[i];
        for (i64 p = a.first(i); p < a.first(i + 1); ++p) {
            const i64 j = a.column[p] - 1, c = blocks.of_row[j];
            const i64 place =
                block_place[grouped.find(b, c)] + i - blocks.start[b] + (j - blocks.start[c]) * blocks.size(b);
            std::copy_n(values + kind * p, kind, to_values.data() + kind * place);
        }
    });
    to_part.hand_over();
    to_start.hand_over();
    to_column.hand_over();
    to_values.hand_over();
    *nb = I(grouped.n);
    *max_block_size = I(largest);
    *vbsr_nval = I(block_place.back());
} catch (const NoMemory&) {
    // The caller sees that nothing was written.
}

}  // namespace

template <class I> i32 group_rows(Handle<I>& h)
{
    const i64 held = h.memory.current;
    i32 failure = status::no_memory;
    try {
        const Pattern<I> graph{h.n, h.xadj.data(), h.adjncy.data()};
        const double threshold = -double(h.iparm[VOK_PDS_BLOCKS]) * 0.01;
        const bool marks = asks_for_marks(h.iparm);
        Blocks<I> blocks = find_blocks<I>(h.n, h.step_threads, [&](i64 i) {
            return !(marks && (h.row_select[i - 1] == 1 || h.row_select[i] == 1)) &&
                   neighbours_alike(i - 1, graph.row(i - 1), i, graph.row(i), threshold, true);
        });
        h.memory.add(blocks.of_row);
        h.memory.add(blocks.start);
        Array<I> xadj, adjncy, block_ia, block_ja, full_ptr;
        h.memory.obtain(full_ptr, blocks.count() + 1);

        failure = no_memory_for_blocks;
        blocks.pattern(graph, false, xadj, adjncy, h.memory);
        if (h.unsym) blocks.pattern({h.n, h.ia, h.ja}, true, block_ia, block_ja, h.memory);
        for (i64 b = 0; b <= blocks.count(); ++b) full_ptr[b] = h.unsym ? block_ia[b] : I(xadj[b] + b);

        h.orig_n = std::exchange(h.n, blocks.count());
        h.memory.release(h.xadj);
        h.memory.release(h.adjncy);
        h.xadj.swap(xadj);
        h.adjncy.swap(adjncy);
        h.block_ia.swap(block_ia);
        h.block_ja.swap(block_ja);
        h.row_to_block.swap(blocks.of_row);
        h.block_start.swap(blocks.start);
        h.orig_full_ptr = std::exchange(h.full_ptr, std::move(full_ptr));
        return status::ok;
    } catch (const NoMemory&) {
        h.memory.current = held;
        return failure;
    }
}

template <class I> void ungroup_rows(Handle<I>& h)
{
    if (h.block_start.empty()) return;
    h.n = h.orig_n;
    for (Array<I>* of_blocks :
         {&h.block_start, &h.row_to_block, &h.xadj, &h.adjncy, &h.full_ptr, &h.orig_full_ptr, &h.block_ia, &h.block_ja})
        h.memory.release(*of_blocks);
}

template i32 group_rows(Handle<i32>&);
template i32 group_rows(Handle<i64>&);
template void ungroup_rows(Handle<i32>&);
template void ungroup_rows(Handle<i64>&);

}  // namespace vok::solver

using namespace vok::solver;

#define BLOCKS(copy, R, I)                                                                                          \
    int32_t vok_pds_##copy##pds_create_vbsr_omp(void* handle) { return group_rows_of_handle<I>(handle); }           \
    void vok_pds_##copy##convert_to_vbsr(const I* n, const R* a, const I* ia, const I* ja, I* nb, R** values,       \
                                         I** vbsr_ia, I** vbsr_ja, I** part, I* max_block_size, I percent, I* nval, \
                                         I kind)                                                                    \
    {                                                                                                               \
        convert_to_vbsr(n, a, ia, ja, nb, values, vbsr_ia, vbsr_ja, part, max_block_size, percent, nval, kind);     \
    }
BLOCKS(, double, int64_t)
BLOCKS(sp_, float, int64_t)
BLOCKS(lp64_, double, int32_t)
BLOCKS(lp64_sp_, float, int32_t)
