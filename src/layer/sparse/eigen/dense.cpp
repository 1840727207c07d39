// Small problems by LAPACK's dense routines, whose time doesn't depend on the spectrum.
#include "layer/sparse/eigen/residuals.hpp"

namespace vok::sparse::eigen {

namespace {

// Pivots below so many epsilons of their diagonal entry are rounding errors of a singular matrix.
constexpr double least_pivot = 1000;

// All entries in the given layout. The unit vectors are those of the shorter side.
template <class T> Array<T> entries_of(const Matrix<T>& a, i32 layout = VOK_SPARSE_COLUMN_MAJOR)
{
    const bool wide = a.rows < a.cols;
    const i32 other = layout == VOK_SPARSE_ROW_MAJOR ? VOK_SPARSE_COLUMN_MAJOR : VOK_SPARSE_ROW_MAJOR;
    const i64 n = std::min(a.rows, a.cols);
    const Array<T> unit = identity<T>(n);
    Array<T> entries(size_t(a.rows * a.cols));
    a.multiply(wide ? VOK_SPARSE_TRANSPOSE : VOK_SPARSE_NON_TRANSPOSE, unit.data(), entries.data(), n,
               wide ? other : layout);
    return entries;
}

// The eigenpairs at one end of A x = e B x, the outermost first; or none if B isn't definite.
template <class T> Pairs<T> symmetric_pairs(const Operator<T>& op, const Request& request)
{
    const i64 n = op.order();
    Array<T> a = entries_of(op.a), vectors = op.b ? entries_of(*op.b) : identity<T>(n), factor = vectors;
    i64 info = 0;
    core::potrf('U', n, factor.data(), n, &info);
    if (info != 0) return {};
    // So the wanted values are always the smallest.
    const T sign = request.largest ? -1 : 1;
    for (T& entry : a) entry *= sign;

    // Beside large values small ones drown in rounding errors, but not as the largest 1 / e of  B x = 1 / e A x. There
    // large ones drown.
    Array<T> b = vectors, values(static_cast<size_t>(n));
    factor = a;
    bool reversed = solve_pair(n, vectors.data(), factor.data(), values.data()) &&
                    values[size_t(n - request.count)] > std::cbrt(epsilon<T>) * values.back();
    for (size_t i = 0; i < a.size() && reversed; i += size_t(n + 1))
        reversed = factor[i] * factor[i] > T(least_pivot) * epsilon<T> * a[i];
    if (!reversed) {
        vectors.swap(a);
        require(solve_pair(n, vectors.data(), b.data(), values.data()));
    }

    Pairs<T> pairs;
    for (i64 i = 0; i < request.count; ++i) {
        const i64 place = reversed ? n - 1 - i : i;
        const T value = values[size_t(place)], *const x = vectors.data() + place * n;
        pairs.values.push_back(sign * (reversed ? 1 / value : value));
        pairs.vectors.insert(pairs.vectors.end(), x, x + n);
    }
    // By the errors of 1 / e, the last value is as accurate as if this were the norm.
    const T last = pairs.values.back(), norm_of_reversed = std::abs(last / pairs.values[0] * last);
    pairs.norm = reversed ? norm_of_reversed : std::max(std::abs(values[0]), std::abs(values.back()));
    return pairs;
}

}  // namespace

template <class T> Pairs<T> solve_densely(Operator<T> op, const Request& request)
{
    Pairs<T> pairs = symmetric_pairs(op, request);
    if (!pairs.values.empty()) report_like_krylov(op, request, pairs);
    return pairs;
}

template Pairs<float> solve_densely(Operator<float>, const Request&);
template Pairs<double> solve_densely(Operator<double>, const Request&);

}  // namespace vok::sparse::eigen
