// What a handle prepares for sweeps over a matrix: their schedule, and the entries of both sides in slices. Triangular
// solves and Gauss-Seidel steps share it. Threads share one sweep at a time; what is called beside it sweeps alone.
#pragma once

#include "core/sparse/triangular/slices.hpp"
#include "core/sparse/workspace.hpp"
#include "layer/sparse/triangular/schedule.hpp"

namespace vok::sparse {

enum class SweepKind;
template <class T> struct SweepVectors;

// The diagonal is in the cache of the handle's own matrix, also for the full matrix of one of its triangles.
template <class T> struct Diagonal {
    const T *values = nullptr, *inverses = nullptr;  // null for ones
};

template <class T, class I> Diagonal<T> diagonal_of(const Handle<I>& handle, const Descr& descr)
{
    if (descr.type != VOK_SPARSE_GENERAL && descr.diag == VOK_SPARSE_UNIT) return {};
    if (!(handle.matrix->diag_data->cache_bits & values_built)) return {};
    const DiagValues& cache = *handle.matrix->diag_data->inverse_block;
    return {static_cast<const T*>(cache.diag_values), static_cast<const T*>(cache.diag_inverse)};
}

// The parts of a matrix that a product takes besides the diagonal, and whether it is added to y.
struct ProductTerms {
    bool lower, upper, added;
};

template <class T, class I> class Analysis : public StageData {
public:
    // The schedule must be the record's, for chunks of this layout. Regular chunks are found out here.
    Analysis(const FormatRecord<I>& record, Schedule schedule, ChunkLayout layout);

    ChunkLayout layout() const { return layout_; }
    const Schedule& schedule() const { return schedule_; }

    // Whoever has it may share sweeps among threads.
    Workspace<T>& workspace() { return work_; }

    // y = inv(side + diagonal) x, on the calling thread unless `shared`. x may be y.
    void solve(Side side, bool shared, const Diagonal<T>& diagonal, const T* x, T* y);

    // A symmetric Gauss-Seidel step on x, whose rows aren't read if it starts `from_zero`; then y = A x, unless y is
    // null.
    void relax(const Loan<T>& work, const Diagonal<T>& diagonal, bool from_zero, const T* b, T* x, T* y);

    // y = A x, or y += A x; unless `dot` is null, it gets the sum of conj(x) y.
    void multiply(ProductTerms terms, const Diagonal<T>& diagonal, const T* x, T* y, T* dot) const;

private:
    SideSlices<T, I> slices_of(const FormatRecord<I>& record, Side side) const;
    bool is_regular() const;
    template <Side side, class Use> void with_reader(i64 block, const Use& use) const;
    template <Side side, SweepKind kind>
    void sweep(bool shared, const SweepVectors<T>& vectors, FunctionRef<void(Slice)> start);
    template <Side side> void add_product(Slice blocks, const T* x, T* y) const;

    i64 rows_;
    Schedule schedule_;
    ChunkLayout layout_;
    SideSlices<T, I> lower_, upper_;
    Workspace<T> work_;  // two vectors for a Gauss-Seidel step
};

// The analysis that a record has, or null.
template <class T, class I> Analysis<T, I>* analysis_of(const FormatRecord<I>* record)
{
    return record ? static_cast<Analysis<T, I>*>(record->opt_data->tri_analysis) : nullptr;
}

// The record that has both sides of the matrix which a fill mode stands for, or null.
template <class I> FormatRecord<I>* two_sided(const Handle<I>& handle, i32 fill)
{
    return fill == VOK_SPARSE_FULL ? handle.matrix : fill == VOK_SPARSE_LOWER ? handle.lower_part : handle.upper_part;
}

}  // namespace vok::sparse
