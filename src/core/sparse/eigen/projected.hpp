// The small dense eigenproblem of a Krylov basis. Matrices lie by columns, all with the order as leading dimension.
#pragma once

#include <vok/core_lapack.h>

#include <algorithm>
#include <limits>

#include "common/array.hpp"

namespace vok::core::sparse {

// Steps that return false were failed by LAPACK.
template <class T> class Projection {
public:
    // `largest` names the end of the spectrum whose values are to lead.
    Projection(i64 order, bool largest)
        : n_(order),
          largest_(largest),
          h_(size_t(n_ * n_), T(0)),
          q_(h_.size()),
          first_(size_t(n_)),
          second_(size_t(n_)),
          work_(size_t(work_per_row * n_))
    {
    }

    i64 order() const { return n_; }
    T& operator()(i64 i, i64 j) { return h_[size_t(i + j * n_)]; }
    T value(i64 i) const { return h_[size_t(i + i * n_)]; }
    // The Schur vectors. Those of a symmetric matrix are its eigenvectors.
    const T* schur_vectors() const { return q_.data(); }
    const T* eigenvectors() const { return y_.empty() ? q_.data() : y_.data(); }

    // How much of the basis's residual pair i has.
    T residual_share(i64 i) const
    {
        // Eigenvectors of a multiple value may be nearly parallel, and hide that only one of them is accurate.
        return std::max(std::abs(eigenvectors()[last_of(i)]), std::abs(q_[size_t(last_of(i))]));
    }

    // Whether values i - 1 and i are a complex pair, and the size of its imaginary part.
    bool is_pair(i64 i) const { return i > 0 && i < n_ && h_[size_t(i + (i - 1) * n_)] != 0; }
    T imaginary(i64 i) const { return y_.empty() ? T(0) : std::abs(second_[size_t(i)]); }

    // Replaces the symmetric matrix of the upper triangle by its eigenvalues, the wanted ones first.
    bool diagonalize(bool tridiagonal)
    {
        T *const d = first_.data(), *const e = second_.data();
        i64 info = 0;
        if (tridiagonal) {
            for (i64 i = 0; i < n_; ++i) d[i] = value(i);
            for (i64 i = 0; i + 1 < n_; ++i) e[i] = (*this)(i, i + 1);
        } else {
            T *const tau = work_.data(), *const work = tau + n_;
            q_ = h_;
            sytrd('U', n_, q_.data(), n_, d, e, tau, work, work_size() - n_, &info);
            orgtr('U', n_, q_.data(), n_, tau, work, work_size() - n_, &info);
        }
        steqr(tridiagonal ? 'I' : 'V', n_, d, e, q_.data(), n_, work_.data(), &info);
        std::ranges::fill(h_, T(0));
        for (i64 i = 0; i < n_; ++i) (*this)(i, i) = d[largest_ ? n_ - 1 - i : i];
        for (i64 j = 0; largest_ && j < n_ / 2; ++j)
            std::swap_ranges(q_.data() + j * n_, q_.data() + (j + 1) * n_, q_.data() + (n_ - 1 - j) * n_);
        return info == 0;
    }

    // Replaces a general matrix by its real Schur form, which the wanted values and the one after them lead in order.
    bool triangularize(i64 wanted)
    {
        i64 info = 0, count = 0;
        gees('V', 'N', nullptr, n_, h_.data(), n_, &count, first_.data(), second_.data(), q_.data(), n_, work_.data(),
             work_size(), nullptr, &info);
        const i64 promising = std::min(std::max(wanted, n_ / 3) + 2 * (wanted / 3), 3 * n_ / 5);
        if (info != 0 || !bring_forward(std::max<i64>(promising, 1)) || !bring_forward(wanted)) return false;
        for (i64 leading = 1; leading <= std::min(wanted + 1, n_); ++leading)
            if (!bring_forward(leading)) return false;
        y_ = q_;
        trevc('R', 'B', nullptr, n_, h_.data(), n_, nullptr, 1, y_.data(), n_, n_, &count, work_.data(), &info);
        return true;
    }

    // Moves the best `count` values of a Schur form, and those equal to the last, to its front. They keep their order.
    bool bring_forward(i64 count)
    {
        Array<T> ranks(first_.size());
        for (i64 i = 0; i < n_; ++i) ranks[size_t(i)] = rank(value(i));
        std::nth_element(ranks.begin(), ranks.begin() + count - 1, ranks.end());
        Array<i64> selected(ranks.size());
        for (i64 i = 0; i < n_; ++i) selected[size_t(i)] = rank(value(i)) <= ranks[size_t(count - 1)];
        i64 info = 0, moved = 0, iwork = 0;
        T s = 0, sep = 0;
        trsen('N', 'V', selected.data(), n_, h_.data(), n_, q_.data(), n_, first_.data(), second_.data(), &moved, &s,
              &sep, work_.data(), work_size(), &iwork, 1, &info);
        return info == 0;
    }

    // The real parts of the eigenvalues of the leading block, a Hessenberg matrix that is destroyed; or nothing.
    Array<T> hessenberg_values(i64 order)
    {
        i64 info = 0;
        hseqr('E', 'N', order, 1, order, h_.data(), n_, first_.data(), second_.data(), nullptr, 1, work_.data(),
              work_size(), &info);
        return Array<T>(first_.begin(), first_.begin() + (info == 0 ? order : 0));
    }

    // What a residual of length `beta` couples with Schur vector j.
    T coupling(i64 j, T beta) const { return beta * q_[size_t(last_of(j))]; }

    // Keeps the leading block, and below it the row that couples it with the next vector of the basis.
    void truncate(i64 kept, T beta)
    {
        for (i64 j = 0; j < n_; ++j)
            for (i64 i = j < kept ? kept : 0; i < n_; ++i)
                (*this)(i, j) = i == kept && j < kept ? coupling(j, beta) : T(0);
    }

    // The lower the rank, the more a value is wanted.
    T rank(T value) const { return largest_ ? -value : value; }

private:
    static constexpr i64 work_per_row = 64;  // enough for the blocked forms of all routines

    i64 work_size() const { return i64(work_.size()); }
    i64 last_of(i64 column) const { return n_ - 1 + column * n_; }

    i64 n_;
    bool largest_;
    Array<T> h_, q_, y_;
    Array<T> first_, second_;  // the diagonals of a tridiagonal form, or real and imaginary parts of the values
    Array<T> work_;
};

}  // namespace vok::core::sparse
