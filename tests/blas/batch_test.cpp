// Batches against the same operations one by one.
#include <vok/blas_batch.h>

#include <array>
#include <cstdlib>
#include <memory>

#include "layer/blas/threaded.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// The C functions of a value type, with the letter left out.
template <class T> struct Batch;
// The type's letter is pasted in the middle, so the letter d and the name gemm give
// vok_blas_dgemm. Both macros must be set before the include below them, which has to supply the
// specializations of Batch: the template above is only declared, so a type without one doesn't
// compile.
#define VOK_NAME(p, name) vok_blas_##p##name
#define VOK_FILE "blas/batch_functions.inc"
#include <vok/rows/each_sdcz.h>

// One integer for each group, in both widths that a caller may have.
struct PerGroup {
    // The three numbers are kept twice because the library gets an untyped pointer and learns the
    // width of the integers from the flag alone.
    i64 wide[3];
    i32 narrow[3];

    PerGroup(i32 a, i32 b, i32 c) : wide{a, b, c}, narrow{a, b, c} {}
    // Any flag but zero picks the 32-bit copy. The cast gives the two branches a common type,
    // which pointers to i32 and i64 don't have. The result points into this object, which must
    // therefore outlive the call.
    const void* in(i32 lp64_flag) const { return lp64_flag ? static_cast<const void*>(narrow) : wide; }
    i64 operator[](i64 g) const { return wide[g]; }
};

// Each operand has a slot of 100 elements per operation. The largest matrix of the groups takes 8
// * 6 = 48 of them, so results of different operations can't overlap, and the rest of a slot shows
// stray writes. New sizes have to keep leading dimension times columns within the slot.
template <class T> class BlasBatch : public testing::Test {
protected:
    // Two operations, none, and three; the empty group has sizes that must not matter.
    static constexpr i64 operations = 5, room = 100;
    // Only the first entry of count is meant to be read: it is the number of groups, kept as a
    // PerGroup to have it in both widths. The entries of sizes must add up to the five operations,
    // 2 + 0 + 3.
    const PerGroup count{3, 0, 0}, sizes{2, 0, 3}, m{4, 9, 5}, n{3, 9, 6}, k{2, 9, 4}, ld{7, 9, 8}, inc{-2, 9, 1};
    const T alpha[3] = {value<T>(1, 2), T(0), value<T>(-0.5, 1)}, beta[3] = {value<T>(0.25, 0), T(0), value<T>(1, -1)};

    std::vector<T> a = random_values<T>(operations * room, 1), b = random_values<T>(operations * room, 2);

    // The pointers lead into the vector that is passed in, so it must live on and keep its size
    // while they are used.
    static std::vector<T*> pointers(std::vector<T>& values)
    {
        std::vector<T*> each;
        for (i64 i = 0; i < operations; ++i) each.push_back(&values[size_t(i * room)]);
        return each;
    }

    // batch(c, flag) must do what one(g, a, b, c) does for each operation of group g.
    template <class Call, class One> void check(const char* name, const Call& batch, const One& one)
    {
        const auto before = random_values<T>(operations * room, 3);
        // The reference is computed once and serves both flags, while the batch starts from a new
        // copy of the same numbers each time.
        auto expected = before;
        const auto a_at = pointers(a), b_at = pointers(b), expected_at = pointers(expected);
        // The operations of all groups follow each other in one list without gaps: 0 and 1 belong
        // to group 0, and 2 to 4 to group 2, since group 1 has none.
        for (size_t i = 0; i < operations; ++i) one(i < 2 ? 0 : 2, a_at[i], b_at[i], expected_at[i]);
        // The 7 stands for any value other than zero: the library must take it for 32-bit integers
        // just as PerGroup::in does, or it would read the sizes in the wrong width.
        for (const i32 lp64_flag : {0, 7}) {
            SCOPED_TRACE(testing::Message() << name << ", flag " << lp64_flag);
            auto c = before;
            batch(pointers(c).data(), lp64_flag);
            // All five slots are compared in full, so the elements between and behind the matrices
            // have to keep their old numbers too.
            expect_near(c, expected, tolerance<T>(50));
        }
    }
};
TYPED_TEST_SUITE(BlasBatch, ValueTypes);

TYPED_TEST(BlasBatch, GroupsHaveTheirOwnSizesAndLetters)
{
    using T = TypeParam;
    using F = Batch<T>;
    const auto a_each = this->pointers(this->a), b_each = this->pointers(this->b);
    // The library wants pointers to constant elements, while the fixture makes pointers to mutable
    // ones; this conversion needs the inner const as well. The fixture's members get local names
    // because its type depends on T, so that they could only be reached through this.
    const T *const *a = a_each.data(), *const *b = b_each.data();
    const T *alpha = this->alpha, *beta = this->beta;
    const auto &m = this->m, &n = this->n, &k = this->k, &ld = this->ld, &inc = this->inc, &sizes = this->sizes;
    const auto& count = this->count;
    // There is one letter for each group. The X belongs to the empty group, where it must not be
    // refused, and the small t has to mean the same as T.
    const char trans[] = "NXt";

    this->check(
        "gemm",
        [&](T* const* c, i32 f) {
            // The flag f goes in twice: it selects the width of every integer array through in(f),
            // and as the last argument it tells the library which width that was. Both must come
            // from the same value.
            F::gemm(trans, "TXn", m.in(f), n.in(f), k.in(f), alpha, a, ld.in(f), b, ld.in(f), beta, c, ld.in(f),
                    count.in(f), sizes.in(f), f);
        },
        [&](i64 g, T* a, T* b, T* c) {
            threaded::gemm(trans[g], "TXn"[g], m[g], n[g], k[g], alpha[g], a, ld[g], b, ld[g], beta[g], c, ld[g]);
        });
    this->check(
        "gemv",
        [&](T* const* c, i32 f) {
            F::gemv(trans, m.in(f), n.in(f), alpha, a, ld.in(f), b, inc.in(f), beta, c, inc.in(f), count.in(f),
                    sizes.in(f), f);
        },
        [&](i64 g, T* a, T* b, T* c) {
            threaded::gemv(trans[g], m[g], n[g], alpha[g], a, ld[g], b, inc[g], beta[g], c, inc[g]);
        });
    // The axpy reference has no use for b, so its parameter stays without a name, as in the other
    // cases with a single input operand.
    this->check(
        "axpy",
        [&](T* const* c, i32 f) { F::axpy(n.in(f), alpha, a, inc.in(f), c, inc.in(f), count.in(f), sizes.in(f), f); },
        [&](i64 g, T* a, T*, T* c) { threaded::axpy(n[g], alpha[g], a, inc[g], c, inc[g]); });
    this->check(
        "copy", [&](T* const* c, i32 f) { F::copy(n.in(f), a, inc.in(f), c, inc.in(f), count.in(f), sizes.in(f), f); },
        [&](i64 g, T* a, T*, T* c) { threaded::copy(n[g], a, inc[g], c, inc[g]); });
    this->check(
        "syrk",
        [&](T* const* c, i32 f) {
            F::syrk("UXl", trans, n.in(f), k.in(f), alpha, a, ld.in(f), beta, c, ld.in(f), count.in(f), sizes.in(f), f);
        },
        [&](i64 g, T* a, T*, T* c) {
            threaded::syrk("UXl"[g], trans[g], n[g], k[g], alpha[g], a, ld[g], beta[g], c, ld[g]);
        });
    this->check(
        "trsm",
        [&](T* const* c, i32 f) {
            // The solution replaces the right side, so c is input and output here. Both groups
            // that have operations take a unit diagonal, which spares the test divisions by random
            // diagonal entries; that's why the reference below can use a fixed 'U'.
            F::trsm("LXr", "UXl", trans, "UXu", m.in(f), n.in(f), alpha, a, ld.in(f), c, ld.in(f), count.in(f),
                    sizes.in(f), f);
        },
        [&](i64 g, T* a, T*, T* c) {
            threaded::trsm("LXr"[g], "UXl"[g], trans[g], 'U', m[g], n[g], alpha[g], a, ld[g], c, ld[g]);
        });
    // The reference for dgmm is written out as a loop instead of a threaded call. Group 0
    // multiplies from the right, scaling columns by x, and group 2 from the left, scaling rows.
    this->check(
        "dgmm",
        [&](T* const* c, i32 f) {
            F::dgmm("RXl", m.in(f), n.in(f), a, ld.in(f), b, inc.in(f), c, ld.in(f), count.in(f), sizes.in(f), f);
        },
        [&](i64 g, T* a, T* x, T* c) {
            // The vector has one entry per column in group 0 and one per row in group 2. A
            // negative increment needs this length to find where the vector begins.
            const i64 length = g == 0 ? n[g] : m[g];
            for (i64 j = 0; j < n[g]; ++j)
                for (i64 i = 0; i < m[g]; ++i) {
                    const i64 at = g == 0 ? j : i;
                    // With a negative increment the vector starts at its far end. For length 3 and
                    // increment -2, entry 0 lies at (0 + 1 - 3) * -2 = 4, entry 1 at 2 and entry 2
                    // at 0.
                    c[i + j * ld[g]] = a[i + j * ld[g]] * x[inc[g] < 0 ? (at + 1 - length) * inc[g] : at * inc[g]];
                }
        });
}

// The operands lie as far apart as those of the groups.
TYPED_TEST(BlasBatch, StridedOperationsShareTheirSizesAndLetters)
{
    using T = TypeParam;
    using F = Batch<T>;
    const T *const a = this->a.data(), *const b = this->b.data(), alpha = value<T>(1, 2), beta = value<T>(0.25, 1);
    const i64 m = 4, n = 3, ld = 7, inc = -2, stride = TestFixture::room, size = TestFixture::operations;
    this->check(
        "gemv",
        [&](T* const* c, i32) {
            // The first pointer is the start of the whole result vector, and the stride of one
            // slot leads to the rest, so check can be used unchanged. There is no flag in the
            // strided calls; both rounds of check run the same call.
            F::gemv_strided("T", &m, &n, &alpha, a, &ld, &stride, b, &inc, &stride, &beta, c[0], &inc, &stride, &size);
        },
        [&](i64, T* a, T* b, T* c) { threaded::gemv('T', m, n, alpha, a, ld, b, inc, beta, c, inc); });
    this->check(
        "syrk",
        [&](T* const* c, i32) {
            F::syrk_strided("L", "N", &m, &n, &alpha, a, &ld, &stride, &beta, c[0], &ld, &stride, &size);
        },
        [&](i64, T* a, T*, T* c) { threaded::syrk('L', 'N', m, n, alpha, a, ld, beta, c, ld); });
    this->check(
        "trsm",
        [&](T* const* c, i32) {
            F::trsm_strided("R", "U", "T", "U", &m, &n, &alpha, a, &ld, &stride, c[0], &ld, &stride, &size);
        },
        [&](i64, T* a, T*, T* c) { threaded::trsm('R', 'U', 'T', 'U', m, n, alpha, a, ld, c, ld); });
}

// A plain product is what these have to give, too.
TEST(BlasBatch3m, AgreesWithTheOtherProducts)
{
    using Z = vok_complex16;
    // The stride is exactly one matrix, 36 elements, so the operands touch and a wrong step would
    // run into a neighbour.
    const i64 n = 6, stride = n * n, groups = 1, size = 3;
    const Z alpha(1, 2), beta(0.25, 1);
    const auto a = random_values<Z>(stride * size, 1), b = random_values<Z>(stride * size, 2);
    const auto before = random_values<Z>(stride * size, 3);
    auto grouped = before, strided = before, expected = before;
    std::vector<const Z*> a_at, b_at;
    std::vector<Z*> c_at;
    for (i64 i = 0; i < size; ++i) {
        a_at.push_back(&a[size_t(i * stride)]);
        b_at.push_back(&b[size_t(i * stride)]);
        // These pointers lead into grouped, which has to be copied from before first and must not
        // be resized until the batch has run.
        c_at.push_back(&grouped[size_t(i * stride)]);
        threaded::gemm('C', 'N', n, n, n, alpha, a_at.back(), n, b_at.back(), n, beta, &expected[size_t(i * stride)],
                       n);
    }
    // The last argument is the width flag: zero, because all sizes here are 64-bit.
    vok_blas_zgemm3m_batch("C", "N", &n, &n, &n, &alpha, a_at.data(), &n, b_at.data(), &n, &beta, c_at.data(), &n,
                           &groups, &size, 0);
    expect_near(grouped, expected, 1e-13);
    vok_blas_zgemm3m_batch_strided("C", "N", &n, &n, &n, &alpha, a.data(), &n, &stride, b.data(), &n, &stride, &beta,
                                   strided.data(), &n, &stride, &size);
    expect_near(strided, expected, 1e-13);
}

// Large batches of small products are shared, with one column as a product of vectors.
TYPED_TEST(BlasBatch, StridedProductsCoverTheWholeBatch)
{
    using T = TypeParam;
    for (const i32 threads : thread_counts)
        for (const auto& [m, n, size] :
             {std::array<i64, 3>{12, 1, 3000}, {12, 9, 3000}, {12, 60, 5}, {12, 4, 0}, {250'000, 1, 2}}) {
            const ThreadCap cap(threads);
            // A stride of 0 makes all operations read the same A. The stride of C leaves one
            // element between neighbouring results, which belongs to no product and must keep its
            // value.
            const i64 k = 10, stride_a = 0, stride_b = k * n, stride_c = m * n + 1;
            // The extra element keeps b from being empty when the batch has no operations; c gets
            // one below for the same reason, and it must not change.
            const auto a = random_values<T>(m * k, 1), b = random_values<T>(size * k * n + 1, 2);
            auto c = random_values<T>(size * stride_c + 1, 3), expected = c;
            const T alpha = value<T>(1, 1), beta = value<T>(2, 0);
            for (i64 i = 0; i < size; ++i)
                threaded::gemm('T', 'N', m, n, k, alpha, a.data(), k, &b[size_t(i * stride_b)], k, beta,
                               &expected[size_t(i * stride_c)], m);
            Batch<T>::gemm_strided("T", "N", &m, &n, &k, &alpha, a.data(), &k, &stride_a, b.data(), &k, &stride_b,
                                   &beta, c.data(), &m, &stride_c, &size);
            expect_near(c, expected, tolerance<T>(20));
        }
}

TYPED_TEST(BlasBatch, ProductsWithoutAlphaOrSizeReadNothing)
{
    using T = TypeParam;
    const i64 n = 5, ld = 5, stride = 25, size = 3, negative = -300;
    // Both factors are NaN throughout, so a product that used any of their entries would carry NaN
    // into c and fail the comparison.
    const std::vector<T> a(size_t(stride * size), nan_value<T>());
    std::vector<T> c(a.size(), T(1));
    const T zero = 0, one = 1, two = 2;
    // A negative number of rows counts as none. Even beta must not be applied then: c stays at 1
    // and doesn't become 2.
    Batch<T>::gemm_strided("N", "N", &negative, &n, &n, &one, a.data(), &ld, &stride, a.data(), &ld, &stride, &two,
                           c.data(), &ld, &stride, &size);
    EXPECT_EQ(c, std::vector<T>(a.size(), T(1)));
    // With alpha zero only the scaling by beta is left, which turns each 1 into 2. These numbers
    // are exact in all types, so no tolerance is needed.
    Batch<T>::gemm_strided("N", "N", &n, &n, &n, &zero, a.data(), &ld, &stride, a.data(), &ld, &stride, &two, c.data(),
                           &ld, &stride, &size);
    EXPECT_EQ(c, std::vector<T>(a.size(), T(2)));
}

// Operations on one vector see each other's results in their order.
TYPED_TEST(BlasBatch, SharedResultsAddUpInOrder)
{
    using T = TypeParam;
    // The stride of 0 puts all four results into the same y.
    const i64 n = 3, inc = 1, stride = 3, none = 0, size = 4;
    const T alpha = 2;
    std::vector<T> x, y{1, 1, 1};
    for (i64 i = 0; i < n * size; ++i) x.push_back(T(Real<T>(i)));
    Batch<T>::axpy_strided(&n, &alpha, x.data(), &inc, &stride, y.data(), &inc, &none, &size);
    // Each entry collects a term from all four operations. The first is 1 + 2 * (0 + 3 + 6 + 9) =
    // 37; threads that overwrote each other's sums would lose some of these terms.
    EXPECT_EQ(y, (std::vector<T>{37, 45, 53}));
    Batch<T>::copy_strided(&n, x.data(), &inc, &stride, y.data(), &inc, &none, &size);
    // Of several copies into one vector the last must win: operation 3 reads x from index 9 on.
    EXPECT_EQ(y, (std::vector<T>{9, 10, 11}));
}

// Enough products for all threads, of which several add to one result.
TYPED_TEST(BlasBatch, ProductsWithOneResultComeInOrder)
{
    using T = TypeParam;
    const i64 n = 20, room = 2 * n * n, size = 400, groups = 1;
    // A beta other than 1 makes the order matter, since each later product halves what the earlier
    // ones left in C.
    const T alpha = T(0.05f), beta = T(0.5f);
    struct Case {
        const char* name;
        // Here results is the number of different places for C, and in_a_row tells how many
        // consecutive operations share a place before the next one is used.
        i64 ldc, stride_c, results, in_a_row;
    };
    const auto a = random_values<T>(size * room, 1), b = random_values<T>(size * room, 3);
    for (const Case& c : {Case{"one C", n, 0, 1, 1},
                          {"each C twice", n, room, size / 2, 1},
                          {"each C seven times in a row", n, room, size / 7 + 1, 7},
                          {"each C seven times in a row, and again later", n, room, size / 14, 7},
                          {"blocks of one matrix, ten times each", 40 * n, n, 40, 1}}) {
        SCOPED_TRACE(c.name);
        auto values = random_values<T>((size + 1) * room + 41 * n * n, 2), expected = values;
        std::vector<const T*> a_at, b_at;
        std::vector<T*> c_at;
        for (i64 i = 0; i < size; ++i) {
            // With seven in a row and 400 / 14 = 28 places, operations 0 to 6 use place 0, and
            // operation 196 comes back to it because 196 / 7 % 28 = 0. With 58 places no run
            // returns, as the last operation gives 399 / 7 = 57.
            const i64 place = i / c.in_a_row % c.results * c.stride_c;
            a_at.push_back(&a[size_t(i * room)]);
            b_at.push_back(&b[size_t(i * room)]);
            c_at.push_back(&values[size_t(place)]);
            threaded::gemm('N', 'T', n, n, n, alpha, a_at.back(), n, b_at.back(), n, beta, &expected[size_t(place)],
                           c.ldc);
        }
        // The copy has to be taken before the grouped call, which changes values.
        auto strided = values;
        Batch<T>::gemm("N", "T", &n, &n, &n, &alpha, a_at.data(), &n, b_at.data(), &n, &beta, c_at.data(), &c.ldc,
                       &groups, &size, 0);
        expect_near(values, expected, tolerance<T>(50));
        // Only a single C for all operations can be given as a stride, namely 0. The other cases
        // stay at a place or return to it, which no constant step describes.
        if (c.stride_c != 0) continue;
        Batch<T>::gemm_strided("N", "T", &n, &n, &n, &alpha, a.data(), &n, &room, b.data(), &n, &room, &beta,
                               strided.data(), &c.ldc, &c.stride_c, &size);
        expect_near(strided, expected, tolerance<T>(50));
    }
}

// Thousands of small products, whose results lie in no order.
TYPED_TEST(BlasBatch, SmallProductsAddUpWhereverTheirResultsLie)
{
    using T = TypeParam;
    struct Case {
        const char* name;
        i64 n, columns, ld, results, gap;  // every other result lies behind the gap
        i64 in_a_row = 1;
    };
    const i64 size = 20'000, groups = 1;
    const T one = 1;
    std::vector<T> a(64), b(100);
    // Small whole numbers keep all sums exact. The largest case adds 20'000 * 4 products of at
    // most 2 * 4 into one entry, at most 640'000, which even float holds exactly. So the results
    // can be compared for equality, in whatever order they were added.
    for (size_t i = 0; i < b.size(); ++i) b[i] = T(Real<T>(i % 5));
    for (size_t i = 0; i < a.size(); ++i) a[i] = T(Real<T>(i % 3));
    for (const Case& p : {Case{"one vector, for which leading dimensions don't count", 4, 1, 1, 1, 0},
                          {"a matrix each", 4, 4, 4, size, 0},
                          {"each matrix twice", 4, 4, 4, size / 2, 0},
                          {"each matrix three times in a row", 4, 4, 4, size / 3 + 1, 0, 3},
                          {"a matrix each, far apart", 8, 8, 8, size, 1 << 24},
                          {"each matrix twice, far apart", 8, 8, 8, size / 2, 1 << 24}}) {
        SCOPED_TRACE(p.name);
        const i64 room = p.n * p.columns;
        // The factor scatters neighbouring operations: with 20'000 results, operations 1, 2 and 3
        // go to 7919, 15838 and 3757. It has no common divisor with 20'000, 10'000 or 6667, so
        // each result gets the number of products that the case names.
        const auto result_of = [&](i64 i) { return i / p.in_a_row * 7919 % p.results; };
        // The products are added with a beta of one, so the memory must start as zeros. A large
        // block from calloc needn't be written to get them, which matters for a gap of 1 << 24
        // elements. What calloc gave has to go back through free.
        const std::unique_ptr<T, decltype(&std::free)> c(
            static_cast<T*>(std::calloc(size_t(p.results * room + p.gap), sizeof(T))), std::free);
        std::vector<const T*> a_at(size_t(size), a.data()), b_at;
        std::vector<T*> c_at;
        std::vector<T> expected(size_t(p.results * room));
        for (i64 i = 0; i < size; ++i) {
            const i64 result = result_of(i);
            // Thirty different starts within b give the operations different factors. The last
            // start, 29, plus the 64 entries of an 8 x 8 matrix ends at 93, inside the 100.
            b_at.push_back(&b[size_t(i % 30)]);
            c_at.push_back(c.get() + result * room + result % 2 * p.gap);
            // An entry number splits into row entry % n and column entry / n. The expected results
            // are packed without the gap and are computed here without any routine of the library.
            for (i64 entry = 0; entry < room; ++entry)
                for (i64 l = 0; l < p.n; ++l)
                    expected[size_t(result * room + entry)] +=
                        a[size_t(entry % p.n + l * p.n)] * b_at.back()[l + entry / p.n * p.n];
        }
        Batch<T>::gemm("N", "N", &p.n, &p.columns, &p.n, &one, a_at.data(), &p.n, b_at.data(), &p.ld, &one, c_at.data(),
                       &p.ld, &groups, &size, 0);
        // The mismatches are counted so that a failure gives one message instead of thousands.
        i64 wrong = 0;
        for (i64 i = 0; i < size; ++i)
            wrong += !std::equal(c_at[size_t(i)], c_at[size_t(i)] + room, &expected[size_t(result_of(i) * room)]);
        EXPECT_EQ(wrong, 0);
    }
}

}  // namespace
}  // namespace vok::test
