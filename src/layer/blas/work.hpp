// How many threads a matrix-matrix call is worth, and how its result is cut for them.
#pragma once

#include <vok/service.h>

#include <algorithm>

#include "common/scalar.hpp"
#include "common/split.hpp"
#include "layer/parallel/crew.hpp"

namespace vok::blas {

// Work is counted in multiplications of double precision. This much keeps a thread busy for about 10
// microseconds, the least that is worth handing over.
constexpr double least_work = 250'000;
constexpr double nanoseconds_per_work = 0.04;

// The multiplications of an m x n x k product, weighed by type. An entry that is read or written takes as long as some
// of them, which is what thin products are made of.
template <class T> double work_of(i64 m, i64 n, i64 k)
{
    constexpr double multiplications_per_entry = 8;
    const double rows = double(m), columns = double(n), depth = double(k);
    const double entries = rows * columns + rows * depth + depth * columns;
    return std::max(rows * columns * depth, multiplications_per_entry * entries) * sizeof(T) / sizeof(double) *
           (is_complex<T> ? 2 : 1);
}

// Every thread gets enough to do, or there is only one.
inline i64 threads_worth(double work)
{
    const double worth = work / least_work;
    return worth < 2 ? 1 : std::min(i64(std::min(worth, 1e6)), i64(vok_serv_get_max_threads()));
}

inline Crew crew_for(double work) { return Crew(threads_worth(work), work * nanoseconds_per_work, Crew::InARow{}); }

}  // namespace vok::blas
