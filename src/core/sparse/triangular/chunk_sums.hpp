// The sums of the rows of a chunk, in vector registers. A place that a slice's mask leaves out takes no part,
// whatever the vector holds there: that may be NaN, not yet solved, or outside the array.
#pragma once

#include <immintrin.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "common/scalar.hpp"
#include "common/vectors.hpp"

namespace vok::sparse {

template <class T, int rows> class ChunkSums {
    using R = Real<T>;
    using Word = std::conditional_t<sizeof(R) == 8, i64, i32>;
    static constexpr int bytes = std::min<int>(32, rows * sizeof(T));
    static constexpr int parts = sizeof(T) / sizeof(R), length = bytes / sizeof(R), vectors = rows * parts / length;
    typedef R Vector [[gnu::vector_size(bytes)]];
    typedef Word Mask [[gnu::vector_size(bytes)]];

public:
    // Row i gains values[i] * x[i].
    [[gnu::always_inline]] void add_diagonal(const T* values, unsigned mask, const T* x)
    {
        for (int v = 0; v < vectors; ++v) add(v, values, load_where(places(mask, v), numbers(x) + v * length));
    }

    // Row i gains values[i] * x[columns[i]]. Single loads are faster than gather instructions.
    template <class I>
    [[gnu::always_inline]] void add_gathered(const T* values, unsigned mask, const T* x, const I* columns)
    {
        for (int v = 0; v < vectors; ++v) {
            const auto number = [&](int i) { return numbers(x + columns[(v * length + i) / parts])[i % parts]; };
            add(v, values, Vector(Mask(make<R>(number)) & places(mask, v)));
        }
    }

    [[gnu::always_inline]] T operator[](i64 row) const
    {
        const auto at = [](const Vector* sums, i64 i) { return reinterpret_cast<const R*>(sums)[i]; };
        if constexpr (is_complex<T>)
            return {at(straight_, 2 * row) - at(straight_, 2 * row + 1),
                    at(crossed_, 2 * row) + at(crossed_, 2 * row + 1)};
        else
            return at(straight_, row);
    }

private:
    static const R* numbers(const T* x) { return reinterpret_cast<const R*>(x); }

    // The vector of element(0), element(1), ...
    template <class X, class Element> [[gnu::always_inline]] static auto make(const Element& element)
    {
        typedef X Result [[gnu::vector_size(bytes)]];
        return [&]<int... i>(std::integer_sequence<int, i...>) { return Result{X(element(i))...}; }
        (std::make_integer_sequence<int, length>());
    }

    [[gnu::always_inline]] static Mask places(unsigned mask, int v)
    {
        const Mask bits = make<Word>([&](int i) { return 1 << (v * length + i) / parts; });
        return (bits & Word(mask)) == bits;
    }

    [[gnu::always_inline]] static Vector load_where(Mask wanted, const R* x)
    {
        if constexpr (sizeof(R) == 8)
            return _mm256_maskload_pd(x, __m256i(wanted));
        else if constexpr (bytes == 32)
            return _mm256_maskload_ps(x, __m256i(wanted));
        else
            return _mm_maskload_ps(x, __m128i(wanted));
    }

    [[gnu::always_inline]] void add(int v, const T* values, Vector x)
    {
        Vector factors;
        std::memcpy(&factors, numbers(values) + v * length, bytes);
        straight_[v] += factors * x;
        if constexpr (is_complex<T>) crossed_[v] += factors * crossed(x);
    }

    // Of complex numbers: the products of like parts, and those of unlike parts.
    Vector straight_[vectors] = {}, crossed_[vectors] = {};
};

}  // namespace vok::sparse
