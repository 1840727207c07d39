// The multiplication of two strips, written once for vectors of any length.
#include "core/blas/panels.hpp"

#include <immintrin.h>
#include <vok/core_service.h>

#include <atomic>

#include "core/testing.h"

namespace vok::core {
namespace {

// sum += x * factor
template <class Vector, class W> [[gnu::always_inline]] inline void add_product(Vector& sum, const Vector& x, W factor)
{
    sum += x * factor;
}

// The same for pairs of 16-bit integers. Sums of what lies beyond an operand may overflow: nobody reads them.
typedef i32 Pairs [[gnu::vector_size(32)]];
inline void add_product(Pairs& sum, const Pairs& x, i32 pair)
{
    sum = Pairs(_mm256_add_epi32(__m256i(sum), _mm256_madd_epi16(__m256i(x), _mm256_set1_epi32(pair))));
}
typedef i32 WidePairs [[gnu::vector_size(64)]];
[[gnu::target("avx512f,avx512bw")]] inline void add_product(WidePairs& sum, const WidePairs& x, i32 pair)
{
    sum = WidePairs(_mm512_add_epi32(__m512i(sum), _mm512_madd_epi16(__m512i(x), _mm512_set1_epi32(pair))));
}

// The sums stay in registers: `Vectors` vectors down, of the two that a strip of A has, and `Columns` columns across,
// of the `Width` that one of B has.
template <class W, int Bytes, int Vectors, int Width, int Columns>
[[gnu::always_inline]] inline void multiply_columns(i64 depth, const W* a, const W* b, W* sums)
{
    typedef W Vector [[gnu::vector_size(Bytes)]];
    typedef Vector Unaligned [[gnu::aligned(sizeof(W)), gnu::may_alias]];
    constexpr int lanes = Bytes / sizeof(W), in_strip = 2;
    static_assert(lanes * in_strip * Width <= most_sums);
    Vector sum[Columns][Vectors] = {};
    for (i64 l = 0; l < depth; ++l, a += lanes * in_strip, b += Width) {
        Vector x[Vectors];
        for (int v = 0; v < Vectors; ++v) x[v] = reinterpret_cast<const Unaligned*>(a)[v];
        for (int j = 0; j < Columns; ++j)
            for (int v = 0; v < Vectors; ++v) add_product(sum[j][v], x[v], b[j]);
    }
    for (int j = 0; j < Columns; ++j)
        for (int v = 0; v < Vectors; ++v) reinterpret_cast<Unaligned*>(sums)[j * in_strip + v] = sum[j][v];
}

// Narrow products would waste most of a whole strip.
template <class W, int Bytes, int Vectors, int Width>
[[gnu::always_inline]] inline void multiply_rows(i64 depth, const W* a, const W* b, i64 columns, W* sums)
{
    constexpr int third = Width / 3;
    if (columns <= third)
        multiply_columns<W, Bytes, Vectors, Width, third>(depth, a, b, sums);
    else if (columns <= 2 * third)
        multiply_columns<W, Bytes, Vectors, Width, 2 * third>(depth, a, b, sums);
    else
        multiply_columns<W, Bytes, Vectors, Width, Width>(depth, a, b, sums);
}

// And low ones half of it.
template <class W, int Bytes, int Width>
[[gnu::always_inline]] inline void multiply_strips(i64 depth, const W* a, const W* b, i64 rows, i64 columns, W* sums)
{
    if (rows <= i64(Bytes / sizeof(W)))
        multiply_rows<W, Bytes, 1, Width>(depth, a, b, columns, sums);
    else
        multiply_rows<W, Bytes, 2, Width>(depth, a, b, columns, sums);
}

template <class W> void multiply_narrow(i64 depth, const W* a, const W* b, i64 rows, i64 columns, W* sums)
{
    multiply_strips<W, 32, 6>(depth, a, b, rows, columns, sums);
}

template <class W>
[[gnu::target("avx512f,avx512bw")]] void multiply_wide(i64 depth, const W* a, const W* b, i64 rows, i64 columns,
                                                       W* sums)
{
    multiply_strips<W, 64, 12>(depth, a, b, rows, columns, sums);
}

std::atomic<bool> narrow_only = false;

template <class W> const PanelKernel<W>& kernel_of_processor()
{
    static const PanelKernel<W> narrow{64 / sizeof(W), 6, multiply_narrow<W>};
    static const PanelKernel<W> wide{128 / sizeof(W), 12, multiply_wide<W>};
    if (uses_wide_vectors()) return wide;
    return narrow;
}

}  // namespace

bool uses_wide_vectors()
{
#ifdef __clang__
    // It doesn't compile what a function calls for the function's processor.
    return false;
#endif
    return __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512vl") &&
           __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512bw") &&
           !narrow_only.load(std::memory_order_relaxed);
}

template <> const PanelKernel<float>& panel_kernel() { return kernel_of_processor<float>(); }
template <> const PanelKernel<double>& panel_kernel() { return kernel_of_processor<double>(); }
template <> const PanelKernel<i32>& panel_kernel() { return kernel_of_processor<i32>(); }

}  // namespace vok::core

extern "C" int32_t vok_serv_get_vector_size(void) { return vok::core::uses_wide_vectors() ? 64 : 32; }

extern "C" void vok_core_test_use_narrow_vectors(int32_t on) { vok::core::narrow_only = on; }
