// Matrices that the search for singular values knows by their products: C, the inverse that a QR factorization gives,
// and the squares of either.
#pragma once

#include "core/sparse/qr/widest_level.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/sparse/eigen/problem.hpp"
#include "layer/sparse/qr/analysis.hpp"
#include "layer/sparse/qr/factorization.hpp"

namespace vok::sparse::eigen {

// The shift d of the inverse, for |A| = 1. It must exceed the rounding errors of the factorization.
template <class T> constexpr T shift = 1000 * epsilon<T>;
// A singular value that is nothing but rounding errors, for |A| = 1.
template <class T> constexpr T zero = 10 * epsilon<T>;
// A third of the machine's memory: while a factor is made, other things need room as well.
inline double bytes_for_a_factor() { return bytes_of_machine() / 3; }

// From this ratio on, less fill of R outweighs other reasons, and more restarts of products are worth another try.
constexpr double much_more = 10;

template <class T> T power_of_2_near_inverse(T norm)
{
    return norm > 0 ? std::ldexp(T(1), std::min(-std::ilogb(norm), std::numeric_limits<T>::max_exponent - 1)) : T(1);
}

// Orthonormal vectors, one behind the other.
template <class T> struct Subspace {
    const i64 n;
    Array<T> vectors = {};

    i64 size() const { return i64(vectors.size()) / n; }
    void add(const T* x) { vectors.insert(vectors.end(), x, x + n); }

    // Leaves of x what is orthogonal to them.
    void take_from(T* x) const
    {
        if (vectors.empty()) return;
        Array<T> shares(static_cast<size_t>(size()));
        threaded::gemv('T', n, size(), T(1), vectors.data(), n, x, 1, T(0), shares.data(), 1);
        threaded::gemv('N', n, size(), T(-1), vectors.data(), n, shares.data(), 1, T(1), x, 1);
    }
};

// A matrix that is known by its products.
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

// C = A or, if that is taller, A^T, times a power of 2 that brings the norm near 1.
template <class T> class Tall final : public Map<T> {
public:
    const T scale;

    Tall(const Matrix<T>& a, bool transposed, T scale)
        : Map<T>(transposed ? a.cols : a.rows, transposed ? a.rows : a.cols),
          scale(scale),
          a_(a),
          transposed_(transposed)
    {
    }

    void multiply(const T* x, T* y) override { multiply(transposed_, x, y, this->rows); }
    void multiply_transposed(const T* y, T* x) override { multiply(!transposed_, y, x, this->cols); }
    T size_behind(T) const override { return 1; }

private:
    void multiply(bool transposed, const T* x, T* y, i64 size)
    {
        a_.multiply(transposed ? VOK_SPARSE_TRANSPOSE : VOK_SPARSE_NON_TRANSPOSE, x, y);
        if (scale != 1) core::scal(size, scale, y, 1);
    }

    const Matrix<T>& a_;
    const bool transposed_;
};

inline Array<double> lengths_of(const Array<i64>& row_of_entry, i64 rows)
{
    Array<double> lengths(size_t(rows), 0.0);
    for (const i64 row : row_of_entry) ++lengths[size_t(row)];
    return lengths;
}

// The columns that meet each other in these rows, counted anew in each row: what fills R.
inline double neighbours(const Array<double>& lengths)
{
    return std::inner_product(lengths.begin(), lengths.end(), lengths.begin(), 0.0);
}

struct Shape {
    double norm;       // a bound that it mostly comes near
    bool transposed;   // whether C = A^T
    Array<i64> empty;  // columns of C

    template <class T> Shape(const Matrix<T>& a, Kind side)
    {
        const Entries<T> entries = a.entries();
        Array<double> rows(size_t(a.rows), 0.0), columns(size_t(a.cols), 0.0);
        for (size_t k = 0; k < entries.value.size(); ++k) {
            rows[size_t(entries.row[k])] += std::abs(double(entries.value[k]));
            columns[size_t(entries.column[k])] += std::abs(double(entries.value[k]));
        }
        for (const auto& sums : {rows, columns})
            require(std::ranges::all_of(sums, [](double sum) { return std::isfinite(sum); }));
        norm = std::sqrt(*std::ranges::max_element(rows)) * std::sqrt(*std::ranges::max_element(columns));

        // Left vectors come at once from the transpose, but a long row fills R.
        const Array<double> plain = lengths_of(entries.row, a.rows), other = lengths_of(entries.column, a.cols);
        const double left_pays = side == Kind::left_gram ? much_more : 1 / much_more;
        transposed = a.rows < a.cols || (a.rows == a.cols && neighbours(other) < left_pays * neighbours(plain));
        const Array<double>& sums = transposed ? rows : columns;
        for (size_t j = 0; j < sums.size(); ++j)
            if (sums[j] == 0) empty.push_back(i64(j));
    }
};

// inv(R)^T for  [C; d I] P = Q R:  its singular values are 1 / sqrt(s^2 + d^2), and its right vectors those of C.
template <class T> class InverseFactor final : public Map<T> {
public:
    InverseFactor(Entries<T> a, const Tall<T>& c, bool transposed) : Map<T>(c.cols, c.cols)
    {
        if (transposed) a.row.swap(a.column);
        const i64 count = i64(a.row.size());
        pattern_.width = c.cols;
        Array<i64> order;
        solver::list_by_key(
            count, c.rows, [&](i64 k) { return a.row[size_t(k)]; }, pattern_.start, order);
        for (const i64 k : order) {
            pattern_.column.push_back(a.column[size_t(k)]);
            values_.push_back(a.value[size_t(k)] * c.scale);
        }
        for (i64 j = 0; j < c.cols; ++j) {
            pattern_.column.push_back(j);
            pattern_.start.push_back(count + j + 1);
        }
        values_.resize(size_t(count + c.cols), shift<T>);
        pattern_.first_value.assign(pattern_.start.begin(), pattern_.start.end() - 1);

        const Array<double> lengths = lengths_of(a.row, c.rows);
        // The analysis lists the columns that share a row.
        neighbours_ = eigen::neighbours(lengths);
        listed_ = std::min(neighbours_, double(c.cols) * double(c.cols));
        // The columns of the longest row meet in one front, and mostly half of those that hold together.
        least_front_ = std::max(*std::ranges::max_element(lengths), double(qr::widest_level(pattern_)) / 2);
    }

    // Of the factorization: a guess from below, until fits_into_memory() has found out more.
    double operations() const { return factorization_ ? factorization_->operations() : std::pow(least_front_, 3); }

    // Likewise.
    double numbers_of_r() const
    {
        return factorization_ ? double(factorization_->numbers_of_r()) : least_front_ * least_front_ / 2;
    }

    // The products of two entries in one row.
    double neighbours() const { return neighbours_; }

    bool fits_into_memory()
    {
        if (!factorization_ && std::max(listed_, least_front_ * least_front_ / 2) < most_numbers())
            factorization_ = std::make_unique<qr::Factorization<T>>(qr::analyse(std::move(pattern_)));
        return factorization_ && double(factorization_->kept_numbers()) < most_numbers();
    }

    void factorize()
    {
        factorization_->factorize(values_.data(), false);
        values_ = {};
    }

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

    // Takes from u, a vector with the rows of C, all that it has of the columns of Q beyond these shares. An inverse of
    // C^T C would do the same, but blows up rounding errors along null vectors.
    void take_range_from(T* u, const T* shares, i64 rows) const
    {
        Array<T> part(size_t(rows + this->cols), T(0));
        std::copy_n(u, rows, part.data());
        Array<T> others = factorization_->shares_of_q(part.data());
        core::axpy(this->cols, T(-1), shares, 1, others.data(), 1);
        factorization_->combine_q(others.data(), part.data());
        core::axpy(rows, T(-1), part.data(), 1, u, 1);
    }

private:
    static double most_numbers() { return bytes_for_a_factor() / sizeof(T); }

    qr::Rows pattern_;
    double neighbours_, listed_, least_front_;
    std::unique_ptr<qr::Factorization<T>> factorization_;
    Array<T> values_, room_;
};

// M^T M without the singular vectors of M that have been found.
template <class T> class Squares final : public Halves<T> {
public:
    explicit Squares(Map<T>& m) : m_(m), left_{m.rows}, right_{m.cols}, image_(size_t(m.rows)) {}

    void solve_upper(T* columns, i64 count) override
    {
        for (i64 i = 0; i < count; ++i) apply(columns + i * m_.cols);
    }
    void solve_lower(T*, i64) override {}
    T rounding_errors(T square) const override
    {
        const T value = std::sqrt(std::max(square, T(0)));
        return epsilon<T> * m_.size_behind(value) * value;
    }

    // Another product frees a vector of smaller squares, unless it is nothing but rounding errors.
    void add(const T* x, T square)
    {
        Array<T> vector(x, x + m_.cols);
        right_.take_from(vector.data());
        normalize(vector.data(), m_.cols);
        for (int pass = 0; pass < 2 && rounding_errors(square) < square / 10; ++pass) {
            apply(vector.data());
            normalize(vector.data(), m_.cols);
        }
        m_.multiply(vector.data(), image_.data());
        left_.take_from(image_.data());
        normalize(image_.data(), m_.rows);
        left_.add(image_.data());
        right_.add(vector.data());
    }

    // A square above this one may dwarf all others. Then a few products of a random vector lead to it. False if not.
    bool add_dwarfing(T least, Random& random)
    {
        Array<T> before, vector;
        const T square = multiply_repeatedly(random, before, vector);
        core::axpy(m_.cols, -square, before.data(), 1, vector.data(), 1);
        const bool alone = square > least && length_of(vector.data(), m_.cols) < std::sqrt(epsilon<T>) * square;
        if (alone) add(before.data(), square);
        return alone;
    }

    // Adds a vector of squares above this one. False if none is left that is some hundred times larger.
    bool add_above(T least, Random& random)
    {
        Array<T> before, vector;
        const T square = multiply_repeatedly(random, before, vector);
        if (square > least) add(vector.data(), square);
        return square > least;
    }

    const Subspace<T>& found() const { return right_; }

private:
    // Multiplies a random vector a few times: leaves the last product and the unit vector before it, and returns the
    // former's length.
    T multiply_repeatedly(Random& random, Array<T>& before, Array<T>& vector)
    {
        constexpr int products = 3;
        const i64 n = m_.cols;
        vector.resize(size_t(n));
        random.fill(vector.data(), n);
        T length = 0;
        for (int i = 0; i < products; ++i) {
            normalize(vector.data(), n);
            before = vector;
            apply(vector.data());
            length = length_of(vector.data(), n);
        }
        return length;
    }

    // Rounding errors along those that were found would grow, so they are taken out at once.
    void apply(T* x)
    {
        right_.take_from(x);
        m_.multiply(x, image_.data());
        left_.take_from(image_.data());
        m_.multiply_transposed(image_.data(), x);
        right_.take_from(x);
    }

    Map<T>& m_;
    Subspace<T> left_, right_;
    Array<T> image_;
};

}  // namespace vok::sparse::eigen
