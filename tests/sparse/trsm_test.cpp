/*
 * Checks triangular solves with several right-hand sides by multiplying back: `check_solve` solves
 * for alpha X, applies the described matrix to the result and compares that with X. `status_of`
 * predicts which combinations succeed and how the others are refused. A prepared solve takes a
 * hint, then `optimize`, then the solve, all on one matrix. Later tests look at what preparation
 * leaves behind, when memory runs out, when the entries move, or when another hint has them
 * sorted. The last ones pass arguments that must be refused.
 */
#include "sparse/stored.hpp"

namespace vok::test {
namespace {

template <class P> struct SparseTrsm : testing::Test {
};
TYPED_TEST_SUITE(SparseTrsm, Pairs);

// The expected status by rule. A mode of `full` is an invalid value whatever the rest says, so it
// comes first; other combinations are either offered or not supported.
i32 status_of(const Storage& storage, i32 operation, const Descr& descr, i32 layout, bool prepared)
{
    if (descr.mode == VOK_SPARSE_FULL) return VOK_SPARSE_INVALID_VALUE;
    const bool by_columns = layout == VOK_SPARSE_COLUMN_MAJOR;
    // Relies on the numeric order of the type constants: the triangular one and those above it can
    // be solved. Formats other than CSR also tie the base to the layout, so one-based entries go
    // with columns and zero-based ones with rows.
    bool offered =
        descr.type >= VOK_SPARSE_TRIANGULAR && (storage.format == sparse::csr || (storage.base == 1) == by_columns);
    if (storage.format == sparse::bsr) {
        // Replaces the rule above instead of narrowing it: a prepared block-diagonal solve takes
        // zero-based blocks too, but only with a column-major layout.
        if (descr.type == VOK_SPARSE_BLOCK_DIAGONAL) offered = prepared && by_columns;
        // Zero-based blocks must be stored by rows and one-based blocks by columns. The conjugate
        // transpose is left to the diagonal type alone.
        offered = offered && storage.by_columns == (storage.base == 1) && descr.type != VOK_SPARSE_BLOCK_TRIANGULAR &&
                  (operation != VOK_SPARSE_CONJUGATE_TRANSPOSE || descr.type == VOK_SPARSE_DIAGONAL);
    }
    return offered ? VOK_SPARSE_SUCCESS : VOK_SPARSE_NOT_SUPPORTED;
}

// The solution times the matrix must give alpha X.
template <class T, class I>
void check_solve(const Stored<T, I>& a, i32 operation, Descr descr, i32 layout, i32 status, i64 columns = 5)
{
    const T alpha = factor<T>(1.5);
    // `y` starts as a copy of `x`, so that a refused call can be shown to have written nothing.
    // That is why it is spoilt only where success is expected.
    Operand<T> x(a.rows, columns, layout, 2), y = x;
    if (status == VOK_SPARSE_SUCCESS) y.spoil_for(T(0));
    ASSERT_EQ(
        api::trsm(as<T>, operation, alpha, a.get(), descr, layout, x.data(), I(columns), I(x.ld), y.data(), I(y.ld)),
        status);
    // A tolerance of 0: after a refusal each value must be exactly what it was.
    if (status != VOK_SPARSE_SUCCESS) return expect_near(y.values, x.values, 0);
    // Multiplying back magnifies rounding errors with the size of the solution, so the tolerance
    // grows with its largest entry. It never falls below that for an entry of 1.
    Real<T> largest = 1;
    for (const T value : y.values) largest = std::max(largest, std::abs(value));
    // The matrix times `y` is alpha X, so the factor 1 / alpha brings back X itself.
    const Operand<T> back = expected_product(a.described(descr).with(operation), T(1) / alpha, y, T(0), y);
    expect_near(back.values, x.values, largest * tolerance<T>(60));
}

TYPED_TEST(SparseTrsm, EveryStorageDescriptorOperationAndLayout)
{
    TYPES;
    for (const Storage& storage : all_storages()) {
        // `n` counts blocks, not rows. Blocks of 4 give 5 * 4 = 20 rows, close to the 13 of single
        // entries, which keeps this large product of cases quick.
        const i64 n = storage.block > 5 ? 2 : storage.block > 1 ? 5 : 13;
        for (const Descr& descr : all_descriptors())
            for (const i32 operation : operations) {
                // Made anew for each descriptor and operation, so that hints from an earlier round
                // can't prepare the first solve of this one.
                const Stored<T, I> a(storage, n, n, untidy(n, n, descr.diag == VOK_SPARSE_UNIT), 6);
                for (const i32 layout : layouts) {
                    SCOPED_TRACE(call_name(storage, operation, descr) + ", layout " + std::to_string(layout));
                    // A fatal failure ends only the function it happens in, so it has to be passed
                    // on here to stop the test.
                    ASSERT_NO_FATAL_FAILURE(
                        check_solve(a, operation, descr, layout, status_of(storage, operation, descr, layout, false)));
                    // Hints and `optimize` succeed even for combinations that the solve then
                    // refuses. The 5 columns are those that `check_solve` uses by default.
                    ASSERT_EQ(api::set_trsm_hint(a.get(), operation, descr, layout, I(5), I(100)), VOK_SPARSE_SUCCESS);
                    ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
                    ASSERT_NO_FATAL_FAILURE(
                        check_solve(a, operation, descr, layout, status_of(storage, operation, descr, layout, true)))
                        << "prepared";
                }
            }
    }
}

TYPED_TEST(SparseTrsm, ThreadsShareTheColumns)
{
    TYPES;
    // 203 columns don't divide evenly by 2, 3, 4 or 8, so such numbers of threads can't all get
    // equal shares.
    const Stored<T, I> a({}, 500, 500, band(500, 500, {-30, -7, -2, -1, 0}), 6);
    for (const i32 threads : thread_counts)
        for (const i32 layout : layouts) {
            const ThreadCap cap(threads);
            check_solve(a, VOK_SPARSE_NON_TRANSPOSE, {VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT},
                        layout, VOK_SPARSE_SUCCESS, 203);
        }
}

// Blocks without a heavy diagonal need their rows exchanged.
TEST(SparseTrsmBlocks, WhatIsPreparedServesBothDiagonalsWithoutMemory)
{
    constexpr i32 layout = VOK_SPARSE_COLUMN_MAJOR;
    const Descr unit{VOK_SPARSE_BLOCK_DIAGONAL, 0, VOK_SPARSE_UNIT},
        stored{VOK_SPARSE_BLOCK_DIAGONAL, 0, VOK_SPARSE_NON_UNIT};
    for (const i32 operation : {VOK_SPARSE_NON_TRANSPOSE, VOK_SPARSE_TRANSPOSE})
        for (const bool may_sort : {true, false}) {
            // 6 blocks of 4 make 24 rows, the length of the vector further down.
            const Stored<double, i32> a({sparse::bsr, 1, 4, true}, 6, 6, untidy(6, 6, false));
            const std::vector<i32> before = a.indices;
            // The plain diagonal solve works while there is memory, so its failure below comes
            // from the allocations alone.
            check_solve(a, operation, {VOK_SPARSE_DIAGONAL, 0, VOK_SPARSE_NON_UNIT}, layout, VOK_SPARSE_SUCCESS);
            ASSERT_EQ(api::set_inplace_copy(a.get(), may_sort), VOK_SPARSE_SUCCESS);
            // Only the unit diagonal is announced, yet both kinds are solved afterwards.
            ASSERT_EQ(api::set_trsm_hint(a.get(), operation, unit, layout, 5, 100), VOK_SPARSE_SUCCESS);
            ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
            // Only where sorting in place is allowed must the prepared solves do without new
            // memory. Otherwise they may still allocate.
            if (may_sort) vok_core_test_fail_allocations_after(0);
            for (const Descr& descr : {unit, stored}) check_solve(a, operation, descr, layout, VOK_SPARSE_SUCCESS);
            vok_core_test_fail_allocations_after(0);
            std::vector<double> y(24, 1);
            // The plain diagonal isn't what was prepared, so this solve needs memory. It is given
            // one array as both operands, and the failure has to leave that array as it was.
            EXPECT_EQ(api::trsm(as<double>, operation, 1, a.get(), {VOK_SPARSE_DIAGONAL, 0, VOK_SPARSE_NON_UNIT},
                                layout, y.data(), 1, 24, y.data(), 24),
                      VOK_SPARSE_NO_MEMORY);
            // Allocations must work again before the next round, which builds and optimizes
            // another matrix.
            vok_core_test_fail_allocations_after(-1);
            EXPECT_EQ(y, std::vector<double>(24, 1));
            EXPECT_EQ(a.indices, before);
        }
}

TEST(SparseTrsmBlocks, MovedEntriesEndWhatWasPrepared)
{
    const Descr lower{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    // Three arrays whose first row starts behind the first block.
    Stored<double, i32> a({sparse::bsr, 0, 2}, 6, 6, band(6, 6, {-2, 0, 1}), 6);
    // One block of 2 x 2 goes in front: an impossible column and four NaN. With all starts moved
    // up by one, no row owns it, and code that counts from the front of the arrays instead of the
    // first start would run into it.
    a.indices.insert(a.indices.begin(), -99);
    a.values.insert(a.values.begin(), 4, nan_value<double>());
    for (i32& start : a.starts) ++start;
    // Has to follow the insertions, since these can move the vectors' memory.
    ASSERT_EQ(api::set_bsr_data_arrays(as<double>, a.get(), 0, 0, 0, 0, &a.starts[0], &a.starts[1], a.indices.data(),
                                       a.values.data()),
              VOK_SPARSE_SUCCESS);
    ASSERT_EQ(api::set_trsm_hint(a.get(), 10, lower, VOK_SPARSE_ROW_MAJOR, 5, 100), VOK_SPARSE_SUCCESS);
    ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
    ASSERT_TRUE(a.get()->trsm_hints->stored_entry);
    check_solve(a, 10, lower, VOK_SPARSE_ROW_MAJOR, VOK_SPARSE_SUCCESS);
    // The solve after the copy must be as right as the one before, whatever became of the prepared
    // state.
    ASSERT_EQ(api::copy_sparse_matrix(a.get()), VOK_SPARSE_SUCCESS);
    check_solve(a, 10, lower, VOK_SPARSE_ROW_MAJOR, VOK_SPARSE_SUCCESS);
}

// The block-diagonal solve exists only as long as it is prepared, and the second hint has the blocks sorted.
TEST(SparseTrsmBlocks, SortingForOneHintKeepsWhatAnotherPrepared)
{
    constexpr i32 layout = VOK_SPARSE_COLUMN_MAJOR;
    const Descr blocks{VOK_SPARSE_BLOCK_DIAGONAL, 0, VOK_SPARSE_NON_UNIT};
    const Stored<double, i32> a({sparse::bsr, 0, 4}, 6, 6, untidy(6, 6, false), 6);
    // Optimized on its own first, so that the solves are announced to a handle that has already
    // been through `optimize`.
    ASSERT_EQ(api::set_lu_smoother_hint(a.get(), 10, general, 100), VOK_SPARSE_SUCCESS);
    ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
    for (const i32 operation : {10, 11})
        ASSERT_EQ(api::set_trsm_hint(a.get(), operation, blocks, layout, 5, 100), VOK_SPARSE_SUCCESS);
    ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
    // Had the work for one operation dropped that of the other, the solve would be refused as not
    // supported instead of giving a wrong result.
    for (const i32 operation : {10, 11}) check_solve(a, operation, blocks, layout, VOK_SPARSE_SUCCESS);
}

TEST(SparseTrsmRefusals, InTheirOrder)
{
    const Stored<double, i32> wide({}, 2, 3, untidy(2, 3));
    const Descr lower{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    double y[3] = {};
    // Each call still has faults that the one before had, and the status shows which is noticed
    // first: the null pointer, then the zero columns, then the general type, and last the 2 x 3
    // shape.
    EXPECT_EQ(api::trsm(as<double>, 9, 1, wide.get(), lower, 101, nullptr, 1, 1, y, 1), VOK_SPARSE_NOT_INITIALISED);
    EXPECT_EQ(api::trsm(as<double>, 10, 1, wide.get(), general, 101, y, 0, 1, y, 1), VOK_SPARSE_INVALID_VALUE);
    EXPECT_EQ(api::trsm(as<double>, 10, 1, wide.get(), general, 101, y, 1, 1, y, 1), VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(api::trsm(as<double>, 10, 1, wide.get(), lower, 101, y, 1, 1, y, 1), VOK_SPARSE_INVALID_VALUE);
}

TEST(SparseTrsmRefusals, LinesThatOverlap)
{
    const Descr lower{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
    for (const Storage& storage : {Storage{sparse::csr}, {sparse::bsr, 0, 2}, {sparse::bsr, 1, 2, true}})
        for (const i32 layout : layouts) {
            // Blocks are solved only in the layout that belongs to their base, as in `status_of`;
            // the other would be refused for that reason and hide the one tested here.
            if (storage.format != sparse::csr && (storage.base == 1) != (layout == VOK_SPARSE_COLUMN_MAJOR)) continue;
            const Stored<double, i32> a(storage, 4, 4, untidy(4, 4, false), 6);
            Operand<double> x(a.rows, 3, layout), y = x;
            const auto call = [&](i64 ldx, i64 ldy) {
                return api::trsm(as<double>, 10, 1, a.get(), lower, layout, x.data(), 3, i32(ldx), y.data(), i32(ldy));
            };
            // One less than the least distance makes neighbouring lines share an element. This
            // needs operands without padding, so no extra is passed for them above.
            EXPECT_EQ(call(x.ld - 1, y.ld), VOK_SPARSE_INVALID_VALUE);
            EXPECT_EQ(call(x.ld, y.ld - 1), VOK_SPARSE_INVALID_VALUE);
            EXPECT_EQ(y.values, x.values);
            // With the full distances the same call succeeds, so it was the distances that had it
            // refused.
            EXPECT_EQ(call(x.ld, y.ld), VOK_SPARSE_SUCCESS);
        }
}

}  // namespace
}  // namespace vok::test
