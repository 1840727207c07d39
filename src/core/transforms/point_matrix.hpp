// One short line or small block at a time, whose own points fill the lanes.
#pragma once

#include "core/transforms/plan.hpp"

namespace vok::core::fft {

// A line is a matrix as in SingleLine. A block has its first dimension along the rows of one, and all others down the
// columns.
template <class R> class PointMatrix {
public:
    explicit PointMatrix(const Lengths& lengths) : PointMatrix(shape_of(lengths)) {}

    // The values adjoin, and the results may take their place. Of the spectrum of real values, the first half of each
    // row is kept; on the way back it must be whole.
    template <class From, class To> void run(Direction direction, R scale, const From* x, To* y) const;

private:
    struct Shape {
        bool is_line;
        Lengths rows;
        i64 columns, lanes;  // a single lane for run_line
    };
    static Shape shape_of(const Lengths& lengths);
    explicit PointMatrix(const Shape& shape);

    template <class From, class To> void run_line(R sign, R scale, const From* x, To* y) const;
    template <class P, class From, class To> void run_tile(R sign, R scale, const From* x, To* y) const;
    template <class P, class From, class To> void run_tiles(R sign, R scale, const From* x, To* y, P* points) const;

    Plan<R> down_, across_;
    bool is_tile_;                          // both sides fit into the lanes, and have a single step
    Array<i64> down_order_, across_order_;  // with some more places behind the end
    Array<R> turns_;                        // Points, for a line only
};

}  // namespace vok::core::fft
