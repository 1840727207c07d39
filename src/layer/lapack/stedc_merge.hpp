// One level of a divide-and-conquer eigensolver for symmetric tridiagonal matrices, for callers of the exported
// dstedc_merge, who run through the levels themselves. The layer's own eigensolver is in laed0.hpp.
//
// Level 0 solves leaves of nb rows, torn off their neighbours. Each further level joins neighbouring
// blocks in pairs: the element that couples them is a change of rank one to the two blocks' eigenvalues.
// The eigenvectors of a level are kept in the basis of the level below: n columns with the leading
// dimension nb 2^level, or n on the top level, one level behind the other in q.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

#include "layer/lapack/rank_one_change.hpp"

namespace vok::lapack {

// Two neighbouring blocks of eigenvalues d on their way to one.
class Merge {
public:
    // `size` rows from `first` on, the first `half` of them in the first block. `work` has 13 size values.
    Merge(i64 first, i64 size, i64 half, i64 nb, i64 n, double* d, double* q, double* vectors, i64 ld, double* work)
        : first_(first), size_(size), half_(half), nb_(nb), n_(n), d_(d + first), q_(q), vectors_(vectors), ld_(ld)
    {
        double** const reals[] = {&z_, &poles_, &weights_, &cosines_, &sines_, &lambda_, &products_, &scratch_};
        for (double** array : reals) *array = std::exchange(work, work + size);
        i64** const integers[] = {&position_, &kept_, &small_, &rotated_, &partner_};
        for (i64** array : integers) *array = reinterpret_cast<i64*>(std::exchange(work, work + size));
    }

    void run(double coupling)
    {
        rho_ = 2 * std::abs(coupling);
        form_update(coupling);
        deflate();
        find_vectors();
        keep_deflated();
        undo_rotations();
        sort();
        std::copy_n(lambda_, size_, d_);
    }

private:
    double* column(i64 j) const { return vectors_ + j * ld_; }

    // z, the vector of the rank-one change, in the basis of the two blocks: the last row of the first
    // one's eigenvectors and the first row of the second one's, taken through all levels below.
    void form_update(double coupling)
    {
        const double part = std::sqrt(0.5);
        z_[half_ - 1] = part;
        z_[half_] = coupling >= 0 ? part : -part;
        const double* level = q_;
        for (i64 below = 1, block = nb_; block <= half_; below = block, block *= 2) {
            const double* const upper = level + (first_ + half_ - block) * block;
            transform(below, block, upper + block - below, block, z_ + half_ - below, z_ + half_ - block);
            // A rest no longer than a block of the level below had no partner at this level.
            const i64 rest = size_ - half_;
            if (rest > below)
                transform(below, std::min(block, rest), level + (first_ + half_) * block, block, z_ + half_,
                          z_ + half_);
            level += block * n_;
        }
    }

    // to := A' from, where the two may overlap.
    void transform(i64 rows, i64 columns, const double* a, i64 lda, const double* from, double* to)
    {
        core::gemv('T', rows, columns, 1.0, a, lda, from, 1, 0.0, scratch_, 1);
        std::copy_n(scratch_, columns, to);
    }

    // Walks through both blocks in ascending order. An entry whose part in z is small keeps its eigenvalue;
    // of two that lie close, a rotation takes one out. The others become the poles of the secular equation.
    void deflate()
    {
        double largest = 0;
        for (i64 j = 0; j < size_; ++j) largest = std::max(largest, std::abs(d_[j]));
        const double tolerance = 4 * std::numeric_limits<double>::epsilon() * largest;
        for (i64 place = 0, one = 0, two = half_; place < size_; ++place) {
            const i64 j = two == size_ || (one < half_ && d_[two] >= d_[one]) ? one++ : two++;
            position_[j] = place;
            if (rho_ * std::abs(z_[j]) <= tolerance) {
                small_[small_count_++] = j;
                continue;
            }
            if (kept_count_ > 0 && std::abs(d_[j] - poles_[kept_count_ - 1]) <= tolerance)
                rotate_out(kept_[kept_count_ - 1], j);
            else
                weights_[kept_count_++] = z_[j];
            poles_[kept_count_ - 1] = d_[j];
            kept_[kept_count_ - 1] = j;
        }
    }

    // A rotation moves the weight of the last pole to entry j, which takes its place.
    void rotate_out(i64 out, i64 j)
    {
        double& weight = weights_[kept_count_ - 1];
        const double norm = std::hypot(weight, z_[j]);
        cosines_[rotation_count_] = z_[j] / norm;
        sines_[rotation_count_] = weight / norm;
        rotated_[rotation_count_] = out;
        partner_[rotation_count_++] = j;
        weight = norm;
    }

    void find_vectors()
    {
        if (kept_count_ == 0) return;
        // The root finder squares quotients, which must not overflow.
        const double unit = binary_unit(std::max({rho_, std::abs(poles_[0]), std::abs(poles_[kept_count_ - 1])}));
        for (i64 i = 0; i < kept_count_; ++i) poles_[i] /= unit;
        const RankOneChange<double> change(kept_count_, rho_ / unit, poles_, weights_);
        const auto kept_column = [this](i64 j) { return column(position_[kept_[j]]); };
        for (i64 j = 0; j < kept_count_; ++j) {
            double* const root = lambda_ + position_[kept_[j]];
            change.find_root(j, kept_column(j), root);
            *root *= unit;
        }
        change.renew_weights(0, kept_count_, kept_column, products_);
        for (i64 j = 0; j < kept_count_; ++j) {
            change.form_vector(kept_column(j), scratch_);
            std::fill_n(kept_column(j), size_, 0.0);
            for (i64 i = 0; i < kept_count_; ++i) kept_column(j)[kept_[i]] = scratch_[i];
        }
    }

    void keep_deflated()
    {
        const auto keep = [this](i64 j) {
            lambda_[position_[j]] = d_[j];
            std::fill_n(column(position_[j]), size_, 0.0);
            column(position_[j])[j] = 1;
        };
        std::for_each_n(small_, small_count_, keep);
        std::for_each_n(rotated_, rotation_count_, keep);
    }

    void undo_rotations()
    {
        for (i64 r = rotation_count_ - 1; r >= 0; --r)
            core::rot(size_, vectors_ + rotated_[r], ld_, vectors_ + partner_[r], ld_, cosines_[r], sines_[r]);
    }

    // The eigenvalues are nearly in order: only roots have moved past deflated entries.
    void sort()
    {
        for (i64 i = 1; i < size_; ++i)
            for (i64 j = i; j > 0 && lambda_[j - 1] > lambda_[j]; --j) {
                std::swap(lambda_[j - 1], lambda_[j]);
                std::swap_ranges(column(j), column(j) + size_, column(j - 1));
            }
    }

    i64 first_, size_, half_, nb_, n_;
    double *d_, *q_, *vectors_;
    i64 ld_;
    double rho_ = 0;
    double *z_, *poles_, *weights_, *cosines_, *sines_, *lambda_, *products_, *scratch_;
    // Places in ascending order, and the entries that are poles, deflated or rotated out.
    i64 *position_, *kept_, *small_, *rotated_, *partner_;
    i64 kept_count_ = 0, small_count_ = 0, rotation_count_ = 0;
};

inline void solve_leaves(i64 n, i64 nb, double* d, double* e, double* q, double* work)
{
    for (i64 first = 0; first < n; first += nb) {
        const i64 size = std::min(nb, n - first);
        if (first > 0) d[first] -= std::abs(e[first - 1]);
        if (first + nb < n) d[first + nb - 1] -= std::abs(e[first + nb - 1]);
        i64 ignored;
        core::steqr('I', size, d + first, e + first, q + first * nb, nb, work, &ignored);
    }
}

inline void dstedc_merge(const void*, i64 level, i64 n, i64 nb, double* d, double* e, double* q, double* work,
                         i64 lwork)
{
    if (lwork == -1) {
        work[0] = double(level == 0 ? 2 * n : 13 * n + 4);
        return;
    }
    if (level == 0) return solve_leaves(n, nb, d, e, q, work);

    i64 half = nb;
    for (i64 below = 1; below < level && half < n; ++below) half *= 2;
    if (half >= n) return;  // one block is the whole matrix already
    const i64 joined = std::min(2 * half, n);
    double* const vectors = q + n * (2 * half - nb);
    for (i64 first = 0; first < n; first += joined) {
        const i64 size = std::min(joined, n - first);
        if (size > half)
            Merge(first, size, half, nb, n, d, q, vectors + first * joined, joined, work)
                .run(std::exchange(e[first + half - 1], 0));
    }
}

}  // namespace vok::lapack
