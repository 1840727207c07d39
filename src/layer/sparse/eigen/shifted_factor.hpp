// Cholesky factors of +-(A - s B) for one shift s after another.
#pragma once

#include <vok/solver.h>

#include "core/solver/handle.hpp"
#include "layer/sparse/eigen/inverse.hpp"

namespace vok::sparse::eigen {

template <class T> class ShiftedFactor final : public Halves<T> {
public:
    // An empty B is the identity.
    ShiftedFactor(const Triangle<T>& a, const Triangle<T>& b, T scale)
    {
        this->scale = scale;
        const i64 n = a.order();
        sum_.ia.reserve(size_t(n + 1));
        sum_.ia.push_back(1);
        // The solver adds repeated entries.
        const bool has_b = !b.ia.empty();
        const size_t most = a.ja.size() + (has_b ? b.ja.size() : size_t(n));
        sum_.ja.reserve(most);
        sum_.a.reserve(most);
        b_values_.reserve(most);
        const auto add = [&](i64 column, T left, T right) {
            sum_.ja.push_back(column);
            sum_.a.push_back(left);
            b_values_.push_back(right);
        };
        for (i64 i = 0; i < n; ++i) {
            for (i64 p = a.ia[size_t(i)] - 1; p < a.ia[size_t(i + 1)] - 1; ++p)
                add(a.ja[size_t(p)], scale * a.a[size_t(p)], 0);
            if (!has_b) add(i + 1, 0, 1);
            for (i64 p = has_b ? b.ia[size_t(i)] - 1 : 0; has_b && p < b.ia[size_t(i + 1)] - 1; ++p)
                add(b.ja[size_t(p)], 0, b.a[size_t(p)]);
            sum_.ia.push_back(i64(sum_.ja.size()) + 1);
        }
        a_values_ = sum_.a;
        iparm_[VOK_PDS_PARAMETERS_GIVEN] = iparm_[VOK_PDS_SOLUTION_OVER_B] = 1;
        must_run(analyse);
    }
    ShiftedFactor(const ShiftedFactor&) = delete;
    ~ShiftedFactor() override { run(release); }

    // What the analysis knows of the factor.
    double operations() const { return symbolic().operations; }
    double bytes() const { return double(symbolic().l_ptr.back()) * sizeof(T); }

    Triangle<T> matrix(T shift) const { return {sum_.ia, sum_.ja, shifted_values(shift)}; }
    // B on the same pattern.
    Triangle<T> weights() const { return {sum_.ia, sum_.ja, b_values_}; }

    // False if the matrix isn't definite: then a value lies beyond the shift.
    bool factor(T shift)
    {
        this->shift = shift;
        sum_.a = shifted_values(shift);
        const i64 error = run(factorize);
        require(error == 0 || error == VOK_PDS_SINGULAR,
                error == VOK_PDS_NO_MEMORY ? VOK_SPARSE_NO_MEMORY : VOK_SPARSE_INTERNAL_ERROR);
        return error == 0;
    }

    void solve_lower(T* columns, i64 count) override { solve(forward, columns, count); }
    void solve_upper(T* columns, i64 count) override { solve(backward, columns, count); }

private:
    enum Phase : i64 { analyse = 11, factorize = 22, forward = 331, backward = 333, release = -1 };

    Array<T> shifted_values(T shift) const
    {
        Array<T> values(a_values_);
        for (size_t i = 0; i < values.size(); ++i) values[i] -= shift * b_values_[i];
        return values;
    }

    const solver::Symbolic<i64>& symbolic() const
    {
        return dynamic_cast<const solver::Solver<T, i64>&>(*static_cast<const solver::Record*>(handle_[0])).symbolic;
    }

    void must_run(Phase phase, i64 columns = 1, T* b = nullptr)
    {
        if (const i64 error = run(phase, columns, b))
            throw Failure{error == VOK_PDS_NO_MEMORY ? i32(VOK_SPARSE_NO_MEMORY) : i32(VOK_SPARSE_INTERNAL_ERROR)};
    }

    void solve(Phase phase, T* columns, i64 count)
    {
        work_.resize(std::max(work_.size(), size_t(count * sum_.order())));
        must_run(phase, count, columns);
    }

    i64 run(Phase phase, i64 columns = 1, T* b = nullptr)
    {
        const i64 n = sum_.order(), one = 1, silent = 0, type = VOK_PDS_REAL_DEFINITE, number = phase;
        i64 error = 0;
        vok_pds_vavoviv(handle_, &one, &one, &type, &number, &n, sum_.a.data(), sum_.ia.data(), sum_.ja.data(), nullptr,
                        &columns, iparm_, &silent, b, work_.data(), &error);
        return error;
    }

    Triangle<T> sum_;
    Array<T> a_values_, b_values_;
    void* handle_[64] = {};
    i64 iparm_[VOK_PDS_PARAMETER_COUNT] = {};
    Array<T> work_;
};

}  // namespace vok::sparse::eigen
