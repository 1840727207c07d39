// Dot products in a fixed order. Each product is rounded before it is added: this file is compiled without fused
// operations.
#include "layer/sparse/dot.hpp"

#include "common/scalar.hpp"

namespace vok::sparse {

// Floating-point addition is not associative, so the grouping and order of the sums are part of
// the result: regrouping them can change the last bits.
template <class T> T dot_product(i64 n, const T* x, const T* y)
{
    const i64 whole = n - n % 4;
    T sum = 0;
    if (n < 1) return sum;
    if constexpr (is_complex<T>) {
        const auto term = [&](i64 i) { return product(conjugate(x[i]), y[i]); };
        for (i64 i = 0; i < whole; i += 4) sum = ((sum + term(i)) + (term(i + 1) + term(i + 2))) + term(i + 3);
        // The rest is added from the end backwards: n = 7 gives whole = 4, then terms 6, 5, 4. The
        // real branch goes forwards.
        for (i64 i = n - 1; i >= whole; --i) sum += term(i);
    } else {
        typedef T Four [[gnu::vector_size(4 * sizeof(T))]];
        Four lanes = {};
        // Lane k sums the terms whose index is k modulo 4.
        for (i64 i = 0; i < whole; i += 4)
            lanes += Four{x[i], x[i + 1], x[i + 2], x[i + 3]} * Four{y[i], y[i + 1], y[i + 2], y[i + 3]};
        sum = (lanes[0] + lanes[2]) + (lanes[1] + lanes[3]);
        for (i64 i = whole; i < n; ++i) sum += x[i] * y[i];
    }
    return sum;
}

// The header only declares the template, so callers elsewhere link to these instantiations.
template float dot_product(i64, const float*, const float*);
template double dot_product(i64, const double*, const double*);
template std::complex<float> dot_product(i64, const std::complex<float>*, const std::complex<float>*);
template std::complex<double> dot_product(i64, const std::complex<double>*, const std::complex<double>*);

}  // namespace vok::sparse
