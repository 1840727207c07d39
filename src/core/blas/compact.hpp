// The compact format: a group of matrices is one matrix whose entries are packs of numbers, one for each
// matrix. Algorithms written for plain numbers work on packs as they are, and run in vector registers.
#pragma once

#include <vok/types.h>

#include <cmath>

#include "common/scalar.hpp"

namespace vok::core {

enum Option : i32 {
    by_rows = 101,
    by_columns = 102,
    not_transposed = 111,
    transposed = 112,
    conjugate_transposed = 113,
    upper = 121,
    lower = 122,
    non_unit = 131,
    unit = 132,
    left = 141,
    right = 142
};

// Numbers of one real type in a register: 128, 256 or 512 bits for the format codes 181 to 183.
template <class T> constexpr i64 matrices_per_group(i32 format)
{
    return format < 181 || format > 183 ? 1 : (i64(16) << (format - 181)) / i64(sizeof(Real<T>));
}

template <class T, i64 lanes> struct Pack {
    Real<T> part[is_complex<T> ? 2 : 1][lanes];

    static Pack all(T value)
    {
        Pack pack;
        for (i64 i = 0; i < lanes; ++i) pack.set(i, value);
        return pack;
    }
    T get(i64 i) const
    {
        if constexpr (is_complex<T>)
            return {part[0][i], part[1][i]};
        else
            return part[0][i];
    }
    void set(i64 i, T value)
    {
        if constexpr (is_complex<T>) {
            part[0][i] = value.real();
            part[1][i] = value.imag();
        } else {
            part[0][i] = value;
        }
    }

    // Applies an operation on plain numbers to each matrix's own.
    template <class Operation> static Pack each(const Pack& x, const Pack& y, Operation operation)
    {
        Pack result;
        for (i64 i = 0; i < lanes; ++i) result.set(i, operation(x.get(i), y.get(i)));
        return result;
    }
    friend Pack operator+(const Pack& x, const Pack& y)
    {
        return each(x, y, [](T a, T b) { return a + b; });
    }
    friend Pack operator-(const Pack& x, const Pack& y)
    {
        return each(x, y, [](T a, T b) { return a - b; });
    }
    friend Pack operator*(const Pack& x, const Pack& y)
    {
        return each(x, y, [](T a, T b) { return product(a, b); });
    }
    friend Pack operator/(const Pack& x, const Pack& y)
    {
        return each(x, y, [](T a, T b) { return a / b; });
    }
    friend Pack conjugate(const Pack& x)
    {
        return each(x, x, [](T a, T) { return vok::conjugate(a); });
    }
};

// A matrix with any steps between its rows and columns, so that one loop serves every layout and
// transposition.
template <class Entry> struct Strided {
    Entry* first;
    i64 row_step, column_step;
    bool conjugated = false;

    Entry& at(i64 row, i64 column) const { return first[row * row_step + column * column_step]; }
    auto value(i64 row, i64 column) const { return conjugated ? conjugate(at(row, column)) : at(row, column); }
    Strided with(i32 operation) const
    {
        return operation == not_transposed ? *this
                                           : Strided{first, column_step, row_step, operation == conjugate_transposed};
    }
};

template <class Entry> Strided<Entry> matrix(i32 layout, Entry* first, i64 ld)
{
    return layout == by_rows ? Strided<Entry>{first, ld, 1} : Strided<Entry>{first, 1, ld};
}

// Calls run(std::integral_constant<i64, group size>) for the format.
template <class T, class Run> void with_group_size(i32 format, const Run& run)
{
    constexpr i64 smallest = 16 / sizeof(Real<T>);
    switch (format) {
        case 181:
            return run(std::integral_constant<i64, smallest>());
        case 182:
            return run(std::integral_constant<i64, 2 * smallest>());
        case 183:
            return run(std::integral_constant<i64, 4 * smallest>());
        default:
            return run(std::integral_constant<i64, 1>());
    }
}

}  // namespace vok::core
