// Real or complex numbers side by side in a vector register, for kernels that are written once for vectors of any
// length.
#pragma once

#include <vok/core_service.h>

#include <cstring>
#include <utility>

#include "common/scalar.hpp"

namespace vok::core::sparse {

template <class R, int lanes> struct VectorOf {
    typedef R type [[gnu::vector_size(lanes * sizeof(R))]];
};
template <class R> struct VectorOf<R, 1> {
    using type = R;
};

// Packs go by reference: by value, wide ones would be passed differently with and without wide registers.
template <class T, int count> class Pack {
    using R = Real<T>;
    static constexpr int lanes = count * (is_complex<T> ? 2 : 1);
    using Vector = typename VectorOf<R, lanes>::type;

public:
    void load(const T* from) { std::memcpy(&v_, from, sizeof(v_)); }
    void store(T* to) const { std::memcpy(static_cast<void*>(to), &v_, sizeof(v_)); }

    // Single loads: the processors' gather instructions are slower.
    template <class I> void gather(const T* from, const I* places)
    {
        [&]<int... lane>(std::integer_sequence<int, lane...>)
        {
            constexpr int parts = lanes / count;
            v_ = Vector{reinterpret_cast<const R*>(from + places[lane / parts])[lane % parts]...};
        }
        (std::make_integer_sequence<int, lanes>());
    }

    void add(const Pack& b) { v_ += b.v_; }

    void add_product(T a, const Pack& b)
    {
        if constexpr (is_complex<T>) {
            Vector turned;
            b.times_i(turned);
            v_ += a.real() * b.v_;
            v_ += a.imag() * turned;
        } else {
            v_ += a * b.v_;
        }
    }

    void add_product(const Pack& a, const Pack& b)
    {
        if constexpr (is_complex<T>) {
            Vector turned;
            b.times_i(turned);
            [&]<int... lane>(std::integer_sequence<int, lane...>)
            {
                v_ += __builtin_shufflevector(a.v_, a.v_, (lane & ~1)...) * b.v_;
                v_ += __builtin_shufflevector(a.v_, a.v_, (lane | 1)...) * turned;
            }
            (std::make_integer_sequence<int, lanes>());
        } else {
            v_ += a.v_ * b.v_;
        }
    }

    bool has_nan() const
    {
        R sum = 0, parts[lanes];
        std::memcpy(parts, &v_, sizeof(v_));
        for (const R part : parts) sum += std::abs(part);
        return std::isnan(sum);
    }

private:
    void times_i(Vector& result) const
    {
        [&]<int... lane>(std::integer_sequence<int, lane...>)
        {
            result = __builtin_shufflevector(v_, -v_, (lane % 2 ? lane - 1 : lanes + lane + 1)...);
        }
        (std::make_integer_sequence<int, lanes>());
    }

    Vector v_ = {};
};

template <class Body> [[gnu::flatten, gnu::noinline]] void with_narrow_vectors(const Body& body)
{
    body(std::integral_constant<int, 32>());
}

#ifdef __x86_64__
template <class Body>
[[gnu::flatten, gnu::target("avx512f,avx512vl,avx512dq,prefer-vector-width=512")]] void with_wide_vectors(
    const Body& body)
{
    body(std::integral_constant<int, 64>());
}
#endif

// Calls body(bytes), compiled with all that it calls for the processor's widest vectors; their size is a constant.
template <class Body> void with_widest_vectors(const Body& body)
{
#ifdef __x86_64__
    if (vok_serv_get_vector_size() == 64) return with_wide_vectors(body);
#endif
    with_narrow_vectors(body);
}

}  // namespace vok::core::sparse
