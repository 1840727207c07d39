// The exported eigensolvers: their checks, the choice of the method, and the way back from squares to singular values.
#include <numeric>
#include <utility>

#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/scaled_pencil.hpp"

namespace vok::sparse::eigen {

namespace {

// FEAST pays from so many values and this share of the spectrum on.
constexpr i64 least_values_for_feast = 1000;
constexpr double least_share_for_feast = 0.005;

// The dense way is open up to this size of the matrix,
constexpr double most_dense_entries = 1000 * 1000;
// and mostly the fastest for pencils of so few rows.
constexpr i64 few_rows_for_smallest = 400, few_rows_for_largest = 70;

// Up to so many rows, the factors for FEAST's contour are small, whatever the grid. They aren't for nets without small
// separators, where a search from neighbour to neighbour meets more rows than that at once.
constexpr i64 most_rows_for_contour = 20000, most_rows_at_once = 2000;
// Krylov-Schur takes about as long as FEAST for this many restarts, times the vectors in its basis.
constexpr i64 vectors_in_time_of_contour = 18000;

constexpr i64 usual_restarts = 10000, usual_loops = 60, usual_filter_terms = 1024, least_filter_terms = 2;
template <class T> constexpr i64 usual_digits = std::is_same_v<T, float> ? 5 : 10;

// Whether the letter is the first of the two; it must be one of them.
bool is_first(const char* letter, char first, char second)
{
    require(letter, VOK_SPARSE_NOT_INITIALISED);
    require(*letter == first || *letter == second, VOK_SPARSE_INVALID_VALUE);
    return *letter == first;
}

template <class T, class I>
void check_operands(const Handle<I>* a, const Descr& descr_a, const Handle<I>* b, const Descr& descr_b, bool square)
{
    require(a && b, VOK_SPARSE_NOT_INITIALISED);
    require((a->format == csr || a->format == bsr) && a->format == b->format, VOK_SPARSE_NOT_SUPPORTED);
    require(!square || (a->rows == a->cols && b->rows == b->cols && a->rows == b->rows), VOK_SPARSE_INVALID_VALUE);
    const bool same_triangle =
        descr_a.mode == descr_b.mode && descr_a.diag == VOK_SPARSE_NON_UNIT && descr_b.diag == VOK_SPARSE_NON_UNIT;
    require(descr_a.type == descr_b.type && (descr_a.type == VOK_SPARSE_GENERAL || same_triangle),
            VOK_SPARSE_NOT_SUPPORTED);
    require(a->matrix && b->matrix);
    const I base = a->matrix->index_base;
    for (const Handle<I>* matrix : {a, b})
        require(matrix->value_type == value_type_of<T> && matrix->matrix->index_base == base &&
                    (matrix->format == csr || matrix->matrix->block_layout == base),
                VOK_SPARSE_NOT_SUPPORTED);
    require(a->matrix->block_size == b->matrix->block_size, VOK_SPARSE_INVALID_VALUE);
}

bool takes_krylov(i64 method, bool largest, i64 count, i64 rows)
{
    const bool few = count < least_values_for_feast || double(count) / double(rows) < least_share_for_feast;
    if (method == VOK_EV_AUTOMATIC) return few || !largest;
    return method == VOK_EV_KRYLOV || (method == VOK_EV_BY_END && !largest);
}

// The arguments that all entries have.
template <class T, class I> struct Call {
    bool largest;
    I* pm;
    I k0, *k;
    T *e, *x, *res;

    Request request_for(const Matrix<T>& a) const
    {
        require(pm && k && e && res, VOK_SPARSE_NOT_INITIALISED);
        require(k0 >= 1 && k0 <= std::min(a.rows, a.cols), VOK_SPARSE_INVALID_VALUE);
        const bool by_krylov = takes_krylov(pm[VOK_EV_METHOD], largest, k0, a.rows);
        require(!by_krylov || pm[VOK_EV_BASIS] == 0 || pm[VOK_EV_BASIS] >= k0, VOK_SPARSE_INVALID_VALUE);
        const bool vectors = by_krylov ? pm[VOK_EV_VECTORS] != 0 : x != nullptr;
        require(x || !vectors, VOK_SPARSE_NOT_INITIALISED);
        const auto given_or = [&](int place, i64 usual) { return pm[place] != 0 ? i64(pm[place]) : usual; };
        pm[VOK_EV_LIMIT] = I(given_or(VOK_EV_LIMIT, by_krylov ? usual_restarts : usual_loops));
        return {.largest = largest,
                .count = k0,
                .by_krylov = by_krylov,
                .automatic = pm[VOK_EV_METHOD] == VOK_EV_AUTOMATIC,
                .digits = given_or(VOK_EV_DIGITS, usual_digits<T>),
                .basis = pm[VOK_EV_BASIS],
                .limit = pm[VOK_EV_LIMIT],
                .filter_terms = std::max(given_or(VOK_EV_FILTER_TERMS, usual_filter_terms), least_filter_terms),
                .vectors = vectors,
                .absolute = pm[VOK_EV_ABSOLUTE] != 0,
                .true_residuals = pm[VOK_EV_VECTORS] == 1 || pm[VOK_EV_TRUE_RESIDUALS] == 1};
    }

    void deliver(const Request& request, const Pairs<T>& pairs) const
    {
        *k = I(pairs.values.size());
        std::ranges::copy(pairs.values, e);
        std::ranges::copy(pairs.residuals, res);
        if (request.vectors) std::ranges::copy(pairs.vectors, x);
        if (request.by_krylov) pm[VOK_EV_OUTCOME] = I(pairs.outcome);
    }
};

// Whether the matrix has small separators: a breadth-first search through all its parts.
template <class T> bool has_small_separators(const Triangle<T>& upper)
{
    const i64 n = upper.order();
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

// None if FEAST fails, or if it would have to solve for a crowd.
template <class T> Pairs<T> solve_by_contour_instead(Operator<T>& op, Request request)
{
    request.limit = usual_loops;
    request.most_vectors = 4 * request.basis_size(op.order());
    try {
        Pairs<T> pairs = solve_by_feast(op, request);
        if (request.largest) pairs.reverse();
        report_like_krylov(op, request, pairs);
        if (pairs.outcome == VOK_EV_CONVERGED) return pairs;
    } catch (const Failure&) {
    } catch (const NoMemory&) {
    }
    return {};
}

// Krylov-Schur with as many restarts as take the time of another method, and then that. None if neither did, or if
// there is no other.
template <class T> Pairs<T> solve_in_time(Operator<T>& op, Request request)
{
    const i64 n = op.order(), columns = request.basis_size(n);
    const bool small = double(op.a.rows) * double(op.a.cols) <= most_dense_entries;
    const i64 restarts =
        small ? (op.is_pencil() ? 1 : 2) * n * n / (columns * columns) : vectors_in_time_of_contour / columns;
    const bool has_contour = n <= most_rows_for_contour && request.count < least_values_for_feast;
    if (!small && (!has_contour || request.limit <= restarts || !has_small_separators(op.a.triangle()))) return {};
    request.limit = std::min(request.limit, restarts);
    request.true_residuals |= small;
    Pairs<T> pairs = solve_by_krylov(op, request);
    if (pairs.outcome == VOK_EV_CONVERGED) return pairs;
    return small ? solve_densely(op, request) : solve_by_contour_instead(op, request);
}

template <class T> Pairs<T> solve(Operator<T> op, const Request& request)
{
    Pairs<T> pairs;
    if (request.automatic && !request.largest) return solve_by_inverse(op, request);
    if (request.automatic) pairs = solve_in_time(op, request);
    if (pairs.values.empty()) pairs = request.by_krylov ? solve_by_krylov(op, request) : solve_by_feast(op, request);
    return in_enough_precision(std::move(pairs), request);
}

// The result of solve(matrices...). It gets those of single precision as copies in double precision, but for a first
// try at the upper end, where values are mostly large enough.
template <class T, class Solve, class... Matrices>
Pairs<T> solve_in_enough_precision(const Request& request, const Solve& solve, const Matrices&... matrices)
{
    if constexpr (std::is_same_v<T, double>) {
        return solve(matrices...);
    } else {
        if (request.largest) {
            try {
                return solve(matrices...);
            } catch (const Failure& failure) {
                if (failure.status != VOK_SPARSE_INTERNAL_ERROR) throw;
            }
        }
        const Pairs<double> pairs = solve(*matrices.in_double()...);
        require(std::ranges::all_of(pairs.values, [](double value) { return std::isfinite(T(value)); }));
        const auto rounded = [](const Array<double>& x) { return Array<T>(x.begin(), x.end()); };
        return {rounded(pairs.values), rounded(pairs.residuals), rounded(pairs.vectors), T(pairs.norm), pairs.outcome};
    }
}

template <class T, class I> void ev(const char* which, I* pm, Handle<I>* a, Descr descr, I k0, I* k, T* e, T* x, T* res)
{
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, x, res};
    check_operands<T>(a, descr, a, descr, true);
    const auto matrix = matrix_of<T>(a, descr);
    const Request request = call.request_for(*matrix);
    const auto solve_for = [&]<class R>(const Matrix<R>& a) { return solve(Operator<R>(Kind::matrix, a), request); };
    call.deliver(request, solve_in_enough_precision<T>(request, solve_for, *matrix));
}

template <class T> Pairs<T> pairs_of_pencil(const Matrix<T>& a, const Matrix<T>& b, const Request& request)
{
    const ScaledPencil<T> scaled(a, b);
    Pairs<T> pairs;
    if (request.automatic && !request.largest) {
        Operator<T> op(Kind::pencil, *scaled.a, scaled.b.get());
        pairs = solve_by_inverse(op, request);
    } else if (request.automatic && a.rows <= (request.largest ? few_rows_for_largest : few_rows_for_smallest))
        pairs =
            in_enough_precision(solve_densely(Operator<T>(Kind::pencil, *scaled.a, scaled.b.get()), request), request);
    if (pairs.values.empty()) {
        Factors<T> factor(scaled.b->triangle(), 1, VOK_SPARSE_NOT_SUPPORTED);
        require(!factor.is_singular(), VOK_SPARSE_NOT_SUPPORTED);
        pairs = solve(Operator<T>(Kind::pencil, *scaled.a, scaled.b.get(), &factor), request);
    }
    const i64 vectors = i64(pairs.vectors.size()) / a.rows;
    scaled.scale_back(pairs.vectors.data(), vectors);
    for (i64 i = 0; i < vectors && request.by_krylov; ++i) normalize(pairs.vectors.data() + i * a.rows, a.rows);
    return pairs;
}

template <class T, class I>
void gv(const char* which, I* pm, Handle<I>* a, Descr descr_a, Handle<I>* b, Descr descr_b, I k0, I* k, T* e, T* x,
        T* res)
{
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, x, res};
    check_operands<T>(a, descr_a, b, descr_b, true);
    const auto left = matrix_of<T>(a, descr_a), right = matrix_of<T>(b, descr_b);
    const Request request = call.request_for(*left);
    const auto solve_for = [&](const auto& a, const auto& b) { return pairs_of_pencil(a, b, request); };
    call.deliver(request, solve_in_enough_precision<T>(request, solve_for, *left, *right));
}

template <class T, class I>
void svd(const char* which, const char* side, I* pm, Handle<I>* a, Descr descr, I k0, I* k, T* e, T* xl, T* xr, T* res)
{
    const bool left = is_first(side, 'L', 'R');
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, left ? xl : xr, res};
    check_operands<T>(a, descr, a, descr, false);
    const auto matrix = matrix_of<T>(a, descr);
    const Request request = call.request_for(*matrix);
    const Kind gram = left ? Kind::left_gram : Kind::right_gram;
    const auto solve_for = [&](const auto& a) { return singular_pairs(a, gram, request); };
    call.deliver(request, solve_in_enough_precision<T>(request, solve_for, *matrix));
}

template <class Body> i32 status_of(const Body& body) noexcept
{
    return without_exceptions([&]() -> i32 {
        try {
            body();
            return VOK_SPARSE_SUCCESS;
        } catch (const Failure& failure) {
            return failure.status;
        }
    });
}

}  // namespace

}  // namespace vok::sparse::eigen

extern "C" {

#define ROUTINE(letters, result, name, ...)                               \
    result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__))      \
    {                                                                     \
        using namespace vok::sparse::eigen;                               \
        return status_of([&] { name<T>(VOK_LIST(NAMES, __VA_ARGS__)); }); \
    }
#define VOK_INDEX_FILE <vok/rows/each_sd.h>
#define VOK_FILE <vok/rows/sparse_eigen.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
