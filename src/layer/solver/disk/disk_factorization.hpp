// The factorization with the factor on disk, for all kinds and storage forms. It is left-looking like the one in
// memory and does the same step for each supernode; what it adds is which panels are in the buffers when.
#pragma once

#include <atomic>
#include <optional>

#include "common/function_ref.hpp"
#include "common/instances.hpp"
#include "core/solver/disk/branch_schedule.hpp"
#include "core/solver/disk/stored_factor.hpp"
#include "core/solver/factor/supernode_step.hpp"
#include "layer/solver/factor/progress.hpp"

namespace vok::solver {

// The sources of supernode s stand in the slots start[s] - base to end[s] - base - 1.
template <class I> struct Incoming {
    const i64* start;
    const i64* end;
    i64 base;
    const I* source;               // from 1
    const I* rows;                 // as in Links
    const I* sn_of_col = nullptr;  // if set, `source` names a supernode by a column of it

    // Calls visit(source from 0, rows).
    template <class Visit> void for_sources(i64 s, const Visit& visit) const
    {
        for (i64 slot = start[s] - base; slot < end[s] - base; ++slot)
            visit(i64(sn_of_col ? sn_of_col[source[slot] - 1] : source[slot]) - 1, i64(rows[slot]));
    }
};

// Those who derive from it know where the entries of A and the links come from. A step that fails throws
// StoreError, std::bad_alloc or its Outcome; no step may follow it.
template <class T, class I> class DiskFactorization {
public:
    // Brings the step's chain of nodes (see branch_schedule.hpp) into the buffers and applies the sources below it,
    // window by window. Then factors and writes the nodes that the step finishes, and applies them to the others.
    void branch_step(const BranchStep& step);

    // Writes a node that the last step left unfinished, as it is.
    void write_unfinished(Range node);

    // For exported steps. Needs the least memory: the buffers hold supernode s, and from `slot` on the rows of one
    // source that reach it.
    void single_step(i64 s, Room slot);

    // Of the supernodes factored so far.
    PivotCounts counts() const;

protected:
    DiskFactorization(const StoredFactor<T, I>& stored, const Incoming<I>& incoming, SmallPivots<Real<T>> small_pivots);
    ~DiskFactorization() = default;

    // Called on any thread: the first gives the step's target its entries of A, the second hears which supernodes have
    // been written.
    virtual void assemble(i64 s, SupernodeStep<T, I>& step) = 0;
    virtual void written(Range, i64 /*runner*/) {}

    // Called on the calling thread, for sources before their targets: the first before supernodes are factored, the
    // second afterwards, while their panels are still in the buffers.
    virtual void starting(Range) {}
    virtual void finished(Range) {}

    const StoredFactor<T, I> stored_;
    PanelBuffers<T, I> buffers_;
    Array<I> applied_;  // for each supernode, its updates so far

private:
    struct Update {
        I target, source, nodes;
    };
    struct Window {
        Array<Range> runs;
        Array<Update> updates;  // those of a target stand together
    };
    struct alignas(64) Worker {
        std::optional<SupernodeStep<T, I>> step;
        Outcome outcome;
    };
    enum State : char { untouched, assembled, factored };

    Room lay_out(std::span<const ChainNode> chain);
    Array<Window> windows_below(const BranchStep& step, Room room);
    void pass_window(const Window& window, Room at);
    void apply(std::span<const Update> updates, FunctionRef<Source<T, I>(const Update&)> source_of);
    void apply_from_buffers(std::span<const Update> updates);
    Array<I> order_finishing(std::span<const I> finishing);
    void finish_all(std::span<const I> finishing);
    bool finish(i64 s, i64 runner);
    Source<T, I> source(i64 k, i64 nodes) const;
    Source<T, I> read_tail(i64 k, i64 nodes, Room slot) const;
    SupernodeStep<T, I>& aim(i64 s, i64 runner);
    double work_of_update(const Update& update) const;

    const Structure<I>& structure() const { return buffers_.view().structure; }
    std::atomic_ref<char> state(i64 s) { return std::atomic_ref(state_[s]); }

    const Incoming<I> incoming_;
    const SmallPivots<Real<T>> small_pivots_;
    Array<Worker> workers_;
    Array<char> state_;
    Array<I> mark_;  // -1, but while a step numbers some supernodes: by their window, or among those it finishes
};

#define VOK_DECLARE(T, I) extern template class DiskFactorization<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_DECLARE)
#undef VOK_DECLARE

}  // namespace vok::solver
