/*
 * Computes a factor that is kept in a store, with only part of it in memory buffers at a time.
 * branch_step lays out a chain of tree nodes, passes earlier supernodes through the room left over
 * to subtract their updates, factors and writes the nodes that finish, and applies these to the
 * rest of the chain. single_step factors one supernode against the tails of its sources, read one
 * after another. A supernode's state goes from untouched over assembled to factored, and aim
 * assembles it on first use. mark_ is shared scratch that has to hold -1 when a step starts.
 */
#include "layer/solver/disk/disk_factorization.hpp"

#include "common/split.hpp"
#include "core/solver/analysis/schedule.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"

namespace vok::solver {
namespace {

// A window is read in pieces of about so many values, side by side.
constexpr i64 values_of_a_read = 1 << 16;

// The multiplications that are worth a thread, and the fewest rows of a target that one should get.
constexpr double work_for_a_thread = 2e5;
constexpr i64 least_rows_of_a_share = 96;

// Some rows of a target, and its updates.
struct Share {
    i64 first_update, end_update;
    Slice rows;
    double work;
};

// Calls visit(s) for the supernodes of the nodes that the step finishes, or of the others.
template <class Visit> void for_supernodes(const BranchStep& step, bool finished, const Visit& visit)
{
    for (const ChainNode& node : step.chain)
        for (i64 s = node.supernodes.first; s < node.supernodes.end && node.finished == finished; ++s) visit(s);
}

}  // namespace

// state_ and mark_ take their length from applied_, so the class must declare applied_ before
// them.
template <class T, class I>
DiskFactorization<T, I>::DiskFactorization(const StoredFactor<T, I>& stored, const Incoming<I>& incoming,
                                           SmallPivots<Real<T>> small_pivots)
    : stored_(stored),
      buffers_(stored_),
      applied_(stored.factor.structure.supernodes, 0),
      incoming_(incoming),
      small_pivots_(small_pivots),
      workers_(most_runners()),
      state_(applied_.size(), untouched),
      mark_(applied_.size(), -1)
{
}

template <class T, class I> void DiskFactorization<T, I>::branch_step(const BranchStep& step)
{
    // The chain takes the front of the buffers, and windows share what is left. Their updates have
    // to be in before anything of the chain is factored.
    const Room taken = lay_out(step.chain);
    for (const Window& window : windows_below(step, stored_.capacity - taken)) pass_window(window, taken);

    for (const ChainNode& node : step.chain)
        if (node.finished) starting(node.supernodes);
    Array<I> finishing;
    for_supernodes(step, true, [&](i64 s) {
        // From here to the end of the step, mark_ tells the place among the finishing supernodes,
        // and -1 means that a source isn't one of them. order_finishing and finish_all rely on it.
        mark_[s] = I(finishing.size());
        finishing.push_back(I(s));
    });
    finish_all(finishing);

    // Finishing targets got these updates in finish_all; the nodes that stay get them now, while
    // the sources are still in the buffers.
    Array<Update> updates;
    for_supernodes(step, false, [&](i64 s) {
        incoming_.for_sources(s, [&](i64 k, i64 nodes) {
            if (mark_[k] >= 0) updates.push_back({I(s), I(k), I(nodes)});
        });
    });
    apply_from_buffers(updates);
    for (const I s : finishing) mark_[s] = -1;
    for (const ChainNode& node : step.chain)
        if (node.finished) finished(node.supernodes);
}

template <class T, class I> void DiskFactorization<T, I>::write_unfinished(Range node)
{
    for (i64 s = node.first; s < node.end; ++s)
        if (state(s) == untouched) aim(s, 0);
    buffers_.write(node);
}

template <class T, class I> void DiskFactorization<T, I>::single_step(i64 s, Room slot)
{
    const ChainNode target{{s, s + 1}, true};
    // The target lies before `slot` and the tails are read from `slot` on, so a larger target
    // would be overwritten.
    if (!slot.holds(lay_out({&target, 1}))) throw StoreError{StoreError::no_room_for_panel};
    incoming_.for_sources(s, [&](i64 k, i64 nodes) {
        // Every tail lands in the same place, so each must be applied before the next is read.
        const Source<T, I> tail = read_tail(k, nodes, slot);
        const Update update{I(s), I(k), I(nodes)};
        apply({&update, 1}, [&](const Update&) { return tail; });
    });
    starting(target.supernodes);
    // finish factors what runner 0 is aimed at. Without sources nothing has aimed it or assembled
    // s, and apply may have used other runners.
    aim(s, 0);
    if (!finish(s, 0)) throw workers_[0].outcome;
    buffers_.write(target.supernodes);
    written(target.supernodes, 0);
    finished(target.supernodes);
}

template <class T, class I> PivotCounts DiskFactorization<T, I>::counts() const
{
    PivotCounts sum;
    for (const Worker& worker : workers_) sum += worker.outcome.counts;
    return sum;
}

// The chain lies in the buffers from its top down, so the nodes that stay for the next step keep their places.
template <class T, class I> Room DiskFactorization<T, I>::lay_out(std::span<const ChainNode> chain)
{
    Room taken;
    for (auto node = chain.rbegin(); node != chain.rend(); ++node) {
        if (node->supernodes.empty()) continue;
        taken = buffers_.place(node->supernodes, taken);
        // Both checks come before the rows are read, which keeps them within the buffers. A lack
        // of rows has its own error, so it is tested first.
        if (taken.rows > stored_.capacity.rows) throw StoreError{StoreError::no_room_for_rows};
        if (!stored_.capacity.holds(taken)) throw StoreError{StoreError::no_room_for_panel};
        buffers_.read_rows(node->supernodes);
    }
    return taken;
}

// Deals the supernodes below the chain to windows of this size. Those that don't reach the chain are never read.
template <class T, class I>
auto DiskFactorization<T, I>::windows_below(const BranchStep& step, Room room) -> Array<Window>
{
    Array<Update> updates;
    for (const ChainNode& node : step.chain)
        for (i64 s = node.supernodes.first; s < node.supernodes.end; ++s)
            incoming_.for_sources(s, [&](i64 k, i64 nodes) {
                if (!step.below[0].contains(k) && !step.below[1].contains(k)) return;
                updates.push_back({I(s), I(k), I(nodes)});
                mark_[k] = 0;
            });

    Array<Window> windows;
    Room used;
    for (const Range& region : step.below)
        for (i64 k = region.first; k < region.end; ++k) {
            if (mark_[k] < 0) continue;
            const Room size = stored_.size({k, k + 1});
            if (!room.holds(size)) throw StoreError{StoreError::no_room_for_window};
            if (windows.empty() || !room.holds(used + size)) {
                windows.emplace_back();
                used = {};
            }
            used = used + size;
            Array<Range>& runs = windows.back().runs;
            // A run is one piece to read. It grows while needed supernodes follow each other and
            // it has fewer than 65,536 lower values: 4, 5 and 7 give the runs 4 to 5 and 7.
            if (runs.empty() || runs.back().end < k || stored_.size(runs.back()).lower >= values_of_a_read)
                runs.push_back({k, k});
            runs.back().end = k + 1;
            mark_[k] = I(windows.size() - 1);
        }
    // Dealing in list order keeps the updates of a target together within each window, which apply
    // needs.
    for (const Update& update : updates) windows[mark_[update.source]].updates.push_back(update);
    for (const Update& update : updates) mark_[update.source] = -1;
    return windows;
}

template <class T, class I> void DiskFactorization<T, I>::pass_window(const Window& window, Room at)
{
    // Places depend on the run before, so they are found one by one; then the reads can go side by
    // side. The next window takes the same room, so the updates are applied before returning.
    for (const Range& run : window.runs) at = buffers_.place(run, at);
    run_parallel(i64(window.runs.size()), [&](i64 run) { buffers_.read(window.runs[run]); });
    apply_from_buffers(window.updates);
}

template <class T, class I> void DiskFactorization<T, I>::apply_from_buffers(std::span<const Update> updates)
{
    apply(updates, [&](const Update& update) { return source(update.source, update.nodes); });
}

// The targets are independent. There are often fewer than threads, so those with much work are cut by rows.
template <class T, class I>
void DiskFactorization<T, I>::apply(std::span<const Update> updates, FunctionRef<Source<T, I>(const Update&)> source_of)
{
    Array<Share> targets, shares;
    double total = 0;
    for (i64 u = 0; u < i64(updates.size()); ++u) {
        const Update& update = updates[u];
        // Updates of one target must be adjacent. If they came in two groups, the target would be
        // entered twice, and shares of both could change the same rows at once.
        if (u == 0 || update.target != updates[u - 1].target)
            targets.push_back({u, u, {0, structure().shape(update.target).height}, 0});
        const double work = work_of_update(update);
        targets.back().end_update = u + 1;
        targets.back().work += work;
        total += work;
        ++applied_[update.target];
    }
    const i64 threads = i64(std::clamp(total / work_for_a_thread, 1.0, double(workers_.size())));
    // Assembles each target once, in one piece, before its rows are shared out; otherwise several
    // runners could find it untouched and assemble it together.
    run_parallel(i64(targets.size()), threads, [&](i64 t, i64 runner) {
        const i64 s = updates[targets[t].first_update].target;
        if (state(s) == untouched) aim(s, runner);
    });

    for (const Share& whole : targets) {
        // A target with half of the work and 4 threads wants 0.5 * 8 + 1 = 5 pieces. With 300 rows
        // it gets ceil(300 / 96) = 4, of 75 rows each.
        const i64 wanted = threads > 1 ? i64(whole.work / total * double(2 * threads)) + 1 : 1;
        const i64 count = std::min(wanted, ceil_div(whole.rows.size, least_rows_of_a_share));
        for (i64 i = 0; i < count; ++i)
            shares.push_back({whole.first_update, whole.end_update, slice_even(whole.rows.size, count, i),
                              whole.work / double(count)});
    }
    std::ranges::sort(shares, std::greater(), &Share::work);
    run_in_order(i64(shares.size()), threads, [&](i64 piece, i64 runner) {
        const Share& share = shares[piece];
        SupernodeStep<T, I>& step = aim(updates[share.first_update].target, runner);
        // A row gets its updates in list order whatever the number of shares, so the cut doesn't
        // change the order of the sums.
        for (i64 u = share.first_update; u < share.end_update; ++u)
            step.subtract(source_of(updates[u]), share.rows.first, share.rows.first + share.rows.size);
    });
}

// The order in which workers take these supernodes, found as for a factorization in memory. It names them by their
// places in `finishing`.
template <class T, class I> Array<I> DiskFactorization<T, I>::order_finishing(std::span<const I> finishing)
{
    const i64 count = i64(finishing.size());
    Array<I> parent(count, -1);
    Array<double> work(count);
    for (i64 i = 0; i < count; ++i) {
        const I s = finishing[i];
        work[i] = work_of_update({s, s, I(structure().list(s).size())});
        incoming_.for_sources(s, [&](i64 k, i64 nodes) {
            if (mark_[k] < 0) return;
            // A source has to come before its target in `finishing`; else workers could wait for
            // each other without end.
            if (mark_[k] >= i) throw Outcome{status::bad_argument};
            // Places only rise, so the first target that uses a source is its parent: one used by
            // 5 and 7 gets 5.
            if (parent[mark_[k]] < 0) parent[mark_[k]] = I(i);
            work[i] += work_of_update({s, I(k), I(nodes)});
            ++applied_[s];
        });
    }
    return order_forest(parent, work, i64(workers_.size()));
}

// Workers wait for sources as they do in memory. Each writes what it has factored, while the others go on.
template <class T, class I> void DiskFactorization<T, I>::finish_all(std::span<const I> finishing)
{
    const Array<I> queue = order_finishing(finishing);
    Array<i64> item_start;
    // A positive entry opens an item and others continue it: signs + - - + - give starts 0, 3 and
    // the end 5. An empty queue gives the single start 0 and thus no items.
    for (i64 at = 0; at <= i64(queue.size()); ++at)
        if (at == 0 || at == i64(queue.size()) || queue[at] > 0) item_start.push_back(at);

    Cutoff cutoff;  // counts places in `finishing`, which mark_ holds
    const auto queued = [&](i64 at) -> i64 { return finishing[scheduled_supernode(queue[at])]; };
    const auto take = [&](i64 s, i64 runner) {
        const i64 place = mark_[s];
        if (cutoff.skips(place)) return;
        SupernodeStep<T, I>& step = aim(s, runner);
        incoming_.for_sources(s, [&](i64 k, i64 nodes) {
            if (mark_[k] < 0) return;
            // The cutoff ends the wait too, as a source that failed or was skipped never becomes
            // factored. Hence the check again before the subtraction.
            wait_until([&] { return state(k) == factored || cutoff.skips(place); });
            if (!cutoff.skips(place)) step.subtract(source(k, nodes));
        });
        if (!cutoff.skips(place) && !finish(s, runner)) cutoff.lower_to(place);
    };
    run_in_order(i64(item_start.size()) - 1, i64(workers_.size()), [&](i64 item, i64 runner) {
        try {
            for (i64 at = item_start[item], end = item_start[item + 1]; at < end;) {
                Range run{queued(at), queued(at)};
                // Supernodes that follow each other in the buffers are factored in turn, then
                // written in one go.
                for (; at < end && buffers_.continues(run, queued(at)); ++at) take(run.end++, runner);
                if (cutoff.is_set()) continue;
                buffers_.write(run);
                written(run, runner);
            }
        } catch (...) {
            // Others may be waiting for supernodes that this item will now never factor; they must
            // be let go before the exception leaves.
            cutoff.stop_all();
            throw;
        }
    });
    Outcome outcome;
    for (const Worker& worker : workers_) outcome += worker.outcome;
    if (!outcome.ok()) throw outcome;
}

// Factors the target of the runner's step, and keeps its diagonal for the solves. False at a bad pivot.
template <class T, class I> bool DiskFactorization<T, I>::finish(i64 s, i64 runner)
{
    Worker& worker = workers_[runner];
    const i64 first = structure().shape(s).first;
    if (const i64 column = worker.step->factor(small_pivots_, worker.outcome.counts)) {
        // `column` counts from 1 within the panel, and 0 means success: column 3 of a panel that
        // starts at 40 is reported as 42.
        worker.outcome += {status::singular, first + column - 1};
        return false;
    }
    if (stored_.diagonal) stored_.keep_diagonal(buffers_.panel(s), first);
    // The release makes the factored panel visible to those who see this state in finish_all, so
    // all writes to the panel and the diagonal come before it.
    state(s).store(factored, std::memory_order_release);
    return true;
}

template <class T, class I> Source<T, I> DiskFactorization<T, I>::source(i64 k, i64 nodes) const
{
    return source_in(stored_.factor.kind, structure(), buffers_.panel(k), structure().list(k).last(nodes));
}

// For single rows only. The diagonal block isn't read, so D comes from memory.
template <class T, class I> Source<T, I> DiskFactorization<T, I>::read_tail(i64 k, i64 nodes, Room slot) const
{
    const Factor<T, I>& factor = stored_.factor;
    const Shape shape = structure().shape(k);
    // 20 nodes of a source 8 wide take 160 values, and as many again if there is an upper part.
    const i64 values = nodes * shape.width, upper = factor.kind.has_upper() ? values : 0;
    if (!stored_.capacity.holds(slot + Room{nodes, values, upper})) throw StoreError{StoreError::no_room_for_window};

    const Store& store = *stored_.store;
    const Room from = stored_.start(k);
    Source<T, I> tail{{stored_.row_buffer + slot.rows, size_t(nodes)},
                      shape.width,
                      factor.l_val + slot.lower,
                      nodes,
                      nullptr,
                      nodes,
                      {}};
    store.read_tail(Stream::rows, from.rows, shape.height, 1, nodes, stored_.row_buffer + slot.rows);
    store.read_tail(Stream::lower, from.lower, shape.height, shape.width, nodes, factor.l_val + slot.lower);
    if (factor.kind.has_upper()) {
        store.read_tail(Stream::upper, from.upper, shape.below(), shape.width, nodes, factor.u_val + slot.upper);
        tail.upper = factor.u_val + slot.upper;
    }
    if (factor.kind.has_d()) {
        const i64 stride = stored_.diagonal_stride();
        tail.d = {stored_.diagonal + stride * shape.first, stride, stride == 2 ? factor.piv + shape.first : nullptr};
    }
    return tail;
}

// The runner's step, with s as its target. Whoever comes first assembles it.
template <class T, class I> SupernodeStep<T, I>& DiskFactorization<T, I>::aim(i64 s, i64 runner)
{
    std::optional<SupernodeStep<T, I>>& step = workers_[runner].step;
    if (!step) step.emplace(stored_.factor.kind, structure());
    step->aim(s, buffers_.panel(s), structure().list(s));
    if (state(s) == untouched) {
        assemble(s, *step);
        // Relaxed is enough: nobody waits for this state during a run, and runs hand a target to
        // one runner until it is assembled.
        state(s).store(assembled, std::memory_order_relaxed);
    }
    return *step;
}

// In multiplications, or somewhat more: the source needn't reach all of the target's columns.
template <class T, class I> double DiskFactorization<T, I>::work_of_update(const Update& update) const
{
    const Structure<I>& pattern = structure();
    // Nodes become scalars by the average block size. Blocks of 3, 10 nodes, a target of 4 and a
    // source of 5 give 27 * 10 * 4 * 5 = 5400, plus the fixed part.
    const double scalars = double(pattern.order()) / double(pattern.nodes);
    const i64 columns = std::min<i64>(update.nodes, pattern.own_nodes(update.target));
    return overhead_of_a_step +
           scalars * scalars * scalars * double(update.nodes) * double(columns * pattern.own_nodes(update.source));
}

#define VOK_INSTANCE(T, I) template class DiskFactorization<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
