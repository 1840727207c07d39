// An orthonormal Krylov basis V with  Op V = V H + beta v e^T,  where v, the next vector, stands behind its columns.
// Every step works on the same strips of rows, which therefore stay in the caches of their processors.
#pragma once

#include "core/sparse/eigen/projected.hpp"
#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/problem.hpp"

namespace vok::sparse::eigen {

template <class T> class Basis {
public:
    core::sparse::Projection<T> h;

    Basis(Operator<T>& op, i64 columns, bool largest, Random random)
        : h(columns, largest),
          op_(op),
          n_(op.order()),
          ld_(ceil_div(n_, line) * line),
          strips_(n_, columns),
          random_(random),
          v_(size_t(ld_ * (columns + 1))),
          partial_(size_t(strips_.count() * (columns + line))),
          coefficients_(size_t(columns))
    {
        start_afresh(0);
    }

    T beta() const { return beta_; }
    // The largest length of any product so far.
    T norm() const { return norm_; }

    // Lanczos: builds column j of H and vector j + 1. `follows` tells that the step before built vector j. Without
    // the pass of Gram-Schmidt only extreme Ritz values can be trusted. False if the space has become invariant.
    bool lanczos_step(i64 j, bool follows, bool with_pass)
    {
        T *const v = column(j), *const w = column(j + 1);
        op_.apply(v, w);
        const T before = follows ? beta_ : T(0);
        const T alpha = T(strips_.reduce([&](Slice rows) {
            if (follows) core::axpy(rows.size, -before, v - ld_ + rows.first, 1, w + rows.first, 1);
            return core::dot(rows.size, v + rows.first, 1, w + rows.first, 1);
        }));
        h(j, j) = alpha;
        if (follows) h(j - 1, j) = before;
        const auto subtract = [&](Slice rows) { core::axpy(rows.size, -alpha, v + rows.first, 1, w + rows.first, 1); };
        beta_ = with_pass ? orthogonalize(j + 1, 1, &h(0, j), subtract) : length_after(w, subtract);
        return finish_step(j);
    }

    // Arnoldi: the same for an operator that isn't symmetric, with two passes.
    bool arnoldi_step(i64 j)
    {
        op_.apply(column(j), column(j + 1));
        beta_ = orthogonalize(j + 1, 2, &h(0, j), [](Slice) {});
        const bool goes_on = finish_step(j);
        if (j + 1 < h.order()) h(j + 1, j) = beta_;
        return goes_on;
    }

    // Vector j := a random one that is orthogonal to those before it.
    void start_afresh(i64 j)
    {
        random_.fill(column(j), n_);
        if (j > 0) orthogonalize(j, 2, nullptr, [](Slice) {});
        normalize(column(j), n_);
    }

    // x := V y for so many columns of y, one vector behind the other.
    void combine(const T* y, i64 count, T* x)
    {
        strips_.run([&](Slice rows, i64) { multiply(rows, y, count, x + rows.first, n_); });
    }

    // Turns the leading Ritz vectors x of a symmetric operator into  Op x / value,  for which all is known. A value
    // that is less than its residual is rounding alone.
    void improve(i64 count, T* x)
    {
        for (i64 i = 0; i < count && beta_ != 0; ++i)
            if (const T part = h.coupling(i, beta_); std::abs(part) < std::abs(h.value(i)))
                core::axpy(n_, part / h.value(i), column(h.order()), 1, x + i * n_, 1);
    }

    // Keeps the leading Schur vectors. They go on with the next vector, or as an invariant space with a fresh one.
    void compress(i64 kept, bool afresh)
    {
        strips_.run([&](Slice rows, i64) {
            Array<T> product(size_t(std::min(rows.size, rows_at_once) * kept));
            for (i64 done = 0; done < rows.size; done += rows_at_once) {
                const Slice part{rows.first + done, std::min(rows_at_once, rows.size - done)};
                multiply(part, h.schur_vectors(), kept, product.data(), part.size);
                for (i64 j = 0; j < kept; ++j)
                    std::copy_n(product.data() + j * part.size, part.size, column(j) + part.first);
            }
            std::copy_n(column(h.order()) + rows.first, rows.size, column(kept) + rows.first);
        });
        h.truncate(kept, afresh ? T(0) : beta_);
        if (afresh) start_afresh(kept);
    }

private:
    static constexpr i64 line = 16;  // numbers that keep two threads off one cache line
    static constexpr i64 rows_at_once = 256;
    // A pass that leaves less than this of a vector leaves its own rounding errors in it, and is repeated.
    static constexpr T clean_share = T(0.7);
    static constexpr int most_passes = 3;

    T* column(i64 j) { return v_.data() + j * ld_; }

    void multiply(Slice rows, const T* y, i64 count, T* x, i64 ldx)
    {
        const i64 m = h.order();
        core::gemm('N', 'N', rows.size, count, m, T(1), v_.data() + rows.first, ld_, y, m, T(0), x, ldx);
    }

    template <class Change> T length_after(T* w, const Change& change)
    {
        const auto length = [&](Slice rows) {
            change(rows);
            return length_of(w + rows.first, rows.size);
        };
        return T(strips_.reduce(length, [](double a, double b) { return std::hypot(a, b); }));
    }

    // Classical Gram-Schmidt for vector j, after first(rows) on each of its strips. Adds the coefficients to `sums`
    // and returns the length that is left.
    T orthogonalize(i64 j, int least_passes, T* sums, FunctionRef<void(Slice)> first)
    {
        T *const w = column(j), *const c = coefficients_.data();
        const i64 apart = h.order() + line;
        for (int pass = 1;; ++pass) {
            strips_.run([&](Slice rows, i64 strip) {
                if (pass == 1) first(rows);
                core::gemv('T', rows.size, j, T(1), v_.data() + rows.first, ld_, w + rows.first, 1, T(0),
                           partial_.data() + strip * apart, 1);
            });
            std::fill_n(c, j, T(0));
            for (i64 strip = 0; strip < strips_.count(); ++strip)
                for (i64 i = 0; i < j; ++i) c[i] += partial_[size_t(strip * apart + i)];
            const T left = length_after(w, [&](Slice rows) {
                core::gemv('N', rows.size, j, T(-1), v_.data() + rows.first, ld_, c, 1, T(1), w + rows.first, 1);
            });
            for (i64 i = 0; sums && i < j; ++i) sums[i] += c[i];
            const bool clean = left >= clean_share * std::hypot(left, length_of(c, j));
            if (clean && pass >= least_passes) return left;
            if (pass == most_passes) return left * 0;  // only rounding errors; a NaN stays one
        }
    }

    bool finish_step(i64 j)
    {
        const T product = std::hypot(length_of(&h(0, j), j + 1), beta_);
        require(std::isfinite(product));
        norm_ = std::max(norm_, product);
        if (j + 1 == n_ || beta_ <= std::max(4 * epsilon<T> * product, std::numeric_limits<T>::min())) {
            beta_ = 0;
            return false;
        }
        strips_.run([&](Slice rows, i64) { core::scal(rows.size, 1 / beta_, column(j + 1) + rows.first, 1); });
        return true;
    }

    Operator<T>& op_;
    const i64 n_, ld_;
    const Strips strips_;
    Random random_;
    Array<T> v_, partial_, coefficients_;
    T beta_ = 0, norm_ = 0;
};

}  // namespace vok::sparse::eigen
