// The automatic choice for eigenvalues. Krylov-Schur on products with A comes first, for the largest values with some
// restarts, for the smallest with as many as take the time of a factorization. What it doesn't find then, it finds with
// the inverse of A - s B, unless the factor is too large for the memory or B indefinite: then it goes on with products.
#include <numeric>
#include <optional>
#include <utility>

#include "layer/sparse/eigen/shifted_inverse.hpp"

namespace vok::sparse::eigen {

namespace {

constexpr i64 restarts_for_largest = 30, restarts_for_nets = 100;
// Nets whose parts are tied by more nodes than this have large factors, and mostly a lower end that products reach.
constexpr i64 most_rows_at_once = 4000;
// Fewer products aren't worth a try, or another one where they got nowhere.
constexpr i64 least_restarts = 10, least_restarts_again = 1000;
// Dense factorizations run so many times faster than products with a long basis.
constexpr double speed_of_factor = 10;
// All solves with a factor take as long as so many operations of products for each of its bytes.
constexpr double work_of_solves = 140;
constexpr double share_of_memory = 0.5;

bool fits_memory(double bytes) { return bytes < share_of_memory * bytes_of_machine(); }

// Whether the matrix has small separators: a search from neighbour to neighbour, through all its parts.
template <class T> bool has_small_separators(const Triangle<T>& upper)
{
    const i64 n = upper.order();
    if (n <= most_rows_at_once) return true;
    Array<i64> ends(size_t(n + 1), 0), neighbours(2 * upper.ja.size()), front, next;
    const auto for_ties = [&](const auto& use) {
        for (i64 i = 0; i < n; ++i)
            for (i64 p = upper.ia[size_t(i)] - 1; p < upper.ia[size_t(i + 1)] - 1; ++p) {
                use(i, upper.ja[size_t(p)] - 1);
                use(upper.ja[size_t(p)] - 1, i);
            }
    };
    for_ties([&](i64 from, i64) { ++ends[size_t(from + 1)]; });
    std::partial_sum(ends.begin(), ends.end(), ends.begin());
    Array<i64> place(ends);
    for_ties([&](i64 from, i64 to) { neighbours[size_t(place[size_t(from)]++)] = to; });

    Array<char> met(size_t(n), 0);
    for (i64 first = 0; first < n; ++first)
        for (front.assign(size_t(!met[size_t(first)]), first); !front.empty(); front.swap(next)) {
            if (i64(front.size()) > most_rows_at_once) return false;
            next.clear();
            for (const i64 row : front) {
                met[size_t(row)] = 1;
                for (i64 p = ends[size_t(row)]; p < ends[size_t(row + 1)]; ++p)
                    if (!std::exchange(met[size_t(neighbours[size_t(p)])], 1)) next.push_back(neighbours[size_t(p)]);
            }
        }
    return true;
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
    const auto products_suffice = [&](i64 restarts, std::function<i64()> later_limit = {}) {
        Request shorter = request;
        shorter.limit = std::min(restarts, request.limit);
        shorter.later_limit = std::move(later_limit);
        try {
            pairs = solve_by_products(op, shorter);
        } catch (const Failure&) {
            return false;
        }
        return pairs.outcome == VOK_EV_CONVERGED && !is_doubtful(pairs, request);
    };
    if (request.largest && products_suffice(restarts_for_largest)) return pairs;
    const bool has_products = !op.b || i64(op.b->triangle().ja.size()) == op.order();
    const bool is_net = !request.largest && has_products && !has_small_separators(op.a.triangle());

    // What single precision can't do at once is left to double precision.
    if constexpr (std::is_same_v<T, float>) {
        throw Failure{VOK_SPARSE_INTERNAL_ERROR};
    } else {
        std::optional<ShiftedInverse<T>> inverse;
        // The restarts that take as long as a factorization, or as all that is done with the inverse.
        const auto worth = [&](double work_for_each_byte) {
            if (!inverse) inverse.emplace(op, request);
            const double columns = double(request.basis_size(op.order()));
            const ShiftedFactor<T>& factor = inverse->factor();
            const double work = factor.operations() / speed_of_factor + work_for_each_byte * factor.bytes();
            return std::min(i64(work / (double(op.order()) * columns * columns)), request.limit);
        };
        try {
            if (is_net && products_suffice(restarts_for_nets, [&] { return worth(work_of_solves); })) return pairs;
            const i64 restarts = worth(0), least = is_net ? least_restarts_again : least_restarts;
            if (fits_memory(inverse->factor().bytes())) {
                if (has_products && restarts >= least && products_suffice(restarts)) return pairs;
                return inverse->solve(pairs);
            }
        } catch (const Failure&) {
            // Products may do without memory for the factor, and with an indefinite B.
        } catch (const std::bad_alloc&) {
            // The factor left none for the basis.
        }
    }
    return solve_by_products(op, request);
}

template Pairs<float> solve_automatically(Operator<float>&, const Request&);
template Pairs<double> solve_automatically(Operator<double>&, const Request&);

}  // namespace vok::sparse::eigen
