// The residuals of eigenpairs, and when they will do.
#pragma once

#include "layer/sparse/eigen/problem.hpp"

namespace vok::sparse::eigen {

// What the residual of a pair is divided by.
template <class T> T divisor(T value, const Request& request)
{
    return !request.absolute && std::isnormal(value) ? std::abs(value) : 1;
}

// Computes them for all pairs, in the maximum norm. True if each is within the tolerance, or rounding alone.
template <class T> bool compute_residuals(Operator<T>& op, const Request& request, Pairs<T>& pairs)
{
    const i64 n = op.order();
    Array<T> defect(static_cast<size_t>(n)), image(op.is_pencil() ? defect.size() : 0);
    bool good = true;
    for (size_t i = 0; i < pairs.values.size(); ++i) {
        const T *const x = pairs.vectors.data() + i64(i) * n, *weighted = x;
        if (op.is_pencil()) {
            op.a.multiply(VOK_SPARSE_NON_TRANSPOSE, x, defect.data());
            op.b->multiply(VOK_SPARSE_NON_TRANSPOSE, x, image.data());
            weighted = image.data();
        } else {
            op.apply(x, defect.data());
        }
        T largest = 0;
        for (i64 j = 0; j < n; ++j) {
            defect[size_t(j)] -= pairs.values[i] * weighted[j];
            largest = std::max(largest, std::abs(defect[size_t(j)]));
        }
        pairs.residuals[i] = largest / divisor(pairs.values[i], request);
        // A square that is rounding alone says nothing of its root, which may be far larger.
        good &= pairs.residuals[i] <= request.tolerance() ||
                (!op.is_gram() &&
                 is_rounding(rounding_share(n, defect.data(), x, weighted, op.row_sizes()), request.tolerance()));
    }
    return good;
}

// Completes the pairs of another method, the outermost first, so that they look like those of Krylov-Schur.
template <class T> void report_like_krylov(Operator<T>& op, const Request& request, Pairs<T>& pairs)
{
    const i64 n = op.order(), count = i64(pairs.values.size());
    for (i64 i = 0; i < count; ++i) normalize(pairs.vectors.data() + i * n, n);
    pairs.residuals.resize(pairs.values.size());
    // The roots of squares may be good although the squares aren't.
    if (!compute_residuals(op, request, pairs) && !op.is_gram()) pairs.outcome = VOK_EV_STAGNATED;
    if (request.largest) pairs.reverse();
}

}  // namespace vok::sparse::eigen
