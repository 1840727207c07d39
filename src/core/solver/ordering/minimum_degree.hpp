// Minimum degree for the small parts at the bottom of a dissection, on rows of bits. The separators around a part
// are eliminated after it but fill in all the same, so their vertices count among the neighbours.
#pragma once

#include <array>
#include <bit>

#include "core/solver/ordering/graph.hpp"

namespace vok::solver::ordering {

// Parts of up to so many vertices aren't dissected further.
constexpr int largest_leaf = 200;

template <class I> class MinimumDegree {
public:
    // The part consists of these vertices of the whole graph.
    MinimumDegree(const Graph<I>& whole, std::span<const I> part) : part_(part), size_(int(part.size()))
    {
        vertex_in_slot_.fill(none);
        for (const I v : part) column_of(v);
        for (int i = 0; i < size_; ++i) {
            Row& row = rows_[i] = {};
            set(row, i);
            for (const I u : whole.row(part[i])) set(row, column_of(u));
            rate(i, count(row) - 1, 0);
        }
    }

    // position[v] for the vertices of the part, from `first` on.
    void order(I first, I* position)
    {
        for (int step = 0; step < size_; ++step) {
            uint32_t best = eliminated;
            for (int i = 0; i < size_; ++i) best = std::min(best, ratings_[i]);
            const int pivot = int(best & 0xff);
            position[part_[pivot]] = first + step;
            eliminate(pivot);
        }
    }

private:
    static constexpr int columns = 512, slot_bits = 11, slots = 1 << slot_bits;
    static constexpr I none = -1;
    static constexpr uint32_t eliminated = ~0u;
    static_assert(largest_leaf <= 0x100, "a rating holds its vertex in the lowest byte");

    // A vertex and its neighbours.
    using Row = std::array<uint64_t, columns / 64>;

    static void set(Row& row, int column) { row[column / 64] |= uint64_t(1) << column % 64; }

    static int count(const Row& row)
    {
        int bits = 0;
        for (const uint64_t word : row) bits += std::popcount(word);
        return bits;
    }

    // The part's vertices come first. Where more surround it than a row has room for, they share columns.
    int column_of(I v)
    {
        uint32_t slot = uint32_t(v) * 0x9e3779b1 >> (32 - slot_bits);
        for (; vertex_in_slot_[slot] != none; slot = (slot + 1) % slots)
            if (vertex_in_slot_[slot] == v) return column_in_slot_[slot];
        if (used_columns_ == columns) return size_ + int(v % (columns - size_));
        vertex_in_slot_[slot] = v;
        return column_in_slot_[slot] = int16_t(used_columns_++);
    }

    // The degree is counted in pairs of neighbours, less those that the last elimination has joined already.
    void rate(int i, int degree, int joined)
    {
        const int pairs = degree * (degree - 1) / 2 - joined * (joined - 1) / 2;
        ratings_[i] = uint32_t(pairs) << 8 | uint32_t(i);
    }

    void eliminate(int pivot)
    {
        ratings_[pivot] = eliminated;
        const int word = pivot / 64;
        const uint64_t bit = uint64_t(1) << pivot % 64;
        rows_[pivot][word] &= ~bit;
        const Row clique = rows_[pivot];
        const int joined = count(clique) - 1;
        for (int w = 0; w * 64 < size_; ++w)
            for (uint64_t bits = clique[w]; bits; bits &= bits - 1) {
                const int i = w * 64 + std::countr_zero(bits);
                if (i >= size_) return;
                Row& row = rows_[i];
                for (size_t k = 0; k < row.size(); ++k) row[k] |= clique[k];
                row[word] &= ~bit;
                rate(i, count(row) - 1, joined);
            }
    }

    const std::span<const I> part_;
    const int size_;
    int used_columns_ = 0;
    alignas(64) std::array<Row, largest_leaf> rows_;
    std::array<uint32_t, largest_leaf> ratings_;
    std::array<I, slots> vertex_in_slot_;
    std::array<int16_t, slots> column_in_slot_;
};

}  // namespace vok::solver::ordering
