// Singular vectors of the longer side of a matrix: the images of those of the shorter side.
#pragma once

#include "layer/sparse/eigen/normal_inverse.hpp"

namespace vok::sparse::eigen {

// The image C v of a smaller value has too many rounding errors: epsilon |A| / s.
constexpr double least_value_of_image = 1e-4;
// Less than this of a vector is nothing but what rounding has left of it.
constexpr double least_part = 1e-8;
constexpr int most_tries = 10, most_passes = 40;
// Conjugate gradients have come to an end when so many steps haven't halved the gradient; with an inverse, few.
constexpr i64 most_steps_in_vain = 10000, few_steps_in_vain = 20;

// The images C x of all vectors x that are orthogonal to some right vectors.
template <class T> class OtherImages {
public:
    // An inverse of C^T C that is accurate for them saves nearly all steps. It may be null.
    OtherImages(Map<T>& c, const Array<T>& vectors, NormalInverse<T>* near_inverse)
        : c_(c), found_{c.cols, vectors}, near_inverse_(near_inverse)
    {
    }

    // Takes C x from u, and x from v, so that nothing of these images is left in u. False if the steps don't suffice,
    // which are counted down.
    bool take_from(T* u, T* v, i64& steps) const
    {
        const i64 m = c_.rows, n = c_.cols;
        const T size = length_of(u, m);
        Array<T> direction(size_t(n), T(0)), image(static_cast<size_t>(m));
        const i64 in_vain = near_inverse_ ? few_steps_in_vain : most_steps_in_vain;
        T length = 1, rest = 1, halved = std::numeric_limits<T>::infinity();
        for (i64 left = in_vain; left > 0 && steps > 0; --left, --steps) {
            Array<T> gradient = gradient_for(u);
            rest = length_of(gradient.data(), n);
            if (rest <= zero<T> * size) break;
            if (rest < halved / 2) {
                halved = rest;
                left = in_vain;
            }
            const T before = std::exchange(length, near_inverse_ ? solve_for(gradient) : rest);
            core::scal(n, (length / before) * (length / before), direction.data(), 1);
            core::axpy(n, T(1), gradient.data(), 1, direction.data(), 1);
            c_.multiply(direction.data(), image.data());
            const T part = length / length_of(image.data(), m);
            core::axpy(m, -part * part, image.data(), 1, u, 1);
            if (v) core::axpy(n, -part * part, direction.data(), 1, v, 1);
        }
        return rest <= shift<T> * size;
    }

    // 0 if u has nothing of them.
    T part_in(const T* u) const { return length_of(gradient_for(u).data(), c_.cols); }

private:
    Array<T> gradient_for(const T* u) const
    {
        Array<T> x(static_cast<size_t>(c_.cols));
        c_.multiply_transposed(u, x.data());
        found_.take_from(x.data());
        return x;
    }

    // Takes a gradient to about the solution that it belongs to, and returns the root of their product.
    T solve_for(Array<T>& gradient) const
    {
        const Array<T> before = gradient;
        near_inverse_->solve(gradient.data());
        found_.take_from(gradient.data());
        return std::sqrt(core::dot(c_.cols, before.data(), 1, gradient.data(), 1));
    }

    Map<T>& c_;
    const Subspace<T> found_;
    NormalInverse<T>* const near_inverse_;
};

template <class T> class Images {
public:
    // The right vectors of C that were found, in ascending order of their values.
    Images(Map<T>& c, const Array<T>& vectors, NormalInverse<T>* near_inverse)
        : c_(c), vectors_(vectors), others_(c, vectors, near_inverse), images_{c.rows}
    {
    }

    // The images C v, the most accurate one first. Where a small value has lost its image to rounding errors,
    // take_foreign(u, i) takes out of image i what belongs to other values, but for those above, whose images are
    // known. The image of a zero is nothing but rounding errors, and mostly gives way to a random vector. False if a
    // vector isn't found.
    template <class TakeForeign> bool form(const Array<T>& values, bool largest, const TakeForeign& take_foreign)
    {
        const i64 m = c_.rows, k = i64(values.size());
        bool found = true;
        Array<T> image(static_cast<size_t>(m));
        Random random = Random::normal();
        for (i64 i = k - 1; i >= 0; --i) {
            c_.multiply(vectors_.data() + i * c_.cols, image.data());
            normalize(image.data(), m);
            bool good = values[size_t(i)] >= T(least_value_of_image);
            for (int tries = 0; !good && tries < most_tries; ++tries) {
                if (tries > 0) random.fill(image.data(), m);
                normalize(image.data(), m);
                good = correct(image.data(), largest, [&](T* u) { return take_foreign(u, i); });
                if (gave_up_) return false;
            }
            found &= good;
            images_.add(image.data());
        }
        orthonormalize(images_.vectors.data(), m, k);
        reverse_columns(images_.vectors.data(), m, k);
        return found;
    }

    const OtherImages<T>& others() const { return others_; }
    Array<T>& vectors() { return images_.vectors; }

private:
    // Of the unit vector u. False if next to nothing is left of it.
    template <class TakeForeign> bool correct(T* u, bool largest, const TakeForeign& take_foreign)
    {
        T foreign = 1;
        for (int pass = 1; pass <= most_passes && foreign > T(pass) * zero<T>; ++pass) {
            gave_up_ = !take_foreign(u);
            if (gave_up_) return false;
            for (int times = 0; times < 2; ++times) images_.take_from(u);
            if (!(length_of(u, c_.rows) > least_part)) return false;
            normalize(u, c_.rows);
            if (largest) return true;
            foreign = others_.part_in(u);
        }
        return foreign <= shift<T>;
    }

    Map<T>& c_;
    const Array<T>& vectors_;
    const OtherImages<T> others_;
    Subspace<T> images_;
    bool gave_up_ = false;
};

}  // namespace vok::sparse::eigen
