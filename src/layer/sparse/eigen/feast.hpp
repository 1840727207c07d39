// The FEAST entries as templates, and the loop that answers the requests of the iteration.
#pragma once

#include <vok/feast.h>

#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

// feast::scsrev(...) calls the entry of the value type. Scalars are plain values.
namespace feast {
#define VOK_NAME(p, name) vok_feast_##p##feast_##name
#define ROUTINE(letters, result, name, ...)                                     \
    inline result name(VOK_LIST(VALUES, __VA_ARGS__))                           \
    {                                                                           \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(ADDRESSES, __VA_ARGS__)); \
    }
#define VOK_FILE <vok/rows/feast.inc>
#include <vok/rows/each_sd.h>
#undef VOK_FILE
#undef ROUTINE
#undef VOK_NAME
}  // namespace feast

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

    bool is_valid() const { return m0 >= 1 && m0 <= n && emin < emax && std::isfinite(emax - emin); }
};

// Runs the iteration to its end and leaves the vectors in x, one behind the other. For blocks that lie by rows, the
// filter has multiply_a(x, y), multiply_b(x, y) and apply(x, y); value(eigenvalue) is what apply does to one pair.
template <class T, class Filter> void answer_requests(const FeastCall<T>& c, Filter& filter)
{
    const size_t block = size_t(c.n * c.m0), square = size_t(c.m0 * c.m0);
    Array<T> work(block), workc(2 * block), aq(square), sq(square), values(size_t(c.m0));
    for (i64 request = VOK_FEAST_START; request != VOK_FEAST_DONE;) {
        feast::srci_pfilter(&request, c.n, nullptr, work.data(), workc.data(), aq.data(), sq.data(), c.fpm, c.epsout,
                            c.loop, c.emin, c.emax, c.m0, c.e, c.x, c.m, c.res, c.info, values.data());
        if (request == VOK_FEAST_MULTIPLY_A) filter.multiply_a(c.x, work.data());
        if (request == VOK_FEAST_MULTIPLY_B) filter.multiply_b(c.x, work.data());
        if (request == VOK_FEAST_APPLY_FILTER) filter.apply(work.data(), c.x);
        if (request == VOK_FEAST_EVALUATE_FILTER)
            for (i64 i = 0; i < c.m0; ++i) values[size_t(i)] = T(filter.value(c.e[i]));
    }
    if (*c.info >= 0) rows_to_columns(work.data(), c.n, c.m0, *c.m, c.x);
}

// The bodies of the entries. A null b is the identity.
template <class T>
void iterate(const FeastCall<T>& call, i64* request, T* work, T* workc, T* aq, T* sq, const T* filter);
template <class T> void solve_by_contour(const FeastCall<T>& call, const Matrix<T>& a, const Matrix<T>* b);

}  // namespace vok::sparse::eigen
