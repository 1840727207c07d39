// The first sweeps of a band matrix's reduction to tridiagonal form, the exported dsytrd_sb2st_block_rfg and
// zhetrd_hb2st_block_rfg. All reflectors are kept, so that the caller can apply them to eigenvectors later.
#pragma once

#include <algorithm>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "core/lapack/eigen_bulge.hpp"

namespace vok::lapack {

template <class T>
void band_sweeps(char uplo, i64 n, i64 kd, T* ab, i64 ldab, T* v, i64 ldv, T* tau, T* work, i64 lwork)
{
    if (lwork == -1) {
        work[0] = T(n);
        return;
    }
    // A real matrix is done once one subdiagonal entry is left; in a complex one that has a phase to lose.
    const i64 rows_left = is_complex<T> ? 1 : 2;
    for (i64 j = std::max<i64>(n - rows_left, 0); j < n; ++j) {
        std::fill_n(v + j * ldv, std::max<i64>(kd, 0), T(0));
        tau[j] = 0;
    }
    const i64 sweeps = std::min(kd, n - rows_left);
    if (sweeps < 1) return;

    // An upper triangle is read backwards from its last entry, and the vectors come out reversed.
    const bool upper = blas::is(uplo, 'U');
    const Buffer<T> turned(is_complex<T> ? 2 * kd : 0);
    const core::Band<T> band(upper ? ab + 2 * kd + (n - 1) * ldab : ab, ldab - 1, n, kd, upper);
    for (i64 sweep = 0; sweep < sweeps; ++sweep)
        for (i64 column = sweep, first = sweep + 1; first < n; column = first, first += kd) {
            // Reflector j, which acts on the rows from j + 1 on, has its vector in column j of v.
            T* const stored = v + (first - 1) * ldv;
            const i64 unused = std::max<i64>(kd - (n - first), 0);
            band.push_bulge(first, column, upper ? stored + unused : stored, tau + first - 1, work,
                            is_complex<T> ? turned.data() : nullptr);
            std::fill_n(upper ? stored : stored + kd - unused, unused, T(0));
        }
}

}  // namespace vok::lapack
