// Y = A X with a matrix that every rank has, and vectors that the root has. One vector is shared by rows, several are
// dealt out whole. The x and y of the other ranks are their workspace.
#pragma once

#include "layer/cluster_solver/assembly.hpp"
#include "layer/spblas/drivers.hpp"

namespace vok::cluster {

template <class T, class I> class SharedProduct {
public:
    // The matrix counts from 1; of a triangle type it is the upper triangle.
    SharedProduct(const Communicator& ranks, i64 type, i64 n, const I* start, const I* column, const T* values)
        : ranks_(ranks), n_(n), a_{n, n, values, column, start, start + 1, 1, 1}
    {
        if (solver::is_triangle_type(type))
            form_.kind = solver::is_hermitian_type(type) ? spblas::Kind::hermitian : spblas::Kind::symmetric;
    }

    // May throw a Failure.
    void multiply(i64 columns, T* x, T* y) const
    {
        if (n_ > 0 && columns > 0) columns == 1 ? share_rows(x, y) : deal_columns(columns, x, y);
    }

private:
    solver::Range own_rows() const
    {
        return {first_row_of_share(n_, a_.starts, ranks_.rank(), ranks_.size()),
                first_row_of_share(n_, a_.starts, ranks_.rank() + 1, ranks_.size())};
    }

    void multiply_stored(solver::Range rows, const T* x, T* y) const
    {
        spblas::Csr<T, I> some = a_;
        some.rows = rows.size();
        some.starts += rows.first;
        some.ends += rows.first;
        spblas::multiply(some, spblas::Form{}, T(1), x, T(0), y);
    }

    void share_rows(T* x, T* y) const
    {
        const solver::Range own = own_rows();
        ranks_.broadcast(x, n_);
        if (form_.kind == spblas::Kind::general) {
            multiply_stored(own, x, y);
            return ranks_.gather(y, own.size(), y);
        }
        std::fill_n(y, n_, T(0));
        multiply_stored(own, x, y + own.first);
        for (i64 i = own.first; i < own.end; ++i)
            for (i64 p = a_.begin(i); p < a_.end(i); ++p) {
                const i64 j = a_.indices[p] - 1;
                const T mirrored = form_.kind == spblas::Kind::hermitian ? conjugate(a_.values[p]) : a_.values[p];
                y[j] += product(j == i ? mirrored - a_.values[p] : mirrored, x[i]);
            }
        ranks_.sum_at(0, y, n_);
    }

    // Equal runs of columns for all ranks, then one more each from rank 1 on; the root's stay where they are.
    void deal_columns(i64 columns, T* x, T* y) const
    {
        const i64 rank = ranks_.rank(), each = std::max<i64>(columns / ranks_.size(), 1);
        const i64 in_runs = std::min(each * ranks_.size(), columns);
        const i64 run = rank * each < in_runs ? each : 0, more = rank > 0 && rank <= columns - in_runs;
        const i64 rest = (ranks_.is_root() ? in_runs : run) * n_;
        ranks_.scatter(x, x, run * n_);
        ranks_.scatter(x + rest, x + rest, more * n_);
        if (run > 0) spblas::multiply(a_, form_, false, run + more, T(1), x, n_, T(0), y, n_);
        ranks_.gather(y, run * n_, y);
        ranks_.gather(y + rest, more * n_, y + rest);
    }

    const Communicator& ranks_;
    const i64 n_;
    const spblas::Csr<T, I> a_;
    spblas::Form form_;
};

}  // namespace vok::cluster
