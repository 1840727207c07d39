// The exported routines of the solve phase as overloads that take plain values: blkslv_ll(Types<T, I>(), ...).
#pragma once

#include <vok/solver_solve.h>

#include "support.hpp"

namespace vok::test {

template <class T, class I> struct Types {
    using Value = T;
    using Index = I;
};

#define ROUTINE(marks, result, name, driver, ...)                            \
    inline result name(Types<T, I>, VOK_LONG_LIST(VALUES, __VA_ARGS__))      \
    {                                                                        \
        return VOK_PDS_##marks(name)(VOK_LONG_LIST(ADDRESSES, __VA_ARGS__)); \
    }
#include <vok/rows/solver_solve_rows.h>

// Each value type and each index width with real and with complex values.
using SolveTypes = testing::Types<Types<double, i32>, Types<float, i64>, Types<std::complex<double>, i64>,
                                  Types<std::complex<float>, i32>>;

using Number = std::complex<double>;
using Numbers = std::vector<Number>;

template <class T, class From> std::vector<T> converted(const std::vector<From>& values)
{
    std::vector<T> result;
    for (const From& from : values)
        if constexpr (std::is_same_v<From, Number>)
            result.push_back(value<T>(from.real(), from.imag()));
        else
            result.push_back(T(from));
    return result;
}

template <class T> Numbers random_numbers(i64 count, unsigned seed = 1)
{
    return converted<Number>(random_values<T>(count, seed));
}

// A sparse matrix as the list of its entries.
struct Triplets {
    struct Entry {
        i64 row, column;
        Number value;
    };
    i64 order = 0;
    std::vector<Entry> entries;

    // operation: 0 A, 1 A^T, 2 A^H
    Numbers times(const Numbers& x, i64 operation = 0) const
    {
        Numbers y(x.size());
        for (size_t at = 0; at < x.size(); at += order)
            for (const auto& [row, column, value] : entries)
                y[at + (operation ? column : row)] +=
                    (operation == 2 ? std::conj(value) : value) * x[at + (operation ? row : column)];
        return y;
    }
};

}  // namespace vok::test
