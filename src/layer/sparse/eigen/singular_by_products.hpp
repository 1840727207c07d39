// Singular values by products alone, as the roots of eigenvalues of A^T A or A A^T.
#pragma once

#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/singular_maps.hpp"

namespace vok::sparse::eigen {

// Rounding leaves squares this far below 0, as a share of the largest or of 1.
constexpr double most_negative_square = 0.001;
// Residuals of null vectors, in epsilons of the norm.
constexpr double noise = 100;
constexpr i64 restarts_for_null_vectors = 10000;

template <class T> Pairs<T> solve_by_products(Operator<T> op, const Request& request)
{
    return in_enough_precision(request.by_krylov ? solve_by_krylov(op, request) : solve_by_feast(op, request), request);
}

// |A^T u - value v| for the unit vector u, the image of the singular vector v: whatever rounding gave u of other
// singular vectors comes back beside v.
template <class T> T defect_of(const Array<T>& u, const Array<T>& v, T value, const Matrix<T>& a, i32 operation)
{
    Array<T> back(v.size());
    a.multiply(operation == VOK_SPARSE_TRANSPOSE ? VOK_SPARSE_NON_TRANSPOSE : VOK_SPARSE_TRANSPOSE, u.data(),
               back.data());
    for (size_t i = 0; i < v.size(); ++i) back[i] -= value * v[i];
    return length_of(back.data(), i64(back.size()));
}

// Replaces the smallest singular vectors of the shorter side by those of the longer one: their images. A vector that
// the larger Gram operator takes to 0 has the defect `value`; where an image has more, it is mostly noise, and such a
// vector does better.
template <class T> void change_side(Pairs<T>& pairs, const Operator<T>& op, Request request)
{
    const Matrix<T>& a = op.a;
    const i64 count = i64(pairs.values.size()), shorter = std::min(a.rows, a.cols), longer = std::max(a.rows, a.cols);
    const i32 operation = op.kind == Kind::left_gram ? VOK_SPARSE_NON_TRANSPOSE : VOK_SPARSE_TRANSPOSE;
    // The largest value comes first, because it has the most accurate image.
    Array<T> images(size_t(longer * count)), image(static_cast<size_t>(longer)), vector(static_cast<size_t>(shorter));
    Array<T*> lost;
    const double zero = noise * epsilon<T> * pairs.norm;
    for (i64 i = 0; i < count; ++i) {
        std::copy_n(pairs.vectors.data() + i * shorter, shorter, vector.data());
        a.multiply(operation, vector.data(), image.data());
        const T value = length_of(image.data(), longer);
        normalize(image.data(), longer);
        T* const place = images.data() + (count - 1 - i) * longer;
        std::ranges::copy(image, place);
        if (!(value > 0 && defect_of(image, vector, value, a, operation) <= value)) lost.push_back(place);
    }
    if (!lost.empty() && request.limit > 0) {
        request.count = i64(lost.size());
        request.by_krylov = request.absolute = true;
        request.true_residuals = false;
        request.basis = 0;
        request.limit = restarts_for_null_vectors;
        request.digits = zero > 0 ? i64(std::ceil(1 - std::log10(zero))) : 0;
        const Pairs<T> null = solve_by_products(op, request);
        for (size_t i = 0; i < lost.size(); ++i) std::copy_n(null.vectors.data() + i64(i) * longer, longer, lost[i]);
    }
    orthonormalize(images.data(), longer, count);
    reverse_columns(images.data(), longer, count);
    pairs.vectors = std::move(images);
}

// For most matrices 1.
template <class T> T gram_scale(const Matrix<T>& a)
{
    constexpr int safe = std::numeric_limits<T>::max_exponent / 4;
    Array<T> x(static_cast<size_t>(a.cols)), image(static_cast<size_t>(a.rows));
    Random::uniform().fill(x.data(), a.cols);
    normalize(x.data(), a.cols);
    a.multiply(VOK_SPARSE_NON_TRANSPOSE, x.data(), image.data());
    const T length = length_of(image.data(), a.rows);
    if (!(length > 0 && std::isfinite(length)) || std::abs(std::ilogb(length)) < safe) return 1;
    return power_of_2_near_inverse(length);
}

template <class T> Pairs<T> singular_pairs_by_products(const Matrix<T>& a, Kind side, const Request& request)
{
    // The smallest eigenvalues of the larger Gram operator are zeros that are no singular values.
    const Kind solved = request.largest || a.rows == a.cols ? side : smaller_gram(a);
    const T scale = gram_scale(a);
    Pairs<T> pairs = solve_by_products(Operator<T>(solved, a, scale), request);
    if (solved != side && request.vectors) change_side(pairs, Operator<T>(side, a, scale), request);
    for (T& value : pairs.values) {
        require(value >= -most_negative_square * std::max(pairs.norm, T(1)));
        value = std::sqrt(std::max(value, T(0))) / scale;
    }
    for (T& residual : pairs.residuals)
        if (request.absolute) residual = residual / scale / scale;
    return pairs;
}

}  // namespace vok::sparse::eigen
