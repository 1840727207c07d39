// The exported factorization drivers, on structures that factor_problem.hpp works out.
#include <vok/core_lapack.h>
#include <vok/core_service.h>
#include <vok/solver_factor.h>

#include <atomic>
#include <cstring>

#include "core/solver/kernels/panel_kernels.hpp"
#include "core/solver/solve/sweep.hpp"
#include "core/testing.h"
#include "guarded.hpp"
#include "solver/factor_problem.hpp"

namespace vok::test {
namespace {

// Ties a value type and an index type to the exported functions for them, so that the typed tests
// can pick both by one parameter.
template <class V, class Index> struct Drivers;
#define DRIVERS(V, Index, prefix, field)                                           \
    template <> struct Drivers<V, Index> {                                         \
        using T = V;                                                               \
        using I = Index;                                                           \
        static constexpr auto tasks = prefix##blkl_ll_##field;                     \
        static constexpr auto variable_tasks = prefix##blkl_ll_vbsr_##field;       \
        static constexpr auto levels = prefix##blkl_omp_quv_##field;               \
        static constexpr auto variable_levels = prefix##blkl_omp_quv_vbsr_##field; \
    };
// Each value type appears once and each index width twice, which covers both widths without all
// eight pairs.
DRIVERS(float, i64, vok_pds_sp_, real)
DRIVERS(double, i32, vok_pds_lp64_, real)
DRIVERS(std::complex<float>, i32, vok_pds_lp64_sp_, cmplx)
DRIVERS(std::complex<double>, i64, vok_pds_, cmplx)

// One call of a driver: its options, and all that it writes.
template <class T, class I> struct Call {
    using R = Real<T>;
    using D = Drivers<T, I>;

    // Only a reference: the problem has to outlive the call. Changed entries are seen by the next
    // run, but the arrays below keep the sizes they had here.
    const FactorProblem<T, I>& p;
    R threshold = R(1e-6);
    I schur_mode = 0, schur_order = 0, report_diagonals = 0;
    std::vector<I> schedule, ranges;
    // Null tells the driver that the panels hold the entries already.
    const I* l_entry_start = p.l_entry_start.data();

    // Kernels that read past a panel crash at the last one.
    Guarded<T> l_val{std::vector<T>(p.structure().l_size(), nan_value<T>())};
    Guarded<T> u_val{std::vector<T>(p.structure().u_size(), nan_value<T>())};
    // piv2 and order are copies of the members declared just before them, so the sequence matters.
    // done has one place more than there are supernodes.
    std::vector<I> piv = std::vector<I>(p.order), piv2 = piv, done = std::vector<I>(p.supernodes + 1), order = done;
    std::vector<T> schur, a_diagonal = std::vector<T>(p.order, nan_value<T>()), factor_diagonal = a_diagonal;
    // No driver result is expected to be 99, so a count that is never written shows up.
    I error = 99, replaced = 99, positive = 99, negative = 99;

    // The ranges are pairs of first and last supernode, counted from 1. The first pair holds all
    // of them, and 2, 1 is empty.
    explicit Call(const FactorProblem<T, I>& problem) : p(problem), ranges{1, p.supernodes, 2, 1}
    {
        // Supernodes 2, 7, 12 and so on carry a minus sign. The factor must not depend on it,
        // since it is compared with the one by levels, which doesn't read this schedule.
        for (I s = 1; s <= p.supernodes; ++s) schedule.push_back(s % 5 == 2 ? -s : s);
    }

    I by_tasks()
    {
        const Words w = prepare();
        // A negative order counts as empty, and NaN shows the places of the complement that the
        // driver leaves out.
        schur.assign(std::max<I>(schur_order, 0) * std::max<I>(schur_order, 0), nan_value<T>());
        // The drivers for variable blocks take the same arguments and some more at the end, so the
        // long list stands only once.
        const auto call = [&](auto driver, auto... more) {
            driver(nullptr, p.a_column.data(), p.a.data(), nullptr, &p.nodes, &p.supernodes, &w.work, p.row_ptr.data(),
                   p.rows.data(), p.l_ptr.data(), l_val.data(), nullptr, nullptr, nullptr, nullptr, p.link_count.data(),
                   p.link_start.data(), p.sn_of_node.data(), p.sn_first.data(), piv.data(), l_entry_start,
                   p.l_entry_pos.data(), p.entry_source.data(), p.perm.data(), nullptr, nullptr, &error, nullptr,
                   p.u_ptr.data(), u_val.data(), p.u_entry_start.data(), p.u_entry_pos.data(), piv2.data(), &replaced,
                   &threshold, p.scale.data(), &w.pivot_mode, &w.scaled, &negative, &positive, p.entry_row.data(),
                   done.data(), p.link_source.data(), p.link_rows.data(), &w.unsymmetric, &w.factor_mode, &w.sign,
                   &schur_mode, &schur_order, schur.data(), a_diagonal.data(), factor_diagonal.data(),
                   &report_diagonals, &p.block, schedule.data(), more...);
        };
        if (p.variable())
            call(D::variable_tasks, nullptr, p.vb_val.data(), nullptr, p.a_block_start.data(), p.vb_row.data());
        else
            call(D::tasks);
        return error;
    }

    // Runs the driver that follows the ranges and the parents instead of a schedule. It makes its
    // own sequence and leaves it in order.
    I by_levels(I parts = 1, I print = 0)
    {
        const Words w = prepare();
        const auto call = [&](auto driver, auto... more) {
            driver(nullptr, p.a_column.data(), p.a.data(), &parts, &p.nodes, &p.supernodes, &w.work, nullptr,
                   p.row_ptr.data(), p.rows.data(), p.l_ptr.data(), l_val.data(), nullptr, nullptr, nullptr, nullptr,
                   p.link_count.data(), p.link_start.data(), nullptr, p.sn_first.data(), piv.data(), l_entry_start,
                   p.l_entry_pos.data(), p.entry_source.data(), p.perm.data(), nullptr, ranges.data(), &parts, &print,
                   &error, nullptr, p.u_ptr.data(), u_val.data(), p.u_entry_start.data(), p.u_entry_pos.data(),
                   piv2.data(), &replaced, &threshold, p.scale.data(), &w.pivot_mode, &w.scaled, &negative, &positive,
                   p.entry_row.data(), done.data(), nullptr, nullptr, p.link_source.data(), p.link_rows.data(),
                   &w.unsymmetric, &w.factor_mode, &w.sign, order.data(), p.parent.data(), nullptr, nullptr, nullptr,
                   &p.block, more...);
        };
        if (p.variable())
            call(D::variable_levels, p.vb_val.data(), nullptr, p.a_block_start.data(), p.vb_row.data());
        else
            call(D::levels);
        return error;
    }

    // Only a view of the panels and pivots in this call, which must stay alive while it is used.
    solver::Factor<T, I> factor()
    {
        return {p.kind, p.structure(), l_val.data(), u_val.data(), piv.data(), piv2.data()};
    }

    // Compares bytes, not numbers: places that neither driver wrote hold the same NaN and count as
    // equal, while 0 and -0 differ.
    bool has_bits_of(const Call& other) const
    {
        return piv == other.piv && piv2 == other.piv2 && replaced == other.replaced && positive == other.positive &&
               negative == other.negative &&
               std::memcmp(l_val.data(), other.l_val.data(), p.structure().l_size() * sizeof(T)) == 0 &&
               std::memcmp(u_val.data(), other.u_val.data(), p.structure().u_size() * sizeof(T)) == 0;
    }

    void expect_solves()
    {
        const std::vector<T> expected = random_values<T>(p.order, 3);
        std::vector<T> x(p.order), work(p.order);
        // Multiplies by the dense matrix, which has the numbering of the factor, so neither
        // permutation nor scaling is needed around the sweeps.
        for (i64 j = 0; j < p.order; ++j)
            for (i64 i = 0; i < p.order; ++i) x[i] += p.at(i, j) * expected[j];
        const solver::Sweep<T, I> sweep{factor(), false, {x.data(), 1, p.order}, work.data()};
        sweep.forward({0, p.supernodes});
        // Kinds without a D go straight from the forward to the backward sweep.
        if (p.kind.has_d()) sweep.diagonal({0, p.supernodes});
        sweep.backward({0, p.supernodes});
        expect_near(x, expected, tolerance<T>(p.order));
    }

private:
    // The fields are filled by position in prepare(), so their sequence must match the list there.
    struct Words {
        I unsymmetric, factor_mode, sign, pivot_mode, scaled;
        i64 work = 0;
    };
    Words prepare()
    {
        const i64 type = p.recipe.type;
        Words w{p.kind.has_upper(),
                type == VOK_PDS_REAL_DEFINITE || type == VOK_PDS_HERMITIAN_DEFINITE                   ? 0
                : type == VOK_PDS_REAL_SYMMETRIC_PATTERN || type == VOK_PDS_COMPLEX_SYMMETRIC_PATTERN ? 1
                                                                                                      : 2,
                p.kind.hermitian ? -1 : 1, !p.recipe.two_by_two, p.recipe.scaled};
        // The sum over all supernodes of list length times width: a list of 5 with width 2 adds
        // 10.
        for (i64 s = 0; s < p.supernodes; ++s) w.work += p.structure().list(s).size() * p.structure().shape(s).width;
        // On entry done[0] says whether blocks are stored by rows, and on return it is the mark of
        // the first supernode. It has to be set afresh before each run, also when a call is used
        // twice.
        done[0] = p.recipe.storage == Storage::blocks_by_rows;
        return w;
    }
};

// All methods of a value type.
template <class T> std::vector<Recipe> methods()
{
    // The definite kinds, and those with separate factors, appear once; the indefinite and complex
    // symmetric ones also appear without two by two pivots.
    if (!is_complex<T>)
        return {{VOK_PDS_REAL_DEFINITE},
                {VOK_PDS_REAL_INDEFINITE},
                {.type = VOK_PDS_REAL_INDEFINITE, .two_by_two = false},
                {VOK_PDS_REAL_SYMMETRIC_PATTERN},
                {VOK_PDS_REAL_GENERAL}};
    return {{VOK_PDS_HERMITIAN_DEFINITE},
            {VOK_PDS_HERMITIAN_INDEFINITE},
            {.type = VOK_PDS_HERMITIAN_INDEFINITE, .two_by_two = false},
            {VOK_PDS_COMPLEX_SYMMETRIC},
            {.type = VOK_PDS_COMPLEX_SYMMETRIC, .two_by_two = false},
            {VOK_PDS_COMPLEX_SYMMETRIC_PATTERN},
            {VOK_PDS_COMPLEX_GENERAL}};
}

std::string describe(const Recipe& r)
{
    return "type " + std::to_string(r.type) + (r.two_by_two ? "" : " 1x1") + ", storage " +
           std::to_string(int(r.storage));
}

// The negative eigenvalues of a real symmetric or Hermitian matrix, by LAPACK.
template <class T> i64 negative_eigenvalues(std::vector<T> a, i64 n)
{
    std::vector<i64> piv(n);
    std::vector<T> work(64 * n);
    i64 info = 0, negative = 0;
    // The complex branch is for Hermitian matrices only, so callers must leave out complex
    // symmetric ones, which have no signs to count.
    if constexpr (is_complex<T>)
        core::hetrf('L', n, a.data(), n, piv.data(), work.data(), 64 * n, &info);
    else
        core::sytrf('L', n, a.data(), n, piv.data(), work.data(), 64 * n, &info);
    // By Sylvester's law the signs of D are those of the eigenvalues. A negative piv marks a two
    // by two block, which has one eigenvalue of each sign, so it adds one and the loop skips two
    // columns.
    for (i64 k = 0; k < n; k += piv[k] < 0 ? 2 : 1) negative += piv[k] < 0 || std::real(a[k * (n + 1)]) < 0;
    return negative;
}

template <class D> class Factor : public testing::Test {
    // The switch is global. Resetting it here also covers a test that an assertion ended early.
    void TearDown() override { vok_core_test_use_narrow_vectors(0); }
};
using Types = testing::Types<Drivers<float, i64>, Drivers<double, i32>, Drivers<std::complex<float>, i32>,
                             Drivers<std::complex<double>, i64>>;
TYPED_TEST_SUITE(Factor, Types);

// Takes the factor by levels as the reference, checks it by a solve and by LAPACK's signs, and
// then wants the same bits from the tasks at each thread count.
template <class T, class I> void expect_one_factor_by_every_road(const Recipe& recipe)
{
    SCOPED_TRACE(describe(recipe));
    const FactorProblem<T, I> problem(recipe);
    // Signs of pivots mean something only for real symmetric and Hermitian matrices; for the other
    // kinds both counts must be 0.
    const bool has_signs = !problem.kind.has_upper() && recipe.type != VOK_PDS_COMPLEX_SYMMETRIC;
    const i64 negative = has_signs ? negative_eigenvalues(problem.dense, problem.order) : 0;
    // Each vector width gets a reference of its own, as rounding may differ between the two.
    for (const i32 narrow : {0, 1}) {
        vok_core_test_use_narrow_vectors(narrow);
        Call<T, I> first(problem);
        ASSERT_EQ(first.by_levels(), 0);
        first.expect_solves();
        EXPECT_EQ(first.replaced, 0);
        EXPECT_EQ(first.negative, negative);
        EXPECT_EQ(first.positive, has_signs ? problem.order - negative : 0);
        for (const i32 threads : thread_counts) {
            const ThreadCap cap(threads);
            Call<T, I> call(problem);
            ASSERT_EQ(call.by_tasks(), 0);
            EXPECT_TRUE(call.has_bits_of(first)) << threads << " threads";
            // One place of done is spare, so exactly as many marks as supernodes are expected.
            EXPECT_EQ(std::count(call.done.begin(), call.done.end(), 1), problem.supernodes);
        }
    }
}

TYPED_TEST(Factor, EveryMethodAndStorageGivesOneFactorByEveryRoad)
{
    using T = TypeParam::T;
    for (Recipe recipe : methods<T>())
        for (const Storage storage : {Storage::single_rows, Storage::blocks_by_columns, Storage::blocks_by_rows,
                                      Storage::variable_blocks, Storage::variable_with_single_values}) {
            recipe.storage = storage;
            expect_one_factor_by_every_road<T, typename TypeParam::I>(recipe);
        }
}

// Panels wider than the kernels' blocks, and enough work for all threads.
TYPED_TEST(Factor, WidePanels)
{
    using T = TypeParam::T;
    for (Recipe recipe : methods<T>()) {
        recipe.supernodes = {3, 211, 1, 40, 2, 7, 197, 30};
        // Links only 6 of 1000 pairs of nodes, which leaves the 491 nodes sparse between the
        // supernodes.
        recipe.density = 0.006;
        expect_one_factor_by_every_road<T, typename TypeParam::I>(recipe);
    }
}

TYPED_TEST(Factor, ScalesTheEntries)
{
    using T = TypeParam::T;
    // One kind uses the same scales for rows and columns, the other has separate ones. The last
    // true in the recipe turns scaling on.
    for (const i64 type : {is_complex<T> ? VOK_PDS_HERMITIAN_INDEFINITE : VOK_PDS_REAL_INDEFINITE,
                           is_complex<T> ? VOK_PDS_COMPLEX_GENERAL : VOK_PDS_REAL_GENERAL})
        for (const Storage storage : {Storage::single_rows, Storage::variable_blocks})
            expect_one_factor_by_every_road<T, typename TypeParam::I>({type, storage, true, true});
}

// A22 - A21 inv(A11) A12 by rows, from Gaussian elimination with row pivots.
template <class T, class I> std::vector<T> schur_complement(FactorProblem<T, I> p, i64 m)
{
    const i64 n = p.order - m;
    for (i64 k = 0; k < n; ++k) {
        const auto smaller = [](T x, T y) { return std::abs(x) < std::abs(y); };
        // The search ends before row n, so no row of the complement becomes a pivot. Exchanges
        // above it don't change the complement, so the result may be compared with a factor that
        // pivots in another way.
        const i64 pivot = std::max_element(&p.at(k, k), &p.at(n, k), smaller) - &p.at(0, k);
        for (i64 j = k; j < p.order; ++j) std::swap(p.at(k, j), p.at(pivot, j));
        for (i64 j = k + 1; j < p.order; ++j)
            for (i64 i = k + 1; i < p.order; ++i) p.at(i, j) -= p.at(i, k) * p.at(k, j) / p.at(k, k);
    }
    std::vector<T> schur;
    // Row and column come from one counter: with m = 35, k = 36 is row 1, column 1.
    for (i64 k = 0; k < m * m; ++k) schur.push_back(p.at(n + k / m, n + k % m));
    return schur;
}

TYPED_TEST(Factor, SchurComplement)
{
    using T = TypeParam::T;
    using I = TypeParam::I;
    for (Recipe recipe : methods<T>())
        for (const Storage storage : {Storage::single_rows, Storage::variable_blocks}) {
            recipe.storage = storage;
            // These nodes have one row each even among variable blocks, so the complement has 27 +
            // 3 + 5 = 35 rows in both storages.
            recipe.single_rows_at_end = 35;  // the last three supernodes
            SCOPED_TRACE(describe(recipe));
            const FactorProblem<T, I> problem(recipe);
            const std::vector<T> expected = schur_complement(problem, 35);
            for (const I mode : {1, 2}) {
                Call<T, I> call(problem);
                call.schur_mode = mode;
                call.schur_order = 35;
                ASSERT_EQ(call.by_tasks(), 0);
                expect_near(call.schur, expected, tolerance<T>(problem.order));
                // The first supernode of the complement is marked as done only in mode 2, which
                // goes on to factor it. Mode 1 stops there, and a full solve is not possible.
                EXPECT_EQ(call.done[problem.supernodes - 3], mode == 2);
                if (mode == 2) call.expect_solves();
                // Only kinds whose pivots have a sign are counted, and in mode 1 the 35 rows of
                // the complement have no pivots yet.
                if (recipe.type % 2 == 0 && recipe.type != VOK_PDS_COMPLEX_SYMMETRIC) {
                    EXPECT_EQ(call.positive + call.negative, problem.order - (mode == 1 ? 35 : 0));
                }
            }
        }
}

// Rows without any entry, and a row that repeats another: a pivot that is zero only after rounding.
TYPED_TEST(Factor, ReplacesTinyPivots)
{
    using T = TypeParam::T;
    using I = TypeParam::I;
    for (const Recipe& recipe : methods<T>()) {
        // For definite kinds a zero pivot is an error and is not replaced.
        if (recipe.type == VOK_PDS_REAL_DEFINITE || recipe.type == VOK_PDS_HERMITIAN_DEFINITE) continue;
        SCOPED_TRACE(describe(recipe));
        FactorProblem<T, I> problem(recipe);
        const i64 n = problem.order;
        // Empties rows and columns 0 and n - 5 to n - 1, both sides at once, so symmetry survives.
        for (i64 k = 0; k < n; ++k)
            for (const i64 empty : {i64(0), n - 5, n - 4, n - 3, n - 2, n - 1})
                problem.at(k, empty) = problem.at(empty, k) = 0;
        // Fills the last three rows with products, 9/7 in the last corner and 1/7 in the first.
        // The block has rank one: 4/7 - (6/7)(6/7)/(9/7) is zero but for rounding.
        for (i64 k = 0; k < 9; ++k)
            problem.set(n - 1 - k / 3, n - 1 - k % 3, T(Real<T>((1 + k / 3) * (1 + k % 3) / 7.0)));
        problem.make_entries();

        Call<T, I> call(problem);
        call.threshold = Real<T>(1e-5);
        ASSERT_EQ(call.by_tasks(), 0);
        // Rows 0, n - 5 and n - 4 are empty, and the block of rank one yields one true pivot and
        // two tiny ones: 3 + 2 = 5.
        EXPECT_EQ(call.replaced, 5);
        // Row 0 is a supernode by itself and empty, so its pivot is the threshold and nothing
        // else.
        EXPECT_EQ(call.l_val.data()[0], T(call.threshold));
        if (recipe.type < 0) {
            // Replaced pivots count neither as positive nor as negative.
            EXPECT_EQ(call.positive + call.negative, n - 5);
        }
        // With a threshold of 0 there is nothing to put in place of a zero pivot, so both drivers
        // give an error.
        call.threshold = 0;
        EXPECT_EQ(call.by_tasks(), -1);
        EXPECT_EQ(call.by_levels(), -1);
    }
}

using SmallProblem = FactorProblem<double, i32>;
using RealCall = Call<double, i32>;

// Many supernodes that wait for each other.
Recipe long_chain(i64 type) { return {.type = type, .supernodes = std::vector<i64>(150, 3), .density = 0.02}; }

TEST(FactorFailures, NamesTheNodeThatIsNotDefinite)
{
    for (const Storage storage : {Storage::single_rows, Storage::blocks_by_rows, Storage::variable_blocks})
        for (const double wrong : {-1.0, nan_value<double>()}) {
            Recipe recipe = long_chain(VOK_PDS_REAL_DEFINITE);
            recipe.storage = storage;
            SmallProblem problem(recipe);
            // Takes the last row of the node, so in a block the failure comes after good pivots of
            // the same node.
            const i64 node = 100, row = problem.row_of(node + 1) - 1;
            problem.set(row, row, wrong);
            problem.make_entries();
            RealCall call(problem);
            // The error is the node's number in the original matrix: with 450 nodes in reverse,
            // node 100 counted from 0 is number 350. The number of threads must not change it.
            EXPECT_EQ(call.by_levels(), problem.perm[node]);
            for (const i32 threads : thread_counts) {
                const ThreadCap cap(threads);
                EXPECT_EQ(call.by_tasks(), problem.perm[node]);
            }
        }
}

// Atomic because the drivers' threads may call hear() at the same time.
std::atomic<i32> reports, highest_percent, stop_at;

i32 hear(i32, i32 percent, const char* text)
{
    EXPECT_STREQ(text, "Vavoviv: factorization phase");
    ++reports;
    // Raises the maximum without a lock. A failed exchange loads the newer value into seen, and
    // the loop ends once that is no smaller than percent.
    for (i32 seen = highest_percent; seen < percent && !highest_percent.compare_exchange_weak(seen, percent);) {
    }
    // A result other than 0 asks the driver to stop.
    return percent >= stop_at;
}

TEST(FactorFailures, ReportsProgressAndStops)
{
    const SmallProblem problem(long_chain(VOK_PDS_REAL_INDEFINITE));
    vok_serv_set_progress(hear);
    for (const i32 threads : {0, 1, 3, 8})  // 0: by levels
        for (const i32 stop : {101, 30, 0}) {
            const ThreadCap cap(threads);
            reports = highest_percent = 0;
            stop_at = stop;
            RealCall call(problem);
            EXPECT_EQ(threads ? call.by_tasks() : call.by_levels(), stop > 100 ? 0 : -13);
            EXPECT_EQ(highest_percent == 100, stop > 100);
            EXPECT_EQ(call.positive + call.negative == problem.order, stop > 100);
            // Marks are complete even after a stop. Otherwise a thread that waits for a supernode
            // would wait forever.
            EXPECT_EQ(std::count(call.done.begin(), call.done.end(), 1), problem.supernodes);
            if (stop == 0) {
                // Each report asks for a stop here, so a thread gets to make at most one.
                EXPECT_LE(reports, std::max(threads, 1));
            }
        }
    // The callback is global and would be called in later tests.
    vok_serv_set_progress(nullptr);
}

TEST(FactorFailures, WithoutMemoryAllLeave)
{
    const SmallProblem problem(long_chain(VOK_PDS_REAL_GENERAL));
    for (const bool tasks : {false, true})
        for (i64 allowed = 0;; ++allowed) {
            RealCall call(problem);
            vok_core_test_fail_allocations_after(allowed);
            tasks ? call.by_tasks() : call.by_levels();
            // Switched off before anything is checked, as the checks and the solve allocate memory
            // themselves.
            vok_core_test_fail_allocations_after(-1);
            if (call.error == 0) {
                // Success at 0 would mean that the driver allocates nothing and that no failure
                // was tried.
                EXPECT_GT(allowed, 0);
                call.expect_solves();
                break;
            }
            ASSERT_EQ(call.error, -2);
        }
}

TEST(FactorFailures, RefusesWhatWouldHangOrOverrun)
{
    const SmallProblem problem({VOK_PDS_REAL_DEFINITE}), blocks({VOK_PDS_REAL_DEFINITE, Storage::blocks_by_rows});
    RealCall reversed(problem), unplanned(problem), inside_supernode(problem), of_blocks(blocks);
    // Backwards, supernodes come before those that update them, and a single thread would wait for
    // work it has yet to do.
    std::reverse(reversed.schedule.begin(), reversed.schedule.end());
    EXPECT_EQ(reversed.by_tasks(), -1);

    SmallProblem orphans({VOK_PDS_REAL_DEFINITE});
    std::fill(orphans.parent.begin(), orphans.parent.end(), 0);
    // The parents no longer agree with the links: the first supernode hangs below the last but
    // one, and the rest are roots.
    orphans.parent[0] = orphans.link_source.empty() ? 0 : orphans.supernodes - 1;
    EXPECT_EQ(RealCall(orphans).by_levels(), -1);
    // A plan without parts holds no supernode at all.
    EXPECT_EQ(unplanned.by_levels(0), -1);

    inside_supernode.schur_mode = of_blocks.schur_mode = 1;
    // The last supernode has 5 nodes, so an order of 4 would cut through it. With blocks of 3 rows
    // it has 15, and 5 rows don't even end at a block.
    inside_supernode.schur_order = 4;
    of_blocks.schur_order = 5;
    EXPECT_EQ(inside_supernode.by_tasks(), -1);
    EXPECT_EQ(of_blocks.by_tasks(), -1);
}

TEST(FactorLevels, TakesLeavesFirstAndFoldsAnyPlan)
{
    SmallProblem tree({.type = VOK_PDS_REAL_DEFINITE, .supernodes = {1, 1, 1, 1, 1}, .density = 0});
    // Supernodes 1 and 3 are leaves below 2 and 4, which both hang below 5. Density 0 means that
    // there are no links, so the parents can be set by hand.
    tree.parent = {2, 5, 4, 5, 0};
    RealCall call(tree);
    testing::internal::CaptureStdout();
    ASSERT_EQ(call.by_levels(1, 1), 0);
    // The five supernodes are equal in size, so each one adds 20%.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "Factorization: 20% 40% 60% 80% 100%\n");
    // The leaves 1 and 3 come first, with a minus sign, and the spare last place stays 0.
    EXPECT_EQ(call.order, (std::vector<i32>{-1, -3, 2, 4, 5, 0}));
    // Now 5 stands in a range without its children 2 and 4, and it gets a minus sign as well.
    call.ranges = {1, 2, 3, 4, 5, 5, 5, 5};
    ASSERT_EQ(call.by_levels(2), 0);
    EXPECT_EQ(call.order, (std::vector<i32>{-1, -3, 2, 4, -5, 0}));

    const SmallProblem problem({VOK_PDS_REAL_GENERAL});
    RealCall whole(problem), planned(problem);
    // The pair 4, 2 is an empty range. The others cover supernodes 1 to 17 without a gap, and
    // cutting them up must not change a bit of the factor.
    planned.ranges = {1, 3, 4, 2, 4, 9, 10, 12, 13, 14, 15, 17};
    ASSERT_EQ(whole.by_levels(), 0);
    ASSERT_EQ(planned.by_levels(5), 0);
    EXPECT_TRUE(planned.has_bits_of(whole));
}

TEST(FactorLevels, FactorsPanelsThatHoldTheEntriesAlready)
{
    const SmallProblem problem({VOK_PDS_REAL_DEFINITE});
    RealCall call(problem);
    // Writes each place of the panels, with zeros where there is fill, because they start out as
    // NaN.
    for (i64 s = 0; s < problem.supernodes; ++s)
        for (i64 j = 0; j < call.factor().panel(s).width; ++j)
            problem.structure().for_rows(
                problem.structure().list(s), [&, panel = call.factor().panel(s)](i64 i, i64 row) {
                    panel.lower[i + j * panel.height] = problem.at(row, problem.sn_first[s] - 1 + j);
                });
    call.l_entry_start = nullptr;
    ASSERT_EQ(call.by_levels(), 0);
    call.expect_solves();
}

TEST(FactorTasks, ReportsBothDiagonals)
{
    for (const Recipe& recipe : {Recipe{VOK_PDS_REAL_DEFINITE}, Recipe{VOK_PDS_REAL_DEFINITE, Storage::variable_blocks},
                                 Recipe{VOK_PDS_REAL_GENERAL, Storage::blocks_by_rows}}) {
        const SmallProblem problem(recipe);
        RealCall call(problem);
        call.report_diagonals = 1;
        ASSERT_EQ(call.by_tasks(), 0);
        // The product of the pivots is the determinant, as LAPACK's LU has it.
        std::vector<double> lu = problem.dense;
        std::vector<i64> piv(problem.order);
        i64 info = 0;
        core::getrf(problem.order, problem.order, lu.data(), problem.order, piv.data(), &info);
        double ratio = 1;
        for (i64 i = 0; i < problem.order; ++i) {
            EXPECT_EQ(call.a_diagonal[i], problem.at(i, i));
            // Divides pivot by pivot: the two determinants by themselves could overflow.
            ratio *= call.factor_diagonal[i] / lu[i * (problem.order + 1)];
        }
        // Row exchanges flip the sign of a determinant, so only the size is compared.
        EXPECT_NEAR(std::abs(ratio), 1, 1e-12);
    }
}

// Threads may share out the rows below a diagonal block. Few rows of a narrow one take a road of their own.
template <class T> void expect_same_rows_in_any_pieces(solver::Method method)
{
    constexpr i64 below = 11;
    std::mt19937 bits(1);
    const solver::PanelKernels<T>& kernels = solver::panel_kernels<T>();
    // The widths from 1 to 20 with 11 rows below cover diagonal blocks both narrower and wider
    // than the rows beneath them.
    for (i64 width = 1; width <= 20; ++width) {
        const i64 height = width + below;
        std::vector<T> lower(width * height), upper(width * below), scratch(kernels.scratch_size(width));
        for (auto* const values : {&lower, &upper})
            for (T& value : *values) value = T(Real<T>(bits() % 1000) / 1000);
        // The values lie below 1, so adding the width makes the diagonal larger than the rest of
        // its row in the block. This keeps Cholesky possible.
        for (i64 j = 0; j < width; ++j) lower[j * (height + 1)] += T(Real<T>(width));
        std::vector<i32> piv(width), piv2(width);
        const auto panel = [&](std::vector<T>& l, std::vector<T>& u) {
            return solver::Panel<T, i32>{width, height, l.data(), u.data(), piv.data(), piv2.data()};
        };
        solver::PivotCounts counts;
        ASSERT_EQ(kernels.factor_diagonal_block({method}, panel(lower, upper), {}, counts, scratch.data()), 0);
        // Copied after the diagonal block is factored, so both ways start from the same pivots and
        // the same rows.
        std::vector<T> whole_lower = lower, whole_upper = upper;
        kernels.finish_rows({method}, panel(whole_lower, whole_upper), 0, below, scratch.data());
        // The pieces have 1, 2, 3, 4 and again 1 rows, which makes 11.
        for (i64 first = 0, rows = 1; first < below; first += rows, rows = rows % 4 + 1)
            kernels.finish_rows({method}, panel(lower, upper), first, std::min(rows, below - first), scratch.data());
        // Exact equality, since a result that depended on the pieces would change with the number
        // of threads.
        ASSERT_EQ(lower, whole_lower) << "width " << width;
        ASSERT_EQ(upper, whole_upper) << "width " << width;
    }
}

TEST(PanelKernels, GiveTheSameRowsInAnyPieces)
{
    using solver::Method;
    for (const Method method : {Method::cholesky, Method::bunch_kaufman, Method::lu, Method::complete_pivots}) {
        expect_same_rows_in_any_pieces<float>(method);
        expect_same_rows_in_any_pieces<double>(method);
        expect_same_rows_in_any_pieces<std::complex<double>>(method);
    }
}

TEST(DiagonalSystem, CountsUpToTheFirstZeroAndDivides)
{
    const i32 n = 4, nrhs = 2, yes = 1, no = 0, parts = 5;
    // The third entry is a negative zero, which has to count as zero. The 9 in x shows whether
    // anything was written.
    std::vector<double> d{2, -4, -0.0, 0.5}, b{2, 4, 6, 8, 1, 2, 3, 4}, x(8, 9);
    i32 error, positive, negative;
    const auto run = [&](const i32* copy, const i32* solve, const i32* in_parts) {
        vok_pds_lp64_diag_vavoviv(&n, &nrhs, nullptr, nullptr, d.data(), b.data(), x.data(), &error, copy, solve,
                                  in_parts, &positive, &negative);
        return std::tuple(error, positive, negative, x[0], b[0]);
    };
    // The error is the place of the zero, negated: -3. One positive and one negative entry come
    // before it, and neither x nor b is touched.
    EXPECT_EQ(run(&yes, &yes, &parts), std::tuple(-3, 1, 1, 9.0, 2.0));
    d[2] = -3;
    EXPECT_EQ(run(&yes, &no, &parts), std::tuple(0, 2, 2, 9.0, 2.0));
    // Without in_parts nothing is divided, though the signs are counted.
    EXPECT_EQ(run(&no, &yes, &no), std::tuple(0, 2, 2, 9.0, 2.0));
    // Without copy the quotient 2 / 2 = 1 goes to x alone and b keeps its 2.
    EXPECT_EQ(run(&no, &yes, &parts), std::tuple(0, 2, 2, 1.0, 2.0));
    run(&yes, &yes, &parts);
    // With copy the quotients replace b: 2 / 2, 4 / -4, 6 / -3 and 8 / 0.5, then the same for the
    // second right side.
    EXPECT_EQ(b, (std::vector<double>{1, -1, -2, 16, 0.5, -0.5, -1, 8}));
}

TEST(DiagonalSystem, ComplexQuotientsDoNotUnderflow)
{
    const i64 one = 1, zero = 0;
    i64 error = 9;
    for (const i64 conjugated : {0, 1}) {
        // The squared size of d would be 1e-400, which is zero in double precision, so the
        // textbook quotient would fail.
        std::complex<double> d(0, 1e-200), b(1, 0), x;
        vok_pds_c_diag_vavoviv(&one, &one, nullptr, nullptr, &d, &b, &x, &error, &zero, &one, &one, &conjugated);
        EXPECT_EQ(error, 0);
        // 1 / (i e) is -i / e; with the conjugate of d the sign turns.
        EXPECT_DOUBLE_EQ(x.imag(), conjugated ? 1e200 : -1e200);
        // The same in single precision, where the square 1e-60 is zero too.
        std::complex<float> small(0, 1e-30f), c(1, 0), y;
        vok_pds_sp_c_diag_vavoviv(&one, &one, nullptr, nullptr, &small, &c, &y, &error, &zero, &one, &one, &conjugated);
        EXPECT_FLOAT_EQ(y.imag(), conjugated ? 1e30f : -1e30f);
    }
}

}  // namespace
}  // namespace vok::test
