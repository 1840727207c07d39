// Moving vectors between the caller's order of rows and the factor's, with the scaling.
#pragma once

#include "common/split.hpp"
#include "core/solver/solve/plan.hpp"

namespace vok::solver {

// One end of a solve. Row i of the factor is the caller's row match[perm[i]]; a map that is null changes nothing.
template <class T, class I> struct RowMap {
    const I* perm = nullptr;
    const I* match = nullptr;
    i64 base = 0;                    // that both count from
    const Real<T>* scale = nullptr;  // for each of the caller's rows
    bool divide = false;
    i64 first = 0;        // rows of the factor before this one don't move
    i64 scaled_from = 0;  // those before this one aren't scaled

    i64 row(i64 i) const
    {
        const i64 permuted = perm ? perm[i] - base : i;
        return match ? match[permuted] - base : permuted;
    }
    // Row i of the factor, which is the caller's `row`.
    T scaled(T value, i64 i, i64 row) const
    {
        if (!scale || i < scaled_from) return value;
        return divide ? value / scale[row] : value * scale[row];
    }
};

template <class T, class I> struct RowMaps {
    RowMap<T, I> in, out;

    // The maps of a whole solve with a matrix whose rows were matched and scaled, and whose columns were scaled.
    // `scaling` is null, or has `order` factors for the columns and as many for the rows.
    static RowMaps whole(const I* perm, const I* match, i64 base, const Real<T>* scaling, i64 order, bool transposed)
    {
        const RowMap<T, I> rows{perm, match, base, scaling ? scaling + order : nullptr};
        const RowMap<T, I> columns{perm, nullptr, base, scaling};
        return transposed ? RowMaps{columns, rows} : RowMaps{rows, columns};
    }

    // The maps of a single step. What one leaves is what the next takes: a step in the middle has the maps of a whole
    // solve, which its neighbours undo. Without one, the vector between the steps is only permuted. So are its rows
    // before `middle`, if the middle step works on the others alone.
    RowMaps of_step(i64 steps, bool has_middle, i64 middle = 0) const
    {
        const auto between = [&](RowMap<T, I> map, bool undone) {
            if (!has_middle) return RowMap<T, I>{in.perm, nullptr, in.base};
            map.divide = undone;
            map.scaled_from = middle;
            return map;
        };
        if (steps == step::forward) return {in, between(in, true)};
        if (steps == step::backward) return {between(out, true), out};
        return steps == step::all ? *this : RowMaps{between(in, false), between(out, false)};
    }

    // The marked rows start at row `marked` of the factor.
    RowMaps partial(i64 mode, i64 marked) const
    {
        RowMaps maps = *this;
        if (has_sparse_right_side(mode)) maps.in.first = marked;
        if (wants_part_of_solution(mode)) maps.out.first = marked;
        return maps;
    }
};

// Fills some rows of x from the columns of b; rows that don't move become 0. Each column of Lanes takes four of b.
template <class T, class I, class V> void gather(const RowMap<T, I> map, Slice rows, Vectors<const T> b, Vectors<V> x)
{
    const i64 end = rows.first + rows.size, first = std::clamp(map.first, rows.first, end);
    for (i64 c = 0; c < x.columns; ++c) {
        V* const to = x.column(c);
        std::fill(to + rows.first, to + first, V{});
        for (i64 i = first; i < end; ++i) {
            const i64 row = map.row(i);
            if constexpr (std::is_same_v<T, V>) {
                to[i] = map.scaled(b.column(c)[row], i, row);
            } else {
                V lanes;
                for (i64 lane = 0; lane < lane_count; ++lane) {
                    const i64 column = c * lane_count + lane;
                    lanes.set(lane, column < b.columns ? map.scaled(b.column(column)[row], i, row) : T(0));
                }
                to[i] = lanes;
            }
        }
    }
}

// The way back.
template <class T, class I, class V> void scatter(const RowMap<T, I> map, Slice rows, Vectors<V> x, Vectors<T> solution)
{
    for (i64 c = 0; c < x.columns; ++c)
        for (i64 i = std::max(map.first, rows.first); i < rows.first + rows.size; ++i) {
            const i64 row = map.row(i);
            if constexpr (std::is_same_v<T, V>)
                solution.column(c)[row] = map.scaled(x.column(c)[i], i, row);
            else
                for (i64 lane = 0; lane < std::min(lane_count, solution.columns - c * lane_count); ++lane)
                    solution.column(c * lane_count + lane)[row] = map.scaled(x.column(c)[i][lane], i, row);
        }
}

}  // namespace vok::solver
