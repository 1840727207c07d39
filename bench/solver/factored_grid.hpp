// The problem that the direct solver is measured on.
#pragma once

#include <vok/solver.h>
#include <vok/solver_fused.h>

#include "core/solver/problem.hpp"

namespace vok::bench {

// The Laplacian of a grid; as a general matrix it has a drift.
struct GridMatrix {
    i32 type, n;
    // Row starts and columns count from one: the first row starts at 1, and add() turns its
    // zero-based column into a one-based one.
    std::vector<i32> starts{1}, columns;
    std::vector<double> values;

    // Points are numbered along the first dimension, then the second, and so on: a side of 50 in 3
    // dimensions gives n = 125000.
    GridMatrix(i32 type, i32 side, int dimensions) : type(type), n(i32(std::pow(side, dimensions)))
    {
        const bool general = type == VOK_PDS_REAL_GENERAL;
        const auto add = [&](i32 column, double value) {
            columns.push_back(column + 1);
            values.push_back(value);
        };
        for (i32 i = 0; i < n; ++i) {
            // The diagonal must stay the first entry of its row, as diagonal() finds it by the
            // row's start.
            add(i, 2 * dimensions);
            // The step is the distance to the neighbour in one dimension, and i / step % side the
            // coordinate there. With side 50, point 5049 has coordinates 49, 0 and 2, so it has no
            // next neighbour in the first dimension and no previous one in the second.
            for (i32 step = 1; step < n; step *= side) {
                // A symmetric matrix stores only its upper triangle, so just the neighbours ahead
                // are added. The general one stores both, and -0.7 and -1.3 add up to the same -2
                // as two entries of -1, so inner rows still sum to zero.
                if (i / step % side < side - 1) add(i + step, general ? -0.7 : -1);
                if (i / step % side > 0 && general) add(i - step, -1.3);
            }
            starts.push_back(i32(columns.size()) + 1);
        }
    }
};

class FactoredGrid {
public:
    FactoredGrid(i32 type, i32 side, int dimensions, bool on_disk = false)
        : a_(type, side, dimensions), on_disk_(on_disk)
    {
        // Analysis and factorization at once, so that later calls may repeat phase 11 or 22, or
        // solve with 33, in any order.
        call(12);
    }
    ~FactoredGrid() { call(VOK_PDS_RELEASE); }

    i32 order() const { return a_.n; }

    // Valid because the constructor's call has left the solver's analysis in the first entry of
    // the state.
    const solver::Symbolic<i32>& symbolic() const { return static_cast<solver::Analysis<i32>*>(state_[0])->symbolic; }

    // A solve reads L twice, or L and U once each.
    double bytes_read() const { return 2.0 * sizeof(double) * double(symbolic().total_work); }

    void call(i32 phase, i32 nrhs = 1, double* b = nullptr, double* x = nullptr)
    {
        const i32 one = 1, silent = 0;
        // The parameters are built anew for each call, so the choice of disk or memory has to be
        // set every time.
        i32 iparm[64] = {}, error;
        iparm[VOK_PDS_OUT_OF_CORE] = on_disk_;
        vok_pds_lp64_vavoviv(state_, &one, &one, &a_.type, &phase, &a_.n, a_.values.data(), a_.starts.data(),
                             a_.columns.data(), nullptr, &nrhs, iparm, &silent, b, x, &error);
        // A failed call would otherwise be timed as a very fast one.
        if (error) std::abort();
    }

    // The row counts from zero, while the stored start counts from one, hence the subtraction. A
    // change here takes effect with the next factorization.
    double& diagonal(i32 row) { return a_.values[size_t(a_.starts[size_t(row)] - 1)]; }

    // The fused driver of a definite grid; returns its operations.
    double call_fused(i32 phase, const i32* changed_rows = nullptr, const double* b = nullptr, double* x = nullptr)
    {
        const i32 one = 1, silent = 0;
        const double threshold = 0;
        i32 iparm[64] = {}, error;
        // Without changed rows the flag is zero and the whole matrix is factored. With them, the
        // array is laid out as in { 1, row }.
        iparm[VOK_PDS_CHANGED_ROWS] = changed_rows != nullptr;
        vok_pds_lp64_pds_sym_pos_fct_slv_real(&one, &phase, iparm, a_.starts.data(), a_.columns.data(),
                                              a_.values.data(), &threshold, changed_rows, x, b, state_, &silent,
                                              &error);
        if (error) std::abort();
        return static_cast<solver::Problem<double, i32>*>(state_[0])->operations;
    }

private:
    GridMatrix a_;
    bool on_disk_;
    // Carries the solver's data from one call to the next. It must begin as all nulls, which marks
    // it as unused for the first call.
    void* state_[64] = {};
};

}  // namespace vok::bench
