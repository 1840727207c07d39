// Products whose operands are packed once and used many times.
//
// A buffer holds its operand in one of two forms. Blocks are what the core's kernels read, so that nothing is
// rearranged any more when the product is computed. An ordinary matrix serves where the core has no block
// kernels, and for vectors.
#pragma once

#include "blas/descriptors.hpp"
#include "blas/low_precision.hpp"
#include "blas/packed_buffer.hpp"
#include "blas/products.hpp"
#include "blas/threaded_packed.hpp"

namespace vok::blas {

// Packs a matrix operand into the caller's buffer and later multiplies with it. pack() picks one
// of the two forms and writes it behind a PackedHeader; compute() reads that header for operands
// whose letter is 'P'. It then either hands ordinary matrices to threaded::gemm or runs
// BlockProduct, whose PanelSource members take panels from the buffer or pack them on the spot.
// The two stages share only the buffer, so packing has to be finished first, with the same product
// type and the same sizes.
template <class T> T* aligned(T* buffer, i64 alignment)
{
    // Rounds the address up: 4100 with an alignment of 64 gives 65 * 64 = 4160, and an aligned
    // address stays as it is.
    return reinterpret_cast<T*>(ceil_div(i64(buffer), alignment) * alignment);
}
// The header's place is worked out anew from the buffer's address on each call. Packed contents
// therefore can't be copied to an address with another remainder by header_alignment.
inline PackedHeader* header_of(void* buffer) { return static_cast<PackedHeader*>(aligned(buffer, header_alignment)); }
inline const PackedHeader* header_of(const void* buffer) { return header_of(const_cast<void*>(buffer)); }

inline bool is_packed(char trans) { return is(trans, 'P'); }
// The letter is tested first because an operand that isn't packed has no header to read.
inline bool is_in_blocks(char trans, const void* x) { return is_packed(trans) && header_of(x)->plain != 1; }

template <class T> constexpr T one_of() { return T(1); }
// 0x3c00 is 1 in IEEE half precision: the exponent field is 15, equal to the bias, and the
// fraction is 0.
template <> constexpr vok_half one_of() { return {0x3c00}; }

template <class P> const vok_block_kernels& block_kernels()
{
    // A local static is filled once for each P, on first use, and other threads wait until that is
    // done.
    static const vok_block_kernels kernels = [] {
        vok_block_kernels filled;
        P::kernels(&filled);
        return filled;
    }();
    return kernels;
}

// Where the panels of an operand lie: one depth after the other, and in each strip by strip.
struct PanelPlaces {
    char* first;
    i64 extent;  // rows of op(A) or columns of op(B), in whole strips
    i64 k, depth;
    i64 element_size;

    // i has to be a multiple of the strip and l one of the depth. The depths before l are full and
    // take l * extent elements; within the depth at l, each row or column before i takes as many
    // elements as that depth has. With extent 16, k = 10 and depth 4, at(8, 8) lies 8 * 16 + 8 * 2
    // = 144 elements in.
    void* at(i64 i, i64 l) const { return first + (l * extent + i * std::min(depth, k - l)) * element_size; }
};

// Reads the depth from the header, so pack_blocks has to store it before calling this.
inline PanelPlaces panels_in(const void* buffer, i64 extent, i64 strip, i64 k, i64 element_size)
{
    const PackedHeader* const header = header_of(buffer);
    char* const first = reinterpret_cast<char*>(const_cast<PackedHeader*>(header)) + header_alignment;
    return {first, ceil_div(extent, strip) * strip, k, header->depth, element_size};
}

// The length of a block when `size` is cut into as few equal ones as the largest allows.
constexpr i64 even_block(i64 size, i64 largest, i64 unit)
{
    // For size 100, largest 48 and unit 8 there are 3 blocks, 34 long before rounding and 40 after
    // it: 40, 40 and 20. The size must be at least 1, or the inner division is by zero.
    return ceil_div(ceil_div(size, ceil_div(size, largest)), unit) * unit;
}

template <class P>
void pack_plain(bool is_a, const char* trans, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* src, i64 ld,
                void* dest)
{
    constexpr i64 size = sizeof(typename P::A);
    const i64 distance = static_cast<char*>(aligned(dest, plain_alignment)) - static_cast<char*>(dest);
    // data counts elements, not bytes, from the unaligned start of the buffer.
    // GivenOperand::plain() adds it to the same start and recomputes ldp from the rows of op(X),
    // so both places must use the same plain_ld.
    const i64 data = distance / size + plain_distance / size, ldp = plain_ld(is_a ? m : k, size);
    PackedHeader* const header = header_of(dest);
    header->data = data;
    header->plain = 1;
    P::pack_plain(is_a ? "A" : "B", trans, &m, &n, &k, &alpha, src, &ld, static_cast<typename P::A*>(dest) + data,
                  &ldp);
}

template <class P>
void pack_blocks(bool is_a, const char* trans, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* src, i64 ld,
                 void* dest)
{
    // Copying an element takes as long as so many multiplications.
    constexpr double copy_work = 16;
    constexpr i64 depth_unit = 4;
    const vok_block_kernels& kernels = block_kernels<P>();
    PackedHeader* const header = header_of(dest);
    header->plain = 0;
    header->rows = even_block(m, kernels.rows, kernels.height);
    header->columns = even_block(n, kernels.columns, kernels.width);
    header->depth = even_block(k, kernels.depth, depth_unit);
    header->all_rows = ceil_div(m, header->rows) * header->rows;
    header->all_columns = ceil_div(n, header->columns) * header->columns;
    header->all_depth = ceil_div(k, header->depth) * header->depth;

    constexpr i64 size = sizeof(typename P::A);
    const i64 extent = is_a ? m : n, strip = is_a ? kernels.height : kernels.width;
    const PanelPlaces panels = panels_in(dest, extent, strip, k, size);
    // A null trans counts as 'N'. The view has the shape of op(A), m x k, or of op(B), k x n.
    const vok_matrix_view source = view_of(trans ? *trans : 'N', src, is_a ? m : k, is_a ? k : n, ld, size);
    // alpha is multiplied in here, while copying, so the panels already hold scaled elements.
    const auto pack_panel = [&](Slice part, Slice depth) {
        const vok_matrix_view block = is_a ? part_of(source, part, depth) : part_of(source, depth, part);
        (is_a ? kernels.pack_a : kernels.pack_b)(&alpha, &block, panels.at(part.first, depth.first));
    };
    // A tile may span several depths. Each gets a panel of its own, and the last is shortened to
    // what is left of k.
    const auto pack_part = [&](Slice part, Slice depth) {
        for (i64 l = depth.first; l < depth.first + depth.size; l += panels.depth)
            pack_panel(part, {l, std::min(panels.depth, k - l)});
    };
    // Strip and depth are passed as the units of the tiles because PanelPlaces::at() is right only
    // for starts on those multiples. Tiles then write to separate places in the buffer.
    for_each_tile(extent, k, double(extent) * double(k) * copy_work, pack_part, strip, panels.depth);
    header->operand = is_a ? 0 : 1;
}

template <class P>
void pack(P, char identifier, const char* trans, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* src, i64 ld,
          void* dest)
{
    const bool is_a = is(identifier, 'A');
    // With any other identifier the buffer stays untouched, header included.
    if (!is_a && !is(identifier, 'B')) return;
    // Only this version of the kernels gets blocks. An empty depth goes to the plain form too,
    // since even_block can't divide a size of 0.
    constexpr i32 with_blocks = 2;
    // Vectors have faster kernels of their own.
    const bool plain = P::version() != with_blocks || m <= 1 || n <= 1 || k < 1;
    (plain ? pack_plain<P> : pack_blocks<P>)(is_a, trans, m, n, k, alpha, src, ld, dest);
}

// The products that take their alpha when they are computed.
template <class P>
void pack(P product, char identifier, const char* trans, i64 m, i64 n, i64 k, const void* src, i64 ld, void* dest)
{
    pack(product, identifier, trans, m, n, k, typename P::Scalar(1), src, ld, dest);
}

// One operand of a product as the caller gave it.
template <class T> struct GivenOperand {
    char trans;
    const void* x;
    i64 ld;
    i64 rows, columns;             // of op(X)
    const void* offset = nullptr;  // integers

    // As an ordinary matrix: a packed one lies in its buffer, not transposed.
    GivenOperand plain() const
    {
        // For a packed operand the caller's ld is ignored. The header must be that of a plain
        // buffer, because pack_blocks leaves data unset.
        if (!is_packed(trans)) return *this;
        return {'N', data() + header_of(x)->data, plain_ld(rows, sizeof(T)), rows, columns, offset};
    }
    // In a product without depth.
    GivenOperand unread() const { return {'N', nullptr, std::max<i64>(rows, 1), rows, columns, offset}; }

    const T* data() const { return static_cast<const T*>(x); }
    vok_matrix_view view() const { return view_of(trans, x, rows, columns, ld, sizeof(T), offset); }
};

// Hands out the panels of an operand: those in its buffer, or else new ones in the room given.
template <class P, class T> class PanelSource {
public:
    PanelSource(const GivenOperand<T>& x, bool is_a) : is_a_(is_a)
    {
        const vok_block_kernels& kernels = block_kernels<P>();
        if (is_in_blocks(x.trans, x.x)) {
            // The view supplies only the offset and the general shape here; panel() puts in the
            // address and the sizes.
            view_ = x.unread().view();
            places_ = is_a ? panels_in(x.x, x.rows, kernels.height, x.columns, sizeof(T))
                           : panels_in(x.x, x.columns, kernels.width, x.rows, sizeof(T));
        } else {
            // Serves a matrix straight from the caller as well as one packed in plain form.
            view_ = x.plain().view();
        }
    }

    // places_ starts as zeros, and its address is set only for an operand in blocks.
    bool packed() const { return places_.first; }
    i64 depth() const { return places_.depth; }

    vok_matrix_view panel(Slice part, Slice depth, void* room) const
    {
        const Slice rows = is_a_ ? part : depth, columns = is_a_ ? depth : part;
        vok_matrix_view panel = view_;
        if (packed()) {
            panel.first = places_.at(part.first, depth.first);
        } else {
            const vok_matrix_view source = part_of(view_, rows, columns);
            // A panel packed here is scaled by 1, since the product's own alpha is applied with
            // the result.
            const auto one = one_of<typename P::Scalar>();
            (is_a_ ? block_kernels<P>().pack_a : block_kernels<P>().pack_b)(&one, &source, room);
            panel.first = room;
        }
        panel.rows = rows.size;
        panel.columns = columns.size;
        return panel;
    }

private:
    bool is_a_;
    vok_matrix_view view_;
    PanelPlaces places_{};
};

// A product that reads at least one operand in blocks.
template <class P, class Result> class BlockProduct {
public:
    // At least one operand must be in blocks, for its depth sets the steps through k. If both are,
    // their depths agree as long as both were packed for the same k, since even_block gave both.
    BlockProduct(const GivenOperand<typename P::A>& a, const GivenOperand<typename P::B>& b, const Result& result)
        : a_(a, true),
          b_(b, false),
          m_(a.rows),
          n_(b.columns),
          k_(a.columns),
          depth_(a_.packed() ? a_.depth() : b_.depth()),
          result_(result)
    {
    }

    void compute() const
    {
        // Tiles start on whole strips, which is where panels in a buffer can be found.
        for_each_tile(
            m_, n_, float_work(m_, n_, k_), [this](Slice rows, Slice columns) { compute_tile(rows, columns); },
            kernels_.height, kernels_.width);
    }

private:
    using Sum = typename P::Sum;
    // C itself takes the sums of one depth after the other, unless its type would lose part of them.
    static constexpr bool sums_in_c = std::is_same_v<typename P::C, Sum>;

    void compute_tile(Slice rows, Slice columns) const
    {
        // A tile of 50 rows with strips of 16 needs room for 64, unless the kernels' largest block
        // is smaller.
        const i64 height = std::min(kernels_.rows, ceil_div(rows.size, kernels_.height) * kernels_.height);
        const i64 width = std::min(kernels_.columns, ceil_div(columns.size, kernels_.width) * kernels_.width);
        const Buffer<char> room(bytes_for(height, width));
        if (room) return compute_blocks(rows, columns, height, width, room.data());

        // Smaller blocks do with what is on the stack.
        alignas(64) char least[least_room];
        compute_blocks(rows, columns, kernels_.height, kernels_.width, least);
    }

    // Has to hold bytes_for() a block of one strip by one strip at the operand's full depth.
    static constexpr i64 least_room = 40960;
    i64 bytes_for(i64 height, i64 width) const
    {
        // Only an operand that isn't in blocks needs room for a panel. With A packed, width 8,
        // depth 100, elements of 1 byte, height 16 and sums of 4 bytes, that makes 800 + 512 =
        // 1312 bytes.
        const i64 packed_here = (a_.packed() ? 0 : height) + (b_.packed() ? 0 : width);
        return packed_here * depth_ * i64(sizeof(typename P::A)) + (sums_in_c ? 0 : height * width * i64(sizeof(Sum)));
    }

    void compute_blocks(Slice rows, Slice columns, i64 height, i64 width, char* room) const
    {
        for (i64 i = 0; i < rows.size; i += height)
            for (i64 j = 0; j < columns.size; j += width)
                compute_block({rows.first + i, std::min(height, rows.size - i)},
                              {columns.first + j, std::min(width, columns.size - j)}, height, room);
    }

    void compute_block(Slice rows, Slice columns, i64 height, char* room) const
    {
        vok_matrix_view c = view_of('N', room, rows.size, columns.size, height, sizeof(Sum));
        // The first depth overwrites the sums, whose room starts without values.
        Sum alpha = 1, beta = 0;
        if constexpr (sums_in_c) {
            c = view_of('N', result_.c + rows.first + columns.first * result_.ldc, rows.size, columns.size, result_.ldc,
                        sizeof(Sum));
            alpha = result_.alpha;
            beta = result_.beta;
        } else {
            // The sums come first in the room, and a new panel follows them. One place is enough
            // for both operands, as at most one of them is packed here.
            room += height * columns.size * i64(sizeof(Sum));
        }
        for (i64 l = 0; l < k_; l += depth_) {
            const Slice depth{l, std::min(depth_, k_ - l)};
            const vok_matrix_view a = a_.panel(rows, depth, room), b = b_.panel(columns, depth, room);
            kernels_.multiply(&alpha, &a, &b, &beta, &c);
            // The caller's beta may act on C only once; later depths add to what is there. With k
            // = 10 and depth 4 the loop runs at 0, 4 and 8, the last with 2 elements.
            beta = 1;
        }
        // Only now, with all depths added up, is each sum passed to the result, once per element.
        // Columns of the sums lie height apart, even in a block with fewer rows.
        if constexpr (!sums_in_c) {
            const Sum* const sums = static_cast<const Sum*>(c.first);
            for (i64 j = 0; j < columns.size; ++j)
                for (i64 i = 0; i < rows.size; ++i) result_(rows.first + i, columns.first + j, sums[i + j * height]);
        }
    }

    const vok_block_kernels& kernels_ = block_kernels<P>();
    PanelSource<P, typename P::A> a_;
    PanelSource<P, typename P::B> b_;
    i64 m_, n_, k_, depth_;
    Result result_;
};

// Computes from the blocks, or hands ordinary matrices to multiply(a, b, k).
template <class P, class Result, class Multiply>
void compute(P, const GivenOperand<typename P::A>& a, const GivenOperand<typename P::B>& b, const Result& result,
             const Multiply& multiply)
{
    const i64 k = a.columns;
    if (a.rows < 1 || b.columns < 1) return;
    // Without depth or alpha neither operand is read, not even its header, but C still needs its
    // beta and, for integers, its offsets.
    if (k < 1 || result.alpha == 0) return multiply(a.unread(), b.unread(), 0);
    // One operand in blocks is enough for BlockProduct, which repacks the other, even a plain
    // packed one.
    if (!is_in_blocks(a.trans, a.x) && !is_in_blocks(b.trans, b.x)) return multiply(a.plain(), b.plain(), k);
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
    // alpha was multiplied in by pack(), so it must not be applied again. one_of is used because
    // the scalar may be vok_half.
    compute(product, transa, transb, m, n, k, one_of<typename P::Scalar>(), a, lda, b, ldb, beta, c, ldc);
}

template <class P>
void compute(P product, char transa, char transb, const char* offsetc, i64 m, i64 n, i64 k, float alpha, const void* a,
             i64 lda, typename P::A ao, const void* b, i64 ldb, typename P::A bo, float beta, i32* c, i64 ldc,
             const i32* co)
{
    const core::IntegerResult result{alpha, beta, c, ldc, core::ResultOffset(offsetc, co)};
    // The operands keep the addresses of the parameters ao and bo, which live until this call
    // returns.
    const GivenOperand<typename P::A> left{transa, a, lda, m, k, &ao};
    const GivenOperand<typename P::B> right{transb, b, ldb, k, n, &bo};
    compute(product, left, right, result, [&](const auto& x, const auto& y, i64 depth) {
        threaded::gemm(x.trans, y.trans, offsetc, m, n, depth, alpha, x.data(), x.ld, ao, y.data(), y.ld, bo, beta, c,
                       ldc, co);
    });
}

}  // namespace vok::blas
