// The exported steps that group rows into variable blocks: those of a handle's graph, and those of a matrix with its
// values. The two have rules of their own.
#include <vok/solver_analysis.h>

#include <memory>

#include "core/solver/analysis/likeness.hpp"
#include "core/solver/parameters.hpp"
#include "layer/solver/analysis/blocks.hpp"
#include "layer/solver/analysis/graph.hpp"
#include "layer/solver/single_steps/on_handle.hpp"

namespace vok::solver {

namespace {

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
template <class I> bool can_group_rows(const Analysis<I>& h)
{
    return has_graph(h) && h.block_start.empty() && (h.row_select || !asks_for_marks(h.iparm));
}

// The status if it is a pattern of the blocks that finds no room.
constexpr i32 no_memory_for_pattern = -1;

// Unlike the entry, also groups the pattern itself if it isn't that of a triangle.
template <class I> i32 group_rows_of_handle(void* handle)
{
    return on_handle<Analysis<I>>(handle, [](Analysis<I>& h) {
        if (!can_group_rows(h)) return status::bad_argument;
        i32 failure = status::no_memory;
        try {
            RowBlocks<I> blocks = blocks_of_alike_rows(h);
            Array<I> row_to_block = blocks.of_row, full_ptr(blocks.start.size()), block_ia, block_ja;
            failure = no_memory_for_pattern;
            if (h.unsym) blocks.pattern({h.n, h.ia, h.ja}, true, block_ia, block_ja);
            group_rows(h, std::move(blocks));
            for (i64 b = 0; b <= h.n; ++b) full_ptr[b] = h.unsym ? block_ia[b] : I(h.xadj[b] + b);
            h.memory.add(full_ptr);
            h.orig_full_ptr = std::exchange(h.full_ptr, std::move(full_ptr));
            h.memory.replace(h.row_to_block, row_to_block);
            h.memory.replace(h.block_ia, block_ia);
            h.memory.replace(h.block_ja, block_ja);
            return status::ok;
        } catch (const NoMemory&) {
            return failure;
        }
    });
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
    const RowBlocks<I> blocks = find_blocks<I>(a.n, vok_serv_get_max_threads(), [&](i64 i) {
        return alike_in_pattern(pattern_of(start, column), i, tolerance);
    });
    blocks.pattern(a, true, start, column);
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
