// Matrices that the search for singular values knows by their products: C, and the inverse that a QR factorization
// gives.
#pragma once

#include "layer/blas/threaded.hpp"
#include "layer/sparse/eigen/problem.hpp"
#include "layer/sparse/qr/analysis.hpp"
#include "layer/sparse/qr/factorization.hpp"

namespace vok::sparse::eigen {

// The shift d of the inverse, for |A| = 1. It must exceed the rounding errors of the factorization.
template <class T> constexpr T shift = 1000 * epsilon<T>;

template <class T> T power_of_2_near_inverse(T norm)
{
    return norm > 0 ? std::ldexp(T(1), std::min(-std::ilogb(norm), std::numeric_limits<T>::max_exponent - 1)) : T(1);
}

// Orthonormal vectors, one behind the other.
template <class T> struct Subspace {
    const i64 n;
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

template <class T> class Map {
public:
    const i64 rows, cols;

    virtual ~Map() = default;
    virtual void multiply(const T* x, T* y) = 0;
    virtual void multiply_transposed(const T* y, T* x) = 0;
    // The size of the numbers whose rounding errors a singular value has.
    virtual T size_behind(T value) const = 0;

protected:
    Map(i64 m, i64 n) : rows(m), cols(n) {}
};

template <class T> struct SparseRows {
    qr::Rows pattern;
    Array<T> values;
};

// C = A or A^T, times a power of 2 that brings the norm near 1.
template <class T> class Tall final : public Map<T> {
public:
    const bool transposed;
    const T scale;

    Tall(const Matrix<T>& a, bool transposed, T scale)
        : Map<T>(transposed ? a.cols : a.rows, transposed ? a.rows : a.cols),
          transposed(transposed),
          scale(scale),
          a_(a)
    {
    }

    void multiply(const T* x, T* y) override { multiply(transposed, x, y, this->rows); }
    void multiply_transposed(const T* y, T* x) override { multiply(!transposed, y, x, this->cols); }
    T size_behind(T) const override { return 1; }

    // Repeated entries are added up.
    SparseRows<T> by_rows() const
    {
        const Entries<T> entries = a_.entries();
        const Array<i64>&row = transposed ? entries.column : entries.row,
              &column = transposed ? entries.row : entries.column;
        Array<i64> start, order, place(size_t(this->cols), -1);
        solver::list_by_key(
            i64(row.size()), this->rows, [&](i64 k) { return row[size_t(k)]; }, start, order);
        SparseRows<T> c{{this->cols, {0}, {}, {}}, {}};
        for (i64 i = 0; i < this->rows; ++i) {
            for (i64 p = start[size_t(i)]; p < start[size_t(i + 1)]; ++p) {
                const size_t k = size_t(order[size_t(p)]);
                i64& here = place[size_t(column[k])];
                if (here < c.pattern.start.back()) {
                    here = i64(c.values.size());
                    c.pattern.column.push_back(column[k]);
                    c.values.push_back(0);
                }
                c.values[size_t(here)] += scale * entries.value[k];
            }
            c.pattern.first_value.push_back(c.pattern.start.back());
            c.pattern.start.push_back(i64(c.values.size()));
        }
        return c;
    }

private:
    void multiply(bool by_transpose, const T* x, T* y, i64 size)
    {
        a_.multiply(by_transpose ? VOK_SPARSE_TRANSPOSE : VOK_SPARSE_NON_TRANSPOSE, x, y);
        if (scale != 1) core::scal(size, scale, y, 1);
    }

    const Matrix<T>& a_;
};

// The upper triangle of C^T C.
template <class T> Triangle<T> squares_of(const SparseRows<T>& c)
{
    const auto& [width, row_start, column, unused] = c.pattern;
    Array<i64> row(column.size()), column_start, in_column;
    for (size_t i = 0; i + 1 < row_start.size(); ++i)
        std::fill(row.begin() + row_start[i], row.begin() + row_start[i + 1], i64(i));
    solver::list_by_key(
        i64(column.size()), width, [&](i64 k) { return column[size_t(k)]; }, column_start, in_column);
    Triangle<T> squares{{1}, {}, {}};
    Array<T> sums(size_t(width), T(0));
    Array<i64> last(size_t(width), -1);
    for (i64 i = 0; i < width; ++i) {
        const size_t first = squares.ja.size();
        for (i64 p = column_start[size_t(i)]; p < column_start[size_t(i + 1)]; ++p) {
            const size_t entry = size_t(in_column[size_t(p)]), here = size_t(row[entry]);
            for (i64 q = row_start[here]; q < row_start[here + 1]; ++q) {
                const i64 j = column[size_t(q)];
                if (j < i) continue;
                if (std::exchange(last[size_t(j)], i) != i) squares.ja.push_back(j + 1);
                sums[size_t(j)] += c.values[entry] * c.values[size_t(q)];
            }
        }
        for (size_t p = first; p < squares.ja.size(); ++p)
            squares.a.push_back(std::exchange(sums[size_t(squares.ja[p] - 1)], T(0)));
        squares.ia.push_back(i64(squares.ja.size()) + 1);
    }
    return squares;
}

// inv(R)^T for  [C; d I] P = Q R:  its singular values are 1 / sqrt(s^2 + d^2), and its right vectors those of C.
template <class T> class InverseOfR final : public Map<T> {
public:
    explicit InverseOfR(SparseRows<T> c) : Map<T>(c.pattern.width, c.pattern.width), rows_of_c_(c.pattern.size())
    {
        for (i64 j = 0; j < this->cols; ++j) {
            c.pattern.column.push_back(j);
            c.pattern.first_value.push_back(c.pattern.start.back());
            c.pattern.start.push_back(i64(c.pattern.column.size()));
        }
        values_ = std::move(c.values);
        values_.resize(c.pattern.column.size(), shift<T>);
        factorization_ = std::make_unique<qr::Factorization<T>>(qr::analyse(std::move(c.pattern)));
    }

    double numbers() const { return double(factorization_->kept_numbers()); }
    void factorize() { factorization_->factorize(values_.data(), false); }

    void multiply(const T* x, T* y) override
    {
        const Array<i64>& order = factorization_->column_order();
        for (i64 j = 0; j < this->cols; ++j) y[j] = x[order[size_t(j)]];
        factorization_->solve_with_r_transposed(y, room_);
    }

    void multiply_transposed(const T* y, T* x) override
    {
        const Array<i64>& order = factorization_->column_order();
        Array<T> solution(y, y + this->rows);
        factorization_->solve_with_r(solution.data(), room_);
        for (i64 j = 0; j < this->cols; ++j) x[order[size_t(j)]] = solution[size_t(j)];
    }

    T size_behind(T value) const override { return value * value; }

    // u := the rows of C in Q w, for a left vector w of this map. Beside the shift, it is C's left vector.
    void to_left_vector(const T* w, T* u) const
    {
        Array<T> image(size_t(rows_of_c_ + this->cols));
        factorization_->combine_q(w, image.data());
        std::copy_n(image.data(), rows_of_c_, u);
    }

    // Takes from u what C has an image for.
    void take_range_from(T* u) const
    {
        Array<T> part(size_t(rows_of_c_ + this->cols), T(0)), range(static_cast<size_t>(rows_of_c_));
        std::copy_n(u, rows_of_c_, part.data());
        to_left_vector(factorization_->shares_of_q(part.data()).data(), range.data());
        core::axpy(rows_of_c_, T(-1), range.data(), 1, u, 1);
    }

private:
    const i64 rows_of_c_;
    std::unique_ptr<qr::Factorization<T>> factorization_;
    Array<T> values_, room_;
};

// M^T M without the singular vectors of M that have been found.
template <class T> class Remainder final : public Halves<T> {
public:
    Subspace<T> left, right;

    explicit Remainder(Map<T>& m) : left{m.rows}, right{m.cols}, m_(m), image_(size_t(m.rows)) {}

    // Rounding errors along those that were found would grow, so they are taken out at once.
    void solve_upper(T* columns, i64 count) override
    {
        for (T* x = columns; x < columns + count * m_.cols; x += m_.cols) {
            right.take_from(x);
            m_.multiply(x, image_.data());
            left.take_from(image_.data());
            m_.multiply_transposed(image_.data(), x);
            right.take_from(x);
        }
    }
    void solve_lower(T*, i64) override {}

    T rounding_errors(T square) const override
    {
        const T value = std::sqrt(std::max(square, T(0)));
        return epsilon<T> * m_.size_behind(value) * value;
    }

    // Another product frees a vector of those with smaller squares.
    void take_out(T* x, Random& random)
    {
        solve_upper(x, 1);
        right.add(x, random);
        m_.multiply(x, image_.data());
        left.add(image_.data(), random);
    }

private:
    Map<T>& m_;
    Array<T> image_;
};

}  // namespace vok::sparse::eigen
