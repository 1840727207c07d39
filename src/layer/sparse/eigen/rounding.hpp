// What rounding leaves of the residual r = A x - e B x. Every method that asks for less goes on for ever.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

// The sum of the sizes of all entries in each row of a symmetric matrix, but no less than the median: the rounding
// errors of the other rows reach also a node that is hardly tied to them.
template <class T> Array<T> row_sizes_of(const Triangle<T>& upper)
{
    Array<T> sizes(size_t(upper.order()), T(0));
    for (size_t i = 0; i < sizes.size(); ++i)
        for (i64 p = upper.ia[i] - 1; p < upper.ia[i + 1] - 1; ++p) {
            const size_t j = size_t(upper.ja[size_t(p)] - 1);
            sizes[i] += std::abs(upper.a[size_t(p)]);
            if (j != i) sizes[j] += std::abs(upper.a[size_t(p)]);
        }
    Array<T> used;
    std::ranges::copy_if(sizes, std::back_inserter(used), [](T size) { return size > 0; });
    if (used.empty()) return sizes;
    const auto median = used.begin() + i64((used.size() - 1) / 2);
    std::nth_element(used.begin(), median, used.end());
    for (T& size : sizes) size = std::max(size, *median);
    return sizes;
}

// The most of  |r_i| / (s_i max|x| + s |B x|_i),  where s_i is the size of row i, and s that of all rows as x weighs
// them, sum s_i x_i^2 / x^T B x. For x has rounding errors, and so has e. Huge entries elsewhere in A excuse nothing:
// beside them, a small e may have no right digit although r is tiny against |A|.
// The vectors' entries lie `stride` apart.
template <class T>
T rounding_share(i64 n, const T* r, const T* x, const T* weighted, const T* row_sizes, i64 stride = 1)
{
    T largest = 0, size = 0, square = 0;
    for (i64 i = 0; i < n; ++i) {
        const T entry = x[i * stride];
        largest = std::max(largest, std::abs(entry));
        size += row_sizes[i] * entry * entry;
        square += entry * weighted[i * stride];
    }
    T share = std::isfinite(size) ? 0 : std::numeric_limits<T>::infinity();
    for (i64 i = 0; i < n; ++i) {
        const T defect = std::abs(r[i * stride]);
        if (defect == 0) continue;
        const T here = defect / (row_sizes[i] * largest + size / square * std::abs(weighted[i * stride]));
        if (std::isnan(here)) return here;
        share = std::max(share, here);
    }
    return share;
}

// Whether such a share is rounding alone: at most so many epsilons. Who asks for more digits than the type has isn't
// content with that.
template <class T> bool is_rounding(T share, double tolerance, int epsilons = 100)
{
    return share < std::min(epsilons * double(std::numeric_limits<T>::epsilon()), tolerance);
}

}  // namespace vok::sparse::eigen
