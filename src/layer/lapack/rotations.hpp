// Sequences of plane rotations, the exported lasr3. The lines that they don't mix are shared among the threads: the
// columns when rows are turned, and the rows when columns are.
#pragma once

#include <vok/core_lapack.h>
#include <vok/core_service.h>
#include <vok/service.h>

#include <atomic>

#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/names.hpp"
#include "common/split.hpp"
#include "core/lapack/no_kernel.hpp"
#include "core/lapack/rotation_strips.hpp"
#include "core/lapack/rotation_windows.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

// A few sequences are done before their matrix would be packed.
constexpr i64 packed_from = 4;
// So many elements of each line go through the windows together, at the most.
constexpr i64 window_piece = 512;

template <class T> struct RotationCall {
    char side, pivot, direct;
    i64 m, n, k;
    const T* cs;  // column 2j holds the cosines of sequence j and column 2j + 1 its sines
    i64 ldcs;
    T* a;
    i64 lda;

    bool turns_rows() const { return blas::is(side, 'L'); }
    i64 lines() const { return turns_rows() ? m : n; }
    i64 length() const { return turns_rows() ? n : m; }
    bool packs() const { return blas::is(pivot, 'V') && k >= packed_from; }
    // On one thread.
    double nanoseconds() const
    {
        const double rotations_per_nanosecond = packs() ? 5 : 1;
        return double(k) * double(lines()) * double(length()) / rotations_per_nanosecond;
    }
    T* at(i64 element) const { return a + element * (turns_rows() ? lda : 1); }

    // Turns the lines from element `first` to `end`, one sequence after the other.
    void apply(i64 first, i64 end) const
    {
        for (i64 j = 0; j < k; ++j)
            core::lasr(side, pivot, direct, turns_rows() ? m : end - first, turns_rows() ? end - first : n,
                       cs + 2 * j * ldcs, cs + (2 * j + 1) * ldcs, at(first), lda);
    }

    // The same by strips of every line, which are packed and take several sequences at once. False when
    // there is no memory for them; nothing has happened then.
    bool apply_packed(i64 first, i64 end) const
    {
        const Buffer<T> strip(lines() * core::rotation_strip<T>);
        if (!strip) return false;
        core::turn_strips(core::RotationSequences<T>(blas::is(direct, 'F'), lines(), k, cs, ldcs), turns_rows(),
                          lines(), end - first, at(first), lda, strip.data());
        return true;
    }
};

// The zeros in a window's block would spread an infinity as NaNs to lines that no rotation brings it to.
template <class T> bool all_finite(const RotationCall<T>& call, i64 threads)
{
    std::atomic<bool> finite = true;
    const i64 pieces = std::min(call.n, threads);
    run_parallel(pieces, [&](i64 piece) {
        const Slice columns = slice_even(call.n, pieces, piece);
        for (i64 j = columns.first; j < columns.first + columns.size; ++j)
            if (!std::isfinite(core::asum(call.m, call.a + j * call.lda, 1))) finite = false;
    });
    return finite;
}

// Applies the sequences by matrix products. False when there is no memory; nothing has happened then.
template <class T> bool apply_by_windows(const RotationCall<T>& call, i64 threads)
{
    const core::RotationWindows<T> windows(blas::is(call.direct, 'F'), call.lines(), call.k, call.cs, call.ldcs);
    const i64 pieces = threads * ceil_div(call.length(), threads * window_piece);
    const i64 room = windows.room_for_carry(ceil_div(call.length(), pieces));
    const Buffer<T> blocks(windows.room_for_blocks()), carries(threads * room);
    if (!blocks || !carries) return false;
    run_parallel(windows.count(), threads, [&](i64 window) { windows.build(window, blocks.data()); });
    run_parallel(pieces, threads, [&](i64 piece, i64 runner) {
        const Slice share = slice_even(call.length(), pieces, piece);
        if (share.size > 0)
            windows.apply(blocks.data(), {call.turns_rows(), share.size, call.at(share.first), call.lda},
                          &carries[runner * room]);
    });
    return true;
}

template <class T> void apply_by_strips(const RotationCall<T>& call, i64 threads)
{
    constexpr i64 width = core::rotation_strip<T>;
    const i64 strips = ceil_div(call.length(), width);
    const i64 pieces = pieces_lasting(call.nanoseconds(), strips, threads);
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(strips, pieces, piece);
        const i64 first = share.first * width, end = std::min(call.length(), first + share.size * width);
        if (!call.packs() || !call.apply_packed(first, end)) call.apply(first, end);
    });
}

// k times LAPACK's lasr. The caller's workspace isn't needed.
template <class T>
void lasr3(char side, char pivot, char direct, i64 m, i64 n, i64 k, const T* cs, i64 ldcs, T* a, i64 lda, T*,
           const void*, const void*)
{
    const RotationCall<T> call{side, pivot, direct, m, n, k, cs, ldcs, a, lda};
    if (call.lines() < 2 || call.length() < 1 || k < 1) return;
    const bool known = (blas::is(side, 'L') || blas::is(side, 'R')) &&
                       (blas::is(pivot, 'V') || blas::is(pivot, 'T') || blas::is(pivot, 'B')) &&
                       (blas::is(direct, 'F') || blas::is(direct, 'B'));
    if (!known || lda < m) return core::lasr(side, pivot, direct, m, n, cs, cs, a, lda);  // reports what is wrong

    const Crew crew(pieces_for(call.length(), core::rotation_strip<T>, vok_serv_get_max_threads()), call.nanoseconds());
    const i64 threads = crew.threads();
    if (!blas::is(pivot, 'V') || !core::rotation_windows_pay(call.length(), k) || !all_finite(call, threads))
        return apply_by_strips(call, threads);
    const i64 groups = ceil_div(k, core::most_sequences_in_window);
    for (i64 group = 0; group < groups; ++group) {
        const Slice sequences = slice_even(k, groups, group);
        const RotationCall<T> part{side, pivot, direct, m, n, sequences.size, cs + 2 * sequences.first * ldcs,
                                   ldcs, a,     lda};
        if (!apply_by_windows(part, threads)) apply_by_strips(part, threads);
    }
}

template <class T> void lasr3_csd(char, char, char, i64, i64, i64, const T*, i64, T*, i64, T*, const void*, const void*)
{
    core::report_no_kernel(blas::routine_name<T>("LASR3_CSD"));
}

}  // namespace vok::lapack
