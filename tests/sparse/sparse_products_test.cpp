// Products of sparse matrices with a sparse result: A B in two stages, sypr and syrk.
#include <functional>
#include <map>
#include <thread>

#include "layer/sparse/arithmetic/stages.hpp"
#include "sparse/arithmetic.hpp"

namespace vok::test {
namespace {

// Multiplies sparse matrices through the library's staged calls and compares the results with
// dense or map-based references. TwoStages owns the workspace and the result arrays of A B: its
// constructor counts the rows, and only then can fill write columns and values, as often as a test
// likes. Symmetric drives sypr and syrk, which allocate their results themselves and hand them
// over through slots. Both give a Product, so a test checks one result against the reference
// within a tolerance, and the same result from other stages or thread counts by exact equality.
// Later tests cover overflow, failed allocations, changed inputs, shared handles and refused
// calls.
constexpr i32 whole = VOK_SPARSE_WHOLE_PRODUCT, count = VOK_SPARSE_COUNT_ROWS, finalize = VOK_SPARSE_FINALIZE_PRODUCT,
              whole_pattern = VOK_SPARSE_WHOLE_PATTERN, finalize_pattern = VOK_SPARSE_FINALIZE_PATTERN;

// Only the typed tests derive from this. The plain TEST cases share the suite name but derive from
// testing::Test, so a member added here wouldn't reach them.
template <class Pair> struct SparseProducts : testing::Test {
};
TYPED_TEST_SUITE(SparseProducts, Pairs);

// Compressed rows as the library returns them, with the base still in starts and columns. Equality
// has no tolerance, and a NaN in values makes a Product unequal even to itself, so a place that
// was never written can't pass.
template <class T, class I> struct Product {
    std::vector<I> starts, columns;
    std::vector<T> values;
    bool operator==(const Product&) const = default;
};

template <class T, class I>
void expect_matrix(const Product<T, I>& c, const Storage& how, const Reference<T>& expected, i64 terms)
{
    // Columns must rise strictly within a row, which rules out both disorder and duplicates. p is
    // the zero-based place of the second entry onwards: starts {1, 4} to base 1 give p = 1 and 2,
    // which compares places 0 with 1 and 1 with 2. Rows of one entry or none compare nothing.
    for (size_t row = 0; row + 1 < c.starts.size(); ++row)
        for (i64 p = c.starts[row] - how.base + 1; p < c.starts[row + 1] - how.base; ++p)
            ASSERT_LT(c.columns[size_t(p - 1)], c.columns[size_t(p)]) << "row " << row;
    expect_near(added_up(how, expected.rows, expected.cols, c.starts.data(), c.columns.data(), c.values.data()).values,
                expected.values, tolerance<T>(terms));
}

// A B with a workspace of its own.
template <class T, class I> struct TwoStages {
    // These references come first because the initializers below read them, and members are
    // initialized in the order of their declaration. Both operands must outlive this object.
    const Stored<T, I>&a, &b;
    const bool in_blocks = a.storage.format == sparse::bsr;
    // The sizes come from the handles, which were created with counts of blocks. Stored::rows and
    // Stored::cols count single numbers and would be too large here for bsr.
    I base, rows = a.get()->rows, cols = b.get()->cols, threads = 0;
    I* work = nullptr;
    Product<T, I> c;

    TwoStages(const Stored<T, I>& left, const Stored<T, I>& right, I c_base, I wanted) : a(left), b(right), base(c_base)
    {
        i64 length = 0;
        // A wanted count of 0 leaves the choice to the library. The count it writes to threads is
        // the one that the workspace is sized for, so the later stages must be given that and not
        // wanted.
        in_blocks ? api::bsr__g_n_spmm_set_workspace_len(wanted, cols, I(0), &length, &threads)
                  : api::csr__g_n_spmm_set_workspace_len(wanted, cols, I(0), &length, &threads);
        // One stretch of cols + 1 indices per thread: 9 columns and 3 threads need 30.
        EXPECT_EQ(length, (cols + 1) * i64(threads));
        EXPECT_EQ(in_blocks ? api::bsr__g_n_spmm_allocate_workspace(length, &work)
                            : api::csr__g_n_spmm_allocate_workspace(length, &work),
                  VOK_SPARSE_SUCCESS);
        // The count gets a workspace of ones, so it can't get by on memory that happens to be
        // zero.
        std::fill_n(work, length, I(1));
        c.starts.resize(size_t(rows) + 1, -1);
        // Counting needs only the places of the entries, so the bsr entry point serves csr
        // operands too and takes no block order.
        EXPECT_EQ(api::bsr__g_n_spmm_compute_nnz(as<T>, rows, cols, ARRAYS(a), ARRAYS(b), base, c.starts.data(),
                                                 threads, work),
                  VOK_SPARSE_SUCCESS);
        // The last start less the base is the number of entries, or of blocks for bsr, each of
        // which holds block * block numbers. The -1 and NaN fillings expose places that the second
        // stage leaves out.
        c.columns.resize(size_t(c.starts.back() - base), -1);
        c.values.resize(c.columns.size() * size_t(a.storage.block * a.storage.block), nan_value<T>());
    }
    ~TwoStages()
    {
        in_blocks ? api::bsr__g_n_spmm_deallocate_workspace(&work) : api::csr__g_n_spmm_deallocate_workspace(&work);
        EXPECT_EQ(work, nullptr);
    }

    // Returns a reference into this object. With a temporary TwoStages the result has to be copied
    // or compared within the same expression, as the destructor runs at its end.
    const Product<T, I>& fill(i32 request, I values_only = 0)
    {
        // Relies on both pattern requests being numbered from whole_pattern upwards and the other
        // requests below it. A pattern request gets no array for values at all.
        T* const values = request >= whole_pattern ? nullptr : c.values.data();
        // The flag for the layout of A is 0 or 5, so the callee has to take any nonzero number for
        // columns, not just 1.
        EXPECT_EQ(
            !in_blocks
                ? api::csr__g_n_spmm_finalize(as<T>, rows, cols, ARRAYS(a), ARRAYS(b), base, values, c.columns.data(),
                                              c.starts.data(), values_only, threads, work, request)
                : api::bsr__g_n_spmm_finalize(as<T>, rows, cols, ARRAYS(a), ARRAYS(b), base, values, c.columns.data(),
                                              c.starts.data(), values_only, threads, work, request,
                                              5 * a.storage.by_columns, b.storage.by_columns, I(a.storage.block)),
            VOK_SPARSE_SUCCESS);
        return c;
    }
};

TYPED_TEST(SparseProducts, TwoStagesAgreeWithDenseMatricesInEveryStorage)
{
    TYPES;
    for (const auto& [left, right] : storage_pairs)
        for (const i32 base : {0, 1}) {
            SCOPED_TRACE(testing::Message() << left << " times " << right << " to base " << base);
            const Stored<T, I> a(left, 7, 5, untidy(7, 5)), b(right, 5, 9, untidy(5, 9));
            // The blocks of the product are by columns only if those of both operands are. With
            // mixed layouts they are expected by rows.
            const Storage how{left.format, base, left.block, left.by_columns && right.by_columns};
            const Reference<T> expected = a.dense() * b.dense();
            const Product<T, I> at_once = TwoStages<T, I>(a, b, base, 0).fill(whole);
            expect_matrix(at_once, how, expected, 30);

            // Three threads here and the library's own choice above must give equal numbers, not
            // just close ones.
            TwoStages<T, I> stages(a, b, base, 3);
            // values_only is set although the columns still hold -1: a pattern request writes them
            // all the same. The next call then adds the values to the columns that this one left.
            EXPECT_EQ(stages.fill(finalize_pattern, 1).columns, at_once.columns);
            EXPECT_TRUE(stages.fill(finalize, 1) == at_once);

            // New values go to the columns in the order in which the caller has them.
            Product<T, I>& c = stages.c;
            // Reverses the first row alone. The full comparison with at_once no longer applies, so
            // the values are checked by adding them up at their columns, and the inequality shows
            // that the call hasn't sorted the row again.
            std::reverse(c.columns.begin(), c.columns.begin() + c.starts[1] - base);
            stages.fill(whole, 1);
            EXPECT_NE(c.columns, at_once.columns);
            expect_near(added_up(how, a.rows, b.cols, c.starts.data(), c.columns.data(), c.values.data()).values,
                        expected.values, tolerance<T>(30));
        }
}

TEST(SparseProducts, LargeProductsHaveTheSameBitsOnAnyNumberOfThreads)
{
    const struct {
        const char* name;
        i64 rows, inner, cols, most;
    } cases[] = {{"short rows", 6000, 3000, 9000, 8},
                 {"long rows, divided by their entries", 300, 500, 5000, 50},
                 {"few columns far apart", 20, 20, 3000000, 4},
                 {"no rows", 0, 3, 4, 2},
                 {"no entries", 5, 3, 4, 0}};
    for (const auto& [name, rows, inner, cols, most] : cases) {
        SCOPED_TRACE(name);
        // Each row of B has at least one entry, even where most is 0, so the case without entries
        // is empty because of A alone.
        const Stored<double, i32> b({}, inner, cols, scattered(inner, cols, 1, most + 1));
        const Stored<double, i32> a({}, rows, inner, scattered(rows, inner, 0, most));
        Product<double, i32> expected{{0}, {}, {}};
        for (size_t row = 0; row < size_t(rows); ++row) {
            // The map yields the columns in ascending order and merges duplicates, which is the
            // form that the product must have. A sum that cancels to zero would still keep its
            // entry.
            std::map<i32, double> sums;
            for (size_t p = size_t(a.starts[row]); p < size_t(a.ends[row]); ++p)
                for (size_t k = size_t(a.indices[p]), q = size_t(b.starts[k]); q < size_t(b.ends[k]); ++q)
                    sums[b.indices[q]] += a.values[p] * b.values[q];
            for (const auto& [column, sum] : sums) {
                expected.columns.push_back(column);
                expected.values.push_back(sum);
            }
            expected.starts.push_back(i32(expected.columns.size()));
        }
        const auto one = TwoStages<double, i32>(a, b, 0, 1).fill(finalize);
        EXPECT_EQ(one.starts, expected.starts);
        EXPECT_EQ(one.columns, expected.columns);
        expect_near(one.values, expected.values, tolerance<double>(most));
        // 100 threads are more than some cases have rows. The request differs from that of the
        // single thread too, so this also compares the one-call path with the finalizing one.
        for (const i32 threads : {3, 100}) EXPECT_TRUE((TwoStages<double, i32>(a, b, 0, threads).fill(whole) == one));
    }
}

TEST(SparseProducts, CountingReportsMoreEntriesThanAnIndexHolds)
{
    // A base close to the limit stands for the entries of earlier rows.
    const Stored<double, i32> a({}, 3, 3, band(3, 3, {0}));
    // One thread and 3 columns need a workspace of (3 + 1) * 1 indices. It is passed
    // uninitialized.
    i32 starts[4], work[4];
    // The product of two diagonal matrices has 3 entries, so the last start is the base plus 3.
    // With room 3 that is exactly INT32_MAX and fits; with room 2 it would be one more and has to
    // be reported.
    for (const i32 room : {3, 2})
        EXPECT_EQ(
            vok_sparse_d_csr__g_n_spmm_compute_nnz_i4(3, 3, ARRAYS(a), ARRAYS(a), INT32_MAX - room, starts, 1, work),
            room == 3 ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY);
}

TEST(SparseProducts, RowsAreCutByTheWorkInFrontOfThem)
{
    // before[i] is the work in front of row i and needn't begin at 0. A third of 80 is about 27,
    // so the first cut comes at row 3, which has 30 in front of it, and the second at row 6 with
    // 60. A row with 80 of 100 units gets a part of its own, and the three rows after it go one to
    // a part. Parts for which no rows remain repeat the last cut, and rows without any work all go
    // to the first part.
    const struct {
        std::vector<i64> before;
        sparse::Cuts cuts;
    } cases[] = {{{0, 10, 20, 30, 40, 50, 60, 70, 80}, {0, 3, 6, 8}},
                 {{1, 81, 86, 91, 101}, {0, 1, 2, 3, 4}},
                 {{0, 1, 2, 100, 101}, {0, 3, 4, 4, 4}},
                 {{0, 5, 10}, {0, 1, 2, 2, 2}},
                 {{0, 0, 0}, {0, 2, 2}},
                 {{0}, {0, 0, 0}}};
    for (const auto& [before, cuts] : cases)
        EXPECT_EQ(sparse::cut_by_work(i64(before.size()) - 1, before.data(), i64(cuts.size()) - 1), cuts);
}

// The conjugate transpose in sorted rows, with the other base.
template <class T, class I> Stored<T, I> adjoint(const Stored<T, I>& a)
{
    const i64 b = a.storage.block;
    Places places;
    // entries lists single numbers, so a block turns up once for each of its numbers and again for
    // each duplicate. Dividing by the order gives the block, and sort with unique keeps one place
    // for each.
    for (const auto& entry : a.entries) places.push_back({entry.column / b, entry.row / b});
    std::ranges::sort(places);
    places.erase(std::unique(places.begin(), places.end()), places.end());
    Storage how = a.storage;
    how.base = !how.base;
    Stored<T, I> turned(how, a.cols / b, a.rows / b, places);
    const Reference<T> dense = a.dense();
    auto entry = turned.entries.begin();
    // Gaps hold NaN in values but have no element in entries, so the iterator may only advance on
    // real numbers. Since the places are unique, each takes the sum of its duplicates in A. The
    // handle sees the new values as it points to this array, but entries keeps the random ones:
    // dense() of the result is not the adjoint.
    for (T& value : turned.values)
        if (value == value) {
            value = conjugate(dense(entry->column, entry->row));
            ++entry;
        }
    return turned;
}

// sypr with a B, syrk without, through slots that it frees.
template <class T, class I> struct Symmetric {
    const Stored<T, I>&a, &at, *b;
    i32 operation = VOK_SPARSE_NON_TRANSPOSE;
    Descr descr = {VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    i32 base = 0;
    T* values = nullptr;
    I *columns = nullptr, *starts = nullptr;

    ~Symmetric() { clear(); }
    void clear()
    {
        vok_serv_free(std::exchange(values, nullptr));
        vok_serv_free(std::exchange(columns, nullptr));
        vok_serv_free(std::exchange(starts, nullptr));
    }

    i32 call(i32 request)
    {
        const I m = a.get()->rows, n = a.get()->cols, block = I(a.storage.block), by_columns = a.storage.by_columns;
#define OPERANDS as<T>, request, operation, m, n, ARRAYS(a), ARRAYS(at)
// The base goes in as 0 or 7 while the results are read with base 0 or 1, so any nonzero number
// has to mean counting from 1.
#define SLOTS 7 * base, &values, &columns, &starts
        if (a.storage.format == sparse::csr)
            return b ? api::csr__g_n_sypr(OPERANDS, &descr, b->get(), SLOTS) : api::csr__g_n_syrk(OPERANDS, SLOTS);
        return b ? api::bsr__g_n_sypr(OPERANDS, &descr, b->get(), SLOTS, by_columns, b->storage.by_columns, block)
                 : api::bsr__g_n_syrk(OPERANDS, SLOTS, by_columns, block);
    }

    // Runs the requests in order on the same slots, starting from null ones, and copies the arrays
    // out. The last request must be one that leaves columns and values, since both are read here.
    Product<T, I> after(std::initializer_list<i32> requests)
    {
        clear();
        for (const i32 request : requests) {
            EXPECT_EQ(call(request), VOK_SPARSE_SUCCESS);
            // Columns are expected after every request but count, even for a product without
            // entries. Values are missing after a pattern request only for sypr; syrk delivers
            // them there too.
            EXPECT_EQ(!columns, request == count);
            EXPECT_EQ(!values, request == count || (b && request >= whole_pattern));
        }
        // The product is square with the rows of A, or with its columns if A is transposed; the
        // latter are the rows of at.
        const i64 rows = (operation == VOK_SPARSE_NON_TRANSPOSE ? a : at).get()->rows, entries = starts[rows] - base;
        const i64 numbers = entries * a.storage.block * a.storage.block;
        return {{starts, starts + rows + 1}, {columns, columns + entries}, {values, values + numbers}};
    }

    void expect_right(const Product<T, I>& c, i64 terms) const
    {
        const i64 block = a.storage.block;
        const Reference<T> x = a.dense().with(operation == VOK_SPARSE_NON_TRANSPOSE ? 10 : 12), y = x.with(12);
        // B counts as Hermitian here whatever descr.type says, so a symmetric descriptor must give
        // the same product. Only the triangle named by the mode is read from it.
        Reference<T> expected = b ? x * b->described({VOK_SPARSE_HERMITIAN, descr.mode, descr.diag}) * y : x * y;
        // syrk gives just the upper triangle, but with whole blocks on the diagonal. With blocks
        // of 3, row 4 starts at column 4 / 3 * 3 = 3, so the number at (4, 3) stays although it is
        // below the diagonal.
        for (i64 i = 0; i < expected.rows && !b; ++i)
            for (i64 j = 0; j < i / block * block; ++j) expected(i, j) = 0;
        const bool by_columns = a.storage.by_columns && (!b || b->storage.by_columns);
        expect_matrix(c, {a.storage.format, base, block, by_columns}, expected, terms);
    }

    void expect_right_in_all_stages()
    {
        const Product<T, I> at_once = after({whole});
        expect_right(at_once, 500);
        EXPECT_TRUE(after({count, finalize}) == at_once);
        EXPECT_TRUE(after({whole_pattern, finalize}) == at_once);
        // Repeats count and whole on filled slots and moves from a pattern to values, so no
        // request may be confused by what an earlier one has left.
        EXPECT_TRUE(after({count, count, finalize_pattern, whole, whole}) == at_once);
    }
};

TYPED_TEST(SparseProducts, SyprAgreesWithDenseMatricesInEveryStorage)
{
    TYPES;
    for (const auto& [left, middle] : storage_pairs)
        for (const i32 operation : operations) {
            // B stands between A and its adjoint, so it has the order of the columns of A, or of
            // its rows if A is transposed.
            const i64 order = operation == VOK_SPARSE_NON_TRANSPOSE ? 5 : 7;
            const Stored<T, I> a(left, 7, 5, untidy(7, 5)), at = adjoint(a),
                                                            b(middle, order, order, untidy(order, order));
            for (const i32 mode : {VOK_SPARSE_LOWER, VOK_SPARSE_UPPER})
                for (const i32 diag : {VOK_SPARSE_UNIT, VOK_SPARSE_NON_UNIT}) {
                    const Descr descr{VOK_SPARSE_SYMMETRIC + operation % 2, mode, diag};
                    SCOPED_TRACE(call_name(left, operation, descr));
                    Symmetric<T, I>{a, at, &b, operation, descr, mode % 2}.expect_right_in_all_stages();
                }
        }
}

TYPED_TEST(SparseProducts, SyrkAgreesWithDenseMatricesInEveryStorage)
{
    TYPES;
    for (const auto& [how, other] : storage_pairs)
        for (const i32 operation : operations) {
            SCOPED_TRACE(call_name(how, operation, general));
            // The flag follows the operation because syrk refuses unsorted rows of A under
            // operation 11, as a later test shows, but takes them without transposing.
            const Stored<T, I> a(how, 7, 9, in_order(untidy(7, 9), operation != VOK_SPARSE_NON_TRANSPOSE)),
                at = adjoint(a);
            Symmetric<T, I>{a, at, nullptr, operation, {}, other.base}.expect_right_in_all_stages();
        }
}

TEST(SparseProducts, RowsOfBandsTakeTheirColumnsFromTheRowBefore)
{
    // Each matrix breaks its band in rows of its own: by a missing entry, and by one in another column.
    constexpr i64 n = 80;
    const auto broken = [](const Storage& how, size_t at) {
        Places places = band(n, n, {-3, 0, 1});
        // Moves an entry one column further from the diagonal, or from the diagonal to the left,
        // before the erasure shifts the indices. Rows 0 to 2 hold 6 places and later ones 3 each,
        // so at = 30 is (11, 8), which goes, and 70 is (24, 24), which becomes (24, 23). For at =
        // 141 these are rows 48 and 61.
        places[at + 40].second += places[at + 40].second > places[at + 40].first ? 1 : -1;
        places.erase(places.begin() + i64(at));
        return Stored<double, i32>(how, n, n, in_order(places));
    };
    const auto a = broken({sparse::csr, 1}, 30), b = broken({sparse::csr, 0, 1, false, true}, 141), at = adjoint(a);
    expect_matrix(TwoStages<double, i32>(a, b, 1, 1).fill(whole), {sparse::csr, 1}, a.dense() * b.dense(), 9);
    Symmetric<double, i32>{a, at, &b}.expect_right_in_all_stages();
    Symmetric<double, i32>{a, at, nullptr}.expect_right_in_all_stages();
}

TEST(SparseProducts, LargeSymmetricProductsHaveTheSameBitsOnAnyNumberOfThreads)
{
    constexpr i64 n = 500;
    // Only the long rows are divided by their work.
    for (const i64 most : {30, 160}) {
        const Stored<double, i32> a({}, n, n, scattered(n, n, 0, most)), at = adjoint(a),
                                                                         b({}, n, n, band(n, n, {-9, 0}));
        // The value-initialized pointer is null and selects syrk. A plain nullptr would leave the
        // list without a common type to deduce.
        for (const auto* middle : {&b, decltype(&b)()}) {
            Symmetric<double, i32> product{a, at, middle};
            const auto all = product.after({whole});
            product.expect_right(all, 2000);
            for (const i32 threads : thread_counts) {
                const ThreadCap cap(threads);
                EXPECT_TRUE(product.after({whole}) == all && product.after({count, finalize}) == all);
            }
        }
    }
}

TEST(SparseProducts, SymmetricProductsLeaveNothingWithoutMemory)
{
    const Stored<double, i32> a({}, 7, 5, untidy(7, 5)), at = adjoint(a), b({}, 5, 5, untidy(5, 5));
    for (const auto* middle : {&b, decltype(&b)()}) {
        Symmetric<double, i32> product{a, at, middle};
        product.after({whole});
        // allowed is the number of allocations that succeed before one fails, and it grows until
        // finalize gets through. The first round needs its own condition, as the full run above
        // has left values that aren't null.
        for (i64 allowed = 0; allowed == 0 || !product.values; ++allowed) {
            product.clear();
            // Counting happens before the limit is set, so only finalize can run out of memory.
            ASSERT_EQ(product.call(count), VOK_SPARSE_SUCCESS);
            vok_core_test_fail_allocations_after(allowed);
            const i32 status = product.call(finalize);
            vok_core_test_fail_allocations_after(-1);
            EXPECT_EQ(status, product.values ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NO_MEMORY);
            // A failed finalize must also release the starts that count had delivered and set that
            // slot to null.
            EXPECT_EQ(product.starts || product.columns, status == VOK_SPARSE_SUCCESS);
            // Ends the loop if finalize keeps failing, which would otherwise go on forever.
            ASSERT_LT(allowed, 20);
        }
    }
}

// The caller needs no hint for new values, other places of the entries, or other arrays.
TEST(SparseProducts, SyprTakesTheMatrixOfTheMoment)
{
    constexpr i64 n = 5;
    using Matrix = Stored<double, i32>;
    const Matrix a({}, 7, n, untidy(7, n)), at = adjoint(a);
    Matrix b({}, n, n, untidy(n, n)), fresh({}, n, n, untidy(n, n)), other({}, n, n, band(n, n, {-2, 0}));
    // The changes write to the arrays that the handle of b points to, without telling it, except
    // for the last, which goes through the library. They add up, and the second mode starts from
    // what the first has left. Returning void is what lets ASSERT_EQ be used inside.
    const std::function<void()> changes[] = {
        [] {},
        [&] { std::ranges::for_each(b.values, [](double& value) { value *= 2; }); },
        [&] { std::ranges::for_each(b.indices, [](i32& column) { column = n - 1 - column; }); },
        [&] { ASSERT_EQ(api::order(b.get()), VOK_SPARSE_SUCCESS); },
    };
    for (const i32 mode : {VOK_SPARSE_LOWER, VOK_SPARSE_UPPER}) {
        Symmetric<double, i32> product{a, at, &b}, expected{a, at, &fresh};
        product.descr.mode = expected.descr.mode = mode;
        for (const auto& change : changes) {
            change();
            std::ranges::copy(b.indices, fresh.indices.begin());
            std::ranges::copy(b.values, fresh.values.begin());
            // A handle created after the change can't hold anything from an earlier product, so it
            // gives the reference for b, whose handle has been through all of them.
            fresh.handle = owned<i32>([&](auto dest) {
                return api::create_csr(as<double>, dest, 0, i32(n), i32(n), fresh.starts.data(), &fresh.starts[1],
                                       fresh.indices.data(), fresh.values.data());
            });
            EXPECT_TRUE(product.after({count, finalize}) == expected.after({whole})) << &change - changes;
        }
    }
    // From here the handle of b refers to the arrays of other, while the vectors in b stay as they
    // were.
    ASSERT_EQ(api::set_csr_data_arrays(as<double>, b.get(), 0, 0, 0, 0, other.starts.data(), &other.starts[1],
                                       other.indices.data(), other.values.data()),
              VOK_SPARSE_SUCCESS);
    Symmetric<double, i32> product{a, at, &b}, expected{a, at, &other};
    EXPECT_TRUE(product.after({whole}) == expected.after({whole}));
}

// Each call replaces what the last one for the other triangle has left in the handle.
TEST(SparseProducts, SeveralThreadsUseOneMatrixForSypr)
{
    constexpr i64 n = 60;
    const Stored<double, i32> a({}, n, n, untidy(n, n)), at = adjoint(a), b({}, n, n, untidy(n, n));
    // Each call has slots of its own, so the threads share nothing but the operands and their
    // handles.
    const auto product_of = [&](i32 mode) {
        return Symmetric<double, i32>{a, at, &b, VOK_SPARSE_NON_TRANSPOSE, {VOK_SPARSE_SYMMETRIC, mode, 50}}.after(
            {whole});
    };
    const Product<double, i32> lower = product_of(VOK_SPARSE_LOWER), upper = product_of(VOK_SPARSE_UPPER);
    // Declared last, so the threads are joined before the results and matrices that they refer to
    // are destroyed.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            for (int round = 0; round < 20; ++round)
                ASSERT_TRUE(product_of(VOK_SPARSE_LOWER) == lower && product_of(VOK_SPARSE_UPPER) == upper);
        });
}

TEST(SparseProducts, SymmetricProductsRefuseWhatTheyCannotCompute)
{
    const Stored<double, i32> a({}, 7, 5, untidy(7, 5)), at = adjoint(a), b({}, 5, 5, untidy(5, 5));
    const Stored<double, i32> blocks({sparse::bsr, 0, 2}, 5, 5, untidy(5, 5));
    const struct {
        i32 status, request, operation;
        const Stored<double, i32>* b;
        Descr descr = {21, 40, 50};
    } calls[] = {
        {VOK_SPARSE_INVALID_VALUE, finalize, 10, &b},
        {VOK_SPARSE_INVALID_VALUE, finalize_pattern, 10, nullptr},
        {VOK_SPARSE_INVALID_VALUE, 95, 10, nullptr},
        {VOK_SPARSE_INVALID_VALUE, whole, 11, &b},
        {VOK_SPARSE_INVALID_VALUE, whole, 11, nullptr},  // the rows of A aren't sorted
        {VOK_SPARSE_NOT_SUPPORTED, whole, 10, &blocks},
        {VOK_SPARSE_NOT_SUPPORTED, whole, 10, &b, {20, 40, 50}},
        {VOK_SPARSE_INTERNAL_ERROR, whole, 10, &b, {21, 42, 50}},
    };
    for (const auto& call : calls) {
        Symmetric<double, i32> product{a, at, call.b, call.operation, call.descr};
        EXPECT_EQ(product.call(call.request), call.status) << &call - calls;
        // A refused call must leave the slots untouched, and the finalizing requests fail here
        // because no count came before them.
        EXPECT_EQ(product.starts, nullptr);
    }
}

// Arrays that count from 0, of which the caller says that they count from 1.
TEST(SparseProducts, RefuseArraysThatCountFromAnotherBase)
{
    for (const i64 diagonal : {0, -1}) {  // the second has an empty first row
        Stored<double, i32> a({}, 3, 3, band(3, 3, {diagonal})), b({}, 3, 3, band(3, 3, {diagonal}));
        for (auto* wrong : {&a, &b}) {
            // Changes only what the caller claims; the arrays and the handle keep base 0. For the
            // diagonal the starts are 0, 1, 2, 3, and for the one below it 0, 0, 1, 2, where the
            // first row gives no column to check.
            wrong->storage.base = 1;
            i32 starts[4], work[4];
            EXPECT_EQ(vok_sparse_d_csr__g_n_spmm_compute_nnz_i4(3, 3, ARRAYS(a), ARRAYS(b), 0, starts, 1, work),
                      VOK_SPARSE_INVALID_VALUE);
            for (const auto* middle : {&b, decltype(&b)()})
                EXPECT_EQ((Symmetric<double, i32>{a, b, middle}.call(whole)), VOK_SPARSE_INVALID_VALUE);
            double c[9];
            EXPECT_EQ(vok_sparse_d_csr_ng_n_spmmd_i4(3, 3, ARRAYS(a), ARRAYS(b), c, VOK_SPARSE_ROW_MAJOR, 3, 1, 0),
                      VOK_SPARSE_INVALID_VALUE);
            wrong->storage.base = 0;
        }
    }
}

// Arrays without entries are null.
TEST(SparseProducts, SymmetricProductsMayHaveNoEntriesAndNoRows)
{
    for (const i64 rows : {0, 2})
        for (const i64 cols : {0, 3})
            for (const Storage& how : {Storage{}, {sparse::bsr, 0, 2}}) {
                SCOPED_TRACE(testing::Message() << how << "; " << rows << " x " << cols);
                const Stored<double, i32> a(how, rows, cols, {}), at(how, cols, rows, {}), b(how, cols, cols, {}),
                    filled(how, rows, cols, in_order(untidy(rows, cols))), turned = adjoint(filled),
                                                                           unit(how, cols, cols, band(cols, cols, {0}));
                // No entries in A, in B, or in both, so the products are empty for different
                // reasons.
                const Symmetric<double, i32> products[] = {
                    {a, at, &b}, {a, at, &unit}, {filled, turned, &b}, {a, at, nullptr}};
                // Copies each element, which is sound while its slots are null; the copy then
                // frees what its own calls allocate.
                for (Symmetric<double, i32> product : products) {
                    product.base = 1;
                    product.expect_right_in_all_stages();
                }
            }
}

}  // namespace
}  // namespace vok::test
