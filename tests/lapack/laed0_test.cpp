// Eigenvectors by divide and conquer, and the steps that lead to those of a dense matrix.
#include <vok/core_blas.h>
#include <vok/core_service.h>

#include <oneapi/tbb/task_arena.h>

#include "lapack/eigenvalues.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::test {
namespace {

// The routine with the workspace that LAPACK asks for. For icompq = 2, when q is called a unit matrix, that is less.
template <class T>
i64 divide_and_conquer(i64 rows, i64 n, std::vector<Real<T>>& d, std::vector<Real<T>> e, std::vector<T>& q,
                       i64 icompq = 1)
{
    // Complex types have no icompq, so for them the argument only sizes the workspace and has to
    // stay 1. On return d holds the eigenvalues and q the vectors, while e is a copy that the
    // routine may destroy.
    const bool called_unit = icompq == 2;
    // The number of halvings, rounded up: 5 for n = 26, 9 for n = 333 and 0 for n = 1. The order
    // must be at least 1, as the logarithm of 0 has no integer value.
    const i64 log_n = i64(std::ceil(std::log2(double(n))));
    std::vector<Real<T>> work(size_t(called_unit ? 4 * n + n * n : 1 + 3 * n + 2 * n * log_n + 3 * n * n));
    std::vector<i64> integers(size_t(called_unit ? 3 + 5 * n : 6 + 6 * n + 5 * n * log_n));
    std::vector<T> stored(size_t(called_unit ? 0 : n * n));
    // Not 0, so that a routine that never sets info doesn't pass for a success.
    i64 info = -1;
    if constexpr (is_complex<T>)
        threaded::laed0(rows, n, d.data(), e.data(), q.data(), rows, stored.data(), n, work.data(), integers.data(),
                        &info);
    else
        threaded::laed0(icompq, rows, n, d.data(), e.data(), q.data(), rows, stored.data(), n, work.data(),
                        integers.data(), &info);
    return info;
}

template <class T> std::vector<T> unit_matrix(i64 n)
{
    std::vector<T> q(size_t(n * n));
    // Steps of n + 1 run down the diagonal of a matrix stored by columns.
    for (i64 i = 0; i < n; ++i) q[size_t(i * (n + 1))] = T(1);
    return q;
}

// A - V diag(d) V^H and I - V^H V are nothing but rounding errors.
template <class T>
void expect_eigenvectors(i64 n, const std::vector<T>& a, const std::vector<Real<T>>& d, const std::vector<T>& v)
{
    using R = Real<T>;
    // The eigenvalues ascend, which the next line makes sure of, so the largest magnitude is at
    // one of the ends. For a Hermitian matrix that is the 2-norm. Neither d nor the matrix may be
    // empty.
    const R norm = std::max(std::abs(d.front()), std::abs(d.back()));
    ASSERT_TRUE(std::is_sorted(d.begin(), d.end()));
    // The two matrices that gemm subtracts from start as A and I, and end as the differences that
    // should vanish.
    auto scaled = v, difference = a, gram = unit_matrix<T>(n);
    for (i64 j = 0; j < n; ++j)
        for (i64 i = 0; i < n; ++i) scaled[size_t(i + j * n)] *= d[size_t(j)];
    core::gemm('N', 'C', n, n, n, T(-1), scaled.data(), n, v.data(), n, T(1), difference.data(), n);
    core::gemm('C', 'N', n, n, n, T(-1), v.data(), n, v.data(), n, T(1), gram.data(), n);
    // Errors in A grow with its norm, those in the orthogonality of V don't.
    expect_near(difference, std::vector<T>(a.size()), norm * tolerance<T>(n));
    expect_near(gram, std::vector<T>(a.size()), tolerance<T>(n));
}

template <class T> class DivideAndConquer : public testing::Test {
};
TYPED_TEST_SUITE(DivideAndConquer, ValueTypes);

// Of spring i in a chain.
template <class R> R strength(i64 i) { return R(std::pow(10, -14 * std::abs(std::sin(31.0 * double(i * i))))); }

TYPED_TEST(DivideAndConquer, FindsAllEigenvectors)
{
    using T = TypeParam;
    using R = Real<T>;
    // Each kind gives entry i of the diagonal and the entry that couples rows i and i + 1. The
    // joined blocks have 21 rows with diagonals 10, 9, ..., 0, ..., 10, and the cuts come after
    // each 52nd row, so that they needn't fall where the routine itself divides.
    const struct {
        const char* name;
        R (*diagonal)(i64 i);
        R (*beside)(i64 i);
    } kinds[] = {
        {"random", [](i64 i) { return R(std::sin(double(i * i))); }, [](i64 i) { return R(std::cos(double(i * i))); }},
        {"second difference", [](i64) { return R(2); }, [](i64) { return R(-1); }},
        {"unit", [](i64) { return R(1); }, [](i64) { return R(0); }},
        // Pairs of eigenvalues that agree to all digits.
        {"Wilkinson's, joined", [](i64 i) { return R(std::abs(i % 21 - 10)); },
         [](i64 i) { return i % 21 == 20 ? R(1e-7) : R(1); }},
        // Parts that hardly hold together, or don't.
        {"weakly coupled", [](i64 i) { return R(std::sin(double(i * i))); },
         [](i64 i) { return R(10 * std::cos(double(i * i))) * std::numeric_limits<R>::epsilon(); }},
        {"cut", [](i64) { return R(2); }, [](i64 i) { return R((i + 1) % 52 == 0 ? 0 : -1); }},
        // Some roots lie much closer to a pole than the poles to each other.
        {"springs of very different strengths", [](i64 i) { return strength<R>(i) + strength<R>(i + 1); },
         [](i64 i) { return -strength<R>(i + 1); }},
    };
    // Squares of such entries underflow or overflow, so the routine gets through only if it
    // scales. The factor 1024 leaves room for diagonals up to 10 and for sums.
    const R smallest = std::numeric_limits<R>::min() * 1024, largest = std::numeric_limits<R>::max() / 1024;
    for (const i32 threads : thread_counts)
        for (const i64 n : {1, 2, 25, 26, 27, 210, 333})
            for (const auto& kind : kinds)
                for (const R size : {R(1), smallest, largest}) {
                    SCOPED_TRACE(testing::Message()
                                 << kind.name << ", order " << n << ", size " << size << ", threads " << threads);
                    const ThreadCap cap(threads);
                    std::vector<R> d, e;
                    for (i64 i = 0; i < n; ++i) {
                        d.push_back(size * kind.diagonal(i));
                        // The last entry, for i = n - 1, couples nothing and isn't put into the
                        // dense matrix below.
                        e.push_back(size * kind.beside(i));
                    }
                    std::vector<T> a(size_t(n * n)), v = unit_matrix<T>(n);
                    for (i64 i = 0; i < n; ++i) {
                        // Divides what was really passed instead of calling the kind again, so
                        // that whatever scaling by a tiny size rounded away is missing on both
                        // sides.
                        a[size_t(i * (n + 1))] = d[size_t(i)] / size;
                        // The first index is row i - 1 of column i, the second row i of column i -
                        // 1.
                        if (i > 0) a[size_t(i * (n + 1) - 1)] = a[size_t(i * (n + 1) - n)] = e[size_t(i - 1)] / size;
                    }
                    // Kept for the second call, since the first one overwrites d with the
                    // eigenvalues.
                    auto alone = d;
                    // Since v is a unit matrix, 1 and 2 ask for the same vectors. Real types with
                    // several threads take 2, and with it the smaller workspace.
                    ASSERT_EQ(divide_and_conquer(n, n, d, e, v, !is_complex<T> && threads > 1 ? 2 : 1), 0);
                    for (R& value : d) value /= size;
                    ASSERT_NO_FATAL_FAILURE(expect_eigenvectors(n, a, d, v));
                    if constexpr (!is_complex<T>) {
                        // With icompq = 0 only the eigenvalues count. They have to agree with
                        // those found along with the vectors; v isn't read again.
                        ASSERT_EQ(divide_and_conquer(n, n, alone, e, v, 0), 0);
                        for (R& value : alone) value /= size;
                        expect_near(alone, d, std::abs(d.back()) * tolerance<T>(n));
                    }
                }
}

// With more rows than columns, too.
TYPED_TEST(DivideAndConquer, MultipliesTheMatrixThatItIsGiven)
{
    using T = TypeParam;
    const i64 n = 90, rows = 200;
    const auto e = random_values<Real<T>>(n);
    // This matrix isn't orthogonal, so only the product with the eigenvectors can be checked, not
    // the vectors' own properties.
    const auto q = random_values<T>(rows * n);
    auto d = random_values<Real<T>>(n, 2), same = d;
    auto v = unit_matrix<T>(n), product = q, expected = q;
    // Both calls get the same tridiagonal matrix and so arrive at the same V, signs included,
    // which the eigenvalue problem alone would leave open. The first yields V itself, the second
    // has to yield q * V.
    ASSERT_EQ(divide_and_conquer(n, n, d, e, v), 0);
    ASSERT_EQ(divide_and_conquer(rows, n, same, e, product), 0);
    core::gemm('N', 'N', rows, n, n, T(1), q.data(), rows, v.data(), n, T(0), expected.data(), rows);
    expect_near(product, expected, tolerance<T>(n));
}

TYPED_TEST(DivideAndConquer, NamesTheRowsWhereItFailed)
{
    using T = TypeParam;
    const i64 n = 50;
    std::vector<Real<T>> d(size_t(n), 1), e(size_t(n), 1);
    // Row 31 counted from 1, in the second half of the matrix.
    d[30] = std::numeric_limits<Real<T>>::quiet_NaN();
    auto v = unit_matrix<T>(n);
    // The code is first * (n + 1) + last, for rows counted from 1. Here 26 * 51 + 50 = 1376, and
    // dividing by 51 gives back 26 with remainder 50: the half that holds the NaN.
    EXPECT_EQ(divide_and_conquer(n, n, d, e, v), 26 * (n + 1) + 50);
}

// The way that lapack.h names, with the threads at work in every step.
TYPED_TEST(DivideAndConquer, EndsTheWayToTheEigenvectorsOfADenseMatrix)
{
    using T = TypeParam;
    using R = Real<T>;
    // The three spare rows of each column stay NaN as well, so that reading past row n spoils the
    // result.
    const i64 n = 430, lda = n + 3;
    const ThreadCap cap(8);
    const auto a = hermitian_matrix<T>(n, n);
    for (const char uplo : {'L', 'U'})
        for (const i64 lwork : {i64(1), 64 * n}) {
            SCOPED_TRACE(testing::Message() << uplo << ", workspace of " << lwork);
            // The other triangle isn't looked at.
            std::vector<T> reduced(size_t(lda * n), nan_value<T>()), tau(size_t(n - 1)),
                work(static_cast<size_t>(lwork));
            for (i64 j = 0; j < n; ++j)
                for (i64 i = uplo == 'L' ? j : 0; i < (uplo == 'L' ? n : j + 1); ++i)
                    reduced[size_t(i + j * lda)] = a[size_t(i + j * n)];
            std::vector<R> d(static_cast<size_t>(n)), e(size_t(n - 1));
            i64 info = -1;
            // Leaves A = Q T Q^H, with T in d and e, and Q as reflectors in the chosen triangle
            // and tau. The eigenvectors of A are then Q times those of T.
            threaded::sytrd(uplo, n, reduced.data(), lda, d.data(), e.data(), tau.data(), work.data(), lwork, &info);
            ASSERT_EQ(info, 0);
            auto v = unit_matrix<T>(n);
            ASSERT_EQ(divide_and_conquer(n, n, d, e, v), 0);
            // The reduction may have had room for one number only, too little for the calls below,
            // which are told 64 * n.
            work.resize(size_t(64 * n));
            // For 'L' the reflectors leave the first row alone and start in row 1 of column 0, so
            // the product works on v from its second row. For 'U' they leave the last row alone
            // and start in column 1, so it works on the first n - 1 rows. In both cases n - 1
            // reflectors act on n - 1 rows.
            if (uplo == 'L')
                threaded::ormqr('L', 'N', n - 1, n, n - 1, &reduced[1], lda, tau.data(), &v[1], n, work.data(), 64 * n,
                                &info);
            else
                threaded::ormql('L', 'N', n - 1, n, n - 1, &reduced[size_t(lda)], lda, tau.data(), v.data(), n,
                                work.data(), 64 * n, &info);
            ASSERT_EQ(info, 0);
            ASSERT_NO_FATAL_FAILURE(expect_eigenvectors(n, a, d, v));
        }
}

TYPED_TEST(DivideAndConquer, StrictBitsDoNotDependOnWhoComes)
{
    using T = TypeParam;
    using R = Real<T>;
    const i64 n = 500;
    const ThreadCap cap(8);
    // Read first, because the mode outlives this test and has to be put back at its end.
    const i32 mode = vok_serv_cbwr_get(-1);
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    const auto a = hermitian_matrix<T>(n, n);
    // Runs reduction, eigenvectors and inversion in an arena of the given size and returns all
    // three results in one vector, so that a single comparison covers them.
    const auto results_on = [&](int threads) {
        auto reduced = a, v = unit_matrix<T>(n);
        tbb::task_arena(threads).execute([&] {
            std::vector<R> d(static_cast<size_t>(n)), e(d);
            std::vector<T> tau(static_cast<size_t>(n)), work(size_t(64 * n));
            i64 info;
            threaded::sytrd('L', n, reduced.data(), n, d.data(), e.data(), tau.data(), work.data(), 64 * n, &info);
            divide_and_conquer(n, n, d, e, v);
            // The reduced matrix has to be saved here, before its diagonal is replaced and the
            // inverse overwrites it.
            v.insert(v.end(), reduced.begin(), reduced.end());
            for (i64 i = 0; i < n; ++i) reduced[size_t(i * (n + 1))] = T(R(n));  // any triangle with a good inverse
            threaded::trtri('L', 'N', n, reduced.data(), n, &info);
            v.insert(v.end(), reduced.begin(), reduced.end());
        });
        return v;
    };
    // Compares without any tolerance, since sharing the work differently must not change a sum.
    // EXPECT goes on after a failure, so that the mode is restored in any case.
    EXPECT_TRUE(results_on(1) == results_on(tbb::task_arena::automatic));
    vok_serv_cbwr_set(mode);
}

}  // namespace
}  // namespace vok::test
