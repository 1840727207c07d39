// The entry of the cluster solver: all ranks check a call together, and then take it down the path of its analysis.
#include <vok/cluster_solver.h>

#include <memory>

#include "layer/cluster_solver/central/central_path.hpp"
#include "layer/cluster_solver/check.hpp"
#include "layer/solver/analysis/matrix_faults.hpp"

namespace vok::cluster {
namespace {

namespace status = solver::status;
using solver::Call, solver::Refusal, solver::require_pointer;

// Only this value of iparm[VOK_PDS_ORDERING] leads to the spread path by itself. fingerprint()
// therefore compares just whether a rank has it, not which ordering it names otherwise.
constexpr i64 spread_ordering = 5;
constexpr i64 largest_schur_mode = 2;  // the complement is the root's array, never compressed rows

// Any one of the three settings is enough. It has to be asked of settled parameters: in later
// phases they carry the ordering of the analysis, so the answer doesn't follow what the caller now
// passes.
template <class I> bool is_spread(const solver::Parameters<I>& iparm)
{
    return iparm[VOK_PDS_ORDERING] == spread_ordering || solver::asks_for_marks(iparm) ||
           iparm[VOK_PDS_OUT_OF_CORE] != 0;
}

template <class T, class I> std::unique_ptr<Path<I>> make_path(const solver::Parameters<I>& iparm)
{
    if (is_spread(iparm)) return make_spread_path<T, I>();
    return std::make_unique<CentralPath<T, I>>();
}

// Serves one call on one rank and keeps references to the call and its ranks, which must outlive
// it. The checks fill request_ step by step, and path_ stays null until find_path() finds an
// earlier analysis or analyse() completes a new one.
template <class I> class Entry {
public:
    Entry(const Call<I>& call, const Communicator& ranks) : call_(call), ranks_(ranks), request_{call, {}, {}, {}} {}

    void run()
    {
        // With n = 0 neither parameters nor rows are settled, so request_ keeps its initial values
        // beyond the phases.
        check([&] {
            request_.phases = phases_of(call_);
            *call_.n == 0 ? require_no_analysis(call_, request_.phases) : check_call();
        });
        // The array has the same length on all ranks, so this broadcast matches even where their
        // arguments differ. If nrhs is 2 on rank 0 and 3 on rank 1 in a solve, rank 1 refuses
        // below and the others leave with it.
        const auto own = fingerprint(), roots = ranks_.broadcast_value(own);
        check([&] {
            for (size_t i = 0; i < own.size(); ++i)
                if (own[i].number != roots[i].number) throw Refusal(own[i].name, " isn't the same as on rank 0");
        });
        // The fingerprint holds n, so all ranks take this branch or none does. Each calls the
        // ordinary solver for itself, and require() turns a failure on one into a failure on all.
        if (*call_.n == 0) return ranks_.require(solver::enter(call_));
        ranks_.require(solver::blocks_can_be_counted(*call_.n, request_.iparm) ? status::ok : status::no_memory);

        // Stays true unless path_->factor() returns, so below it also tells of a failure in an
        // earlier step, such as the analysis.
        bool factor_is_due = request_.phases.factor;
        // Failures are caught here rather than passed on, because share_results() has to run on
        // all ranks first. This relies on every step leaving by an exception on all ranks or on
        // none; otherwise some would wait in that broadcast.
        const i32 error = status_of_failures([&] {
            if (request_.layout() != layout::on_root) check_cover();
            if (request_.phases.analyse) analyse();
            if (request_.phases.factor) {
                path_->factor(request_);
                factor_is_due = false;
            }
            if (request_.phases.solve) path_->solve(request_);
        });
        // A factorization that fails loses the old factor, also if memory ran out before a path came to touch it.
        if (path_ && factor_is_due && error == status::no_memory) path_->drop_factor(*call_.mnum);
        share_results();
        if (error != status::ok) throw Failure{error, 0, false};
    }

private:
    void check(FunctionRef<void()> checks) const { check_together(ranks_, call_.prints(), checks); }

    // The order matters: the parameters take over values from the path, the rows depend on the
    // settled layout, and the last two checks depend on the rows. This all runs inside check(), so
    // none of it may send messages; check_cover(), which does, comes later.
    void check_call()
    {
        find_path();
        settle_parameters();
        settle_rows();
        check_matrix();
        check_vectors();
    }

    void find_path()
    {
        if (request_.phases.analyse) return;
        // The cast gives null for an empty pt[0] and for a record that isn't a path with this
        // index type. require_analysis() then gets null instead of an analysis.
        path_ = dynamic_cast<Path<I>*>(static_cast<solver::Record*>(call_.pt[0]));
        require_analysis(call_, path_ ? &path_->analysed : nullptr);
        if (path_->ranks.size() != ranks_.size() || path_->ranks.rank() != ranks_.rank())
            throw Refusal("comm has other ranks than for the analysis");
    }

    void settle_parameters()
    {
        solver::Parameters<I> asked;
        std::copy_n(call_.iparm, VOK_PDS_PARAMETER_COUNT, asked.begin());
        asked[VOK_PDS_CHANGED_ROWS] = 0;
        // The most negative number has no positive counterpart, so it is raised by one before its
        // sign is dropped. In 32 bits, -2147483648 becomes 2147483647, while -3 simply becomes 3.
        asked[VOK_PDS_MOST_STEPS] = std::abs(std::max(asked[VOK_PDS_MOST_STEPS], -std::numeric_limits<I>::max()));
        // An earlier analysis wins over whatever the caller passes now, for the ordering here and
        // for the layout below. Without one, the ordering counts only if the caller says that
        // parameters are given.
        if (asked[VOK_PDS_PARAMETERS_GIVEN] == 0 || path_)
            asked[VOK_PDS_ORDERING] = path_ ? path_->analysed.iparm[VOK_PDS_ORDERING] : 0;
        if (path_) asked[VOK_PDS_LAYOUT] = path_->analysed.iparm[VOK_PDS_LAYOUT];
        solver::Parameters<I>& iparm = request_.iparm;
        solver::settle_parameters(asked.data(), *call_.mtype, request_.phases, path_ ? &path_->analysed : nullptr,
                                  iparm);
        solver::require_up_to(largest_schur_mode, VOK_NAMED(iparm[VOK_PDS_SCHUR]));
        // On a spread path, wishes for scaling and matching are dropped, not refused. This has to
        // happen before the fingerprint is taken, which then compares zeros.
        if (is_spread(iparm)) iparm[VOK_PDS_SCALING] = iparm[VOK_PDS_MATCHING] = 0;

        solver::require_up_to(layout::solution_everywhere, VOK_NAMED(iparm[VOK_PDS_LAYOUT]));
        const i64 where = request_.layout(), solve = request_.phases.solve;
        if (where == layout::on_root) return;
        if (iparm[VOK_PDS_PARTIAL_SOLVE] != 0 || (solve != 0 && solve != 33))
            throw Refusal("partial solves and the phases 331 to 333 need iparm[VOK_PDS_LAYOUT] = 0");
        // The solution can replace b only where both have the same rows on a rank. With the
        // solution everywhere, b has a rank's own rows but x has all n.
        if (solve != 0 && iparm[VOK_PDS_SOLUTION_OVER_B] != 0 && where != layout::own_rows)
            throw Refusal("iparm[VOK_PDS_SOLUTION_OVER_B] needs iparm[VOK_PDS_LAYOUT] = 0 or 2");
    }

    void settle_rows()
    {
        if (request_.layout() == layout::on_root) {
            request_.rows = {0, ranks_.is_root() ? *call_.n : 0};
            return;
        }
        // These come from the caller's own iparm, count from 1 and include the last row. Rows 4 to
        // 6 become the range {3, 6}, and a rank without rows passes a last row one below the
        // first, such as 1 and 0.
        const i64 first = call_.iparm[VOK_PDS_FIRST_OWN_ROW], last = call_.iparm[VOK_PDS_LAST_OWN_ROW];
        if (last + 1 == first) return;
        if (first < 1 || last > *call_.n || last < first)
            throw Refusal("iparm[VOK_PDS_FIRST_OWN_ROW] and iparm[VOK_PDS_LAST_OWN_ROW] are ", first, " and ", last,
                          ", which is no range of the rows 1 to ", *call_.n);
        request_.rows = {first - 1, last};
    }

    // ia starts with this rank's first own row, while the columns in ja are counted over the whole
    // matrix, which is why check_matrix() compares them with n.
    solver::Pattern<I> own_pattern() const { return {request_.rows.size(), call_.ia, call_.ja, request_.base()}; }
    solver::Numbering numbering() const { return {request_.base(), request_.rows.first}; }

    void check_matrix() const
    {
        const solver::Phases phases = request_.phases;
        if (ranks_.is_root() && phases.analyse && solver::asks_for_marks(request_.iparm))
            solver::require_marks(call_.perm, *call_.n);
        // Past this point the arrays are needed. A rank without rows, or a call that only solves,
        // may pass null for all three.
        if (request_.rows.empty() || !(phases.analyse || phases.factor)) return;
        require_pointer(call_.ia, "ia");
        const solver::Pattern<I> own = own_pattern();
        // The row starts come first, since the number of entries and the walk through the columns
        // rely on them.
        require_starts(own, numbering());
        if (own.entries() == 0) return;
        require_pointer(call_.ja, "ja");
        if (request_.reads_values()) require_pointer(call_.a, "a");
        require_columns(own, *call_.n, numbering());
    }

    void check_vectors() const
    {
        if (ranks_.is_root() && request_.phases.factor && request_.iparm[VOK_PDS_SCHUR] != 0)
            solver::require_place_for_schur(call_.x);
        if (!request_.phases.solve || *call_.nrhs == 0) return;
        const bool has_b = !request_.rows.empty();
        // With own rows, x is needed exactly where b is. Otherwise rank 0 needs it, even without
        // rows of its own, and the other ranks only if the solution goes everywhere.
        const bool has_x = request_.layout() == layout::own_rows
                               ? has_b
                               : ranks_.is_root() || request_.layout() == layout::solution_everywhere;
        if (has_b) require_pointer(call_.b, "b");
        if (has_x) require_pointer(call_.x, "x");
        if (has_b && has_x) solver::require_two_arrays(call_.b, call_.x);
    }

    // All that decides which messages are sent: ranks that differ in it would wait for each other.
    auto fingerprint() const
    {
        // Where only a yes or no matters, the entry is reduced to that, so ranks may pass -1 and
        // -2 for VOK_PDS_BACKWARD_ERROR. nrhs counts only in a solve.
        const solver::Parameters<I>& iparm = request_.iparm;
        return std::to_array<solver::NamedNumber>(
            {{"phase", *call_.phase},
             {"mtype", *call_.mtype},
             {"n", *call_.n},
             {"mnum", *call_.mnum},
             {"nrhs", request_.phases.solve ? *call_.nrhs : 0},
             {"iparm[VOK_PDS_PARAMETERS_GIVEN]", iparm[VOK_PDS_PARAMETERS_GIVEN] != 0},
             {"iparm[VOK_PDS_ORDERING]", iparm[VOK_PDS_ORDERING] == spread_ordering},
             {"iparm[VOK_PDS_SOLUTION_OVER_B]", iparm[VOK_PDS_SOLUTION_OVER_B] != 0},
             VOK_NAMED(iparm[VOK_PDS_MOST_STEPS]),
             VOK_NAMED(iparm[VOK_PDS_TOLERANCE]),
             VOK_NAMED(iparm[VOK_PDS_SMALL_PIVOTS]),
             VOK_NAMED(iparm[VOK_PDS_SCALING]),
             VOK_NAMED(iparm[VOK_PDS_TRANSPOSITION]),
             VOK_NAMED(iparm[VOK_PDS_MATCHING]),
             VOK_NAMED(iparm[VOK_PDS_PIVOTING]),
             {"iparm[VOK_PDS_BACKWARD_ERROR]", iparm[VOK_PDS_BACKWARD_ERROR] < 0},
             VOK_NAMED(iparm[VOK_PDS_SINGLE_PRECISION]),
             VOK_NAMED(iparm[VOK_PDS_PARTIAL_SOLVE]),
             {"iparm[VOK_PDS_ZERO_BASED]", request_.base() == 0},
             VOK_NAMED(iparm[VOK_PDS_SCHUR]),
             VOK_NAMED(iparm[VOK_PDS_BLOCKS]),
             VOK_NAMED(iparm[VOK_PDS_LAYOUT]),
             {"iparm[VOK_PDS_OUT_OF_CORE]", iparm[VOK_PDS_OUT_OF_CORE] != 0}});
    }

    void check_cover() const
    {
        Array<Range> ranges;
        ranks_.together([&] { ranges.resize(ranks_.size()); });
        ranks_.all_gather(request_.rows, ranges.data());
        // Ranges may overlap. Sorted by their first row, they extend the covered rows until one
        // starts beyond them, and then no later one can close the gap. For n = 10, {0, 4}, {3, 6}
        // and {8, 10} give 4, then 6, and the refusal names row 7.
        std::ranges::sort(ranges, {}, &Range::first);
        i64 covered = 0;
        for (const Range range : ranges)
            if (range.first <= covered) covered = std::max(covered, range.end);
        check([&] {
            if (covered < *call_.n)
                throw Refusal("row ", covered + 1,
                              ", counted from 1, is between iparm[VOK_PDS_FIRST_OWN_ROW] and "
                              "iparm[VOK_PDS_LAST_OWN_ROW] on no rank");
        });
    }

    // What was behind `pt` stays until the new analysis is complete, and if the values are going to be refused.
    void analyse()
    {
        std::unique_ptr<Path<I>> fresh;
        // The values can be checked only here, where their type T is known; the argument of the
        // lambda serves just to pass that type.
        solver::with_value_type(*call_.mtype, request_.iparm[VOK_PDS_SINGLE_PRECISION] == 1, [&]<class T>(T) {
            check([&] {
                if (!request_.rows.empty() && request_.reads_values())
                    require_finite_values(own_pattern(), static_cast<const T*>(call_.a), request_.block(), numbering());
            });
            ranks_.together([&] { fresh = make_path<T, I>(request_.iparm); });
        });
        // The path outlives this call, so it gets a communicator of its own instead of the
        // borrowed one. All ranks make this call together, which is why it stands outside
        // together().
        fresh->ranks = ranks_.split(0);
        fresh->analysed.matrix_type = *call_.mtype;
        fresh->analysed.orig_n = *call_.n;
        fresh->analysed.iparm = request_.iparm;
        fresh->analysed.symbolic.marked = solver::asks_for_marks(request_.iparm);
        fresh->analyse(request_);
        // From here pt owns the path. If anything above throws, fresh is freed and path_ stays
        // null, so run() doesn't drop the factor of the old record.
        solver::replace_record(call_.pt, path_ = fresh.release());
    }

    void share_results() const
    {
        // A fixed array needs no allocation, so nothing can fail on one rank alone before the
        // broadcast. Rank 0's values then replace those in every caller's iparm, after a failure
        // too.
        I results[std::size(results_in_iparm)];
        for (size_t i = 0; i < std::size(results); ++i) results[i] = call_.iparm[results_in_iparm[i]];
        ranks_.broadcast(results, std::size(results));
        for (size_t i = 0; i < std::size(results); ++i) call_.iparm[results_in_iparm[i]] = results[i];
    }

    const Call<I>& call_;
    const Communicator& ranks_;
    Request<I> request_;
    Path<I>* path_ = nullptr;
};

template <class I> i32 enter(const Call<I>& call, const i32* comm)
try {
    // A release uses neither comm nor messages, so it works without a running MPI. A null phase
    // isn't read here but goes on to the checks.
    if (call.phase && *call.phase == VOK_PDS_RELEASE) return solver::release(call.pt);
    // This stands outside status_of_failures(), so a Failure from here reaches the handler below,
    // while those of run() become a status without passing through it.
    const Communicator ranks = Communicator::borrowed(comm);
    return status_of_failures([&] { Entry<I>(call, ranks).run(); });
} catch (const Failure& failure) {
    // Without a communicator, each process speaks for itself.
    if (call.prints()) Refusal("comm isn't a communicator of a running MPI").print();
    return failure.status;
}

}  // namespace
}  // namespace vok::cluster

// The body uses the parameters by name, so each argument list must declare them under these names,
// comm and error included. A caller may pass null for error.
#define ROUTINE(names, result, name, ...)                                                           \
    result VOK_INDEXED_##names(name)(VOK_LIST(VALUES, __VA_ARGS__))                                 \
    {                                                                                               \
        const auto answer = vok::cluster::enter<I>(                                                 \
            {pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x}, comm); \
        if (error) *error = answer;                                                                 \
    }
#define VOK_INDEX_FILE <vok/rows/cluster_entry.inc>
#include <vok/rows/each_index.h>
