// Singular values, by the automatic method. C is A or A^T, whichever has no fewer rows than columns.
//
// The largest come from Krylov-Schur on C^T C, which takes out the vectors found so far on both sides and goes on for
// values that those drown in their rounding errors. The smallest come in the same way from inv(R), for the sparse QR
// factorization of [C; d I]. Values are the lengths |C v|. Left vectors come from Q, and that of a zero is a random
// vector without C's range.
//
// A QR factorization may take long. So eigenvalues of C^T C come first: by products, for at most as long as its
// Cholesky factor would take, and by that factor where it is large. Squares are too inaccurate to tell small values
// apart. But all small ones together have good vectors, and the lengths |C v| tell these apart.
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"
#include "layer/sparse/eigen/singular_by_products.hpp"
#include "layer/sparse/eigen/singular_maps.hpp"

namespace vok::sparse::eigen {

namespace {

// Beside the largest square, the vectors of those below this share of it are inaccurate.
constexpr double accurate_share = 1e-4;

// For |C| = 1, squares tell values from the first limit on apart. Where one is smaller, all below the second limit must
// be found, because rounding errors mix their vectors. Few digits will do for these.
constexpr double least_distinct_value = 1e-5, least_clear_value = 1e-2;
constexpr i64 few_digits = 5;

// While a restart uses a number of its basis once, QR does so many operations, and Cholesky, on all threads, so many
// times more.
constexpr double operations_per_number = 40, speed_of_cholesky = 10;
// QR takes at least so many times the operations of Cholesky, which saves a second or more from this size on.
constexpr double operations_of_qr = 4, least_operations_of_cholesky = 1e9;
// What is added to the squares of |C| = 1 leaves them definite.
constexpr double shift_of_squares = 1e-12;

// What A tells before any vector is multiplied.
struct Proportions {
    double norm;      // a bound that it mostly comes near
    bool transposed;  // whether C = A^T

    template <class T> Proportions(const Matrix<T>& a, Kind side)
    {
        const Entries<T> entries = a.entries();
        Array<double> row_sums(size_t(a.rows), 0.0), column_sums(size_t(a.cols), 0.0);
        Array<double> in_row(row_sums), in_column(column_sums);
        for (size_t k = 0; k < entries.value.size(); ++k) {
            const size_t i = size_t(entries.row[k]), j = size_t(entries.column[k]);
            row_sums[i] += std::abs(double(entries.value[k]));
            column_sums[j] += std::abs(double(entries.value[k]));
            ++in_row[i];
            ++in_column[j];
        }
        for (const auto& sums : {row_sums, column_sums})
            require(std::ranges::all_of(sums, [](double sum) { return std::isfinite(sum); }));
        norm = std::sqrt(*std::ranges::max_element(row_sums)) * std::sqrt(*std::ranges::max_element(column_sums));
        const auto squares = [](const Array<double>& x) {
            return std::inner_product(x.begin(), x.end(), x.begin(), 0.0);
        };
        // These fill R. Where they are the same, the wanted vectors are the right ones of C, which need no further
        // step.
        const double plain = squares(in_row), other = squares(in_column);
        transposed =
            a.rows < a.cols || (a.rows == a.cols && (other < plain || (other == plain && side == Kind::left_gram)));
    }
};

// Of two entries: the analysis of R lists them.
double products_in_rows(const qr::Rows& c)
{
    double products = 0;
    for (i64 i = 0; i < c.size(); ++i) products += std::pow(double(c.start[size_t(i + 1)] - c.start[size_t(i)]), 2);
    return products;
}

template <class T> class SingularSearch {
public:
    SingularSearch(const Matrix<T>& a, Kind side, const Request& request)
        : a_(a),
          request_(request),
          side_(side),
          shape_(a, side),
          right_side_(shape_.transposed ? Kind::left_gram : Kind::right_gram),
          c_(a, shape_.transposed, power_of_2_near_inverse(T(shape_.norm))),
          wants_left_(request.vectors && side != right_side_)
    {
        a.prepare(true);
    }

    // None if that takes a factorization that is too large, or longer than the caller's limit.
    Pairs<T> solve()
    {
        if (request_.largest) {
            Remainder<T> found(c_);
            const i64 outcome = search(found);
            return report(found.right.vectors, found.left.vectors, outcome);
        }
        SparseRows<T> c = c_.by_rows();
        if (products_in_rows(c.pattern) > numbers_that_fit()) return {};
        if (finds_by_squares(squares_of(c))) return report(right_.vectors, left_, VOK_EV_CONVERGED);
        return exceeds_limit_ ? Pairs<T>() : solve_by_r(std::move(c));
    }

private:
    // A third of the machine's memory: while a factor is made, other things need room as well.
    static double numbers_that_fit() { return bytes_of_machine() / 3 / sizeof(T); }

    // Those that take as long as these operations. Most of their time goes into keeping a basis of so many columns
    // orthogonal.
    i64 restarts_for(double operations, i64 columns) const
    {
        const double work = operations_per_number * double(c_.cols) * double(columns) * double(columns);
        return i64(std::min(operations / work, double(request_.limit)));
    }

    Request request_for(i64 count, bool largest) const
    {
        Request request = request_;
        request.count = count;
        request.largest = largest;
        request.vectors = true;
        request.absolute = request.true_residuals = false;
        return request;
    }

    // The largest squares drown others in their rounding errors. These are found next, without the former.
    i64 search(Remainder<T>& found)
    {
        i64 outcome = VOK_EV_CONVERGED;
        while (found.right.size() < request_.count) {
            const Request request = request_for(request_.count - found.right.size(), true);
            Operator<T> op(Operator<T>(right_side_, a_, c_.scale), found);
            Pairs<T> pairs = solve_by_krylov(op, request);
            if (pairs.outcome != VOK_EV_CONVERGED) outcome = pairs.outcome;
            // Of zeros, any vector will do.
            const T largest = pairs.values.back(), least = T(accurate_share) * largest;
            const bool takes_all = outcome != VOK_EV_CONVERGED || largest <= zero * zero;
            for (i64 i = request.count - 1; i >= 0 && (takes_all || pairs.values[size_t(i)] >= least); --i)
                found.take_out(pairs.vectors.data() + i * c_.cols, random_);
        }
        return outcome;
    }

    Pairs<T> solve_by_r(SparseRows<T> c)
    {
        InverseOfR<T> inverse(std::move(c));
        if (inverse.numbers() > numbers_that_fit()) return {};
        inverse.factorize();
        Remainder<T> found(inverse);
        while (found.right.size() < request_.count && finds_zero(found)) continue;
        const i64 outcome = search(found);
        right_.vectors = std::move(found.right.vectors);
        if (wants_left_) {
            const auto image = [&](i64 i, T* u) { inverse.to_left_vector(found.left.vectors.data() + i * c_.cols, u); };
            find_left(shift<T>, image, [&](T* u) {
                inverse.take_range_from(u);
                return true;
            });
        }
        return report(right_.vectors, left_, outcome);
    }

    // Of many zeros any will do. The inverse takes a random vector to one; to separate them would take long.
    bool finds_zero(Remainder<T>& found)
    {
        constexpr int products = 3;
        Array<T> x(static_cast<size_t>(c_.cols));
        random_.fill(x.data(), c_.cols);
        for (int i = 0; i < products; ++i) {
            found.solve_upper(x.data(), 1);
            normalize(x.data(), c_.cols);
        }
        if (!(length_of_image(x.data()) < shift<T> / 10)) return false;
        found.take_out(x.data(), random_);
        return true;
    }

    bool finds_by_squares(const Triangle<T>& squares)
    {
        const Operator<T> products(right_side_, a_, c_.scale);
        const auto matrix =
            matrix_of<T>(c_.cols, squares.a.data(), squares.ia.data(), squares.ja.data(), VOK_SPARSE_UPPER);
        ShiftedFactor<T> factor(*matrix, nullptr, 1);
        const double operations = factor.operations();
        if (converges(products, operations / speed_of_cholesky)) return true;
        exceeds_limit_ = restarts_for(operations / speed_of_cholesky, request_.basis_size(c_.cols)) == request_.limit;
        return !exceeds_limit_ && operations > least_operations_of_cholesky && factor.numbers() < numbers_that_fit() &&
               factor.factor(-T(shift_of_squares)) &&
               converges(Operator<T>(products, factor), operations_of_qr * operations);
    }

    // For C^T C or its inverse. False if that takes longer than so many operations.
    bool converges(Operator<T> op, double operations)
    {
        const bool is_inverse = op.kind == Kind::inverse;
        Request request = request_for(request_.count, is_inverse);
        for (;; request.count = std::min(2 * request.count, c_.cols)) {
            const i64 columns = request.basis_size(c_.cols);
            request.limit = restarts_for(operations, columns);
            if (request.limit < 1) return false;
            Pairs<T> pairs = solve_by_krylov(op, request);
            if (pairs.outcome != VOK_EV_CONVERGED) return false;
            // From the eigenvectors of inv(L) inv(L)^T to those of inv(L)^T inv(L).
            if (op.halves) op.halves->solve_upper(pairs.vectors.data(), request.count);
            right_.vectors = std::move(pairs.vectors);
            const Array<T> values = tell_apart(right_.vectors);
            const T smallest = values[0], largest = values[size_t(request_.count - 1)];
            // The inverse of a tiny square drowns those of the others.
            if (is_inverse &&
                epsilon<T> * largest * largest > T(request_.tolerance()) * (smallest * smallest + T(shift_of_squares)))
                return false;
            // Of zeros, any will do.
            if (smallest > T(least_distinct_value) || values.back() > T(least_clear_value) || largest <= zero ||
                request.count == c_.cols)
                return !wants_left_ || finds_images(columns * request.limit);
            request.digits = std::min(request.digits, few_digits);
        }
    }

    // The images of the right vectors, which have rounding errors of other images. Those of small values are cleaned by
    // least squares, in at most so many steps each.
    bool finds_images(i64 steps)
    {
        const auto image = [&](i64 i, T* u) { c_.multiply(right_.vectors.data() + i * c_.cols, u); };
        return find_left(T(least_distinct_value), image, [&](T* u) { return takes_other_images(u, steps); });
    }

    // Turns vectors that span the same space as some right ones into these. Returns their values, in ascending order.
    Array<T> tell_apart(Array<T>& vectors)
    {
        const i64 m = c_.rows, n = c_.cols, k = i64(vectors.size()) / n;
        orthonormalize(vectors.data(), n, k);
        Array<T> images(size_t(m * k)), values(static_cast<size_t>(k)), turn(size_t(k * k)), turned(vectors.size()),
            room(1);
        for (i64 i = 0; i < k; ++i) c_.multiply(vectors.data() + i * n, images.data() + i * m);
        i64 info = 0;
        const auto decompose = [&](i64 size) {
            core::gesvd('N', 'S', m, k, images.data(), m, values.data(), nullptr, 1, turn.data(), k, room.data(), size,
                        &info);
        };
        decompose(-1);
        room.resize(size_t(room[0]));
        decompose(i64(room.size()));
        require(info == 0);
        threaded::gemm('N', 'T', n, k, k, T(1), vectors.data(), n, turn.data(), k, T(0), turned.data(), n);
        reverse_columns(turned.data(), n, k);
        std::ranges::reverse(values);
        vectors = std::move(turned);
        return values;
    }

    // Left vectors for the right ones, that of the largest value first: image(i, u), but for a zero a random one. Below
    // the least value, take_range(u) leaves of them what no other vector has an image for. False if it fails.
    template <class Image, class TakeRange> bool find_left(T least, const Image& image, const TakeRange& take_range)
    {
        // What one pass leaves comes back with the inaccurate vectors taken out next, and is smaller each time.
        constexpr int passes = 3;
        Subspace<T> found{c_.rows};
        Array<T> u(static_cast<size_t>(c_.rows));
        for (i64 i = right_.size() - 1; i >= 0; --i) {
            const T value = length_of_image(right_.vectors.data() + i * c_.cols);
            image(i, u.data());
            if (value < shift<T> / 2) random_.fill(u.data(), c_.rows);
            for (int pass = 0; pass < passes && value < least; ++pass) {
                found.take_from(u.data());
                normalize(u.data(), c_.rows);
                if (!take_range(u.data())) return false;
            }
            found.add(u.data(), random_);
        }
        left_ = std::move(found.vectors);
        reverse_columns(left_.data(), c_.rows, right_.size());
        return true;
    }

    // Takes from u the images of all vectors that are orthogonal to those found, the nearest to it first: these are
    // least squares by conjugate gradients. False if it needs more steps.
    bool takes_other_images(T* u, i64 steps)
    {
        const i64 m = c_.rows, n = c_.cols;
        Array<T> gradient(static_cast<size_t>(n)), direction(gradient.size(), T(0)), image(static_cast<size_t>(m));
        T before = 1, length = 1;
        for (; steps > 0; --steps, before = length) {
            c_.multiply_transposed(u, gradient.data());
            right_.take_from(gradient.data());
            length = length_of(gradient.data(), n);
            if (length <= zero) return true;
            core::scal(n, (length / before) * (length / before), direction.data(), 1);
            core::axpy(n, T(1), gradient.data(), 1, direction.data(), 1);
            c_.multiply(direction.data(), image.data());
            const T part = length / length_of(image.data(), m);
            core::axpy(m, -part * part, image.data(), 1, u, 1);
        }
        return length <= shift<T>;
    }

    T length_of_image(const T* v)
    {
        Array<T> image(static_cast<size_t>(c_.rows));
        c_.multiply(v, image.data());
        return length_of(image.data(), c_.rows);
    }

    // Sorts the pairs by the lengths of the images.
    Pairs<T> report(const Array<T>& right, const Array<T>& left, i64 outcome)
    {
        const i64 k = request_.count, n = wants_left_ ? c_.rows : c_.cols;
        Array<std::pair<T, i64>> order(static_cast<size_t>(k));
        for (i64 i = 0; i < k; ++i) order[size_t(i)] = {length_of_image(right.data() + i * c_.cols), i};
        std::ranges::sort(order);
        if (request_.largest) std::ranges::reverse(order);
        Pairs<T> pairs;
        pairs.outcome = outcome;
        for (const auto& [value, i] : order) {
            // To the residuals, those that are nothing but rounding are zeros.
            pairs.values.push_back(value > epsilon<T> ? value * value : 0);
            const T* const vector = (wants_left_ ? left : right).data() + i * n;
            pairs.vectors.insert(pairs.vectors.end(), vector, vector + n);
        }
        Operator<T> op(wants_left_ ? side_ : right_side_, a_, c_.scale);
        report_like_krylov(op, request_, pairs);
        if (request_.largest) std::ranges::reverse(order);
        for (i64 i = 0; i < k; ++i) {
            pairs.values[size_t(i)] = order[size_t(i)].first / c_.scale;
            if (request_.absolute) pairs.residuals[size_t(i)] = pairs.residuals[size_t(i)] / c_.scale / c_.scale;
        }
        pairs.norm = std::max(T(shape_.norm), pairs.values.back());
        return pairs;
    }

    // A singular value that is nothing but rounding errors.
    static constexpr T zero = 10 * epsilon<T>;

    const Matrix<T>& a_;
    const Request& request_;
    const Kind side_;
    const Proportions shape_;
    const Kind right_side_;
    Tall<T> c_;
    const bool wants_left_;
    Random random_ = Random::normal();
    Subspace<T> right_{c_.cols};
    Array<T> left_;
    bool exceeds_limit_ = false;  // a factorization would take longer than the caller's restarts
};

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
    return singular_pairs_by_products(a, side, request);
}

template Pairs<float> singular_pairs(const Matrix<float>&, Kind, const Request&);
template Pairs<double> singular_pairs(const Matrix<double>&, Kind, const Request&);

}  // namespace vok::sparse::eigen
