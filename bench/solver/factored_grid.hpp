// The problem that the direct solver is measured on.
#pragma once

#include <vok/solver.h>

#include "core/solver/handle.hpp"

namespace vok::bench {

// The factored Laplacian of a grid; as a general matrix it has a drift.
class FactoredGrid {
public:
    FactoredGrid(i32 type, i32 side, int dimensions, bool on_disk = false)
        : type_(type), n_(i32(std::pow(side, dimensions))), on_disk_(on_disk)
    {
        const bool general = type == VOK_PDS_REAL_GENERAL;
        for (i32 i = 0; i < n_; ++i) {
            add(i, 2 * dimensions);
            for (i32 step = 1; step < n_; step *= side) {
                if (i / step % side < side - 1) add(i + step, general ? -0.7 : -1);
                if (i / step % side > 0 && general) add(i - step, -1.3);
            }
            starts_.push_back(i32(columns_.size()) + 1);
        }
        call(12);
    }
    ~FactoredGrid() { call(VOK_PDS_RELEASE); }

    i32 order() const { return n_; }

    const solver::Symbolic<i32>& symbolic() const { return static_cast<solver::Handle<i32>*>(state_[0])->symbolic; }

    // A solve reads L twice, or L and U once each.
    double bytes_read() const { return 2.0 * sizeof(double) * double(symbolic().total_work); }

    void call(i32 phase, i32 nrhs = 1, double* b = nullptr, double* x = nullptr)
    {
        const i32 one = 1, silent = 0;
        i32 iparm[64] = {}, error;
        iparm[solver::parameter::out_of_core] = on_disk_;
        vok_pds_lp64_vavoviv(state_, &one, &one, &type_, &phase, &n_, values_.data(), starts_.data(), columns_.data(),
                             nullptr, &nrhs, iparm, &silent, b, x, &error);
        if (error) std::abort();
    }

private:
    void add(i32 column, double value) { columns_.push_back(column + 1), values_.push_back(value); }

    i32 type_, n_;
    bool on_disk_;
    std::vector<i32> starts_{1}, columns_;
    std::vector<double> values_;
    void* state_[64] = {};
};

}  // namespace vok::bench
