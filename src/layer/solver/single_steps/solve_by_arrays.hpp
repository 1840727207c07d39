// The exported solves that get a factor as single arrays and its kind as words.
#pragma once

#include <vok/service.h>

#include "core/solver/single_steps/words.hpp"
#include "layer/solver/solve/runners.hpp"

namespace vok::solver {

// The arrays as callers hand them over. The solve only reads them, though a Factor could write.
template <class T, class I>
Factor<T, I> factor_of_arrays(Kind kind, Structure<I> structure, const T* l_val, const T* u_val, const I* piv,
                              const I* piv2)
{
    // Callers may pass these arrays for any kind. Without a U they are dropped, so that the solve
    // can't take them for part of the factor.
    if (!kind.has_upper()) {
        structure.u_ptr = nullptr;
        piv2 = nullptr;
    }
    return {kind, structure, const_cast<T*>(l_val), const_cast<T*>(u_val), const_cast<I*>(piv), const_cast<I*>(piv2)};
}

// Gives 0, or 2 if memory ran out. Any other exception passes through to the caller.
template <class Call> int two_without_memory(const Call& call)
{
    try {
        call();
        return 0;
    } catch (const NoMemory&) {
        return 2;
    }
}

template <class T, class I>
void solve_in_turn(i64 block, i64 nodes, const I*, i64 nrhs, i64 most_below, i64 supernodes, i64 first, i64 last,
                   const I* sn_first, const i64* row_ptr, const I* rows, const i64* l_ptr, const T* l_val,
                   const i64* u_ptr, const T* u_val, const I* piv, const I* piv2, T* x, i64 pivot_mode,
                   const I* options, i64 factor_kind, i64 unsymmetric, i64 symmetry, i64 steps, i64 operation,
                   i64 diagonal_with_forward, I* status, const i64* vb_val = nullptr, const i64* = nullptr,
                   const i64* vb_row = nullptr)
{
    const Kind kind = kind_of_words(unsymmetric, factor_kind, symmetry, pivot_mode);
    // The parameters bring vb_val before vb_row, while the record takes vb_row first. Both are
    // pointers to i64, so a swap here would compile without a word.
    const Structure<I> structure{nodes, supernodes, sn_first, row_ptr, rows, l_ptr, u_ptr, block, vb_row, vb_val};
    // The caller counts supernodes from 1 and includes the last: 3 and 5 become the range from 2
    // up to, but not including, 5.
    const Range all{0, supernodes}, range{first - 1, last};
    // The second option widens one of the plan's ranges to all supernodes: 3 the first of them, 2
    // the third. With any other value, both keep to the caller's range.
    const Plan plan(kind, operation_of_word(operation), steps, options[1] == 3 ? all : range, range,
                    options[1] == 2 ? all : range, {0, last}, diagonal_with_forward);
    // most_below counts rows of blocks and the solve wants scalar rows: 40 with blocks of 3 gives
    // 120.
    const Solve<T, I> solve{factor_of_arrays(kind, structure, l_val, u_val, piv, piv2), most_below * block, plan};
    *status = two_without_memory([&] { solve.in_turn({x, nrhs, structure.order()}); });
}

template <class T, class I>
void solve_on_threads(i64 block, i64 nodes, const I*, const I* nrhs, i64 most_below, i64 supernodes, const I* sn_first,
                      const i64* row_ptr, const I* rows, const i64* l_ptr, const T* l_val, const i64* u_ptr,
                      const T* u_val, const I* piv, const I* piv2, T* x, i64 pivot_mode, i64 leaves, const I* tree,
                      I* marks, i64 factor_kind, i64 unsymmetric, i64 symmetry, i64 steps, i64 operation, I* status,
                      const i64* vb_val = nullptr, const i64* = nullptr, const i64* vb_row = nullptr)
{
    constexpr I paths_follow_count = 777;
    const Kind kind = kind_of_words(unsymmetric, factor_kind, symmetry, pivot_mode);
    const Structure<I> structure{nodes, supernodes, sn_first, row_ptr, rows, l_ptr, u_ptr, block, vb_row, vb_val};
    Solve<T, I> solve{factor_of_arrays(kind, structure, l_val, u_val, piv, piv2), most_below * block,
                      Plan::whole(kind, operation_of_word(operation), steps, supernodes)};
    // The tree is used for a single right-hand side only. With several columns, or without
    // supernodes, the marks are neither read nor written.
    if (*nrhs == 1 && supernodes > 0) {
        // The first mark is an input here, and the fill below overwrites it, so the two lines
        // can't change places. The tree may keep the address of nrhs, which therefore has to stay
        // valid during the solve.
        solve.tree = {{tree, leaves}, supernodes, marks[0] == paths_follow_count ? nrhs : nullptr};
        // The caller's marks need room for one word per supernode.
        std::fill_n(marks, supernodes, -1);
    }
    // The same array is passed below as source and as target, so the solution replaces the
    // right-hand sides in x.
    const i64 n = structure.order();
    *status = two_without_memory([&] { solve.on_threads(vok_serv_get_max_threads(), {x, *nrhs, n}, {x, *nrhs, n}); });
}

}  // namespace vok::solver
