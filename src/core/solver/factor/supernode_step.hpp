// The step of one supernode, for all kinds and storage forms: load its entries of A, subtract what its sources
// contribute, factor it. Panels and lists may lie anywhere; of the structure only the sizes of nodes and supernodes
// are read, never `rows`. Each thread has a step of its own, which holds its workspace and throws std::bad_alloc.
#pragma once

#include <algorithm>

#include "common/array.hpp"
#include "core/solver/kernels/panel_kernels.hpp"

namespace vok::solver {

// What a target needs of a finished supernode: its rows from the target's first column down.
template <class T, class I> struct Source {
    std::span<const I> nodes;  // that end of its list
    i64 width;
    const T* lower;  // these rows of L
    i64 lower_ld;
    const T* upper;  // and of U, if the kind has one
    i64 upper_ld;
    BlockDiagonal<T> d;  // if the kind has one
};

// That of a whole panel, whose list ends in `nodes`.
template <class T, class I>
Source<T, I> source_in(Kind kind, const Structure<I>& structure, const Panel<T, I>& panel, std::span<const I> nodes)
{
    i64 rows = i64(nodes.size()) * structure.block;
    if (structure.variable()) {
        rows = 0;
        for (const I node : nodes) rows += structure.rows_in(node - 1);
    }
    BlockDiagonal<T> d;
    if (kind.has_d()) d = {panel.lower, panel.height + 1, kind.method == Method::bunch_kaufman ? panel.piv : nullptr};
    const T* const upper = kind.has_upper() ? panel.upper + panel.below() - rows : nullptr;
    return {nodes, panel.width, panel.lower + panel.height - rows, panel.height, upper, panel.below(), d};
}

// The records of one of the two entry maps; record k, from 1, stands at index k - 1 - skipped of the three arrays.
template <class I> struct EntryPlaces {
    const I* start = nullptr;
    const i64* position = nullptr;
    const I* source = nullptr;
    const I* row = nullptr;
    i64 skipped = 0;
};

template <class I> EntryPlaces<I> lower_places(const EntryMaps<I>& maps)
{
    return {maps.l_start, maps.l_pos, maps.source, maps.row};
}
template <class I> EntryPlaces<I> upper_places(const EntryMaps<I>& maps, i64 nodes)
{
    const i64 of_lower = maps.l_start[nodes] - 1;
    return {maps.u_start, maps.u_pos, maps.source + of_lower, maps.row ? maps.row + of_lower : nullptr};
}

template <class T, class I> class SupernodeStep {
public:
    SupernodeStep(Kind kind, const Structure<I>& structure)
        : kind_(kind), structure_(structure), kernels_(panel_kernels<T>()), place_of_node_(structure.nodes)
    {
    }

    // Makes supernode s, with this panel and list, the target of the calls that follow.
    void aim(i64 s, const Panel<T, I>& panel, std::span<const I> list)
    {
        s_ = s;
        target_ = panel;
        list_ = list;
        if (i64(places_.size()) < panel.height) places_ = Array<i32>(2 * panel.height);
        reserve_scratch(panel.width);
        i32* const place_of = place_of_node_.data();
        if (structure_.single_rows()) {
            for (size_t i = 0; i < list.size(); ++i) place_of[list[i] - 1] = i32(i);
        } else {
            i64 place = 0;
            for (const I node : list) {
                place_of[node - 1] = i32(place);
                place += structure_.rows_in(node - 1);
            }
        }
    }

    void clear() const
    {
        std::fill_n(target_.lower, target_.height * target_.width, T(0));
        if (kind_.has_upper()) std::fill_n(target_.upper, target_.below() * target_.width, T(0));
    }

    // Adds the target's entries of A to its lower or its upper panel.
    void load(const EntryPlaces<I>& places, bool upper, const MatrixValues<T, I>& a) const
    {
        T* const panel = upper ? target_.upper : target_.lower;
        for_values(places, upper, a, [&](i64 at, T value) { panel[at] += value; });
    }

    void assemble(const EntryMaps<I>& maps, const MatrixValues<T, I>& a) const
    {
        clear();
        load(lower_places(maps), false, a);
        if (kind_.has_upper()) load(upper_places(maps, structure_.nodes), true, a);
    }

    // diagonal[j] := the entry of A, unscaled, on the diagonal of the target's column j, where there is one.
    void copy_matrix_diagonal(const EntryPlaces<I>& places, MatrixValues<T, I> a, T* diagonal) const
    {
        a.scaling = nullptr;
        const i64 step = target_.height + 1;
        for_values(places, false, a, [&](i64 at, T value) {
            if (at % step == 0) diagonal[at / step] = value;
        });
    }

    // The diagonal of D or U; for Cholesky's method the squares of that of L.
    void copy_factor_diagonal(T* diagonal) const
    {
        for (i64 j = 0; j < target_.width; ++j) {
            const T d = target_.diagonal(j);
            diagonal[j] = kind_.method == Method::cholesky ? product(d, d) : d;
        }
    }

    // Subtracts a source's contribution from the target's rows `first` to `end` - 1: threads may share them out.
    void subtract(const Source<T, I>& source, i64 first = 0, i64 end = INT32_MAX)
    {
        reserve_scratch(source.width);
        const i32* const places = places_.data();
        const i64 rows = find_places(source.nodes);
        const auto rows_before = [&](i64 place) { return std::lower_bound(places, places + rows, place) - places; };
        const i64 columns = rows_before(target_.width);
        first = first > 0 ? rows_before(first) : 0;
        end = end < target_.height ? rows_before(end) : rows;
        if (first >= end || columns == 0) return;

        PanelProduct<T> p{end - first,     columns,        source.width,    source.lower + first,
                          source.lower_ld, source.lower,   source.lower_ld, target_.lower,
                          target_.height,  places + first, places};
        if (!kind_.has_upper()) {
            p.hermitian = kind_.conjugates();
            p.d = source.d;
            p.band = first;
            return kernels_.subtract(p, scratch_.data());
        }
        p.b = source.upper;
        p.ldb = source.upper_ld;
        kernels_.subtract(p, scratch_.data());
        first = std::max(first, columns);
        if (first >= end) return;
        kernels_.subtract({end - first, columns, source.width, source.upper + first, source.upper_ld, source.lower,
                           source.lower_ld, target_.upper, target_.below(), places + first, places, target_.width},
                          scratch_.data());
    }

    // These two are those of PanelKernels; factor() does both.
    i64 factor_diagonal_block(SmallPivots<Real<T>> small, PivotCounts& counts)
    {
        return kernels_.factor_diagonal_block(kind_, target_, small, counts, scratch_.data());
    }
    void finish_rows(i64 first, i64 count) { kernels_.finish_rows(kind_, target_, first, count, scratch_.data()); }

    // Returns 0, or the column of the target, from 1, whose pivot is of no use.
    i64 factor(SmallPivots<Real<T>> small, PivotCounts& counts)
    {
        const i64 failed = factor_diagonal_block(small, counts);
        if (!failed) finish_rows(0, target_.below());
        return failed;
    }

private:
    void reserve_scratch(i64 width)
    {
        if (width <= widest_) return;
        width = std::max(width, std::min<i64>(2 * widest_ + 16, 128));
        scratch_ = Array<T>(kernels_.scratch_size(width));
        widest_ = width;
    }

    // The target's scalar rows that these nodes stand for go to places_; returns their number.
    i64 find_places(std::span<const I> nodes)
    {
        const i32* const place_of = place_of_node_.data();
        i32* const places = places_.data();
        i64 rows = 0;
        if (structure_.single_rows()) {
            for (const I node : nodes) places[rows++] = place_of[node - 1];
        } else {
            for (const I node : nodes)
                for (i32 i = 0, count = i32(structure_.rows_in(node - 1)); i < count; ++i)
                    places[rows++] = place_of[node - 1] + i;
        }
        return rows;
    }

    // Calls put(offset in the panel, value) for all values of the target's records.
    template <class Put>
    void for_values(const EntryPlaces<I>& places, bool upper, const MatrixValues<T, I>& a, const Put& put) const
    {
        const bool blocks = structure_.variable() ? a.block_start != nullptr : structure_.block > 1;
        const Shape shape = structure_.shape(s_);
        const i64 origin = 1 + (upper ? shape.u_start : shape.l_start);
        const i64 row_factors = kind_.has_upper() ? structure_.nodes : 0;
        const bool needs_node = blocks || a.scaling, conjugates = kind_.conjugates();
        const auto first_record = [&](i64 node) { return places.start[node] - 1 - places.skipped; };
        // One loop for all columns: the processor can't guess where each of them ends.
        i64 node = structure_.first_node(s_), k = first_record(node);
        const i64 end = first_record(structure_.first_node(s_ + 1));
        if (!needs_node && !conjugates) {  // as in most cases
            for (; k < end; ++k) put(std::abs(places.position[k]) - origin, a.values[places.source[k] - 1]);
            return;
        }
        for (; k < end; ++k) {
            while (needs_node && k >= first_record(node + 1)) ++node;
            const i64 position = places.position[k], entry = places.source[k] - 1;
            const auto put_scaled = [&](i64 at, T value, bool mirrored) {
                if (a.scaling) {
                    const i64 column = position < 0 ? a.perm[node] : a.column[entry];
                    value = value * a.scaling[row_factors + places.row[k] - 1] * a.scaling[column - 1];
                }
                put(at, mirrored && conjugates ? conjugate(value) : value);
            };
            if (blocks)
                for_block(node, position, upper, a, entry, put_scaled);
            else
                put_scaled(std::abs(position) - origin, a.values[entry], position < 0);
        }
    }

    template <class Put>
    void for_block(i64 node, i64 position, bool upper, const MatrixValues<T, I>& a, i64 entry, const Put& put) const
    {
        const i64 first = structure_.first_node(s_), own = structure_.own_nodes(s_), below = i64(list_.size()) - own;
        const i64 place = upper ? own + position - structure_.u_ptr[first] - (node - first) * below
                                : std::abs(position) - structure_.l_ptr[node];
        const i64 row_node = list_[place] - 1, rows = structure_.rows_in(row_node), columns = structure_.rows_in(node);
        const i64 ld = upper ? target_.below() : target_.height;
        const i64 corner = place_of_node_[row_node] - (upper ? target_.width : 0) + place_of_node_[node] * ld;
        const T* const block = a.values + (structure_.variable() ? a.block_start[entry] : entry * rows * columns);
        const bool mirrored = upper || position < 0 || (row_node == node && !kind_.has_upper());
        const bool transposed = mirrored != a.blocks_by_rows;
        for (i64 j = 0; j < columns; ++j)
            for (i64 i = 0; i < rows; ++i)
                put(corner + i + j * ld, block[transposed ? j + i * columns : i + j * rows], mirrored);
    }

    Kind kind_;
    Structure<I> structure_;
    const PanelKernels<T>& kernels_;

    i64 s_ = 0;
    Panel<T, I> target_;
    std::span<const I> list_;

    Array<i32> place_of_node_;  // for the nodes of the target's list: their first row in its panel
    Array<i32> places_;
    Array<T> scratch_;
    i64 widest_ = 0;  // the panels that the scratch has room for
};

}  // namespace vok::solver
