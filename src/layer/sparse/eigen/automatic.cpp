// The automatic choice for eigenvalues. Krylov-Schur on products with A comes first, for the largest values with some
// restarts, for the smallest with as many as take the time of a factorization. What it doesn't find then, it finds with
// the inverse of A - s B, unless the factor would be too large for the memory: then it goes on with products.
#include <unistd.h>

#include "layer/sparse/eigen/shifted_inverse.hpp"

namespace vok::sparse::eigen {

namespace {

constexpr i64 restarts_for_largest = 30;
// Fewer products aren't worth a try.
constexpr i64 least_restarts = 10;
// Dense factorizations run so many times faster than products with a long basis.
constexpr double speed_of_factor = 10;
constexpr double share_of_memory = 0.5;

bool fits_memory(double bytes)
{
    return bytes < share_of_memory * double(sysconf(_SC_PHYS_PAGES)) * double(sysconf(_SC_PAGESIZE));
}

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
    Pairs<T> pairs;
    const auto products_suffice = [&](i64 restarts) {
        Request shorter = request;
        shorter.limit = std::min(restarts, request.limit);
        try {
            pairs = solve_by_products(op, shorter);
        } catch (const Failure&) {
            return false;
        }
        return pairs.outcome == VOK_EV_CONVERGED && !is_doubtful(pairs, request);
    };
    if (request.largest && products_suffice(restarts_for_largest)) return pairs;

    // What single precision can't do at once is left to double precision.
    if constexpr (std::is_same_v<T, float>) {
        throw Failure{VOK_SPARSE_INTERNAL_ERROR};
    } else {
        ShiftedInverse<T> inverse(op, request);
        if (fits_memory(inverse.factor().bytes())) {
            const double columns = double(request.basis_size(op.order()));
            const double restart = double(op.order()) * columns * columns;
            const double worth = inverse.factor().operations() / restart / speed_of_factor;
            const bool has_products = !op.b || i64(op.b->triangle().ja.size()) == op.order();
            if (has_products && worth >= double(least_restarts) && products_suffice(i64(worth))) return pairs;
            try {
                return inverse.solve(pairs);
            } catch (const Failure& failure) {
                if (failure.status != VOK_SPARSE_NO_MEMORY) throw;
            }
        }
    }
    return solve_by_products(op, request);
}

template Pairs<float> solve_automatically(Operator<float>&, const Request&);
template Pairs<double> solve_automatically(Operator<double>&, const Request&);

}  // namespace vok::sparse::eigen
