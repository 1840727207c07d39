// The compact format: a group of matrices is one matrix whose entries are packs of numbers, one for each
// matrix. Algorithms written for plain numbers work on packs as they are, and run in vector registers.
#pragma once

#include <vok/blas_compact.h>

#include <cmath>

#include "common/scalar.hpp"

namespace vok::core {

// Numbers of one real type in a register; 1 for an unknown format.
template <class T> constexpr i64 matrices_per_group(i32 format)
{
    if (format < VOK_COMPACT_128_BITS || format > VOK_COMPACT_512_BITS) return 1;
    return (i64(16) << (format - VOK_COMPACT_128_BITS)) / i64(sizeof(Real<T>));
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
        return operation == VOK_COMPACT_NON_TRANSPOSE
                   ? *this
                   : Strided{first, column_step, row_step, operation == VOK_COMPACT_CONJUGATE_TRANSPOSE};
    }
};

template <class Entry> Strided<Entry> matrix(i32 layout, Entry* first, i64 ld)
{
    return layout == VOK_COMPACT_ROW_MAJOR ? Strided<Entry>{first, ld, 1} : Strided<Entry>{first, 1, ld};
}

// Calls run(std::integral_constant<i64, group size>) for the format.
template <class T, class Run> void with_group_size(i32 format, const Run& run)
{
    constexpr i64 smallest = 16 / sizeof(Real<T>);
    switch (format) {
        case VOK_COMPACT_128_BITS:
            return run(std::integral_constant<i64, smallest>());
        case VOK_COMPACT_256_BITS:
            return run(std::integral_constant<i64, 2 * smallest>());
        case VOK_COMPACT_512_BITS:
            return run(std::integral_constant<i64, 4 * smallest>());
        default:
            return run(std::integral_constant<i64, 1>());
    }
}

}  // namespace vok::core
