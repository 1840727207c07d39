// Long vectors and blocks of them. They are cut by their size alone, so that sums have the same bits on any number of
// threads.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <array>
#include <functional>
#include <limits>
#include <numeric>

#include "common/array.hpp"
#include "common/split.hpp"
#include "layer/lapack/threaded.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::sparse::eigen {

class Strips {
public:
    // For so many rows of `width` numbers.
    Strips(i64 rows, i64 width)
        : rows_(rows), count_(std::clamp<i64>(std::min(rows * width / least_numbers, rows / unit), 1, most))
    {
        if (count_ > even_share) count_ -= count_ % even_share;
    }

    i64 count() const { return count_; }

    // Calls body(rows, strip) for each strip.
    template <class Body> void run(const Body& body) const
    {
        run_parallel(count_, [&](i64 strip) { body(slice_in_units(rows_, unit, count_, strip), strip); });
    }

    // Calls body(rows) for each strip, and folds the results in order.
    template <class Body, class Fold = std::plus<>> double reduce(const Body& body, const Fold& fold = {}) const
    {
        std::array<double, most> results;
        run([&](Slice rows, i64 strip) { results[size_t(strip)] = body(rows); });
        return std::accumulate(results.begin(), results.begin() + count_, 0.0, fold);
    }

private:
    static constexpr i64 least_numbers = 64 << 10, unit = 16, most = 128, even_share = 8;

    i64 rows_, count_;
};

// Random numbers that are the same in each call.
class Random {
public:
    static Random uniform() { return {2, {1254, 234, 154, 2001}}; }
    static Random normal() { return {3, {0, 0, 0, 1}}; }

    template <class T> void fill(T* x, i64 n) { core::larnv(distribution_, seed_.data(), n, x); }

private:
    Random(i64 distribution, std::array<i64, 4> seed) : distribution_(distribution), seed_(seed) {}

    i64 distribution_;
    std::array<i64, 4> seed_;
};

// The Euclidean norm, by the faster dot product unless squares leave the range of the type.
template <class T> T length_of(const T* x, i64 n)
{
    constexpr T least = std::numeric_limits<T>::min() / std::numeric_limits<T>::epsilon();
    const T square = core::dot(n, x, 1, x, 1);
    return square > least * T(n) && std::isfinite(square) ? std::sqrt(square) : core::nrm2(n, x, 1);
}

// Scales a vector to the length 1, unless it is 0.
template <class T> void normalize(T* x, i64 n)
{
    const T length = length_of(x, n);
    for (i64 i = 0; i < n && length > 0; ++i) x[i] /= length;
}

// Each column loses what it has of those before it. Reflectors give a full basis even where a column has nothing but
// rounding errors.
template <class T> void orthonormalize(T* columns, i64 n, i64 count)
{
    Array<T> tau(static_cast<size_t>(count));
    T to_factor = 0, to_form = 0;
    i64 unused = 0;
    threaded::geqrf(n, count, columns, n, tau.data(), &to_factor, -1, &unused);
    threaded::orgqr(n, count, count, columns, n, tau.data(), &to_form, -1, &unused);
    Array<T> room(size_t(std::max(to_factor, to_form)));
    threaded::geqrf(n, count, columns, n, tau.data(), room.data(), i64(room.size()), &unused);
    threaded::orgqr(n, count, count, columns, n, tau.data(), room.data(), i64(room.size()), &unused);
}

// Solves A x = e B x for dense matrices by their upper triangles. A becomes the vectors, with x^T B x = 1, and B its
// Cholesky factor. False if B isn't definite, or a matrix isn't finite.
template <class T> bool solve_pair(i64 n, T* a, T* b, T* values)
{
    const i64 lwork = 1 + 6 * n + 2 * n * n, liwork = 3 + 5 * n;
    Array<T> room(static_cast<size_t>(lwork));
    Array<i64> integers(static_cast<size_t>(liwork));
    i64 info = 0;
    core::sygvd(1, 'V', 'U', n, a, n, b, n, values, room.data(), lwork, integers.data(), liwork, &info);
    return info == 0 && std::all_of(values, values + n, [](T value) { return std::isfinite(value); });
}

template <class T> void reverse_columns(T* columns, i64 n, i64 count)
{
    for (i64 i = 0; i < count / 2; ++i)
        std::swap_ranges(columns + i * n, columns + (i + 1) * n, columns + (count - 1 - i) * n);
}

// Turns a block of rows of `width` numbers into its first `count` columns, one behind the other.
template <class T> void rows_to_columns(const T* block, i64 n, i64 width, i64 count, T* columns)
{
    Strips(n, width).run([&](Slice rows, i64) {
        for (i64 j = 0; j < count; ++j)
            for (i64 i = rows.first; i < rows.first + rows.size; ++i) columns[i + j * n] = block[i * width + j];
    });
}

template <class T> void columns_to_rows(const T* columns, i64 n, i64 width, T* block)
{
    Strips(n, width).run([&](Slice rows, i64) {
        for (i64 i = rows.first; i < rows.first + rows.size; ++i)
            for (i64 j = 0; j < width; ++j) block[i * width + j] = columns[i + j * n];
    });
}

}  // namespace vok::sparse::eigen
