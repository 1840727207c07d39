// Real or complex numbers side by side in a vector register, for kernels that are written once for vectors of any
// length.
#pragma once

#include <cstring>
#include <utility>

#include "common/scalar.hpp"
#include "common/vectors.hpp"

namespace vok::core::sparse {

// Packs go by reference: by value, wide ones would be passed differently with and without wide registers.
template <class T, int count> class RegisterPack {
    using R = Real<T>;
    static constexpr int lanes = count * (is_complex<T> ? 2 : 1);
    using Vector = typename VectorOf<R, lanes>::type;

public:
    void load(const T* from) { std::memcpy(&v_, from, sizeof(v_)); }
    void store(T* to) const { std::memcpy(static_cast<void*>(to), &v_, sizeof(v_)); }

    // Single loads: the processors' gather instructions are slower.
    template <class I> void gather(const T* from, const I* places)
    {
        constexpr int parts = lanes / count;
        with_lanes([&](auto... lane) {
            v_ = Vector{reinterpret_cast<const R*>(from + places[lane / parts])[lane % parts]...};
        });
    }

    void add(const RegisterPack& b) { v_ += b.v_; }

    void add_multiple(R a, const RegisterPack& b) { v_ += a * b.v_; }

    // Of complex numbers: adds b times a times i.
    void add_turned(R a, const RegisterPack& b)
    {
        Vector factors;
        alternate(-1, 1, factors);
        with_lanes([&](auto... lane) { v_ += a * factors * __builtin_shufflevector(b.v_, b.v_, (lane ^ 1)...); });
    }

    void conjugate(bool wanted)
    {
        Vector signs;
        alternate(1, wanted ? -1 : 1, signs);
        v_ *= signs;
    }

    void add_product(T a, const RegisterPack& b)
    {
        add_multiple(std::real(a), b);
        if constexpr (is_complex<T>) add_turned(a.imag(), b);
    }

    void add_product(const RegisterPack& a, const RegisterPack& b)
    {
        if constexpr (is_complex<T>)
            with_lanes([&](auto... lane) {
                const Vector turned = __builtin_shufflevector(b.v_, -b.v_, (lane % 2 ? lane - 1 : lanes + lane + 1)...);
                v_ += __builtin_shufflevector(a.v_, a.v_, (lane & ~1)...) * b.v_;
                v_ += __builtin_shufflevector(a.v_, a.v_, (lane | 1)...) * turned;
            });
        else
            v_ += a.v_ * b.v_;
    }

    bool has_nan() const
    {
        R sum = 0, parts[lanes];
        std::memcpy(parts, &v_, sizeof(v_));
        for (const R part : parts) sum += std::abs(part);
        return std::isnan(sum);
    }

private:
    // Calls f(0, 1, ...) with constants.
    template <class F> static void with_lanes(const F& f)
    {
        [&]<int... lane>(std::integer_sequence<int, lane...>) { f(std::integral_constant<int, lane>()...); }
        (std::make_integer_sequence<int, lanes>());
    }

    static void alternate(R even, R odd, Vector& result)
    {
        with_lanes([&](auto... lane) { result = Vector{(lane % 2 ? odd : even)...}; });
    }

    Vector v_ = {};
};

// A sum of packs, each times a number. The products with imaginary parts are summed apart and turned by i only at
// the end, where conjugating all the numbers costs no more than a sign.
template <class T, int count> class PackSum {
public:
    void add(T a, const T* from)
    {
        RegisterPack<T, count> b;
        b.load(from);
        real_.add_multiple(std::real(a), b);
        if constexpr (is_complex<T>) imaginary_.add_multiple(a.imag(), b);
    }

    void add(const PackSum& other)
    {
        real_.add(other.real_);
        if constexpr (is_complex<T>) imaginary_.add(other.imaginary_);
    }

    void total(bool numbers_conjugated, RegisterPack<T, count>& result) const
    {
        result = real_;
        if constexpr (is_complex<T>) result.add_turned(numbers_conjugated ? -1 : 1, imaginary_);
    }

    // A result of zeros becomes alpha times the sum + beta y. With beta = 0, y isn't read: it may be a NaN.
    void updated(bool numbers_conjugated, T alpha, T beta, const T* y, RegisterPack<T, count>& result) const
    {
        RegisterPack<T, count> sum, old;
        total(numbers_conjugated, sum);
        if (beta == T(1)) {
            result.load(y);
        } else if (beta != T(0)) {
            old.load(y);
            result.add_product(beta, old);
        }
        result.add_product(alpha, sum);
    }

private:
    RegisterPack<T, count> real_, imaginary_;
};

// A pack that many numbers, or their conjugates, will be multiplied with: it is turned by i once for all.
template <class T, int count> class Multiplicand {
public:
    void load(T factor, const T* from, bool numbers_conjugated)
    {
        RegisterPack<T, count> b;
        b.load(from);
        plain_.add_product(factor, b);
        if constexpr (is_complex<T>) turned_.add_turned(numbers_conjugated ? -1 : 1, plain_);
    }

    void add_multiple_to(T a, RegisterPack<T, count>& sum) const
    {
        sum.add_multiple(std::real(a), plain_);
        if constexpr (is_complex<T>) sum.add_multiple(a.imag(), turned_);
    }

    void add_multiple_to(T a, T* y) const
    {
        RegisterPack<T, count> sum;
        sum.load(y);
        add_multiple_to(a, sum);
        sum.store(y);
    }

private:
    RegisterPack<T, count> plain_, turned_;
};

}  // namespace vok::core::sparse
