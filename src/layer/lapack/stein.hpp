// Eigenvectors of a symmetric tridiagonal matrix by inverse iteration. Eigenvectors are made orthogonal
// only to those of close eigenvalues before them, so that clusters of eigenvalues run beside each other.
#pragma once

#include <vok/core_blas.h>
#include <vok/core_lapack.h>
#include <vok/core_service.h>
#include <vok/service.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "common/buffer.hpp"
#include "common/scalar.hpp"
#include "common/split.hpp"
#include "core/lapack/eigen_vectors.hpp"
#include "layer/blas/threaded.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

template <class R> struct TridiagonalBlock {
    i64 first, size;
    R norm;  // the largest absolute row sum
};

template <class R> struct Cluster {
    TridiagonalBlock<R> block;
    i64 first, size;  // its eigenvalues
    R shift;          // of the first
    i64 drawn;        // random numbers that the eigenvalues before it use up
};

// The seed of the core's generator after `drawn` numbers from the seed (1, 1, 1, 1). It multiplies by a
// constant modulo 2^48, so that many steps are one power; each cluster then has the start vectors that it
// would have in a run from the first eigenvalue to the last.
inline std::array<i64, 4> seed_after(i64 drawn)
{
    constexpr uint64_t multiplier = 33952834046453, ones = 0x001001001001;
    uint64_t seed = ones;
    for (uint64_t power = multiplier; drawn > 0; drawn /= 2, power *= power)
        if (drawn % 2) seed *= power;
    return {i64(seed >> 36 & 4095), i64(seed >> 24 & 4095), i64(seed >> 12 & 4095), i64(seed & 4095)};
}

// What one thread works with.
template <class R> struct SteinWork {
    R* reals;       // 5n
    i64* integers;  // n
    R* projection;  // n, or null: then clusters are handled vector by vector
};

template <class T> class InverseIteration {
    using R = Real<T>;
    static constexpr R eps = std::numeric_limits<R>::epsilon();
    static constexpr int most_solves = 5, wanted_growths = 3;

public:
    InverseIteration(i64 n, const R* d, const R* e, i64 m, const R* w, const i64* iblock, const i64* isplit, T* z,
                     i64 ldz, i64* failed)
        : n_(n), d_(d), e_(e), m_(m), w_(w), iblock_(iblock), isplit_(isplit), z_(z), ldz_(ldz), failed_(failed)
    {
    }

    // Calls visit(cluster) for each cluster in the order of the eigenvalues.
    template <class Visit> void each_cluster(const Visit& visit) const
    {
        Cluster<R> cluster{};
        R shift = 0;
        i64 drawn = 0;
        for (i64 j = 0; j < m_; ++j) {
            const bool new_block = j == 0 || iblock_[j] != iblock_[j - 1];
            const R before = shift;
            shift = new_block ? w_[j] : separated(w_[j], before);
            if (new_block || std::abs(shift - before) > R(0.001) * cluster.block.norm) {
                if (j > 0) visit(cluster);
                cluster = {new_block ? block_of(iblock_[j]) : cluster.block, j, 0, shift, drawn};
            }
            ++cluster.size;
            if (cluster.block.size > 1) drawn += cluster.block.size;
        }
        if (m_ > 0) visit(cluster);
    }

    void solve(const Cluster<R>& cluster, const SteinWork<R>& work) const
    {
        std::array<i64, 4> seed = seed_after(cluster.drawn);
        R shift = cluster.shift;
        for (i64 j = cluster.first; j < cluster.first + cluster.size; ++j) {
            if (j > cluster.first) shift = separated(w_[j], shift);
            R* const x = work.reals;
            if (cluster.block.size == 1) {
                x[0] = 1;
            } else {
                core::larnv(2, seed.data(), cluster.block.size, x);
                failed_[j] = !iterate(cluster, j, shift, work);
                normalise(cluster.block.size, x);
            }
            T* const column = z_ + j * ldz_;
            const TridiagonalBlock<R>& block = cluster.block;
            std::fill_n(column, block.first, T(0));
            std::copy_n(x, block.size, column + block.first);
            std::fill(column + block.first + block.size, column + n_, T(0));
        }
    }

private:
    // Equal eigenvalues get slightly different shifts, or they would give the same vector.
    static R separated(R eigenvalue, R before)
    {
        const R least = 10 * std::abs(eps * eigenvalue);
        return eigenvalue - before < least ? before + least : eigenvalue;
    }

    TridiagonalBlock<R> block_of(i64 number) const
    {
        const i64 first = number == 1 ? 0 : isplit_[number - 2], last = isplit_[number - 1] - 1;
        R norm = 0;
        for (i64 i = first; i <= last && first < last; ++i) {
            const R above = i > first ? std::abs(e_[i - 1]) : R(0), below = i < last ? std::abs(e_[i]) : R(0);
            norm = std::max(norm, std::abs(d_[i]) + above + below);
        }
        return {first, last - first + 1, norm};
    }

    // Solves (T - shift I) y = c x and goes on with x := y, until the vector has grown enough three times. False when
    // it hasn't. The factor is c = size |T| max(eps, |last pivot|) / max |x|.
    bool iterate(const Cluster<R>& cluster, i64 j, R shift, const SteinWork<R>& work) const
    {
        const auto& [first, size, norm] = cluster.block;
        R *const x = work.reals, *const above = x + n_, *const below = x + 2 * n_, *const diagonal = x + 3 * n_;
        R *const second = x + 4 * n_, tolerance = 0;
        i64 ignored;
        std::copy_n(d_ + first, size, diagonal);
        std::copy_n(e_ + first, size - 1, above);
        std::copy_n(e_ + first, size - 1, below);
        core::lagtf(size, diagonal, shift, above, below, tolerance, second, work.integers, &ignored);

        const R enough = std::sqrt(R(0.1) / R(size)), pivot = std::abs(diagonal[size - 1]);
        int growths = 0;
        for (int solves = 0; solves < most_solves; ++solves) {
            const R largest = core::largest_magnitude(size, x);
            core::scal(size, R(size) * norm * std::max(eps, pivot) / largest, x, 1);
            core::lagts(-1, size, diagonal, above, below, second, work.integers, x, &tolerance, &ignored);
            if (j > cluster.first)
                make_orthogonal(size, z_ + first + cluster.first * ldz_, j - cluster.first, x, work.projection);
            if (core::largest_magnitude(size, x) >= enough && ++growths == wanted_growths) return true;
        }
        return false;
    }

    // Takes the cluster's `count` earlier vectors out of x. Where little of x is left, the rounding errors of what went
    // are as large, and have to go, too.
    void make_orthogonal(i64 size, const T* earlier, i64 count, R* x, R* coefficients) const
    {
        for (int pass = 0; pass < 2; ++pass) {
            const R before = core::nrm2(size, x, 1);
            project(size, earlier, count, x, coefficients);
            if (core::nrm2(size, x, 1) > before / 2) return;
        }
    }

    // x := x - V (V' x) for the vectors V, or vector by vector.
    void project(i64 size, const T* earlier, i64 count, R* x, R* coefficients) const
    {
        if constexpr (is_complex<T>) {
            for (i64 k = 0; k < count; ++k) {
                const T* const v = earlier + k * ldz_;
                R along = 0;
#pragma omp simd reduction(+ : along)
                for (i64 i = 0; i < size; ++i) along += x[i] * v[i].real();
                for (i64 i = 0; i < size; ++i) x[i] -= along * v[i].real();
            }
        } else if (count >= 2 && coefficients) {
            threaded::gemv('T', size, count, R(1), earlier, ldz_, x, 1, R(0), coefficients, 1);
            threaded::gemv('N', size, count, R(-1), earlier, ldz_, coefficients, 1, R(1), x, 1);
        } else {
            for (i64 k = 0; k < count; ++k) {
                const T* const v = earlier + k * ldz_;
                core::axpy(size, -core::dot(size, x, 1, v, 1), v, 1, x, 1);
            }
        }
    }

    // Unit length, and the first of the largest entries positive.
    static void normalise(i64 size, R* x)
    {
        const R scale = 1 / core::nrm2(size, x, 1);
        core::scal(size, x[core::amax(size, x, 1) - 1] < 0 ? -scale : scale, x, 1);
    }

    i64 n_;
    const R *d_, *e_;
    i64 m_;
    const R* w_;
    const i64 *iblock_, *isplit_;
    T* z_;
    i64 ldz_;
    i64* failed_;
};

// 0, or minus the position of the first wrong argument.
template <class R> i64 stein_check(i64 n, i64 m, const R* w, const i64* iblock, i64 ldz)
{
    if (n < 0) return -1;
    if (m < 0 || m > n) return -4;
    if (ldz < std::max<i64>(n, 1)) return -9;
    for (i64 j = 1; j < m; ++j) {
        if (iblock[j] < iblock[j - 1]) return -6;
        if (iblock[j] == iblock[j - 1] && w[j] < w[j - 1]) return -5;
    }
    return 0;
}

template <class T> constexpr const char* stein_name = nullptr;
template <> inline constexpr const char* stein_name<float> = "SSTEIN";
template <> inline constexpr const char* stein_name<double> = "DSTEIN";
template <> inline constexpr const char* stein_name<std::complex<float>> = "CSTEIN";
template <> inline constexpr const char* stein_name<std::complex<double>> = "ZSTEIN";

// Entries of eigenvectors that are worth a thread: some 90 microseconds.
constexpr i64 stein_least_per_piece = 1500;
constexpr double stein_nanoseconds_per_entry = 60;

// A whole cluster is taken out of a vector by two matrix products, which pays from this order on.
template <class T> constexpr bool projects_at_once(i64 n) { return !is_complex<T> && n >= 64; }

// Shares the clusters out. False when that isn't worth it, or when there is no memory for it.
template <class T> bool solve_shared(const InverseIteration<T>& iteration, i64 n, i64 m)
{
    using R = Real<T>;
    const i64 worth = std::min(m * n / stein_least_per_piece, m);
    if (worth < 2) return false;
    const Crew crew(std::min<i64>(worth, vok_serv_get_max_threads()),
                    double(m) * double(n) * stein_nanoseconds_per_entry);
    if (crew.threads() < 2) return false;
    const i64 pieces = std::min(worth, 4 * crew.threads());
    const Buffer<Cluster<R>> clusters(m);
    const Buffer<R> reals(pieces * 6 * n, 128);
    const Buffer<i64> integers(pieces * n, 128);
    if (!clusters || !reals || !integers) return false;

    i64 count = 0;
    iteration.each_cluster([&](const Cluster<R>& cluster) { clusters[count++] = cluster; });
    run_parallel(pieces, [&](i64 piece) {
        R* const own = &reals[piece * 6 * n];
        const SteinWork<R> work{own, &integers[piece * n], projects_at_once<T>(n) ? own + 5 * n : nullptr};
        const Slice share = slice_even(m, pieces, piece);
        for (i64 c = 0; c < count; ++c)
            if (clusters[c].first >= share.first && clusters[c].first < share.first + share.size)
                iteration.solve(clusters[c], work);
    });
    return true;
}

template <class T>
void stein(i64 n, const Real<T>* d, const Real<T>* e, i64 m, const Real<T>* w, const i64* iblock, const i64* isplit,
           T* z, i64 ldz, Real<T>* work, i64* iwork, i64* ifail, i64* info)
{
    using R = Real<T>;
    std::fill_n(ifail, std::max<i64>(m, 0), 0);
    *info = stein_check(n, m, w, iblock, ldz);
    if (*info != 0) {
        const i64 position = -*info;
        return vok_serv_xerbla(stein_name<T>, &position, 6);
    }
    if (n == 0 || m == 0) return;
    if (n == 1) {
        z[0] = 1;
        return;
    }
    if (iblock[0] < 1) return core::laset('F', n, m, T(0), T(0), z, ldz);

    if (m * n < 2 * stein_least_per_piece)
        return core::stein(n, d, e, m, w, iblock, isplit, z, ldz, work, iwork, ifail, info);

    const InverseIteration<T> iteration(n, d, e, m, w, iblock, isplit, z, ldz, ifail);
    if (!solve_shared(iteration, n, m)) {
        const Buffer<R> projection(projects_at_once<T>(n) ? n : 0, 128);
        const SteinWork<R> own{work, iwork, projects_at_once<T>(n) ? projection.data() : nullptr};
        iteration.each_cluster([&](const Cluster<R>& cluster) { iteration.solve(cluster, own); });
    }
    // Until now ifail marks the failures in place.
    for (i64 j = 0; j < m; ++j)
        if (std::exchange(ifail[j], 0)) ifail[(*info)++] = j + 1;
}

}  // namespace vok::lapack
