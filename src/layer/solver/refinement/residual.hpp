// Products with the matrix that was factored, and how well a solution fits it.
#pragma once

#include "common/array.hpp"
#include "common/function_ref.hpp"
#include "common/instances.hpp"
#include "core/solver/solve/plan.hpp"

namespace vok::solver {

// What extended sums are carried in.
template <class T> using WideReal = std::conditional_t<sizeof(Real<T>) == 4, double, long double>;
template <class T> using Wide = std::conditional_t<is_complex<T>, std::complex<WideReal<T>>, WideReal<T>>;

// The larger of two measures; a NaN stays, so that it never passes for a small number.
template <class R> R worse(R a, R b) { return b > a || std::isnan(b) ? b : a; }

// op(A) as the solver's callers hold it: compressed rows of values or of square blocks, of which the even types have
// the upper triangle. Vectors have order() rows and follow each other without gaps.
template <class T, class I> struct SystemMatrix {
    i64 type;
    Operation operation;
    i64 block_rows, block;
    const I *starts, *indices;
    const T* values;
    i64 base;
    bool blocks_by_columns = true;

    i64 order() const { return block_rows * block; }
    i64 value_count() const { return block_rows > 0 ? (starts[block_rows] - starts[0]) * block * block : 0; }

    // y = op(A) x
    void multiply(i64 columns, const T* x, T* y) const;

    // r = op(A) x - b; returns its largest modulus. With `sums`, which has order() places, they are extended.
    Real<T> residual(i64 columns, const T* x, const T* b, T* r, Wide<T>* sums = nullptr) const;

    // r = op(A) x - b and sizes = |op(A)| |x|, in one pass over A.
    void measure(i64 columns, const T* x, const T* b, T* r, Real<T>* sizes) const;

    // Those of op(A), with both of its triangles.
    void each_entry(FunctionRef<void(i64 row, i64 column, T value)> body) const;
};

template <class T> void take_moduli(i64 count, const T* values, Real<T>* moduli);

// How well a solution fits.
struct Fit {
    double residual = 0;    // its largest modulus
    double error = 0;       // the backward error
    double right_side = 0;  // the largest |b|
};

// For each right-hand side, with bound = |op(A)| |x|. The error is the componentwise one, max |r| / (bound + |b|) over
// the rows where neither of the two is 0. Residuals up to `negligible` count as 0.
template <class T>
Array<Fit> fit_columns(i64 n, i64 columns, const Real<T>* bound, const T* b, const T* r, Real<T> negligible = 0);

// The backward error of all right-hand sides together.
template <class T, class I> class BackwardError {
public:
    BackwardError(const SystemMatrix<T, I>& a, i64 columns);

    Real<T> operator()(const T* x, const T* b, const T* r);

private:
    i64 columns_;
    Array<Real<T>> moduli_, x_, bound_;
    SystemMatrix<Real<T>, I> a_;
};

// How iparm holds a backward error.
inline i64 error_bits(double error) { return std::bit_cast<uint32_t>(std::abs(float(error))); }

#define VOK_DECLARE(T, I)                      \
    extern template struct SystemMatrix<T, I>; \
    extern template class BackwardError<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_DECLARE)
#undef VOK_DECLARE

}  // namespace vok::solver
