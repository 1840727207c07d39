// Products of short numbers and of integers against triple loops. The values are chosen so that every sum is
// exact, and results must agree to the last bit.
#include <vok/core_service.h>

#include <bit>
#include <thread>

#include "blas/short_numbers.hpp"
#include "core/testing.h"
#include "guarded.hpp"
#include "layer/blas/threaded_packed.hpp"
#include "layer/service/testing.h"
#include "narrow_vectors.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Multiplies matrices of 8-bit and 16-bit floating-point numbers and integers with the threaded
// gemm routines, and compares the results with a triple loop in double or with values known
// beforehand. Both fixtures have a check() that lays out the operands through at() and extent(),
// computes the expected C, calls gemm and compares all of C, gaps between columns included. Tests
// set thread caps, versions and allocation failures before they call it, and TearDown resets the
// last two.
size_t at(char trans, i64 ld, i64 row, i64 column)
{
    // A transposed operand is stored with rows and columns exchanged: with ld = 5, row 1 and
    // column 2 are at 1 + 2 * 5 = 11 for 'N' and at 2 + 1 * 5 = 7 for 'T'.
    return size_t(trans == 'N' ? row + column * ld : column + row * ld);
}

// From the first element to the last of an operand.
i64 extent(char trans, i64 ld, i64 rows, i64 columns)
{
    // The gap behind the last column isn't counted: 10 rows and 7 columns with ld = 12 take 9 + 6
    // * 12 + 1 = 82 elements, not 84. Empty operands need none, and their last index would be
    // negative.
    return rows > 0 && columns > 0 ? i64(at(trans, ld, rows - 1, columns - 1)) + 1 : 0;
}

struct Shape {
    const char* what;
    i64 m, n, k;
};

// m or n of 1 makes C a vector or a single value. With k = 0 the sum is empty and C is only scaled
// by beta; with m = 0 there is nothing to write at all.
constexpr Shape shapes[] = {
    {"one tile", 10, 10, 7},       {"tiles", 170, 100, 300},   {"one column", 90, 1, 40}, {"one row", 1, 90, 40},
    {"long column", 3001, 1, 100}, {"long row", 1, 3001, 100}, {"one value", 1, 1, 70},   {"few columns", 90, 3, 40},
    {"few rows", 2, 90, 40},       {"deep", 3, 1, 17'001},     {"tall", 17'001, 1, 3},    {"no depth", 70, 40, 0},
    {"no rows", 0, 5, 5},          {"short", 5, 200, 9},       {"flat", 16, 300, 27},     {"blocks", 30, 75, 500},
    {"upright", 75, 30, 500},      {"shallow", 3, 300, 4},
};

template <class Operand, class Result> struct Types {
    using T = Operand;
    using C = Result;
};
using ShortProducts = testing::Types<Types<vok_bfloat16, float>, Types<vok_half, float>, Types<vok_e4m3, float>,
                                     Types<vok_e5m2, float>, Types<vok_half, vok_half>>;

template <class Product> class ShortGemm : public testing::Test {
protected:
    // Runs also after a failed assertion, so a limit on allocations doesn't reach the next test.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    void check(const Shape& shape, char transa, char transb, double beta)
    {
        using T = typename Product::T;
        using C = typename Product::C;
        const auto [what, m, n, k] = shape;
        SCOPED_TRACE(testing::Message() << what << ' ' << transa << transb << " beta " << beta);
        // Each leading dimension exceeds the rows in use, by a different amount for each matrix,
        // so that mixing them up or ignoring them shows.
        const i64 lda = (transa == 'N' ? m : k) + 2, ldb = (transb == 'N' ? k : n) + 1, ldc = m + 3;
        Coded<T> a(extent(transa, lda, m, k), 1), b(extent(transb, ldb, k, n), 2);
        // Only the coded operands are handed over here. The reference below reads the values and
        // so doesn't depend on what the gaps hold.
        spoil_gaps(a.coded, transa == 'N' ? m : k, lda);
        spoil_gaps(b.coded, transb == 'N' ? k : n, ldb);
        const Guarded<T> guarded_a(a.coded), guarded_b(b.coded);
        const Coded<C> before(ldc * n, 3);
        auto c = before.coded, expected = c;
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < m; ++i) {
                double sum = 0;
                for (i64 l = 0; l < k; ++l) sum += a.values[at(transa, lda, i, l)] * b.values[at(transb, ldb, l, j)];
                const size_t entry = size_t(i + j * ldc);
                // The sum and the scaling are done in double and rounded to C just once, at the
                // end.
                expected[entry] = from_double<C>(0.5 * sum + beta * before.values[entry]);
                // With beta = 0 the old C must not be read as a factor: NaN times 0 would leave a
                // NaN in the result.
                if (beta == 0) c[entry] = nan_of(C());
            }
        {
            const NoTrap no_trap;
            threaded::gemm(transa, transb, m, n, k, from_double<C>(0.5), guarded_a.data(), lda, guarded_b.data(), ldb,
                           from_double<C>(beta), c.data(), ldc);
        }
        // A failed ASSERT leaves only check(), so the calling test goes on with its other shapes.
        for (size_t i = 0; i < c.size(); ++i) ASSERT_TRUE(same(c[i], expected[i])) << "entry " << i;
    }

    static float nan_of(float) { return NAN; }
    // As a half, 0x7e00 has all five exponent bits set and a fraction that isn't zero, which makes
    // it a NaN.
    static vok_half nan_of(vok_half) { return {0x7e00}; }
};
TYPED_TEST_SUITE(ShortGemm, ShortProducts);

TYPED_TEST(ShortGemm, AgreesWithTripleLoop)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        const NarrowVectors narrow(threads == 3);
        for (const Shape& shape : shapes)
            for (const char transa : {'N', 'T'})
                for (const char transb : {'N', 'T'}) this->check(shape, transa, transb, transa == transb ? 0 : 2);
    }
    const ThreadCap cap(1);
    this->check({"more than a block", 400, 390, 270}, 'T', 'N', 2);
}

TYPED_TEST(ShortGemm, NeedsNoMemory)
{
    // A new thread has no memory of earlier calls.
    std::thread([&] {
        // The cap of 1 is meant to keep the work on this new thread.
        const ThreadCap cap(1);
        vok_core_test_fail_allocations_after(0);
        this->check({"small blocks", 70, 50, 200}, 'N', 'T', 1);
    }).join();
}

// Every pattern times 1, alone and packed in a row.
template <class P, class T> void check_all_patterns(i64 count, double (*value)(unsigned))
{
    std::vector<T> x;
    for (i64 i = 0; i < count; ++i) x.push_back(std::bit_cast<T>(decltype(T::bits)(i)));
    // The plain product uses only the 1. The packed one takes both values as a row of two columns,
    // and only its first column is looked at afterwards.
    const T one[] = {from_double<T>(1), from_double<T>(0)};
    std::vector<float> plain(x.size()), packed(2 * x.size());
    threaded::gemm('N', 'N', count, 1, 1, 1.0f, x.data(), count, one, 1, 0.0f, plain.data(), count);
    const i64 columns = 2, depth = 1;
    // The size depends on the same rows, columns and depth as the calls of pack and compute below,
    // so all three must be changed together.
    std::vector<char> buffer(size_t(P::packed_size("A", &count, &columns, &depth)));
    threaded::pack(P(), 'A', "N", count, columns, depth, x.data(), count, buffer.data());
    threaded::compute(P(), 'P', 'N', count, columns, depth, 1.0f, buffer.data(), 1, one, 1, 0.0f, packed.data(), count);
    for (i64 i = 0; i < count; ++i) {
        const double expected = value(unsigned(i));
        // NaN is unequal even to itself and needs its own test. The comparison takes zeros of
        // either sign as equal.
        for (const float actual : {plain[size_t(i)], packed[size_t(i)]})
            ASSERT_TRUE(actual == expected || (std::isnan(actual) && std::isnan(expected)))
                << std::hex << i << " is " << actual << " instead of " << expected;
    }
}

// The value by the definition of such formats. Those with infinities keep the largest exponent for them.
template <int ExponentBits, int FractionBits, bool Infinities> double decode(unsigned bits)
{
    // The bias is half the largest exponent, rounded down: 7 for 4 exponent bits, 15 for 5 and 127
    // for 8.
    const int largest = (1 << ExponentBits) - 1, bias = largest / 2;
    const int exponent = int(bits >> FractionBits) & largest, fraction = int(bits) & ((1 << FractionBits) - 1);
    const double sign = bits >> (ExponentBits + FractionBits) & 1 ? -1 : 1;
    if (exponent == largest && Infinities) return fraction ? NAN : sign * INFINITY;
    // Without infinities only the fraction of all ones is a NaN, and the rest of the largest
    // exponent are plain numbers: 0x7e in decode<4, 3, false> is 14 * 2^(15 - 7 - 3) = 448.
    if (exponent == largest && fraction == (1 << FractionBits) - 1) return NAN;
    // Exponent 0 means no implicit leading bit, and the scale is then that of exponent 1. The
    // smallest half, 0x0001, is thus 1 * 2^(1 - 15 - 10) = 2^-24.
    const int significand = exponent ? fraction + (1 << FractionBits) : fraction;
    return sign * std::ldexp(significand, std::max(exponent, 1) - bias - FractionBits);
}

TEST(ShortNumbers, AllPatterns)
{
    // The counts are all patterns of 8 and of 16 bits. Float holds each decoded value exactly, the
    // tiny ones included, so no tolerance is needed.
    check_all_patterns<products::gemm_e4m3e4m3f32, vok_e4m3>(256, decode<4, 3, false>);
    check_all_patterns<products::gemm_e5m2e5m2f32, vok_e5m2>(256, decode<5, 2, true>);
    check_all_patterns<products::gemm_f16f16f32, vok_half>(65536, decode<5, 10, true>);
    check_all_patterns<products::gemm_bf16bf16f32, vok_bfloat16>(65536, decode<8, 7, true>);
}

template <class Left, class Right> struct Integers {
    using A = Left;
    using B = Right;
};
using IntegerProducts = testing::Types<Integers<int16_t, int16_t>, Integers<int8_t, uint8_t>>;

i32 nearest(double x)
{
    const double whole = std::round(x);  // halves away from zero
    // The limits are compared in double before the cast, because casting a value out of range is
    // undefined. x must not be NaN, which would pass both comparisons.
    return whole > 2147483647.0 ? 2147483647 : whole < -2147483648.0 ? INT32_MIN : i32(whole);
}

template <class Product> class IntegerGemm : public testing::Test {
protected:
    using A = typename Product::A;
    using B = typename Product::B;

    void TearDown() override
    {
        // Puts back what single tests change, so that the order of tests doesn't matter.
        vok_core_test_set_packed_version(-1);
        vok_core_test_fail_allocations_after(-1);
    }

    template <class T> std::vector<T> integers(i64 size, unsigned seed) const
    {
        std::mt19937 bits(seed);
        std::vector<T> values;
        // The inner cast comes first, so that signed types are shifted with their sign and stay
        // spread around 0.
        for (i64 i = 0; i < size; ++i) values.push_back(T(T(bits()) >> unused_bits));
        return values;
    }

    int unused_bits = 0;  // of each integer, at its upper end
    // Like unused_bits, this must be set before check() is called.
    bool has_offsets = true;

    void check(const Shape& shape, char transa, char transb, const char* offsetc, float alpha, float beta)
    {
        const auto [what, m, n, k] = shape;
        SCOPED_TRACE(testing::Message() << what << ' ' << transa << transb << ' ' << (offsetc ? offsetc : "null"));
        const i64 lda = (transa == 'N' ? m : k) + 2, ldb = (transb == 'N' ? k : n) + 1, ldc = m + 3;
        const Guarded<A> a(integers<A>(extent(transa, lda, m, k), 1));
        const Guarded<B> b(integers<B>(extent(transb, ldb, k, n), 2));
        // One array serves all kinds of offset: 'F' needs 1 value, 'c' needs m and 'R' needs n.
        // The extra one keeps it from being empty.
        const auto co = integers<i32>(m + n + 1, 4);
        // Runs with beta = 0 also have zero offsets for A and B, so the offsets 3 and -2 are tried
        // only together with a beta that isn't 0.
        const bool plain = beta == 0 || !has_offsets;
        const A ao = plain ? 0 : 3, bo = plain ? 0 : -2;
        auto c = integers<i32>(ldc * n, 3), expected = c;
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < m; ++i) {
                double sum = 0;
                // The offset is added in int, after promotion, so it can't overflow the short
                // type.
                for (i64 l = 0; l < k; ++l)
                    sum += double(a.data()[at(transa, lda, i, l)] + ao) * double(b.data()[at(transb, ldb, l, j)] + bo);
                // A null pointer and any letter other than 'F', 'c' and 'R' leave the offset at 0
                // in this reference.
                const char kind = offsetc ? *offsetc : '-';
                const i32 offset = kind == 'F' ? co[0] : kind == 'c' ? co[size_t(i)] : kind == 'R' ? co[size_t(j)] : 0;
                i32& entry = expected[size_t(i + j * ldc)];
                // Product, old C and offset are added before anything is rounded or saturated, and
                // both happen once.
                entry = nearest(double(alpha) * sum + double(beta) * entry + offset);
            }
        threaded::gemm(transa, transb, offsetc, m, n, k, alpha, a.data(), lda, ao, b.data(), ldb, bo, beta, c.data(),
                       ldc, co.data());
        ASSERT_EQ(c, expected);
    }

    void check_all()
    {
        // Products of 16-bit numbers reach 2^30, so they are scaled down by 2^12 to keep most
        // results away from saturation. Powers of two make the scaling exact.
        const float alpha = sizeof(A) == 1 ? 1 : 0x1p-12f;
        for (const Shape& shape : shapes) {
            this->check(shape, 'N', 'N', "F", alpha, 0);
            this->check(shape, 'T', 'N', "c", alpha / 2, 0.5);
            this->check(shape, 'N', 'T', "R", -alpha, 1);
            // The null pointer replaces "x" for some shapes, and both mean that no offset is
            // added.
            this->check(shape, 'T', 'T', shape.m > 100 ? nullptr : "x", alpha, 1);
            this->check(shape, 'N', 'T', "c", 1, 0);
            this->check(shape, 'T', 'N', "R", 1, 0);
            this->check(shape, 'N', 'N', "x", 1, 0);
        }
    }
};
TYPED_TEST_SUITE(IntegerGemm, IntegerProducts);

TYPED_TEST(IntegerGemm, AgreesWithTripleLoop)
{
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        const NarrowVectors narrow(threads == 3);
        for (const i32 version : {2, 1}) {
            vok_core_test_set_packed_version(version);
            this->check_all();
        }
    }
    // The loop above ends with version 1, which stays in force for the checks that follow.
    const ThreadCap cap(1);
    this->check({"more than a block", 400, 390, 270}, 'T', 'N', "R", 0.25, 1);
    const ThreadCap all(8);
    this->check({"small and deep", 20, 12, 6000}, 'N', 'N', "c", 0x1p-8f, 1);
    this->check({"one value, deep", 1, 1, 600'000}, 'T', 'T', "F", 0x1p-12f, 0);
}

TYPED_TEST(IntegerGemm, MultipliesSmallNumbers)
{
    const ThreadCap cap(1);
    // Leaves 6 bits: signed operands run from -32 to 31, and uint8_t operands from 0 to 63. The
    // entries of C lose the same number of bits.
    this->unused_bits = 8 * sizeof(typename TypeParam::A) - 6;
    for (const Shape& shape : {Shape{"shallow", 60, 90, 100}, {"deep", 90, 60, 500}})
        for (const float beta : {0, 1}) {
            this->check(shape, 'N', 'T', "x", 1, beta);
            this->check(shape, 'T', 'N', "x", 1, beta);
        }
}

// Some sums leave the range of 32 bits, and C brings some of those back.
TYPED_TEST(IntegerGemm, AddsToCBeforeItSaturates)
{
    this->has_offsets = false;
    const ThreadCap cap(1);
    // Four products of 16-bit numbers can reach 2^32. A sum of 2147483748 with -1000 in C must
    // give 2147482748; saturating the sum first would give 2147482647.
    for (const Shape& shape : {Shape{"rows", 20, 90, 4}, {"columns", 90, 20, 4}, {"square", 70, 75, 4}})
        this->check(shape, 'N', 'T', "x", 1, 1);
}

TYPED_TEST(IntegerGemm, WorksWithoutMemoryForDoubles)
{
    const ThreadCap cap(3);
    vok_core_test_set_packed_version(1);
    // The allowance of 0, 1 or 2 allocations moves the failure to a different request each time,
    // and the result has to be right regardless.
    for (const i64 successes : {0, 1, 2}) {
        vok_core_test_fail_allocations_after(successes);
        this->check({"no workspace", 30, 20, 50}, 'N', 'T', "R", 1, 1);
    }
}

// All products have the largest size that there is, and their sum hardly fits into 32 bits.
TYPED_TEST(IntegerGemm, LongSumsAreExact)
{
    using A = typename TypeParam::A;
    using B = typename TypeParam::B;
    // For 8 bits each product is (-128 - 128) * (255 + 127) = -97,792, and 21,000 of them make
    // -2,053,632,000, just inside the range. A depth of 22,000 would leave it.
    constexpr i64 k = 21'000;
    constexpr A ao = std::numeric_limits<A>::min(), bo = std::is_signed_v<B> ? ao : std::numeric_limits<A>::max();
    const std::vector<A> a(size_t(2 * k), ao);
    const std::vector<B> b(size_t(k), std::is_signed_v<B> ? B(bo) : std::numeric_limits<B>::max());
    // For 16 bits each product is 65536 * 65536 = 2^32, so 2^-20 brings the result to 4096 *
    // 21,000 = 86,016,000.
    const float alpha = sizeof(A) == 1 ? 1 : 0x1p-20f;
    const i32 expected = i32(double(k) * alpha * (2 * ao) * (b[0] + bo)), co = 0;
    // All elements of a are equal, so the same array serves both layouts and only the leading
    // dimension changes.
    for (const char transa : {'N', 'T'}) {
        std::vector<i32> c(2);
        threaded::gemm(transa, 'N', "F", 2, 1, k, alpha, a.data(), transa == 'N' ? 2 : k, ao, b.data(), k, bo, 0.0f,
                       c.data(), 2, &co);
        EXPECT_EQ(c, std::vector<i32>(2, expected));
    }
}

TYPED_TEST(IntegerGemm, OperandsTimesZeroAreNotRead)
{
    using A = typename TypeParam::A;
    using B = typename TypeParam::B;
    constexpr i64 n = 5, k = 10;
    const A* const a = nullptr;
    const B* const b = nullptr;
    const i32 offset = 3;
    for (const i32 version : {2, 1, 0}) {  // 0: the core's kernel itself
        vok_core_test_set_packed_version(version);
        std::vector<i32> c(n * n, 7);
        if (version)
            threaded::gemm('N', 'T', "F", n, n, k, 0.0f, a, n, A(1), b, n, A(1), 1.0f, c.data(), n, &offset);
        else
            core::gemm('N', 'T', "F", n, n, k, 0.0f, a, n, A(1), b, n, A(1), 1.0f, c.data(), n, &offset);
        // The product drops out, which leaves 1 * 7 from C plus the offset 3.
        EXPECT_EQ(c, std::vector<i32>(n * n, 10)) << "version " << version;
    }
}

TYPED_TEST(IntegerGemm, RoundsHalvesAwayFromZeroAndSaturates)
{
    using A = typename TypeParam::A;
    using B = typename TypeParam::B;
    struct Case {
        float alpha;
        A a;
        i32 offset, expected;
    };
    // Floating-point flags belong to a thread, so the work has to stay on the one that tests them
    // below.
    const ThreadCap cap(1);
    for (const i32 version : {2, 1})
        for (const Case& x : {Case{0.5, 5, 0, 3},
                              {0.5, -5, 0, -3},
                              {3e9, 1, 0, INT32_MAX},
                              {-3e9, 1, 0, INT32_MIN},
                              {3e9, 1, 1, INT32_MAX},
                              {NAN, 1, 0, INT32_MIN}}) {
            vok_core_test_set_packed_version(version);
            constexpr i64 m = 5, n = 4;
            const std::vector<A> a(m, x.a);
            const std::vector<B> b(n, 1);
            std::vector<i32> c(m * n, 7);
            // Clears what earlier work raised, so that FE_INVALID can only come from this call.
            std::feclearexcept(FE_ALL_EXCEPT);
            threaded::gemm('N', 'N', "F", m, n, 1, x.alpha, a.data(), m, A(0), b.data(), 1, A(0), 0.0f, c.data(), m,
                           &x.offset);
            // Converting a value out of range to an integer raises FE_INVALID, so results have to
            // be clamped before the conversion. A NaN factor is exempt.
            EXPECT_TRUE(std::isnan(x.alpha) || !std::fetestexcept(FE_INVALID)) << x.alpha;
            EXPECT_EQ(c, std::vector<i32>(m * n, x.expected)) << x.alpha << " times " << int(x.a);
        }
}

}  // namespace
}  // namespace vok::test
