/*
 * Checks a step of the LU smoother against the same step worked out from a plain list of matrix
 * entries. A System ties a matrix to separate diagonal blocks, their inverses, a start x and a
 * right-hand side; prepare may hint and optimize the handle, and check_step compares the x that
 * the library overwrites with the formula. Further tests fix when the compact form is built and
 * which calls are refused with x unchanged.
 */
#include "sparse/stored.hpp"

namespace vok::test {
namespace {

constexpr i32 plain = VOK_SPARSE_NON_TRANSPOSE;

template <class P> struct LuSmoother : testing::Test {
};
using RealPairs = testing::Types<Pair<double, i32>, Pair<float, i64>>;
TYPED_TEST_SUITE(LuSmoother, RealPairs);

// A system whose diagonal blocks are triangles with an inverse in closed form, and a step on it by the formula.
template <class T, class I> struct System {
    const Stored<T, I>& a;
    i64 b = a.storage.block;
    std::vector<T> diag = std::vector<T>(size_t(a.rows * b)), inverse = diag;
    std::vector<T> x = random_values<T>(a.cols), rhs = std::vector<T>(size_t(a.rows), T(1));

    explicit System(const Stored<T, I>& matrix) : a(matrix)
    {
        for (i64 row = 0; row < a.rows; ++row) {
            const T size = T(6 * b + row / b % 3);  // times 1 on the diagonal and -1 right of it
            // With b = 4, row 22 lies in block row 5, so size is 24 + 5 % 3 = 26. The triangle is
            // 26 times one with 1 on the diagonal and -1 beside it, whose inverse has 1 at and
            // right of the diagonal, hence 1 / 26 there. Left of the diagonal the zeros from
            // construction remain.
            for (i64 j = row % b; j < b; ++j) {
                diag[size_t(row * b + j)] = j == row % b ? size : j == row % b + 1 ? -size : 0;
                inverse[size_t(row * b + j)] = 1 / size;
            }
        }
    }

    // Entry `row` of the block-diagonal matrix times v.
    T times(const std::vector<T>& blocks, const std::vector<T>& v, i64 row) const
    {
        // Blocks lie by rows, one after another: for b = 4, row 6 starts at 24, past block 0 (16)
        // and two rows of block 1 (8).
        T sum = 0;
        for (i64 j = 0; j < b; ++j) sum += blocks[size_t(row * b + j)] * v[size_t(row - row % b + j)];
        return sum;
    }

    std::vector<T> after_step() const
    {
        std::vector<std::vector<typename Stored<T, I>::Entry>> lines(size_t(a.rows / b));
        std::vector<T> r = rhs, z(r.size()), change(r.size()), result = x;
        // Entries within diagonal blocks are skipped, as diag stands in for them. Those in columns
        // past the square part count in the residual alone, since no unknown is solved for them.
        for (const auto& entry : a.entries)
            if (entry.row / b != entry.column / b) {
                r[size_t(entry.row)] -= entry.value * x[size_t(entry.column)];
                if (entry.column < a.rows) lines[size_t(entry.row / b)].push_back(entry);
            }
        for (i64 row = 0; row < a.rows; ++row) r[size_t(row)] -= times(diag, x, row);
        // Takes the entries on one side of the diagonal, times values already found, off r and
        // then applies the inverse block. So the lower part must run downwards and the upper part
        // upwards, or `to` would still hold zeros.
        const auto solve_line = [&](i64 top, bool lower, std::vector<T>& to) {
            for (const auto& [row, column, value] : lines[size_t(top / b)])
                if ((column < row) == lower) r[size_t(row)] -= value * to[size_t(column)];
            for (i64 row = top; row < top + b; ++row) to[size_t(row)] = times(inverse, r, row);
        };
        for (i64 top = 0; top < a.rows; top += b) solve_line(top, true, z);
        // Replaces r by D z, so that after (L + D) z = r the upward sweep solves (D + U) change =
        // D z, with D from diag.
        for (i64 row = 0; row < a.rows; ++row) r[size_t(row)] = times(diag, z, row);
        for (i64 top = a.rows - b; top >= 0; top -= b) solve_line(top, false, change);
        for (i64 row = 0; row < a.rows; ++row) result[size_t(row)] += change[size_t(row)];
        return result;
    }

    i32 step()
    {
        return api::lu_smoother(as<T>, plain, a.get(), general, diag.data(),
                                a.storage.format == sparse::bsr ? inverse.data() : nullptr, x.data(), rhs.data());
    }

    void check_step()
    {
        // Must come before step(), which overwrites the x that the formula starts from.
        const std::vector<T> want = after_step();
        ASSERT_EQ(step(), VOK_SPARSE_SUCCESS);
        expect_near(x, want, tolerance<T>(60));
    }

    void prepare(I calls) const
    {
        ASSERT_EQ(api::set_lu_smoother_hint(a.get(), plain, general, calls), VOK_SPARSE_SUCCESS);
        ASSERT_EQ(api::optimize(a.get()), VOK_SPARSE_SUCCESS);
    }
};

TYPED_TEST(LuSmoother, AStepFollowsTheFormula)
{
    TYPES;
    using sparse::bsr;
    for (const Storage storage : {Storage{},
                                  {sparse::csr, 1, 1, false, true},
                                  {bsr, 0, 1},
                                  {bsr, 0, 2},
                                  {bsr, 0, 4},
                                  {bsr, 0, 4, false, true},
                                  {bsr, 0, 7}})
        for (const i64 more : {0, 3})
            for (const bool prepared : {false, true}) {
                SCOPED_TRACE(testing::Message() << storage << ", " << more << " more columns, prepared " << prepared);
                const Stored<T, I> a(storage, 11, 11 + more, untidy(11, 11 + more));
                const std::vector<I> columns = a.indices;
                System<T, I> system(a);
                // Prepared blocks of 4 must take their steps without allocating.
                const bool split = prepared && storage.block == 4;
                if (prepared) system.prepare(100);
                if (split) vok_core_test_fail_allocations_after(0);
                for (int twice = 0; twice < 2; ++twice) system.check_step();
                // Lifts the limit for the next case. A failed ASSERT in check_step leaves only
                // that function, so this line is still reached.
                vok_core_test_fail_allocations_after(-1);
                EXPECT_EQ(a.indices, columns);
            }
}

TYPED_TEST(LuSmoother, ThreadsShareTheResidualOfBlocks)
{
    TYPES;
    const Stored<T, I> a({sparse::bsr, 0, 4}, 2000, 2000, scattered(2000, 2000, 0, 6));
    System<T, I> system(a);
    for (const i32 threads : thread_counts) {
        const ThreadCap cap(threads);
        // The first thread count meets an unprepared handle, the later ones a handle prepared in
        // the round before.
        system.check_step();
        system.prepare(100);
    }
}

TEST(LuSmootherCompact, ServesLargeMatricesThatFit)
{
    constexpr i64 n = 150'000;
    // The cases stand on both sides of each limit: 20 calls against 19, n rows against n - 1,
    // offsets of -32767 and +32766 against -32768 and +32767, 253 extra entries in row 0 against
    // 254. A diagonal entry in row 3 rules the compact form out, one in the last row doesn't.
    const struct {
        i64 rows;
        i32 calls;
        Places more;
        bool fits;
    } cases[] = {
        {n, 20, {{n - 1, n - 1}, {n - 40, n + 2}, {n - 40, n - 1}, {40'000, 40'000 - 32767}, {5, 5 + 32766}}, true},
        {n, 20, Places(253, {0, 7}), true},
        {n, 19, {}, false},
        {n - 1, 20, {}, false},
        {n, 20, {{3, 3}}, false},
        {n, 20, {{40'000, 40'000 - 32768}}, false},
        {n, 20, {{5, 5 + 32767}}, false},
        {n, 20, Places(254, {0, 7}), false}};
    for (const auto& [rows, calls, more, fits] : cases) {
        Places places = band(rows, rows + 3, {-1, 2});
        places.insert(places.end(), more.begin(), more.end());
        const Stored<double, i32> a({sparse::csr, 1}, rows, rows + 3, places);
        System<double, i32> system(a);
        system.prepare(calls);
        // The result must follow the formula whether or not the compact form was built.
        EXPECT_EQ(a.get()->lu_smoother_hints->stored_entry != nullptr, fits) << more.size();
        system.check_step();
    }
}

TEST(LuSmootherRefusals, LeaveTheSolution)
{
    using Matrix = Stored<double, i32>;
    const Places places = untidy(2, 2);
    const Matrix rows({}, 2, 2, places), columns({sparse::csc}, 2, 2, places),
        blocks({sparse::bsr, 0, 2}, 2, 2, places), from_one({sparse::bsr, 1, 2, true}, 2, 2, places),
        tall({}, 3, 2, places);
    const Stored<std::complex<double>, i32> complex({}, 2, 2, places);
    const double numbers[8] = {1, 2, 3, 4, 5, 6, 7, 8};
    std::vector<double> x(4, 7);
    const auto call = [&](const auto& a, i32 operation, i32 type, const double* diag, const double* inverse) {
        return api::lu_smoother(as<double>, operation, a.get(), {type, 40, 50}, diag, inverse, x.data(), numbers);
    };
    for (const i32 status : {call(rows, 11, 20, numbers, numbers), call(rows, 10, 21, numbers, numbers),
                             call(rows, 10, 20, nullptr, numbers), call(columns, 10, 20, numbers, numbers),
                             call(blocks, 10, 20, numbers, nullptr), call(from_one, 10, 20, numbers, numbers),
                             call(complex, 10, 20, numbers, numbers)})
        EXPECT_EQ(status, VOK_SPARSE_NOT_SUPPORTED);
    EXPECT_EQ(call(tall, 10, 20, numbers, numbers), VOK_SPARSE_INVALID_VALUE);
    // These blocks weren't prepared, so the step needs memory and must report the failure before
    // it changes x.
    vok_core_test_fail_allocations_after(0);
    EXPECT_EQ(call(blocks, 10, 20, numbers, numbers), VOK_SPARSE_NO_MEMORY);
    vok_core_test_fail_allocations_after(-1);
    EXPECT_EQ(x, std::vector<double>(4, 7));
}

}  // namespace
}  // namespace vok::test
