// Singular values, the roots of eigenvalues of A^T A or A A^T. The automatic method finds the largest of these by
// products and the smallest by the inverse, which a QR factorization gives. Squares have lost half of the digits, so it
// takes only vectors from them, and the values from the products of A with these.
#include <unistd.h>

#include <optional>
#include <utility>

#include "core/sparse/qr/widest_level.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/qr/analysis.hpp"
#include "layer/sparse/qr/factorization.hpp"

namespace vok::sparse::eigen {

namespace {

// Rounding leaves squares this far below 0, as a share of the largest or of 1.
constexpr double most_negative_square = 0.001;
// Residuals of null vectors, in epsilons of the norm.
constexpr double noise = 100;
constexpr i64 restarts_for_null_vectors = 10000;

// The shift d of the inverse, for |A| = 1. It must exceed the rounding errors of the factorization.
template <class T> constexpr T shift = 1000 * epsilon<T>;
// Beside the largest square, the vectors of those below this share of it are inaccurate.
constexpr double accurate_share = 1e-4;
constexpr i64 spare_digits = 3;
// The image C v of a smaller value has too many rounding errors: epsilon |A| / s.
constexpr double least_value_of_image = 1e-5;
// A random vector has so much of a null space at least.
constexpr double least_part = 1e-3;
constexpr int most_tries = 10, corrections = 3;
// From this ratio on, less fill of R outweighs other reasons, and more restarts of products are worth another try.
constexpr double much_more = 10;

// Products find the smallest values first only if these aren't much smaller than the largest one.
constexpr double least_square_by_products = 1e-6;
// They are tried for so many restarts, and for more if these take less time than a factorization: that does so many
// operations while a restart uses a number of its basis once.
constexpr i64 few_restarts = 4, most_restarts_by_products = 2500;
constexpr double operations_per_number = 40;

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

Array<double> lengths_of(const Array<i64>& row_of_entry, i64 rows)
{
    Array<double> lengths(size_t(rows), 0.0);
    for (const i64 row : row_of_entry) ++lengths[size_t(row)];
    return lengths;
}

// The columns that meet each other in these rows, counted anew in each row: what fills R.
double neighbours(const Array<double>& lengths)
{
    return std::inner_product(lengths.begin(), lengths.end(), lengths.begin(), 0.0);
}

struct Shape {
    double norm;      // a bound that it mostly comes near
    bool transposed;  // whether C = A^T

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
        listed_ = std::min(neighbours(lengths), double(c.cols) * double(c.cols));
        // The columns of the longest row meet in one front, and mostly half of those that hold together.
        least_front_ = std::max(*std::ranges::max_element(lengths), double(qr::widest_level(pattern_)) / 2);
    }

    // Of the factorization: a guess from below, until fits_into_memory() has found out more.
    double operations() const { return factorization_ ? factorization_->operations() : std::pow(least_front_, 3); }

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
    // A third of the machine's memory: while it factors, the fronts need room as well.
    static double most_numbers()
    {
        return double(sysconf(_SC_PHYS_PAGES)) * double(sysconf(_SC_PAGESIZE)) / 3 / sizeof(T);
    }

    qr::Rows pattern_;
    double listed_, least_front_;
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

    const Subspace<T>& found() const { return right_; }

private:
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

template <class T> T power_of_2_near_inverse(T norm)
{
    return norm > 0 ? std::ldexp(T(1), std::min(-std::ilogb(norm), std::numeric_limits<T>::max_exponent - 1)) : T(1);
}

template <class T> class SingularSearch {
public:
    SingularSearch(const Matrix<T>& a, Kind side, const Request& request)
        : a_(a),
          request_(request),
          side_(side),
          shape_(a, side),
          solved_(shape_.transposed ? Kind::left_gram : Kind::right_gram),
          c_(a, shape_.transposed, power_of_2_near_inverse(T(shape_.norm)))
    {
        a.prepare(true);
    }

    // None if that takes a factorization that is too large.
    Pairs<T> solve()
    {
        Pairs<T> pairs;
        if (request_.largest)
            pairs.outcome = search(c_, 0);
        else if (!converges_by_products(std::max(few_restarts, affordable_restarts()))) {
            if (exceeds_limit() || !inverse().fits_into_memory()) return {};
            if (!converges_by_products(affordable_restarts())) {
                if (exceeds_limit()) return {};
                pairs.outcome = search(factorized(), spare_digits);
            }
        }
        find_values();
        const bool change = request_.vectors && side_ != solved_;
        if (change && needs_factor_for_images() && !inverse().fits_into_memory()) return {};
        // To the residuals, those that are nothing but rounding are zeros.
        for (const T value : values_) pairs.values.push_back(value > epsilon<T> ? value * value : 0);
        pairs.vectors = change ? other_side() : std::move(vectors_);
        Operator<T> op(change ? side_ : solved_, a_, c_.scale);
        Request request = request_;
        request.largest = false;
        report_like_krylov(op, request, pairs);
        if (request_.largest) std::ranges::reverse(pairs.residuals);
        for (T& residual : pairs.residuals)
            if (request.absolute) residual = residual / c_.scale / c_.scale;
        for (size_t i = 0; i < values_.size(); ++i) pairs.values[i] = values_[i] / c_.scale;
        pairs.norm = std::max(T(shape_.norm), pairs.values.back());
        return pairs;
    }

private:
    InverseFactor<T>& inverse()
    {
        if (!inverse_) inverse_.emplace(a_.entries(), c_, shape_.transposed);
        return *inverse_;
    }

    InverseFactor<T>& factorized()
    {
        if (!std::exchange(is_factorized_, true)) inverse().factorize();
        return inverse();
    }

    Request request_for_search() const
    {
        Request request = request_;
        request.vectors = true;
        request.absolute = request.true_residuals = false;
        return request;
    }

    // As many as take the time of a factorization. Most of it goes into keeping the basis orthogonal.
    i64 affordable_restarts()
    {
        const double columns = double(request_.basis_size(c_.cols));
        const double restarts = inverse().operations() / (operations_per_number * double(c_.cols) * columns * columns);
        return i64(std::min(restarts, double(most_restarts_by_products)));
    }

    // Whether a factorization takes longer than the restarts that the caller allows.
    bool exceeds_limit() { return affordable_restarts() >= request_.limit; }

    bool converges_by_products(i64 restarts)
    {
        if (restarts < much_more * double(restarts_tried_)) return false;
        restarts_tried_ = restarts;
        Request request = request_for_search();
        request.limit = std::min(request.limit, restarts);
        Operator<T> op(solved_, a_, c_.scale);
        Pairs<T> pairs = solve_by_krylov(op, request);
        vectors_ = std::move(pairs.vectors);
        return pairs.outcome == VOK_EV_CONVERGED && pairs.values[0] > T(least_square_by_products) * pairs.norm;
    }

    // The largest squares drown others in their rounding errors. These are found next, without the former.
    i64 search(Map<T>& map, i64 more_digits)
    {
        Squares<T> squares(map);
        Request request = request_for_search();
        request.largest = true;
        request.digits += more_digits;
        i64 outcome = VOK_EV_CONVERGED;
        while (squares.found().size() < request_.count) {
            request.count = request_.count - squares.found().size();
            Operator<T> op(Operator<T>(solved_, a_, c_.scale), squares);
            Pairs<T> pairs = solve_by_krylov(op, request);
            if (pairs.outcome != VOK_EV_CONVERGED) outcome = pairs.outcome;
            for (i64 i = request.count - 1; i >= 0; --i) {
                const T square = pairs.values[size_t(i)], largest = pairs.values.back();
                if (outcome != VOK_EV_CONVERGED || square == largest || square > T(accurate_share) * largest)
                    squares.add(pairs.vectors.data() + i * c_.cols, square);
            }
        }
        vectors_ = squares.found().vectors;
        return outcome;
    }

    // The singular values of C V are the wanted ones, and its right vectors turn V into theirs.
    void find_values()
    {
        const i64 k = request_.count, m = c_.rows, n = c_.cols;
        orthonormalize(vectors_.data(), n, k);
        Array<T> images(size_t(m * k)), tau(static_cast<size_t>(k)), r(size_t(k * k), T(0)), turn(r.size()), room;
        for (i64 i = 0; i < k; ++i) c_.multiply(vectors_.data() + i * n, images.data() + i * m);
        values_.resize(size_t(k));
        i64 info = 0;
        const auto with_room = [&](const auto& routine) {
            T size = 0;
            routine(&size, -1);
            room.resize(size_t(size));
            routine(room.data(), i64(size));
            require(info == 0);
        };
        with_room([&](T* work, i64 size) { threaded::geqrf(m, k, images.data(), m, tau.data(), work, size, &info); });
        for (i64 j = 0; j < k; ++j) std::copy_n(images.data() + j * m, j + 1, r.data() + j * k);
        with_room([&](T* work, i64 size) {
            core::gesvd('N', 'S', k, k, r.data(), k, values_.data(), nullptr, 1, turn.data(), k, work, size, &info);
        });
        Array<T> turned(vectors_.size());
        threaded::gemm('N', 'T', n, k, k, T(1), vectors_.data(), n, turn.data(), k, T(0), turned.data(), n);
        reverse_columns(turned.data(), n, k);
        std::ranges::reverse(values_);
        vectors_ = std::move(turned);
    }

    // The images C v, the most accurate one first. That of a zero is nothing but rounding errors, and mostly gives way
    // to a random vector.
    Array<T> other_side()
    {
        const i64 k = request_.count, m = c_.rows;
        Subspace<T> images{m};
        const Array<T> shares = needs_factor_for_images() ? shares_of_images() : Array<T>();
        Array<T> image(static_cast<size_t>(m));
        for (i64 i = k - 1; i >= 0; --i) {
            c_.multiply(vectors_.data() + i * c_.cols, image.data());
            normalize(image.data(), m);
            const T* const share = shares.empty() ? nullptr : shares.data() + i * c_.cols;
            for (int tries = 0; values_[0] < T(least_value_of_image) && tries < most_tries; ++tries) {
                if (correct(image.data(), share, images)) break;
                random_.fill(image.data(), m);
                normalize(image.data(), m);
            }
            images.add(image.data());
        }
        orthonormalize(images.vectors.data(), m, k);
        reverse_columns(images.vectors.data(), m, k);
        return std::move(images.vectors);
    }

    // Rounding gives an image of other values' vectors. What belongs to larger values matters: beside the largest ones
    // that is known, else only a factor tells.
    bool needs_factor_for_images() const { return !request_.largest && values_[0] < T(least_value_of_image); }

    // What the images have of the columns of Q. The smallest value's has least rounding errors, so it comes first.
    Array<T> shares_of_images()
    {
        const i64 n = c_.cols;
        Subspace<T> shares{n};
        Array<T> share(static_cast<size_t>(n));
        for (i64 i = 0; i < request_.count; ++i) {
            factorized().multiply(vectors_.data() + i * n, share.data());
            shares.take_from(share.data());
            normalize(share.data(), n);
            shares.add(share.data());
        }
        for (i64 i = 0; i < request_.count; ++i)
            core::scal(n, values_[size_t(i)] / std::hypot(values_[size_t(i)], shift<T>), shares.vectors.data() + i * n,
                       1);
        return std::move(shares.vectors);
    }

    // Takes what belongs to other values out of the unit vector u. False if next to nothing is left of it.
    bool correct(T* u, const T* share, const Subspace<T>& others)
    {
        for (int pass = 0; pass < corrections; ++pass) {
            if (share) factorized().take_range_from(u, share, c_.rows);
            others.take_from(u);
            if (!(length_of(u, c_.rows) > least_part)) return false;
            normalize(u, c_.rows);
        }
        return true;
    }

    const Matrix<T>& a_;
    const Request& request_;
    const Kind side_;
    const Shape shape_;
    const Kind solved_;
    Tall<T> c_;
    std::optional<InverseFactor<T>> inverse_;
    bool is_factorized_ = false;
    i64 restarts_tried_ = 0;
    Array<T> values_, vectors_;
    Random random_ = Random::normal();
};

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
    return std::ldexp(T(1), std::min(-std::ilogb(length), std::numeric_limits<T>::max_exponent - 1));
}

}  // namespace

template <class T> Pairs<T> singular_pairs(const Matrix<T>& a, Kind side, const Request& request)
{
    if (request.automatic && request.by_krylov) {
        Pairs<T> pairs;
        try {
            pairs = SingularSearch<T>(a, side, request).solve();
        } catch (const NoMemory&) {
            // Products need less.
        }
        if (!pairs.values.empty()) return in_enough_precision(std::move(pairs), request);
    }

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

template Pairs<float> singular_pairs(const Matrix<float>&, Kind, const Request&);
template Pairs<double> singular_pairs(const Matrix<double>&, Kind, const Request&);

}  // namespace vok::sparse::eigen
