// The conjugate gradient squared method with a factor as its preconditioner, and its vector steps on their own.
#pragma once

#include <cstdio>

#include "core/solver/single_steps/cgs.hpp"
#include "core/solver/single_steps/words.hpp"
#include "layer/solver/refinement/residual.hpp"
#include "layer/solver/single_steps/solve_by_descriptor.hpp"

namespace vok::solver {

// Nothing is allocated: the view points into the caller's arrays, so start_cgs, turn_cgs and
// advance_cgs continue one iteration as long as they get the same arrays each time.
template <class T> Cgs<T> cgs_on(i64 nrhs, i64 n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, T* scalars)
{
    return {{n, r, x, q, p, v, shadow, reinterpret_cast<CgsScalars<T>*>(scalars)}, nrhs};
}

template <class T, class I>
void start_cgs(i64 nrhs, i64 n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status, I* iteration,
               T* scalars)
{
    *status = *iteration = 0;
    cgs_on(nrhs, n, r, x, q, p, v, shadow, scalars).start();
}

// Raises the count before the step, so the first turn after start_cgs is number 1, and the
// advance_cgs that follows must still see that number. Between the two the caller has to replace v
// by the operator applied to p, as iterate_cgs does.
template <class T, class I>
void turn_cgs(i64 nrhs, i64 n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status, I* iteration, T* scalars)
{
    *status = cgs_on(nrhs, n, r, x, q, p, v, shadow, scalars).turn(++*iteration);
}

template <class T, class I>
void advance_cgs(i64 nrhs, i64 n, const T* r, T* x, T* q, T* p, T* v, const T* shadow, I* status, I* iteration,
                 T* scalars)
{
    *status = cgs_on(nrhs, n, r, x, q, p, v, shadow, scalars).advance(*iteration);
}

template <class T> Real<T> norm_of(i64 n, const T* x)
{
    // The squares are added in the wide type and only the root is narrowed: 3 and 4 give 25, then
    // 5.
    WideReal<T> sum = 0;
    for (i64 i = 0; i < n; ++i) sum += std::norm(Wide<T>(x[i]));
    return Real<T>(std::sqrt(sum));
}

namespace cgs_end {
constexpr int converged = 0, diverged = -1, stagnated = -2, too_many = -3, wrong_length = -4;
constexpr int solve_failed = -5;  // callers get 0, and the error in the descriptor
}  // namespace cgs_end

// Iterates on B x = r, where apply(from) leaves B from in v and tells whether it could. Returns a breakdown or a
// cgs_end.
template <class T, class I>
int iterate_cgs(const Cgs<T>& cgs, T* r, const DescribedFactor<T, I>& words, Real<T> tolerance, I& iteration,
                FunctionRef<bool(const T* from)> apply)
{
    // The first column's pointers are also the starts of the whole arrays, as the columns lie one
    // behind the other. That lets one apply serve all columns.
    const CgsColumn<T>& all = cgs.first;
    iteration = 0;
    cgs.start();
    // The start value is far above a usual increment, so that the first one replaces it.
    for (Real<T> best = Real<T>(1e30);;) {
        if (const int breakdown = cgs.turn(++iteration)) return breakdown;
        if (!apply(all.p)) return cgs_end::solve_failed;
        if (const int breakdown = cgs.advance(iteration)) return breakdown;

        Real<T> increment = 0;
        // The worst column decides: relative increments of 1e-9 and 1e-3 give 1e-3, and all
        // columns go on. A column whose right side is zero is left out, as its norm can't be
        // divided by.
        for (i64 c = 0; c < cgs.columns; ++c)
            if (cgs.norms[c] != 0) increment = worse(increment, norm_of(all.n, all.next(c).v) / cgs.norms[c]);
        if (words[word::prints] > 0) std::printf(" cgs-iteration:%#3.0f%12.3E\n", double(iteration), double(increment));
        if (increment < tolerance) return cgs_end::converged;

        // Here v is both source and target, so apply must have finished reading its argument
        // before it writes v. Cgs only reads r, which is why the loop itself brings it up to date.
        if (!apply(all.v)) return cgs_end::solve_failed;
        for (i64 i = 0; i < all.n * cgs.columns; ++i) r[i] -= all.v[i];
        if (increment > Real<T>(words.descriptor[word::divergence])) return cgs_end::diverged;
        best = std::min(best, increment);
        // With a tolerance of 1e-10, some increment must have come down to 1e-5 by the time the
        // count reaches stagnation_from.
        if (iteration >= words[word::stagnation_from] && best > std::sqrt(tolerance)) return cgs_end::stagnated;
        if (iteration >= words[word::most_iterations]) return cgs_end::too_many;
    }
}

template <class T, class I>
void solve_by_cgs(i64 n, i64 nrhs, const T* a, const I* ia, const I* ja, T* shadow, T* x, const I* perm, const I*,
                  const I* sn_first, const i64* row_ptr, const I* rows, const i64* l_ptr, const T* l_val,
                  const i64* u_ptr, const T* u_val, const I* node_supernode, const I* piv, const I* piv2, I* status,
                  i64* descriptor, const double* parameters, const i64*, Real<T>* space, i64 length, I* iteration,
                  const I* copy, T* work, const I* match, const Real<T>* scaling, const I* tree, I*, const void*,
                  const void*)
{
    constexpr int tolerance = 12;  // in the parameters
    const DescribedFactor<T, I> factor{descriptor, sn_first, rows,  node_supernode, piv,   piv2,    row_ptr, l_ptr,
                                       u_ptr,      l_val,    u_val, perm,           match, scaling, tree};
    const i64 size = n * nrhs;
    int end = cgs_end::wrong_length;
    // Counted in reals, two for each complex value: size 100, one column and 4 threads need
    // exactly 2 * (500 + 9 + 8) = 1034.
    if (factor[word::reals_per_value] == 2 && length == 2 * (5 * size + 9 * nrhs + 2 * factor[word::threads] * nrhs)) {
        std::fill_n(space, length, 0);
        T *const r = reinterpret_cast<T*>(space), *const y = r + size, *const p = y + size, *const q = p + size;
        T *const v = q + size, *const scalars = v + size;
        Real<T>* const norms = reinterpret_cast<Real<T>*>(scalars + 7 * nrhs);
        // x brings the right side. The swap moves it into r and leaves zeros in x as the first
        // guess, so the space must be cleared before.
        std::swap_ranges(r, r + size, x);
        // Taken before the iteration, which changes r.
        for (i64 c = 0; c < nrhs; ++c) norms[c] = norm_of(n, r + c * n);

        Cgs<T> cgs = cgs_on<T>(nrhs, n, r, x, q, p, v, shadow, scalars);
        cgs.norms = norms;
        const SystemMatrix<T, I> matrix{
            factor[word::type], operation_of_word(factor[word::operation]), n, 1, ia, ja, a, 1};
        // B is the matrix followed by a solve with its factor. The product goes to y first, so
        // `from` may be v itself, and the empty request leaves the solution in v.
        end = iterate_cgs<T, I>(cgs, r, factor, Real<T>(parameters[tolerance]), *iteration, [&](const T* from) {
            matrix.multiply(nrhs, from, y);
            factor.solve({}, nrhs, v, y, work);
            return descriptor[word::error] == 0;
        });
    }
    *status = end == cgs_end::solve_failed ? 0 : end;
    // The two outcomes use different places: too many iterations give status -3 with error 0, a
    // failed solve gives status 0 with error -3.
    descriptor[word::error] = end == cgs_end::solve_failed ? -3 : end == cgs_end::wrong_length ? -2 : 0;
    if (end != cgs_end::converged) descriptor[word::iteration_failed] = 1;
    // Has to wait until the iteration has ended, because the iteration reads shadow.
    if (end == cgs_end::converged && *copy) std::copy_n(x, size, shadow);
}

}  // namespace vok::solver
