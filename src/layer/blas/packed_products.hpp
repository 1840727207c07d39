// Products of packed operands. Ordinary matrices, packed or not, go to the product that everyone uses. When an
// operand lies in blocks, C is cut into tiles, and the core's kernels multiply panel by panel. Integers lie in blocks
// only if a core asks for it, as ours does in tests.
#pragma once

#include "common/buffer.hpp"
#include "core/blas/results.hpp"
#include "layer/blas/packed.hpp"
#include "layer/blas/threaded_packed.hpp"

namespace vok::blas {

template <class T> constexpr T one_of() { return T(1); }
template <> constexpr vok_half one_of() { return {0x3c00}; }

// An operand as the caller gave it.
template <class T> struct GivenOperand {
    char trans;
    const void* x;
    i64 ld;
    i64 rows, columns;             // of op(X)
    const void* offset = nullptr;  // integers

    bool is_packed() const { return is(trans, 'P'); }
    bool is_in_blocks() const { return is_packed() && header_of(x)->plain != 1; }

    // The ordinary matrix; a packed one lies in its buffer, not transposed.
    GivenOperand matrix() const
    {
        if (!is_packed()) return *this;
        return {'N', data() + header_of(x)->data, plain_ld(rows, sizeof(T)), rows, columns, offset};
    }
    const T* data() const { return static_cast<const T*>(x); }
};

// Hands out the panels of an operand: those in its buffer, or else new ones in the room given.
template <class P, class T> class PanelSource {
public:
    PanelSource(const GivenOperand<T>& x, bool is_a, const vok_block_kernels& kernels)
        : offset_(x.offset), is_a_(is_a), pack_(is_a ? kernels.pack_a : kernels.pack_b)
    {
        if (x.is_in_blocks()) {
            places_ = is_a ? panels_in(x.x, x.rows, kernels.height, x.columns, sizeof(T))
                           : panels_in(x.x, x.columns, kernels.width, x.rows, sizeof(T));
        } else {
            const GivenOperand<T> matrix = x.matrix();
            matrix_ = view_of(matrix.trans, matrix.x, matrix.rows, matrix.columns, matrix.ld, sizeof(T));
        }
    }

    bool packed() const { return places_.first; }
    i64 depth() const { return places_.depth; }

    vok_matrix_view panel(Slice part, Slice depth, void* room) const
    {
        const Slice rows = is_a_ ? part : depth, columns = is_a_ ? depth : part;
        if (packed()) {
            room = places_.at(part.first, depth.first);
        } else {
            const vok_matrix_view source = part_of(matrix_, rows, columns);
            const auto one = one_of<typename P::Scalar>();
            pack_(&one, &source, room);
        }
        return view_of('N', room, rows.size, columns.size, rows.size, sizeof(T), offset_);
    }

private:
    const void* offset_;
    bool is_a_;
    decltype(vok_block_kernels::pack_a) pack_;
    vok_matrix_view matrix_{};
    PanelPlaces places_{};
};

// A product with at least one operand in blocks.
template <class P, class Result> class BlockProduct {
public:
    BlockProduct(const GivenOperand<typename P::A>& a, const GivenOperand<typename P::B>& b, const Result& result)
        : a_(a, true, kernels_),
          b_(b, false, kernels_),
          m_(a.rows),
          n_(b.columns),
          k_(a.columns),
          depth_(a_.packed() ? a_.depth() : b_.depth()),
          result_(result)
    {
    }

    void compute() const
    {
        const auto compute_tile = [this](Slice rows, Slice columns) { this->compute_tile(rows, columns); };
        for_each_tile(m_, n_, panel_work<typename P::Wide>(m_, n_, k_), compute_tile, kernels_.height, kernels_.width);
    }

private:
    using Sum = typename P::Sum;
    // C itself takes the sums of one depth after the other, unless its type would lose part of them.
    static constexpr bool sums_in_c = std::is_same_v<typename P::C, Sum>;

    // Room for the sums of a block, and for a panel of the operand that isn't packed.
    i64 room_for(i64 height, i64 width) const
    {
        const i64 packed_here = (a_.packed() ? 0 : height) + (b_.packed() ? 0 : width);
        return packed_here * depth_ * i64(sizeof(typename P::A)) + (sums_in_c ? 0 : height * width * i64(sizeof(Sum)));
    }
    static constexpr i64 least_room = (32 + 8) << 10;  // for a panel of one strip, and the sums of such a block

    void compute_tile(Slice rows, Slice columns) const
    {
        const i64 height = std::min(kernels_.rows, ceil_div(rows.size, kernels_.height) * kernels_.height);
        const i64 width = std::min(kernels_.columns, ceil_div(columns.size, kernels_.width) * kernels_.width);
        const Buffer<char> room(room_for(height, width));
        if (room) return compute_blocks(rows, columns, height, width, room.data());

        alignas(64) char least[least_room];
        compute_blocks(rows, columns, kernels_.height, kernels_.width, least);
    }

    void compute_blocks(Slice rows, Slice columns, i64 height, i64 width, char* room) const
    {
        for (i64 i = 0; i < rows.size; i += height)
            for (i64 j = 0; j < columns.size; j += width) {
                const Slice down{rows.first + i, std::min(height, rows.size - i)};
                const Slice across{columns.first + j, std::min(width, columns.size - j)};
                if constexpr (sums_in_c) {
                    Sum* const c = result_.c + down.first + across.first * result_.ldc;
                    multiply(down, across, result_.alpha, result_.beta, c, result_.ldc, room);
                } else {
                    Sum* const sums = reinterpret_cast<Sum*>(room);
                    multiply(down, across, 1, 0, sums, height, room + height * width * i64(sizeof(Sum)));
                    for (i64 column = 0; column < across.size; ++column)
                        result_.column(down.first, across.first + column, down.size, sums + column * height);
                }
            }
    }

    // sums := alpha * (a block of the product) + beta * sums
    void multiply(Slice rows, Slice columns, Sum alpha, Sum beta, Sum* sums, i64 ld, char* room) const
    {
        const vok_matrix_view c = view_of('N', sums, rows.size, columns.size, ld, sizeof(Sum));
        for (i64 l = 0; l < k_; l += depth_) {
            const Slice depth{l, std::min(depth_, k_ - l)};
            const vok_matrix_view a = a_.panel(rows, depth, room), b = b_.panel(columns, depth, room);
            kernels_.multiply(&alpha, &a, &b, &beta, &c);
            beta = 1;
        }
    }

    const vok_block_kernels kernels_ = block_kernels<P>();
    PanelSource<P, typename P::A> a_;
    PanelSource<P, typename P::B> b_;
    i64 m_, n_, k_, depth_;
    Result result_;
};

// Computes from blocks, or hands ordinary matrices to multiply(a, b, k).
template <class P, class Result, class Multiply>
void compute(P, const GivenOperand<typename P::A>& a, const GivenOperand<typename P::B>& b, const Result& result,
             const Multiply& multiply)
{
    const i64 m = a.rows, n = b.columns, k = a.columns;
    if (m < 1 || n < 1) return;
    if (k < 1 || result.alpha == 0) {
        // The operands aren't read, and a buffer may never have been filled.
        const GivenOperand<typename P::A> no_a{'N', nullptr, m, m, 0};
        const GivenOperand<typename P::B> no_b{'N', nullptr, 1, 0, n};
        return multiply(no_a, no_b, 0);
    }
    if (!a.is_in_blocks() && !b.is_in_blocks()) return multiply(a.matrix(), b.matrix(), k);
    BlockProduct<P, Result>(a, b, result).compute();
}

template <class P>
void compute(P product, char transa, char transb, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* a, i64 lda,
             const void* b, i64 ldb, typename P::Scalar beta, typename P::C* c, i64 ldc)
{
    const core::RealResult<typename P::C, typename P::Sum> result{core::widen(alpha), core::widen(beta), c, ldc};
    const GivenOperand<typename P::A> left{transa, a, lda, m, k}, right{transb, b, ldb, k, n};
    compute(product, left, right, result, [&](const auto& x, const auto& y, i64 depth) {
        threaded::gemm(x.trans, y.trans, m, n, depth, alpha, x.data(), x.ld, y.data(), y.ld, beta, c, ldc);
    });
}

// The products whose alpha went into the packed operand.
template <class P>
void compute(P product, char transa, char transb, i64 m, i64 n, i64 k, const void* a, i64 lda, const void* b, i64 ldb,
             typename P::Scalar beta, typename P::C* c, i64 ldc)
{
    compute(product, transa, transb, m, n, k, one_of<typename P::Scalar>(), a, lda, b, ldb, beta, c, ldc);
}

template <class P>
void compute(P product, char transa, char transb, const char* offsetc, i64 m, i64 n, i64 k, float alpha, const void* a,
             i64 lda, typename P::A ao, const void* b, i64 ldb, typename P::A bo, float beta, i32* c, i64 ldc,
             const i32* co)
{
    const core::IntegerResult result{alpha, beta, c, ldc, core::ResultOffset(offsetc, co)};
    const GivenOperand<typename P::A> left{transa, a, lda, m, k, &ao};
    const GivenOperand<typename P::B> right{transb, b, ldb, k, n, &bo};
    compute(product, left, right, result, [&](const auto& x, const auto& y, i64 depth) {
        threaded::gemm(x.trans, y.trans, offsetc, m, n, depth, alpha, x.data(), x.ld, ao, y.data(), y.ld, bo, beta, c,
                       ldc, co);
    });
}

}  // namespace vok::blas
