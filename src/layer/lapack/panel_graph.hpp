// The schedule of the blocked factorizations: LU, Cholesky and QR differ in their steps, not in their
// order.
#pragma once

#include <vok/service.h>

#include <oneapi/tbb/spin_mutex.h>

#include <algorithm>
#include <mutex>

#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/blas/work.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/service/mode.hpp"

namespace vok::lapack {

struct Range {
    i64 first, last;  // without the last
};

// The columns of a matrix in blocks of nb: first those that are factored, then the others.
struct BlockColumns {
    i64 factored, n, nb;

    i64 panels() const { return ceil_div(factored, nb); }
    i64 blocks() const { return panels() + ceil_div(n - factored, nb); }
    i64 start(i64 block) const
    {
        return block <= panels() ? std::min(block * nb, factored) : std::min(factored + (block - panels()) * nb, n);
    }
    i64 width(i64 block) const { return start(block + 1) - start(block); }
    Range columns(Range blocks) const { return {start(blocks.first), start(blocks.last)}; }
};

// The threads that a factorization is worth: all, when it takes as much work as that of a square matrix of
// the order `least`.
inline i64 worthwhile_threads(i64 least, i64 m, i64 n)
{
    const bool large = double(m) * double(n) * double(std::min(m, n)) >= double(least) * double(least) * double(least);
    return large && std::min(m, n) > 0 ? vok_serv_get_max_threads() : 1;
}

// How long a factorization takes on one thread. It does this share of a product's multiplications.
template <class T> double factor_nanoseconds(double share, i64 m, i64 n)
{
    return share * blas::work_of<T>(m, n, std::min(m, n)) * blas::nanoseconds_per_work;
}

// Some 40 panels keep all threads at work to the end; a few more or less make no difference. The kernels want multiples
// of 8.
constexpr i64 widest_panel = 96;
constexpr i64 columns_of_panel(i64 order) { return std::clamp<i64>(order / 40 / 8 * 8, 16, widest_panel); }

// Narrow panels keep many threads at work. As long as most of them are busy elsewhere, wider ones are faster.
inline i64 panel_width(const Crew& crew, i64 nb) { return crew.complete() ? nb : std::min(2 * nb, widest_panel); }

// The work on the next panel holds up everybody who has nothing else to do. So it is cut into slices that
// idle threads can take: body(first row, rows). Each begins at a multiple of the unit.
template <class Body> void in_row_slices(i64 rows, const Body& body, i64 unit = 12)
{
    constexpr i64 slices = 4, worth_slicing = 512;
    run_parallel(rows < worth_slicing ? 1 : slices, [&](i64 slice) {
        if (rows < worth_slicing) return body(i64(0), rows);
        const Slice share = slice_in_units(rows, unit, slices, slice);
        body(share.first, share.size);
    });
}

// A matrix of `blocks` block columns, of which the first `panels` are factored, one after the other.
// Each factored panel has to be applied to every block on its right, in the order of the panels:
//
//   update(panels, blocks)   applies a range of factored panels to a range of blocks
//   factor(panel)            factors a block that has seen all panels before it; false ends the run
//
// A thread takes the leftmost block that has something to do, so the next panel is factored while the others
// still work on the blocks far from it. Those may lag behind by several panels and catch up in one go, but not
// so far that a few threads are left with them at the end. Threads come and go as there is work, so none waits
// for another.
template <class Update, class Factor> class PanelGraph {
public:
    PanelGraph(const BlockColumns& columns, i64 threads, Update update, Factor factor)
        : panels_(columns.panels()),
          blocks_(columns.blocks()),
          threads_(threads),
          update_(update),
          factor_(factor),
          state_(blocks_)
    {
    }

    // False when there was no memory for the schedule; nothing has been done then.
    bool run()
    {
        if (!state_) return false;
        std::fill_n(state_.data(), blocks_, Block{0, false});
        run_on_demand(threads_, [&](Reserve& reserve, i64) { work(reserve); });
        return true;
    }

private:
    struct Block {
        i64 applied;  // the panels that it has seen
        bool busy;
    };
    struct Work {
        Range panels, blocks;
    };

    bool is_next_panel(i64 block) const { return block == factored_ && block < panels_; }

    // The leftmost block from `block` on that has something to do; blocks_ if there is none.
    i64 find_ready(i64 block) const
    {
        while (block < blocks_ && (state_[block].busy || (state_[block].applied == factored_ && !is_next_panel(block))))
            ++block;
        return block;
    }

    // The leftmost block that has something to do, unless another has fallen too far behind.
    i64 choose_block() const
    {
        const i64 leftmost = find_ready(factored_);
        i64 longest_lag = std::max<i64>((blocks_ - factored_) / 6, 1), chosen = leftmost;
        for (i64 block = leftmost; block < blocks_; block = find_ready(block + 1))
            if (const i64 lag = factored_ - state_[block].applied; lag > longest_lag) {
                longest_lag = lag;
                chosen = block;
            }
        return chosen;
    }

    // Neighbours that are equally far are updated together, which the kernels like. But blocks that will
    // soon be panels must not be held up, and every thread should find something.
    i64 widest_group(i64 block) const
    {
        return std::clamp<i64>(std::min(block - factored_, (blocks_ - factored_) / threads_), 1, blocks_ - block);
    }

    bool take(Work& work)
    {
        const i64 first = choose_block();
        if (stopped_ || first == blocks_) return false;
        const i64 applied = state_[first].applied, limit = first + widest_group(first);
        i64 last = first;
        while (last < limit && !state_[last].busy && state_[last].applied == applied) state_[last++].busy = true;
        work = {{applied, factored_}, {first, last}};
        return true;
    }

    // Work that nobody has taken yet, as far as there are threads for it.
    i64 count_ready() const
    {
        i64 ready = 0;
        for (i64 block = find_ready(factored_); block < blocks_ && ready < threads_; block = find_ready(block + 1))
            ++ready;
        return ready;
    }

    // How panels and blocks are grouped depends on the timing, and the kernels' rounding on the sizes they get.
    void update(const Work& work) const
    {
        if (work.panels.first == work.panels.last) return;
        if (!strictly_reproducible()) return update_(work.panels, work.blocks);
        for (i64 block = work.blocks.first; block < work.blocks.last; ++block)
            for (i64 panel = work.panels.first; panel < work.panels.last; ++panel)
                update_(Range{panel, panel + 1}, Range{block, block + 1});
    }

    void work(Reserve& reserve)
    {
        std::unique_lock lock(mutex_);
        for (Work work; take(work);) {
            const bool panel = is_next_panel(work.blocks.first);
            const i64 waiting = count_ready();
            lock.unlock();
            reserve.call(waiting);
            update(work);
            const bool good = !panel || factor_(work.blocks.first);
            lock.lock();
            for (i64 block = work.blocks.first; block < work.blocks.last; ++block)
                state_[block] = {work.panels.last, false};
            factored_ += panel;
            stopped_ |= !good;
        }
    }

    const i64 panels_, blocks_, threads_;
    const Update update_;
    const Factor factor_;
    const Buffer<Block> state_;  // guarded by the mutex, like all below it

    tbb::spin_mutex mutex_;
    i64 factored_ = 0;
    bool stopped_ = false;
};

}  // namespace vok::lapack
