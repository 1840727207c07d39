// The panel step of the tridiagonal reduction against the core's sequential one.
#include "layer/lapack/latrd.hpp"

#include "core/testing.h"
#include "lapack/eigenvalues.hpp"
#include "layer/lapack/threaded.hpp"

namespace vok::test {
namespace {

// What latrd reads and writes, for one side of a comparison. The matrix is overwritten by its
// reduction, and w has nb columns of n + 1 rows, one more than the matrix. Entries of tau and e
// start as NaN, so that those a partial reduction doesn't reach can be told from computed ones.
// The order must be at least 1.
template <class T> struct Panel {
    std::vector<T> a, tau, w;
    std::vector<Real<T>> e;

    Panel(i64 n, i64 nb, std::vector<T> matrix)
        : a(std::move(matrix)),
          tau(size_t(n), nan_value<T>()),
          w(size_t((n + 1) * nb), T(0)),
          e(size_t(n), std::numeric_limits<Real<T>>::quiet_NaN())
    {
        // A matrix of order n has only n - 1 entries beside the diagonal. The last place is never
        // written and gets a 0, which compares equal and does no harm as a coupling.
        tau.back() = e.back() = 0;
    }
};

// The shared form at a size where the routine itself would use one thread.
template <class T> void reduce_shared(char uplo, i64 n, i64 nb, i64 pieces, Panel<T>& panel)
{
    // The number of pieces is given here and doesn't follow from the order or the threads, so
    // small matrices can test the division of work.
    lapack::PanelWork<T> work(uplo == 'U', n, nb, pieces);
    lapack::reduce_panel(uplo == 'U', n, nb, panel.a.data(), n, panel.e.data(), panel.tau.data(), panel.w.data(), n + 1,
                         work);
}

template <class T> class Latrd : public testing::Test {
protected:
    // Takes copies, as it clears entries on both sides before comparing them.
    static void compare(char uplo, i64 n, i64 nb, Panel<T> ours, Panel<T> expected)
    {
        // Rows of w that no caller reads hold leftovers.
        for (i64 j = 0; j < nb; ++j) {
            // The matrix column that column j of w belongs to. For 'U' the panel is the last nb
            // columns: with n = 67 and nb = 21, j = 0 means column 46, and rows 46 to 66 are
            // cleared. For 'L' rows 0 to j are. Row n isn't cleared, so a write into the spare row
            // would show.
            const i64 column = uplo == 'U' ? n - nb + j : j;
            for (i64 i = 0; i < n; ++i)
                if (uplo == 'U' ? i >= column : i <= column)
                    ours.w[size_t(i + j * (n + 1))] = expected.w[size_t(i + j * (n + 1))] = 0;
        }
        // What the reduction leaves undone is NaN on both sides.
        for (size_t i = 0; i < ours.e.size(); ++i) {
            // Both sides must stop at the same entry. After that the NaNs become 0, because NaN
            // doesn't equal itself; e decides for tau too, as both are set in the same step.
            ASSERT_EQ(std::isnan(ours.e[i]), std::isnan(expected.e[i]));
            if (std::isnan(ours.e[i])) {
                ours.e[i] = expected.e[i] = 0;
                ours.tau[i] = expected.tau[i] = 0;
            }
        }
        const Real<T> allowed = tolerance<T>(20 * n);
        expect_near(ours.e, expected.e, allowed);
        expect_near(ours.tau, expected.tau, allowed);
        expect_near(ours.a, expected.a, allowed);
        expect_near(ours.w, expected.w, allowed);
    }
};
TYPED_TEST_SUITE(Latrd, ValueTypes);

TYPED_TEST(Latrd, AgreesWithTheSequentialStep)
{
    using T = TypeParam;
    // Not divisible by 2, 3 or 8, so the pieces can't all be equal. A width of 0 must leave the
    // matrix as it was.
    const i64 n = 67;
    const auto matrix = hermitian_matrix<T>(n, n);
    for (const i64 pieces : {2, 3, 8})
        for (const char uplo : {'U', 'L'})
            for (const i64 nb : {0, 1, 21}) {
                SCOPED_TRACE(testing::Message() << uplo << " nb " << nb << " pieces " << pieces);
                Panel<T> ours(n, nb, matrix), expected(n, nb, matrix);
                reduce_shared(uplo, n, nb, pieces, ours);
                core::latrd(uplo, n, nb, expected.a.data(), n, expected.e.data(), expected.tau.data(),
                            expected.w.data(), n + 1);
                this->compare(uplo, n, nb, ours, expected);
            }
}

// A panel as wide as the matrix leaves nothing but the tridiagonal form.
TYPED_TEST(Latrd, ReducesAWholeMatrix)
{
    using T = TypeParam;
    for (const i64 n : {1, 2, 50}) {
        const auto matrix = hermitian_matrix<T>(n, n);
        for (const char uplo : {'U', 'L'}) {
            Panel<T> panel(n, n, matrix);
            reduce_shared(uplo, n, n, 8, panel);
            std::vector<Real<T>> d;
            // The diagonal of a Hermitian matrix is real, so for complex types nothing is lost
            // here.
            for (i64 j = 0; j < n; ++j) d.push_back(std::real(panel.a[size_t(j * (n + 1))]));
            // The reduction is a similarity transformation and keeps the eigenvalues, so no
            // reference for the panel itself is needed. It also covers order 1, where e is just
            // the 0 from the constructor.
            expect_near(tridiagonal_eigenvalues(d, panel.e), hermitian_eigenvalues(n, matrix), tolerance<T>(10 * n));
        }
    }
}

TYPED_TEST(Latrd, WorksWithAndWithoutWorkspace)
{
    using T = TypeParam;
    // The order where sharing begins, so that the call below wants a workspace at all.
    const i64 n = lapack::latrd_shared_from<T>, nb = 3;
    const auto matrix = hermitian_matrix<T>(n, n);
    const ThreadCap cap(8);
    Panel<T> expected(n, nb, matrix);
    core::latrd('L', n, nb, expected.a.data(), n, expected.e.data(), expected.tau.data(), expected.w.data(), n + 1);
    // With -1 no allocation is refused, with 0 the very first one is. latrd has no info to report
    // a failure with, so it must reach the same result without the memory.
    for (const i64 allocations : {-1, 0}) {
        Panel<T> ours(n, nb, matrix);
        vok_core_test_fail_allocations_after(allocations);
        // The small letter has to mean the same as the capital one that the core got.
        threaded::latrd('l', n, nb, ours.a.data(), n, ours.e.data(), ours.tau.data(), ours.w.data(), n + 1);
        // Ends the refusals before anything else needs memory.
        vok_core_test_fail_allocations_after(-1);
        this->compare('L', n, nb, ours, expected);
    }
}

}  // namespace
}  // namespace vok::test
