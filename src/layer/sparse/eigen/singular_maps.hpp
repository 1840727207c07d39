// What the search for singular values multiplies with: a tall matrix C, and inverses by the QR factorization of C and
// by the Cholesky factor of C^T C.
#pragma once

#include "layer/blas/threaded.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"
#include "layer/sparse/qr/analysis.hpp"
#include "layer/sparse/qr/factorization.hpp"

namespace vok::sparse::eigen {

template <class T> T power_of_2_near_inverse(T norm)
{
    return norm > 0 ? std::ldexp(T(1), std::min(-std::ilogb(norm), std::numeric_limits<T>::max_exponent - 1)) : T(1);
}

// C = A or A^T, whichever has no fewer rows than columns, times a power of 2 that brings its norm near 1. It has no
// empty columns, but for one if all are empty.
template <class T> struct Tall {
    bool transposed;
    double norm;   // of A: a bound that it mostly comes near
    double pairs;  // of entries in one row, or fewer if C^T C is full: at least as many entries as that has
    T scale;
    Array<i64> columns, empty;  // by their places in A or A^T
    qr::Rows pattern;
    Array<T> values;
    std::unique_ptr<Matrix<T>> matrix;

    Tall(const Matrix<T>& a, Kind side)
    {
        Entries<T> entries = a.entries();
        struct Lines {
            double size, pairs;
        };
        const auto measure = [&](const Array<i64>& line, i64 count) {
            Array<double> sizes(size_t(count), 0.0), lengths(sizes);
            for (size_t k = 0; k < line.size(); ++k) {
                sizes[size_t(line[k])] += std::abs(double(entries.value[k]));
                ++lengths[size_t(line[k])];
            }
            require(std::ranges::all_of(sizes, [](double size) { return std::isfinite(size); }));
            return Lines{*std::ranges::max_element(sizes),
                         std::inner_product(lengths.begin(), lengths.end(), lengths.begin(), 0.0)};
        };
        const Lines by_row = measure(entries.row, a.rows), by_column = measure(entries.column, a.cols);
        norm = std::sqrt(by_row.size) * std::sqrt(by_column.size);
        scale = power_of_2_near_inverse(T(norm));

        // Of a square matrix, the form with the smaller factor, or else the one whose right vectors are wanted: they
        // need no further step.
        transposed = a.rows < a.cols ||
                     (a.rows == a.cols &&
                      (by_column.pairs < by_row.pairs || (by_column.pairs == by_row.pairs && side == Kind::left_gram)));
        if (transposed) std::swap(entries.row, entries.column);
        drop_empty_columns(entries.column, std::min(a.rows, a.cols));
        pattern.width = i64(columns.size());
        pairs = std::min((transposed ? by_column : by_row).pairs, double(pattern.width) * double(pattern.width));

        Array<i64> order;
        solver::list_by_key(
            i64(entries.row.size()), std::max(a.rows, a.cols), [&](i64 k) { return entries.row[size_t(k)]; },
            pattern.start, order);
        pattern.first_value.assign(pattern.start.begin(), pattern.start.end() - 1);
        for (const i64 k : order) {
            pattern.column.push_back(entries.column[size_t(k)]);
            values.push_back(scale * entries.value[size_t(k)]);
        }
        matrix = matrix_of(pattern.size(), pattern.width, values, pattern.start, pattern.column);
    }

    // The upper triangle of C^T C.
    Triangle<T> squares() const
    {
        Array<i64> row(values.size()), column_start, in_column;
        for (size_t i = 0; i + 1 < pattern.start.size(); ++i)
            std::fill(row.begin() + pattern.start[i], row.begin() + pattern.start[i + 1], i64(i));
        solver::list_by_key(
            i64(row.size()), pattern.width, [&](i64 k) { return pattern.column[size_t(k)]; }, column_start, in_column);
        Triangle<T> squares{{1}, {}, {}};
        Array<i64> place(size_t(pattern.width), -1);
        for (i64 i = 0; i < pattern.width; ++i) {
            const i64 first = i64(squares.ja.size());
            for (i64 p = column_start[size_t(i)]; p < column_start[size_t(i + 1)]; ++p) {
                const size_t k = size_t(in_column[size_t(p)]), here = size_t(row[k]);
                for (i64 q = pattern.start[here]; q < pattern.start[here + 1]; ++q) {
                    const i64 j = pattern.column[size_t(q)];
                    if (j < i) continue;
                    if (place[size_t(j)] < first) {
                        place[size_t(j)] = i64(squares.ja.size());
                        squares.ja.push_back(j + 1);
                        squares.a.push_back(0);
                    }
                    squares.a[size_t(place[size_t(j)])] += values[k] * values[size_t(q)];
                }
            }
            squares.ia.push_back(i64(squares.ja.size()) + 1);
        }
        return squares;
    }

    // Puts the empty columns back into right vectors. The first `own` vectors become unit vectors, each for another
    // empty column.
    Array<T> with_empty_columns(const Array<T>& vectors, i64 own) const
    {
        const size_t kept = columns.size(), n = kept + empty.size(), count = vectors.size() / kept;
        Array<T> whole(n * count, T(0));
        for (size_t i = 0; i < count; ++i)
            for (size_t j = 0; j < kept; ++j) whole[i * n + size_t(columns[j])] = vectors[i * kept + j];
        for (size_t i = 0; i < size_t(own); ++i) whole[i * n + size_t(empty[i])] = 1;
        return whole;
    }

private:
    // Numbers the others anew.
    void drop_empty_columns(Array<i64>& of_entries, i64 count)
    {
        Array<i64> number(size_t(count), -1);
        for (const i64 j : of_entries) number[size_t(j)] = 0;
        if (of_entries.empty()) number[0] = 0;
        for (i64 j = 0; j < count; ++j) {
            Array<i64>& list = number[size_t(j)] < 0 ? empty : columns;
            number[size_t(j)] = i64(list.size());
            list.push_back(j);
        }
        for (i64& j : of_entries) j = number[size_t(j)];
    }
};

// inv(R)^T for  [C; d I] P = Q R.  Its singular values are 1 / sqrt(s^2 + d^2), and its right vectors those of C.
template <class T> class InverseOfR {
public:
    // It must exceed the rounding errors of the factorization.
    static constexpr T d = 1000 * epsilon<T>;

    const i64 rows, cols;

    explicit InverseOfR(const Tall<T>& c)
        : rows(c.matrix->cols), cols(rows), rows_of_c_(c.matrix->rows), values_(c.values)
    {
        qr::Rows pattern = c.pattern;
        for (i64 j = 0; j < cols; ++j) {
            pattern.column.push_back(j);
            pattern.first_value.push_back(pattern.start.back());
            pattern.start.push_back(i64(pattern.column.size()));
        }
        values_.resize(pattern.column.size(), d);
        factorization_ = std::make_unique<qr::Factorization<T>>(qr::analyse(std::move(pattern)));
    }

    double numbers() const { return double(factorization_->kept_numbers()); }
    void factorize() { factorization_->factorize(values_.data(), false); }

    void multiply(i32 operation, const T* x, T* y)
    {
        const Array<i64>& order = factorization_->column_order();
        if (operation == VOK_SPARSE_NON_TRANSPOSE) {
            for (i64 j = 0; j < cols; ++j) y[j] = x[order[size_t(j)]];
            return factorization_->solve_with_r_transposed(y, room_);
        }
        Array<T> solution(x, x + rows);
        factorization_->solve_with_r(solution.data(), room_);
        for (i64 j = 0; j < cols; ++j) y[order[size_t(j)]] = solution[size_t(j)];
    }

    // u := the rows of C in Q w, for a left vector w of this inverse. Beside d, it is C's left vector.
    void to_left_vector(const T* w, T* u) const
    {
        Array<T> image(size_t(rows_of_c_ + cols));
        factorization_->combine_q(w, image.data());
        std::copy_n(image.data(), rows_of_c_, u);
    }

    // Takes from u what C has an image for.
    void take_range_from(T* u) const
    {
        Array<T> part(size_t(rows_of_c_ + cols), T(0)), range(static_cast<size_t>(rows_of_c_));
        std::copy_n(u, rows_of_c_, part.data());
        to_left_vector(factorization_->shares_of_q(part.data()).data(), range.data());
        core::axpy(rows_of_c_, T(-1), range.data(), 1, u, 1);
    }

private:
    const i64 rows_of_c_;
    std::unique_ptr<qr::Factorization<T>> factorization_;
    Array<T> values_, room_;
};

// inv(L) for  C^T C + t I = L L^T.  Its singular values are 1 / sqrt(s^2 + t), and its right vectors those of C.
template <class T> struct InverseOfL {
    ShiftedFactor<T>& factor;
    const i64 rows, cols = rows;

    void multiply(i32 operation, const T* x, T* y)
    {
        std::copy_n(x, rows, y);
        operation == VOK_SPARSE_NON_TRANSPOSE ? factor.solve_lower(y, 1) : factor.solve_upper(y, 1);
    }
};

// Orthonormal vectors, one behind the other.
template <class T> struct Subspace {
    i64 n;
    Array<T> vectors = {};

    i64 size() const { return i64(vectors.size()) / n; }

    // Leaves of x what is orthogonal to them.
    void take_from(T* x) const
    {
        if (vectors.empty()) return;
        Array<T> shares(static_cast<size_t>(size()));
        threaded::gemv('T', n, size(), T(1), vectors.data(), n, x, 1, T(0), shares.data(), 1);
        threaded::gemv('N', n, size(), T(-1), vectors.data(), n, shares.data(), 1, T(1), x, 1);
    }

    // Adds what x has beside them. A short rest has rounding errors of what was taken out, so this is repeated; a
    // vector of which next to nothing is left gives way to a random one.
    void add(T* x, Random& random)
    {
        T before, rest;
        do {
            before = length_of(x, n);
            take_from(x);
            rest = length_of(x, n);
            if (rest <= std::sqrt(epsilon<T>) * before) random.fill(x, n);
            normalize(x, n);
        } while (rest <= before / 2);
        vectors.insert(vectors.end(), x, x + n);
    }
};

// M^T M without the singular vectors of M that have been found, for M = C or an inverse. To Krylov-Schur it looks like
// an inverse in two halves, of which the first does all.
template <class T, class M> class Remainder final : public Halves<T> {
public:
    Subspace<T> left, right;

    // An eigenvalue t has errors of epsilon t^power: those of s^2 and 1 / s^2 where s has one of epsilon, and those of
    // 1 / s^2 where s^2 has one.
    Remainder(M& m, double power) : left{m.rows}, right{m.cols}, m_(m), power_(power), image_(size_t(m.rows)) {}

    // Rounding errors along those that were found would grow, so they are taken out at once.
    void solve_upper(T* columns, i64 count) override
    {
        for (T* x = columns; x < columns + count * m_.cols; x += m_.cols) {
            right.take_from(x);
            m_.multiply(VOK_SPARSE_NON_TRANSPOSE, x, image_.data());
            left.take_from(image_.data());
            m_.multiply(VOK_SPARSE_TRANSPOSE, image_.data(), x);
            right.take_from(x);
        }
    }
    void solve_lower(T*, i64) override {}

    T rounding_errors(T square) const override { return epsilon<T> * std::pow(std::max(square, T(0)), T(power_)); }

    // Each product frees a vector of those with smaller squares.
    void take_out(T* x, Random& random)
    {
        m_.multiply(VOK_SPARSE_NON_TRANSPOSE, x, image_.data());
        left.add(image_.data(), random);
        m_.multiply(VOK_SPARSE_TRANSPOSE, image_.data(), x);
        right.add(x, random);
    }

private:
    M& m_;
    const double power_;
    Array<T> image_;
};

}  // namespace vok::sparse::eigen
