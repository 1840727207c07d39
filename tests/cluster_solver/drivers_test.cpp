// The exported steps of the cluster solver whose analysis lies on the root.
#include <vok/cluster_drivers.h>

#include "cluster_solver/caller.hpp"
#include "solver/factor_problem.hpp"

namespace vok::test {
namespace {

bool is_root() { return own_rank() == 0; }

// The entries of a whole matrix from 1, by their places in scalars; blocks lie by columns.
std::map<std::pair<i64, i64>, Number> entries_of(i64 n, i64 k, const i64* ia, const i64* ja, const Number* a)
{
    // For k = 2, the number i = 1 of a block in row 3 and column ja = 5 lies at row 3 * 2 + 1 = 7
    // and column 4 * 2 + 0 = 8. A place that comes twice makes emplace() return false and the test
    // fail, so duplicates must have been added up.
    std::map<std::pair<i64, i64>, Number> entries;
    for (i64 row = 0; row < n; ++row)
        for (i64 p = ia[row] - 1; p < ia[row + 1] - 1; ++p)
            for (i64 i = 0; i < k * k; ++i)
                EXPECT_TRUE(
                    entries.emplace(std::pair(row * k + i % k, (ja[p] - 1) * k + i / k), a[p * k * k + i]).second);
    return entries;
}

TEST(ClusterDrivers, AssembleTheMatrixAndMoveVectors)
{
    // Every third turn counts from 1. As the block size alternates with each turn, both sizes meet
    // both bases: turn 0 has block 1 and turn 3 has block 2.
    int turn = 0;
    for (const Cut cut : {Cut::in_order, Cut::reversed, Cut::overlapping, Cut::copies, Cut::none_on_root})
        for (const i64 block : {1, 2}) {
            SCOPED_TRACE(testing::Message() << "cut " << int(cut) << ", block " << block);
            const System system(matrix_on(VOK_PDS_COMPLEX_GENERAL, 23, random_edges(23, 60), block), 2);
            ClusterCaller c;
            c.cut = cut;
            c.iparm[VOK_PDS_LAYOUT] = 2;
            c.iparm[VOK_PDS_BLOCKS] = block;
            c.iparm[VOK_PDS_ZERO_BASED] = turn++ % 3 != 0;
            // The matrix has to be passed first, because passing the right-hand sides uses the n
            // it sets. A row that several ranks hold is divided among them, so only the sum over
            // the ranks is the system.
            c.pass(system.a);
            c.pass(system.b);
            i64 *ia = nullptr, *ja = nullptr, status = 9;
            void *a = nullptr, *b = nullptr;
            vok_pds_assemble_csr_full(nullptr, &c.n, &c.mtype, c.iparm.data(), c.ia.data(), c.ja.data(), c.a.data(),
                                      &ia, &ja, &a, nullptr, nullptr, nullptr, nullptr, world(), &status);
            EXPECT_EQ(status, 0);
            vok_pds_assemble_rhs_full(nullptr, &c.n, &c.nrhs, &c.mtype, c.iparm.data(), nullptr, c.b.data(), &b,
                                      world(), &status);
            EXPECT_EQ(status, 0);
            // Only the root may receive arrays; on the other ranks the pointers must still be
            // null.
            EXPECT_EQ(ia && b, is_root());
            if (ia && b) {
                // The assembled matrix counts from 1, also where the caller's arrays count from 0.
                auto entries = entries_of(c.n, block, ia, ja, static_cast<Number*>(a));
                // Subtracting leaves nothing but rounding where the two agree. A place missing
                // from the assembled matrix is created here as zero and ends as minus its value,
                // and a surplus entry keeps its own value, so the bound below catches both.
                for (i64 i = 0; i < system.a.n(); ++i)
                    for (const auto& [j, value] : system.a.rows[i]) entries[{i, j}] -= value;
                for (const auto& [place, rest] : entries) EXPECT_LE(std::abs(rest), 1e-14);
                EXPECT_LE(
                    largest_difference({static_cast<Number*>(b), static_cast<Number*>(b) + system.b.size()}, system.b),
                    1e-13);
            }
            vok_pds_distr_sol(nullptr, &c.n, &c.nrhs, &c.mtype, c.iparm.data(), is_root() ? system.x.data() : nullptr,
                              c.x.data(), world(), &status);
            // Values are only moved and not computed with, so the difference must be exactly zero.
            // In layout 2 each rank compares just the rows it holds.
            EXPECT_EQ(c.distance_from(system.x), 0);
            // The arrays were allocated by the library and are handed back through its own release
            // function.
            for (void* array : {(void*)ia, (void*)ja, a, b}) vok_serv_free(array);
        }
}

TEST(ClusterDrivers, AssemblyReportsGapsAndWhoHasNoMemory)
{
    // Each rank holds one row, its rank number plus one, with a single entry in column 1. Nobody
    // holds row n, which is the gap the first call must report.
    const i32 n = rank_count() + 1, type = VOK_PDS_REAL_GENERAL, ia[] = {1, 2}, ja = 1;
    const float a = 1;
    i32 iparm[64] = {}, status, *whole_ia = nullptr, *whole_ja = nullptr;
    void* whole_a = nullptr;
    iparm[VOK_PDS_FIRST_OWN_ROW] = iparm[VOK_PDS_LAST_OWN_ROW] = own_rank() + 1;
    const auto assemble = [&] {
        vok_pds_lp64_sp_assemble_csr_full(nullptr, &n, &type, iparm, ia, &ja, &a, &whole_ia, &whole_ja, &whole_a,
                                          nullptr, nullptr, nullptr, nullptr, world(), &status);
        return status;
    };
    EXPECT_EQ(assemble(), VOK_PDS_BAD_ARGUMENT);
    if (own_rank() < 2) vok_core_test_fail_allocations_after(0);
    // A rank without memory gets the number of such ranks, which is 1 if there is only one rank
    // and otherwise 2. The ranks that had memory get -2. The gap is still there, but the lack of
    // memory is what must be reported.
    EXPECT_EQ(assemble(), own_rank() < 2 ? std::min(rank_count(), 2) : -2);
    vok_core_test_fail_allocations_after(-1);
    EXPECT_EQ(whole_ia, nullptr);
}

// The expected counts can be written down because the factor is a full band. The pattern is
// scrambled by a permutation, which the driver must undo to find them.
TEST(ClusterDrivers, CountTheFactor)
{
    // Row j of the permuted pattern is joined to the rows j - 1 and j - 7, which fills the band between them.
    const i32 n = 450, band = 7;
    std::vector<i32> perm(n), invp(n), parent(n), ia{1}, ja, rows(n, -1), columns(n, -1);
    for (i32 j = 0; j < n; ++j) {
        // 11 and 450 have no common factor, so each number from 1 to n comes once. For j = 41, 451
        // % 450 + 1 gives 2.
        perm[j] = 11 * j % n + 1;
        invp[perm[j] - 1] = j + 1;
        // Numbers count from 1, so node j + 1 has the next one as its parent. The tree is a chain,
        // and the last node points to n + 1, which lies outside.
        parent[j] = j + 2;
    }
    // The start of the next row is added after the row's entries are in. Steps to both sides give
    // the whole symmetric pattern, and the columns of a row are not in ascending order.
    for (i32 row = 0; row < n; ++row, ia.push_back(i32(ja.size()) + 1))
        for (const i32 step : {-band, -1, 0, 1, band})
            if (const i32 j = invp[row] - 1 + step; j >= 0 && j < n) ja.push_back(perm[j]);
    // The other ranks know only n and serve the root's call. They must enter here, or the root
    // would wait for them.
    if (!is_root()) return vok_pds_lp64_lnnt_cvavoviv_slave(&n, world());

    i64 entries = -1, expected = 0;
    i32 status = 5;
    vok_pds_lp64_lnnt_cvavoviv(&n, ia.data(), ja.data(), perm.data(), invp.data(), parent.data(), &entries, rows.data(),
                               columns.data(), nullptr, &status, world());
    // Starts at 1 for the diagonal, which the counts by column include and those by row do not.
    std::vector<i32> expected_columns(n, 1);
    for (i32 j = 0; j < n; ++j) {
        // Row 0 has nothing to its left and rows 1 to 6 have only their neighbour. From row 7 on
        // fill makes it seven, so the total is 450 + 6 + 443 * 7 = 3557.
        const i32 length = j >= band ? band : std::min(j, 1);
        for (i32 k = 1; k <= length; ++k) ++expected_columns[j - k];
        expected += length + 1;
        EXPECT_EQ(rows[j], length);
    }
    EXPECT_EQ(columns, expected_columns);
    EXPECT_EQ(entries, expected);
    // Success leaves the status as it was.
    EXPECT_EQ(status, 5);
}

TEST(ClusterDrivers, Multiply)
{
    for (const int type : {VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_COMPLEX_SYMMETRIC, VOK_PDS_COMPLEX_GENERAL})
        for (const i64 n : {2, 40})
            for (const i64 columns : {1, 3, 7}) {
                const System system(random_matrix(type, n, 3 * n), columns);
                SolverCaller c;
                c.pass(system.a);
                // The root needs room for all columns and the others for their share. With 7
                // columns on four ranks that is 7 / 4 + 1 = 2.
                const i64 room = is_root() ? columns : columns == 1 ? 1 : columns / rank_count() + 1;
                Numbers x = is_root() ? system.x : Numbers(n * room), y(n * room, nan_value<Number>());
                i64 error = 9;
                vok_pds_c_amuxy_cvavoviv(&error, &n, &columns, &c.mtype, nullptr, nullptr, c.ia.data(), c.ja.data(),
                                         c.a.data(), x.data(), y.data(), nullptr, world());
                EXPECT_EQ(error, 0);
                // Only the root has a result to compare. Its x must come back unchanged, as the
                // library may not use it as workspace.
                EXPECT_TRUE(!is_root() || (x == system.x && largest_difference(y, system.b) < 1e-13))
                    << type << ", " << columns;
            }
}

// Without a general definition, a pair of types that has no drivers does not compile.
template <class V, class Index> struct Drivers;
// Pastes prefix and field into the exported names, so that the tests can choose a driver by value
// and index type.
#define DRIVERS(V, Index, prefix, field)                                               \
    template <> struct Drivers<V, Index> {                                             \
        using T = V;                                                                   \
        using I = Index;                                                               \
        static constexpr auto factor = prefix##blkl_cvavoviv_##field;                  \
        static constexpr auto factor_variable = prefix##blkl_cvavoviv_vbsr_##field;    \
        static constexpr auto solve = prefix##slv_omp_##field;                         \
        static constexpr auto solve_variable = prefix##slv_omp_vbsr_##field;           \
        static constexpr auto solve_many = prefix##slv_omp_nrhs_##field;               \
        static constexpr auto solve_many_variable = prefix##slv_omp_nrhs_vbsr_##field; \
    };
// Four of the eight pairs are enough to meet each value type once and each index width twice.
DRIVERS(float, i32, vok_pds_lp64_sp_, real)
DRIVERS(double, i64, vok_pds_, real)
DRIVERS(std::complex<float>, i64, vok_pds_sp_, cmplx)
DRIVERS(std::complex<double>, i32, vok_pds_lp64_, cmplx)

// A caller of the factorization and the solves. Only the root passes the arrays of the problem.
template <class T, class I> struct DriverCaller {
    using R = Real<T>;
    using D = Drivers<T, I>;
    static constexpr bool is_single = sizeof(R) == 4;

    // The fields up to value_count are filled by braces in this order. They point into arrays of
    // the problem, which must outlive the caller.
    solver::Factor<T, I> factor;
    solver::Links<I> links;
    solver::EntryMaps<I> maps;
    solver::MatrixValues<T, I> entries;
    solver::TreeTable<I> tree;
    i64 entry_count, value_count;

    // The copy of the factor on a rank other than the root. factorize() has the driver fill it,
    // solve() takes its arrays from it by word, and on the root it stays null.
    void* replica[64] = {};
    std::vector<T> l_val = {}, u_val = {};
    std::vector<I> piv = {}, piv2 = {}, done = {}, marks = {};
    I replaced = -1, positive = -1, negative = -1;

    // The copy is released here, so a caller that has factorized must not be copied: both would
    // release the same arrays. The copy is passed as the handle of the shared-memory solver. Its
    // lp64 entry is used for either index type, which is why the phase is an i32.
    ~DriverCaller()
    {
        const i32 phase = VOK_PDS_RELEASE;
        vok_pds_lp64_vavoviv(replica, 0, 0, 0, &phase, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0);
    }

    // The drivers take these by address. factorize() and solve() unpack them by position, so the
    // order here must match the names there.
    struct Scalars {
        I n, supernodes, leaves, block, unsymmetric, mode, sign, pivot_mode;
    };
    Scalars scalars() const
    {
        using solver::Method;
        const Method method = factor.kind.method;
        return {I(factor.structure.nodes),
                I(factor.structure.supernodes),
                I(tree.leaves),
                I(factor.structure.block),
                factor.kind.has_upper(),
                method == Method::cholesky ? 0
                : method == Method::lu     ? 1
                                           : 2,
                factor.kind.hermitian ? -1 : 1,
                method == Method::diagonal_pivots};
    }

    I factorize()
    {
        const solver::Structure<I>& s = factor.structure;
        const auto [n, supernodes, leaves, block, unsymmetric, mode, sign, pivot_mode] = scalars();
        // The factor starts as NaN, so that the driver cannot rely on the caller to clear it.
        l_val.assign(s.l_size(), nan_value<T>());
        u_val.assign(s.u_size(), nan_value<T>());
        // Zero marks a pivot that was not written; a test counts the zeros left over.
        piv.assign(s.order(), 0);
        piv2 = piv;
        // This array works both ways. Each element goes in as the flag for blocks stored by rows
        // and comes back as 1 for the supernodes the root has factored itself.
        done.assign(supernodes, entries.blocks_by_rows);
        // These are not the real row starts: each element holds the end of the entries, one past
        // the last. Where the entries go is told by the maps.
        const std::vector<I> ia(n + 1, I(entry_count + 1));
        const I silent = 0, one = 1, scaled = entries.scaling != nullptr;
        const R threshold = R(is_single ? 1e-6 : 1e-13);
        // The other ranks pass null for the problem's arrays, so what they need has to reach them
        // through the driver.
        const auto r = [](auto* array) { return is_root() ? array : nullptr; };
        I error = 99;
        const auto call = [&](auto driver, auto... more) {
            driver(is_root() ? nullptr : replica, r(ia.data()), r(entries.column), r(entries.values), 0, &n,
                   &supernodes, 0, 0, r(s.row_ptr), r(s.rows), r(s.l_ptr), r(l_val.data()), 0, 0, 0, 0, r(links.count),
                   r(links.start), 0, r(s.sn_first), r(piv.data()), r(maps.l_start), r(maps.l_pos), r(maps.source),
                   r(entries.perm), 0, r(tree.table), &leaves, &silent, &error, 0, r(s.u_ptr), r(u_val.data()),
                   r(maps.u_start), r(maps.u_pos), r(piv2.data()), &replaced, &threshold, r(entries.scaling),
                   &pivot_mode, &scaled, &negative, &positive, r(maps.row), 0, r(done.data()), 0, 0, 0, r(links.source),
                   r(links.rows), &unsymmetric, &mode, &sign, &one, &block, world(), more...);
        };
        // The drivers for variable blocks take five more arguments, and these follow the
        // communicator.
        if (s.variable())
            call(D::factor_variable, r(s.vb_val), nullptr, r(entries.block_start), r(s.vb_row), &value_count);
        else
            call(D::factor);
        return error;
    }

    Numbers solve(const Numbers& b, I operation, I steps = 0)
    {
        std::vector<T> x;
        for (const Number v : b) x.push_back(value<T>(v.real(), v.imag()));
        const solver::Structure<I>& s = factor.structure;
        const auto [n, supernodes, leaves, block, unsymmetric, mode, sign, pivot_mode] = scalars();
        // The root solves with its own arrays and the others with those of their copy, so
        // factorize() must have run before. Where the root's array is null, the other ranks may
        // still have one.
        const auto own = [&]<class X>(const X* roots, int word) {
            return is_root() ? roots : static_cast<const X*>(replica[word]);
        };
        const I columns = I(x.size() / s.order());
        // A mark is -1 or at least 0 once the driver has set it, so -9 shows a supernode it left
        // out.
        marks.assign(supernodes, -9);
        // Only the root's right-hand sides count, and NaN shows if another rank's values are used.
        if (!is_root()) std::ranges::fill(x, nan_value<T>());
        I error = 99;
        const auto call = [&](auto driver, auto... more) {
            // The optional arguments come in two places: those in `for_one` stand after the pivot
            // mode and those in `more` at the end. The inner lambda runs after the outer call has
            // returned, so it must hold `driver` and `more` by value.
            return [&, driver, more...](auto... for_one) {
                driver(own((i64*)0, VOK_CPDS_LIST_LAYOUT), &n, 0, &columns, 0, &supernodes,
                       own(s.sn_first, VOK_CPDS_SN_FIRST), own(s.row_ptr, VOK_CPDS_ROW_PTR), own(s.rows, VOK_CPDS_ROWS),
                       own(s.l_ptr, VOK_CPDS_L_PTR), own(l_val.data(), VOK_CPDS_L_VAL), own(s.u_ptr, VOK_CPDS_U_PTR),
                       own(u_val.data(), VOK_CPDS_U_VAL), own(piv.data(), VOK_CPDS_PIV),
                       own(piv2.data(), VOK_CPDS_PIV2), x.data(), &pivot_mode, for_one..., &leaves,
                       own(tree.table, VOK_CPDS_TREE), own((I*)0, VOK_CPDS_PARTS), own((I*)0, VOK_CPDS_GROUPS),
                       &unsymmetric, &mode, &sign, &steps, &operation, &block, &error, world(), more...);
            };
        };
        const i64 *vb_val = own(s.vb_val, VOK_CPDS_VB_VAL), *vb_row = own(s.vb_row, VOK_CPDS_VB_ROW);
        // The drivers for one column take an extra array of marks in the middle, which the form
        // for variable blocks gets as null.
        if (columns == 1 && s.variable()) call(D::solve_variable, vb_val, nullptr, vb_row)(nullptr);
        if (columns == 1 && !s.variable()) call(D::solve)(marks.data());
        if (columns > 1 && s.variable()) call(D::solve_many_variable, vb_val, nullptr, vb_row)();
        if (columns > 1 && !s.variable()) call(D::solve_many)();
        EXPECT_EQ(error, 0);
        return {x.begin(), x.end()};
    }

    // `a` is in the factor's order.
    void expect_solves(const SparseMatrix& a)
    {
        for (const I operation : {0, 1, 2}) {
            // Operation 1 has one column and the others two, so both kinds of driver run. The
            // drivers number operations 1 and 2 the other way round than SparseMatrix: (3 - 1) % 3
            // = 2 and (3 - 2) % 3 = 1, while 0 stays 0.
            const System system(a, operation == 1 ? 1 : 2, (3 - operation) % 3);
            // Steps 0 is the whole solve. Steps 1, 2 and 3, each applied to the result of the one
            // before, must give the same.
            const Numbers x = solve(system.b, operation),
                          stepwise = solve(solve(solve(system.b, operation, 1), operation, 2), operation, 3);
            const double rounding = is_single ? 2e-5 : 1e-12;
            EXPECT_TRUE(!is_root() || residual(a, x, system.b, (3 - operation) % 3) < rounding) << operation;
            EXPECT_TRUE(!is_root() || largest_difference(x, stepwise) < rounding) << operation;
        }
    }
};

// With a tree of one leaf, which all ranks share.
template <class T, class I> struct OneLeaf {
    // Must stay declared before `tree`, whose initializer reads the number of supernodes from it.
    FactorProblem<T, I> problem;
    const I tree[4] = {1, problem.supernodes, 2, 1};

    explicit OneLeaf(const Recipe& recipe) : problem(recipe) {}

    // The caller gets pointers into this object and its tree, so the OneLeaf has to live longer.
    // The braces follow the order of the fields of DriverCaller.
    DriverCaller<T, I> caller() const
    {
        const FactorProblem<T, I>& p = problem;
        return {{p.kind, p.structure()},
                {p.link_start.data(), p.link_source.data(), p.link_rows.data(), p.link_count.data()},
                {p.l_entry_start.data(), p.l_entry_pos.data(), p.u_entry_start.data(), p.u_entry_pos.data(),
                 p.entry_source.data(), p.entry_row.data()},
                {p.a.data(), p.recipe.storage == Storage::blocks_by_rows,
                 p.single_values() ? nullptr : p.a_block_start.data(), p.recipe.scaled ? p.scale.data() : nullptr,
                 p.a_column.data(), p.perm.data()},
                {tree, 1},
                std::ssize(p.entry_source),
                std::ssize(p.a)};
    }

    SparseMatrix matrix() const
    {
        const i64 n = problem.order;
        SparseMatrix whole{is_complex<T> ? VOK_PDS_COMPLEX_GENERAL : VOK_PDS_REAL_GENERAL,
                           std::vector<std::map<i64, Number>>(n)};
        // The dense array lies by columns: for n = 5, i = 7 is row 2 of column 1. Both triangles
        // are set, which is why the type is a general one.
        for (i64 i = 0; i < n * n; ++i) whole.set(i % n, i / n, problem.dense[i]);
        return whole;
    }
};

template <class D> class ClusterFactor : public testing::Test {
};
using Types = testing::Types<Drivers<float, i32>, Drivers<double, i64>, Drivers<std::complex<float>, i64>,
                             Drivers<std::complex<double>, i32>>;
TYPED_TEST_SUITE(ClusterFactor, Types);

TYPED_TEST(ClusterFactor, SolvesWithAllMethodsAndStorageForms)
{
    using T = TypeParam::T;
    constexpr i64 definite = is_complex<T> ? VOK_PDS_HERMITIAN_DEFINITE : VOK_PDS_REAL_DEFINITE, indefinite = -definite,
                  symmetric = is_complex<T> ? VOK_PDS_COMPLEX_SYMMETRIC : VOK_PDS_REAL_INDEFINITE,
                  structural = is_complex<T> ? VOK_PDS_COMPLEX_SYMMETRIC_PATTERN : VOK_PDS_REAL_SYMMETRIC_PATTERN,
                  general = is_complex<T> ? VOK_PDS_COMPLEX_GENERAL : VOK_PDS_REAL_GENERAL;
    const Recipe recipes[] = {{definite},
                              {indefinite, Storage::single_rows, true, true},
                              {general, Storage::single_rows, true, true},
                              {symmetric, Storage::blocks_by_rows, false},
                              {structural, Storage::blocks_by_columns},
                              {indefinite, Storage::variable_blocks},
                              {general, Storage::variable_blocks},
                              {symmetric, Storage::variable_with_single_values}};
    for (const Recipe& recipe : recipes) {
        SCOPED_TRACE(testing::Message() << "type " << recipe.type << ", storage " << int(recipe.storage));
        OneLeaf<T, typename TypeParam::I> one_leaf(recipe);
        auto& p = one_leaf.problem;
        auto c = one_leaf.caller();
        EXPECT_EQ(c.factorize(), 0);
        c.expect_solves(one_leaf.matrix());
        const i64 own_supernodes = std::ranges::count(c.done, 1), counted = c.positive + c.negative;
        // A single root does all supernodes. With more ranks it must do some but not all of them,
        // or the work was not shared.
        EXPECT_TRUE(!is_root() || (own_supernodes > 0 && (own_supernodes < p.supernodes) == (rank_count() > 1)));
        // For this type the root counts the signs of all pivots and the others report 0. Both
        // counts start at -1, so a rank whose counts were not set gives -2.
        EXPECT_TRUE(recipe.type != indefinite || counted == (is_root() ? p.order : 0));
        // Cholesky's method is left out because it writes no pivots.
        EXPECT_TRUE(!is_root() || recipe.type == definite || std::ranges::count(c.piv, 0) == 0);
        if (recipe.type != definite) continue;
        // Here each rank counts only the pivots it has computed, so the sum over the ranks is the
        // order.
        EXPECT_EQ(over_ranks(MPI_SUM, counted), p.order);
        // The root's supernodes are the first ones, so its count is the number of rows before the
        // supernode that follows them.
        EXPECT_TRUE(!is_root() || counted == p.row_of(p.sn_first[own_supernodes] - 1));
        // A negative diagonal entry ends Cholesky's method. The error must be the number of that
        // row before the permutation, perm[70], and all ranks must get it. A new caller is made
        // because the entries have been built again.
        p.set(70, 70, -1);
        p.make_entries();
        EXPECT_EQ(one_leaf.caller().factorize(), p.perm[70]);
    }
}

// Cholesky's method has no pivots and ignores the scaling, without which the matrix is definite too.
TEST(ClusterDrivers, OneCopyServesOtherMethodsAndScalings)
{
    const OneLeaf<Number, i32> one_leaf({VOK_PDS_HERMITIAN_DEFINITE, Storage::single_rows, true, true});
    // The same caller stays for all four turns, so the copy on the other ranks was made for one
    // method and must then serve the other.
    auto c = one_leaf.caller();
    for (int turn = 0; turn < 4; ++turn) {
        c.factor.kind = solver::kind_of_type(turn % 2 ? VOK_PDS_HERMITIAN_INDEFINITE : VOK_PDS_HERMITIAN_DEFINITE);
        EXPECT_EQ(c.factorize(), 0);
        // The matrix is definite, so all pivots are positive with either method, whether the ranks
        // count their own or the root counts them all.
        EXPECT_EQ(over_ranks(MPI_SUM, c.positive), one_leaf.problem.order);
        // Cholesky's factor belongs to the entries without the scaling and not to matrix(), so
        // only the other method is checked by solving.
        if (turn % 2) c.expect_solves(one_leaf.matrix());
    }
}

// A tree with more leaves than there are ranks, from the shared-memory solver's analysis.
TEST(ClusterDrivers, FactorAndSolveOnATreeAndKeepTheCopy)
{
    const SparseMatrix a = grid_matrix(VOK_PDS_COMPLEX_SYMMETRIC_PATTERN, 16, 16, 16);
    SolverCaller analysis;
    analysis.iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
    analysis.pass(a);
    ASSERT_EQ(analysis.call(11), 0);
    // A reference into the handle of `analysis`, which has to stay alive and must not analyse
    // again while c uses these arrays.
    const solver::Symbolic<i32>& symbolic = analysis.handle<i32>().symbolic;
    ASSERT_GE(symbolic.leaves, 8);
    DriverCaller<Number, i32> c{{solver::kind_of_type(VOK_PDS_COMPLEX_SYMMETRIC_PATTERN), symbolic.structure()},
                                symbolic.links(),
                                symbolic.entry_maps(),
                                {analysis.a.data()},
                                symbolic.tree(),
                                std::ssize(analysis.a),
                                0};
    // Memory runs short on the last rank, and the factorization has to report this instead of
    // stopping the program.
    EXPECT_GT(starve(
                  rank_count() - 1, [&] { return c.factorize(); }, 5),
              0);
    // Taken to see that the next factorization uses the copied structure again. On the root both
    // pointers are null, so only other ranks test this.
    const void* const rows = c.replica[VOK_CPDS_ROWS];

    SparseMatrix doubled{VOK_PDS_COMPLEX_SYMMETRIC_PATTERN, std::vector<std::map<i64, Number>>(a.n())};
    // The values change in place, so the pointer that c holds remains valid. Had the second
    // factorization kept the old numbers, its solutions would be wrong by a factor of two.
    for (Number& value : analysis.a) value *= 2;
    for (i64 i = 0; i < a.n(); ++i)
        for (const auto& [j, value] : a.rows[i]) doubled.set(symbolic.iperm[i], symbolic.iperm[j], 2.0 * value);
    // The same rows with new values: the numbers must be sent again while the structure stays.
    EXPECT_EQ(c.factorize(), 0);
    EXPECT_EQ(c.replica[VOK_CPDS_ROWS], rows);
    c.expect_solves(doubled);

    // One column goes through the leaves in pairs of supernodes.
    c.solve(right_sides(doubled), 0);
    const solver::Structure<i32> structure = symbolic.structure();
    // The marks of the supernodes in this rank's leaves form one run, from the first mark that is
    // not negative up to the next -1.
    const i64 first = std::ranges::find_if(c.marks, [](i32 mark) { return mark >= 0; }) - c.marks.begin();
    const i64 end = std::find(c.marks.begin() + first, c.marks.end(), -1) - c.marks.begin();
    // Everything outside the run must be -1, which rules out a second run and any -9 left from the
    // start.
    EXPECT_EQ(std::ranges::count(c.marks, -1), symbolic.supernodes - (end - first));
    // Together the ranks must cover at least the supernodes below the top of the tree.
    EXPECT_GE(over_ranks(MPI_SUM, end - first), symbolic.tree().top().first);
    std::vector<i32> expected = c.marks;
    for (i64 s = first; s < end; ++s) {
        // The end of the pair that s belongs to, counted from `first`. For first = 4, supernodes 4
        // and 5 both get 6; in a run of odd length the last one is alone and stops at `end`.
        const i32 beyond = structure.sn_first[std::min(s + 2 - (s - first) % 2, end)];
        expected[s] = 0;
        // Walks back from the supernode's last row while the rows lie beyond the pair. The mark is
        // then the place, counted from 1, of the first such row, or 0 if there is none.
        for (i64 place = structure.row_ptr[s + 1] - 1; structure.rows[place - 1] >= beyond; --place)
            expected[s] = i32(place);
    }
    EXPECT_EQ(c.marks, expected);
}

}  // namespace
}  // namespace vok::test
