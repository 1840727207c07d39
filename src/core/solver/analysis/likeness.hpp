// How alike two rows of a pattern are.
#pragma once

#include "core/solver/pattern.hpp"

namespace vok::solver {

// Where rows that are alike form longer runs than this, the hint to group them would make the factor dense.
constexpr i64 widest_block = 128;

// |A and B| = |A| + |B| - |A or B|
template <class I> i64 shared_columns(std::span<const I> one, std::span<const I> other)
{
    i64 shared = i64(one.size() + other.size());
    for_union(one, other, [&](I) { --shared; });
    return shared;
}

// Whether two vertices of a graph share so much of the longer list of neighbours:
//
//   |N[v] and N[w]| / max(|N(v)|, |N(w)|) >= share
//
// N(v) are the listed neighbours of v, N[v] those and v itself, as in the row of a matrix with its diagonal. `diagonal`
// puts N[v] and N[w] below the line, too.
template <class I>
bool neighbours_alike(i64 v, std::span<const I> of_v, i64 w, std::span<const I> of_w, double share, bool diagonal)
{
    const auto [shorter, longer] = std::minmax({double(of_v.size()), double(of_w.size())});
    if (shorter == 0) return longer == 0;
    if (shorter / longer < share) return false;
    const i64 shared =
        shared_columns(of_v, of_w) + std::ranges::binary_search(of_v, I(w)) + std::ranges::binary_search(of_w, I(v));
    return double(shared) / (longer + diagonal) >= share;
}

}  // namespace vok::solver
