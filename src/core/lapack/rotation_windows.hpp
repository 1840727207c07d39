// Sequences of plane rotations, multiplied into small orthogonal blocks so that matrix products can apply them.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <algorithm>
#include <utility>

#include "common/split.hpp"

namespace vok::core {

// Measured against the strips: the products win with so many sequences, on lines so long that building the blocks
// doesn't count.
constexpr bool rotation_windows_pay(i64 length, i64 k) { return k >= 96 && length >= 6000; }

// More sequences at once make the blocks dearer and the products no faster.
constexpr i64 most_sequences_in_window = 192;

// Lines of a matrix: its rows or its columns, of which each has `length` elements.
template <class T> struct RotatedLines {
    bool rows;
    i64 length;
    T* first;
    i64 ld;

    RotatedLines from(i64 line) const { return {rows, length, first + line * (rows ? 1 : ld), ld}; }

    void copy(i64 count, const RotatedLines& source) const
    {
        lacpy('A', rows ? count : length, rows ? length : count, source.first, source.ld, first, ld);
    }
    // Line j := beta * line j + the sum of u(i, j) * line i of the source.
    void combine(i64 count, T beta, const RotatedLines& source, i64 sources, const T* u, i64 ldu) const
    {
        if (rows)
            gemm('T', 'N', count, length, sources, T(1), u, ldu, source.first, source.ld, beta, first, ld);
        else
            gemm('N', 'N', length, count, sources, T(1), source.first, source.ld, u, ldu, beta, first, ld);
    }
    // The same in place, for a triangular u.
    void combine(i64 count, bool upper, const T* u, i64 ldu) const
    {
        trmm(rows ? 'L' : 'R', upper ? 'U' : 'L', rows ? 'T' : 'N', 'N', rows ? count : length, rows ? length : count,
             T(1), u, ldu, first, ld);
    }
};

// The n lines are cut into windows of 2k that overlap by k; the last may be shorter. Each sequence lags one
// rotation behind the one before it, so a window can take k rotations of each. It receives k lines that the window
// before has turned, and fresh ones; it finishes as many as were fresh, and carries the other k on.
//
// Positions count in the direction of the sequences; place() tells where they lie.
template <class T> class RotationWindows {
public:
    // Column 2j of cs holds the cosines of sequence j and column 2j + 1 its sines.
    RotationWindows(bool forward, i64 n, i64 k, const T* cs, i64 ldcs)
        : forward_(forward), n_(n), k_(k), carried_(std::min(k, n)), ldu_(std::min(2 * k, n)), cs_(cs), ldcs_(ldcs)
    {
    }

    i64 count() const { return std::max<i64>((n_ - 1) / k_, 1); }
    i64 room_for_blocks() const { return count() * ldu_ * ldu_; }
    i64 room_for_carry(i64 length) const { return 2 * carried_ * length; }

    // The product of a window's rotations: entry (i, j) is what its line i gives to its line j.
    void build(i64 window, T* blocks) const
    {
        T* const u = blocks + window * ldu_ * ldu_;
        const i64 order = order_of(window), start = place(n_, window * k_, order);
        laset('A', order, order, T(0), T(1), u, ldu_);
        for (i64 j = 0; j < k_; ++j) {
            const i64 first = window == 0 ? 0 : k_ - 1 - j;
            const i64 end = window == count() - 1 ? order - 1 : 2 * k_ - 1 - j;
            for (i64 rotation = first; rotation < end; ++rotation) {
                const i64 column = place(order, rotation, 2);
                const T* const cosine = cs_ + start + column + 2 * j * ldcs_;
                if (cosine[0] == 1 && cosine[ldcs_] == 0) continue;
                // Outside these rows both columns are still zero.
                const i64 rows = std::min(order, rotation + j + 2) - first;
                T* const x = u + place(order, first, rows) + column * ldu_;
                rot(rows, x, 1, x + ldu_, 1, cosine[0], cosine[ldcs_]);
            }
        }
    }

    void apply(const T* blocks, const RotatedLines<T>& a, T* room) const
    {
        const i64 ld = a.rows ? carried_ : a.length;
        RotatedLines<T> carry{a.rows, a.length, room, ld}, spare{a.rows, a.length, room + carried_ * a.length, ld};
        carry.copy(carried_, a.from(place(n_, 0, carried_)));
        for (i64 window = 0; window < count(); ++window) {
            const i64 order = order_of(window), fresh = order - carried_;
            const T* const u = blocks + window * ldu_ * ldu_;
            const i64 from_carry = place(order, 0, carried_), from_fresh = place(order, carried_, fresh);
            const T* const to_finished = u + place(order, 0, fresh) * ldu_;
            const T* const to_carry = u + place(order, fresh, carried_) * ldu_;
            const RotatedLines<T> incoming = a.from(place(n_, window * k_ + carried_, fresh));
            const RotatedLines<T> finished = a.from(place(n_, window * k_, fresh));

            finished.copy(fresh, incoming);
            finished.combine(fresh, forward_, to_finished + from_fresh, ldu_);
            finished.combine(fresh, T(1), carry, carried_, to_finished + from_carry, ldu_);
            if (window > 0 && window < count() - 1) {
                carry.combine(carried_, !forward_, to_carry + from_carry, ldu_);
            } else {
                spare.combine(carried_, T(0), carry, carried_, to_carry + from_carry, ldu_);
                std::swap(carry, spare);
            }
            carry.combine(carried_, T(1), incoming, fresh, to_carry + from_fresh, ldu_);
        }
        a.from(place(n_, n_ - carried_, carried_)).copy(carried_, carry);
    }

private:
    i64 order_of(i64 window) const { return std::min(2 * k_, n_ - window * k_); }

    // The lowest index of `size` positions from `first` on, among `all`.
    i64 place(i64 all, i64 first, i64 size) const { return forward_ ? first : all - first - size; }

    bool forward_;
    i64 n_, k_, carried_, ldu_;
    const T* cs_;
    i64 ldcs_;
};

}  // namespace vok::core
