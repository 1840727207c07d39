// The compact format: a group of matrices is one matrix whose entries hold a number for each of them. Algorithms
// written for plain numbers work on such entries as they are, and run in vector registers.
#pragma once

#include <immintrin.h>
#include <vok/blas_compact.h>

#include <algorithm>
#include <limits>
#include <utility>

#include "common/scalar.hpp"
#include "common/vectors.hpp"

namespace vok::core {

// Numbers of one real type in a register; 1 for an unknown format.
template <class T> constexpr i64 matrices_per_group(i32 format)
{
    if (format < VOK_COMPACT_128_BITS || format > VOK_COMPACT_512_BITS) return 1;
    return (i64(16) << (format - VOK_COMPACT_128_BITS)) / i64(sizeof(Real<T>));
}

// The real parts of the matrices' entries, and then the imaginary ones, in vector registers.
template <class T, i64 lanes> struct GroupEntry {
    using R = Real<T>;
    static constexpr i64 in_register = std::min<i64>(lanes, 32 / sizeof(R)), registers = lanes / in_register;
    static constexpr int parts = is_complex<T> ? 2 : 1;
    typedef R Register [[gnu::vector_size(in_register * sizeof(R)), gnu::aligned(sizeof(R)), gnu::may_alias]];

    Register part[parts][registers];

    GroupEntry() = default;
    // Register by register. The compiler would take smaller pieces, and registers can't be loaded from those at once.
    GroupEntry(const GroupEntry& other) { *this = other; }
    GroupEntry& operator=(const GroupEntry& other)
    {
        for (int p = 0; p < parts; ++p) unrolled<int(registers)>([&](int r) { part[p][r] = other.part[p][r]; });
        return *this;
    }

    static GroupEntry all(T value)
    {
        GroupEntry entry;
        unrolled<int(registers)>([&](int r) {
            entry.part[0][r] = std::real(value) - Register();  // which keeps the sign of a zero
            if constexpr (is_complex<T>) entry.part[1][r] = value.imag() - Register();
        });
        return entry;
    }
    T get(i64 i) const
    {
        if constexpr (is_complex<T>)
            return {numbers()[i], numbers()[lanes + i]};
        else
            return numbers()[i];
    }
    void set(i64 i, T value)
    {
        numbers()[i] = std::real(value);
        if constexpr (is_complex<T>) numbers()[lanes + i] = value.imag();
    }

    // One register of each part. Algorithms that go slice by slice keep their numbers out of memory.
    using Slice = GroupEntry<T, in_register>;
    Slice slice(int r) const
    {
        Slice result;
        for (int p = 0; p < parts; ++p) result.part[p][0] = part[p][r];
        return result;
    }
    void set_slice(int r, const Slice& x)
    {
        for (int p = 0; p < parts; ++p) part[p][r] = x.part[p][0];
    }

    friend GroupEntry operator+(GroupEntry x, const GroupEntry& y)
    {
        for (int p = 0; p < parts; ++p)
            for (i64 r = 0; r < registers; ++r) x.part[p][r] += y.part[p][r];
        return x;
    }
    friend GroupEntry operator-(GroupEntry x, const GroupEntry& y)
    {
        for (int p = 0; p < parts; ++p)
            for (i64 r = 0; r < registers; ++r) x.part[p][r] -= y.part[p][r];
        return x;
    }
    friend GroupEntry operator*(const GroupEntry& x, const GroupEntry& y)
    {
        GroupEntry z;
        for (i64 r = 0; r < registers; ++r)
            if constexpr (is_complex<T>) {
                z.part[0][r] = x.part[0][r] * y.part[0][r] - x.part[1][r] * y.part[1][r];
                z.part[1][r] = x.part[0][r] * y.part[1][r] + x.part[1][r] * y.part[0][r];
            } else {
                z.part[0][r] = x.part[0][r] * y.part[0][r];
            }
        return z;
    }
    friend GroupEntry operator/(GroupEntry x, const GroupEntry& y) requires(!is_complex<T>)
    {
        for (i64 r = 0; r < registers; ++r) x.part[0][r] /= y.part[0][r];
        return x;
    }
    friend GroupEntry scaled(GroupEntry x, const GroupEntry<R, lanes>& factor)
    {
        for (int p = 0; p < parts; ++p)
            for (i64 r = 0; r < registers; ++r) x.part[p][r] *= factor.part[0][r];
        return x;
    }
    // The larger part of each number without its sign, or `least` where that is larger or the part isn't a number.
    friend GroupEntry<R, lanes> size_of(const GroupEntry& x, const GroupEntry<R, lanes>& least)
    {
        GroupEntry<R, lanes> size = least;
        unrolled<int(registers)>([&](int r) {
            for (int p = 0; p < parts; ++p) {
                const Register part = x.part[p][r] < 0 ? -x.part[p][r] : x.part[p][r];
                size.part[0][r] = part > size.part[0][r] ? part : size.part[0][r];
            }
        });
        return size;
    }
    friend GroupEntry conjugate(GroupEntry x)
    {
        if constexpr (is_complex<T>)
            for (i64 r = 0; r < registers; ++r) x.part[1][r] = -x.part[1][r];
        return x;
    }

private:
    R* numbers() { return reinterpret_cast<R*>(part); }
    const R* numbers() const { return reinterpret_cast<const R*>(part); }
};

// A matrix with any steps between its rows and columns, so that one loop serves every layout and
// transposition.
template <class Entry> struct Strided {
    Entry* first;
    i64 row_step, column_step;
    bool conjugated = false;

    Entry& at(i64 row, i64 column) const { return first[row * row_step + column * column_step]; }
    auto value(i64 row, i64 column) const { return conjugated ? conjugate(at(row, column)) : at(row, column); }
    Strided from(i64 row, i64 column) const { return {&at(row, column), row_step, column_step, conjugated}; }
    // With the last row and the last column first.
    Strided reversed(i64 rows, i64 columns) const
    {
        return {&at(rows - 1, columns - 1), -row_step, -column_step, conjugated};
    }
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

// Calls use(i, j, r, slice r of the sum of a(i, l) * b(l, j) for l below `count`) for each entry of a small product.
// They share what is loaded, and their sums stay in registers. conj(a) * b is conj(a * conj(b)), so only b changes its
// sign in the loop.
template <int rows, int columns, class A, class B, class Use>
[[gnu::always_inline]] inline void sum_products(i64 count, const Strided<A>& a, const Strided<B>& b, const Use& use)
{
    using Entry = std::remove_const_t<A>;
    using R = typename Entry::R;
    using Register = typename Entry::Register;
    const R b_sign = a.conjugated == b.conjugated ? 1 : -1, sign = a.conjugated ? -1 : 1;
    unrolled<int(Entry::registers)>([&](int r) {
        Register sum[rows][columns][Entry::parts] = {};
        for (i64 l = 0; l < count; ++l)
            unrolled<columns>([&](int j) {
                const Entry& y = b.at(l, j);
                unrolled<rows>([&](int i) {
                    const Entry& x = a.at(i, l);
                    Register* const to = sum[i][j];
                    to[0] += x.part[0][r] * y.part[0][r];
                    if constexpr (Entry::parts == 2) {
                        const Register imaginary = b_sign * y.part[1][r];
                        to[0] -= x.part[1][r] * imaginary;
                        to[1] += x.part[0][r] * imaginary;
                        to[1] += x.part[1][r] * y.part[0][r];
                    }
                });
            });
        unrolled<columns>([&](int j) {
            unrolled<rows>([&](int i) {
                typename Entry::Slice slice;
                slice.part[0][0] = sum[i][j][0];
                if constexpr (Entry::parts == 2) slice.part[1][0] = sign * sum[i][j][1];
                use(i, j, r, slice);
            });
        });
    });
}

// The same for a product of any size.
template <int rows, int columns, class A, class B, class Use>
void for_products(i64 m, i64 n, i64 count, const Strided<A>& a, const Strided<B>& b, const Use& use)
{
    const auto tile = [&]<int height, int width>(std::integer_sequence<int, height, width>, i64 i, i64 j) {
        sum_products<height, width>(count, a.from(i, 0), b.from(0, j),
                                    [&](int p, int q, int r, const auto& sum) { use(i + p, j + q, r, sum); });
    };
    const auto strip = [&]<int width>(std::integral_constant<int, width>, i64 j) {
        i64 i = 0;
        for (; i + rows <= m; i += rows) tile(std::integer_sequence<int, rows, width>(), i, j);
        for (; i < m; ++i) tile(std::integer_sequence<int, 1, width>(), i, j);
    };
    i64 j = 0;
    for (; j + columns <= n; j += columns) strip(std::integral_constant<int, columns>(), j);
    for (; j < n; ++j) strip(std::integral_constant<int, 1>(), j);
}

// Division by a number of each matrix's own, as a product with its reciprocal. That of a very small number is infinite,
// and that of a very large one has few digits or none, so both sides of such a division are scaled first.
template <class T, i64 lanes> class Divisor {
public:
    using R = Real<T>;

    explicit Divisor(const GroupEntry<T, lanes>& number)
    {
        using Limits = std::numeric_limits<R>;
        constexpr R smallest = Limits::min(), largest = Limits::epsilon() / smallest,
                    shrinking = Limits::epsilon() * Limits::epsilon();
        const GroupEntry<R, lanes> size = size_of(number, GroupEntry<R, lanes>::all(0));
        unrolled<int(size.registers)>([&](int r) {
            const auto s = size.part[0][r], one = GroupEntry<R, lanes>::all(1).part[0][r];
            scale.part[0][r] = s <= smallest ? one / shrinking : s >= largest ? one * shrinking : one;
            if constexpr (is_complex<T>) {
                // 1 / z = conj(z / s) / |z / s|^2 / s
                const auto inverse = 1 / (s * scale.part[0][r]);
                const auto x = number.part[0][r] * scale.part[0][r] * inverse,
                           y = number.part[1][r] * scale.part[0][r] * inverse, factor = inverse / (x * x + y * y);
                // One infinite part makes x or y a NaN and the other 0; then 1 / z is 0.
                const auto vanishes = (s > Limits::max()) & ((x == 0) | (y == 0));
                reciprocal.part[0][r] = vanishes ? one - one : x * factor;
                reciprocal.part[1][r] = vanishes ? one - one : -y * factor;
            } else {
                reciprocal.part[0][r] = 1 / (number.part[0][r] * scale.part[0][r]);
            }
        });
    }

    template <class X> GroupEntry<X, lanes> divide(const GroupEntry<X, lanes>& x) const
    {
        if constexpr (is_complex<T>)
            return scaled(x, scale) * reciprocal;
        else
            return scaled(scaled(x, scale), reciprocal);
    }

    // For what lies in one register.
    auto slice(int r) const
    {
        return Divisor<T, GroupEntry<T, lanes>::in_register>(scale.slice(r), reciprocal.slice(r));
    }

    GroupEntry<R, lanes> scale;

private:
    template <class, i64> friend class Divisor;
    Divisor(const GroupEntry<R, lanes>& scale, const GroupEntry<T, lanes>& reciprocal)
        : scale(scale), reciprocal(reciprocal)
    {
    }

    GroupEntry<T, lanes> reciprocal;  // of the scaled number
};

// Keeps floating-point errors from ending the program, as debug builds often let them: a group is computed as a whole,
// also what is singular or in no use. The errors are still noted.
class WithoutTraps {
public:
    WithoutTraps()
    {
        if (traps_) _mm_setcsr(_mm_getcsr() | traps_);
    }
    ~WithoutTraps()
    {
        if (traps_) _mm_setcsr(_mm_getcsr() & ~traps_);
    }
    WithoutTraps(const WithoutTraps&) = delete;

private:
    const unsigned traps_ = ~_mm_getcsr() & _MM_MASK_MASK;
};

// Calls run(std::integral_constant<i64, group size>) for the format.
template <class T, class Run> void with_group_size(i32 format, const Run& run)
{
    const WithoutTraps without_traps;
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
