// The inverse of C^T C by its Cholesky factor, which takes far fewer operations than the R of a QR factorization where
// that is dense, and runs on all threads. Squares have lost half of the digits; products with C bring them back.
#pragma once

#include "layer/sparse/eigen/shifted_factor.hpp"
#include "layer/sparse/eigen/singular_maps.hpp"

namespace vok::sparse::eigen {

// What is added to the squares of |C| = 1, so that rounding errors leave them definite.
constexpr double shift_of_squares = 1e-13;

// The upper triangle of C^T C.
template <class T> Triangle<T> squares_of(const Entries<T>& a, const Tall<T>& c, bool transposed)
{
    const Array<i64>&row = transposed ? a.column : a.row, &column = transposed ? a.row : a.column;
    const i64 n = c.cols, count = i64(row.size());
    Array<i64> row_start, in_row, column_start, in_column;
    solver::list_by_key(
        count, c.rows, [&](i64 k) { return row[size_t(k)]; }, row_start, in_row);
    solver::list_by_key(
        count, n, [&](i64 k) { return column[size_t(k)]; }, column_start, in_column);

    Triangle<T> squares{{1}, {}, {}};
    Array<T> sums(size_t(n), T(0));
    Array<i64> last(size_t(n), -1);
    for (i64 i = 0; i < n; ++i) {
        const size_t first = squares.ja.size();
        for (i64 p = column_start[size_t(i)]; p < column_start[size_t(i + 1)]; ++p) {
            const size_t entry = size_t(in_column[size_t(p)]), r = size_t(row[entry]);
            for (i64 q = row_start[r]; q < row_start[r + 1]; ++q) {
                const size_t other = size_t(in_row[size_t(q)]), j = size_t(column[other]);
                if (i64(j) < i) continue;
                if (std::exchange(last[j], i) != i) squares.ja.push_back(i64(j) + 1);
                sums[j] += c.scale * a.value[entry] * (c.scale * a.value[other]);
            }
        }
        for (size_t p = first; p < squares.ja.size(); ++p)
            squares.a.push_back(std::exchange(sums[size_t(squares.ja[p] - 1)], T(0)));
        squares.ia.push_back(i64(squares.ja.size()) + 1);
    }
    return squares;
}

// M with M^T M = inv(C^T C), for values that aren't tiny. With  C^T C + d I = L L^T  it is inv(L), and M^T is inv(L)^T
// after a step of refinement.
template <class T> class NormalInverse final : public Map<T> {
public:
    NormalInverse(const Entries<T>& a, Tall<T>& c, bool transposed)
        : Map<T>(c.cols, c.cols),
          triangle_(squares_of(a, c, transposed)),
          squares_(matrix_of(triangle_)),
          factor_(*squares_, nullptr, 1),
          c_(c),
          image_(size_t(c.rows))
    {
    }

    // What it takes to hand over the squares of rows with so many products of two entries.
    static double bytes_for(double products) { return copies_of_squares * sizeof(T) * products / 2; }

    // Of the factor.
    double bytes() const { return factor_.numbers() * sizeof(T); }

    // False if rounding errors are larger than the shift.
    bool factorize() { return factor_.factor(-T(shift_of_squares)); }

    void multiply(const T* x, T* y) override
    {
        std::copy_n(x, this->cols, y);
        factor_.solve_lower(y, 1);
    }

    void multiply_transposed(const T* y, T* x) override
    {
        std::copy_n(y, this->cols, x);
        factor_.solve_upper(x, 1);
        Array<T> rest(static_cast<size_t>(this->cols));
        c_.multiply(x, image_.data());
        c_.multiply_transposed(image_.data(), rest.data());
        factor_.solve_lower(rest.data(), 1);
        for (i64 i = 0; i < this->cols; ++i) rest[size_t(i)] = y[i] - rest[size_t(i)];
        factor_.solve_upper(rest.data(), 1);
        core::axpy(this->cols, T(1), rest.data(), 1, x, 1);
    }

    T size_behind(T value) const override { return value * value; }

    // x := inv(C^T C + d I) x
    void solve(T* x)
    {
        factor_.solve_lower(x, 1);
        factor_.solve_upper(x, 1);
    }

private:
    static constexpr double copies_of_squares = 6;  // places included

    const Triangle<T> triangle_;
    const std::unique_ptr<Matrix<T>> squares_;
    ShiftedFactor<T> factor_;
    Tall<T>& c_;
    Array<T> image_;
};

}  // namespace vok::sparse::eigen
