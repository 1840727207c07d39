// One side of a matrix, stored for sweeps. Blocks of rows are cut into chunks of 4 or 8 rows, and a chunk has
//  - outer entries, which need only rows that are solved before the chunk. They lie in slices of one value for each
//    row, so that vector instructions multiply them. A slice's mask tells which rows have an entry in it. In a banded
//    chunk, as grids have them, each slice is a piece of a diagonal and has one index, its distance from the main
//    diagonal; else it has a column for each row.
//  - inner entries, which are no farther from the diagonal than the farthest that couples two rows of the chunk. They
//    are taken row after row.
// All follows in the order in which a sweep reads it: the upper side starts with its last chunk.
#pragma once

#include <bit>

#include "common/array.hpp"
#include "core/sparse/triangular/split_rows.hpp"

namespace vok::sparse {

enum class ChunkLayout {
    narrow,  // 4 rows; inner entries by row: a mask of the row's distances from the diagonal, and their values
    wide,    // 8 rows; inner entries by chunk: a slice for each distance
    regular  // wide, with whole chunks only, whose inner entries all lie beside the diagonal
};

constexpr int most_chunk_rows = 8;
constexpr int chunk_rows(ChunkLayout layout) { return layout == ChunkLayout::narrow ? 4 : most_chunk_rows; }

// A set of distances from the diagonal has bit d for distance d.
constexpr unsigned beside_diagonal = 1 << 1;

template <class I> struct ChunkHead {
    I outer_slices;
    uint8_t inner_distances;
    bool banded;
};

// A place in the arrays of SideSlices, or the room that something takes there.
struct SlicePlace {
    i64 chunk = 0, value = 0, index = 0, mask = 0;

    friend SlicePlace operator+(const SlicePlace& a, const SlicePlace& b)
    {
        return {a.chunk + b.chunk, a.value + b.value, a.index + b.index, a.mask + b.mask};
    }
};

// An entry of the matrix whose value is added to a place that another one has already.
template <class I> struct RepeatedEntry {
    i64 place;
    I source;
    auto operator<=>(const RepeatedEntry&) const = default;
};

template <class T, class I> struct SideSlices {
    static constexpr I nowhere = -1;

    Array<SlicePlace> block_starts;  // in the order of the sweep, and the end of the last block
    Array<ChunkHead<I>> heads;
    Array<T> values;
    Array<I> sources;  // where each value stands in the matrix, or `nowhere` for an empty place
    Array<RepeatedEntry<I>> repeated;
    Array<I> indices;
    Array<uint8_t> masks;

    void take_values(const T* matrix, Slice places)
    {
        for (i64 place = places.first; place < places.first + places.size; ++place)
            values[place] = sources[place] == nowhere ? T(0) : matrix[sources[place]];
    }
};

// Calls body(rows) for the chunks of a block, which are cut from its first row on, in the order of the sweep.
template <class Body> [[gnu::always_inline]] inline void for_chunks(Slice block, int width, Side side, const Body& body)
{
    const i64 chunks = ceil_div(block.size, width);
    for (i64 step = 0; step < chunks; ++step) {
        const i64 top = in_sweep_order(side, chunks, step) * width;
        body(Slice{block.first + top, std::min<i64>(width, block.size - top)});
    }
}

// The entries of a chunk in the rows of the matrix, on their way into slices.
template <class T, class I> class ChunkEntries {
public:
    ChunkEntries(const SplitRows<I>& a, Side side, Slice rows, ChunkLayout layout)
        : a_(a), side_(side), rows_(rows), width_(chunk_rows(layout)), by_row_(layout == ChunkLayout::narrow)
    {
        i64 reach = 0;
        for (i64 slot = 0; slot < rows.size; ++slot) {
            outer_[slot] = a.entries(rows.first + slot, side);
            const Run in_chunk = nearest(slot, in_sweep_order(side, rows.size, slot));
            if (in_chunk.size())
                reach = std::max({reach, distance(slot, in_chunk.begin), distance(slot, in_chunk.end - 1)});
        }
        for (i64 slot = 0; slot < rows.size; ++slot) {
            const Run inner = inner_[slot] = nearest(slot, reach);
            side == Side::lower ? outer_[slot].end = inner.begin : outer_[slot].begin = inner.end;
            for (i64 p = inner.begin; p < inner.end; ++p) row_distances_[slot] |= 1u << distance(slot, p);
            distances_ |= row_distances_[slot];
        }
    }

    // The chunk is banded if that takes no more room.
    ChunkHead<I> head() const
    {
        i64 longest = 0;
        for (const Run& row : outer_) longest = std::max(longest, row.size());
        const i64 most = longest * width_ * i64(sizeof(T) + sizeof(I)) / (width_ * i64(sizeof(T)) + i64(sizeof(I)));
        const i64 diagonals = for_diagonals(most + 1, [](i64, i64, i64) {});
        const bool banded = diagonals <= most;
        return {I(banded ? diagonals : longest), uint8_t(distances_), banded};
    }

    SlicePlace room(const ChunkHead<I>& head) const
    {
        const i64 slices = head.outer_slices + (by_row_ ? 0 : std::popcount(distances_));
        SlicePlace room{1, slices * width_, i64(head.outer_slices) * (head.banded ? 1 : width_), slices};
        if (!by_row_ || !distances_) return room;
        for (const unsigned distances : row_distances_) room.value += std::popcount(distances);
        room.mask += rows_.size;
        return room;
    }

    // Writes all but the values, and returns the room of the chunk, whose head is there already. source(position) is
    // where the matrix has the value of an entry.
    template <class Source>
    SlicePlace write(const Source& source, SideSlices<T, I>& to, SlicePlace at, Array<RepeatedEntry<I>>& repeated) const
    {
        const ChunkHead<I> head = to.heads[size_t(at.chunk)];
        const SlicePlace size = room(head);
        uint8_t* const masks = to.masks.data() + at.mask;
        std::fill_n(to.sources.data() + at.value, size.value, to.nowhere);
        std::fill_n(masks, size.mask, 0);
        const auto put_value = [&](i64 place, i64 position) {
            I& first = to.sources[at.value + place];
            if (first == to.nowhere)
                first = I(source(position));
            else
                repeated.push_back({at.value + place, I(source(position))});
        };
        const auto put = [&](i64 slice, i64 slot, i64 position) {
            put_value(slice * width_ + slot, position);
            masks[slice] |= uint8_t(1 << slot);
        };
        const i64 outer = head.outer_slices;
        write_outer(head, to.indices.data() + at.index, put);
        if (by_row_ && distances_) write_inner_rows(outer * width_, masks + outer, put_value);
        for (i64 slot = 0; slot < rows_.size && !by_row_; ++slot)
            for (i64 p = inner_[slot].begin; p < inner_[slot].end; ++p)
                put(outer + rank(distances_, distance(slot, p)), slot, p);
        return size;
    }

private:
    static int rank(unsigned distances, i64 distance) { return std::popcount(distances & ((1u << distance) - 1)); }

    i64 offset(i64 slot, i64 position) const { return a_.column(position) - (rows_.first + slot); }
    i64 distance(i64 slot, i64 position) const { return std::abs(offset(slot, position)); }

    // Those of a row's outer entries that are at most so far from the diagonal.
    Run nearest(i64 slot, i64 reach) const
    {
        const Run row = outer_[slot];
        i64 count = 0;
        while (count < row.size() &&
               distance(slot, side_ == Side::lower ? row.end - 1 - count : row.begin + count) <= reach)
            ++count;
        return side_ == Side::lower ? Run{row.end - count, row.end} : Run{row.begin, row.begin + count};
    }

    // Calls visit(diagonal, slot, position) for the outer entries, from the left and for at most `most` diagonals.
    // Returns their number.
    template <class Visit> i64 for_diagonals(i64 most, const Visit& visit) const
    {
        constexpr i64 none = std::numeric_limits<i64>::max();
        std::array<Run, most_chunk_rows> rest = outer_;
        const auto next = [&](i64 slot) { return rest[slot].size() ? offset(slot, rest[slot].begin) : none; };
        for (i64 diagonal = 0; diagonal < most; ++diagonal) {
            i64 leftmost = none;
            for (i64 slot = 0; slot < rows_.size; ++slot) leftmost = std::min(leftmost, next(slot));
            if (leftmost == none) return diagonal;
            for (i64 slot = 0; slot < rows_.size; ++slot)
                while (next(slot) == leftmost) visit(diagonal, slot, rest[slot].begin++);
        }
        return most;
    }

    template <class Put> void write_outer(const ChunkHead<I>& head, I* indices, const Put& put) const
    {
        if (head.banded) {
            for_diagonals(head.outer_slices, [&](i64 slice, i64 slot, i64 position) {
                indices[slice] = I(offset(slot, position));
                put(slice, slot, position);
            });
            return;
        }
        // A place without an entry names a column that the slice reads anyway: another thread may be writing any other.
        const Run longest = std::ranges::max(outer_, {}, &Run::size);
        for (i64 slice = 0; slice < head.outer_slices; ++slice)
            for (i64 slot = 0; slot < width_; ++slot) {
                const bool taken = slice < outer_[slot].size();
                const i64 position = (taken ? outer_[slot] : longest).begin + slice;
                indices[slice * width_ + slot] = I(a_.column(position));
                if (taken) put(slice, slot, position);
            }
    }

    template <class Put> void write_inner_rows(i64 place, uint8_t* masks, const Put& put_value) const
    {
        for (i64 step = 0; step < rows_.size; ++step) {
            const i64 slot = in_sweep_order(side_, rows_.size, step);
            const unsigned distances = masks[step] = uint8_t(row_distances_[slot]);
            for (i64 p = inner_[slot].begin; p < inner_[slot].end; ++p)
                put_value(place + rank(distances, distance(slot, p)), p);
            place += std::popcount(distances);
        }
    }

    const SplitRows<I>& a_;
    const Side side_;
    const Slice rows_;
    const int width_;
    const bool by_row_;
    std::array<Run, most_chunk_rows> outer_ = {}, inner_ = {};  // by slot, a row's place in the chunk
    std::array<unsigned, most_chunk_rows> row_distances_ = {};
    unsigned distances_ = 0;
};

}  // namespace vok::sparse
