// Band matrices to tridiagonal form: the eigenvalues must stay what they were.
#include <cstring>

#include "core/testing.h"
#include "lapack/eigenvalues.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::test {
namespace {

// Band storage with room for the bulges, which starts out as NaN.
template <class T> std::vector<T> band_storage(char uplo, i64 n, i64 kd, i64 ldab, const std::vector<T>& full)
{
    // For kd = 5 and 11 rows, the upper form has its diagonal in row 9, the band above it in rows
    // 4 to 8, and room in rows 0 to 3. The lower form has its diagonal in row 0 and room from row
    // 6 on. The maximum keeps the row at 0 for kd = 0.
    std::vector<T> ab(static_cast<size_t>(ldab * n), nan_value<T>());
    for (i64 j = 0; j < n; ++j)
        for (i64 i = j; i < std::min(n, j + kd + 1); ++i)
            ab[size_t(uplo == 'U' ? std::max<i64>(2 * kd - 1, 0) + j - i + i * ldab : i - j + j * ldab)] =
                full[size_t(uplo == 'U' ? j + i * n : i + j * n)];
    return ab;
}

template <class T> class BandReduce : public testing::Test {
protected:
    using R = Real<T>;

    void check(char uplo, i64 n, i64 kd)
    {
        SCOPED_TRACE(testing::Message() << uplo << " n " << n << " kd " << kd);
        const i64 ldab = std::max<i64>(2 * kd, 2) + 1;
        const auto full = hermitian_matrix<T>(n, kd);
        auto ab = band_storage(uplo, n, kd, ldab, full);
        // NaN in d and e, and 1 in info, show whatever the call fails to write.
        const R nan = std::numeric_limits<R>::quiet_NaN();
        std::vector<R> d(size_t(n), nan), e(size_t(std::max<i64>(n - 1, 0)), nan);
        T work;
        i64 info = 1;
        threaded::sbrdbn(uplo, n, kd, ab.data(), ldab, d.data(), e.data(), &work, 1, &info);
        ASSERT_EQ(info, 0);
        // The reduction never touches the first diagonal entry, so it must come back exactly.
        EXPECT_EQ(d[0], std::real(full[0]));
        // Pads e from n - 1 to n entries, as many as d has.
        e.push_back(0);
        expect_near(tridiagonal_eigenvalues(d, e), hermitian_eigenvalues(n, full), tolerance<T>(4 * n));
    }
};
TYPED_TEST_SUITE(BandReduce, ValueTypes);

TYPED_TEST(BandReduce, KeepsTheEigenvalues)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const char uplo : {'U', 'l'}) {
            // Many of these bands are wider than the matrix, such as kd = 9 with n = 1.
            for (const i64 kd : {2, 5, 6, 7, 9})
                for (const i64 n : {1, 2, 3, 4, 7, 12, 19}) this->check(uplo, n, kd);
            this->check(uplo, 400, 7);
            this->check(uplo, 300, 40);
            // With kd = n - 1 the band is the whole triangle.
            this->check(uplo, 150, 149);
        }
    }
}

TYPED_TEST(BandReduce, CopiesWhatIsTridiagonalAlready)
{
    using T = TypeParam;
    using R = Real<T>;
    const i64 n = 5;
    for (const char uplo : {'U', 'L'})
        for (const i64 kd : {0, 1}) {
            const auto full = hermitian_matrix<T>(n, kd);
            auto ab = band_storage(uplo, n, kd, 2, full);
            std::vector<R> d(n), e(n - 1), diagonal(n), beside(n - 1);
            for (size_t j = 0; j < n; ++j) diagonal[j] = std::real(full[j * (n + 1)]);
            for (size_t j = 0; j < n - 1; ++j) {
                const T entry = full[j * (n + 1) + 1];
                // A complex entry must come out as its absolute value, a real one with its sign.
                // Taking the entry below the diagonal serves both triangles, as its conjugate has
                // the same absolute value.
                beside[j] = is_complex<T> ? std::abs(entry) : std::real(entry);
            }
            T work;
            i64 info = 1;
            threaded::sbrdbn(uplo, n, kd, ab.data(), 2, d.data(), e.data(), &work, 0, &info);
            EXPECT_EQ(info, 0);
            EXPECT_EQ(d, diagonal);
            EXPECT_EQ(e, beside);
        }
}

TYPED_TEST(BandReduce, LeavesTheDataAloneWhenItCannotStart)
{
    using T = TypeParam;
    const i64 n = 9, kd = 6, ldab = 13;
    // A negative info down to -9 is the position of the bad argument: lwork is the ninth. -100
    // stands for failed memory, and lwork = -1 only asks for the size.
    struct Case {
        char uplo;
        i64 n, kd, ldab, lwork, info;
    };
    for (const Case& c : {Case{'X', n, kd, ldab, 1, -1},
                          {'U', -1, kd, ldab, 1, -2},
                          {'U', n, -1, ldab, 1, -3},
                          {'L', n, kd, 11, 1, -5},
                          {'L', n, kd, ldab, 0, -9},
                          {'U', n, kd, ldab, 1, -100},
                          {'L', n, 2, ldab, 1, -100},
                          {'U', n, kd, ldab, -1, 0}}) {
        SCOPED_TRACE(c.info);
        // The band is always built from valid sizes, whatever the case passes, since the call must
        // not alter it.
        const auto before = band_storage('U', n, kd, ldab, hermitian_matrix<T>(n, kd));
        auto ab = before;
        std::vector<Real<T>> d(n, 7), e(n, 7);
        T work = 7;
        i64 info = 1;
        // No allocation succeeds from here on, so the size query must do without any.
        vok_core_test_fail_allocations_after(0);
        threaded::sbrdbn(c.uplo, c.n, c.kd, ab.data(), c.ldab, d.data(), e.data(), &work, c.lwork, &info);
        vok_core_test_fail_allocations_after(-1);
        EXPECT_EQ(info, c.info);
        // Compares bytes, because the NaNs in the unused room are not equal to themselves.
        EXPECT_EQ(std::memcmp(ab.data(), before.data(), ab.size() * sizeof(T)), 0);
        EXPECT_EQ(d, std::vector<Real<T>>(n, 7));
        EXPECT_EQ(e, std::vector<Real<T>>(n, 7));
        // Bad arguments leave work alone; the query and the failure of memory both write to it.
        EXPECT_EQ(work == T(7), -100 < c.info && c.info < 0);
    }
}

}  // namespace
}  // namespace vok::test
