// Matrices so small that a call of the large kernels would cost more than the work: they are copied into
// local memory, where every column may be read and written a little past its end. So the loops know
// nothing but whole vectors, and nothing is allocated, packed or locked.
#pragma once

#include <algorithm>
#include <cstring>

#include "common/scalar.hpp"
#include "common/scratch.hpp"
#include "common/vectors.hpp"

namespace vok::core::small {

constexpr i64 limit = 64;  // rows and columns at the most

// Neighbouring elements of a column that are worked on at once.
template <class T> struct Lanes {
    static constexpr int bytes = 32, count = bytes / int(sizeof(T));
    typedef Real<T> Vector __attribute__((vector_size(bytes)));

    static Vector load(const T* x)
    {
        Vector v;
        std::memcpy(&v, x, bytes);
        return v;
    }
    static void store(T* x, Vector v) { std::memcpy(static_cast<void*>(x), &v, bytes); }

    // The product with the imaginary unit.
    static Vector turned(Vector v)
    {
        Vector signs;
        for (int i = 0; i < bytes / int(sizeof(Real<T>)); ++i) signs[i] = i % 2 ? 1 : -1;
        return crossed(v) * signs;
    }

    // Both lanes of a complex element get its |re| + |im|.
    static Vector magnitudes(const T* x)
    {
        using Bits = decltype(Vector() > Vector());
        Vector v = Vector(Bits(load(x)) & ~Bits(-Vector()));
        if constexpr (is_complex<T>) v += crossed(v);
        return v;
    }

    static T element(Vector v, int i)
    {
        if constexpr (is_complex<T>)
            return {v[2 * i], v[2 * i + 1]};
        else
            return v[i];
    }
    static Vector product(Vector v, T factor)
    {
        if constexpr (is_complex<T>)
            return v * factor.real() + turned(v) * factor.imag();
        else
            return v * factor;
    }
    // Element by element.
    static Vector product(Vector v, Vector factors)
    {
        if constexpr (is_complex<T>) {
            const Vector reals = rearranged<[](int i) { return i & ~1; }>(factors);
            const Vector imaginaries = rearranged<[](int i) { return i | 1; }>(factors);
            return v * reals + turned(v) * imaginaries;
        } else {
            return v * factors;
        }
    }
};

// So many zeros stand behind the last row of each column, since the loops may run over them: as zeros they
// stay out of searches and sums.
template <class T> constexpr i64 slack = 64 / i64(sizeof(T));

// The distance between columns, an odd number of cache lines.
template <class T> constexpr i64 ld = limit + slack<T>;

// A matrix in local memory. The elements start without a value.
template <class T, i64 columns = limit> class Matrix {
public:
    T* data() { return elements_.data(); }
    T* column(i64 j) { return data() + j * ld<T>; }
    T& operator()(i64 i, i64 j) { return column(j)[i]; }

    void load(i64 m, i64 n, const T* a, i64 lda)
    {
        for (i64 j = 0; j < n; ++j) {
            std::copy_n(a + j * lda, m, column(j));
            clear_end(m, j);
        }
    }
    // Takes the conjugate transpose, or the plain one.
    void load_transposed(bool conjugated, i64 m, i64 n, const T* a, i64 lda)
    {
        for (i64 j = 0; j < n; ++j) {
            for (i64 i = 0; i < m; ++i) (*this)(i, j) = conjugated ? conjugate(a[j + i * lda]) : a[j + i * lda];
            clear_end(m, j);
        }
    }
    void store(i64 m, i64 n, T* a, i64 lda)
    {
        for (i64 j = 0; j < n; ++j) std::copy_n(column(j), m, a + j * lda);
    }

    // To be called for each column of m rows that is filled by hand.
    void clear_end(i64 m, i64 j) { std::fill_n(column(j) + m, slack<T>, T(0)); }

private:
    Scratch<T, ld<T> * columns> elements_;
};

// C -= A * B for a tile of C, `high` vectors high and `wide` columns wide. Complex sums keep the products
// with imaginary parts apart and turn them by i at the end. The products are summed up first, as in pivots.cpp.
template <class T, int high, int wide> void subtract_tile(i64 k, const T* a, const T* b, T* c)
{
    using L = Lanes<T>;
    typename L::Vector sum[wide][high] = {}, imaginary[wide][high] = {};
    const auto each = [](const auto& f) { unrolled<wide>([&](int j) { unrolled<high>([&](int v) { f(j, v); }); }); };
    for (i64 p = 0; p < k; ++p) {
        typename L::Vector column[high];
        unrolled<high>([&](int v) { column[v] = L::load(a + p * ld<T> + v * L::count); });
        each([&](int j, int v) {
            if constexpr (is_complex<T>) {
                sum[j][v] += column[v] * b[p + j * ld<T>].real();
                imaginary[j][v] += column[v] * b[p + j * ld<T>].imag();
            } else {
                sum[j][v] += column[v] * b[p + j * ld<T>];
            }
        });
    }
    each([&](int j, int v) {
        if constexpr (is_complex<T>) sum[j][v] += L::turned(imaginary[j][v]);
        T* const to = c + j * ld<T> + v * L::count;
        L::store(to, L::load(to) - sum[j][v]);
    });
}

template <class T, int wide> void subtract_columns(i64 m, i64 k, const T* a, const T* b, T* c)
{
    constexpr int high = (is_complex<T> ? 4 : 8) / wide, step = high * Lanes<T>::count;
    i64 i = 0;
    for (; i + step <= m; i += step) subtract_tile<T, high, wide>(k, a + i, b, c + i);
    for (; i < m; i += Lanes<T>::count) subtract_tile<T, 1, wide>(k, a + i, b, c + i);
}

// C -= A * B, where A has m rows and B n columns.
template <class T> void subtract_product(i64 m, i64 n, i64 k, const T* a, const T* b, T* c)
{
    constexpr int widest = is_complex<T> ? 2 : 4;
    i64 j = 0;
    for (; j + widest <= n; j += widest) subtract_columns<T, widest>(m, k, a, b + j * ld<T>, c + j * ld<T>);
    for (; j < n; ++j) subtract_columns<T, 1>(m, k, a, b + j * ld<T>, c + j * ld<T>);
}

}  // namespace vok::core::small
