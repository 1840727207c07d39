// Packed operands: as ordinary matrices, and as panels that the multiplication reads in order.
#pragma once

#include "core/blas/low_precision.hpp"
#include "core/blas/packed_buffer.hpp"
#include "core/blas/products.hpp"

namespace vok::core {

// Multiplies by alpha where the elements have its type. The other products take their alpha when they are
// computed; their elements are copied.
template <class T, class Scalar> auto scaling_by(Scalar alpha)
{
    // Alpha is captured by value, so the function may outlive this call. For halves the product is
    // formed in float and rounded once, when it is stored.
    return [alpha](T x) {
        if constexpr (!std::is_same_v<T, Scalar>)
            return x;
        else if constexpr (std::is_same_v<T, vok_half>)
            return to_half(widen(alpha) * widen(x));
        else
            return alpha * x;
    };
}

// Writes op(src) column by column, so the copy is never transposed and its readers need no letter
// for it. A is m by k and B is k by n; ldp must be at least the number of rows.
template <class T, class Scalar>
void pack_plain(bool is_a, bool stored, i64 m, i64 n, i64 k, Scalar alpha, const T* src, i64 ld, T* dest, i64 ldp)
{
    const auto scaled = scaling_by<T>(alpha);
    const i64 rows = is_a ? m : k, columns = is_a ? k : n;
    constexpr i64 range = 64;  // rows whose cache lines stay while a transposed source is read across them
    // With 150 rows the bands start at 0, 64 and 128, and the last has 22 rows. In a transposed
    // source, neighbouring columns of a band read neighbouring elements of the same 64 source
    // columns.
    for (i64 top = 0; top < rows; top += range)
        for (i64 j = 0; j < columns; ++j)
            for (i64 i = top; i < std::min(rows, top + range); ++i)
                dest[i + j * ldp] = scaled(stored ? src[i + j * ld] : src[j + i * ld]);
}

// The block kernels of one product (core_blocks.h).
template <class P> struct BlockKernels {
    using A = typename P::A;
    using B = typename P::B;
    using Sum = typename P::Sum;
    using W = typename P::Wide;
    using Result = RealResult<Sum, Sum, scale_of<A> * scale_of<B>>;

    // The lowest bit of mode says that the matrix is stored untransposed. For A, by_rows is true
    // and a stored matrix has step 1 from row to row and ld along the depth; for B it is false and
    // the steps change places. A transposed matrix swaps them once more.
    template <class T> static Operand<T> operand(const vok_matrix_view* x, bool by_rows)
    {
        const bool stored = x->mode & 1;
        return {static_cast<const T*>(x->first), stored == by_rows ? 1 : x->ld, stored == by_rows ? x->ld : 1};
    }

    // The panel keeps the type T; widening waits until multiply. Alpha must point to a P::Scalar
    // even where scaling_by ignores it, because it is read in any case.
    template <class T> static void pack(const void* alpha, Operand<T> x, i64 extent, i64 depth, i64 width, void* panel)
    {
        const auto scaled = scaling_by<T>(*static_cast<const typename P::Scalar*>(alpha));
        pack_strips(x, extent, depth, width, static_cast<T*>(panel), scaled);
    }
    // Strips are as high as the kernel that is current now, and multiply must find the same one:
    // in float, 32 rows and 12 columns with wide vectors, but 16 and 6 with narrow ones.
    static void pack_a(const void* alpha, const vok_matrix_view* x, void* panel)
    {
        pack(alpha, operand<A>(x, true), x->rows, x->columns, panel_kernel<W>().height, panel);
    }
    // B is k by n, so its columns are the extent and its rows the depth, the other way round than
    // for A.
    static void pack_b(const void* alpha, const vok_matrix_view* x, void* panel)
    {
        pack(alpha, operand<B>(x, false), x->columns, x->rows, panel_kernel<W>().width, panel);
    }

    // Part of a panel in W, written to that place of the room. What is in W already stays where it is.
    template <class T> static const W* widened(const vok_matrix_view* x, i64 first, i64 count, W* room, i64 place)
    {
        // Here first and count are elements of the panel, not rows or columns.
        const T* const part = static_cast<const T*>(x->first) + first;
        if constexpr (std::is_same_v<T, W>) {
            return part;
        } else {
            room += place;
            if constexpr (P::integer) {
                // The offset has the type A for either operand, and null means 0. Adding happens
                // in int before the conversion to W, so an element of 200 with an offset of 100
                // gives 300 and doesn't wrap around in 8 bits.
                const A offset = x->offset ? *static_cast<const A*>(x->offset) : A(0);
                for (i64 i = 0; i < count; ++i) room[i] = W(part[i] + offset);
            } else {
                widen(part, count, room);
            }
            return room;
        }
    }

    // The room is for a strip of A and these columns of B in W.
    static void multiply_in(W* room, const Result& result, const vok_matrix_view* a, const vok_matrix_view* b, i64 rows,
                            i64 first_column, i64 columns)
    {
        const PanelKernel<W>& kernel = panel_kernel<W>();
        // The strip of A takes the start of the room and B follows it. B is widened once, before
        // the loop, while each strip of A overwrites the last. As panels hold whole strips,
        // first_column must be a multiple of the kernel's width.
        const i64 depth = a->columns, strip = kernel.height * depth;
        const W* const b_panel =
            widened<B>(b, first_column * depth, round_up(columns, kernel.width) * depth, room, strip);
        for (i64 i = 0; i < rows; i += kernel.height) {
            const W* const a_panel = widened<A>(a, i * depth, strip, room, 0);
            multiply_panels(
                std::min(kernel.height, rows - i), columns, depth, a_panel, b_panel, [&](const Tile<W>& tile) {
                    tile.each_column(
                        [&](i64 r, i64 c, const W* sums) { result.column(i + r, first_column + c, tile.rows, sums); });
                });
        }
    }

    // Takes panels from pack_a and pack_b and an ordinary matrix C. Unlike in pack, alpha is read
    // as a Sum.
    static void multiply(const void* alpha, const vok_matrix_view* a, const vok_matrix_view* b, const void* beta,
                         const vok_matrix_view* c)
    {
        const PanelKernel<W>& kernel = panel_kernel<W>();
        const Result result{*static_cast<const Sum*>(alpha), *static_cast<const Sum*>(beta),
                            static_cast<Sum*>(c->first), c->ld};
        // Nothing has to be widened, so no room is needed. This requires that B has the type W as
        // well.
        if (std::is_same_v<A, W>) return multiply_in(nullptr, result, a, b, c->rows, 0, c->columns);

        // In elements of W: for 20 columns, a depth of 256 and a kernel of 32 by 12 it is (32 +
        // 24) * 256 = 14336.
        const auto room_for = [&](i64 columns) {
            return (kernel.height + round_up(columns, kernel.width)) * a->columns;
        };
        W* const room = reinterpret_cast<W*>(kept_memory(room_for(c->columns) * i64(sizeof(W))));
        if (room) return multiply_in(room, result, a, b, c->rows, 0, c->columns);

        // Without memory, one strip of each operand at a time has to do. The array holds the
        // largest kernel, 32 by 12, up to a depth of 256, so panels must not be deeper than
        // describe allows.
        alignas(64) W least[(least_blocks.rows + least_blocks.columns) * usual_blocks.depth];
        // Steps of a whole strip keep first_column on a strip's start. Each column of C is visited
        // in one step only, so beta is applied to it once.
        for (i64 j = 0; j < c->columns; j += kernel.width)
            multiply_in(least, result, a, b, c->rows, j, std::min(kernel.width, c->columns - j));
    }

    static void describe(vok_block_kernels* kernels)
    {
        const PanelKernel<W>& kernel = panel_kernel<W>();
        // For 8-bit integers 168 * 256 * 382 = 16429056 stays below 2^24, up to which a float
        // holds each integer exactly.
        const i64 depth = P::integer ? exact_depth<A> : usual_blocks.depth;
        *kernels = {kernel.height, kernel.width, usual_blocks.rows, usual_blocks.columns, depth,
                    pack_a,        pack_b,       multiply};
    }
};

}  // namespace vok::core
