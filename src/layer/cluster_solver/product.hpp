// Y = A X with a matrix that every rank has, and vectors that the root has. One vector is shared by rows, several are
// dealt out whole. The x and y of the other ranks are their workspace.
#pragma once

#include "layer/cluster_solver/assembly.hpp"
#include "layer/spblas/drivers.hpp"

namespace vok::cluster {

template <class T, class I> class SharedProduct {
public:
    // The matrix counts from 1; of the even types it is the upper triangle.
    SharedProduct(const Communicator& ranks, i64 type, i64 n, const I* start, const I* column, const T* values)
        : ranks_(ranks), n_(n), a_{n, n, values, column, start, start + 1, 1, 1}
    {
        if (type % 2 == 0) form_.kind = is_complex<T> && type != 6 ? spblas::Kind::hermitian : spblas::Kind::symmetric;
    }

    void multiply(i64 columns, T* x, T* y) const
    {
        if (n_ > 0 && columns > 0) columns == 1 ? share_rows(x, y) : deal_columns(columns, x, y);
    }

private:
    solver::Range rows_of(i32 rank) const
    {
        return {first_row_of_share(n_, a_.starts, rank, ranks_.size()),
                first_row_of_share(n_, a_.starts, rank + 1, ranks_.size())};
    }

    void multiply_stored(solver::Range rows, const T* x, T* y) const
    {
        spblas::Csr<T, I> some = a_;
        some.rows = rows.size(), some.starts += rows.first, some.ends += rows.first;
        spblas::multiply(some, spblas::Form{}, T(1), x, T(0), y);
    }

    void share_rows(T* x, T* y) const
    {
        const solver::Range own = rows_of(ranks_.rank());
        ranks_.broadcast(x, n_);
        if (form_.kind == spblas::Kind::general) {
            multiply_stored(own, x, y);
            if (!ranks_.is_root()) return ranks_.send(y, own.size(), 0);
            for (i32 r = 1; r < ranks_.size(); ++r) ranks_.receive(y + rows_of(r).first, rows_of(r).size(), r);
            return;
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
        const i64 each = std::max<i64>(columns / ranks_.size(), 1), in_runs = each * ranks_.size();
        const auto move = [&](T* vectors, bool to_root) {
            i64 own = 0;
            for (i64 c = 0; c < columns; ++c) {
                const i32 owner = i32(c < in_runs ? c / each : c - in_runs + 1);
                if (owner != 0 && ranks_.is_root())
                    to_root ? ranks_.receive(vectors + c * n_, n_, owner) : ranks_.send(vectors + c * n_, n_, owner);
                else if (owner != 0 && owner == ranks_.rank())
                    to_root ? ranks_.send(vectors + own * n_, n_, 0) : ranks_.receive(vectors + own * n_, n_, 0);
                own += owner == ranks_.rank();
            }
            return own;
        };
        if (const i64 own = move(x, false)) spblas::multiply(a_, form_, false, own, T(1), x, n_, T(0), y, n_);
        move(y, true);
    }

    const Communicator& ranks_;
    const i64 n_;
    const spblas::Csr<T, I> a_;
    spblas::Form form_;
};

}  // namespace vok::cluster
