// The multipliers of an LU panel, packed once for all products of its step. A plain product packs them each time.
#pragma once

#include <vok/core_blocks.h>

#include <algorithm>

#include "common/buffer.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"

namespace vok::core {

template <class T> class PackedMultipliers {
public:
    // A product may begin at any multiple of so many rows.
    static constexpr i64 row_unit = 32;

    // Holds nothing.
    PackedMultipliers() = default;

    // Holds nothing either without memory, or when the core has no kernels for T that beat the plain product.
    PackedMultipliers(i64 m, i64 k, const T* a, i64 lda) : k_(k)
    {
        if (is_complex<T> || m < 1 || vok_blas_get_kernel_api_version() < 2 || !vok_blas_packing_pays()) return;
        (sizeof(T) == sizeof(float) ? vok_blas_sgemm_initialize_kernel_info
                                    : vok_blas_dgemm_initialize_kernel_info)(&kernels_);
        panel_ = Buffer<T>(ceil_div(m, kernels_.height) * kernels_.height * k);
        const vok_matrix_view source = view(a, m, k, lda);
        if (panel_) kernels_.pack_a(&one, &source, panel_.data());
    }

    // C -= A * B with m rows of A from `first` on. False when nothing is held or there is no memory; C is
    // untouched then.
    bool subtract_product(i64 first, i64 m, i64 n, const T* b, i64 ldb, T* c, i64 ldc) const
    {
        if (!panel_) return false;
        const Buffer<T> strips(ceil_div(n, kernels_.width) * kernels_.width * k_);
        if (!strips) return false;
        const vok_matrix_view source = view(b, k_, n, ldb);
        kernels_.pack_b(&one, &source, strips.data());
        // A block of A stays in the cache, and C is read down a few columns at a time.
        for (i64 i = 0; i < m; i += kernels_.rows)
            for (i64 j = 0; j < n; j += kernels_.width) {
                const i64 rows = std::min(kernels_.rows, m - i), columns = std::min(kernels_.width, n - j);
                const vok_matrix_view left = view(&panel_[(first + i) * k_], rows, k_, 0);
                const vok_matrix_view right = view(&strips[j * k_], k_, columns, 0);
                const vok_matrix_view result = view(c + i + j * ldc, rows, columns, ldc);
                kernels_.multiply(&minus_one, &left, &right, &one, &result);
            }
        return true;
    }

private:
    static constexpr T one = 1, minus_one = -1;

    static vok_matrix_view view(const T* first, i64 rows, i64 columns, i64 ld)
    {
        constexpr i32 as_stored = 1;
        return {const_cast<T*>(first), rows, columns, ld, {}, rows, sizeof(T), as_stored, nullptr, nullptr};
    }

    i64 k_ = 0;
    vok_block_kernels kernels_{};
    Buffer<T> panel_;
};

}  // namespace vok::core
