// Subspace iteration with a filter: filter the block, make it orthonormal, take the Ritz pairs, and again. Each call
// takes up the answer to the request before and makes the next one; all its state is in the caller's arrays.
#include "layer/blas/threaded.hpp"
#include "layer/sparse/eigen/feast.hpp"

namespace vok::sparse::eigen {

namespace {

// The place in fpm of the number of Ritz values that the loop before had in the interval.
constexpr int count_before = VOK_FEAST_PARAMETERS - 1;
// A filter that keeps less than this share of a vector, against what it keeps of the interval's, is getting rid of it.
constexpr double fading_share = 0.5;
// Of a vector from inside it keeps half or more, which soon outgrows one that it keeps less of than this.
constexpr double outside_share = 0.1;

// To the BLAS a block of n rows is a matrix of n columns.
template <class T> class Iteration : FeastCall<T> {
    using Call = FeastCall<T>;
    using Call::n, Call::fpm, Call::epsout, Call::loop, Call::emin, Call::emax, Call::m0, Call::e, Call::x, Call::m,
        Call::res, Call::info, Call::scale;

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
        fpm[count_before] = -1;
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
            const T least_gain = std::ranges::min(gains);
            // A block that the filter keeps whole may have had no room for a vector from inside.
            if (inside().empty() && is_empty(gains))
                return finish({}, m0 < n && least_gain > outside_share ? VOK_FEAST_TOO_FEW_VECTORS : VOK_FEAST_SUCCESS);

            // A mixture of vectors from both sides of the interval has a value inside, but fades.
            Array<i64> genuine = inside();
            std::erase_if(genuine, [&](i64 i) { return gains[size_t(i)] < fading_share * filter_[i]; });
            if (*loop > 1 && genuine.size() < inside().size() && have_converged(genuine)) return finish(genuine);

            // If nothing fades, the block has no room for all that the filter lets through.
            const auto hardly_better = [&](i64 i) { return least_gain > fading_share * filter_[i]; };
            if (m0 < n && std::ranges::any_of(genuine, hardly_better))
                return finish(genuine, VOK_FEAST_TOO_FEW_VECTORS);
        }
        ++*loop;
        orthonormalize();
        return VOK_FEAST_MULTIPLY_A;
    }

    // x is orthonormal, images_ is A x and work is B x.
    i64 take_ritz_pairs()
    {
        const i64 lwork = 1 + 6 * m0 + 2 * m0 * m0, liwork = 3 + 5 * m0;
        Array<T> room(static_cast<size_t>(lwork));
        Array<i64> integers(static_cast<size_t>(liwork));
        i64 failed = 0;
        core::sygvd(1, 'V', 'U', m0, aq_, m0, sq_, m0, e, room.data(), lwork, integers.data(), liwork, &failed);
        if (failed || !std::all_of(e, e + m0, [](T value) { return std::isfinite(value); }))
            return fail(VOK_FEAST_NOT_DEFINITE);
        compute_residuals();
        rotate(x, work_);

        const Array<i64> found = inside();
        const i64 count = i64(found.size());
        if (count == m0 && m0 < n) return finish(found, VOK_FEAST_TOO_FEW_VECTORS);
        const bool steady = (std::exchange(fpm[count_before], count) == count && count > 0) || m0 == n;
        if (steady && have_converged(found)) return finish(found);
        return *loop > fpm[VOK_FEAST_LOOPS] ? finish(found, VOK_FEAST_NOT_CONVERGED) : i64(VOK_FEAST_EVALUATE_FILTER);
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

    void compute_residuals()
    {
        rotate(work_, weighted_);
        rotate(images_, work_);
        Strips(n, m0).run([&](Slice rows, i64) {
            for (i64 row = rows.first; row < rows.first + rows.size; ++row)
                for (i64 j = 0; j < m0; ++j) work_[row * m0 + j] -= e[j] * weighted_[row * m0 + j];
        });
        const Array<T> defects = lengths(work_), weights = lengths(weighted_);
        for (size_t j = 0; j < defects.size(); ++j) res[j] = defects[j] / weights[j] / scale;
    }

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

    // A vector from inside may take some filtering until its value is there, too. But then it is among those that the
    // filter keeps best, and |A x - e B x| / |B x|, which bounds how far from e an eigenvalue is, isn't small yet
    // beside the distance to the interval.
    bool is_empty(const Array<T>& gains) const
    {
        const T best = std::ranges::max(gains);
        for (i64 i = 0; i < m0; ++i)
            if (gains[size_t(i)] >= fading_share * best && std::max(emin - e[i], e[i] - emax) <= 10 * res[i] * scale)
                return false;
        return true;
    }

    bool have_converged(const Array<i64>& pairs) const
    {
        const i64 digits = fpm[std::is_same_v<T, float> ? VOK_FEAST_SINGLE_DIGITS : VOK_FEAST_DIGITS];
        return std::ranges::all_of(pairs, [&](i64 i) { return res[i] < std::pow(10.0, -double(digits)); });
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
