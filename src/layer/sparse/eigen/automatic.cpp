// The automatic choice for eigenvalues. An inverse next to the wanted end of the spectrum finds them, by dense LAPACK
// where they are a large part of all. Products with A come first where they may end before the inverse is factored, as
// for the largest values, which mostly lie far apart, or in a net without small separators. They come last where
// there is no inverse, because its factor doesn't fit into memory or B isn't definite.
#include "layer/sparse/eigen/shifted_inverse.hpp"

namespace vok::sparse::eigen {

namespace {

// So many mostly suffice for the largest values, as those of a 3-D grid.
constexpr double restarts_for_largest = 50;
// Fewer hardly ever suffice for the lowest ones. With a higher limit, rings of spins get an inverse that takes ten
// times as long.
constexpr double least_for_lowest = 20;
// A factorization's operations run so many times faster than those of products with a long basis. Singular values have
// an estimate of their own (operations_per_number): with one for both, some nets take 5 to 10 times as long.
constexpr double speed_of_factor = 5;
// A Krylov basis with this share of all columns takes longer than dense LAPACK, which needs so many dense matrices.
constexpr double large_basis = 1. / 3, dense_matrices = 6;

template <class T> Pairs<T> solve_by_products(Operator<T>& op, const Request& request)
{
    if (!op.is_pencil()) return solve_by_krylov(op, request);
    Factors<T> factor(op.b->triangle(), 1, VOK_SPARSE_NOT_SUPPORTED);
    require(!factor.is_singular(), VOK_SPARSE_NOT_SUPPORTED);
    Operator<T> with_factor(Kind::pencil, op.a, op.b, &factor);
    return solve_by_krylov(with_factor, request);
}

// Rounding errors of products are as large as those of the largest value. Beside them, a value may have lost most of
// its digits although its residual looks good; but one that has lost all is a zero.
template <class T> bool is_doubtful(const Pairs<T>& pairs, const Request& request)
{
    const T error = epsilon<T> * pairs.norm;
    return std::ranges::any_of(pairs.values, [&](T value) {
        return error > T(request.tolerance()) * divisor(value, request) &&
               std::abs(value) > most_errors_of_zero * error;
    });
}

}  // namespace

template <class T> Pairs<T> solve_automatically(Operator<T>& op, const Request& request)
{
    if (request.limit < 1) return solve_by_krylov(op, request);  // which does nothing, and reports it
    const double n = double(op.order()), columns = double(request.basis_size(op.order()));
    const bool densely = columns > large_basis * n && fits_memory(dense_matrices * n * n);
    // Products need the inverse of B, which has a factor of its own unless it is diagonal.
    const bool has_products = !op.b || i64(op.b->triangle().ja.size()) == op.order();
    const double least_restarts = request.largest ? restarts_for_largest : least_for_lowest;
    Pairs<T> pairs;
    const auto products_suffice = [&](double restarts) {
        if (densely || !has_products || restarts < least_restarts) return false;
        Request shorter = request;
        shorter.limit = std::min(i64(restarts), request.limit);
        try {
            pairs = solve_by_products(op, shorter);
        } catch (const Failure&) {
            return false;  // also for a lack of memory: the inverse may need less, or reports it
        }
        return pairs.outcome == VOK_EV_CONVERGED && !is_doubtful(pairs, request);
    };
    if (request.largest && products_suffice(least_restarts)) return pairs;

    // What single precision can't do at once is left to double precision.
    if constexpr (std::is_same_v<T, float>) {
        throw Failure{VOK_SPARSE_INTERNAL_ERROR};
    } else {
        try {
            ShiftedInverse<T> inverse(op, request);
            // For each column of its basis, a restart multiplies with A and takes out what the others have of it.
            const double restart = columns * (inverse.factor().entries() + n * columns);
            const double restarts_worth_a_factor = inverse.factor().operations() / speed_of_factor / restart;
            if (products_suffice(restarts_worth_a_factor)) return pairs;
            if (fits_memory(inverse.factor().numbers())) return inverse.solve(densely);
        } catch (const Failure&) {
            // Products may do without memory for the factor, and with an indefinite B. Whatever else has failed, such
            // as a matrix with a NaN, fails there too.
        } catch (const std::bad_alloc&) {
            // The factor left none for the basis.
        }
        return solve_by_products(op, request);
    }
}

template Pairs<float> solve_automatically(Operator<float>&, const Request&);
template Pairs<double> solve_automatically(Operator<double>&, const Request&);

}  // namespace vok::sparse::eigen
