// How a sum of products becomes an element of C.
#pragma once

#include <cmath>

#include "core/blas/short_values.hpp"

namespace vok::core {

// C := alpha * sum + beta * C, rounded once; without reading C when beta is 0. The scale is that of what was summed up.
template <class C, class Sum, int scale = 1> struct RealResult {
    Sum alpha, beta;
    C* c;
    i64 ldc;

    void operator()(i64 i, i64 j, Sum sum) const
    {
        C& entry = c[i + j * ldc];
        sum *= Sum(scale);
        const Sum value = beta == Sum(0) ? alpha * sum : alpha * sum + beta * widen(entry);
        if constexpr (std::is_same_v<C, vok_half>)
            entry = to_half(value);
        else
            entry = value;
    }
};

// Halves go away from zero, values outside the range become its ends, and what isn't a number the lower end. There is
// no branch for the sign: nobody can foretell that of a sum.
inline i32 rounded(double x)
{
    constexpr double low = std::numeric_limits<i32>::min(), high = std::numeric_limits<i32>::max();
    return i32(std::min(std::max(low, x + std::copysign(0.5, x)), high));
}

// What is added to the elements of C: one value (kind F), one for each row (C) or column (R), or nothing
// when the kind is another one or either pointer is null.
struct ResultOffset {
    const i32* first = nullptr;
    i64 row_step = 0, column_step = 0;

    ResultOffset(const char* kind, const i32* co)
    {
        const char letter = kind ? char(*kind & ~0x20) : '-';
        if (letter == 'F' || letter == 'C' || letter == 'R') first = co;
        row_step = letter == 'C';
        column_step = letter == 'R';
    }
    // The value for element (i, j), and all values from that element on.
    i32 operator()(i64 i, i64 j) const { return first ? first[i * row_step + j * column_step] : 0; }
    const i32* from(i64 i, i64 j) const { return first ? first + i * row_step + j * column_step : nullptr; }
};

// C := alpha * sum + beta * C + offset, formed in double precision and then rounded.
struct IntegerResult {
    double alpha, beta;
    i32* c;
    i64 ldc;
    ResultOffset offset;

    void operator()(i64 i, i64 j, double sum) const
    {
        i32& entry = c[i + j * ldc];
        const double scaled = alpha * sum + offset(i, j);
        entry = rounded(beta == 0 ? scaled : scaled + beta * entry);
    }
};

}  // namespace vok::core
