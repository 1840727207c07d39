// Flexible GMRES for one right-hand side, with a factor of almost the same matrix. Where k pivots were replaced, the
// factor is that of a matrix which differs in rank k, and some k + 1 steps undo it.
#pragma once

#include "layer/blas/threaded.hpp"
#include "layer/solver/refinement/measured_system.hpp"

namespace vok::solver {

// The method of Saad, with each row measured by its size. From v(0) = R / |R| with R(i) = r(i) / size(i), step k makes
//
//   c(k) = the factor's answer to v(k) size,   op(A) c(k) / size = h(0, k) v(0) + ... + h(k + 1, k) v(k + 1)
//
// with orthonormal v. y(0) c(0) + ... + y(k) c(k) then leaves least of R where y makes | |R| e(0) - H y | least. A
// correction that A takes to rounding errors ends it: with that, x could grow without an end.
template <class T> class Gmres {
public:
    explicit Gmres(MeasuredSystem<T>& system)
        : system_(system),
          n_(system.n),
          basis_((most_steps + 1) * n_),
          corrections_(most_steps * n_),
          right_side_(n_),
          zeros_(n_, T(0)),
          bound_(n_)
    {
    }

    // op(A) c = r, until what is left is down at `goal` as the rows are measured, or for as many steps as there is room
    // for. Adds to the count of solves, and returns the status of the one that failed.
    i32 correct(const T* r, const Real<T>* size, Real<T> goal, T* c, i64& solves)
    {
        std::fill_n(c, n_, T(0));
        T* const first = vector(0);
        for (i64 i = 0; i < n_; ++i) first[i] = r[i] / size[i];
        const Real<T> norm = threaded::nrm2(n_, first, 1);
        if (!(norm > goal) || std::isinf(norm)) return status::ok;
        threaded::scal(n_, T(1 / norm), first, 1);
        rest_[0] = norm;
        i64 steps = 0;
        while (steps < most_steps && std::abs(rest_[steps]) > goal) {
            ++solves;
            const i32 failure = find_correction(steps, size);
            if (failure != status::ok) return failure;
            if (!take_in(steps, size)) break;
            ++steps;
        }
        T y[most_steps];
        std::copy_n(rest_, steps, y);
        for (i64 k = steps - 1; k >= 0; --k) {
            y[k] /= h_[k][k];
            for (i64 j = 0; j < k; ++j) y[j] -= h_[k][j] * y[k];
        }
        threaded::gemv('N', n_, steps, T(1), corrections_.data(), n_, y, 1, T(0), c, 1);
        return status::ok;
    }

private:
    static constexpr i64 most_steps = 30;

    T* vector(i64 k) { return basis_.data() + k * n_; }
    T* correction(i64 k) { return corrections_.data() + k * n_; }

    i32 find_correction(i64 k, const Real<T>* size)
    {
        for (i64 i = 0; i < n_; ++i) right_side_[i] = vector(k)[i] * size[i];
        return system_.correct(1, right_side_.data(), correction(k));
    }

    // False if A takes correction(k) to rounding errors, but for what the corrections before it do.
    bool take_in(i64 k, const Real<T>* size)
    {
        T* const image = vector(k + 1);
        system_.measure(1, correction(k), zeros_.data(), image, bound_.data(), false);
        for (i64 i = 0; i < n_; ++i) {
            image[i] /= size[i];
            bound_[i] /= size[i];
        }
        const Real<T> rounding_errors =
            2 * std::numeric_limits<Real<T>>::epsilon() * threaded::nrm2(n_, bound_.data(), 1);

        // Gram and Schmidt's method, twice: once loses as many digits as the image shares with the others.
        T* const h = h_[k];
        std::fill_n(h, k + 1, T(0));
        for (int pass = 0; pass < 2; ++pass) {
            T share[most_steps];
            threaded::gemv('C', n_, k + 1, T(1), basis_.data(), n_, image, 1, T(0), share, 1);
            threaded::gemv('N', n_, k + 1, T(-1), basis_.data(), n_, share, 1, T(1), image, 1);
            for (i64 j = 0; j <= k; ++j) h[j] += share[j];
        }
        const Real<T> norm = threaded::nrm2(n_, image, 1);
        for (i64 j = 0; j < k; ++j) rotation_[j].turn(h[j], h[j + 1]);
        rotation_[k] = Rotation(h[k], norm);
        T below = norm;
        rotation_[k].turn(h[k], below);
        if (!(std::abs(h[k]) > rounding_errors) || std::isinf(std::abs(h[k]))) return false;
        rest_[k + 1] = 0;
        rotation_[k].turn(rest_[k], rest_[k + 1]);
        if (norm > 0) threaded::scal(n_, T(1 / norm), image, 1);
        return true;
    }

    // Turns (a, b), with b >= 0, into (a', 0).
    struct Rotation {
        Real<T> cosine = 1;
        T sine = 0;

        Rotation() = default;
        Rotation(T a, Real<T> b)
        {
            const Real<T> size = std::abs(a), length = std::hypot(size, b);
            if (length == 0) return;
            cosine = size / length;
            sine = size == 0 ? T(1) : a / size * (b / length);
        }
        void turn(T& a, T& b) const
        {
            const T turned = cosine * a + sine * b;
            b = cosine * b - conjugate(sine) * a;
            a = turned;
        }
    };

    MeasuredSystem<T>& system_;
    const i64 n_;
    Array<T> basis_, corrections_, right_side_;
    const Array<T> zeros_;
    Array<Real<T>> bound_;             // |op(A)| |c(k)| / size
    T h_[most_steps][most_steps + 1];  // by columns
    Rotation rotation_[most_steps];
    T rest_[most_steps + 1];  // |R| e(0), turned; the last is what is left
};

}  // namespace vok::solver
