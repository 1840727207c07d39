// One level of a divide-and-conquer eigensolver for symmetric tridiagonal matrices.
//
// Level 0 solves leaves of nb rows, torn off their neighbours. Each further level joins neighbouring
// blocks in pairs: the element that couples them is a change of rank one to the two blocks' eigenvalues.
// The eigenvectors of a level are kept in the basis of the level below: n columns with the leading
// dimension nb 2^level, one level behind the other in q.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

namespace vok::lapack {

// Two neighbouring blocks of eigenvalues d on their way to one.
class Merge {
public:
    // `size` rows from `first` on, the first `half` of them in the first block. `work` has 13 size values.
    Merge(i64 first, i64 size, i64 half, i64 nb, i64 n, double* d, double* q, double* vectors, i64 ld, double* work)
        : first(first), size(size), half(half), nb(nb), n(n), d(d + first), q(q), vectors(vectors), ld(ld)
    {
        double** const reals[] = {&z, &poles, &weights, &cosines, &sines, &lambda, &products, &scratch};
        for (double** array : reals) *array = std::exchange(work, work + size);
        i64** const integers[] = {&position, &kept, &small, &rotated, &partner};
        for (i64** array : integers) *array = reinterpret_cast<i64*>(std::exchange(work, work + size));
    }

    void run(double coupling)
    {
        rho = 2 * std::abs(coupling);
        form_update(coupling);
        deflate();
        find_roots();
        form_vectors();
        keep_deflated();
        undo_rotations();
        sort();
        std::copy_n(lambda, size, d);
    }

private:
    double* column(i64 j) const { return vectors + j * ld; }

    // z, the vector of the rank-one change, in the basis of the two blocks: the last row of the first
    // one's eigenvectors and the first row of the second one's, taken through all levels below.
    void form_update(double coupling)
    {
        const double part = std::sqrt(0.5);
        z[half - 1] = part;
        z[half] = coupling >= 0 ? part : -part;
        const double* level = q;
        for (i64 below = 1, block = nb; block <= half; below = block, block *= 2) {
            const double* const upper = level + (first + half - block) * block;
            transform(below, block, upper + block - below, block, z + half - below, z + half - block);
            // A rest no longer than a block of the level below had no partner at this level.
            const i64 rest = size - half;
            if (rest > below)
                transform(below, std::min(block, rest), level + (first + half) * block, block, z + half, z + half);
            level += block * n;
        }
    }

    // to := A' from, where the two may overlap.
    void transform(i64 rows, i64 columns, const double* a, i64 lda, const double* from, double* to)
    {
        core::gemv('T', rows, columns, 1.0, a, lda, from, 1, 0.0, scratch, 1);
        std::copy_n(scratch, columns, to);
    }

    // Walks through both blocks in ascending order. An entry whose part in z is small keeps its eigenvalue;
    // of two that lie close, a rotation takes one out. The others become the poles of the secular equation.
    void deflate()
    {
        double largest = 0;
        for (i64 j = 0; j < size; ++j) largest = std::max(largest, std::abs(d[j]));
        const double tolerance = 4 * std::numeric_limits<double>::epsilon() * largest;
        for (i64 place = 0, one = 0, two = half; place < size; ++place) {
            const i64 j = two == size || (one < half && d[two] >= d[one]) ? one++ : two++;
            position[j] = place;
            if (rho * std::abs(z[j]) <= tolerance) {
                small[small_count++] = j;
                continue;
            }
            if (kept_count > 0 && std::abs(d[j] - poles[kept_count - 1]) <= tolerance)
                rotate_out(kept[kept_count - 1], j);
            else
                weights[kept_count++] = z[j];
            poles[kept_count - 1] = d[j];
            kept[kept_count - 1] = j;
        }
    }

    // A rotation moves the weight of the last pole to entry j, which takes its place.
    void rotate_out(i64 out, i64 j)
    {
        double& weight = weights[kept_count - 1];
        const double norm = std::hypot(weight, z[j]);
        cosines[rotation_count] = z[j] / norm;
        sines[rotation_count] = weight / norm;
        rotated[rotation_count] = out;
        partner[rotation_count++] = j;
        weight = norm;
    }

    // The column that belongs to pole j holds its differences to the root for now.
    void find_roots()
    {
        i64 ignored;
        for (i64 j = 0; j < kept_count; ++j) {
            const i64 place = position[kept[j]];
            core::laed4(kept_count, j + 1, poles, weights, column(place), rho, lambda + place, &ignored);
        }
        if (!has_differences()) return;

        // The weights for which these roots are exact: they make the eigenvectors orthogonal.
        std::fill_n(products, kept_count, 1.0);
        for (i64 j = 0; j < kept_count; ++j) {
            const double* const difference = column(position[kept[j]]);
            for (i64 i = 0; i < kept_count; ++i)
                products[i] *= i == j ? difference[i] : difference[i] / (poles[i] - poles[j]);
        }
        for (i64 i = 0; i < kept_count; ++i) weights[i] = std::copysign(std::sqrt(-products[i]), weights[i]);
    }

    // For one or two poles the root finder returns the eigenvector at once.
    bool has_differences() const { return kept_count > 2; }

    void form_vectors()
    {
        for (i64 j = 0; j < kept_count; ++j) {
            double* const u = column(position[kept[j]]);
            if (has_differences()) {
                for (i64 i = 0; i < kept_count; ++i) u[i] = weights[i] / u[i];
                core::scal(kept_count, 1 / core::nrm2(kept_count, u, 1), u, 1);
            }
            std::fill_n(scratch, size, 0.0);
            for (i64 i = 0; i < kept_count; ++i) scratch[kept[i]] = u[i];
            std::copy_n(scratch, size, u);
        }
    }

    void keep_deflated()
    {
        const auto keep = [this](i64 j) {
            lambda[position[j]] = d[j];
            std::fill_n(column(position[j]), size, 0.0);
            column(position[j])[j] = 1;
        };
        std::for_each_n(small, small_count, keep);
        std::for_each_n(rotated, rotation_count, keep);
    }

    void undo_rotations()
    {
        for (i64 r = rotation_count - 1; r >= 0; --r)
            core::rot(size, vectors + rotated[r], ld, vectors + partner[r], ld, cosines[r], sines[r]);
    }

    // The eigenvalues are nearly in order: only roots have moved past deflated entries.
    void sort()
    {
        for (i64 i = 1; i < size; ++i)
            for (i64 j = i; j > 0 && lambda[j - 1] > lambda[j]; --j) {
                std::swap(lambda[j - 1], lambda[j]);
                std::swap_ranges(column(j), column(j) + size, column(j - 1));
            }
    }

    i64 first, size, half, nb, n;
    double *d, *q, *vectors;
    i64 ld;
    double rho = 0;
    double *z, *poles, *weights, *cosines, *sines, *lambda, *products, *scratch;
    // Places in ascending order, and the entries that are poles, deflated or rotated out.
    i64 *position, *kept, *small, *rotated, *partner;
    i64 kept_count = 0, small_count = 0, rotation_count = 0;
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
