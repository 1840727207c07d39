// How threads share the rows of a plain product, whatever holds the matrix.
#pragma once

#include "common/function_ref.hpp"
#include "core/sparse/record_views.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/spblas/drivers.hpp"

namespace vok::sparse {

using core::sparse::Operands, core::sparse::vectors;

// The lines of a matrix: rows, rows of blocks or slices.
struct MatrixLines {
    i64 count, height, rows;  // a line has `height` rows, but the last ends with the matrix
    i64 work;                 // of all, in any unit
    double nanoseconds;       // that they take on one thread

    // The first line of a piece, for pieces of about the same work.
    template <class Before> i64 first_of(i64 piece, i64 pieces, const Before& work_before) const
    {
        if (piece == 0 || piece == pieces) return piece == 0 ? 0 : count;
        return core::sparse::first_behind(work / pieces * piece, count, work_before);
    }

    i64 pieces() const;
};

template <class View> auto work_of(const View& a)
{
    return core::sparse::LineWork(a.starts, a.ends, a.rows / core::sparse::line_height(a));
}

template <class View> MatrixLines lines_of(const View& a, i64 columns, i64 work)
{
    // With everything in the cache, where it matters; more columns share the loads of an entry.
    constexpr double entry_time = 0.03 * sizeof(typename View::Value), further_column = 0.25;
    const i64 height = core::sparse::line_height(a);
    return {a.rows / height, height, a.rows, work,
            entry_time * double(work) * double(height * height) * (1 + further_column * double(columns - 1))};
}

template <class View> MatrixLines lines_of(const View& a) { return lines_of(a, 1, work_of(a).total()); }

// Rows that a kernel is given at a time, or one line if that has more.
constexpr i64 rows_of_portion = 512;

// Has multiply(first, last, operands) form the lines of the result; the operands' C starts with the first of them.
// With `dot`, the result is a vector y, and *dot becomes the sum of conj(x[i]) y[i].
template <class T>
void share_product(const MatrixLines& lines, FunctionRef<i64(i64 line)> work_before,
                   FunctionRef<void(i64 first, i64 last, const Operands<T>&)> multiply, const Operands<T>& to, T* dot);

template <class View, class T> void multiply_shared(const View& a, const Operands<T>& to, T* dot = nullptr)
{
    const auto work = work_of(a);
    const auto share_rows = [](i64 rows, i64 columns, const auto& copy) {
        constexpr i64 unit = 64;
        constexpr double number_time = 0.06 * sizeof(T);
        const i64 pieces =
            MatrixLines{ceil_div(rows, unit), unit, rows, rows, number_time * double(rows * columns)}.pieces();
        run_parallel(pieces, [&](i64 piece) { copy(slice_in_units(rows, unit, pieces, piece)); });
    };
    const auto share_lines = [&](const Operands<T>& panel, const auto& multiply) {
        share_product<T>(
            lines_of(a, panel.n, work.total()), [&](i64 line) { return work.before(line); }, multiply, panel, dot);
    };
    spblas::multiply_panels(a, to, share_rows, share_lines);
}

// The product with a handle that nothing was prepared for: on threads where the stored lines are rows of the result.
template <class T, class I> void multiply_unprepared(const Handle<I>& a, const Form& form, const Operands<T>& to)
{
    with_view<T>(a, form, [&]<class View>(const View& view, const Form& of_view) {
        if constexpr (View::whole_rows)
            if (core::sparse::is_plain<T>(of_view)) return multiply_shared(view, to);
        spblas::multiply(view, of_view, to.by_rows, to.n, to.alpha, to.b, to.ldb, to.beta, to.c, to.ldc);
    });
}

}  // namespace vok::sparse
