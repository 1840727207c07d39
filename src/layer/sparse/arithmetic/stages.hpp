// The two stages of a product with a sparse result on threads: counting the rows, and filling them. Nothing here
// knows the value type.
#pragma once

#include <vok/sparse_arithmetic.h>

#include "core/sparse/arithmetic/row_product.hpp"
#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

using core::sparse::BlockValues, core::sparse::Factors, core::sparse::FactorValues, core::sparse::ProductMemory,
    core::sparse::Row, core::sparse::RowProduct;

constexpr bool wants_values(i32 request)
{
    return request != VOK_SPARSE_WHOLE_PATTERN && request != VOK_SPARSE_FINALIZE_PATTERN;
}

// False for arrays of a caller that count from 0 where he says 1.
template <class I> bool have_their_bases(const Factors<I>& factors);

// About how many products of numbers there are, judging by a few rows.
template <class I> i64 estimate_terms(const Factors<I>& factors, i64 block);

// Pieces of about the same work, where before[row] - before[0] is that of all rows in front of one. A row opens one
// piece at the most, so that those behind a heavy row aren't empty.
template <class Work> Cuts cut_by_work(i64 rows, const Work* before, i64 pieces)
{
    const i64 share = ceil_div(before[rows] - before[0], pieces);
    Cuts cuts(size_t(pieces) + 1, rows);
    cuts[0] = 0;
    for (size_t piece = 1; piece < size_t(pieces) && cuts[piece - 1] < rows; ++piece)
        cuts[piece] =
            std::upper_bound(before + cuts[piece - 1] + 1, before + rows, before[0] + share * i64(piece)) - before;
    return cuts;
}

// Who works on a product.
template <class I> struct ProductTeam {
    i64 pieces, runners;
    I* markers;  // one more than the widest() columns for each runner

    ProductTeam(i64 terms, i64 most_runners, I* all_markers)
        : pieces(most_runners < 2 ? 1 : pieces_for_work(terms)),
          runners(std::clamp<i64>(most_runners, 1, runners_for(pieces))),
          markers(all_markers)
    {
    }
};

// Writes where the rows start, and, unless it is null, the terms in front of each to `work`. Rows are divided
// evenly. False when an index can't count the entries.
template <class I>
bool count_rows(const Factors<I>& factors, const ProductTeam<I>& team, i64 base, I* starts, i64* work);

template <class I> struct RowsToFill {
    i64 base;
    const I* starts;
    I* columns;
    bool lists_columns;  // or they are there already
};

// Computes the values of a row whose columns are at this position of the result.
template <class I> using SumRow = FunctionRef<void(const RowProduct<I>&, const Row<I>&, i64 position, i64 runner)>;

// Without cuts the rows are divided evenly; without `sum` they get no values.
template <class I>
void fill_rows(const Factors<I>& factors, const ProductTeam<I>& team, const Cuts& cuts, const RowsToFill<I>& c,
               const SumRow<I>* sum);

}  // namespace vok::sparse
