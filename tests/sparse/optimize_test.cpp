// Prepared handles when the caller's values change, and when several threads share one.
#include <vok/sparse_eigen.h>

#include <array>
#include <functional>
#include <optional>
#include <thread>

#include "sparse/stored.hpp"
#include "sparse/sweep_systems.hpp"

namespace vok::test {
namespace {

using Matrix = sparse::Handle<i32>;
using Vector = std::vector<double>;

constexpr Descr stored_below{VOK_SPARSE_SYMMETRIC, lower, non_unit}, triangle{VOK_SPARSE_TRIANGULAR, lower, non_unit},
    unit_symmetric{VOK_SPARSE_SYMMETRIC, full, unit}, block_diagonal{VOK_SPARSE_BLOCK_DIAGONAL, 0, non_unit};
constexpr i32 transposed = VOK_SPARSE_TRANSPOSE, by_rows = VOK_SPARSE_ROW_MAJOR, forward = VOK_SPARSE_SOR_FORWARD;
constexpr i32 width = 3;

// CSR with its rows in order or not, of a size that threads gain from; or blocks, for which the smoother keeps copies
// if they are of order 4.
enum class Kind { tidy, untidy, blocks_of_3, blocks_of_4 };

// Relies on the order of the enumerators: a new kind without blocks has to stand before
// blocks_of_3.
constexpr bool has_blocks(Kind kind) { return kind >= Kind::blocks_of_3; }

// Owns a handle together with the caller's arrays behind it. Exactly one of the two optionals is
// filled, and get and values rely on that.
struct Given {
    std::optional<SystemHandle<double, i32>> rows;
    std::optional<Stored<double, i32>> blocks;

    explicit Given(Kind kind)
    {
        if (has_blocks(kind)) {
            const i64 order = kind == Kind::blocks_of_3 ? 3 : 4;
            // smooth builds its diagonal blocks from the same number 400.
            blocks.emplace(Storage{sparse::bsr, 0, order}, 300, 300, untidy(300, 300, false), 400);
            return;
        }
        System system = ragged_grid();
        system.give_values(false);
        rows.emplace(system, kind == Kind::tidy);
    }

    Matrix* get() const { return rows ? rows->get() : blocks->get(); }
    // The caller's own array, which tests change without telling the handle.
    Vector& values() { return rows ? rows->values : blocks->values; }
};

// A hint, and a call that starts from x and leaves its result there.
struct Use {
    const char* name;
    std::function<i32(Matrix*)> announce;
    std::function<i32(Matrix*, Vector& x)> call;
    i32 columns = 1;

    // Tests compare results of separate calls, some of them exactly, so random_values has to
    // return the same numbers each time. Blocks of order 3 with three columns take 300 * 3 * 3 =
    // 2700.
    Vector result(Matrix* a) const
    {
        Vector x = random_values<double>(i64(a->rows) * a->matrix->block_size * columns);
        EXPECT_EQ(call(a, x), 0) << name;
        return x;
    }
    Vector result(const Given& given) const { return result(given.get()); }
};

Use product(const char* name, i32 operation, Descr descr)
{
    return {name, [=](Matrix* a) { return api::set_mv_hint(a, operation, descr, many_calls); },
            [=](Matrix* a, Vector& x) {
                // The input is a temporary copy of x, because x receives the product. The
                // temporary lives until the call has returned.
                return api::mv(as<double>, operation, 1, a, descr, Vector(x).data(), 0, x.data());
            }};
}

Use solve(const char* name, i32 operation)
{
    return {name, [=](Matrix* a) { return api::set_trsv_hint(a, operation, triangle, many_calls); },
            [=](Matrix* a, Vector& x) { return api::trsv(as<double>, operation, 1, a, triangle, x.data(), x.data()); }};
}

Use solve_of_columns(const char* name, Descr descr, i32 layout)
{
    return {name, [=](Matrix* a) { return api::set_trsm_hint(a, as_is, descr, layout, width, many_calls); },
            [=](Matrix* a, Vector& x) {
                // By rows the leading dimension is the number of columns, 3; by columns it is the
                // length of one column, for example 2700 / 3 = 900 for blocks of order 3.
                const i32 ld = layout == by_rows ? width : i32(x.size()) / width;
                return api::trsm(as<double>, as_is, 1, a, descr, layout, x.data(), width, ld, x.data(), ld);
            },
            width};
}

// One smoothing step with a right-hand side of ones. The diagonal blocks are 400 times the
// identity and their inverses 1/400 times it, so the two arrays have to change together.
i32 smooth(Matrix* a, Vector& x)
{
    const size_t order = size_t(a->matrix->block_size);
    Vector diag(x.size() * order, 0.0), inverse = diag;
    for (size_t i = 0; i < x.size(); ++i) {
        // Each scalar row i owns order numbers, and its diagonal is at i % order. With order 3,
        // row 4 gives 4 * 3 + 1 = 13, which is row 1, column 1 of the block that starts at 9.
        diag[i * order + i % order] = 400;
        inverse[i * order + i % order] = 1. / 400;
    }
    return api::lu_smoother(as<double>, as_is, a, general, diag.data(), inverse.data(), x.data(),
                            Vector(x.size(), 1.0).data());
}

// The calls tried for a kind. Their order matters to the first test, which pairs each with its
// successor.
std::vector<Use> uses_of(Kind kind)
{
    if (has_blocks(kind))
        return {product("mv, transposed", transposed, general),
                solve_of_columns("trsm", triangle, by_rows),
                solve_of_columns("trsm, block-diagonal", block_diagonal, VOK_SPARSE_COLUMN_MAJOR),
                {"lu_smoother", [](Matrix* a) { return api::set_lu_smoother_hint(a, as_is, general, many_calls); },
                 smooth}};
    // symgs and symgs_mv share this hint, so preparing either one has to serve both.
    const auto announce_steps = [](Matrix* a) { return api::set_symgs_hint(a, as_is, stored_below, many_calls); };
    return {product("mv", as_is, general),
            product("mv, transposed", transposed, general),
            product("mv, symmetric", as_is, stored_below),
            solve("trsv", as_is),
            solve("trsv, transposed", transposed),
            solve_of_columns("trsm", triangle, by_rows),
            {"mm", [](Matrix* a) { return api::set_mm_hint(a, transposed, general, by_rows, width, many_calls); },
             [](Matrix* a, Vector& x) {
                 return api::mm(as<double>, transposed, 1, a, general, by_rows, Vector(x).data(), width, width, 0,
                                x.data(), width);
             },
             width},
            {"symgs", announce_steps,
             [](Matrix* a, Vector& x) {
                 return api::symgs(as<double>, as_is, a, stored_below, 0.5, Vector(x.size(), 1.0).data(), x.data());
             }},
            {"symgs_mv", announce_steps,
             [](Matrix* a, Vector& x) {
                 // The iterate is a temporary copy and is dropped; the result that gets compared
                 // is the product left in x.
                 return api::symgs_mv(as<double>, as_is, a, stored_below, 0.5, Vector(x.size(), 1.0).data(),
                                      Vector(x).data(), x.data());
             }},
            {"sorv", [](Matrix* a) { return api::set_sorv_hint(a, forward, unit_symmetric, many_calls); },
             [](Matrix* a, Vector& x) {
                 return api::sorv(as<double>, forward, unit_symmetric, a, 1.25, 0.5, x.data(),
                                  Vector(x.size(), 1.0).data());
             }}};
}

void prepare(const Use& use, const Given& given)
{
    ASSERT_EQ(use.announce(given.get()), 0);
    ASSERT_EQ(api::optimize(given.get()), 0);
}

// By more than a common factor, on the diagonal as well.
void change(Vector& values)
{
    // The factors 1, 1.125 and 1.25 take turns, so a result can't be right by mere scaling of an
    // old one.
    for (size_t i = 0; i < values.size(); ++i) values[i] *= 1 + double(i % 3) / 8;
}

// Whether the hint was there before or is the first of its kind.
TEST(Optimize, AnyHintBringsTheNewValues)
{
    const ThreadCap cap(8);
    for (const Kind kind : {Kind::tidy, Kind::untidy, Kind::blocks_of_3, Kind::blocks_of_4}) {
        const std::vector<Use> uses = uses_of(kind);
        for (size_t i = 0; i < uses.size(); ++i)
            for (const size_t later : {i, (i + 1) % uses.size()}) {
                SCOPED_TRACE(testing::Message() << uses[i].name << ", then " << uses[later].name << ", " << int(kind));
                // given is prepared with the old values and again after the change; fresh is
                // prepared once, with the new values, and serves as the reference.
                Given given(kind), fresh(kind);
                prepare(uses[i], given);
                const Vector before = uses[i].result(given);
                change(given.values());
                change(fresh.values());
                prepare(uses[later], given);
                prepare(uses[i], fresh);
                const Vector after = uses[i].result(given);
                // Shows that the change matters to this call, without which the comparison below
                // would prove little.
                EXPECT_TRUE(after != before);
                expect_near(after, uses[i].result(fresh), 1e-12);
            }
    }
}

TEST(Optimize, EveryStepOfATimeLoopFindsTheSameHints)
{
    Given given(Kind::tidy);
    // Works for the kinds without blocks only, since it dereferences given.rows. The names are
    // bound by position, so they follow the order of the members of SystemHandle.
    auto& [starts, ends, columns, values, handle] = *given.rows;
    const std::vector<Use> uses = uses_of(Kind::tidy);
    const auto step = [&] {
        // Hands the handle the same arrays again, as a time loop does after computing new values
        // in place.
        ASSERT_EQ(api::set_csr_data_arrays(as<double>, handle.get(), 0, 0, 1, 0, &starts[0], &starts[1], columns.data(),
                                           values.data()),
                  0);
        for (const Use& use : uses) prepare(use, given);
    };
    // Counts the nodes in all of the handle's hint lists. A repeated hint has to find its old
    // node, or the lists would grow with each step.
    const auto hints = [&] {
        i64 count = 0;
        for (const auto* hint : handle->hint_lists())
            for (; hint; hint = hint->next) ++count;
        return count;
    };
    step();
    const i64 first = hints();
    step();
    EXPECT_EQ(hints(), first);
}

// What an export tells of a handle: sizes and pointers into its arrays, not copies of them. For
// CSR the order stays 1 and the layout 0.
struct Exported {
    i32 base = 0, layout = 0, rows = 0, cols = 0, order = 1, *starts = nullptr, *ends = nullptr, *indices = nullptr;
    double* values = nullptr;

    explicit Exported(Matrix* a)
    {
        EXPECT_EQ(a->format == sparse::bsr
                      ? api::export_bsr(as<double>, a, &base, &layout, &rows, &cols, &order, &starts, &ends, &indices,
                                        &values)
                      : api::export_csr(as<double>, a, &base, &rows, &cols, &starts, &ends, &indices, &values),
                  0);
    }
    // Compares the pointers, not what they point to, so equality means that the handle still uses
    // the same arrays. Contents are compared through entries.
    bool operator==(const Exported&) const = default;

    template <class Visit> void each_entry(const Visit& visit) const
    {
        // k counts from 0 whatever the base, and block k starts at k * order * order. The index is
        // passed by reference with its base still in it, so a visitor can change the pattern in
        // place.
        for (i32 row = 0; row < rows; ++row)
            for (i32 k = starts[row] - base; k < ends[row] - base; ++k)
                visit(row, indices[k], values + k * order * order);
    }

    std::vector<std::pair<i32, double>> entries() const
    {
        std::vector<std::pair<i32, double>> list;
        // Keeps the index and the first number of each block, which is the whole value for CSR.
        each_entry([&](i32, i32 index, const double* block) { list.emplace_back(index, *block); });
        return list;
    }
};

// Neighbouring columns change places, but for the diagonal. So rows that were in order aren't any more.
void give_another_pattern(const Exported& a)
{
    a.each_entry([&](i32 row, i32& index, double*) {
        // column ^ 1 swaps 0 with 1, 2 with 3 and so on, so no two columns of a row become one.
        const i32 column = index - a.base, other = column ^ 1;
        // Pairs that contain the diagonal stay, as does a last column without a partner. In row 4
        // columns 4 and 5 stay while 6 and 7 swap. Both columns of a swapped pair lie on one side
        // of the diagonal, so entries keep their triangle.
        if (column != row && other != row && other < a.cols) index = other + a.base;
    });
}

// Whatever a handle had prepared, and whoever has sorted or copied its arrays since: the next optimize reads those that
// an export tells, and leaves them alone.
TEST(Optimize, ReadsWhatAnExportTells)
{
    const struct {
        const char* name;
        std::function<i32(Matrix*)> call;
    } changes[] = {{"none", [](Matrix*) { return 0; }},
                   {"order", [](Matrix* a) { return api::order(a); }},
                   {"three arrays", [](Matrix* a) { return api::convert_to_3_arrays_in_place(as<double>, a); }},
                   {"own arrays", [](Matrix* a) { return api::copy_sparse_matrix(a); }}};
    const ThreadCap cap(8);
    for (const Kind kind : {Kind::tidy, Kind::untidy, Kind::blocks_of_3, Kind::blocks_of_4})
        for (const auto& [name, call] : changes)
            for (const bool same_pattern : {true, false}) {
                SCOPED_TRACE(testing::Message() << name << ", " << int(kind) << ", same pattern " << same_pattern);
                const std::vector<Use> uses = uses_of(kind);
                const Given given(kind);
                // All hints are set first and met by a single optimize, so the copies for them
                // exist side by side.
                for (const Use& use : uses) ASSERT_EQ(use.announce(given.get()), 0);
                ASSERT_EQ(api::optimize(given.get()), 0);
                // Remembered as a mere address, to see later whether the analysis was kept or made
                // anew.
                const auto* const analysis = sparse::analysis_of<double>(*given.get(), lower);
                ASSERT_EQ(call(given.get()), 0);

                // Taken after the call, which may have sorted the arrays or put others in their
                // place. The changes below go through these pointers.
                const Exported told(given.get());
                if (!same_pattern) give_another_pattern(told);
                told.each_entry([&](i32 row, i32, double* block) {
                    // The factor depends on the row and on the place in the block, and is 1, 1.125
                    // or 1.25.
                    for (i32 i = 0; i < told.order * told.order; ++i) block[i] *= 1 + (row + i) % 3 / 8.;
                });
                const auto entries = told.entries();
                // Copied after the changes but before the second optimize, so it holds the new
                // entries and none of the preparation is its own yet.
                const auto fresh = owned<i32>([&](auto** to) { return api::copy(given.get(), general, to); });
                for (Matrix* a : {given.get(), fresh.get()}) {
                    for (const Use& use : uses) ASSERT_EQ(use.announce(a), 0);
                    ASSERT_EQ(api::optimize(a), 0);
                }
                // The second optimize must neither replace the exported arrays nor alter their
                // contents.
                EXPECT_TRUE(Exported(given.get()) == told && told.entries() == entries);
                const bool kept = analysis == sparse::analysis_of<double>(*given.get(), lower);
                // Keeping the analysis is demanded just for tidy rows with an unchanged pattern.
                // For the other cases either outcome passes, and the results below decide.
                EXPECT_TRUE(kept || kind != Kind::tidy || !same_pattern) << "only the values are new";
                for (const Use& use : uses) {
                    SCOPED_TRACE(use.name);
                    expect_near(use.result(given.get()), use.result(fresh.get()), 1e-12);
                }
            }
}

// After copy_sparse_matrix the caller's arrays may be gone.
TEST(Optimize, ARenewedHintReadsOnlyArraysThatTheHandleStillUses)
{
    const Use use = solve("trsv", as_is);
    Given given(Kind::untidy);
    prepare(use, given);
    const Vector before = use.result(given);
    ASSERT_EQ(api::copy_sparse_matrix(given.get()), 0);
    // Stands for arrays that are gone: a single number read from them would turn up in the result
    // as NaN.
    std::ranges::fill(given.values(), nan_value<double>());
    prepare(use, given);
    // Exact, because neither the numbers nor the way they are prepared have changed.
    EXPECT_EQ(use.result(given), before);
}

// Without a hint, and from the caller's arrays where the handle has a sorted copy. Later products see new values too.
TEST(Optimize, EigenvaluesAreThoseOfTheMoment)
{
    const Descr symmetric{VOK_SPARSE_SYMMETRIC, upper, non_unit};
    for (const bool copied : {false, true})
        for (const bool singular : {false, true}) {
            Given given(Kind::untidy);
            if (copied) prepare(solve("trsv", as_is), given);
            // The largest singular value of the general matrix or the largest eigenvalue of the
            // symmetric one, computed anew on each call.
            const auto largest = [&] {
                std::array<i32, VOK_EV_PARAMETERS> pm{};
                double value = 0, residual = 0;
                i32 found = 0;
                EXPECT_EQ(singular ? vok_sparse_d_svd_i4("L", "R", pm.data(), given.get(), general, 1, &found, &value,
                                                         nullptr, nullptr, &residual)
                                   : vok_sparse_d_ev_i4("L", pm.data(), given.get(), symmetric, 1, &found, &value,
                                                        nullptr, &residual),
                          0);
                return value;
            };
            const double before = largest();
            for (double& value : given.values()) value *= 2;
            // Doubling the matrix doubles both its eigenvalues and its singular values. A solver
            // that still used the first values would return before again.
            EXPECT_NEAR(largest(), 2 * before, 1e-6 * before);
            // A prepared handle isn't asked for products here, since no optimize follows the
            // change of values.
            if (copied) continue;
            const Use multiply = product("mv", as_is, singular ? general : symmetric);
            // Doubled before its first call, so it has never seen the old values, whereas given
            // has been through a solve with them.
            Given fresh(Kind::untidy);
            for (double& value : fresh.values()) value *= 2;
            expect_near(multiply.result(given), multiply.result(fresh), 1e-12);
        }
}

TEST(Optimize, SeveralThreadsUseOneHandle)
{
    const ThreadCap cap(8);
    for (const Kind kind : {Kind::tidy, Kind::blocks_of_3, Kind::blocks_of_4}) {
        const Given alone(kind), shared(kind);
        const std::vector<Use> uses = uses_of(kind);
        std::vector<Vector> expected;
        // Both handles get all the hints and are optimized after each, before any thread starts;
        // the threads only run calls.
        for (const Given* given : {&alone, &shared})
            for (const Use& use : uses) prepare(use, *given);
        // The expected results come from the other handle, so the threads are the first to run
        // calls on the shared one.
        for (const Use& use : uses) expected.push_back(use.result(alone));
        // Declared last, so the threads are joined before the handles, uses and results that they
        // refer to are destroyed.
        std::vector<std::jthread> threads;
        for (size_t thread = 0; thread < 4; ++thread)
            threads.emplace_back([&, thread] {
                const ThreadCap same_cap(8);  // another one might cut the products into other pieces
                // Threads 0 and 1 start with the first use, 2 and 3 with the second, so equal
                // calls and different ones can overlap. Each use comes up about 30 times per
                // thread.
                for (size_t round = thread / 2; round < 30 * uses.size(); ++round) {
                    const size_t which = round % uses.size();
                    // Compared bit for bit, which needs the same cap as when the expected results
                    // were made. A failure ends this thread's loop but not the others.
                    ASSERT_TRUE(uses[which].result(shared) == expected[which]) << uses[which].name;
                }
            });
    }
}

}  // namespace
}  // namespace vok::test
