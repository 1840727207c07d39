// Singular vectors of dense matrices.
#include <vok/core_blas.h>

#include "core/lapack/gesvda.hpp"
#include "core/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

// check computes the singular values with and without vectors and tests the factors by multiplying
// them back, so the cases need no known decomposition.
template <class T> class SingularVectors : public testing::Test {
protected:
    using R = Real<T>;
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    // A = U S V^H with orthonormal vectors, and each value is as exact as without vectors, however small it is.
    static void check(i64 m, i64 n, const std::vector<T>& a)
    {
        const i64 count = std::min(m, n);
        // Both sets of values start as NaN, so a value that is not written fails the comparison.
        std::vector<R> values(size_t(count), nan_value<R>()), alone = values, real_work(size_t(5 * count));
        std::vector<T> u(size_t(m * count), nan_value<T>()), vt(size_t(count * n), nan_value<T>());
        // The size for the run with vectors serves the run without them too.
        std::vector<T> work(size_t(core::gesvda_work<T>(true, m, n)));
        for (const bool vectors : {false, true}) {
            // Each run gets a fresh copy, as gesvd overwrites its matrix; a is still needed for
            // the comparison with the product.
            auto copy = a;
            ASSERT_EQ(core::gesvd(vectors, m, n, copy.data(), m, vectors ? values.data() : alone.data(), u.data(), m,
                                  vt.data(), count, work.data(), i64(work.size()), real_work.data()),
                      0);
        }
        const R accuracy = tolerance<T>(m + n);
        // The margin is relative to each value, not to the largest: a value of 1e-10 must agree in
        // as many digits as one of 1.
        for (size_t i = 0; i < values.size(); ++i) EXPECT_NEAR(values[i], alone[i], accuracy * alone[i]) << i;

        std::vector<T> unit(size_t(count * count)), scaled = u, product(a.size()), gram(unit.size());
        for (i64 j = 0; j < count; ++j) {
            unit[size_t(j * (count + 1))] = 1;
            // Column j of U times value j gives U S, so one product with V^H yields the matrix.
            for (i64 i = 0; i < m; ++i) scaled[size_t(i + j * m)] *= values[size_t(j)];
        }
        core::gemm('N', 'N', m, n, count, T(1), scaled.data(), m, vt.data(), count, T(0), product.data(), m);
        // Here the error is measured against values[0], which relies on the values coming in
        // descending order.
        expect_near(product, a, accuracy * values[0]);
        core::gemm('C', 'N', count, count, m, T(1), u.data(), m, u.data(), m, T(0), gram.data(), count);
        expect_near(gram, unit, accuracy);
        // V^H has its orthonormal vectors in rows, so the conjugated factor stands on the right
        // this time. For real types C means the same as T.
        core::gemm('N', 'C', count, count, n, T(1), vt.data(), count, vt.data(), count, T(0), gram.data(), count);
        expect_near(gram, unit, accuracy);
    }
};
TYPED_TEST_SUITE(SingularVectors, ValueTypes);

TYPED_TEST(SingularVectors, GiveTheMatrixBack)
{
    using T = TypeParam;
    const struct {
        const char* matrix;
        i64 m, n;
        double slope;  // each further row and column is so many times as large
        i64 block;     // entries outside of blocks on the diagonal are 0
    } cases[] = {{"square", 90, 90, 1, 90},    {"tall", 40, 33, 1, 40},      {"wide", 33, 40, 1, 40},
                 {"falling", 60, 60, 0.8, 60}, {"rising", 60, 60, 1.25, 60}, {"blocks", 47, 47, 1, 6},
                 {"pairs", 200, 200, 1, 2},    {"diagonal", 30, 30, 0.9, 1}, {"two", 2, 2, 1, 2}};
    // Allocation failures are the second pass of each case: the caller provides all workspace that
    // was asked for, so the results must be as good without memory.
    for (const auto& c : cases)
        for (const i32 allocations : {-1, 0}) {
            SCOPED_TRACE(testing::Message() << c.matrix << (allocations == 0 ? " without memory" : ""));
            auto a = random_values<T>(c.m * c.n, 5);
            // Entry (i, j) is multiplied by slope^(i + j): with 60 rows and slope 0.8 the last one
            // shrinks by 0.8^118, about 4e-12, which spreads the values widely. Integer division
            // finds the block; 47 rows in blocks of 6 leave a last block of 5.
            for (i64 j = 0; j < c.n; ++j)
                for (i64 i = 0; i < c.m; ++i)
                    a[size_t(i + j * c.m)] *= i / c.block == j / c.block ? Real<T>(std::pow(c.slope, i + j)) : 0;
            vok_core_test_fail_allocations_after(allocations);
            this->check(c.m, c.n, a);
        }
}

}  // namespace
}  // namespace vok::test
