// Subspace iteration with a filter: filter the block, make it orthonormal, take the Ritz pairs, and again. Each call
// takes up the answer to the request before and makes the next one; all its state is in the caller's arrays.
#include <bit>

#include "layer/blas/threaded.hpp"
#include "layer/sparse/eigen/feast.hpp"
#include "layer/sparse/eigen/rounding.hpp"

namespace vok::sparse::eigen {

namespace {

// Of a vector from inside the interval the filter keeps at least this share.
constexpr double share_inside = 0.5;
// What it keeps less than this part of, against a vector from inside, it is getting rid of.
constexpr double fading_part = 0.5;
// The place in fpm of a number: what all filterings have left of the block's weakest vector, against one from inside.
constexpr int weakest_place = VOK_FEAST_PARAMETERS - 1;
// With so little left, the weakest vector would have given way to any from inside that the block had missed.
constexpr double displaced = 1e-4;
// Making long vectors orthonormal leaves errors that are small beside their length, not beside their largest entry.
constexpr int most_epsilons = 1000;

// To the BLAS a block of n rows is a matrix of n columns.
template <class T> class Iteration : FeastCall<T> {
    using Call = FeastCall<T>;
    using Call::n, Call::fpm, Call::epsout, Call::loop, Call::emin, Call::emax, Call::m0, Call::e, Call::x, Call::m,
        Call::res, Call::info, Call::scale, Call::wanted, Call::row_sizes;

public:
    Iteration(const Call& call, T* work, T* workc, T* aq, T* sq, const T* filter)
        : Call(call), work_(work), images_(workc), weighted_(workc + n * m0), aq_(aq), sq_(sq), filter_(filter)
    {
    }

    i64 after(i64 request)
    {
        switch (request) {
            case VOK_FEAST_START:
                return start();
            case VOK_FEAST_APPLY_FILTER:
                return take_filtered();
            case VOK_FEAST_MULTIPLY_A:
                project(aq_);
                std::copy_n(work_, n * m0, images_);
                return VOK_FEAST_MULTIPLY_B;
            case VOK_FEAST_MULTIPLY_B:
                project(sq_);
                return take_ritz_pairs();
            case VOK_FEAST_EVALUATE_FILTER:
                return VOK_FEAST_APPLY_FILTER;
            default:
                return fail(VOK_FEAST_WRONG_ARGUMENT);
        }
    }

private:
    i64 start()
    {
        *loop = *m = *info = 0;
        *epsout = 0;
        fpm[VOK_FEAST_FIRST_COLUMN] = 1;
        fpm[VOK_FEAST_COLUMNS] = m0;
        fpm[weakest_place] = std::bit_cast<i64>(1.0);
        Random::normal().fill(work_, n * m0);
        return VOK_FEAST_APPLY_FILTER;
    }

    // x is the filtered block and, but for the first time, work holds the Ritz vectors that it was made of.
    i64 take_filtered()
    {
        if (*loop > 0) {
            Array<T> gains = lengths(x);
            const Array<T> before = lengths(work_);
            for (size_t i = 0; i < gains.size(); ++i) gains[i] /= before[i];

            // A mixture of vectors from both sides of the interval has a value inside, but fades.
            Array<i64> genuine = inside();
            std::erase_if(genuine, [&](i64 i) { return gains[size_t(i)] < fading_part * filter_[i]; });
            if (is_complete() && have_converged(genuine)) return finish(genuine);

            // If nothing fades, the block has no room for all that the filter lets through.
            const double weakest = std::ranges::min(gains) / share_inside;
            if (m0 < n && weakest > fading_part) return finish(genuine, VOK_FEAST_TOO_FEW_VECTORS);
            fpm[weakest_place] = std::bit_cast<i64>(std::bit_cast<double>(fpm[weakest_place]) * weakest);
        }
        ++*loop;
        orthonormalize();
        return VOK_FEAST_MULTIPLY_A;
    }

    // x is orthonormal, images_ is A x and work is B x.
    i64 take_ritz_pairs()
    {
        if (!solve_pair(m0, aq_, sq_, e)) return fail(VOK_FEAST_NOT_DEFINITE);
        compute_residuals();

        const Array<i64> found = inside();
        const bool converged = have_converged(found);
        if (converged && is_complete()) return finish(found);
        if (*loop <= fpm[VOK_FEAST_LOOPS]) return VOK_FEAST_EVALUATE_FILTER;
        return finish(found, converged ? VOK_FEAST_TOO_FEW_VECTORS : VOK_FEAST_NOT_CONVERGED);
    }

    void orthonormalize()
    {
        rows_to_columns(x, n, m0, m0, images_);
        eigen::orthonormalize(images_, n, m0);
        columns_to_rows(images_, n, m0, x);
    }

    void project(T* reduced) const { threaded::gemm('N', 'T', m0, m0, n, T(1), x, m0, work_, m0, T(0), reduced, m0); }

    // to := from times the eigenvectors of the reduced problem.
    void rotate(const T* from, T* to) const
    {
        threaded::gemm('T', 'N', m0, n, m0, T(1), aq_, m0, from, m0, T(0), to, m0);
    }

    // Leaves the Ritz vectors in work.
    void compute_residuals()
    {
        rotate(work_, weighted_);
        rotate(images_, work_);
        Strips(n, m0).run([&](Slice rows, i64) {
            for (i64 row = rows.first; row < rows.first + rows.size; ++row)
                for (i64 j = 0; j < m0; ++j) work_[row * m0 + j] -= e[j] * weighted_[row * m0 + j];
        });
        rotate(x, images_);
        Strips(m0, n).run([&](Slice columns, i64) {
            for (i64 j = columns.first; j < columns.first + columns.size; ++j) {
                res[j] = core::nrm2(n, work_ + j, m0) / core::nrm2(n, weighted_ + j, m0) / scale;
                shares()[j] =
                    row_sizes ? rounding_share(n, work_ + j, images_ + j, weighted_ + j, row_sizes, m0) : T(1);
            }
        });
        std::copy_n(images_, n * m0, work_);
    }

    // Of the pairs, where sq has room until the next projection.
    T* shares() const { return sq_; }

    Array<T> lengths(const T* block) const
    {
        Array<T> result(static_cast<size_t>(m0));
        Strips(m0, n).run([&](Slice columns, i64) {
            for (i64 j = columns.first; j < columns.first + columns.size; ++j)
                result[size_t(j)] = core::nrm2(n, block + j, m0);
        });
        return result;
    }

    Array<i64> inside() const
    {
        Array<i64> pairs;
        for (i64 i = 0; i < m0; ++i)
            if (e[i] >= emin && e[i] <= emax) pairs.push_back(i);
        return pairs;
    }

    // Whether the block has all vectors from inside.
    bool is_complete() const { return m0 == n || std::bit_cast<double>(fpm[weakest_place]) < displaced; }

    bool have_converged(const Array<i64>& pairs) const
    {
        const i64 digits = fpm[std::is_same_v<T, float> ? VOK_FEAST_SINGLE_DIGITS : VOK_FEAST_DIGITS];
        const double tolerance = std::pow(10.0, -double(digits));
        const i64 count = i64(pairs.size());
        const T usual_row = wanted != 0 ? *std::min_element(row_sizes, row_sizes + n) : T(0);  // by its definition
        for (i64 place = 0; place < count; ++place) {
            const i64 i = pairs[size_t(place)];
            const bool is_wanted = wanted > 0 ? place < wanted : place >= count + wanted;
            const double size = is_wanted ? std::min(10 * std::max(std::abs(e[i]), usual_row) / scale, T(1)) : T(1);
            // Rounding errors as large as the interval would let in any value.
            const bool excused = res[i] * scale < emax - emin && is_rounding(shares()[i], tolerance, most_epsilons);
            if (!(res[i] < tolerance * size) && !excused) return false;
        }
        return true;
    }

    // Moves the pairs to the front.
    i64 finish(const Array<i64>& pairs, i64 outcome = VOK_FEAST_SUCCESS)
    {
        const auto gather = [&](T* values) {
            for (size_t j = 0; j < pairs.size(); ++j) values[j] = values[pairs[j]];
        };
        gather(e);
        gather(res);
        Strips(n, m0).run([&](Slice rows, i64) {
            for (i64 row = rows.first; row < rows.first + rows.size; ++row) gather(work_ + row * m0);
        });
        *m = i64(pairs.size());
        *epsout = pairs.empty() ? 0 : *std::max_element(res, res + *m);
        *info = outcome == VOK_FEAST_SUCCESS && pairs.empty() ? i64(VOK_FEAST_NO_EIGENVALUE) : outcome;
        return VOK_FEAST_DONE;
    }

    i64 fail(i64 reason)
    {
        *info = reason;
        return VOK_FEAST_DONE;
    }

    T *const work_, *const images_, *const weighted_, *const aq_, *const sq_;
    const T* const filter_;
};

}  // namespace

template <class T>
void iterate(const FeastCall<T>& call, i64* request, T* work, T* workc, T* aq, T* sq, const T* filter)
{
    *request = Iteration<T>(call, work, workc, aq, sq, filter).after(*request);
}

template void iterate(const FeastCall<float>&, i64*, float*, float*, float*, float*, const float*);
template void iterate(const FeastCall<double>&, i64*, double*, double*, double*, double*, const double*);

}  // namespace vok::sparse::eigen
