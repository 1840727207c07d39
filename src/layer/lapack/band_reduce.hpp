// Band matrices to tridiagonal form, without the transformation: the exported sbrdbn and hbrdbn.
//
// Sweep i clears column i with a reflector and chases the bulge that this pushes out of the band down to
// the last row, in steps of kd rows. Sweep i + 1 may follow two steps behind, so step j of sweep i stands
// at the place p = j + 2i: it waits only for (i, p - 1) and (i - 1, p). Tiles of neighbouring sweeps and
// places have the same two predecessors, and are what the threads work on.
#pragma once

#include <vok/service.h>

#include <oneapi/tbb/concurrent_queue.h>

#include <algorithm>
#include <atomic>
#include <new>

#include "common/array.hpp"
#include "common/buffer.hpp"
#include "common/letters.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "core/lapack/eigen_bulge.hpp"
#include "layer/lapack/work_size.hpp"
#include "layer/parallel/crew.hpp"

namespace vok::lapack {

template <class T> class BandReduction {
    using R = Real<T>;

    // A real matrix is done once one subdiagonal entry is left; in a complex one that has a phase to lose.
    static constexpr i64 rows_left = is_complex<T> ? 1 : 2;

    // Measured: tiles grow up to three sweeps as long as they touch no more values than this. Larger ones
    // leave too few that can run at the same time.
    static constexpr i64 values_in_tile = 2048, most_sweeps = 3;

    // With fewer steps in a sweep, threads lose more by fetching each other's blocks than they gain.
    static constexpr i64 shared_from = 20;

public:
    BandReduction(const core::Band<T>& band, R* d, R* e, i64 most_threads)
        : band_(band), d_(d), e_(e), sweeps_(band.n - rows_left)
    {
        if (sweeps_ < 1) return;
        while (height_ < most_sweeps && 2 * (height_ + 1) * (height_ + 1) * band.kd * band.kd <= values_in_tile)
            ++height_;
        tile_rows_ = ceil_div(sweeps_, height_);
        for (i64 row = 0; row < tile_rows_; ++row) longest_ = std::max(longest_, last_place(row) - row + 1);
        // So many tiles can run at the same time.
        const i64 steps = steps_of(0), side_by_side = (steps + 2 * height_) / (4 * height_);
        if (steps >= shared_from) threads_ = std::clamp<i64>(side_by_side, 1, most_threads);
        scratch_ = Buffer<T>(threads_ * scratch_size(), 128);
        waits_ = Buffer<uint8_t>(tile_rows_ * longest_);
    }

    bool has_memory() const { return sweeps_ < 1 || (scratch_ && waits_); }

    void run()
    {
        if (runners_for(threads_) > 1) return run_tiles();
        for (i64 row = 0; row < tile_rows_; ++row)
            for (i64 place = row; place <= last_place(row); ++place) work_on({row, place}, scratch_.data());
    }

private:
    // `height` sweeps, and twice as many places. Row r starts at place r.
    struct Tile {
        i64 row, place;
    };

    i64 steps_of(i64 sweep) const { return (band_.n - 2 - sweep) / band_.kd + 1; }
    i64 sweeps_end(i64 row) const { return std::min((row + 1) * height_, sweeps_); }
    i64 last_place(i64 row) const
    {
        // Reaching to where the next row starts, so that each of its tiles follows one of this row.
        const i64 sweep = sweeps_end(row) - 1;
        return std::max((2 * sweep + steps_of(sweep) - 1) / (2 * height_), row + 1);
    }

    // Up to four vectors, rounded up to whole cache lines.
    i64 scratch_size() const { return ceil_div(4 * band_.kd, 64) * 64; }

    void work_on(Tile tile, T* own) const
    {
        for (i64 sweep = tile.row * height_; sweep < sweeps_end(tile.row); ++sweep) {
            const i64 start = 2 * (tile.place * height_ - sweep);
            const i64 end = std::min(start + 2 * height_, steps_of(sweep));
            for (i64 step = std::max<i64>(start, 0); step < end; ++step) {
                const i64 first = sweep + 1 + step * band_.kd;
                T tau;
                band_.push_bulge(first, step == 0 ? sweep : first - band_.kd, own, &tau, own + band_.kd,
                                 is_complex<T> ? own + 2 * band_.kd : nullptr);
                if (step > 0) continue;
                d_[sweep] = std::real(band_.entry(sweep, sweep));
                e_[sweep] = std::real(band_.entry(sweep + 1, sweep));
            }
        }
    }

    void run_tiles() const
    {
        // How many of its predecessors each tile still waits for.
        for (i64 row = 0; row < tile_rows_; ++row)
            for (i64 i = 0; i < longest_; ++i)
                waits_[row * longest_ + i] = uint8_t((i > 0) + (row > 0 && row + i <= last_place(row - 1)));
        const auto becomes_ready = [&](Tile tile) {
            if (tile.row == tile_rows_ || tile.place < tile.row || tile.place > last_place(tile.row)) return false;
            return std::atomic_ref(waits_[tile.row * longest_ + tile.place - tile.row]).fetch_sub(1) == 1;
        };
        tbb::concurrent_queue<Tile> ready;
        ready.push({0, 0});
        run_on_demand(threads_, [&](Reserve& reserve, i64 runner) {
            for (Tile tile; ready.try_pop(tile);)
                for (bool more = true; more;) {
                    work_on(tile, &scratch_[runner * scratch_size()]);
                    const Tile next{tile.row, tile.place + 1}, below{tile.row + 1, tile.place};
                    const bool next_ready = becomes_ready(next), below_ready = becomes_ready(below);
                    if (next_ready && below_ready) {
                        ready.push(below);
                        reserve.call(1);
                    }
                    more = next_ready || below_ready;
                    tile = next_ready ? next : below;
                }
        });
    }

    const core::Band<T> band_;
    R *const d_, *const e_;
    const i64 sweeps_;
    i64 height_ = 1, tile_rows_ = 0, longest_ = 0, threads_ = 1;
    Buffer<T> scratch_;
    Buffer<uint8_t> waits_;
};

// Entry (i, j) of a stored upper triangle becomes entry (j, i) of a lower one in the same place. For complex
// values that is the conjugate matrix, which has the same real tridiagonal form.
template <class T> void turn_upper_into_lower(i64 n, i64 kd, T* ab, i64 ldab)
{
    // Diagonal k lies in row 2 kd - 1 - k and goes to row k. Only the last two lie in each other's way.
    for (i64 j = 0; j < n; ++j) {
        T* const column = ab + j * ldab;
        for (i64 k = 0; k < kd - 1 && j + k < n; ++k) column[k] = column[2 * kd - 1 - k + k * ldab];
        const T outermost = column[kd - 1];
        if (j + kd - 1 < n) column[kd - 1] = column[kd + (kd - 1) * ldab];
        if (j >= kd) column[kd - kd * ldab] = outermost;
    }
}

// The size that callers plan for: a counter for each step, and a page-aligned vector for each thread. The
// reduction takes its memory itself and needs none of theirs.
template <class T> i64 band_work_size(i64 n, i64 kd, i64 threads)
{
    const i64 sweeps = std::max<i64>(n - (is_complex<T> ? 1 : 2), 0), steps = kd < 2 ? 0 : (n - 2) / kd + 1;
    const i64 counters = ceil_div(sweeps * steps, 64) * 64;
    const i64 vector = ceil_div(kd * i64(sizeof(T)), 4096) * 4096;
    constexpr i64 alignment = 4096 + 2 * 64;
    return (counters + vector * threads + alignment) / i64(sizeof(T)) + 1;
}

// Up to this width the core's plane rotations are faster than reflectors, even on many threads.
constexpr i64 widest_rotated_band = 5;

// 0, or minus the position of the first wrong argument.
inline i64 band_check(char uplo, i64 n, i64 kd, i64 ldab, i64 lwork)
{
    if (!blas::is(uplo, 'U') && !blas::is(uplo, 'L')) return -1;
    if (n < 0) return -2;
    if (kd < 0) return -3;
    if (ldab < 2 * kd) return -5;
    if (lwork != -1 && kd >= 2 && lwork < 1) return -9;
    return 0;
}

template <class T> void copy_tridiagonal(bool upper, i64 n, i64 kd, const T* ab, i64 ldab, Real<T>* d, Real<T>* e)
{
    const T *const diagonal = ab + (upper ? kd : 0), *const beside = ab + (upper ? ldab : 1);
    for (i64 j = 0; j < n; ++j) d[j] = std::real(diagonal[j * ldab]);
    for (i64 j = 0; j < n - 1; ++j) {
        // Taking the phase off an entry is a unitary similarity.
        const T entry = kd == 0 ? T(0) : beside[j * ldab];
        e[j] = std::imag(entry) == 0 ? std::real(entry) : std::abs(entry);
    }
}

// How long the reduction by reflectors takes on one thread.
template <class T> double band_nanoseconds(i64 n, i64 kd)
{
    return double(n) * double(n) * (10 + double(kd) / 4) * (is_complex<T> ? 2 : 1);
}

// False when there is no memory for the work.
template <class T> bool reduce_by_rotations(char uplo, i64 n, i64 kd, T* ab, i64 ldab, Real<T>* d, Real<T>* e)
{
    const Buffer<T> scratch(n, 128);
    if (!scratch) return false;
    T* const stored = ab + (blas::is(uplo, 'U') ? kd - 1 : 0);
    i64 ignored;
    core::sbtrd('N', uplo, n, kd, stored, ldab, d, e, static_cast<T*>(nullptr), 1, scratch.data(), &ignored);
    return true;
}

template <class T>
bool reduce_by_reflectors(char uplo, i64 n, i64 kd, T* ab, i64 ldab, Real<T>* d, Real<T>* e, i64 threads)
{
    const core::Band<T> band(ab, ldab - 1, n, kd);
    const Crew crew(threads, band_nanoseconds<T>(n, kd));
    BandReduction<T> reduction(band, d, e, crew.threads());
    if (!reduction.has_memory()) return false;
    if (blas::is(uplo, 'U')) turn_upper_into_lower(n, kd, ab, ldab);
    if (n > kd) core::laset('A', kd - 1, n - kd, T(0), T(0), ab + kd + 1, ldab);
    reduction.run();

    // What no sweep has reached.
    if (!is_complex<T> && n > 1) {
        d[n - 2] = std::real(band.entry(n - 2, n - 2));
        e[n - 2] = std::real(band.entry(n - 1, n - 2));
    }
    d[n - 1] = std::real(band.entry(n - 1, n - 1));
    return true;
}

template <class T>
void sbrdbn(char uplo, i64 n, i64 kd, T* ab, i64 ldab, Real<T>* d, Real<T>* e, T* work, i64 lwork, i64* info)
{
    *info = band_check(uplo, n, kd, ldab, lwork);
    if (*info != 0) return;
    const i64 threads = vok_serv_get_max_threads();
    work[0] = work_size<T>(band_work_size<T>(n, kd, threads));
    if (lwork == -1 || n == 0) return;
    if (kd < 2) return copy_tridiagonal(blas::is(uplo, 'U'), n, kd, ab, ldab, d, e);
    bool done = false;
    try {
        done = kd <= widest_rotated_band ? reduce_by_rotations(uplo, n, kd, ab, ldab, d, e)
                                         : reduce_by_reflectors(uplo, n, kd, ab, ldab, d, e, threads);
    } catch (const NoMemory&) {
        // No memory for the tasks.
    }
    if (!done) *info = -100;
}

}  // namespace vok::lapack
