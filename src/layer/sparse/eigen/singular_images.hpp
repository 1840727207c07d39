// Singular vectors of the longer side of a matrix: the images of those of the shorter side.
#pragma once

#include "layer/sparse/eigen/singular_maps.hpp"

namespace vok::sparse::eigen {

// The image C v of a smaller value has too many rounding errors: epsilon |A| / s.
constexpr double least_value_of_image = 1e-4;
// Less than this of a vector is nothing but what rounding has left of it.
constexpr double least_part = 1e-8;
constexpr int most_tries = 10, most_passes = 40;
// Conjugate gradients have come to an end when so many steps haven't halved the gradient.
constexpr i64 most_steps_in_vain = 10000;

// The images C x of all vectors x that are orthogonal to some right vectors.
template <class T> class OtherImages {
public:
    OtherImages(Map<T>& c, const Array<T>& vectors) : c_(c), found_{c.cols, vectors} {}

    // Takes C x from u, and x from v, so that nothing of these images is left in u. False if that takes more steps.
    bool take_from(T* u, T* v = nullptr, i64 most = std::numeric_limits<i64>::max()) const
    {
        const i64 m = c_.rows, n = c_.cols;
        const T size = length_of(u, m);
        Array<T> direction(size_t(n), T(0)), image(static_cast<size_t>(m));
        T length = 1, halved = std::numeric_limits<T>::infinity();
        for (i64 step = 0, last = most_steps_in_vain; step < std::min(most, last); ++step) {
            const Array<T> gradient = gradient_for(u);
            const T before = std::exchange(length, length_of(gradient.data(), n));
            if (length <= zero<T> * size) break;
            if (length < halved / 2) {
                halved = length;
                last = step + most_steps_in_vain;
            }
            core::scal(n, (length / before) * (length / before), direction.data(), 1);
            core::axpy(n, T(1), gradient.data(), 1, direction.data(), 1);
            c_.multiply(direction.data(), image.data());
            const T part = length / length_of(image.data(), m);
            core::axpy(m, -part * part, image.data(), 1, u, 1);
            if (v) core::axpy(n, -part * part, direction.data(), 1, v, 1);
        }
        return length <= shift<T> * size;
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

    Map<T>& c_;
    const Subspace<T> found_;
};

template <class T> class Images {
public:
    // The right vectors of C that were found, in ascending order of their values.
    Images(Map<T>& c, const Array<T>& vectors) : c_(c), vectors_(vectors), others_(c, vectors), images_{c.rows} {}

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
