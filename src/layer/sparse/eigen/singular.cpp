// Singular values, by the automatic method. C is A or A^T, whichever has no fewer rows than columns, without its empty
// columns: each of these is known to give a zero. If all are empty, one stays.
//
// The largest come from Krylov-Schur on C^T C, which takes out the vectors found so far on both sides and goes on for
// values that those drown in their rounding errors.
//
// The smallest come from C^T C, too: by products for as long as its Cholesky factor would take, then by that factor.
// Squares tell small values s apart only down to a limit, because their vectors have epsilon / s^2 of each other. But
// all small ones together have good vectors, and the lengths |C v| tell these apart. Where squares don't suffice, the
// smallest come from inv(R), for the sparse QR factorization of [C; d I], which may take long.
//
// Values are the lengths |C v|. Left vectors are the images C v, or come from Q. That of a zero is a random vector
// without C's range.
#include "layer/sparse/eigen/residuals.hpp"
#include "layer/sparse/eigen/shifted_factor.hpp"
#include "layer/sparse/eigen/singular_by_products.hpp"
#include "layer/sparse/eigen/singular_maps.hpp"

namespace vok::sparse::eigen {

namespace {

// Beside the largest square, the vectors of those below this share of it are inaccurate.
constexpr double accurate_share = 1e-4;

// For |C| = 1, squares tell values from the first limit on apart. Where one is smaller, all below the second limit must
// be found.
constexpr double least_distinct_value = 1e-5, least_clear_value = 1e-2;
// C^T C, the shifted sum and the solver's copy. Each is a triangle with a value and an index for each entry, and so as
// large as all values of C^T C.
constexpr double copies_of_squares = 3;
// Beside the squares or a factor, the work on them needs half as much again.
constexpr double room_for_work = 1.5;
// What is added to the squares leaves them definite. The smallest values are always found in double precision.
constexpr double shift_of_squares = 1e-12;

// While a restart uses a number of its basis once, a Cholesky factorization does so many operations.
constexpr double operations_per_number = 200;
// An inverse seldom needs more, and a QR factorization takes longer.
constexpr i64 restarts_of_inverse = 40;

template <class T> class SingularSearch {
public:
    // Finds right vectors or left ones, and with these so many null vectors of C^T.
    SingularSearch(const Tall<T>& c, const Request& request, bool wants_left, i64 null_vectors)
        : c_(c),
          matrix_(*c.matrix),
          request_(for_search(request)),
          wants_left_(wants_left),
          null_vectors_(null_vectors),
          right_{matrix_.cols}
    {
        matrix_.prepare(true);
    }

    // The values are the lengths |C v|. Null vectors come first, and have none. There are no vectors at all if they
    // take a factorization that is too large, or longer than the caller's limit.
    Pairs<T> solve()
    {
        if (request_.largest) {
            Remainder<T, const Matrix<T>> found(matrix_, 0.5);
            const i64 outcome = search(found, request_);
            Array<T> u(size_t(matrix_.rows), T(0));
            for (i64 i = 0; i < null_vectors_; ++i) found.left.add(u.data(), random_);
            left_ = std::move(found.left.vectors);
            return sorted(outcome);
        }
        if (!fits(copies_of_squares * c_.pairs)) return {};
        const Triangle<T> squares = c_.squares();
        const auto matrix = matrix_of(squares);
        ShiftedFactor<T> factor(*matrix, nullptr, 1);
        if (finds_by_products(factor.operations())) return sorted(VOK_EV_CONVERGED);
        if (restarts_for(factor.operations(), request_.basis_size(matrix_.cols)) > double(request_.limit)) return {};
        if (fits(factor.numbers()) && factor.factor(-T(shift_of_squares)) && finds_by_squares(factor))
            return sorted(VOK_EV_CONVERGED);
        return solve_by_r();
    }

private:
    static bool fits(double numbers) { return fits_memory(room_for_work * numbers); }

    // Those that take as long as a factorization. Most of their time goes into keeping a basis of so many columns
    // orthogonal.
    double restarts_for(double operations, i64 columns) const
    {
        return operations / (operations_per_number * double(matrix_.cols) * double(columns) * double(columns));
    }

    static Request for_search(Request request)
    {
        request.vectors = true;
        request.absolute = request.true_residuals = false;
        return request;
    }

    // The largest squares drown others in their rounding errors. These are found next, without the former. Returns the
    // outcome.
    template <class M> i64 search(Remainder<T, M>& found, const Request& wanted)
    {
        i64 outcome = VOK_EV_CONVERGED;
        while (found.right.size() < wanted.count) {
            Request request = wanted;
            request.count -= found.right.size();
            request.largest = true;
            Operator<T> op(Operator<T>(Kind::right_gram, matrix_), found);
            Pairs<T> pairs = solve_by_krylov(op, request);
            if (pairs.outcome != VOK_EV_CONVERGED) outcome = pairs.outcome;
            // Of zeros, any vector will do.
            const T largest = pairs.values.back(), least = T(accurate_share) * largest;
            const bool takes_all = outcome != VOK_EV_CONVERGED || largest <= zero * zero;
            for (i64 i = request.count - 1; i >= 0 && (takes_all || pairs.values[size_t(i)] >= least); --i)
                found.take_out(pairs.vectors.data() + i * matrix_.cols, random_);
        }
        right_.vectors = found.right.vectors;
        return outcome;
    }

    Pairs<T> solve_by_r()
    {
        InverseOfR<T> inverse(c_);
        if (!fits(inverse.numbers())) return {};
        inverse.factorize();
        Remainder<T, InverseOfR<T>> found(inverse, 1.5);
        const i64 outcome = search(found, request_);
        if (wants_left_) {
            for (Subspace<T>* vectors : {&right_, &found.left})
                reverse_columns(vectors->vectors.data(), vectors->n, vectors->size());
            const auto image = [&](i64 i, T* u) {
                inverse.to_left_vector(&found.left.vectors[size_t(i * found.left.n)], u);
            };
            find_left(inverse.d, image, [&](T* u) {
                inverse.take_range_from(u);
                return true;
            });
        }
        return sorted(outcome);
    }

    // False if that takes longer than so many operations.
    bool finds_by_products(double operations)
    {
        Operator<T> products(Kind::right_gram, matrix_);
        Request request = request_;
        for (;; request.count = std::min(2 * request.count, matrix_.cols)) {
            const i64 columns = request.basis_size(matrix_.cols);
            request.limit = i64(std::min(restarts_for(operations, columns), double(request_.limit)));
            if (request.limit < 1) return false;
            Pairs<T> pairs;
            if (request.count > 0) pairs = solve_by_krylov(products, request);
            if (pairs.outcome != VOK_EV_CONVERGED) return false;
            right_.vectors = std::move(pairs.vectors);
            if (settles_vectors())
                return finds_images([&](T* u) { return takes_other_images(u, columns * request.limit); });
        }
    }

    bool finds_by_squares(ShiftedFactor<T>& factor)
    {
        Request request = request_;
        request.limit = std::min(request.limit, restarts_of_inverse);
        InverseOfL<T> inverse(factor, matrix_.cols);
        Remainder<T, InverseOfL<T>> found(inverse, 2);
        return search(found, request) == VOK_EV_CONVERGED && settles_vectors() &&
               finds_images([&](T* u) { return takes_other_images(u, factor); });
    }

    // The images of the right vectors, which have rounding errors of other images. Those of small values are cleaned by
    // least squares.
    template <class TakeOthers> bool finds_images(const TakeOthers& take_others)
    {
        if (!wants_left_) return true;
        const auto image = [&](i64 i, T* u) { multiply(right_.vectors.data() + i * matrix_.cols, u); };
        return find_left(T(least_clear_value), image, take_others);
    }

    // Turns eigenvectors of C^T C, which may be mixed with each other, into right vectors, that of the largest value
    // first. False if they may be mixed with others, too.
    bool settles_vectors()
    {
        const i64 m = matrix_.rows, n = matrix_.cols, k = right_.size();
        if (k == 0) return true;
        Array<T>& vectors = right_.vectors;
        orthonormalize(vectors.data(), n, k);
        Array<T> images(size_t(m * k)), values(static_cast<size_t>(k)), turn(size_t(k * k)), turned(vectors.size()),
            room(1);
        for (i64 i = 0; i < k; ++i) multiply(vectors.data() + i * n, images.data() + i * m);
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
        vectors = std::move(turned);
        // If all wanted ones are zeros, any of them will do.
        return values.back() > T(least_distinct_value) || values.front() > T(least_clear_value) ||
               values[size_t(k - request_.count)] <= zero || k == n;
    }

    // Left vectors for the right ones, that of the largest value first: image(i, u), but for a zero a random one. Below
    // the least value, take_range(u) leaves of them what no other vector has an image for. Null vectors are found like
    // those of zeros. False if it fails.
    template <class Image, class TakeRange> bool find_left(T least, const Image& image, const TakeRange& take_range)
    {
        Subspace<T> found{matrix_.rows};
        Array<T> u(static_cast<size_t>(matrix_.rows));
        for (i64 i = 0; i < right_.size() + null_vectors_; ++i) {
            const T value = i < right_.size() ? length_of_image(i) : 0;
            // Such a left vector of [C; d I] is mostly in the rows of d.
            if (value < InverseOfR<T>::d / 2)
                random_.fill(u.data(), matrix_.rows);
            else
                image(i, u.data());
            if (value < least) {
                // Taken out afterwards, the vectors found would bring their errors along.
                found.take_from(u.data());
                normalize(u.data(), matrix_.rows);
                if (!take_range(u.data())) return false;
            }
            found.add(u.data(), random_);
        }
        left_ = std::move(found.vectors);
        return true;
    }

    // Takes from u the images of all vectors that are orthogonal to those found, the nearest to it first: these are
    // least squares by conjugate gradients. False if it needs more steps.
    bool takes_other_images(T* u, i64 steps) const
    {
        const i64 m = matrix_.rows, n = matrix_.cols;
        Array<T> gradient(static_cast<size_t>(n)), direction(gradient.size(), T(0)), image(static_cast<size_t>(m));
        T before = 1, length = 1;
        for (; steps > 0; --steps, before = length) {
            length = find_gradient(u, gradient.data());
            if (length <= zero) return true;
            core::scal(n, (length / before) * (length / before), direction.data(), 1);
            core::axpy(n, T(1), gradient.data(), 1, direction.data(), 1);
            multiply(direction.data(), image.data());
            const T part = length / length_of(image.data(), m);
            core::axpy(m, -part * part, image.data(), 1, u, 1);
        }
        return length <= InverseOfR<T>::d;  // R would leave no less
    }

    // The same by the factor of C^T C. It is nearly exact, so that each step leaves next to nothing of what was there.
    // Conjugate gradients would lose their way: the factor makes far more of rounding errors along zeros than of the
    // rest.
    bool takes_other_images(T* u, ShiftedFactor<T>& factor) const
    {
        constexpr int most_steps = 5;
        Array<T> change(static_cast<size_t>(matrix_.cols)), image(static_cast<size_t>(matrix_.rows));
        T length = 1;
        for (int step = 0; step < most_steps; ++step) {
            length = find_gradient(u, change.data());
            if (length <= zero) return true;
            factor.solve_lower(change.data(), 1);
            factor.solve_upper(change.data(), 1);
            right_.take_from(change.data());
            multiply(change.data(), image.data());
            core::axpy(matrix_.rows, T(-1), image.data(), 1, u, 1);
        }
        return length <= InverseOfR<T>::d;
    }

    // C^T u without the vectors found: 0 if u has no other image. Returns its length.
    T find_gradient(const T* u, T* gradient) const
    {
        matrix_.multiply(VOK_SPARSE_TRANSPOSE, u, gradient);
        right_.take_from(gradient);
        return length_of(gradient, matrix_.cols);
    }

    void multiply(const T* x, T* y) const { matrix_.multiply(VOK_SPARSE_NON_TRANSPOSE, x, y); }

    T length_of_image(i64 vector) const
    {
        Array<T> image(static_cast<size_t>(matrix_.rows));
        multiply(right_.vectors.data() + vector * matrix_.cols, image.data());
        return length_of(image.data(), matrix_.rows);
    }

    // The wanted pairs in ascending order, behind the null vectors.
    Pairs<T> sorted(i64 outcome) const
    {
        Array<std::pair<T, i64>> order(size_t(right_.size()));
        for (size_t i = 0; i < order.size(); ++i) order[i] = {length_of_image(i64(i)), i64(i)};
        std::ranges::sort(order);
        order.resize(size_t(request_.count));
        const Array<T>& vectors = wants_left_ ? left_ : right_.vectors;
        const i64 n = wants_left_ ? matrix_.rows : matrix_.cols;
        Pairs<T> pairs;
        pairs.outcome = outcome;
        pairs.vectors.assign(vectors.begin() + right_.size() * n, vectors.end());
        for (const auto& [value, i] : order) {
            pairs.values.push_back(value);
            pairs.vectors.insert(pairs.vectors.end(), vectors.begin() + i * n, vectors.begin() + (i + 1) * n);
        }
        return pairs;
    }

    // A singular value that is nothing but rounding errors.
    static constexpr T zero = 10 * epsilon<T>;

    const Tall<T>& c_;
    const Matrix<T>& matrix_;
    const Request request_;
    const bool wants_left_;
    const i64 null_vectors_;
    Random random_ = Random::normal();
    Subspace<T> right_;
    Array<T> left_;
};

// For the lengths |C v| as values. Residuals are those of their squares.
template <class T> void add_residuals(Pairs<T>& pairs, const Tall<T>& c, bool left, const Request& request)
{
    const Array<T> lengths = pairs.values;
    // To the residuals, those that are nothing but rounding are zeros.
    for (T& value : pairs.values) value = value > epsilon<T> ? value * value : 0;
    if (request.largest) pairs.reverse();
    Operator<T> op(left ? Kind::left_gram : Kind::right_gram, *c.matrix);
    report_like_krylov(op, request, pairs);
    pairs.values = lengths;
}

// Adds the zeros of empty columns to what the search finds. None if it gives up.
template <class T> Pairs<T> pairs_by_search(const Matrix<T>& a, Kind side, const Request& request)
{
    const Tall<T> c(a, side);
    const bool wants_left = request.vectors && (side == Kind::left_gram) != c.transposed;
    const i64 zeros = request.largest ? std::max<i64>(request.count - c.matrix->cols, 0)
                                      : std::min(request.count, i64(c.empty.size()));
    Request others = request;
    others.count -= zeros;
    Pairs<T> pairs;
    if (wants_left || others.count > 0) {
        pairs = SingularSearch<T>(c, others, wants_left, wants_left ? zeros : 0).solve();
        if (pairs.vectors.empty()) return pairs;
    }
    pairs.values.insert(pairs.values.begin(), size_t(zeros), T(0));
    if (!wants_left) pairs.vectors.insert(pairs.vectors.begin(), size_t(zeros * c.matrix->cols), T(0));
    add_residuals(pairs, c, wants_left, request);
    if (!wants_left) pairs.vectors = c.with_empty_columns(pairs.vectors, zeros);
    for (T& value : pairs.values) value /= c.scale;
    for (T& residual : pairs.residuals)
        if (request.absolute) residual = residual / c.scale / c.scale;
    pairs.norm = std::max(T(c.norm), pairs.values.back());
    return pairs;
}

}  // namespace

template <class T> Pairs<T> singular_pairs(const Matrix<T>& a, Kind side, const Request& request)
{
    if (request.automatic && request.by_krylov) {
        Pairs<T> pairs;
        try {
            pairs = pairs_by_search(a, side, request);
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
