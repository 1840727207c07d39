// One short line or small block at a time, whose own points fill the lanes.
#pragma once

#include <optional>

#include "core/transforms/plan.hpp"

namespace vok::core::fft {

// A line is a matrix as in SingleLine. A block has its first dimension along the rows of one, and all others down the
// columns.
template <class R> class PointMatrix {
public:
    // Of the spectrum of real values, the first `kept` points of each row are stored.
    PointMatrix(const Lengths& lengths, i64 kept) : PointMatrix(shape_of(lengths), kept) {}

    // The values adjoin, and the results may take their place. On the way back to real values, the spectrum must be
    // whole.
    template <class From, class To> void run(Direction direction, R scale, const From* x, To* y) const;

    // The way back for a short line, from its first point and the parts of the others up to the middle.
    bool is_short() const { return short_.has_value(); }
    void run_back(R scale, R first, const R* others, R* y) const;

private:
    struct Shape {
        bool is_line;
        Lengths rows;
        i64 columns, lanes;
    };
    static Shape shape_of(const Lengths& lengths);
    PointMatrix(const Shape& shape, i64 kept);

    template <class From, class To> void run_short(R sign, R scale, const From* x, To* y) const;
    template <class P, class From, class To> void run_tile(R sign, R scale, const From* x, To* y) const;
    template <class P, class From, class To> void run_tiles(R sign, R scale, const From* x, To* y, P* points) const;

    std::optional<Plan<R>> short_;  // for a line whose points fit into registers of their own
    Plan<R> down_, across_;
    i64 kept_;
    bool is_tile_;                          // both sides fit into the lanes, and have a single step
    Array<i64> down_order_, across_order_;  // with some more places behind the end
    Array<R> turns_;                        // Points, for a line only
};

}  // namespace vok::core::fft
