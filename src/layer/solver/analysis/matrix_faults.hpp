// What can be wrong with a matrix, and where. The copy that the solver makes (matrix_copy.hpp) runs on several threads
// and only notices that something is: then these look for the first such place. They throw a Refusal if there is one.
#pragma once

#include "core/solver/refusal.hpp"
#include "layer/solver/analysis/matrix_copy.hpp"

namespace vok::solver {

// How the caller counts rows and columns, whatever the base of the arrays at hand. Arguments count from 0.
struct Numbering {
    i64 base = 1;
    i64 first_row = 0;  // of the arrays at hand

    i64 row(i64 i) const { return first_row + i + base; }
    i64 column(i64 j) const { return j + base; }

    Refusal below_diagonal(i64 i, i64 type) const
    {
        return Refusal("row ", row(i), " has an entry below the diagonal, but mtype ", type,
                       " takes only the upper triangle");
    }
    Refusal not_analysed(i64 i, i64 j) const
    {
        return Refusal("row ", row(i), " has an entry in column ", column(j), " that wasn't there for the analysis");
    }
};

template <class I> void require_starts(const Pattern<I>& a, Numbering names)
{
    const i64 start = a.start[0];
    if (start != a.base && start == 0)
        throw Refusal("ia starts with 0, not 1: if ia and ja count from 0, ",
                      "set iparm[VOK_PDS_ZERO_BASED] = 1 before the analysis");
    if (start != a.base)
        throw Refusal("ia starts with ", start, ", not ", a.base,
                      a.base == 0 ? ", from which it counts with iparm[VOK_PDS_ZERO_BASED] = 1" : "");
    for (i64 i = 0; i < a.n; ++i)
        if (a.start[i + 1] < a.start[i])
            throw Refusal("row ", names.row(i), " ends before it starts: ia falls from ", a.start[i], " to ",
                          a.start[i + 1]);
}

template <class I> void require_columns(const Pattern<I>& a, i64 columns, Numbering names)
{
    for (i64 i = 0; i < a.n; ++i)
        for (const i64 column : a.row(i))
            if (column < a.base || column - a.base >= columns)
                throw Refusal("row ", names.row(i), " has an entry in column ", column + (names.base - a.base),
                              ", but columns count from ", names.column(0), " to ", names.column(columns - 1));
}

// Entries are square blocks.
template <class T, class I> void require_finite_values(const Pattern<I>& a, const T* values, i64 block, Numbering names)
{
    const size_t size = block * block;
    if (are_finite<T>({values, a.entries() * size})) return;
    for_entries(a, {0, a.n}, [&](i64 i, i64 j, i64 p) {
        if (!are_finite<T>({values + p * size, size}))
            throw Refusal("row ", names.row(i), " has a NaN or an infinity in column ", names.column(j));
    });
}

}  // namespace vok::solver
