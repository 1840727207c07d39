// Sequences of plane rotations, applied to a strip of a matrix.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <cstring>

#include "common/scalar.hpp"

namespace vok::core {

// A strip holds so many neighbouring elements of each line, line after line.
template <class T> constexpr i64 rotation_strip = 64 / i64(sizeof(T));

// Rotation i turns lines i and i + 1, rows or columns of the matrix. A sequence has n - 1 of them and runs
// forward from the first or backward from the last one, which is the same as forward through the
// mirrored matrix by the opposite angles.
template <class T> class RotationSequences {
public:
    // Column 2j of cs holds the cosines of sequence j and column 2j + 1 its sines.
    RotationSequences(bool forward, i64 n, i64 k, const T* cs, i64 ldcs)
        : n_(n), k_(k), cs_(forward ? cs : cs + n - 2), ldcs_(ldcs), direction_(forward ? 1 : -1)
    {
        for (i64 j = 0; j < k && !identities_; ++j)
            identities_ = std::count(cs + (2 * j + 1) * ldcs, cs + (2 * j + 1) * ldcs + n - 1, T(0)) > 0;
    }

    void apply(T* strip) const
    {
        T* const first = direction_ > 0 ? strip : strip + (n_ - 1) * rotation_strip<T>;
        i64 j = 0;
        for (; j + depth <= k_; j += depth) identities_ ? sweep<depth, true>(j, first) : sweep<depth, false>(j, first);
        for (; j < k_; ++j) sweep<1, true>(j, first);
    }

private:
    // So many sequences go over the lines in one sweep, each a line behind the one before it.
    static constexpr int depth = 4;

    // A rotation by 0 is left out: its zero sine would make a NaN of an infinity in the other line.
    template <int together, bool identities> void sweep(i64 j, T* lines) const
    {
        constexpr int bytes = 32, lanes = bytes / int(sizeof(T)), vectors = int(rotation_strip<T>) / lanes;
        typedef T Vector __attribute__((vector_size(bytes)));
        // Copies, which the compiler knows to be safe from the writes to the strip.
        const i64 n = n_, direction = direction_, step = direction_ * rotation_strip<T>;
        const T sign = T(direction_);
        const T *cosines[together], *sines[together];
        for (int s = 0; s < together; ++s) {
            cosines[s] = cs_ + 2 * (j + s) * ldcs_;
            sines[s] = cosines[s] + ldcs_;
        }

        // A sequence has turned the line it carries with the one before, and still has to turn it with the next.
        // At both ends of the matrix it meets lines and rotations that don't exist.
        Vector carried[together][vectors] = {};
        const auto pass = [&]<bool edge>(i64 i) __attribute__((always_inline))
        {
            Vector line[vectors] = {};
            for (int v = 0; v < vectors && (!edge || i < n); ++v)
                std::memcpy(&line[v], lines + i * step + v * lanes, bytes);
            for (int s = 0; s < together; ++s) {
                const i64 rotation = i - 1 - s;
                const bool exists = !edge || (rotation >= 0 && rotation < n - 1);
                const T cosine = exists ? cosines[s][direction * rotation] : T(1);
                const T sine = exists ? sign * sines[s][direction * rotation] : T(0);
                if ((edge || identities) && sine == 0 && cosine == 1) {
                    for (int v = 0; v < vectors; ++v) std::swap(carried[s][v], line[v]);
                    continue;
                }
                for (int v = 0; v < vectors; ++v) {
                    const Vector done = cosine * carried[s][v] + sine * line[v];
                    carried[s][v] = cosine * line[v] - sine * carried[s][v];
                    line[v] = done;
                }
            }
            const i64 last = i - together;
            for (int v = 0; v < vectors && (!edge || (last >= 0 && last < n)); ++v)
                std::memcpy(lines + last * step + v * lanes, &line[v], bytes);
        };
        i64 i = 0;
        for (; i < together; ++i) pass.template operator()<true>(i);
        for (; i < n; ++i) pass.template operator()<false>(i);
        for (; i < n + together; ++i) pass.template operator()<true>(i);
    }

    i64 n_, k_;
    const T* cs_;
    i64 ldcs_, direction_;
    bool identities_ = false;  // whether a rotation may be one by 0
};

// Turns lines of `length` elements each, the rows or the columns of a matrix. `strip` has room for a strip of them all.
template <class T>
void turn_strips(const RotationSequences<Real<T>>& rotations, bool rows, i64 lines, i64 length, T* a, i64 lda, T* strip)
{
    constexpr i64 width = rotation_strip<T>;
    std::fill_n(strip, lines * width, T(0));
    for (i64 first = 0; first < length; first += width) {
        const i64 filled = std::min(width, length - first);
        // Calls move(packed, original) with each element.
        const auto exchange = [&](const auto& move) {
            if (rows) {
                for (i64 e = 0; e < filled; ++e)
                    for (i64 i = 0; i < lines; ++i) move(strip[i * width + e], a[i + (first + e) * lda]);
            } else {
                for (i64 i = 0; i < lines; ++i)
                    for (i64 e = 0; e < filled; ++e) move(strip[i * width + e], a[first + e + i * lda]);
            }
        };
        exchange([](T& packed, T& original) { packed = original; });
        rotations.apply(reinterpret_cast<Real<T>*>(strip));
        exchange([](T& packed, T& original) { original = packed; });
    }
}

}  // namespace vok::core
