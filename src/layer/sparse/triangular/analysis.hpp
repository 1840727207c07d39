// What a handle prepares for sweeps over a matrix: their schedule, and the entries of both sides in slices. Triangular
// solves and Gauss-Seidel steps share it. Threads share one sweep at a time; what is called beside it sweeps alone.
#pragma once

#include "core/sparse/kept_memory.hpp"
#include "core/sparse/triangular/slices.hpp"
#include "layer/sparse/known_pattern.hpp"
#include "layer/sparse/triangular/schedule.hpp"

namespace vok::sparse {

enum class SweepKind;
template <class T> struct SweepVectors;

// The diagonal is in the cache of the handle's sorted lines.
template <class T> struct Diagonal {
    const T *values = nullptr, *inverses = nullptr;  // null for ones
};

template <class T, class I> Diagonal<T> diagonal_of(const Handle<I>& handle, const Descr& descr)
{
    if (descr.type != VOK_SPARSE_GENERAL && descr.diag == VOK_SPARSE_UNIT) return {};
    const DiagData<I>& diag = *handle.sorted_lines().diag_data;
    if (!(diag.cache_bits & values_built)) return {};
    const DiagValues& cache = *diag.inverse_block;
    return {static_cast<const T*>(cache.diag_values), static_cast<const T*>(cache.diag_inverse)};
}

// The parts of a matrix that a product takes besides the diagonal, and whether it is added to y.
struct ProductTerms {
    bool lower, upper, added;
};

struct Sides {
    bool lower = false, upper = false;
    bool operator==(const Sides&) const = default;
};

template <class T, class I> class Analysis : public CoreAllocated {
public:
    // The schedule must be that of the rows, for chunks of this layout. Regular chunks are found out here. `origins`
    // says where the entries come from, as list_origins does; without it they come from where they are.
    Analysis(const SplitRows<I>& rows, const i64* origins, Sides sides, Schedule schedule, ChunkLayout layout);

    // Comes before all uses, and again when the numbers at the origins are others.
    void take_values(const T* numbers);

    ChunkLayout layout() const { return layout_; }
    const Schedule& schedule() const { return schedule_; }

    // Those that it was made for.
    const Sides& sides() const { return sides_; }

    // Whoever has it may share sweeps among threads.
    KeptMemory<T>& workspace() { return work_; }

    // y = inv(side + diagonal) x, on the calling thread unless `shared`. x may be y.
    void solve(Side side, bool shared, const Diagonal<T>& diagonal, const T* x, T* y);

    // A symmetric Gauss-Seidel step on x, whose rows aren't read if it starts `from_zero`; then y = A x, unless y is
    // null.
    void relax(const Loan<T>& work, const Diagonal<T>& diagonal, bool from_zero, const T* b, T* x, T* y);

    // y = A x, or y += A x; unless `dot` is null, it gets the sum of conj(x) y.
    void multiply(ProductTerms terms, const Diagonal<T>& diagonal, const T* x, T* y, T* dot) const;

private:
    SideSlices<T, I> slices_of(const SplitRows<I>& a, const i64* origins, Side side) const;
    bool is_regular() const;
    template <Side side, class Use> void with_reader(i64 block, const Use& use) const;
    template <Side side, SweepKind kind>
    void sweep(bool shared, const SweepVectors<T>& vectors, FunctionRef<void(Slice)> start);
    template <Side side> void add_product(Slice blocks, const T* x, T* y) const;

    i64 rows_;
    Sides sides_;
    Schedule schedule_;
    ChunkLayout layout_;
    SideSlices<T, I> lower_, upper_;
    KeptMemory<T> work_;  // two vectors for a Gauss-Seidel step
};

// What the hints of a fill mode ask of its analysis.
struct Demand {
    Sides sides;
    bool always = false;  // not only if threads gain
    i64 threads = 1;      // to schedule for
    bool operator==(const Demand&) const = default;
};

// What a handle keeps for its sweeps. The pattern of a program's matrix changes seldom, its values often: then only
// those are taken anew.
template <class T, class I> struct Sweeps : StageData {
    struct OfFill {
        Demand made_for;
        std::unique_ptr<Analysis<T, I>> analysis;  // null if it wouldn't pay
    };

    KnownPattern<I> pattern;
    std::array<OfFill, 3> by_fill;

    explicit Sweeps(const FormatRecord<I>& record) : pattern(record) {}
    OfFill& of(i32 fill) { return by_fill[size_t(fill - VOK_SPARSE_LOWER)]; }
};

// The analysis of the matrix that a fill mode stands for, or null.
template <class T, class I> Analysis<T, I>* analysis_of(const Handle<I>& handle, i32 fill)
{
    return handle.sweeps ? static_cast<Sweeps<T, I>&>(*handle.sweeps).of(fill).analysis.get() : nullptr;
}

}  // namespace vok::sparse
