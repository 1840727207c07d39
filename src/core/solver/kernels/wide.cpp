// The panel kernels for vectors of 64 bytes.
#ifndef __clang__
#    include <immintrin.h>

#    include <utility>

#    include "common/vectors.hpp"
#    include "core/solver/kernels/panel_kernels.hpp"

// Whatever other files share must be included above this line, or the linker might give them our copy of it.
#    pragma GCC target("avx512f,avx512vl,avx512dq,prefer-vector-width=512")

#    include "core/solver/kernels/table.hpp"

namespace vok::solver {
namespace {

template <class R> struct WideLanes {
    typedef R Vector [[gnu::vector_size(64), gnu::may_alias]];
    static constexpr int columns = 8;  // of a tile: its sums take 24 of the 32 registers

    static Vector load(const R* x) { return Vector(_mm512_loadu_ps(x)); }
    static void store(R* x, Vector v) { _mm512_storeu_ps(x, __m512(v)); }

    static __mmask16 first(i64 count) { return __mmask16((1u << count * sizeof(R) / 4) - 1); }
    static Vector load(const R* x, i64 count) { return Vector(_mm512_maskz_loadu_ps(first(count), x)); }
    static void store(R* x, Vector v, i64 count) { _mm512_mask_storeu_ps(x, first(count), __m512(v)); }
};

}  // namespace

constinit const AllPanelKernels wide_panel_kernels = kernel_table<WideLanes>();

}  // namespace vok::solver
#endif
