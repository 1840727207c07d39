// The exported eigensolvers: their checks, the choice of the method, and the way back from squares to singular values.
#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/problem.hpp"

namespace vok::sparse::eigen {

namespace {

// FEAST pays from so many values and this share of the spectrum on.
constexpr i64 least_values_for_feast = 1000;
constexpr double least_share_for_feast = 0.005;

constexpr i64 usual_restarts = 10000, usual_loops = 60, usual_filter_terms = 1024, least_filter_terms = 2;
template <class T> constexpr i64 usual_digits = std::is_same_v<T, float> ? 5 : 10;

// Rounding leaves squares this far below 0, as a share of the largest or of 1.
constexpr double most_negative_square = 0.001;
// Squares below so many epsilons of the largest are zeros.
constexpr double noise = 100;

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
        const bool vectors = by_krylov ? pm[VOK_EV_VECTORS] != 0 : x != nullptr;
        require(x || !vectors, VOK_SPARSE_NOT_INITIALISED);
        const auto given_or = [&](int place, i64 usual) { return pm[place] != 0 ? i64(pm[place]) : usual; };
        pm[VOK_EV_LIMIT] = I(given_or(VOK_EV_LIMIT, by_krylov ? usual_restarts : usual_loops));
        return {.largest = largest,
                .count = k0,
                .by_krylov = by_krylov,
                .digits = given_or(VOK_EV_DIGITS, usual_digits<T>),
                .basis = pm[VOK_EV_BASIS],
                .limit = pm[VOK_EV_LIMIT],
                .filter_terms = std::max(given_or(VOK_EV_FILTER_TERMS, usual_filter_terms), least_filter_terms),
                .vectors = vectors,
                .absolute = pm[VOK_EV_ABSOLUTE] != 0,
                .true_residuals = pm[VOK_EV_VECTORS] == 1 || pm[VOK_EV_TRUE_RESIDUALS] == 1,
                .digits_given = pm[VOK_EV_DIGITS] != 0};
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

template <class T> Pairs<T> solve(Operator<T> op, const Request& request)
{
    return request.by_krylov ? solve_by_krylov(op, request) : solve_by_feast(op, request);
}

// Replaces the smallest singular vectors of the shorter side by those of the longer one: their images. A singular
// value 0 has no image; its vectors are any that the larger Gram operator takes to 0.
template <class T> void change_side(Pairs<T>& pairs, const Matrix<T>& a, Kind side, Request request)
{
    const i64 count = i64(pairs.values.size()), shorter = std::min(a.rows, a.cols), longer = std::max(a.rows, a.cols);
    const i32 operation = side == Kind::left_gram ? VOK_SPARSE_NON_TRANSPOSE : VOK_SPARSE_TRANSPOSE;
    Array<T> images(size_t(longer * count));
    for (i64 i = 0; i < count; ++i) {
        a.multiply(operation, pairs.vectors.data() + i * shorter, images.data() + i * longer);
        normalize(images.data() + i * longer, longer);
    }
    const double zero = noise * epsilon<T> * pairs.norm;
    request.count = std::ranges::count_if(pairs.values, [&](T square) { return square <= zero; });
    if (request.count > 0 && request.limit > 0) {
        request.by_krylov = request.absolute = true;
        request.true_residuals = false;
        request.basis = 0;
        request.limit = usual_restarts;
        request.digits = zero > 0 ? i64(std::ceil(1 - std::log10(zero))) : 0;
        std::ranges::copy(solve(Operator<T>(side, a), request).vectors, images.begin());
    }
    pairs.vectors = std::move(images);
}

template <class T> Pairs<T> singular_pairs(const Matrix<T>& a, Kind side, const Request& request)
{
    // The smallest eigenvalues of the larger Gram operator are zeros that are no singular values.
    const Kind solved = request.largest || a.rows == a.cols ? side : smaller_gram(a);
    Pairs<T> pairs = solve(Operator<T>(solved, a), request);
    if (solved != side && request.vectors) change_side(pairs, a, side, request);
    for (T& value : pairs.values) {
        require(value >= -most_negative_square * std::max(pairs.norm, T(1)));
        value = std::sqrt(std::max(value, T(0)));
    }
    return pairs;
}

template <class T, class I> void ev(const char* which, I* pm, Handle<I>* a, Descr descr, I k0, I* k, T* e, T* x, T* res)
{
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, x, res};
    check_operands<T>(a, descr, a, descr, true);
    const auto matrix = matrix_of<T>(a, descr);
    const Request request = call.request_for(*matrix);
    call.deliver(request, solve(Operator<T>(Kind::matrix, *matrix), request));
}

template <class T, class I>
void gv(const char* which, I* pm, Handle<I>* a, Descr descr_a, Handle<I>* b, Descr descr_b, I k0, I* k, T* e, T* x,
        T* res)
{
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, x, res};
    check_operands<T>(a, descr_a, b, descr_b, true);
    const auto left = matrix_of<T>(a, descr_a), right = matrix_of<T>(b, descr_b);
    const Request request = call.request_for(*left);
    Factors<T> factor(right->triangle(), 1, VOK_SPARSE_NOT_SUPPORTED);
    call.deliver(request, solve(Operator<T>(Kind::pencil, *left, right.get(), &factor), request));
}

template <class T, class I>
void svd(const char* which, const char* side, I* pm, Handle<I>* a, Descr descr, I k0, I* k, T* e, T* xl, T* xr, T* res)
{
    const bool left = is_first(side, 'L', 'R');
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, left ? xl : xr, res};
    check_operands<T>(a, descr, a, descr, false);
    const auto matrix = matrix_of<T>(a, descr);
    const Request request = call.request_for(*matrix);
    call.deliver(request, singular_pairs(*matrix, left ? Kind::left_gram : Kind::right_gram, request));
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
