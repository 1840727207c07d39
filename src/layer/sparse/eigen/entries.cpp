// The exported eigensolvers: their checks, and the choice between the methods that can be asked for.
#include <optional>

#include "layer/sparse/dispatch.hpp"
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/scaled_pencil.hpp"

namespace vok::sparse::eigen {

namespace {

// FEAST pays from so many values and this share of the spectrum on.
constexpr i64 least_values_for_feast = 1000;
constexpr double least_share_for_feast = 0.005;

// An entry of pm that is 0 stands for one of these. The first limits the restarts of Krylov
// methods, the second the loops of FEAST; a smaller number of filter terms than the last is raised
// to it.
constexpr i64 usual_restarts = 10000, usual_loops = 60, usual_filter_terms = 1024, least_filter_terms = 2;
template <class T> constexpr i64 usual_digits = std::is_same_v<T, float> ? 5 : 10;

// Whether the letter is the first of the two; it must be one of them.
bool is_first(const char* letter, char first, char second)
{
    // A null pointer and a wrong letter have different statuses. Case counts: 'l' is refused where
    // 'L' is meant.
    require(letter, VOK_SPARSE_NOT_INITIALISED);
    require(*letter == first || *letter == second, VOK_SPARSE_INVALID_VALUE);
    return *letter == first;
}

// With a single matrix the callers pass it as both operands. The comparisons between the two then
// hold by themselves, and what remains are the demands on one: its format, value type, diagonal
// and, if asked for, squareness.
template <class T, class I>
void check_operands(const Handle<I>* a, const Descr& descr_a, const Handle<I>* b, const Descr& descr_b, bool square)
{
    require(a && b, VOK_SPARSE_NOT_INITIALISED);
    require((a->format == csr || a->format == bsr) && a->format == b->format, VOK_SPARSE_NOT_SUPPORTED);
    require(!square || (a->rows == a->cols && b->rows == b->cols && a->rows == b->rows), VOK_SPARSE_INVALID_VALUE);
    // Only operands that aren't general must agree in their triangle and have a stored diagonal;
    // for general ones mode and diag are ignored.
    const bool same_triangle =
        descr_a.mode == descr_b.mode && descr_a.diag == VOK_SPARSE_NON_UNIT && descr_b.diag == VOK_SPARSE_NON_UNIT;
    require(descr_a.type == descr_b.type && (descr_a.type == VOK_SPARSE_GENERAL || same_triangle),
            VOK_SPARSE_NOT_SUPPORTED);
    require(a->matrix && b->matrix);
    // Both operands must share one index base. For bsr the constant of the block layout must also
    // equal that of the base, so each base admits a single layout; csr has no such condition.
    const I base = a->matrix->index_base;
    for (const Handle<I>* matrix : {a, b})
        require(matrix->value_type == value_type_of<T> && matrix->matrix->index_base == base &&
                    (matrix->format == csr || matrix->matrix->block_layout == base),
                VOK_SPARSE_NOT_SUPPORTED);
    require(a->matrix->block_size == b->matrix->block_size, VOK_SPARSE_INVALID_VALUE);
}

// An empty triangle beside a full one is a mistake: what is left of the matrix is its diagonal. FEAST reads the upper
// one of a general matrix, and products read both.
template <class T> void check_triangles(const Matrix<T>& a, const Descr& descr, bool by_krylov)
{
    // A matrix with both triangles empty passes, as it is diagonal. A general matrix with blocks
    // only above the diagonal passes for FEAST but not for Krylov methods, so the method must have
    // been chosen before this check.
    const bool upper = a.has_blocks(VOK_SPARSE_UPPER), lower = a.has_blocks(VOK_SPARSE_LOWER);
    const bool reads_lower = descr.type == VOK_SPARSE_SYMMETRIC && descr.mode == VOK_SPARSE_LOWER;
    require(reads_lower ? lower || !upper : upper || !lower, VOK_SPARSE_INVALID_VALUE);
    require(descr.type != VOK_SPARSE_GENERAL || !by_krylov || lower || !upper, VOK_SPARSE_INVALID_VALUE);
}

// For the largest values, 1000 of 100000 are a share of 0.01, and the automatic choice is FEAST;
// 1000 of 400000 are 0.0025, and it is Krylov. The smallest values go to Krylov whatever their
// count. rows must not be 0, which the caller's check of k0 ensures.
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
        // x isn't among these, because whether it may be null depends on the method chosen below.
        require(pm && k && e && res, VOK_SPARSE_NOT_INITIALISED);
        require(k0 >= 1 && k0 <= std::min(a.rows, a.cols), VOK_SPARSE_INVALID_VALUE);
        const bool by_krylov = takes_krylov(pm[VOK_EV_METHOD], largest, k0, a.rows);
        require(!by_krylov || pm[VOK_EV_BASIS] == 0 || pm[VOK_EV_BASIS] >= k0, VOK_SPARSE_INVALID_VALUE);
        // Krylov methods are told by pm whether to deliver vectors. For FEAST a null x says that
        // none are wanted.
        const bool vectors = by_krylov ? pm[VOK_EV_VECTORS] != 0 : x != nullptr;
        require(x || !vectors, VOK_SPARSE_NOT_INITIALISED);
        const auto given_or = [&](int place, i64 usual) { return pm[place] != 0 ? i64(pm[place]) : usual; };
        // The limit is written back, so the caller sees the one in force; the request below reads
        // it from there.
        pm[VOK_EV_LIMIT] = I(given_or(VOK_EV_LIMIT, by_krylov ? usual_restarts : usual_loops));
        // automatic is set only if the choice fell on Krylov. Where it fell on FEAST, the request
        // looks as if FEAST had been asked for.
        return {.largest = largest,
                .count = k0,
                .by_krylov = by_krylov,
                .automatic = by_krylov && pm[VOK_EV_METHOD] == VOK_EV_AUTOMATIC,
                .digits = given_or(VOK_EV_DIGITS, usual_digits<T>),
                .basis = pm[VOK_EV_BASIS],
                .limit = pm[VOK_EV_LIMIT],
                .filter_terms = std::max(given_or(VOK_EV_FILTER_TERMS, usual_filter_terms), least_filter_terms),
                .vectors = vectors,
                .absolute = pm[VOK_EV_ABSOLUTE] != 0,
                .true_residuals = pm[VOK_EV_VECTORS] == 1 || pm[VOK_EV_TRUE_RESIDUALS] == 1};
    }

    // FEAST may find fewer than k0 pairs, so k tells how many entries of e and res are filled;
    // those behind them stay untouched.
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
    // An automatic request has by_krylov set too, so it must be tested first.
    const auto& method = request.automatic   ? solve_automatically<T>
                         : request.by_krylov ? solve_by_krylov<T>
                                             : solve_by_feast<T>;
    return in_enough_precision(method(op, request), request);
}

// The result of solve(matrices...). It gets those of single precision as copies in double precision, but for a first
// try at the upper end of a matrix, where values are mostly large enough.
template <class T, class Solve, class... Matrices>
Pairs<T> solve_in_enough_precision(const Request& request, const Solve& solve, const Matrices&... matrices)
{
    if constexpr (std::is_same_v<T, double>) {
        return solve(matrices...);
    } else {
        // Of a pencil, nobody knows how far B's inverse makes rounding errors grow.
        if (request.largest && sizeof...(matrices) == 1) {
            try {
                return solve(matrices...);
            } catch (const Failure& failure) {
                // Only this status leads to a second try in double precision. Others, such as a
                // lack of memory, go straight to the caller.
                if (failure.status != VOK_SPARSE_INTERNAL_ERROR) throw;
            }
        }
        const Pairs<double> pairs = solve(*matrices.in_double()...);
        // A value that is finite in double precision may overflow in single, as 1e39 does. The
        // call then fails instead of delivering an infinity.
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
    // The request is made once, for T. A second try in double precision therefore keeps the usual
    // 5 digits of float.
    const Request request = call.request_for(*matrix);
    check_triangles(*matrix, descr, request.by_krylov);
    const auto solve_for = [&]<class R>(const Matrix<R>& a) { return solve(Operator<R>(Kind::matrix, a), request); };
    call.deliver(request, solve_in_enough_precision<T>(request, solve_for, *matrix));
}

template <class T> Pairs<T> pairs_of_pencil(const Matrix<T>& a, const Matrix<T>& b, const Request& request)
{
    const ScaledPencil<T> scaled(a, b);
    std::optional<Factors<T>> factor;
    // The automatic method starts without a factor of B. The others get one, and a B that can't be
    // factored or is singular is reported as not supported. The optional lives in this scope
    // because the operator keeps only a pointer to it.
    if (!request.automatic) {
        factor.emplace(scaled.b->triangle(), 1, VOK_SPARSE_NOT_SUPPORTED);
        require(!factor->is_singular(), VOK_SPARSE_NOT_SUPPORTED);
    }
    Pairs<T> pairs = solve(Operator<T>(Kind::pencil, *scaled.a, scaled.b.get(), factor ? &*factor : nullptr), request);
    // Without vectors this is 0, and nothing is normalized below.
    const i64 vectors = i64(pairs.vectors.size()) / a.rows;
    scaled.scale_back(pairs.vectors.data(), vectors);
    // Scaling back changes the lengths of the vectors, so those of Krylov methods are normalized
    // afterwards. FEAST's stay as scale_back leaves them.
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
    // The order of the left matrix is enough, since check_operands has made sure that both are
    // square and equally large.
    const Request request = call.request_for(*left);
    check_triangles(*left, descr_a, request.by_krylov);
    check_triangles(*right, descr_b, request.by_krylov);
    const auto solve_for = [&](const auto& a, const auto& b) { return pairs_of_pencil(a, b, request); };
    call.deliver(request, solve_in_enough_precision<T>(request, solve_for, *left, *right));
}

template <class T, class I>
void svd(const char* which, const char* side, I* pm, Handle<I>* a, Descr descr, I k0, I* k, T* e, T* xl, T* xr, T* res)
{
    const bool left = is_first(side, 'L', 'R');
    // Only the array of the chosen side is checked and written; the other may be null.
    const Call<T, I> call{is_first(which, 'L', 'S'), pm, k0, k, e, left ? xl : xr, res};
    check_operands<T>(a, descr, a, descr, false);
    const auto matrix = matrix_of<T>(a, descr);
    const Request request = call.request_for(*matrix);
    const Kind gram = left ? Kind::left_gram : Kind::right_gram;
    const auto solve_for = [&](const auto& a) { return singular_pairs(a, gram, request); };
    call.deliver(request, solve_in_enough_precision<T>(request, solve_for, *matrix));
}

// A Failure becomes its own status here. Any other exception passes on to without_exceptions, as
// none may reach a caller in C.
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
