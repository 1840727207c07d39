// Many small matrices in the compact format, against the same matrices one by one.
#include <vok/blas_compact.h>

#include <immintrin.h>

#include <array>

#include "core/blas/compact.hpp"
#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// The C functions of a value type under one name each.
template <class T> struct Compact;
#define VOK_NAME(p, name) vok_blas_##p##name
#define VOK_FILE "blas/compact_functions.inc"
#include <vok/rows/each_sdcz.h>

constexpr i32 formats[] = {VOK_COMPACT_128_BITS, VOK_COMPACT_256_BITS, VOK_COMPACT_512_BITS, 99};  // and an unknown one

// Complex scalars are passed by address and real ones by value. The parameter is a reference so
// that the address is that of the caller's variable and not of a copy that ends with this
// function.
template <class T> auto scalar(const T& x)
{
    if constexpr (is_complex<T>)
        return &x;
    else
        return x;
}

template <class T> class CompactFormat : public testing::Test {
};
TYPED_TEST_SUITE(CompactFormat, ValueTypes);

TYPED_TEST(CompactFormat, ProductsAndSolvesAgreeWithPlainOnes)
{
    using T = TypeParam;
    using R = Real<T>;
    using F = Compact<T>;
    // As 11 is odd, the last group of matrices is only partly filled whenever a group holds more
    // than one. The 16 extra places leave room to round up to a full group, and complex numbers
    // need each place twice.
    constexpr i64 matrices = 11, room = (matrices + 16) * (is_complex<T> ? 2 : 1);
    const T alpha = value<T>(2, -1), beta = value<T>(0.5, 1);
    for (const i32 format : formats)
        for (const auto& [trans, m, n] : {std::tuple<char, i64, i64>{'N', 4, 3}, {'N', 3, 2}, {'T', 4, 3}, {'C', 4, 3}})
            for (const char side : {'L', 'R'})
                for (const char uplo : {'L', 'U'}) {
                    const i32 trans_code = trans == 'N'   ? VOK_COMPACT_NON_TRANSPOSE
                                           : trans == 'T' ? VOK_COMPACT_TRANSPOSE
                                                          : VOK_COMPACT_CONJUGATE_TRANSPOSE;
                    // A is square and has as many rows as B when it stands on the left, or as many
                    // as B has columns when it stands on the right.
                    const i64 order = side == 'L' ? m : n;
                    std::vector<std::vector<T>> a, b, expected;
                    std::vector<T*> a_at, b_at;
                    for (unsigned i = 0; i < matrices; ++i) {
                        a.push_back(random_values<T>(order * order, i));
                        b.push_back(random_values<T>(m * n, i + 50));
                        // The larger diagonal keeps the solves from dividing by numbers near zero,
                        // which would magnify rounding errors beyond the tolerance. For order 4
                        // the entries are 0, 5, 10 and 15.
                        for (i64 d = 0; d < order; ++d) a[i][size_t(d * (order + 1))] += T(4);
                    }
                    expected = b;
                    for (unsigned i = 0; i < matrices; ++i) {
                        a_at.push_back(a[i].data());
                        b_at.push_back(b[i].data());
                        T* const c = expected[i].data();
                        // The solve comes first and the product is then added to beta times its
                        // solution, so a single comparison at the end covers both routines.
                        threaded::trsm(side, uplo, trans, 'N', m, n, alpha, a[i].data(), order, c, m);
                        const auto before = b[i];
                        if (side == 'L')
                            threaded::gemm(trans, 'N', m, n, m, alpha, a[i].data(), m, before.data(), m, beta, c, m);
                        else
                            threaded::gemm('N', trans, m, n, n, alpha, before.data(), m, a[i].data(), n, beta, c, m);
                    }

                    std::vector<R> pa(size_t(order * order * room)), pb(size_t(m * n * room)), px(pb.size());
                    F::pack(VOK_COMPACT_COLUMN_MAJOR, order, order, a_at.data(), order, pa.data(), order, format,
                            matrices);
                    F::pack(VOK_COMPACT_COLUMN_MAJOR, m, n, b_at.data(), m, pb.data(), m, format, matrices);
                    // The solve overwrites its right side, but the product still needs the
                    // original B, so they work on two copies.
                    px = pb;
                    F::trsm(VOK_COMPACT_COLUMN_MAJOR, side == 'L' ? VOK_COMPACT_LEFT : VOK_COMPACT_RIGHT,
                            uplo == 'U' ? VOK_COMPACT_UPPER : VOK_COMPACT_LOWER, trans_code, VOK_COMPACT_NON_UNIT, m, n,
                            scalar(alpha), pa.data(), order, px.data(), m, format, matrices);
                    if (side == 'L')
                        F::gemm(VOK_COMPACT_COLUMN_MAJOR, trans_code, VOK_COMPACT_NON_TRANSPOSE, m, n, m, scalar(alpha),
                                pa.data(), m, pb.data(), m, scalar(beta), px.data(), m, format, matrices);
                    else
                        F::gemm(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_NON_TRANSPOSE, trans_code, m, n, n, scalar(alpha),
                                pb.data(), m, pa.data(), n, scalar(beta), px.data(), m, format, matrices);
                    // The results go back through the pointers to b, which from here on holds no
                    // longer the input but what is compared.
                    F::unpack(VOK_COMPACT_COLUMN_MAJOR, m, n, b_at.data(), m, px.data(), m, format, matrices);
                    for (unsigned i = 0; i < matrices; ++i) expect_near(b[i], expected[i], tolerance<T>(30));
                }
}

// Their reciprocals are infinite, or nothing where denormal numbers are flushed.
TYPED_TEST(CompactFormat, SolvesDivideByTheSmallestAndLargestNumbers)
{
    using T = TypeParam;
    using R = Real<T>;
    const T one = 1;
    // The control register of the thread is saved, because some cases change how denormal numbers
    // are treated and later code must not inherit that.
    const unsigned modes = _mm_getcsr();
    using Limits = std::numeric_limits<R>;
    // The reciprocal of small is 64 / min and overflows to infinity; that of large is 2 / max and
    // is denormal. Solving by multiplication with a reciprocal would thus miss the 0.5 in the
    // first two cases.
    const R small = Limits::min() / 64, large = Limits::max() / 2, infinity = Limits::infinity();
    for (const auto& [pivot, imaginary, right_side, solution] :
         {std::array{small, small, small / 2, R(0.5)},
          {large, large, large / 2, R(0.5)},
          {infinity, R(1), R(1), R(0)},
          {R(1), infinity, R(1), is_complex<T> ? R(0) : R(1)},
          {infinity, infinity, R(1), is_complex<T> ? Limits::quiet_NaN() : R(0)}})
        for (const i32 format : formats) {
            std::vector<R> a(64, pivot);
            // In the compact format a group's real parts come first and its imaginary parts
            // follow, so this index is the imaginary part of the first matrix. Real types have no
            // such part, which is why two of the expected solutions depend on the type.
            if (is_complex<T>) a[size_t(core::matrices_per_group<T>(format))] = imaginary;
            std::vector<R> b(a.size(), right_side);
            // Denormal numbers are flushed only for the large and infinite pivots. The small pivot
            // is denormal itself and would turn into zero.
            if (pivot > 1) _mm_setcsr(modes | 0x8040);
            Compact<T>::trsm(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_LEFT, VOK_COMPACT_UPPER, VOK_COMPACT_NON_TRANSPOSE,
                             VOK_COMPACT_NON_UNIT, 1, 1, scalar(one), a.data(), 1, b.data(), 1, format, 1);
            _mm_setcsr(modes);
            if (std::isnan(solution))
                EXPECT_TRUE(std::isnan(b[0])) << "format " << format;
            else
                EXPECT_NEAR(b[0], solution, tolerance<T>(5)) << pivot << ", format " << format;
        }
}

TYPED_TEST(CompactFormat, UnusedMatricesMayBeSingular)
{
    const TypeParam one = 1;
    for (const i32 format : formats) {
        std::vector<Real<TypeParam>> a(64), b(a.size());
        // Only the first matrix is real input, 6 / 2 = 3. The other places of the group are zero,
        // so a careless division of the whole group would compute 0 / 0 there.
        a[0] = 2, b[0] = 6;
        const Trapping trapping;
        Compact<TypeParam>::trsm(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_LEFT, VOK_COMPACT_UPPER,
                                 VOK_COMPACT_NON_TRANSPOSE, VOK_COMPACT_NON_UNIT, 1, 1, scalar(one), a.data(), 1,
                                 b.data(), 1, format, 1);
        EXPECT_EQ(b[0], 3);
    }
}

TYPED_TEST(CompactFormat, OperandsTimesZeroAreNotRead)
{
    using T = TypeParam;
    using R = Real<T>;
    const T alpha = 0;
    // This is one full group of 2 x 2 matrices at 512 bits: for float 16 places times 4 entries,
    // and twice that for complex types.
    const std::vector<R> nan(64 / sizeof(R) * (is_complex<T> ? 2 : 1) * 4, std::numeric_limits<R>::quiet_NaN()),
        zeros(nan.size());
    auto c = nan;
    // Alpha and beta are both zero, so C has to be overwritten; scaling its NaN by zero would
    // leave NaN. The comparison takes in the unused places of the group as well.
    Compact<T>::gemm(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_NON_TRANSPOSE, VOK_COMPACT_NON_TRANSPOSE, 2, 2, 2,
                     scalar(alpha), nan.data(), 2, nan.data(), 2, scalar(alpha), c.data(), 2, VOK_COMPACT_512_BITS, 1);
    EXPECT_EQ(c, zeros);
    c = nan;
    Compact<T>::trsm(VOK_COMPACT_COLUMN_MAJOR, VOK_COMPACT_LEFT, VOK_COMPACT_UPPER, VOK_COMPACT_NON_TRANSPOSE,
                     VOK_COMPACT_NON_UNIT, 2, 2, scalar(alpha), nan.data(), 2, c.data(), 2, VOK_COMPACT_512_BITS, 1);
    EXPECT_EQ(c, zeros);
}

TEST(CompactFormat, CodeFollowsTheProcessor)
{
    // The widths go up and then down again, so an answer kept from an earlier round would be
    // noticed.
    for (const auto& [cpu, format] :
         {std::pair<i32, i32>{5, VOK_COMPACT_256_BITS}, {17, VOK_COMPACT_512_BITS}, {6, VOK_COMPACT_128_BITS}}) {
        vok_core_test_set_cpu(cpu);
        EXPECT_EQ(vok_blas_get_format_compact(), format);
    }
}

}  // namespace
}  // namespace vok::test
