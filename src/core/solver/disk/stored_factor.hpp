// A factor on disk, and the buffers through which its panels pass.
#pragma once

#include "common/array.hpp"
#include "core/solver/disk/store.hpp"
#include "core/solver/factor.hpp"
#include "core/solver/tree_table.hpp"

namespace vok::solver {

// A place or a size in the three buffers, or in the three files behind them.
struct Room {
    i64 rows = 0;
    i64 lower = 0;
    i64 upper = 0;

    Room operator+(Room other) const { return {rows + other.rows, lower + other.lower, upper + other.upper}; }
    Room operator-(Room other) const { return {rows - other.rows, lower - other.lower, upper - other.upper}; }
    Room operator*(i64 times) const { return {rows * times, lower * times, upper * times}; }
    Room operator/(i64 parts) const { return {rows / parts, lower / parts, upper / parts}; }
    Room at_most(Room other) const
    {
        return {std::min(rows, other.rows), std::min(lower, other.lower), std::min(upper, other.upper)};
    }
    bool holds(Room other) const { return rows >= other.rows && lower >= other.lower && upper >= other.upper; }
};

// A view. The pivots and D stay in memory, and so may the row lists.
template <class T, class I> struct StoredFactor {
    const Store* store = nullptr;
    Factor<T, I> factor;      // l_val and u_val are the buffers
    I* row_buffer = nullptr;  // null if the structure has all row lists
    Room capacity;            // of the buffers
    T* diagonal = nullptr;    // for each row: D(j, j), and with 2x2 pivots D(j + 1, j) behind it

    i64 diagonal_stride() const { return factor.kind.method == Method::bunch_kaufman ? 2 : 1; }

    // Copies the diagonal of a factored panel; of a Cholesky factor, its squares.
    void keep_diagonal(const Panel<T, I>& panel, i64 first_row) const
    {
        const i64 stride = diagonal_stride();
        T* kept = diagonal + stride * first_row;
        for (i64 j = 0; j < panel.width; ++j, kept += stride) {
            const T* const entry = &panel.diagonal(j);
            kept[0] = factor.kind.method == Method::cholesky ? product(entry[0], entry[0]) : entry[0];
            if (stride == 2) kept[1] = j + 1 < panel.height ? entry[1] : T(0);
        }
    }

    // Where the lists and panels of a supernode start in the files; of the one behind the last, where they end.
    Room start(i64 s) const
    {
        const Structure<I>& structure = factor.structure;
        const i64 rows = row_buffer ? structure.row_ptr[s] - 1 : 0;
        if (s == structure.supernodes) return {rows, structure.l_size(), structure.u_size()};
        const Shape shape = structure.shape(s);
        return {rows, shape.l_start, shape.u_start};
    }
    Room size(Range range) const { return range.empty() ? Room{} : start(range.end) - start(range.first); }

    // Holds any single supernode.
    Room largest() const
    {
        Room most;
        for (i64 s = 0; s < factor.structure.supernodes; ++s) {
            const Room one = size({s, s + 1});
            most = {std::max(most.rows, one.rows), std::max(most.lower, one.lower), std::max(most.upper, one.upper)};
        }
        return most;
    }

    i64 most_below() const
    {
        i64 most = 0;
        for (i64 s = 0; s < factor.structure.supernodes; ++s) most = std::max(most, factor.structure.shape(s).below());
        return most;
    }

    // Cuts a range into runs, each as long as `room` allows.
    Array<Range> runs(Range range, Room room) const
    {
        Array<Range> cut;
        for (i64 s = range.first; s < range.end; ++s) {
            if (cut.empty() || !room.holds(size({cut.back().first, s + 1}))) cut.push_back({s, s});
            cut.back().end = s + 1;
            if (!room.holds(size(cut.back()))) throw StoreError{StoreError::no_room_for_window};
        }
        return cut;
    }
};

// Keeps track of where in the buffers each supernode lies. Threads may work on different supernodes at once.
template <class T, class I> class PanelBuffers {
public:
    explicit PanelBuffers(const StoredFactor<T, I>& stored)
        : stored_(stored),
          view_(stored.factor),
          row_place_(stored.row_buffer ? view_.structure.supernodes : 0),
          lower_place_(view_.structure.supernodes),
          upper_place_(view_.kind.has_upper() ? view_.structure.supernodes : 0)
    {
        if (!stored.row_buffer) return;
        view_.structure.rows = stored.row_buffer;
        view_.structure.row_ptr = row_place_.data();
    }

    // Its structure finds the row lists in their buffer; its panels are to be had from panel() only.
    const Factor<T, I>& view() const { return view_; }

    Panel<T, I> panel(i64 s) const
    {
        Shape shape = view_.structure.shape(s);
        shape.l_start = lower_place_[s];
        if (view_.kind.has_upper()) shape.u_start = upper_place_[s];
        return view_.panel(shape);
    }

    // Lays a run out from `at` on, as it lies in the files, and returns where it ends. Only such runs, or pieces of
    // them, can be read and written.
    Room place(Range run, Room at)
    {
        const Room shift = at - stored_.start(run.first);
        for (i64 s = run.first; s < run.end; ++s) {
            const Room here = stored_.start(s) + shift;
            if (stored_.row_buffer) row_place_[s] = here.rows + 1;
            lower_place_[s] = here.lower;
            if (view_.kind.has_upper()) upper_place_[s] = here.upper;
        }
        return at + stored_.size(run);
    }

    // Whether supernode s would continue the run, in the files and in the buffers.
    bool continues(Range run, i64 s) const
    {
        return s == run.end && lower_place_[s] == lower_place_[run.first] + stored_.size(run).lower;
    }

    void read_rows(Range run) const
    {
        if (!stored_.row_buffer) return;
        stored_.store->read(Stream::rows, stored_.start(run.first).rows, stored_.size(run).rows,
                            stored_.row_buffer + row_place_[run.first] - 1);
    }

    void read(Range run, bool with_upper = true) const
    {
        const Room from = stored_.start(run.first), size = stored_.size(run);
        const Panel<T, I> first = panel(run.first);
        read_rows(run);
        stored_.store->read(Stream::lower, from.lower, size.lower, first.lower);
        if (with_upper) stored_.store->read(Stream::upper, from.upper, size.upper, first.upper);
    }

    void write(Range run) const
    {
        const Room to = stored_.start(run.first), size = stored_.size(run);
        const Panel<T, I> first = panel(run.first);
        stored_.store->write(Stream::lower, to.lower, size.lower, first.lower);
        stored_.store->write(Stream::upper, to.upper, size.upper, first.upper);
    }

private:
    const StoredFactor<T, I>& stored_;
    Factor<T, I> view_;
    Array<i64> row_place_, lower_place_, upper_place_;
};

}  // namespace vok::solver
