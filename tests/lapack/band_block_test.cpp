// Band sweeps with kept reflectors: applied to the tridiagonal matrix, they must give the first one back.
#include "core/testing.h"
#include "lapack/eigenvalues.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::test {
namespace {

using PairOfTypes = testing::Types<double, std::complex<double>>;

template <class T> class BandBlock : public testing::Test {
protected:
    // Runs all sweeps in blocks of kd, as a caller does, and undoes them.
    void check(bool upper, i64 n, i64 kd, bool memory = true)
    {
        SCOPED_TRACE(testing::Message() << (upper ? 'U' : 'L') << " n " << n << " kd " << kd);
        const i64 ldab = 2 * kd + 1, ldv = kd + 2;
        const auto full = hermitian_matrix<T>(n, kd);
        std::vector<T> ab(size_t(ldab * n), T(0)), work(static_cast<size_t>(n));
        const auto at = [&](i64 i, i64 j) { return size_t(upper ? 2 * kd + i - j + j * ldab : i - j + j * ldab); };
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < n; ++i)
                if (std::abs(i - j) <= kd && (upper ? i <= j : i >= j)) ab[at(i, j)] = full[size_t(i + j * n)];

        // Block b starts at column b kd, or leaves as many out at the end.
        struct Kept {
            i64 order;
            std::vector<T> v, tau;
        };
        std::vector<Kept> blocks;
        for (i64 done = 0; done < n; done += kd) {
            const i64 order = n - done;
            Kept kept{order, std::vector<T>(size_t(ldv * order), nan_value<T>()),
                      std::vector<T>(size_t(order), nan_value<T>())};
            vok_core_test_fail_allocations_after(memory ? -1 : 0);
            threaded::band_sweeps(upper ? 'u' : 'L', order, kd, ab.data() + (upper ? 0 : done * ldab), ldab,
                                  kept.v.data(), ldv, kept.tau.data(), work.data(), 0);
            vok_core_test_fail_allocations_after(-1);
            blocks.push_back(std::move(kept));
        }

        // A = H_1 H_2 ... T ... H_2' H_1'
        std::vector<T> a(size_t(n * n), T(0));
        for (i64 j = 0; j < n; ++j) {
            a[size_t(j * (n + 1))] = ab[at(j, j)];
            if (j == n - 1) break;
            const T beside = upper ? ab[at(j, j + 1)] : ab[at(j + 1, j)];
            EXPECT_EQ(std::imag(beside), 0);
            a[size_t(j * (n + 1) + 1)] = a[size_t(j * (n + 1) + n)] = beside;
        }
        for (auto kept = blocks.rbegin(); kept != blocks.rend(); ++kept)
            for (i64 sweep = std::min(kd, kept->order) - 1; sweep >= 0; --sweep)
                for (i64 j = sweep; j < kept->order; j += kd)
                    undo(upper, n, kd, ldv, kept->order, j, kept->v, kept->tau, a);
        expect_near(a, full, tolerance<T>(8 * n));
    }

private:
    // The reflector's rows from j + 1 on, in a full vector. For an upper triangle everything is in reverse.
    void undo(bool upper, i64 n, i64 kd, i64 ldv, i64 order, i64 j, const std::vector<T>& v, const std::vector<T>& tau,
              std::vector<T>& a)
    {
        std::vector<T> full(static_cast<size_t>(n), T(0)), work(full);
        for (i64 i = 0; i < kd; ++i) {
            const T entry = v[size_t(j * ldv + (upper ? kd - 1 - i : i))];
            const i64 row = j + 1 + i;
            if (row >= order)
                EXPECT_EQ(entry, T(0));
            else
                full[size_t(upper ? order - 1 - row : n - order + row)] = entry;
        }
        core::larf('L', n, n, full.data(), 1, tau[size_t(j)], a.data(), n, work.data());
        core::larf('R', n, n, full.data(), 1, conjugate(tau[size_t(j)]), a.data(), n, work.data());
    }
};
TYPED_TEST_SUITE(BandBlock, PairOfTypes);

TYPED_TEST(BandBlock, ReflectorsGiveTheMatrixBack)
{
    for (const bool upper : {false, true}) {
        for (const i64 kd : {1, 2, 3, 5})
            for (const i64 n : {1, 2, 3, 6, 11, 17}) this->check(upper, n, kd);
        this->check(upper, 13, 4, false);
    }
}

}  // namespace
}  // namespace vok::test
