// What the methods get and give: an operator, a request, and eigenpairs.
#pragma once

#include <unistd.h>
#include <vok/core_blas.h>
#include <vok/sparse_eigen.h>

#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/factors.hpp"
#include "layer/sparse/eigen/inverse.hpp"
#include "layer/sparse/eigen/rounding.hpp"

namespace vok::sparse::eigen {

template <class T> constexpr T epsilon = std::numeric_limits<T>::epsilon();

constexpr double share_of_memory = 0.5;
// Whether so many take less than this share of the machine's memory.
inline bool fits_memory(double numbers)
{
    const double bytes = double(sysconf(_SC_PHYS_PAGES)) * double(sysconf(_SC_PAGESIZE));
    return numbers * sizeof(double) < share_of_memory * bytes;
}

enum class Kind { matrix, pencil, left_gram, right_gram, inverse };

// A, B^-1 A, A A^T, A^T A or, for a factor L, inv(L) B inv(L)^T. None of the products is formed.
template <class T> class Operator {
public:
    const Kind kind;
    const T scale = 1;  // of A in a Gram operator: a power of 2 that keeps its eigenvalues within the type's range
    const Matrix<T>& a;
    const Matrix<T>* const b;
    Factors<T>* const b_factor;
    Halves<T>* const halves = nullptr;

    Operator(Kind kind, const Matrix<T>& a, const Matrix<T>* b = nullptr, Factors<T>* b_factor = nullptr)
        : kind(kind), a(a), b(b), b_factor(b_factor), order_(order_of(kind, a))
    {
    }
    Operator(Kind kind, const Matrix<T>& a, T scale)
        : kind(kind), scale(scale), a(a), b(nullptr), b_factor(nullptr), order_(order_of(kind, a))
    {
    }

    Operator(const Operator& of, Halves<T>& halves)
        : kind(Kind::inverse), a(of.a), b(of.b), b_factor(nullptr), halves(&halves), order_(of.order())
    {
    }

    bool is_pencil() const { return kind == Kind::pencil; }
    bool is_gram() const { return kind == Kind::left_gram || kind == Kind::right_gram; }
    i64 order() const { return order_; }
    // How blocks of vectors lie. The solver takes columns.
    i32 layout() const { return is_pencil() ? VOK_SPARSE_COLUMN_MAJOR : VOK_SPARSE_ROW_MAJOR; }

    void apply(const T* x, T* y, i64 vectors = 1)
    {
        if (kind == Kind::inverse) {
            const i64 size = order() * vectors;
            std::copy_n(x, size, y);
            halves->solve_upper(y, vectors);
            if (b) {
                between_.resize(std::max(between_.size(), size_t(size)));
                b->multiply(VOK_SPARSE_NON_TRANSPOSE, y, between_.data(), vectors, VOK_SPARSE_COLUMN_MAJOR);
                std::copy_n(between_.data(), size, y);
            }
            halves->solve_lower(y, vectors);
            return;
        }
        if (!is_gram()) {
            a.multiply(VOK_SPARSE_NON_TRANSPOSE, x, y, vectors, layout());
            if (is_pencil()) b_factor->solve(y, vectors);
            return;
        }
        const bool left = kind == Kind::left_gram;
        const i64 size = vectors * (left ? a.cols : a.rows);
        between_.resize(std::max(between_.size(), size_t(size)));
        a.multiply(left ? VOK_SPARSE_TRANSPOSE : VOK_SPARSE_NON_TRANSPOSE, x, between_.data(), vectors);
        if (scale != 1) core::scal(size, scale, between_.data(), 1);
        a.multiply(left ? VOK_SPARSE_NON_TRANSPOSE : VOK_SPARSE_TRANSPOSE, between_.data(), y, vectors);
        if (scale != 1) core::scal(order() * vectors, scale, y, 1);
    }

    // Of A.
    const T* row_sizes()
    {
        if (row_sizes_.empty()) row_sizes_ = row_sizes_of(a.triangle());
        return row_sizes_.data();
    }

private:
    static i64 order_of(Kind kind, const Matrix<T>& a) { return kind == Kind::right_gram ? a.cols : a.rows; }

    const i64 order_;
    Array<T> between_, row_sizes_;
};

// The Gram operator of the lower order: all its eigenvalues are squares of singular values.
template <class T> Kind smaller_gram(const Matrix<T>& a)
{
    return a.rows < a.cols ? Kind::left_gram : Kind::right_gram;
}

// The caller's wishes, with defaults in place of zeros.
struct Request {
    bool largest;
    i64 count;
    bool by_krylov, automatic;
    i64 digits, basis, limit, filter_terms;
    bool vectors, absolute, true_residuals;

    double tolerance() const { return std::pow(10.0, 1 - double(digits)); }

    // The vectors in a Krylov basis.
    i64 basis_size(i64 n) const
    {
        // Locked pairs, the best one after them, one to keep it company and one to expand into.
        constexpr i64 least_spare = 3;
        const i64 usual = count < 200 ? std::max<i64>(2 * count, 18) + 10 : count + count / 2 + count / 10;
        // The automatic method counts on what a usual restart does, and gives up after a few of them.
        return std::min(std::max(basis, basis == 0 || automatic ? usual : count + least_spare), n);
    }
};

// In ascending order, the vectors one behind the other.
template <class T> struct Pairs {
    Array<T> values, residuals, vectors;
    T norm = 0;  // about the largest size of any eigenvalue
    i64 outcome = VOK_EV_CONVERGED;

    // Turns pairs found from the upper end downwards into the right order. The residuals stay in the order found.
    void reverse()
    {
        std::ranges::reverse(values);
        const i64 count = i64(values.size());
        if (!vectors.empty()) reverse_columns(vectors.data(), i64(vectors.size()) / count, count);
    }
};

template <class T> Pairs<T> solve_by_krylov(Operator<T>& op, const Request& request);
template <class T> Pairs<T> solve_by_feast(Operator<T>& op, const Request& request);
// For eigenvalues; a pencil needs no factor of B.
template <class T> Pairs<T> solve_automatically(Operator<T>& op, const Request& request);

// The vectors are those of this Gram operator, to which the residuals belong too.
template <class T> Pairs<T> singular_pairs(const Matrix<T>& a, Kind side, const Request& request);

}  // namespace vok::sparse::eigen
