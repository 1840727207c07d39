// The residuals of eigenpairs, and when they will do.
#pragma once

#include "layer/sparse/eigen/problem.hpp"

namespace vok::sparse::eigen {

// A value without one right digit is 0 but for rounding errors, of which a long iteration leaves so many times more
// than may spoil another value.
constexpr int most_errors_of_zero = 20;

// What the residual of a pair is divided by.
template <class T> T divisor(T value, const Request& request)
{
    return !request.absolute && std::isnormal(value) ? std::abs(value) : 1;
}

// Computes them for all pairs, in the maximum norm. True if each is within the tolerance, or rounding alone.
template <class T> bool compute_residuals(Operator<T>& op, const Request& request, Pairs<T>& pairs)
{
    const i64 n = op.order();
    Array<T> defect(static_cast<size_t>(n)), image(op.is_pencil() ? defect.size() : 0), sizes;
    // The largest value is the norm of an inverse, of whose rows nothing else is known.
    if (op.kind == Kind::inverse) sizes.assign(size_t(n), std::abs(pairs.values[0]));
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
        T largest = 0, size = 0;
        for (i64 j = 0; j < n; ++j) {
            const T part = pairs.values[i] * weighted[j];
            defect[size_t(j)] -= part;
            largest = std::max(largest, std::abs(defect[size_t(j)]));
            size = std::max(size, std::abs(part));
        }
        const auto share = [&] {
            const T errors =
                rounding_share(n, defect.data(), x, weighted, sizes.empty() ? op.row_sizes() : sizes.data());
            return size < largest ? errors / most_errors_of_zero : errors;
        };
        pairs.residuals[i] = largest / divisor(pairs.values[i], request);
        // A square that is rounding alone says nothing of its root, which may be far larger.
        good &=
            pairs.residuals[i] <= request.tolerance() || (!op.is_gram() && is_rounding(share(), request.tolerance()));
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

// Rounding errors grow with the largest eigenvalue. If those of single precision drown small ones, this ends the try.
template <class T> Pairs<T> in_enough_precision(Pairs<T> pairs, const Request& request)
{
    const auto has_drowned = [&](T value) {
        return epsilon<T> * pairs.norm > request.tolerance() * (request.absolute ? T(1) : std::abs(value));
    };
    require(std::is_same_v<T, double> || std::ranges::none_of(pairs.values, has_drowned));
    return pairs;
}

}  // namespace vok::sparse::eigen
