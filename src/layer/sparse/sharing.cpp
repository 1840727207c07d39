/*
 * Cuts a product into pieces of about equal work and runs them on several threads, in portions
 * small enough for a kernel call. MatrixLines::pieces sets the number from the estimated time, and
 * share_product has each piece find its lines, multiply them and, where asked, keep a partial dot
 * product in a slot of its own. Large results go through a tile on the worker's stack and are
 * written past the cache. The partial sums are added once the pieces are done.
 */
#include "layer/sparse/sharing.hpp"

#include <immintrin.h>

#include <array>
#include <numeric>

#include "common/split.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/sparse/dot.hpp"

namespace vok::sparse {

namespace {

// Products follow each other closely, so that the workers are awake and even a short piece pays. Long ones are cut
// finer, for cores of different speed.
constexpr double least_piece = 2.5e3, full_piece = 50e3;  // nanoseconds
constexpr i64 most_pieces = 512;

// A result that wouldn't stay in the cache is written past it, which saves reading it first. It passes through a
// tile of this size.
constexpr i64 least_streamed_bytes = 16 << 20, tile_bytes = 4096;

// The streaming store needs a 16-byte aligned target, so plain copies handle the ends. With a
// target 8 bytes past a boundary and 40 bytes to write, 8 are copied first and two units of 16
// follow.
void stream(const void* tile, i64 bytes, void* result)
{
    const char* const from = static_cast<const char*>(tile);
    char* const to = static_cast<char*>(result);
    constexpr i64 unit = sizeof(__m128i);
    i64 done = std::min<i64>(-reinterpret_cast<uintptr_t>(to) % unit, bytes);
    if (done > 0) std::memcpy(to, from, size_t(done));
    for (; done + unit <= bytes; done += unit)
        _mm_stream_si128(reinterpret_cast<__m128i*>(to + done),
                         _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + done)));
    if (done < bytes) std::memcpy(to + done, from + done, size_t(bytes - done));
}

// Streaming stores are weakly ordered; the fence makes them visible before whatever the thread
// stores next.
void finish_streaming() { _mm_sfence(); }

// A tile replaces what was in the result, hence beta 0, and is copied out as one run, hence rows
// without gaps. A line must fit in the tile. A vector of doubles is streamed from 2097152 rows on.
template <class T> bool is_streamed(const MatrixLines& lines, const Operands<T>& to)
{
    const i64 row_bytes = to.n * i64(sizeof(T));
    return to.beta == T(0) && (to.are_vectors() || (to.by_rows && to.ldc == to.n)) &&
           row_bytes * lines.height <= tile_bytes && row_bytes * lines.rows >= least_streamed_bytes;
}

}  // namespace

i64 MatrixLines::pieces() const
{
    // With 8 threads, 10000 ns give min(4, 8) = 4 pieces, and 1000000 ns give 2 rounds, so 16
    // pieces, if there are as many lines.
    if (nanoseconds < 2 * least_piece) return 1;
    const i64 threads = threads_to_cut_for();
    if (threads == 1) return 1;
    const i64 rounds = i64(std::clamp(nanoseconds / (full_piece * double(threads)), 1.0, 4.0));
    return std::min({i64(nanoseconds / least_piece), rounds * threads, count, most_pieces});
}

template <class T>
void share_product(const MatrixLines& lines, FunctionRef<i64(i64)> work_before,
                   FunctionRef<void(i64, i64, const Operands<T>&)> multiply, const Operands<T>& to, T* dot)
{
    const i64 pieces = lines.pieces(), row_bytes = to.n * i64(sizeof(T));
    const bool streamed = is_streamed(lines, to);
    // The division by row_bytes is reached only when streaming, which rules out 0. Rows of 32
    // bytes in lines of 3 give 128 / 3 = 42 lines a step.
    const i64 step = std::max<i64>(
        (streamed ? std::min(tile_bytes / row_bytes, rows_of_portion) : rows_of_portion) / lines.height, 1);
    std::array<Real<T>, most_pieces> sums[2];  // real and imaginary parts: complex numbers would all be set to 0 first
    run_parallel(pieces, [&](i64 piece) {
        alignas(64) Real<T> tile[tile_bytes / sizeof(Real<T>)];
        Operands<T> part = to;
        T sum = 0;
        const i64 end = lines.first_of(piece + 1, pieces, work_before);
        for (i64 first = lines.first_of(piece, pieces, work_before); first < end; first += step) {
            const i64 last = std::min(first + step, end), top = first * lines.height;
            const i64 rows = std::min(last * lines.height, lines.rows) - top;
            T* const result = to.c + top * to.row_step();
            part.c = streamed ? reinterpret_cast<T*>(tile) : result;
            multiply(first, last, part);
            // The dot product reads the tile before it is streamed, while the numbers are still in
            // the cache.
            if (dot) sum += dot_product(rows, to.b + top, part.c);
            if (streamed) stream(tile, rows * row_bytes, result);
        }
        // A fence orders just the stores of its own thread, so each piece needs one before it
        // ends.
        if (streamed) finish_streaming();
        if (!dot) return;
        sums[0][size_t(piece)] = std::real(sum);
        sums[1][size_t(piece)] = std::imag(sum);
    });
    if (!dot) return;
    // A complex number may be accessed as an array of its two parts. Adding by piece keeps the sum
    // independent of which thread ends first.
    Real<T>* const parts = reinterpret_cast<Real<T>*>(dot);
    for (int k = 0; k < 1 + is_complex<T>; ++k)
        parts[k] = std::accumulate(sums[k].begin(), sums[k].begin() + pieces, Real<T>(0));
}

#define VOK_INSTANCE(T)                                                    \
    template void share_product(const MatrixLines&, FunctionRef<i64(i64)>, \
                                FunctionRef<void(i64, i64, const Operands<T>&)>, const Operands<T>&, T*);
VOK_INSTANCE(float)
VOK_INSTANCE(double)
VOK_INSTANCE(std::complex<float>)
VOK_INSTANCE(std::complex<double>)

}  // namespace vok::sparse
