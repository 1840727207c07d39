// Singular values, the roots of eigenvalues of A^T A or A A^T. The automatic method finds the largest of these by
// products and the smallest by the inverse, which a QR factorization gives, or a Cholesky factor of the squares where R
// is dense. Squares have lost half of the digits, so it takes only vectors from them, and the values from the products
// of A with these.
#include <optional>
#include <utility>

#include "layer/sparse/eigen/basis.hpp"
#include "layer/sparse/eigen/normal_inverse.hpp"
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/singular_by_products.hpp"
#include "layer/sparse/eigen/singular_images.hpp"
#include "layer/sparse/eigen/singular_maps.hpp"

namespace vok::sparse::eigen {

namespace {

// Beside the largest square, the vectors of those below this share of it are inaccurate.
constexpr double accurate_share = 1e-4;
constexpr i64 spare_digits = 3;

// As shares of the largest value: products find vectors of smaller ones that need refinement, and don't tell the
// squares of still smaller ones apart.
constexpr double least_value_by_products = 1e-3, least_distinct_value = 1e-6;
constexpr int most_refinements = 4;
// They are tried for so many restarts, and for more if these take less time than a factorization: that does so many
// operations while a restart uses a number of its basis once.
constexpr i64 few_restarts = 4, most_restarts_by_products = 2500;
constexpr double operations_per_number = 40;
// The steps of conjugate gradients that take the time of one which keeps a basis orthogonal.
constexpr i64 steps_for_column = 4;

// The inverse of C^T C takes the place of R from so many operations on, which are about a second's. All vectors of tiny
// values must be found then: what is left has no squares above this one in the inverse.
constexpr double least_operations_of_dense_r = 2e10, largest_square_of_others = 1e8;
constexpr i64 most_restarts_by_squares = 30, most_tiny_values = 200, most_steps_by_squares = 100;
constexpr i64 steps_that_count = 40;
// All solves with a dense factor take at least as long as the restarts that use so many numbers of a basis for each of
// its own. Half of that tells whether products get anywhere. If so, they may take longer.
constexpr double numbers_per_solved_one = 8, share_that_tells = 0.5, patience = 2;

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
            pairs.outcome = search(c_, 0, std::numeric_limits<T>::infinity());
        else if (!takes_empty_columns() && !converges_by_products(std::max(few_restarts, affordable_restarts()))) {
            if (exceeds_limit()) return {};
            const bool fits = inverse().fits_into_memory();
            if (!squares_pay() || !(converges_before_squares() || converges_by_squares())) {
                if (!fits) return {};
                if (!converges_by_products(affordable_restarts())) {
                    if (exceeds_limit()) return {};
                    pairs.outcome = search(factorized(), spare_digits, 1 / (2 * shift<T> * shift<T>));
                }
            }
        }
        find_values();
        const bool change = changes_side();
        pairs.vectors = change ? other_side(pairs.outcome) : std::move(vectors_);
        if (change && pairs.vectors.empty()) return {};
        pairs.vectors.resize(pairs.vectors.size() / size_t(count_) * size_t(request_.count));
        values_.resize(size_t(request_.count));
        // To the residuals, those that are nothing but rounding are zeros.
        for (const T value : values_) pairs.values.push_back(value > epsilon<T> ? value * value : 0);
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
    bool changes_side() const { return request_.vectors && side_ != solved_; }

    // As zeros. False if these are too few.
    bool takes_empty_columns()
    {
        if (i64(shape_.empty.size()) < request_.count) return false;
        vectors_.assign(size_t(c_.cols * request_.count), T(0));
        for (i64 i = 0; i < request_.count; ++i) vectors_[size_t(i * c_.cols + shape_.empty[size_t(i)])] = 1;
        return true;
    }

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

    // Likewise, of conjugate gradients for the images of all vectors together. With the inverse of C^T C they are few.
    i64 affordable_steps()
    {
        if (near_inverse()) return count_ * most_steps_by_squares;
        return std::max(few_restarts, steps_for_column * affordable_restarts()) * request_.basis_size(c_.cols);
    }

    // Whether a factorization takes longer than the restarts that the caller allows.
    bool exceeds_limit() { return affordable_restarts() >= request_.limit; }

    bool converges_by_products(i64 restarts)
    {
        return restarts >= much_more * double(restarts_tried_) && converges_by_products(restarts, nullptr);
    }

    bool converges_by_products(i64 restarts, std::function<i64()> later_limit)
    {
        restarts_tried_ = restarts;
        Request request = request_for_search();
        request.limit = std::min(request.limit, restarts);
        request.later_limit = std::move(later_limit);
        Operator<T> op(solved_, a_, c_.scale);
        Pairs<T> pairs = solve_by_krylov(op, request);
        vectors_ = std::move(pairs.vectors);
        if (pairs.outcome != VOK_EV_CONVERGED) return false;
        const T least = T(least_value_by_products) * std::sqrt(pairs.norm);
        if (pairs.values[0] > least * least) return true;
        if (!refines(least, request.limit * request.basis_size(c_.cols))) return false;
        if (are_complete()) return true;
        // More restarts would find the same.
        restarts_tried_ = most_restarts_by_products;
        return false;
    }

    // Products, in the time that the inverse of C^T C would take.
    bool converges_before_squares()
    {
        const double numbers = double(c_.cols) * double(request_.basis_size(c_.cols));
        const double worth = numbers_per_solved_one * inverse().numbers_of_r() / numbers;
        const i64 restarts = std::min(i64(share_that_tells * worth), most_restarts_by_products);
        return restarts > restarts_tried_ &&
               converges_by_products(restarts, [&] { return std::min(i64(patience * worth), request_.limit); });
    }

    // By the inverse of C^T C, where that takes far less time than R.
    bool converges_by_squares()
    {
        try {
            squares_.emplace(a_.entries(), c_, shape_.transposed);
            if (squares_->bytes() < bytes_for_a_factor() && squares_->factorize() && finds_all_by_squares())
                return true;
        } catch (const Failure&) {
            // R may do with less memory.
        }
        squares_.reset();
        count_ = request_.count;
        return false;
    }

    bool squares_pay()
    {
        const double products = inverse().neighbours();
        return inverse().operations() > std::max(least_operations_of_dense_r, operations_per_number * products) &&
               NormalInverse<T>::bytes_for(products) < bytes_for_a_factor();
    }

    // Tiny values have one square, so that only the vectors of all of them together hold those of the smallest. Of
    // zeros any will do.
    bool finds_all_by_squares()
    {
        Squares<T> squares(*squares_);
        const TinyValues tiny = count_tiny_values(squares);
        if (tiny.indistinct >= double(count_)) {
            if (finds_zeros()) return true;
            if (tiny.all > most_tiny_values) return false;
        }
        const i64 outcome = search(squares, spare_digits, 1 / T(4 * shift_of_squares), most_restarts_by_squares);
        find_values();
        if (values_.back() <= T(least_distinct_value)) {
            if (values_.back() <= zero<T> && !changes_side()) return true;
            if (tiny.all > most_tiny_values) return false;
            Random random = Random::normal();
            while (squares.add_above(T(largest_square_of_others), random))
                if (squares.found().size() > most_tiny_values) return false;
            vectors_ = squares.found().vectors;
            count_ = squares.found().size();
        } else if (outcome != VOK_EV_CONVERGED) {
            return false;
        }
        return refines(T(least_value_by_products), most_steps_by_squares);
    }

    // What is left of random vectors without all that has an image. False if there are too few.
    bool finds_zeros()
    {
        const OtherImages<T> images(c_, {}, near_inverse());
        Subspace<T> zeros{c_.cols};
        Array<T> vector(static_cast<size_t>(c_.cols)), image(static_cast<size_t>(c_.rows));
        Random random = Random::normal();
        while (zeros.size() < count_) {
            random.fill(vector.data(), c_.cols);
            for (int pass = 0;; ++pass) {
                zeros.take_from(vector.data());
                normalize(vector.data(), c_.cols);
                c_.multiply(vector.data(), image.data());
                if (length_of(image.data(), c_.rows) <= epsilon<T>) break;
                i64 steps = most_steps_by_squares;
                if (pass == most_refinements || !images.take_from(image.data(), vector.data(), steps)) return false;
            }
            zeros.add(vector.data());
        }
        vectors_ = std::move(zeros.vectors);
        find_values();
        return values_.back() <= zero<T>;
    }

    // Lower bounds.
    struct TinyValues {
        double all = 0, indistinct = 0;
    };

    // A random vector has about the same part of every other one, and a few steps of Lanczos tell from below how much
    // of it belongs to large squares: all but the last of these stand for no others.
    TinyValues count_tiny_values(Squares<T>& squares)
    {
        Operator<T> op(Operator<T>(solved_, a_, c_.scale), squares);
        Basis<T> basis(op, steps_that_count, true, Random::normal());
        for (i64 j = 0; j < steps_that_count; ++j)
            if (!basis.lanczos_step(j, j > 0, true)) return {};
        require(basis.h.diagonalize(true));
        const auto count_above = [&](double square) {
            double share = 0;
            for (i64 i = 0; i + 1 < steps_that_count && basis.h.value(i + 1) > T(square); ++i)
                share += std::pow(double(basis.h.schur_vectors()[i * steps_that_count]), 2);
            return share * double(c_.cols);
        };
        return {count_above(largest_square_of_others), count_above(std::pow(least_distinct_value, -2))};
    }

    NormalInverse<T>* near_inverse() { return squares_ ? &*squares_ : nullptr; }

    // Small squares are rounding errors, and their vectors have some of other values'. Steps of inverse iteration take
    // these out, until they change nothing.
    bool refines(T least, i64 most_products)
    {
        const i64 m = c_.rows, n = c_.cols;
        Array<T> image(static_cast<size_t>(m)), change(static_cast<size_t>(n));
        for (int step = 0; step < most_refinements; ++step) {
            find_values();
            const OtherImages<T> others(c_, vectors_, near_inverse());
            T largest = 0;
            for (i64 i = 0; i < request_.count && values_[size_t(i)] < least; ++i) {
                c_.multiply(vectors_.data() + i * n, image.data());
                std::ranges::fill(change, T(0));
                i64 steps = most_products;
                if (!others.take_from(image.data(), change.data(), steps)) return false;
                core::axpy(n, T(1), change.data(), 1, vectors_.data() + i * n, 1);
                largest = std::max(largest, length_of(change.data(), n));
            }
            if (largest <= T(request_.tolerance())) return true;
        }
        return false;
    }

    // Products can't tell values apart whose squares are rounding errors. Copies of the smaller ones may then be
    // missing among several, unless all are zeros or the last one is larger.
    bool are_complete()
    {
        find_values();
        return count_ == 1 || values_.back() <= zero<T> || values_.back() > T(least_distinct_value);
    }

    // The largest squares drown others in their rounding errors. These are found next, without the former.
    i64 search(Map<T>& map, i64 more_digits, T square_of_zero)
    {
        Squares<T> squares(map);
        return search(squares, more_digits, square_of_zero, request_.limit);
    }

    i64 search(Squares<T>& squares, i64 more_digits, T square_of_zero, i64 restarts)
    {
        Random random = Random::normal();
        while (squares.found().size() < count_ && squares.add_dwarfing(square_of_zero, random)) continue;
        Request request = request_for_search();
        request.largest = true;
        request.digits += more_digits;
        request.limit = std::min(request.limit, restarts);
        i64 outcome = VOK_EV_CONVERGED;
        while (squares.found().size() < count_) {
            request.count = count_ - squares.found().size();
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
        const i64 k = count_, m = c_.rows, n = c_.cols;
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

    // Rounding gives an image of other values' vectors. What belongs to larger values matters: beside the largest ones
    // that is known, else the factor tells, or products that have found the smallest ones by themselves. None if the
    // factor is needed and too large.
    Array<T> other_side(i64& outcome)
    {
        const bool by_factor = is_factorized_ && values_[0] < T(least_value_of_image), largest = request_.largest;
        const Array<T> shares = by_factor ? shares_of_images() : Array<T>();
        const bool by_steps = !by_factor && !largest && values_[0] < T(least_value_of_image);
        const i64 most_steps = by_steps ? affordable_steps() : 0;
        i64 steps = most_steps;
        Images<T> images(c_, vectors_, near_inverse());
        const bool found = images.form(values_, largest, [&](T* u, i64 i) {
            if (by_factor) factorized().take_range_from(u, shares.data() + i * c_.cols, c_.rows);
            if (by_factor || largest) return true;
            // No more than its part of those that are left: so the first one tells whether they are too few.
            i64 part = steps / (i + 1);
            steps -= part;
            const bool taken = images.others().take_from(u, nullptr, part);
            steps += part;
            return taken;
        });
        if (!found && !largest && !by_factor) {
            const bool fits = inverse().fits_into_memory();
            // Only now it is known how long a factorization takes.
            if (affordable_steps() > 2 * most_steps) return other_side(outcome);
            if (!fits) return {};
            factorized();
            return other_side(outcome);
        }
        if (!found) outcome = VOK_EV_STAGNATED;
        return std::move(images.vectors());
    }

    // What the images have of the columns of Q. The smallest value's has least rounding errors, so it comes first.
    Array<T> shares_of_images()
    {
        const i64 n = c_.cols;
        Subspace<T> shares{n};
        Array<T> share(static_cast<size_t>(n));
        for (i64 i = 0; i < count_; ++i) {
            factorized().multiply(vectors_.data() + i * n, share.data());
            shares.take_from(share.data());
            normalize(share.data(), n);
            shares.add(share.data());
        }
        for (i64 i = 0; i < count_; ++i)
            core::scal(n, values_[size_t(i)] / std::hypot(values_[size_t(i)], shift<T>), shares.vectors.data() + i * n,
                       1);
        return std::move(shares.vectors);
    }

    const Matrix<T>& a_;
    const Request& request_;
    const Kind side_;
    const Shape shape_;
    const Kind solved_;
    Tall<T> c_;
    std::optional<InverseFactor<T>> inverse_;
    std::optional<NormalInverse<T>> squares_;
    bool is_factorized_ = false;
    i64 restarts_tried_ = 0;
    i64 count_ = request_.count;  // of vectors_, which may have more than the wanted ones
    Array<T> values_, vectors_;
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
