// Triangular solves and products against the product with the triangle written out in full.
#include "blas/dense.hpp"
#include "core/testing.h"
#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// The four letters of a BLAS triangular call. They decide which part of A may be read and in what
// form it is applied.
struct Letters {
    char side, uplo, transa, diag;
};

// The triangle has `order` rows. `right_sides` is the other dimension of x: its columns for side
// L, its rows for side R.
struct Shape {
    const char* road;
    i64 order, right_sides;
};

constexpr Shape shapes[] = {
    {"one kernel", 37, 9},
    {"slices", 211, 130},
    {"halves on eight threads, slices in tiles on three", 515, 130},
};

// What a routine must not read is NaN. One equation has nothing but a number on the diagonal whose reciprocal
// overflows.
template <class T> Dense<T> triangle(i64 order, const Letters& letters)
{
    const i64 tiny = order / 3;
    // An equation is a row of A for L with N and for R with T or C, and otherwise a column.
    // Equation `tiny` must have zeros off the diagonal, as any other term would swamp the tiny
    // multiple of x in the product and the solve could not get x back.
    const bool equations_are_rows = (letters.side == 'L') == (letters.transa == 'N');
    const Dense<T> a = random_matrix<T>(order, order, 1);
    return with_entries(a, [&](i64 i, i64 j) {
        if (i == j && letters.diag == 'U') return nan_value<T>();
        // For float this is 2^-126 / 8 = 2^-129. The reciprocal, 2^129, is beyond the largest
        // float, so a solve that multiplies by reciprocals gets infinity here.
        if (i == j) return i == tiny ? T(std::numeric_limits<Real<T>>::min() / 8) : T(2);
        // The diagonal is dealt with above, so i > j means strictly below it and the opposite
        // strictly above.
        if ((letters.uplo == 'L') != (i > j)) return nan_value<T>();
        // Divided by the order, the off-diagonal magnitudes of a row add up to less than the
        // largest random one, however long the row is.
        return (equations_are_rows ? i : j) == tiny ? T(0) : a(i, j) / T(order);
    });
}

template <class T> Dense<T> written_out(const Dense<T>& a, const Letters& letters)
{
    // NaN gives way to the 0 or 1 it stands for before the operation is applied, so the reference
    // is a plain product of whole matrices.
    return operation(letters.transa, with_entries(a, [&](i64 i, i64 j) {
                         if (i == j) return letters.diag == 'U' ? T(1) : a(i, j);
                         return (letters.uplo == 'L') == (i > j) ? a(i, j) : T(0);
                     }));
}

template <class T> class Triangular : public testing::Test {
protected:
    // The setting is made through a free function and would otherwise outlast the test that made
    // it.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    // Multiplying x by the triangle gives the product, and solving with the product gives x again.
    template <class Check> void for_all_letters(const Shape& shape, const Check& check)
    {
        for (const char side : {'L', 'R'})
            for (const char uplo : {'L', 'U'})
                for (const char transa : {'N', 'T', 'C'}) {
                    // Tying diag to transa leaves 12 of 24 cases, and both kinds of diagonal still
                    // meet each side and each triangle.
                    const Letters letters{side, uplo, transa, transa == 'T' ? 'U' : 'N'};
                    SCOPED_TRACE(testing::Message() << shape.road << ' ' << side << uplo << transa << letters.diag);
                    const Dense<T> a = triangle<T>(shape.order, letters), full = written_out(a, letters);
                    const bool left = side == 'L';
                    const Dense<T> x = random_matrix<T>(left ? shape.order : shape.right_sides,
                                                        left ? shape.right_sides : shape.order, 2);
                    const Dense<T> product = left ? full * x : x * full;
                    // The product takes the layout of x because a check compares whole value
                    // arrays, as with ptrmm, whose result lies in a copy of x.
                    check(letters, a, x, with_entries(x, product));
                }
    }

    // Neither 0 nor 1, so that a routine which leaves out the scaling is noticed.
    const T alpha = value<T>(0.5, -1);
};
TYPED_TEST_SUITE(Triangular, ValueTypes);

TYPED_TEST(Triangular, MultiplyAndSolveUndoEachOther)
{
    using T = TypeParam;
    for (const Shape& shape : shapes)
        this->for_all_letters(shape, [&](Letters l, const Dense<T>& a, const Dense<T>& x, const Dense<T>& product) {
            const auto times_alpha = [&](const Dense<T>& b) {
                return with_entries(b, [&](i64 i, i64 j) { return this->alpha * b(i, j); }).values;
            };
            for (const i32 threads : thread_counts) {
                const ThreadCap cap(threads);
                // Both routines overwrite b, so each call starts from a fresh copy.
                Dense<T> b = x;
                threaded::trmm(l.side, l.uplo, l.transa, l.diag, b.rows, b.columns, this->alpha, a.data(), a.ld,
                               b.data(), b.ld);
                expect_near(b.values, times_alpha(product), tolerance<T>(shape.order));
                b = product;
                threaded::trsm(l.side, l.uplo, l.transa, l.diag, b.rows, b.columns, this->alpha, a.data(), a.ld,
                               b.data(), b.ld);
                expect_near(b.values, times_alpha(x), tolerance<T>(shape.order));
            }
        });
}

TYPED_TEST(Triangular, OtherNamesMultiplyAndSolveToo)
{
    using T = TypeParam;
    // Only types above 8 bytes, such as std::complex<double>, take 1030. The triangle then has
    // about 17.0 million bytes, against 16.8 million for 1450 with 8-byte values.
    const i64 shared = sizeof(T) > 8 ? 1030 : 1450;  // float stays with one thread to solve
    for (const Shape& shape : {shapes[0], Shape{"vectors on several threads", shared, 1}})
        this->for_all_letters(shape, [&](Letters l, const Dense<T>& a, const Dense<T>& x, const Dense<T>& product) {
            // The first column of b as a vector with gaps.
            const auto vector = [&](const Dense<T>& b) {
                // In a matrix of one row, neighbours lie ld apart, so b.ld serves as the vector's
                // increment below.
                return with_entries(Dense<T>(1, a.rows, 1), [&](i64, i64 i) { return b(i, 0); });
            };
            for (const i32 threads : thread_counts) {
                const ThreadCap cap(threads);
                // The vector routines have no side, and for R x has only `right_sides` rows, fewer
                // than vector() would read. The break leaves just the thread loop, so ptrmm is
                // still checked.
                if (l.side == 'R') break;
                Dense<T> b = vector(x);
                threaded::trmv(l.uplo, l.transa, l.diag, a.rows, a.data(), a.ld, b.data(), b.ld);
                expect_near(b.values, vector(product).values, tolerance<T>(a.rows));
                b = vector(product);
                threaded::trsv(l.uplo, l.transa, l.diag, a.rows, a.data(), a.ld, b.data(), b.ld);
                expect_near(b.values, vector(x).values, tolerance<T>(a.rows));
            }
            if constexpr (!is_complex<T>) {
                Dense<T> b = x;
                threaded::ptrmm(l.side, l.uplo, l.transa, l.diag, b.rows, b.columns, T(1), a.data(), a.ld, b.data(),
                                b.ld);
                expect_near(b.values, product.values, tolerance<T>(a.rows));
            }
        });
}

TYPED_TEST(Triangular, OutOfPlaceAddsToC)
{
    using T = TypeParam;
    const ThreadCap cap(3);
    this->for_all_letters(shapes[1], [&](Letters l, const Dense<T>& a, const Dense<T>& x, const Dense<T>& product) {
        for (const T beta : {T(0), value<T>(2, 1)}) {
            const Dense<T> before = random_matrix<T>(x.rows, x.columns, 3);
            const auto check = [&](auto routine, const Dense<T>& b, const Dense<T>& result) {
                Dense<T> c = before;
                // With beta zero C may only be written; one read of the old NaN would show in the
                // result.
                if (beta == T(0)) c = with_entries(c, [](i64, i64) { return nan_value<T>(); });
                routine(l.side, l.uplo, l.transa, l.diag, b.rows, b.columns, this->alpha, a.data(), a.ld, b.data(),
                        b.ld, beta, c.data(), c.ld);
                // Computed from `before` and not from c, which may hold NaN by now.
                const auto expected = with_entries(
                    before, [&](i64 i, i64 j) { return this->alpha * result(i, j) + beta * before(i, j); });
                expect_near(c.values, expected.values, tolerance<T>(a.rows));
            };
            check([](auto... arguments) { threaded::trmm_oop(arguments...); }, x, product);
            check([](auto... arguments) { threaded::trsm_oop(arguments...); }, product, x);
        }
    });
}

TYPED_TEST(Triangular, OutOfPlaceWithoutMemoryLeavesC)
{
    using T = TypeParam;
    const std::vector<T> a{T(2)}, b{T(3), T(4)};
    std::vector<T> c{T(5), T(6)};
    vok_core_test_fail_allocations_after(0);
    // Had there been memory, C would become 5 + 2 * 3 = 11 and 6 + 2 * 4 = 14. It must keep its
    // old values instead.
    threaded::trmm_oop('L', 'L', 'N', 'N', 1, 2, T(1), a.data(), 1, b.data(), 1, T(1), c.data(), 1);
    EXPECT_EQ(c, (std::vector<T>{T(5), T(6)}));
    // With beta zero nothing of C has to be kept, and the product 6, 8 is expected even though
    // allocations still fail.
    threaded::trmm_oop('L', 'L', 'N', 'N', 1, 2, T(1), a.data(), 1, b.data(), 1, T(0), c.data(), 1);
    EXPECT_EQ(c, (std::vector<T>{T(6), T(8)}));
}

TYPED_TEST(Triangular, AlphaZeroClearsWithoutReadingA)
{
    using T = TypeParam;
    const ThreadCap cap(8);
    const i64 order = 1100, right_sides = 10;
    // A is NaN throughout, so any entry of it that reached b would break the exact comparison with
    // zeros.
    const std::vector<T> a(size_t(order * order), nan_value<T>()), zeros(size_t(order * right_sides));
    std::vector<T> b = random_values<T>(order * right_sides);
    threaded::trsm('L', 'L', 'N', 'N', order, right_sides, T(0), a.data(), order, b.data(), order);
    EXPECT_EQ(b, zeros);
}

}  // namespace
}  // namespace vok::test
