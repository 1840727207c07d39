// Operands packed into a buffer of the caller's, which products then read as often as they like.
//
// A buffer holds its operand in one of two forms. Blocks are what the core's kernels read, so that nothing is
// rearranged any more when the product is computed. An ordinary matrix serves for integers, whose products are faster
// from it, and for vectors.
#pragma once

#include "core/blas/packed_buffer.hpp"
#include "core/blas/products.hpp"
#include "layer/blas/descriptors.hpp"
#include "layer/blas/tiles.hpp"

namespace vok::blas {

template <class T> T* aligned(T* address, i64 alignment)
{
    return reinterpret_cast<T*>(ceil_div(i64(address), alignment) * alignment);
}
inline PackedHeader* header_of(void* buffer) { return static_cast<PackedHeader*>(aligned(buffer, header_alignment)); }
inline const PackedHeader* header_of(const void* buffer) { return header_of(const_cast<void*>(buffer)); }

template <class P> vok_block_kernels block_kernels()
{
    vok_block_kernels kernels;
    P::kernels(&kernels);
    return kernels;
}

// Where the panels of an operand lie: one depth after the other, and in each strip by strip.
struct PanelPlaces {
    char* first;
    i64 extent;  // rows of op(A) or columns of op(B), in whole strips
    i64 k, depth;
    i64 element_size;

    void* at(i64 i, i64 l) const { return first + (l * extent + i * std::min(depth, k - l)) * element_size; }
};

inline PanelPlaces panels_in(const void* buffer, i64 extent, i64 strip, i64 k, i64 element_size)
{
    const PackedHeader* const header = header_of(buffer);
    char* const first = reinterpret_cast<char*>(const_cast<PackedHeader*>(header)) + header_alignment;
    return {first, ceil_div(extent, strip) * strip, k, header->depth, element_size};
}

// The length of a block when `size` is cut into as few equal ones as the largest allows.
constexpr i64 even_block(i64 size, i64 largest, i64 unit)
{
    return ceil_div(ceil_div(size, ceil_div(size, largest)), unit) * unit;
}

template <class P>
void pack_plain(bool is_a, const char* trans, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* src, i64 ld,
                void* dest)
{
    constexpr i64 size = sizeof(typename P::A);
    const i64 distance = static_cast<char*>(aligned(dest, plain_alignment)) - static_cast<char*>(dest);
    const i64 data = distance / size + plain_distance / size, ldp = plain_ld(is_a ? m : k, size);
    PackedHeader* const header = header_of(dest);
    header->data = data;
    header->plain = 1;
    P::pack_plain(is_a ? "A" : "B", trans, &m, &n, &k, &alpha, src, &ld, static_cast<typename P::A*>(dest) + data,
                  &ldp);
}

// The work of packing an element, for as many threads as it is worth.
constexpr double multiplications_per_copy = 16;

template <class P>
void pack_blocks(bool is_a, const char* trans, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* src, i64 ld,
                 void* dest)
{
    constexpr i64 depth_unit = 4;
    const vok_block_kernels kernels = block_kernels<P>();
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
    const vok_matrix_view source = view_of(trans ? *trans : 'N', src, is_a ? m : k, is_a ? k : n, ld, size);
    const auto pack_part = [&](Slice part, Slice depths) {
        for (i64 l = depths.first; l < depths.first + depths.size; l += panels.depth) {
            const Slice depth{l, std::min(panels.depth, k - l)};
            const vok_matrix_view block = is_a ? part_of(source, part, depth) : part_of(source, depth, part);
            (is_a ? kernels.pack_a : kernels.pack_b)(&alpha, &block, panels.at(part.first, l));
        }
    };
    for_each_tile(extent, k, double(extent) * double(k) * multiplications_per_copy, pack_part, strip, panels.depth);
    header->operand = is_a ? 0 : 1;
}

template <class P>
void pack(P, char identifier, const char* trans, i64 m, i64 n, i64 k, typename P::Scalar alpha, const void* src, i64 ld,
          void* dest)
{
    const bool is_a = is(identifier, 'A');
    if (!is_a && !is(identifier, 'B')) return;
    constexpr i32 with_blocks = 2;
    // Products with vectors have faster kernels of their own.
    const bool plain = P::version() != with_blocks || m <= 1 || n <= 1 || k < 1;
    (plain ? pack_plain<P> : pack_blocks<P>)(is_a, trans, m, n, k, alpha, src, ld, dest);
}

// The products that take their alpha when they are computed.
template <class P>
void pack(P product, char identifier, const char* trans, i64 m, i64 n, i64 k, const void* src, i64 ld, void* dest)
{
    pack(product, identifier, trans, m, n, k, typename P::Scalar(1), src, ld, dest);
}

}  // namespace vok::blas
