// Cholesky factors of +-(A - s B) for one shift s after another.
#pragma once

#include <vok/solver.h>

#include "core/solver/problem.hpp"
#include "layer/sparse/eigen/inverse.hpp"

namespace vok::sparse::eigen {

// Splits scale A - s B into triangular halves, so that a symmetric operator can be made of its
// inverse. The constructor analyses the pattern once, at shift 0; factor() then redoes only the
// numbers, so the pattern must be the same for each shift. The solves work with the latest factor
// and need a factor() that returned true before them.
template <class T> class ShiftedFactor final : public Halves<T> {
public:
    // A null B is the identity.
    ShiftedFactor(const Matrix<T>& a, const Matrix<T>* b, T scale) : a_(a), b_(b)
    {
        this->scale = scale;
        iparm_[VOK_PDS_PARAMETERS_GIVEN] = iparm_[VOK_PDS_SOLUTION_OVER_B] = 1;
        matrix_ = matrix(0);
        must_run(analyse);
    }
    // A copy would release the same solver handle twice.
    ShiftedFactor(const ShiftedFactor&) = delete;
    ~ShiftedFactor() override { run(release); }

    // Of the triangle that is factored.
    double entries() const { return double(matrix_.ja.size()); }
    // What the analysis knows of the factor.
    double operations() const { return symbolic().operations; }
    double numbers() const { return double(symbolic().l_ptr.back()); }

    // scale A - shift B
    Triangle<T> matrix(T shift) const
    {
        // The whole sum is scaled afterwards, hence the division: scale -4 and shift 2 give A +
        // 0.5 B here, and then -4 A - 2 B.
        Triangle<T> sum = a_.shifted_triangle(shift / this->scale, b_);
        for (T& value : sum.a) value *= this->scale;
        return sum;
    }

    // False if the matrix isn't definite: then a value lies beyond the shift.
    bool factor(T shift)
    {
        // This and matrix_ change even if the factorization fails, so after false they belong to a
        // shift without a factor.
        this->shift = shift;
        matrix_ = matrix(shift);
        const i64 error = run(factorize);
        require(error == 0 || error == VOK_PDS_SINGULAR, status_of(error));
        return error == 0;
    }

    void solve_lower(T* columns, i64 count) override { solve(forward, columns, count); }
    void solve_upper(T* columns, i64 count) override { solve(backward, columns, count); }

private:
    enum Phase : i64 { analyse = 11, factorize = 22, forward = 331, backward = 333, release = -1 };

    const solver::Symbolic<i64>& symbolic() const
    {
        // The handle is set by the analysis, so this works only after it. Another number type
        // behind it throws std::bad_cast.
        return dynamic_cast<const solver::Problem<T, i64>&>(*static_cast<const solver::Record*>(handle_[0])).symbolic;
    }

    static i32 status_of(i64 error)
    {
        return error == VOK_PDS_NO_MEMORY ? VOK_SPARSE_NO_MEMORY : VOK_SPARSE_INTERNAL_ERROR;
    }

    void must_run(Phase phase, i64 columns = 1, T* b = nullptr)
    {
        const i64 error = run(phase, columns, b);
        require(error == 0, status_of(error));
    }

    void solve(Phase phase, T* columns, i64 count)
    {
        // Room for the solver beside the columns, which are overwritten. It never shrinks: after 4
        // columns, a solve with 1 allocates nothing.
        work_.resize(std::max(work_.size(), size_t(count * matrix_.order())));
        must_run(phase, count, columns);
    }

    i64 run(Phase phase, i64 columns = 1, T* b = nullptr)
    {
        const i64 n = matrix_.order(), one = 1, silent = 0, type = VOK_PDS_REAL_DEFINITE, number = phase;
        i64 error = 0;
        vok_pds_vavoviv(handle_, &one, &one, &type, &number, &n, matrix_.a.data(), matrix_.ia.data(), matrix_.ja.data(),
                        nullptr, &columns, iparm_, &silent, b, work_.data(), &error);
        return error;
    }

    const Matrix<T>& a_;
    const Matrix<T>* const b_;
    Triangle<T> matrix_;
    void* handle_[64] = {};
    i64 iparm_[VOK_PDS_PARAMETER_COUNT] = {};
    Array<T> work_;
};

}  // namespace vok::sparse::eigen
