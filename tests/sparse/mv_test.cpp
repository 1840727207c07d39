/*
 * Checks sparse matrix-vector products, with and without a dot product, against references
 * computed in the test. A test builds a Stored matrix, may pass hints and optimize through
 * prepare, and hands the matrix to check, which runs mv and, where it applies, dotmv on equal
 * operands. Tests that expect a certain internal copy call prepare first and then look into the
 * handle for it. The typed tests vary storage, shape, descriptor, operation and thread count.
 * Those for double add failing allocations, replaced arrays, handles shared by threads and refused
 * calls.
 */
#include <oneapi/tbb/task_arena.h>

#include <thread>

#include "sparse/stored.hpp"

namespace vok::test {
namespace {

constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE;
constexpr Descr symmetric_unit{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_FULL, VOK_SPARSE_UNIT};

// The fixture holds no state and its helpers are static, so several threads may run check_general
// at once on one matrix.
template <class P> struct SparseMv : testing::Test {
    using T = typename P::Value;
    using I = typename P::Index;

    // Both hints go in before optimize, which prepares for the hints it finds on the handle. A
    // failing ASSERT leaves just this function, not the test that called it.
    static void prepare(const Stored<T, I>& a, i32 operation, Descr descr, I calls)
    {
        ASSERT_EQ(api::set_mv_hint(a.get(), operation, descr, calls), VOK_SPARSE_SUCCESS);
        ASSERT_EQ(api::set_dotmv_hint(a.get(), operation, descr, calls), VOK_SPARSE_SUCCESS);
        ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
    }

    // Both routines with and without beta; expected(alpha, x, beta, y) is the reference.
    template <class Expected>
    static void check(const Stored<T, I>& a, i32 operation, Descr descr, const Expected& expected)
    {
        // m is the length of y and n that of x. A 5 x 7 matrix used transposed gives m = 7 and n =
        // 12 - 7 = 5.
        const i64 m = operation == plain ? a.rows : a.cols, n = a.rows + a.cols - m;
        // The dot product below pairs x(i) with y(i) for i < m, so x must be at least as long as
        // y. Blocks qualify if they are stored by columns with base 1, or by rows with another
        // base; the other combinations are refused, as the test of refused calls shows.
        const bool has_dot =
            m <= n && (a.storage.format != sparse::bsr || a.storage.by_columns == (a.storage.base == 1));
        const T alpha = factor<T>(1.5);
        Operand<T> x(n, 1);
        for (const T beta : {T(0), factor<T>(0.5)}) {
            Operand<T> y(m, 1, VOK_SPARSE_COLUMN_MAJOR, 9);
            y.spoil_for(beta);
            // The reference and the operand of dotmv are taken before mv overwrites y, so both
            // routines start from the same numbers.
            Operand<T> fused = y, want = expected(alpha, x, beta, y);
            ASSERT_EQ(api::mv(as<T>, operation, alpha, a.get(), descr, x.data(), beta, y.data()), VOK_SPARSE_SUCCESS);
            ASSERT_NO_FATAL_FAILURE(expect_near(y.values, want.values, tolerance<T>(60)));
            if (!has_dot) continue;
            // If dotmv succeeds without writing d, the NaN stays and makes the comparison below
            // fail, because no NaN is less than or equal to a bound.
            T d = nan_value<T>();
            ASSERT_EQ(api::dotmv(as<T>, operation, alpha, a.get(), descr, x.data(), beta, fused.data(), &d),
                      VOK_SPARSE_SUCCESS);
            ASSERT_NO_FATAL_FAILURE(expect_near(fused.values, want.values, tolerance<T>(60)));
            std::complex<double> sum = 0;
            // x is conjugated, y is not. The sum is kept in double for each type, so its own
            // rounding matters little for float, and the bound grows with the number of terms: m =
            // 13 allows tolerance(280).
            for (i64 i = 0; i < m; ++i) sum += std::complex<double>(conjugate(x(i, 0)) * want(i, 0));
            ASSERT_LE(std::abs(std::complex<double>(d) - sum), tolerance<T>(20 * m + 20));
        }
    }

    static void check(const Stored<T, I>& a, i32 operation, Descr descr, const Reference<T>& matrix)
    {
        // For a Reference<T> argument overload resolution prefers this non-template check; the
        // lambda passed on here can only match the template above, so the call doesn't recurse.
        check(a, operation, descr,
              [&](T alpha, auto& x, T beta, auto& y) { return expected_product(matrix, alpha, x, beta, y); });
    }

    // Computes the reference from the Stored matrix and the operation, without building a
    // Reference<T>. The tests with thousands or millions of rows go this way.
    static void check_general(const Stored<T, I>& a, i32 operation)
    {
        check(a, operation, general,
              [&](T alpha, auto& x, T beta, auto& y) { return expected_product(a, operation, alpha, x, beta, y); });
    }
};
TYPED_TEST_SUITE(SparseMv, Pairs);

TYPED_TEST(SparseMv, EveryStorageDescriptorAndOperation)
{
    TYPES;
    for (const Storage& storage : all_storages())
        for (const auto& [more_rows, more_cols] : {std::pair{0, 0}, {2, 0}, {0, 2}}) {
            // Larger blocks get a smaller order: 13 for single entries, 5 for blocks of 2 to 5, 3
            // beyond that. The extra two rows or columns then make the matrix rectangular.
            const i64 order = storage.block > 5   ? 3
                              : storage.block > 1 ? 5
                                                  : 13,
                      m = order + more_rows, n = order + more_cols;
            // This handle never gets a hint, so it covers the products without preparation, and
            // its index array stays as the yardstick for the prepared handles below.
            const Stored<T, I> a(storage, m, n, untidy(m, n));
            for (const Descr& descr : all_descriptors())
                for (const i32 operation : operations) {
                    SCOPED_TRACE(call_name(storage, operation, descr) + ", " + std::to_string(m) + " x " +
                                 std::to_string(n));
                    // A real symmetric matrix is taken to be its own transpose, and a prepared one is a triangle's.
                    const bool both = descr.mode == VOK_SPARSE_FULL && descr.type <= VOK_SPARSE_HERMITIAN &&
                                      storage.format != sparse::coo;
                    // For a real square matrix with both triangles given, the reference uses the
                    // plain product whichever operation is asked for. Complex or rectangular ones
                    // keep their operation.
                    const i32 effective = both && !is_complex<T> && m == n ? plain : operation;
                    const Reference<T> matrix = a.described(descr, both).with(effective);
                    ASSERT_NO_FATAL_FAILURE(this->check(a, operation, descr, matrix));
                    // With both triangles read, a prepared handle may work from one of them, and
                    // untidy values would then give another result than this reference.
                    if (both) continue;
                    // A new handle for each combination, so that no copy made for an earlier
                    // descriptor or operation can serve this one.
                    const Stored<T, I> prepared(storage, m, n, untidy(m, n));
                    this->prepare(prepared, operation, descr, 100);
                    ASSERT_NO_FATAL_FAILURE(this->check(prepared, operation, descr, matrix)) << "prepared";
                    // Both were built from the same places, so a difference would mean that
                    // optimize had rearranged the caller's index array.
                    ASSERT_EQ(prepared.indices, a.indices);
                }
        }
}

TYPED_TEST(SparseMv, EachCopyOnThreads)
{
    TYPES;
    // Neither size is a multiple of 4 (3003 leaves 3, 3010 leaves 2), so loops over whole groups
    // of rows leave a remainder.
    constexpr i64 m = 3003, n = 3010;
    // The band names offset 0 twice and 9 before 1; the scattered pattern has rows of 0 to 20
    // entries, empty ones included.
    for (const Places& places : {band(m, n, {-70, -1, 0, 0, 9, 1, 70}), scattered(m, n, 0, 20)})
        for (const I calls : {199, 299, 399}) {
            const Stored<T, I> a({sparse::csr, i32(calls == 299)}, m, n, places);
            // Each order of the two transposes makes the one's numbers from the other's.
            for (const i32 operation : {plain, calls == 199 ? 11 : 12, calls == 199 ? 12 : 11})
                this->prepare(a, operation, general, calls);
            // The handle keeps one record for the matrix and one for its transpose. The hints for
            // 11 and 12 must have filled the second with the same kind of copy as the first.
            for (const auto* record : {a.get()->matrix, a.get()->transpose}) {
                EXPECT_EQ(record->opt_data->esb_data != nullptr, calls == 199);
                EXPECT_EQ(record->opt_data->dia_data != nullptr, calls == 299);
            }
            for (const i32 threads : thread_counts)
                for (const i32 operation : operations) {
                    SCOPED_TRACE(testing::Message()
                                 << calls << " calls, operation " << operation << ", " << threads << " threads");
                    const ThreadCap cap(threads);
                    // Narrow vectors are switched on for the three-thread round alone, which
                    // covers them without another loop.
                    const NarrowVectors narrow(threads == 3);
                    ASSERT_NO_FATAL_FAILURE(this->check_general(a, operation));
                }
        }
}

TYPED_TEST(SparseMv, BlocksOfEachOrderOnThreads)
{
    TYPES;
    for (const i64 block : {2, 3, 4, 5, 6, 7, 20})
        for (const bool by_columns : {false, true}) {
            // Keeps the number of scalar rows near 2400: order 7 gives 342 block rows, or 2394
            // rows. Order 20 is cut by a further 4 to 30 block rows, or 600 rows.
            const i64 n = 2400 / block / (block > 7 ? 4 : 1);
            // Base and block layout change together, by rows with base 0 and by columns with base
            // 1, so check can run dotmv on both.
            const Stored<T, I> a({sparse::bsr, by_columns, block, by_columns}, n, n, scattered(n, n, 0, 5));
            for (const i32 operation : operations) ASSERT_NO_FATAL_FAILURE(this->check_general(a, operation)) << block;
        }
}

TYPED_TEST(SparseMv, InfinitiesReachOnlyTheRowsThatUseThem)
{
    TYPES;
    constexpr i64 n = 100;
    Places places = band(n, n, {-1, 0, 1});
    // Columns 0 and 50 lose their entries, so no row may read x there. The gaps lie on the three
    // diagonals, where a copy that pads with zeros would compute 0 * infinity and get NaN.
    std::erase_if(places, [](auto place) { return place.second == 0 || place.second == 50; });
    // 199 and 299 calls, the counts that ask for esb_data and dia_data above.
    for (const I calls : {199, 299}) {
        const Stored<T, I> a({}, n, n, places);
        this->prepare(a, plain, general, calls);
        Operand<T> x(n, 1), y(n, 1);
        x(0, 0) = T(std::numeric_limits<Real<T>>::infinity());
        x(50, 0) = nan_value<T>();
        const Operand<T> want = expected_product(a, plain, T(1), x, T(0), y);
        ASSERT_EQ(api::mv(as<T>, plain, T(1), a.get(), general, x.data(), T(0), y.data()), VOK_SPARSE_SUCCESS);
        expect_near(y.values, want.values, tolerance<T>(3));
        x(20, 0) = nan_value<T>();
        ASSERT_EQ(api::mv(as<T>, plain, T(1), a.get(), general, x.data(), T(0), y.data()), VOK_SPARSE_SUCCESS);
        // Column 20 is in use, by rows 19, 20 and 21. NaN must appear in these three and in no
        // other row, not even next to column 50. Beta is 0, so the earlier contents of y don't
        // count.
        for (i64 i = 0; i < n; ++i) EXPECT_EQ(std::isnan(std::real(y(i, 0))), std::abs(i - 20) <= 1) << i;
    }
}

TYPED_TEST(SparseMv, ATriangleWithoutDiagonalDoesNotUseItsLastColumn)
{
    TYPES;
    const Descr lower{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    for (const auto format : {sparse::coo, sparse::csr, sparse::csc}) {
        // Offsets -2 and -1 put the entries of row 4 in columns 2 and 3. Column 4 stays empty, and
        // x(4) = NaN must not reach the result.
        const Stored<T, I> a({format}, 5, 5, band(5, 5, {-2, -1}));
        Operand<T> x(5, 1), y(5, 1);
        x(4, 0) = nan_value<T>();
        // The stored entries all lie below the diagonal, so the general product is also that of
        // the lower triangle.
        const Operand<T> want = expected_product(a, plain, T(1), x, T(0), y);
        ASSERT_EQ(api::mv(as<T>, plain, T(1), a.get(), lower, x.data(), T(0), y.data()), VOK_SPARSE_SUCCESS);
        expect_near(y.values, want.values, tolerance<T>(3));
    }
}

TYPED_TEST(SparseMv, TinyAndEmptyMatrices)
{
    TYPES;
    for (const auto& [m, n] : {std::pair{0, 0}, {1, 1}, {5, 5}, {9, 7}, {8, 8}})
        for (const I calls : {100, 199, 299})
            for (const bool empty : {false, true}) {
                const Stored<T, I> a({}, m, n, empty ? Places() : untidy(m, n));
                // The second round repeats the same hint and optimize on a handle that is already
                // prepared.
                for (int twice = 0; twice < 2; ++twice) this->prepare(a, plain, general, calls);
                if (m > 0) this->check_general(a, plain);
                T x = 1, y = 2, d = 3;
                if (m > 0) continue;
                // Nothing may be written to y for a 0 x 0 matrix, so it keeps its 2, but d must
                // still become the empty sum, 0.
                ASSERT_EQ(api::dotmv(as<T>, plain, T(1), a.get(), general, &x, T(0), &y, &d), VOK_SPARSE_SUCCESS);
                EXPECT_EQ(std::pair(y, d), std::pair(T(2), T(0)));
            }
}

TYPED_TEST(SparseMv, AMatrixWithoutEntriesNeedsNoArraysForThem)
{
    TYPES;
    const Descr lower{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT},
        triangle{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    for (const Storage& storage : {Storage{}, Storage{sparse::bsr, 0, 3}}) {
        const Stored<T, I> a(storage, 9, 9, {});
        // Makes sure that the handle really has a null value array. That is accepted here because
        // there are no entries; with entries a product refuses it, as a later test shows.
        ASSERT_FALSE(a.get()->matrix->values);
        // The hint for a triangular solve is still pending when prepare calls optimize, so
        // optimize has to cope with it although the triangle has no diagonal.
        ASSERT_EQ(api::set_trsm_hint(a.get(), plain, triangle, layouts[0], I(1), I(100)), VOK_SPARSE_SUCCESS);
        this->prepare(a, plain, lower, 100);
        // Without entries the symmetric matrix equals the dense zero matrix, so y must come out as
        // beta * y.
        this->check(a, plain, lower, a.dense());
    }
}

// Terms whose sum shows both the order and a product that wasn't rounded.
TYPED_TEST(SparseMv, DotAddsInItsFixedOrder)
{
    TYPES;
    using R = Real<T>;
    // Storing the product in a volatile forces it to be rounded to R before it is added, so the
    // compiler can't fuse the two steps into one multiply-add.
    const auto rounded = [](R a, R b) {
        volatile R result = a * b;
        return result;
    };
    const std::vector<T> numbers = random_values<T>(300);
    // n is both the length and the offset of x, so the start address moves along. The last number
    // read is at 99 + 100 + 98 = 297, within the 300.
    for (i64 n = 0; n < 100; ++n) {
        const T *x = &numbers[size_t(n)], *y = x + 100;
        const i64 whole = n - n % 4;
        T want = 0, d = nan_value<T>();
        if constexpr (is_complex<T>) {
            const auto p = [&](i64 i) {
                return T(rounded(x[i].real(), y[i].real()) + rounded(x[i].imag(), y[i].imag()),
                         rounded(x[i].real(), y[i].imag()) - rounded(x[i].imag(), y[i].real()));
            };
            // Groups of four are added as ((sum + p0) + (p1 + p2)) + p3. The rest follows from the
            // end backwards: n = 7 adds terms 0 to 3, then 6, 5, 4.
            for (i64 i = 0; i < whole; i += 4) want = ((want + p(i)) + (p(i + 1) + p(i + 2))) + p(i + 3);
            for (i64 i = n - 1; i >= whole; --i) want += p(i);
        } else {
            // Real terms go to four running sums by i % 4, which are joined as (s0 + s2) + (s1 +
            // s3). The rest follows in ascending order: n = 7 adds terms 4, 5, 6 last.
            T s[4] = {};
            for (i64 i = 0; i < whole; ++i) s[i % 4] += rounded(x[i], y[i]);
            want = (s[0] + s[2]) + (s[1] + s[3]);
            for (i64 i = whole; i < n; ++i) want += rounded(x[i], y[i]);
        }
        ASSERT_EQ(api::dot(as<T>, I(n), x, y, &d), VOK_SPARSE_SUCCESS);
        // Compared exactly, since another order of additions would mostly differ just in the last
        // bits.
        ASSERT_EQ(d, want) << n;
    }
}

using SparseMvDouble = SparseMv<Pair<double, i32>>;
using Matrix = Stored<double, i32>;

TEST_F(SparseMvDouble, TheFreeChoiceGoesByThePattern)
{
    constexpr i64 n = 800;
    // With 1000 calls the pattern and the memory hint decide: a band gives dia_data, rows of equal
    // length 10 give esb_data, and rows of 0 to 60 entries give neither. Without leave to use
    // memory the same band gets no copy.
    const struct {
        Places places;
        i32 memory;
        bool by_place, by_diagonal;
    } cases[] = {{band(n, n, {-20, -1, 0, 1, 20}), VOK_SPARSE_MEMORY_AGGRESSIVE, false, true},
                 {band(n, n, {-20, -1, 0, 1, 20}), VOK_SPARSE_MEMORY_NONE, false, false},
                 {scattered(n, n, 10, 10), VOK_SPARSE_MEMORY_AGGRESSIVE, true, false},
                 {scattered(n, n, 0, 60), VOK_SPARSE_MEMORY_AGGRESSIVE, false, false}};
    for (const auto& [places, memory, by_place, by_diagonal] : cases) {
        const Matrix a({}, n, n, places);
        // Has to precede prepare, because optimize makes the choice.
        ASSERT_EQ(api::set_memory_hint(a.get(), memory), VOK_SPARSE_SUCCESS);
        prepare(a, plain, general, 1000);
        EXPECT_EQ(a.get()->matrix->opt_data->esb_data != nullptr, by_place);
        EXPECT_EQ(a.get()->matrix->opt_data->dia_data != nullptr, by_diagonal);
        check_general(a, plain);
    }
}

// Rows of one length and uneven columns: one thread scatters the rows, more read the transpose.
TEST_F(SparseMvDouble, TransposedProductsWithARandomGraph)
{
    constexpr i64 n = 12000;
    const Matrix a({}, n, n, scattered(n, n, 3, 3));
    prepare(a, VOK_SPARSE_TRANSPOSE, general, 40);
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        check_general(a, VOK_SPARSE_TRANSPOSE);
    }
}

TEST_F(SparseMvDouble, LargeResultsPassTheCache)
{
    // 2^21 + 3 doubles take a little over 16 MiB, and the 3 leaves a remainder after whole groups
    // of four.
    constexpr i64 n = (1 << 21) + 3;
    const Matrix a({}, n, n, band(n, n, {-1}));
    prepare(a, plain, general, 299);
    check_general(a, plain);
}

TEST_F(SparseMvDouble, SymmetricMatricesWithOnesOnTheDiagonalAreKeptCompact)
{
    const Descr upper{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_UPPER, VOK_SPARSE_UNIT};
    for (const i64 beyond : {0, 5, 254, 255}) {
        Places places = untidy(13, 13);
        // Up to 5 further entries go to rows 0, 2, 4, 6 and 8, one each. With 254 or 255 they all
        // land in row 4, which tries the limit on one row.
        for (i64 j = 0; j < beyond; ++j) places.push_back({beyond > 5 ? 4 : 2 * j, 13 + j});
        const Matrix a({sparse::csr, 1}, 13, 13 + beyond, places);
        prepare(a, plain, symmetric_unit, 100);
        const bool fits = beyond < 255;
        EXPECT_EQ(a.get()->matrix->opt_data->sym_unit != nullptr, fits);
        // The compact form is read from the upper triangle; without it both triangles count as
        // they are stored. The untidy values make the two references differ.
        check(a, plain, symmetric_unit, fits ? a.described(upper) : a.described(symmetric_unit, true));
    }
}

TEST_F(SparseMvDouble, OptimizePreparesEachHintOrLeavesItAsItWas)
{
    const Descr lower{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    const std::pair<i32, Descr> uses[] = {{plain, general},
                                          {VOK_SPARSE_TRANSPOSE, general},
                                          {plain, lower},
                                          {plain, {VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_UNIT}}};
    bool complete = false;
    // Each round allows one more allocation before they fail, on a new handle, so optimize is
    // interrupted at each point in turn until it completes.
    for (i64 allowed = 0; !complete; ++allowed) {
        const Matrix a({}, 20, 20, untidy(20, 20));
        for (const auto& [operation, descr] : uses)
            ASSERT_EQ(api::set_mv_hint(a.get(), operation, descr, 299), VOK_SPARSE_SUCCESS);
        // Switched on after the hints are set and off right after optimize, so that nothing but
        // optimize meets the failure.
        vok_core_test_fail_allocations_after(allowed);
        const i32 status = api::optimize(a.get());
        vok_core_test_fail_allocations_after(-1);
        ASSERT_TRUE(status == VOK_SPARSE_NO_MEMORY || (status == VOK_SPARSE_SUCCESS && allowed > 0)) << status;
        // Products must be right after a failed optimize as well, whichever of the hints it had
        // got to.
        for (const auto& [operation, descr] : uses) check(a, operation, descr, a.described(descr).with(operation));
        // A stage that has nothing to offer is no failure.
        for (const auto* hint = a.get()->mv_hints; hint && status == VOK_SPARSE_SUCCESS; hint = hint->next)
            EXPECT_EQ(hint->stored_entry != nullptr, hint->descr.type != VOK_SPARSE_TRIANGULAR);
        // Success alone isn't the end: optimize can succeed without dia_data, and the loop goes on
        // until that copy is there too.
        complete = status == VOK_SPARSE_SUCCESS && a.get()->matrix->opt_data->dia_data;
    }
    EXPECT_EQ(api::optimize(static_cast<sparse::Handle<i32>*>(nullptr)), VOK_SPARSE_NOT_INITIALISED);
}

TEST_F(SparseMvDouble, NewArraysEndWhatWasPrepared)
{
    const Matrix a({}, 40, 40, band(40, 40, {-1, 0, 1}));
    Matrix other({}, 40, 40, band(40, 40, {0, 5}));
    prepare(a, plain, general, 299);
    // The handle now gets entries on diagonals 0 and 5, and no new optimize follows. A product
    // from the copy made before would still show the old three diagonals.
    ASSERT_EQ(api::set_csr_data_arrays(as<double>, a.get(), 0, 0, 0, 0, &other.starts[0], &other.starts[1],
                                       other.indices.data(), other.values.data()),
              VOK_SPARSE_SUCCESS);
    check(a, plain, general, other.dense());
}

TEST_F(SparseMvDouble, SeveralThreadsMultiplyWithOneHandle)
{
    const Matrix a({}, 9000, 9000, band(9000, 9000, {-90, -1, 0, 1, 90}));
    prepare(a, plain, general, 1000);
    // Declared after the matrix, so the threads are joined before it is destroyed.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            for (int round = 0; round < 10; ++round) check_general(a, plain);
        });
}

TEST_F(SparseMvDouble, StrictDotDoesNotDependOnTheArena)
{
    constexpr i32 n = 50'000;
    const ThreadCap cap(8);
    const Matrix a({}, n, n, band(n, n, {-90, -1, 0, 1, 90}));
    prepare(a, plain, general, 1000);
    const auto x = random_values<double>(n);
    const auto dot_on = [&](int threads) {
        std::vector<double> y(n);
        double d = 0;
        tbb::task_arena(threads).execute(
            [&] { api::dotmv(as<double>, plain, 1, a.get(), general, x.data(), 0, y.data(), &d); });
        return d;
    };
    vok_serv_cbwr_set(VOK_CBWR_STRICT);
    // Exact equality between one thread and as many as the arena gives. EXPECT rather than ASSERT
    // lets a failure go on to the reset below, so later tests don't inherit the strict setting.
    EXPECT_EQ(dot_on(1), dot_on(tbb::task_arena::automatic));
    vok_serv_cbwr_set(0);
}

TEST_F(SparseMvDouble, RefusedCallsLeaveTheirResults)
{
    // The blocks have base 1 but are stored by rows, a combination that dotmv doesn't support.
    const Matrix a({}, 4, 4, untidy(4, 4)), blocks({sparse::bsr, 1, 2, false}, 2, 2, untidy(2, 2));
    Matrix pattern({}, 4, 4, untidy(4, 4));
    pattern.get()->matrix->values = nullptr;
    const Stored<float, i32> single({}, 4, 4, untidy(4, 4));
    const double x[4] = {1, 2, 3, 4};
    // The first case breaks two rules, operation 9 and a null x, and expects the null pointer to
    // be reported. The last passes a handle of floats to the routines for double.
    const struct {
        i32 operation;
        sparse::Handle<i32>* handle;
        Descr descr;
        const double* x;
        i32 status;
    } cases[] = {{9, a.get(), general, nullptr, VOK_SPARSE_NOT_INITIALISED},
                 {plain, nullptr, general, x, VOK_SPARSE_NOT_INITIALISED},
                 {13, a.get(), general, x, VOK_SPARSE_INVALID_VALUE},
                 {plain, a.get(), {21, 43, 50}, x, VOK_SPARSE_INVALID_VALUE},
                 {plain, a.get(), {27, 40, 50}, x, VOK_SPARSE_INVALID_VALUE},
                 {plain, pattern.get(), general, x, VOK_SPARSE_INVALID_VALUE},
                 {plain, single.get(), general, x, VOK_SPARSE_NOT_SUPPORTED}};
    // y and d start at 7 and are compared once at the end, so a write by any of the refused calls
    // would show.
    std::vector<double> y(4, 7);
    double d = 7;
    for (const auto& call : cases) {
        EXPECT_EQ(api::mv(as<double>, call.operation, 1, call.handle, call.descr, call.x, 0, y.data()), call.status);
        EXPECT_EQ(api::dotmv(as<double>, call.operation, 1, call.handle, call.descr, call.x, 0, y.data(), &d),
                  call.status);
    }
    EXPECT_EQ(api::dotmv(as<double>, plain, 1, a.get(), general, x, 0, y.data(), nullptr), VOK_SPARSE_NOT_INITIALISED);
    EXPECT_EQ(api::dotmv(as<double>, plain, 1, blocks.get(), general, x, 0, y.data(), &d), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(y, std::vector<double>(4, 7));
    EXPECT_EQ(d, 7);
}

}  // namespace
}  // namespace vok::test
