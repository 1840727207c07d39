// Singular values and vectors of a bidiagonal matrix, by the implicit QR method. Nearly all of its time goes into the
// vectors, which each sweep turns by a sequence of rotations. So the sequences are collected, and then many of them go
// over a strip of the vectors while it is in the cache.
#pragma once

#include <vok/core_blas.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "common/buffer.hpp"
#include "common/scalar.hpp"
#include "core/lapack/rotation_strips.hpp"

namespace vok::core {

#define VOK_ROTATIONS(p, R)                                                                               \
    extern "C" void p##lartg_(const R* f, const R* g, R* cosine, R* sine, R* r);                          \
    extern "C" void p##las2_(const R* f, const R* g, const R* h, R* smaller, R* larger);                  \
    extern "C" void p##lasv2_(const R* f, const R* g, const R* h, R* smaller, R* larger, R* right_sine,   \
                              R* right_cosine, R* left_sine, R* left_cosine);                             \
    inline void lartg(R f, R g, R& cosine, R& sine, R& r) { p##lartg_(&f, &g, &cosine, &sine, &r); }      \
    inline void las2(R f, R g, R h, R& smaller, R& larger) { p##las2_(&f, &g, &h, &smaller, &larger); }   \
    inline void lasv2(R f, R g, R h, R& smaller, R& larger, R& right_sine, R& right_cosine, R& left_sine, \
                      R& left_cosine)                                                                     \
    {                                                                                                     \
        p##lasv2_(&f, &g, &h, &smaller, &larger, &right_sine, &right_cosine, &left_sine, &left_cosine);   \
    }
VOK_ROTATIONS(s, float)
VOK_ROTATIONS(d, double)
#undef VOK_ROTATIONS

template <class R> struct Rotation {
    R cosine = 1, sine = 0;

    // Turns (f, g) to (r, 0), and returns r.
    R take(R f, R g)
    {
        R r;
        lartg(f, g, cosine, sine, r);
        return r;
    }
};

// The upper bidiagonal matrix has the diagonal d and e beside it. Its singular values replace d in descending order;
// the rows of vt and the columns of u are turned into the vectors.
template <class T> class BidiagonalQr {
    using R = Real<T>;

public:
    BidiagonalQr(i64 n, R* d, R* e, i64 columns, T* vt, i64 ldvt, i64 rows, T* u, i64 ldu)
        : n_(n),
          d_(d),
          e_(e),
          columns_(columns),
          vt_(vt),
          ldvt_(ldvt),
          rows_(rows),
          u_(u),
          ldu_(ldu),
          right_(2 * most_sequences * n),
          left_(2 * most_sequences * n),
          strip_(n * rotation_strip<T>)
    {
    }
    explicit operator bool() const { return right_ && left_ && strip_; }

    // Turns a lower bidiagonal matrix into an upper one first.
    void make_upper()
    {
        begin_sequence(0, n_ - 1, true);
        for (i64 i = 0; i < n_ - 1; ++i) {
            Rotation<R> rotation;
            d_[i] = rotation.take(d_[i], e_[i]);
            e_[i] = rotation.sine * d_[i + 1];
            d_[i + 1] *= rotation.cosine;
            store(left_, i, rotation);
        }
    }

    // Returns how many elements of e haven't become 0.
    i64 run()
    {
        const R least = negligible();
        i64 end = n_ - 1, steps = 6 * n_ * n_;
        Range before{-1, -1};
        bool down = true;
        while (end > 0 && steps > 0) {
            i64 first = end;
            while (first > 0 && std::abs(e_[first - 1]) > least) --first;
            if (first > 0) e_[first - 1] = 0;
            if (first == end) {
                --end;
                continue;
            }
            if (end - first == 1) {
                solve_pair(first);
                end -= 2;
                continue;
            }
            // Towards the smaller end, and on in the same direction as long as it is the same block.
            if (first > before.last || end < before.first) down = std::abs(d_[first]) >= std::abs(d_[end]);
            const Block block{down ? d_ + first : d_ + end, down ? e_ + first : e_ + end - 1, end - first,
                              down ? 1 : -1};
            R smallest;
            if (split(block, smallest)) continue;
            before = {first, end};
            steps -= end - first;
            sweep(block, choose_shift(block, smallest), first, end, down);
            if (std::abs(block.e(block.last - 1)) <= least) block.e(block.last - 1) = 0;
        }
        turn_vectors();
        if (end > 0) return std::count_if(e_, e_ + n_ - 1, [](R x) { return x != 0; });
        sort();
        return 0;
    }

private:
    static constexpr i64 most_sequences = 64;
    static constexpr R epsilon = std::numeric_limits<R>::epsilon() / 2;

    // Rows 0 to `last` of a part of the matrix, or from below those of its mirror image, which is upper bidiagonal too.
    struct Block {
        R *diagonal, *beside;
        i64 last, step;

        R& d(i64 i) const { return diagonal[i * step]; }
        R& e(i64 i) const { return beside[i * step]; }
    };
    struct Range {
        i64 first, last;
    };

    static R tolerance() { return std::clamp<R>(std::pow(epsilon, R(-0.125)), 10, 100) * epsilon; }

    // Elements of e that no singular value notices, however small it is.
    R negligible() const
    {
        R smallest = std::abs(d_[0]), mu = smallest;
        for (i64 i = 1; i < n_ && smallest != 0; ++i) {
            mu = std::abs(d_[i]) * (mu / (mu + std::abs(e_[i - 1])));
            smallest = std::min(smallest, mu);
        }
        return std::max(tolerance() * (smallest / std::sqrt(R(n_))),
                        R(6) * (R(n_) * (R(n_) * std::numeric_limits<R>::min())));
    }

    // Drops an element of e that is small beside the singular values around it. `smallest` becomes a lower bound of the
    // block's values when there is none.
    static bool split(const Block& block, R& smallest)
    {
        const auto drop = [&](i64 i, R beside) {
            if (std::abs(block.e(i)) > tolerance() * beside) return false;
            block.e(i) = 0;
            return true;
        };
        if (drop(block.last - 1, std::abs(block.d(block.last)))) return true;
        R mu = smallest = std::abs(block.d(0));
        for (i64 i = 0; i < block.last; ++i) {
            if (drop(i, mu)) return true;
            mu = std::abs(block.d(i + 1)) * (mu / (mu + std::abs(block.e(i))));
            smallest = std::min(smallest, mu);
        }
        return false;
    }

    // The smaller singular value of the last two rows, or 0 where a shift would spoil small values.
    R choose_shift(const Block& block, R smallest) const
    {
        const i64 last = block.last;
        R largest = std::abs(block.d(last));
        for (i64 i = 0; i < last; ++i) largest = std::max({largest, std::abs(block.d(i)), std::abs(block.e(i))});
        if (R(n_) * tolerance() * (smallest / largest) <= std::max(epsilon, tolerance() / 100)) return 0;
        R shift, larger;
        las2(block.d(last - 1), block.e(last - 1), block.d(last), shift, larger);
        const R ratio = shift / std::abs(block.d(0));
        return ratio * ratio < epsilon ? 0 : shift;
    }

    // One step of the QR method. Downwards, its inner rotations turn the right vectors and its outer ones the left
    // vectors; upwards it is the other way round.
    void sweep(const Block& block, R shift, i64 first, i64 end, bool down)
    {
        begin_sequence(first, end, down);
        const auto keep = [&](i64 i, Rotation<R> inner, Rotation<R> outer) {
            const i64 place = down ? first + i : end - 1 - i;
            if (!down) inner.sine = -inner.sine, outer.sine = -outer.sine;
            store(down ? right_ : left_, place, inner);
            store(down ? left_ : right_, place, outer);
        };
        const i64 last = block.last;
        Rotation<R> inner, outer;
        if (shift == 0) {
            for (i64 i = 0; i < last; ++i) {
                const R r = inner.take(block.d(i) * inner.cosine, block.e(i));
                if (i > 0) block.e(i - 1) = outer.sine * r;
                block.d(i) = outer.take(outer.cosine * r, block.d(i + 1) * inner.sine);
                keep(i, inner, outer);
            }
            const R rest = block.d(last) * inner.cosine;
            block.d(last) = rest * outer.cosine;
            block.e(last - 1) = rest * outer.sine;
            return;
        }
        const R d0 = block.d(0);
        R f = (std::abs(d0) - shift) * (std::copysign(R(1), d0) + shift / d0), g = block.e(0);
        for (i64 i = 0; i < last; ++i) {
            R &d = block.d(i), &e = block.e(i), &next = block.d(i + 1);
            const R r = inner.take(f, g);
            if (i > 0) block.e(i - 1) = r;
            f = inner.cosine * d + inner.sine * e;
            e = inner.cosine * e - inner.sine * d;
            g = inner.sine * next;
            next *= inner.cosine;
            d = outer.take(f, g);
            f = outer.cosine * e + outer.sine * next;
            next = outer.cosine * next - outer.sine * e;
            if (i < last - 1) {
                g = outer.sine * block.e(i + 1);
                block.e(i + 1) *= outer.cosine;
            }
            keep(i, inner, outer);
        }
        block.e(last - 1) = f;
    }

    void solve_pair(i64 first)
    {
        Rotation<R> right, left;
        R smaller, larger;
        lasv2(d_[first], e_[first], d_[first + 1], smaller, larger, right.sine, right.cosine, left.sine, left.cosine);
        d_[first] = larger;
        d_[first + 1] = smaller;
        e_[first] = 0;
        begin_sequence(first, first + 1, forward_);
        store(right_, first, right);
        store(left_, first, left);
    }

    // Rotations between lines `first` to `last` follow. They join the sequence before if that turns other lines.
    void begin_sequence(i64 first, i64 last, bool forward)
    {
        if (forward != forward_ || (count_ == most_sequences && last >= lowest_)) turn_vectors();
        if (count_ == 0 || last >= lowest_) {
            for (const Buffer<R>* rotations : {&right_, &left_}) {
                R* const cosines = rotations->data() + 2 * count_ * n_;
                std::fill_n(cosines, n_, R(1));
                std::fill_n(cosines + n_, n_, R(0));
            }
            ++count_;
        }
        forward_ = forward;
        lowest_ = first;
        turned_ = {std::min(turned_.first, first), std::max(turned_.last, last)};
    }

    void store(const Buffer<R>& rotations, i64 place, Rotation<R> rotation) const
    {
        R* const cosine = rotations.data() + 2 * (count_ - 1) * n_ + place;
        cosine[0] = rotation.cosine;
        cosine[n_] = rotation.sine;
    }

    // Applies the sequences that were collected.
    void turn_vectors()
    {
        if (count_ == 0) return;
        const i64 first = turned_.first, lines = turned_.last - first + 1;
        const auto rotations = [&](const Buffer<R>& all) {
            return RotationSequences<R>(forward_, lines, count_, all.data() + first, n_);
        };
        turn_strips(rotations(right_), true, lines, columns_, vt_ + first, ldvt_, strip_.data());
        turn_strips(rotations(left_), false, lines, rows_, u_ + first * ldu_, ldu_, strip_.data());
        count_ = 0;
        turned_ = {n_, 0};
    }

    void sort() const
    {
        for (i64 i = 0; i < n_; ++i)
            if (d_[i] < 0) {
                d_[i] = -d_[i];
                for (i64 j = 0; j < columns_; ++j) vt_[i + j * ldvt_] = -vt_[i + j * ldvt_];
            }
        for (i64 end = n_ - 1; end > 0; --end) {
            // The last one of several that are equal.
            i64 smallest = 0;
            for (i64 i = 1; i <= end; ++i)
                if (d_[i] <= d_[smallest]) smallest = i;
            if (smallest == end) continue;
            std::swap(d_[smallest], d_[end]);
            core::swap(columns_, vt_ + smallest, ldvt_, vt_ + end, ldvt_);
            core::swap(rows_, u_ + smallest * ldu_, 1, u_ + end * ldu_, 1);
        }
    }

    const i64 n_;
    R *const d_, *const e_;
    const i64 columns_;
    T* const vt_;
    const i64 ldvt_, rows_;
    T* const u_;
    const i64 ldu_;

    // The sequences that wait, as RotationSequences takes them.
    const Buffer<R> right_, left_;
    const Buffer<T> strip_;
    i64 count_ = 0, lowest_ = 0;  // the last sequence turns nothing above `lowest_`
    bool forward_ = true;
    Range turned_{n_, 0};  // the lines that any of them turns
};

}  // namespace vok::core
