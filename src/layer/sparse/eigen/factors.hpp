// Symmetric matrices of one pattern, factored by the direct solver. They may be indefinite, or complex.
#pragma once

#include <vok/solver.h>

#include "layer/sparse/eigen/matrix.hpp"

namespace vok::sparse::eigen {

template <class T> class Factors {
public:
    // The triangle has the values of all matrices, one behind the other. `failure` is the status for all that the
    // solver may report, but for a lack of memory.
    explicit Factors(Triangle<T> matrices, i64 count = 1, i32 failure = VOK_SPARSE_INTERNAL_ERROR)
        : matrices_(std::move(matrices)), count_(count), replaced_pivots_(size_t(count))
    {
        iparm_[VOK_PDS_PARAMETERS_GIVEN] = iparm_[VOK_PDS_SCALING] = iparm_[VOK_PDS_MATCHING] = 1;
        iparm_[VOK_PDS_PIVOTING] = iparm_[VOK_PDS_SOLUTION_OVER_B] = 1;
        iparm_[VOK_PDS_SINGLE_PRECISION] = std::is_same_v<Real<T>, float>;
        for (i64 i = 0; i < count; ++i) {
            if (const i64 error = run(i == 0 ? analyse_and_factor : factor, i)) {
                run(release, 0);
                throw Failure{status_of(error, failure)};
            }
            replaced_pivots_[size_t(i)] = iparm_[VOK_PDS_REPLACED_PIVOTS];
        }
    }
    Factors(const Factors&) = delete;
    ~Factors() { run(release, 0); }

    const Triangle<T>& triangle() const { return matrices_; }

    // Of the last matrix, by Sylvester's law of inertia.
    i64 positive_eigenvalues() const { return iparm_[VOK_PDS_POSITIVE_PIVOTS]; }
    // Pivots are replaced where a matrix is singular, but for rounding errors.
    bool is_singular(i64 matrix = 0) const { return replaced_pivots_[size_t(matrix)] > 0; }

    // Overwrites so many columns with their solutions. The iterations that use them judge them themselves, so one that
    // refinement left inaccurate will do.
    void solve(T* columns, i64 count, i64 matrix = 0)
    {
        work_.resize(std::max(work_.size(), size_t(count * matrices_.order())));
        iparm_[VOK_PDS_MOST_STEPS] = is_singular(matrix) ? steps_after_replaced_pivots : 0;
        const i64 error = run(substitute, matrix, count, columns);
        if (error != 0 && error != VOK_PDS_SINGULAR) throw Failure{status_of(error, VOK_SPARSE_INTERNAL_ERROR)};
    }

private:
    enum Phase : i64 { analyse_and_factor = 12, factor = 22, substitute = 33, release = -1 };
    static constexpr i64 matrix_type = is_complex<T> ? VOK_PDS_COMPLEX_SYMMETRIC : VOK_PDS_REAL_INDEFINITE;
    static constexpr i64 steps_after_replaced_pivots = 10;

    static i32 status_of(i64 error, i32 otherwise)
    {
        return error == VOK_PDS_NO_MEMORY ? i32(VOK_SPARSE_NO_MEMORY) : otherwise;
    }

    i64 run(i64 phase, i64 matrix, i64 columns = 1, T* b = nullptr)
    {
        const i64 n = matrices_.order(), number = matrix + 1, silent = 0;
        const T* const values = matrices_.a.data() + matrix * i64(matrices_.ja.size());
        i64 error = 0;
        vok_pds_vavoviv(handle_, &count_, &number, &matrix_type, &phase, &n, values, matrices_.ia.data(),
                        matrices_.ja.data(), nullptr, &columns, iparm_, &silent, b, work_.data(), &error);
        return error;
    }

    Triangle<T> matrices_;
    i64 count_;
    void* handle_[64] = {};
    i64 iparm_[VOK_PDS_PARAMETER_COUNT] = {};
    Array<i64> replaced_pivots_;  // of each matrix
    Array<T> work_;
};

}  // namespace vok::sparse::eigen
