// What the FEAST entries and the eigensolvers share, and the loop that answers the requests of the iteration.
#pragma once

#include <vok/feast.h>

#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

// The arguments that all entries have.
template <class T> struct FeastCall {
    i64 n;
    i64* fpm;
    T* epsout;
    i64* loop;
    T emin, emax;
    i64 m0;
    T *e, *x;
    i64* m;
    T* res;
    i64* info;
    T scale = fpm[VOK_FEAST_ABSOLUTE] ? 1 : std::max(std::abs(emin), std::abs(emax));  // that residuals are divided by
    // The scale may be far larger than these: so many of the lowest values, or of the highest if it is negative. Their
    // residuals must also be small beside the value or a usual row of A.
    i64 wanted = 0;
    const T* row_sizes = nullptr;  // of A, if known; see rounding.hpp

    bool is_valid() const { return m0 >= 1 && m0 <= n && emin < emax && std::isfinite(emax - emin); }
};

// The bodies of the entries. A null b is the identity.
template <class T>
void iterate(const FeastCall<T>& call, i64* request, T* work, T* workc, T* aq, T* sq, const T* filter);
template <class T> void solve_by_contour(const FeastCall<T>& call, const Matrix<T>& a, const Matrix<T>* b);

// Runs the iteration to its end and leaves the vectors in x, one behind the other. For blocks that lie by rows, the
// filter has multiply_a(x, y), multiply_b(x, y) and apply(x, y); value(eigenvalue) is what apply does to one pair, and
// row_sizes() are those of A.
template <class T, class Filter> void answer_requests(FeastCall<T> c, Filter& filter)
{
    c.row_sizes = filter.row_sizes();
    const size_t block = size_t(c.n * c.m0), square = size_t(c.m0 * c.m0);
    Array<T> work(block), workc(2 * block), aq(square), sq(square), values(size_t(c.m0));
    for (i64 request = VOK_FEAST_START; request != VOK_FEAST_DONE;) {
        iterate(c, &request, work.data(), workc.data(), aq.data(), sq.data(), values.data());
        if (request == VOK_FEAST_MULTIPLY_A) filter.multiply_a(c.x, work.data());
        if (request == VOK_FEAST_MULTIPLY_B) filter.multiply_b(c.x, work.data());
        if (request == VOK_FEAST_APPLY_FILTER) filter.apply(work.data(), c.x);
        if (request == VOK_FEAST_EVALUATE_FILTER)
            for (i64 i = 0; i < c.m0; ++i) values[size_t(i)] = T(filter.value(c.e[i]));
    }
    if (*c.info >= 0) rows_to_columns(work.data(), c.n, c.m0, *c.m, c.x);
}

}  // namespace vok::sparse::eigen
