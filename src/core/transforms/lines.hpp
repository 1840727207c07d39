// Lines in memory: how they get into registers and back, and the transform of whole sets of them.
#pragma once

#include "common/scalar.hpp"
#include "core/transforms/plan.hpp"
#include "core/transforms/team.hpp"

namespace vok::core::fft {

template <class T> constexpr i64 values_each = is_complex<T> ? 2 : 1;

// `step` lies between the values of a line, `distance` between neighbouring lines.
template <class T> struct SpacedLines {
    T* x;
    i64 step, distance = 0;

    SpacedLines from(i64 line) const { return {x + line * distance, step, distance}; }
};

// Up to `lanes` lines side by side in an array of Points (lanes.hpp), or several such groups, each `room` values
// behind the other.
template <class R> struct LaneGroups {
    R* points;
    i64 lanes, room = 0;

    // Loads `count` lines of n values: one Vector for each real value, one Point for each complex one.
    template <class T> void load(i64 n, const SpacedLines<T>& lines, i64 count) const;

    // Stores them times `scale`; value k is taken from the Vector or Point at order[k].
    template <class T> void store(i64 n, const i64* order, R scale, const SpacedLines<T>& lines, i64 count) const;
};

// How many groups of `count` lines of n values to load at once, each with so many lanes and so much room, so that each
// of the team's threads has some.
template <class R, class From, class To>
i64 groups_at_once(i64 n, i64 lanes, i64 room, const SpacedLines<From>& from, const SpacedLines<To>& to, i64 count,
                   TransformTeam team);

// What comes between the two sweeps of a long transform: point k of line j is multiplied by the power j * k of
// the whole length's root of unity.
template <class R> class Turns {
public:
    Turns(const Plan<R>& plan, i64 lines);

    // For the group of lines from `first` on, a multiple of the lanes, as the plan has left them.
    void apply(const Plan<R>& plan, Direction direction, i64 first, R* points) const;

private:
    Array<std::complex<R>> of_groups_;  // the powers for the first line of each group
    Array<R> of_lanes_;                 // Points with those for the lines of the first group
};

// One sweep over a set of lines: load, transform, scale, store.
template <class R> struct LineSweep {
    using Complexes = SpacedLines<std::complex<R>>;

    const Plan<R>& plan;
    Direction direction;
    R scale = 1;
    const Turns<R>* turns = nullptr;

    // How many of these lines to take at once, and the workspace for them.
    i64 width(const Complexes& from, const Complexes& to, i64 lines, TransformTeam team) const;
    i64 room(i64 width) const;

    // Transforms `count` lines from `first` on, no more than the workspace has room for.
    void run(const Complexes& from, const Complexes& to, i64 first, i64 count, R* workspace) const;

    // Transforms any number of lines.
    void run(TransformTeam team, const Complexes& from, const Complexes& to, i64 lines) const;
};

}  // namespace vok::core::fft
