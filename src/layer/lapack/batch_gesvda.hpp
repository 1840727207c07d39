// Batched singular values. Errors stand in the first status only, and null pointers are among them.
#pragma once

#include "core/lapack/gesvda.hpp"
#include "layer/lapack/batch_factor.hpp"
#include "layer/lapack/work_size.hpp"

namespace vok::lapack {

// opts, or the defaults when one of them is out of range. The third one is free for later use.
struct GesvdaOptions {
    // These initial values are the defaults that remain when the constructor returns early.
    core::Keep keep = core::Keep::rank;
    bool vectors = true, rest = true;

    explicit GesvdaOptions(Integers opts)
    {
        constexpr i64 most[] = {2, 1, 1, 1};
        // All four values are tested before one is stored, so a single bad one discards the rest:
        // {0, 1, 0, 2} still computes vectors, although its second value is valid. opts must point
        // to four integers.
        for (i64 i = 0; i < 4; ++i)
            if (opts[i] < 0 || opts[i] > most[i]) return;
        keep = core::Keep(opts[0]);
        vectors = opts[1] == 0;
        rest = opts[3] == 1;
    }
};

template <class T>
void gesvda_batch_strided(const char* name, Integers opts, Results ranks, Integers m_in, Integers n_in, const T* a,
                          Integers lda, Integers stride_a, Real<T>* s, Integers stride_s, T* u, Integers ldu,
                          Integers stride_u, T* vt, Integers ldvt, Integers stride_vt, const Real<T>* tol, Real<T>* aux,
                          T* work, Integers lwork, Integers batch_in, Results info)
{
    constexpr i64 no_memory = 1, null_pointer = 4;
    // Without info there is nowhere to put a status, so the call ends silently.
    if (!info) return;
    info.set(0, 0);
    if (!m_in || !n_in || !lwork || !batch_in) return info.set(0, null_pointer);
    const i64 m = m_in[0], n = n_in[0], batch_size = batch_in[0], count = std::min(m, n);
    if (m == 0 || n == 0 || batch_size == 0) return;
    // Unlike StridedBatch::refuses, this writes the first status only. It reports the position as
    // well, which the returns for null pointers do not.
    const auto refuses = [&](std::initializer_list<Check> checks) {
        const i64 position = first_wrong(checks);
        if (position) {
            info.set(0, -position);
            StridedBatch::report(name, position);
        }
        return position != 0;
    };
    if (refuses({{m < 0, 3}, {n < 0, 4}, {batch_size < 0, 20}})) return;
    if (!opts || !work) return info.set(0, null_pointer);

    // The options are needed before the query, because the workspace depends on whether vectors
    // are wanted.
    const GesvdaOptions options(opts);
    i64 elements, total;
    if (__builtin_mul_overflow(m, n, &elements)) return info.set(0, no_memory);
    const i64 share = elements + core::gesvda_work<T>(options.vectors, m, n);
    const i64 real_share = core::gesvda_real_work<T>(m, n);
    if (__builtin_mul_overflow(share, batch_size, &total)) return info.set(0, no_memory);
    // The query is answered before the remaining pointers are looked at, so a caller may ask with
    // just the sizes, opts, work and lwork.
    if (lwork[0] == -1) {
        work[0] = work_size<T>(total);
        return;
    }
    // Declared out here so that the memory lasts until the batch has run. If the caller's
    // workspace is too short, the whole of it is replaced, not just the missing part.
    Buffer<T> own_work;
    if (lwork[0] < total) {
        own_work = Buffer<T>(total, 128);
        if (!own_work) return info.set(0, no_memory);
        work = own_work.data();
    }

    if (!ranks || !lda || !stride_a || !stride_s || !a || !s) return info.set(0, null_pointer);
    if (refuses({{lda[0] < std::max<i64>(1, m), 6}, {overlap(stride_a[0], lda[0], n), 7}, {stride_s[0] < count, 9}}))
        return;
    // U is m by m and VT n by n, and their arguments are examined only when vectors are wanted;
    // otherwise they may be null.
    if (options.vectors) {
        if (!ldu || !stride_u || !ldvt || !stride_vt || !u || !vt) return info.set(0, null_pointer);
        if (refuses({{ldu[0] < std::max<i64>(1, m), 11},
                     {overlap(stride_u[0], ldu[0], m), 12},
                     {ldvt[0] < std::max<i64>(1, n), 14},
                     {overlap(stride_vt[0], ldvt[0], n), 15}}))
            return;
    }
    if (options.rest && !aux) return info.set(0, null_pointer);
    const Buffer<Real<T>> real_work(batch_size * real_share, 128);
    if (!real_work) return info.set(0, no_memory);

    const Real<T> least = tol ? *tol : Real<T>(1e-8);
    const double products = 10 * double(m) * double(n) * double(count);
    StridedBatch(name, batch_size, info).run(duration<T>(products, 50 * double(count)), [&](i64 i) {
        i64 rank = ranks[i];
        // In this mode a rank out of range means all singular values: -1 for a 5 by 3 matrix
        // becomes 3. The other modes get the caller's number unchanged.
        if (options.keep == core::Keep::rank && (rank < 0 || rank > count)) rank = count;
        // The stride is read only when vectors are wanted, since its pointer may be null
        // otherwise. The same holds for ldu and ldvt below.
        const auto vectors = [&](T* first, const Integers& stride) {
            return options.vectors ? first + i * stride[0] : nullptr;
        };
        const i64 status = core::gesvda(options.keep, rank, m, n, a + i * stride_a[0], lda[0], s + i * stride_s[0],
                                        vectors(u, stride_u), options.vectors ? ldu[0] : 1, vectors(vt, stride_vt),
                                        options.vectors ? ldvt[0] : 1, least, options.rest ? aux + i : nullptr,
                                        work + i * share, share, &real_work[i * real_share]);
        // ranks is input and output: the caller sees the replaced rank too.
        ranks.set(i, rank);
        return status;
    });
}

}  // namespace vok::lapack
