// Updates of one triangle against the full product.
#include "blas/dense.hpp"
#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

struct Shape {
    const char* road;
    i64 n, k;
};

// WorksWithoutWorkspace picks shapes[2] by position, so keep the order. With no k the product is
// zero and the stored triangle is just scaled by beta.
constexpr Shape shapes[] = {{"one kernel", 29, 20}, {"tiles", 201, 130}, {"chunks of k", 67, 1501}, {"no k", 150, 0}};

template <class T> class RankK : public testing::Test {
protected:
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    // `update` runs the routine on C; `product` is what it adds for alpha = 1. The other triangle keeps
    // its values.
    template <class Update> void check(char uplo, const Dense<T>& product, T beta, bool hermitian, const Update& update)
    {
        const i64 n = product.rows;
        const Dense<T> before = random_matrix<T>(n, n, 7);
        // The diagonal belongs to both triangles. Entry (5, 2) has i > j, so it is stored for L
        // and not for U; (2, 5) is the reverse.
        const auto stored = [&](i64 i, i64 j) { return i == j || (uplo == 'L') == (i > j); };
        Dense<T> c = before;
        // NaN times zero is still NaN, so a routine that scales C by beta = 0 instead of
        // overwriting it fails. The expected values come from `before`, which stays finite.
        if (beta == T(0))
            c = with_entries(c, [&](i64 i, i64 j) { return stored(i, j) ? nan_value<T>() : before(i, j); });
        update(c.data(), c.ld);
        // The other triangle is compared too, so a write across the diagonal shows. In a Hermitian
        // update the old diagonal counts with its real part alone: 3 + 2i with beta 2 contributes
        // 6.
        const auto expected = with_entries(before, [&](i64 i, i64 j) {
            if (!stored(i, j)) return before(i, j);
            return product(i, j) + beta * (hermitian && i == j ? T(std::real(before(i, j))) : before(i, j));
        });
        expect_near(c.values, expected.values, this->accuracy_);
    }

    void check_all(const Shape& shape, T beta)
    {
        const auto [road, n, k] = shape;
        // Must be set before the checks below, which read it. It grows with k because an entry is
        // a sum of k products, and the rank-2k updates add two such sums.
        accuracy_ = 2 * tolerance<T>(k);
        for (const char uplo : {'L', 'U'})
            for (const char trans : {'N', 'T'}) {
                SCOPED_TRACE(testing::Message() << road << ' ' << uplo << trans << " beta " << beta);
                // A and B are n by k for N and k by n otherwise: the shape with n = 201 and k =
                // 130 gives 130 by 201 for T. Applying the letter makes either one n by k.
                const bool stored = trans == 'N';
                const Dense<T> a = random_matrix<T>(stored ? n : k, stored ? k : n, 1);
                const Dense<T> b = random_matrix<T>(stored ? n : k, stored ? k : n, 2);
                symmetric(uplo, trans, n, k, a, b, beta);
                // The Hermitian routines run for complex types, with C in place of T, and take a
                // real beta: 2 + i becomes 2.
                if constexpr (is_complex<T>) hermitian(uplo, stored ? 'N' : 'C', n, k, a, b, std::real(beta));
                general(uplo, trans, n, k, a, b, beta);
            }
    }

private:
    // Callers with a single product pass it twice with beta 0, since y is read at the same
    // positions as x.
    static Dense<T> sum(T alpha, const Dense<T>& x, T beta, const Dense<T>& y)
    {
        return with_entries(x, [&](i64 i, i64 j) { return alpha * x(i, j) + beta * y(i, j); });
    }

    void symmetric(char uplo, char trans, i64 n, i64 k, const Dense<T>& a, const Dense<T>& b, T beta)
    {
        // The right factors are plain transposes of the left ones, without conjugation even for
        // complex types. For T, left_a is A transposed and right_a is A again, giving the product
        // of A transposed and A.
        const Dense<T> left_a = operation(trans, a), left_b = operation(trans, b);
        const Dense<T> right_a = operation('T', left_a), right_b = operation('T', left_b);
        check(uplo, sum(alpha_, left_a * right_a, 0, left_a * right_a), beta, false,
              [&](T* c, i64 ldc) { threaded::syrk(uplo, trans, n, k, alpha_, a.data(), a.ld, beta, c, ldc); });
        check(uplo, sum(alpha_, left_a * right_b, alpha_, left_b * right_a), beta, false, [&](T* c, i64 ldc) {
            threaded::syr2k(uplo, trans, n, k, alpha_, a.data(), a.ld, b.data(), b.ld, beta, c, ldc);
        });
    }

    void hermitian(char uplo, char trans, i64 n, i64 k, const Dense<T>& a, const Dense<T>& b, Real<T> beta)
    {
        // Here the right factors are conjugate transposes, so the product of left_a and right_a
        // has a real diagonal.
        const Dense<T> left_a = operation(trans, a), left_b = operation(trans, b);
        const Dense<T> right_a = operation('C', left_a), right_b = operation('C', left_b);
        check(uplo, sum(2, left_a * right_a, 0, left_a * right_a), beta, true,
              [&](T* c, i64 ldc) { threaded::herk(uplo, trans, n, k, Real<T>(2), a.data(), a.ld, beta, c, ldc); });
        // Conjugating alpha in the second term makes it the conjugate transpose of the first, so
        // the imaginary parts on the diagonal cancel. With alpha 0.5 - i and a diagonal product of
        // 1 + i, the terms are 1.5 - 0.5i and 1.5 + 0.5i, together 3.
        check(uplo, sum(alpha_, left_a * right_b, conjugate(alpha_), left_b * right_a), beta, true, [&](T* c, i64 ldc) {
            threaded::her2k(uplo, trans, n, k, alpha_, a.data(), a.ld, b.data(), b.ld, beta, c, ldc);
        });
    }

    void general(char uplo, char trans, i64 n, i64 k, const Dense<T>& a, const Dense<T>& b, T beta)
    {
        // B takes the opposite kind of letter, so the factors are n by k and k by n. As A and B
        // are unrelated, the product isn't symmetric, and values taken from the wrong triangle
        // show.
        const char transb = trans == 'N' ? 'C' : 'N';
        const Dense<T> product = operation(trans, a) * operation(transb, b);
        check(uplo, sum(alpha_, product, 0, product), beta, false, [&](T* c, i64 ldc) {
            threaded::gemmt(uplo, trans, transb, n, k, alpha_, a.data(), a.ld, b.data(), b.ld, beta, c, ldc);
        });
    }

    const T alpha_ = value<T>(0.5, -1);
    Real<T> accuracy_ = 0;
};
TYPED_TEST_SUITE(RankK, ValueTypes);

TYPED_TEST(RankK, AgreesWithFullProduct)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        for (const Shape& shape : shapes) this->check_all(shape, value<TypeParam>(2, 1));
    }
}

TYPED_TEST(RankK, OverwritesWhenBetaIsZero)
{
    const ThreadCap cap(8);
    for (const Shape& shape : shapes) this->check_all(shape, TypeParam(0));
}

TYPED_TEST(RankK, WorksWithoutWorkspace)
{
    const ThreadCap cap(8);
    // Set before check_all, so every routine called there runs under the limit and must still
    // reach the usual accuracy.
    vok_core_test_fail_allocations_after(0);
    this->check_all(shapes[2], TypeParam(1));
}

TYPED_TEST(RankK, WrongArgumentsOfTheGeneralTriangleChangeNothing)
{
    constexpr i64 n = 40;
    const Dense<TypeParam> a = random_matrix<TypeParam>(n, n, 1), before = random_matrix<TypeParam>(n, n, 2);
    const struct {
        char transa;
        i64 k, lda;
    } cases[] = {{'N', -1, n}, {'X', n, n}, {'N', n, n - 1}};
    for (const auto& [transa, k, lda] : cases) {
        Dense<TypeParam> c = before;
        // Each case has one wrong argument: a negative k, an unknown letter, or lda 39 for 40
        // rows. Beta is 2, so scaling C before the arguments are checked would show in the exact
        // comparison.
        threaded::gemmt('L', transa, 'N', n, k, TypeParam(1), a.data(), lda, a.data(), a.ld, TypeParam(2), c.data(),
                        c.ld);
        EXPECT_EQ(c.values, before.values);
    }
}

}  // namespace
}  // namespace vok::test
