// The panel kernels for vectors of 32 bytes, which every processor has, and the choice among the kinds.
#include <immintrin.h>

#include <cstring>
#include <utility>

#include "core/blas/panels.hpp"
#include "core/solver/kernels/table.hpp"

namespace vok::solver {
namespace {

template <class R> struct NarrowLanes {
    typedef R Vector [[gnu::vector_size(32), gnu::may_alias]];
    static constexpr int lanes = 32 / sizeof(R);
    static constexpr int columns = 4;  // of a tile: its sums take 12 of the 16 registers

    static Vector load(const R* x)
    {
        Vector v;
        std::memcpy(&v, x, sizeof v);
        return v;
    }
    static void store(R* x, Vector v) { std::memcpy(x, &v, sizeof v); }

    static Vector load(const R* x, i64 count)
    {
        const __m256i words = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
        const __m256i mask = _mm256_cmpgt_epi32(_mm256_set1_epi32(int(count * sizeof(R) / 4)), words);
        return Vector(_mm256_maskload_ps(reinterpret_cast<const float*>(x), mask));
    }
    // A store under a mask is slower than this on many processors.
    static void store(R* x, Vector v, i64 count)
    {
        if (count == lanes) return store(x, v);
        for (int i = 0; i < lanes - 1; ++i)
            if (i < count) x[i] = v[i];
    }
};

}  // namespace
}  // namespace vok::solver

const void* vok_pds_panel_kernels()
{
    using namespace vok::solver;
#ifndef __clang__
    if (vok::core::uses_wide_vectors()) return &wide_panel_kernels;
#endif
    static constexpr AllPanelKernels narrow = kernel_table<NarrowLanes>();
    return &narrow;
}
