// Tells the columns that depend on others, while a front is factored.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "common/scalar.hpp"

namespace vok::sparse::qr {

// A column that depends on earlier ones, a_j = sum c_k a_k, would leave a pivot of 0, if it weren't for the roundings
// e_k in all these columns, which leave e_j - sum c_k e_k. The c_k can be large, and nothing near bounds them, so this
// is tried out: random numbers z_k of the size |a_k| go through the elimination in place of the roundings,
//
//     w_j = z_j - sum c_k z_k = z_j - sum_(k<j) (w_k / r_kk) r_kj,
//
// once for each sample. A pivot that isn't clearly above epsilon |w_j| says nothing about A, whatever the units of the
// columns are. With half as many samples, one of many thousand |w_j| is too small by chance.
constexpr i64 samples = 8;

template <class T> struct Samples {
    T values[samples];

    Samples() {}  // leaves them without a value, as an Array does with numbers
    explicit Samples(T value) { std::fill_n(values, samples, value); }
};

// Pivots of dependent columns reached 83 epsilon |w_j| in over a thousand problems of all kinds. A needed column can
// have such a pivot, too, if A is singular but for the last digit or two: nothing tells that from a singular matrix.
constexpr int roundings = 100;

// The w of a front's columns, as far as the pivots before them are known.
template <class T> struct Dependence {
    Samples<T>* w;
    T least;  // a pivot below it is dead whatever the samples say

    bool hides(i64 column, T pivot) const
    {
        T limit = 0;
        for (const T sample : w[column].values)
            limit += roundings * std::numeric_limits<T>::epsilon() / samples * std::abs(sample);
        return std::abs(pivot) < std::max(least, limit);
    }

    // Subtracts the share of one pivot from the columns that stand `first` to `end` places behind it. `row` is its row
    // of R, from the diagonal on.
    void eliminate(i64 pivot, const T* row, i64 first, i64 end) const
    {
        T share[samples];
        for (i64 k = 0; k < samples; ++k) share[k] = w[pivot].values[k] / row[0];
        for (i64 j = first; j < end; ++j)
            for (i64 k = 0; k < samples; ++k) w[pivot + j].values[k] -= share[k] * row[j];
    }
};

}  // namespace vok::sparse::qr
