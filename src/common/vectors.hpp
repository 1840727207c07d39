// Code that is written once for vector registers of any length, and compiled for each that a processor may have.
#pragma once

#include <vok/core_service.h>

#include <type_traits>
#include <utility>

// The attribute of a kernel that has all that it calls compiled into it. With the sanitizers that takes five times as
// long to compile, and shows them nothing new.
#ifdef __SANITIZE_ADDRESS__
#    define VOK_FLATTEN
#else
#    define VOK_FLATTEN gnu::flatten
#endif

// No vector is passed between code for different processors: all that takes one is inlined.
#pragma GCC diagnostic ignored "-Wpsabi"

namespace vok {

template <class R, int lanes> struct VectorOf {
    typedef R type [[gnu::vector_size(lanes * sizeof(R))]];
};
template <class R> struct VectorOf<R, 1> {
    using type = R;
};

// Lane i of the result is lane place(i) of v.
template <auto place, class V> [[gnu::always_inline]] inline V rearranged(V v)
{
    return [&]<int... lane>(std::integer_sequence<int, lane...>) __attribute__((always_inline))
    {
        return V(__builtin_shufflevector(v, v, place(lane)...));
    }
    (std::make_integer_sequence<int, int(sizeof(V) / sizeof(v[0]))>());
}

// Neighbours change places, as the real and imaginary parts of complex numbers.
template <class V> [[gnu::always_inline]] inline V crossed(V v)
{
    return rearranged<[](int lane) { return lane ^ 1; }>(v);
}

// Calls f(0), f(1) ... in straight code, so that arrays of vectors stay in registers.
template <int count, class F> [[gnu::always_inline]] inline void unrolled(const F& f)
{
#pragma GCC unroll 8
    for (int i = 0; i < count; ++i) f(i);
}

template <class Body> [[VOK_FLATTEN, gnu::noinline]] void with_narrow_vectors(const Body& body)
{
    body(std::integral_constant<int, 32>());
}

template <class Body>
[[VOK_FLATTEN, gnu::target("avx512f,avx512vl,avx512dq,prefer-vector-width=512")]] void with_wide_vectors(
    const Body& body)
{
    body(std::integral_constant<int, 64>());
}

inline int widest_vector_bytes()
{
    if (vok_serv_get_vector_size() == 64) return 64;
    return 32;
}

// Calls body(bytes) for vectors of so many bytes, which the processor must have. Where they are wider than those of
// the rest of the library, it is compiled for them with all that it calls.
template <int bytes, class Body> void with_vectors_of(const Body& body)
{
    if constexpr (bytes == 64)
        with_wide_vectors(body);
    else
        body(std::integral_constant<int, bytes>());
}

// The same for the processor's widest vectors; their size is a constant.
template <class Body> void with_widest_vectors(const Body& body)
{
    widest_vector_bytes() == 64 ? with_vectors_of<64>(body) : with_narrow_vectors(body);
}

}  // namespace vok
