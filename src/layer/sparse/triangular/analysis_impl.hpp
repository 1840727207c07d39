// The functions of an analysis. They take long to compile, so only analysis_real.cpp and analysis_complex.cpp do.
#pragma once

#include <mutex>
#include <numeric>

#include "core/sparse/triangular/block_kernels.hpp"
#include "layer/sparse/mirror.hpp"
#include "layer/sparse/triangular/analysis.hpp"

namespace vok::sparse {

// slices_of reads schedule_ and layout_, so the class must go on declaring these before lower_ and
// upper_: members are initialised in that order. The workspace has room for two vectors only if
// both sides are there, as a Gauss-Seidel step needs both.
template <class T, class I>
Analysis<T, I>::Analysis(const SplitRows<I>& rows, const i64* origins, Sides sides, Schedule schedule,
                         ChunkLayout layout)
    : rows_(rows.rows),
      sides_(sides),
      schedule_(std::move(schedule)),
      layout_(layout),
      lower_(sides.lower ? slices_of(rows, origins, Side::lower) : SideSlices<T, I>()),
      upper_(sides.upper ? slices_of(rows, origins, Side::upper) : SideSlices<T, I>()),
      work_(sides.lower && sides.upper ? 2 * rows_ : 0)
{
    // Just the way of reading changes: the slices were filled as wide chunks and stay as they are.
    if (layout == ChunkLayout::wide && is_regular()) layout_ = ChunkLayout::regular;
}

// One pass finds the shape of each chunk and the room that it takes, a second one fills that room.
template <class T, class I>
SideSlices<T, I> Analysis<T, I>::slices_of(const SplitRows<I>& a, const i64* origins, Side side) const
{
    const i64 count = i64(schedule_.blocks().size());
    // Steps number the blocks in the order of this side's sweep, and the slices are stored by
    // step, so a sweep goes through them from front to back.
    const auto rows_at = [&](i64 step) { return schedule_.blocks()[in_sweep_order(side, count, step)]; };
    SideSlices<T, I> slices;
    Array<SlicePlace>& starts = slices.block_starts;
    const auto for_all_chunks = [&](Slice steps, const auto& visit) {
        for (i64 step = steps.first; step < steps.first + steps.size; ++step) {
            SlicePlace at = starts[step];
            for_chunks(rows_at(step), chunk_rows(layout_), side,
                       [&](Slice rows) { at = at + visit(ChunkEntries<T, I>(a, side, rows, layout_), at, step); });
        }
    };
    // At first only the chunk numbers are known, which is enough to place the heads. Blocks of 10
    // and 8 rows in chunks of 4 start at chunks 0 and 3, and there are 5 in all.
    starts.resize(count + 1);
    for (i64 step = 0; step < count; ++step)
        starts[step + 1].chunk = starts[step].chunk + ceil_div(rows_at(step).size, chunk_rows(layout_));
    slices.heads.resize(starts.back().chunk);

    Array<SlicePlace> rooms(count);
    schedule_.in_portions([&](Slice steps) {
        for_all_chunks(steps, [&](const ChunkEntries<T, I>& chunk, const SlicePlace& at, i64 step) {
            slices.heads[at.chunk] = chunk.head();
            const SlicePlace room = chunk.room(slices.heads[at.chunk]);
            // The room must count the chunk itself, because `at` moves on by nothing else and the
            // sums below replace the chunk numbers too. Each step writes to its own entry, so
            // portions don't collide.
            rooms[step] = rooms[step] + room;
            return room;
        });
    });
    // Rooms a, b, c become starts 0, a, a + b, a + b + c; the last one is the size of the arrays.
    std::partial_sum(rooms.begin(), rooms.end(), starts.begin() + 1);
    slices.values.resize(starts.back().value);
    slices.sources.resize(starts.back().value);
    slices.indices.resize(starts.back().index);
    slices.masks.resize(starts.back().mask);

    // Where a value is to be fetched from: the given origin in units of origin_unit, or the
    // position of the entry itself.
    const auto source = [&](i64 position) { return origins ? origins[position] / origin_unit : position; };
    std::mutex merging;
    schedule_.in_portions([&](Slice steps) {
        // Each portion gathers its repeated entries alone and takes the lock once, not for every
        // chunk.
        Array<RepeatedEntry<I>> repeated;
        for_all_chunks(steps, [&](const ChunkEntries<T, I>& chunk, const SlicePlace& at, i64) {
            return chunk.write(source, slices, at, repeated);
        });
        const std::lock_guard turn(merging);
        slices.repeated.insert(slices.repeated.end(), repeated.begin(), repeated.end());
    });
    std::ranges::sort(slices.repeated);  // so that sums don't depend on the threads
    return slices;
}

// The parallel pass sets the values anew, then repeated entries are added to them, so the order
// matters: an entry stored as 2 and again as 3 becomes 5. The additions stay on one thread because
// several may go to the same place.
template <class T, class I> void Analysis<T, I>::take_values(const T* numbers)
{
    for (SideSlices<T, I>* side : {&lower_, &upper_}) {
        const i64 count = i64(side->values.size()), pieces = pieces_for_work(count);
        run_parallel(pieces, [&](i64 piece) { side->take_values(numbers, slice_even(count, pieces, piece)); });
        for (const auto& [place, source] : side->repeated) side->values[place] += numbers[source];
    }
}

// A side that the analysis was made without has no heads and so doesn't stand in the way.
template <class T, class I> bool Analysis<T, I>::is_regular() const
{
    const auto whole = [](const Slice& block) { return block.size % chunk_rows(ChunkLayout::regular) == 0; };
    const auto chain = [](const ChunkHead<I>& head) { return head.inner_distances == beside_diagonal; };
    return std::ranges::all_of(schedule_.blocks(), whole) && std::ranges::all_of(lower_.heads, chain) &&
           std::ranges::all_of(upper_.heads, chain);
}

// Calls use(reader of the block, its rows).
template <class T, class I>
template <Side side, class Use>
void Analysis<T, I>::with_reader(i64 block, const Use& use) const
{
    const SideSlices<T, I>& slices = side == Side::lower ? lower_ : upper_;
    // Starts are stored by step, and the call that turned steps into blocks has to turn a block
    // back into its step. That holds while in_sweep_order is its own inverse, as a reversal is: of
    // 5 blocks, block 0 is step 4 and step 4 is block 0.
    const SlicePlace& start = slices.block_starts[in_sweep_order(side, i64(schedule_.blocks().size()), block)];
    const Slice rows = schedule_.blocks()[block];
    // The layout is chosen once per block, so that the reader's loops have it as a constant.
    switch (layout_) {
        case ChunkLayout::narrow:
            return use(BlockReader<T, I, ChunkLayout::narrow, side>(slices, start), rows);
        case ChunkLayout::wide:
            return use(BlockReader<T, I, ChunkLayout::wide, side>(slices, start), rows);
        case ChunkLayout::regular:
            return use(BlockReader<T, I, ChunkLayout::regular, side>(slices, start), rows);
    }
}

template <class T, class I>
template <Side side, SweepKind kind>
void Analysis<T, I>::sweep(bool shared, const SweepVectors<T>& vectors, FunctionRef<void(Slice)> start)
{
    schedule_.sweep(side, shared, start, [&](i64 block) {
        with_reader<side>(block, [&](auto reader, Slice rows) { reader.template solve<kind>(rows, vectors); });
    });
}

// Adds to y, so its rows must hold numbers already. Sweep order follows the slices through memory;
// the product itself doesn't need it.
template <class T, class I> template <Side side> void Analysis<T, I>::add_product(Slice blocks, const T* x, T* y) const
{
    for (i64 step = 0; step < blocks.size; ++step)
        with_reader<side>(blocks.first + in_sweep_order(side, blocks.size, step),
                          [&](auto reader, Slice rows) { reader.multiply(rows, x, y); });
}

inline constexpr auto nothing_first = [](Slice) {};

// Turns the side into a template argument. Only the inverses of the diagonal are used, and null
// stands for ones.
template <class T, class I>
void Analysis<T, I>::solve(Side side, bool shared, const Diagonal<T>& diagonal, const T* x, T* y)
{
    if (side == Side::lower)
        sweep<Side::lower, SweepKind::solve>(shared, {diagonal.inverses, x, y}, nothing_first);
    else
        sweep<Side::upper, SweepKind::solve>(shared, {diagonal.inverses, x, y}, nothing_first);
}

// For rows (2, 1) and (1, 2), b = (3, 3) and a start from zero, the forward sweep gives x = (1.5,
// 0.75) and rests = (3, 1.5). The backward sweep gives x = (1.125, 0.75) and leaves (0.75, 0) in
// y, to which the last product adds (2.25, 2.625).
template <class T, class I>
void Analysis<T, I>::relax(const Loan<T>& work, const Diagonal<T>& diagonal, bool from_zero, const T* b, T* x, T* y)
{
    // (L + D) x1 = b - U x0;   (D + U) x2 = b - L x1;   y = A x2 = U x2 + (L + D) x2
    // `rests` is b - L x1, which the forward sweep has at hand, and `start_product` is U x0.
    T *const rests = work.data(), *const start_product = rests + rows_;
    // Whoever holds the handle's own workspace may share the sweep; a call with other memory
    // sweeps alone.
    const bool shared = work.is_of_handle();
    const SweepVectors<T> forward{diagonal.inverses, b, x, rests, start_product};
    // U x of a whole lane needs no waiting: the rows that it reads wait for this lane, so they still have their start.
    const auto multiply_start = [&](Slice lane) {
        const Slice top = schedule_.blocks()[lane.first], bottom = schedule_.blocks()[lane.first + lane.size - 1];
        // add_product adds, so the lane's rows are cleared first.
        std::fill(start_product + top.first, start_product + bottom.first + bottom.size, T(0));
        add_product<Side::upper>(lane, x, start_product);
    };
    if (from_zero)
        sweep<Side::lower, SweepKind::from_zero>(shared, forward, nothing_first);
    else
        sweep<Side::lower, SweepKind::from_start>(shared, forward, multiply_start);
    if (!y) return solve(Side::upper, shared, diagonal, rests, x);
    // Solves for x and forms U x in y on the way; `added` then keeps that while L and D are put on
    // top.
    sweep<Side::upper, SweepKind::with_product>(shared, {diagonal.inverses, rests, x, y}, nothing_first);
    multiply({.lower = true, .upper = false, .added = true}, diagonal, x, y, nullptr);
}

// `terms` may name only sides that the analysis was made with. x and y must be different arrays,
// as y is written before the sides read x.
template <class T, class I>
void Analysis<T, I>::multiply(ProductTerms terms, const Diagonal<T>& diagonal, const T* x, T* y, T* dot) const
{
    const Array<Slice>& blocks = schedule_.blocks();
    const i64 count = i64(blocks.size());
    const i64 pieces = std::min(count, pieces_for_work(i64(lower_.values.size()) + rows_));
    Array<T> sums(dot ? pieces : 0);
    run_parallel(pieces, [&](i64 piece) {
        const Slice own = slice_even(count, pieces, piece);
        const auto for_rows = [&](const auto& body) {
            for (const Slice& block : std::span(blocks).subspan(own.first, own.size))
                for (i64 row = block.first; row < block.first + block.size; ++row) body(row);
        };
        // This pass comes first because it sets y, while the sides add to it.
        for_rows([&](i64 row) {
            y[row] = (terms.added ? y[row] : T(0)) + (diagonal.values ? product(diagonal.values[row], x[row]) : x[row]);
        });
        if (terms.lower) add_product<Side::lower>(own, x, y);
        if (terms.upper) add_product<Side::upper>(own, x, y);
        if (!dot) return;
        T sum = 0;
        // No other piece writes to these rows, so y is final here.
        for_rows([&](i64 row) { sum += product(conjugate(x[row]), y[row]); });
        sums[piece] = sum;
    });
    if (dot) *dot = std::accumulate(sums.begin(), sums.end(), T(0));
}

}  // namespace vok::sparse
