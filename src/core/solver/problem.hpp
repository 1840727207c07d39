// The records of one problem of the direct solver. The exported steps of the analysis take an Analysis, the others a
// Problem. The entry makes one Problem, which is both, and keeps its address in the first two words of `pt`.
#pragma once

#include <vok/solver.h>

#include <algorithm>
#include <array>

#include "core/solver/disk/disk_plan.hpp"
#include "core/solver/disk/store.hpp"
#include "core/solver/factor/pivoting_factor.hpp"
#include "core/solver/symbolic.hpp"

namespace vok::solver {

// What the entry and the steps on a handle answer.
namespace status {
constexpr i32 ok = 0, bad_argument = -1, no_memory = -2, singular = -4, disk_failed = -11, stopped = -13;
}

// A solve whose solution was judged bad hands it over all the same.
inline bool has_solution(i32 status_of_solve)
{
    return status_of_solve == status::ok || status_of_solve == status::singular;
}

// What a call returns, or the status that tells what it threw.
template <class Call> i32 status_of(const Call& call)
try {
    return call();
} catch (const NoMemory&) {
    return status::no_memory;
} catch (const StoreError&) {
    return status::disk_failed;
}

// The bytes that the steps on a handle hold, and the most that they have held.
struct MemoryAccount {
    i64 current = 0;
    i64 peak = 0;

    template <class X> void add(const Array<X>& array) { add(bytes(array)); }
    void add(i64 bytes)
    {
        current += bytes;
        peak = std::max(peak, current);
    }
    template <class X> void release(Array<X>& array)
    {
        current -= bytes(array);
        Array<X>().swap(array);
    }
    // `fresh` is empty afterwards.
    template <class X> void replace(Array<X>& array, Array<X>& fresh)
    {
        add(fresh);
        release(array);
        array.swap(fresh);
    }
    // The numbers start without a value.
    template <class X> void obtain(Array<X>& array, i64 count)
    {
        Array<X> fresh(count);
        replace(array, fresh);
    }

private:
    template <class X> static i64 bytes(const Array<X>& array) { return i64(array.capacity() * sizeof(X)); }
};

// What `pt` points to, whatever its types.
struct Record {
    Record() = default;
    Record(const Record&) = delete;
    virtual ~Record() = default;

    static void* operator new(size_t bytes) { return CoreAllocator<char>().allocate(bytes); }
    static void operator delete(void* block) { vok_serv_free(block); }
};

template <class I> class AnalysisPartners;

// All that doesn't depend on the values. Outside of `symbolic`, numbers count from 0.
template <class I> struct Analysis : Record {
    MemoryAccount memory;
    i64 step_threads = 1;  // cuts loops into chunks; no result depends on it
    i64 message_level = 0;
    i32 rank = 0;  // among the processes that share the problem; the caller's vectors are those of rank 0
    AnalysisPartners<I>* partners = nullptr;  // on the root of a cluster; see partners.hpp
    i64 matrix_type = 0;
    std::array<I, VOK_PDS_PARAMETER_COUNT>
        iparm{};  // of the running call, with defaults and the analysis's choices put in

    // The pattern that the steps of the analysis work on, with ascending columns: all of it if `unsym`, else the upper
    // triangle. Once rows are grouped, n counts blocks and orig_n the rows.
    bool unsym = false;
    i64 n = 0, orig_n = 0;
    const I* ia = nullptr;
    const I* ja = nullptr;
    const I* row_select = nullptr;  // 1 for a marked row

    Array<I> xadj, adjncy;  // the graph of A + A^T, neighbours ascending
    Array<I> block_start;   // the first row of each block, if rows are grouped

    // The order of the graph's vertices, and in that order the elimination tree and the lengths of L's columns.
    Array<I> new_to_old, old_to_new, etree_parent, col_counts;

    // Only exported steps use these.
    Array<I> tia, tja;            // the transposed pattern
    i64 graph_nnz = 0;            // entries of the graph; if `unsym`, only those that the pattern itself has
    Array<I> full_ptr;            // row starts of the whole pattern, diagonal included
    Array<I> row_order, full_ja;  // its rows, in that order
    // Once rows are grouped: the block of each row; full_ptr as it was, since it then is that of the blocks; and if
    // `unsym`, the pattern in blocks.
    Array<I> row_to_block, orig_full_ptr, block_ia, block_ja;

    Symbolic<I> symbolic;
    DiskPlan<I> disk;  // with VOK_PDS_OUT_OF_CORE

    bool on_disk() const { return iparm[VOK_PDS_OUT_OF_CORE] != 0; }
    // Of the four kinds of a Schur complement, the even ones are factored, and those from 3 on stay here as rows.
    bool factors_schur() const { return iparm[VOK_PDS_SCHUR] != 0 && iparm[VOK_PDS_SCHUR] % 2 == 0; }
    bool keeps_schur_rows() const { return iparm[VOK_PDS_SCHUR] > 2; }
    Kind kind() const
    {
        const I pivoting = iparm[VOK_PDS_PIVOTING];
        return kind_of_type(matrix_type, pivoting != 0 && pivoting != 2);
    }
};

// One of the factors of a pattern.
template <class T, class I> struct FactorSlot {
    bool valid = false;
    Array<T> values;         // of the matrix that was factored, not scaled, in the places of Problem::column
    Array<Real<T>> scaling;  // like Problem::scaling, where that doesn't suit the values; else empty
    i64 weak_pivots = 0;     // of those that the analysis matched, where that scaling was made
    Array<T> l_val, u_val;
    Store store;        // with VOK_PDS_OUT_OF_CORE: L and U,
    Array<T> diagonal;  // and D apart from them
    Array<I> piv, piv2;
    PivotCounts counts;
    Array<PivotCounts> counts_of;  // each supernode, of a factor in memory; changed rows keep some of them
    SmallPivots<Real<T>> small_pivots;
    bool values_unsaved = false;  // changed rows can't be told by `values`
    i64 failing_row = -1;         // of the factor, in scalars, where the matrix turned out not to be definite
    bool holds_matrix = false;    // the panels hold the entries of A, and wait to be factored

    // A factor of the same values with pivots from anywhere, once a solve asked for it.
    KeptPivotingFactor<T> pivoting;

    // With VOK_PDS_INVERT_BLOCKS, one behind the other: see phases/inverted_blocks.hpp in the layer.
    Array<i64> inverse_start;
    Array<T> inverses;
};

// The stored part of the Schur complement as compressed rows, from 0; for symmetric kinds, of its lower triangle.
template <class T, class I> struct CompressedSchur {
    Array<i64> start;  // empty while there is none
    Array<I> column;
    Array<T> values;
};

// What is factored is B(i, j) = r[q(i)] A(q(i), p(j)) c[p(j)], with p = symbolic.perm, q(i) = match[p(i)], and c and r
// the two halves of scaling_in_use().
template <class T, class I> struct Problem : Analysis<I> {
    // The solver's own copy of A's pattern, from 0: columns ascending and single, a triangle with all its diagonal.
    // With fixed blocks it counts blocks, which lie by columns.
    Array<I> start, column;

    Array<I> match, inverse_match;  // empty without a matching, and for symmetric types
    // That of the analysis: empty, or n for the columns and n for the rows; equal for symmetric types.
    Array<Real<T>> scaling;

    Array<FactorSlot<T, I>> slots;  // one for each mnum
    i64 slot_in_use = 0;

    // For a factorization: the values, scaled, and which pivots are replaced.
    MatrixValues<T, I> entries;
    i64 slot_of_entries = -1;  // whose values they are; -1 while there are none
    Array<T> scaled_values;    // behind `entries`, if there is a scaling
    SmallPivots<Real<T>> small_pivots;
    CompressedSchur<T, I> compressed_schur;

    // For the steps of a solve: the caller's vectors, and x_work in the factor's order. `solve_step` is 0 for all
    // sweeps, 1 for the forward, 2 for the diagonal and 3 for the backward one; `phase` is the entry's, and `nrhs` that
    // of its last solve, or until then of its analysis.
    i64 nrhs = 0, phase = 0, solve_step = 0;
    T *b_user = nullptr, *x_user = nullptr, *x_work = nullptr;

    double operations = 0;  // of the latest call of the fused driver

    bool has_factor(i64 number) const { return number >= 1 && number <= std::ssize(slots) && slots[number - 1].valid; }
    FactorSlot<T, I>& slot() { return slots[slot_in_use]; }
    // Of the slot in use; null if there is none.
    const Real<T>* scaling_in_use() const
    {
        const bool own = slot_in_use < std::ssize(slots) && !slots[slot_in_use].scaling.empty();
        return own ? slots[slot_in_use].scaling.data() : scaling.empty() ? nullptr : scaling.data();
    }
    Factor<T, I> factor()
    {
        FactorSlot<T, I>& s = slot();
        return {this->kind(), this->symbolic.structure(), s.l_val.data(), s.u_val.data(), s.piv.data(), s.piv2.data()};
    }
};

}  // namespace vok::solver
