// The entry of the cluster solver: all ranks check a call together, and then take it down the path of its analysis.
#include <vok/cluster_solver.h>

#include <memory>

#include "layer/cluster_solver/central_path.hpp"
#include "layer/solver/analysis/matrix_copy.hpp"

namespace vok::cluster {
namespace {

namespace status = solver::status;
using solver::Call;

constexpr i64 spread_ordering = 5;
constexpr i64 largest_schur_mode = 2;  // the complement is the root's array, never compressed rows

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

template <class I> class Entry {
public:
    Entry(const Call<I>& call, const Communicator& ranks)
        : call(call), ranks(ranks), request{call, phases_of(call), {}, {}}
    {
    }

    void run()
    {
        require(call.pt && request.phases.any() && (*call.n == 0 || is_sound()));
        require(ranks.broadcast_value(fingerprint()) == fingerprint());
        if (*call.n == 0) return ranks.require(solver::enter(call));
        ranks.require(solver::blocks_can_be_counted(*call.n, request.iparm) ? status::ok : status::no_memory);

        bool factor_is_due = request.phases.factor;
        const i32 error = status_of_failures([&] {
            if (request.layout() != layout::on_root) require(every_row_has_a_rank());
            if (request.phases.analyse) analyse();
            if (request.phases.factor) {
                path->factor(request);
                factor_is_due = false;
            }
            if (request.phases.solve) path->solve(request);
        });
        // A factorization that fails loses the old factor, also if memory ran out before a path came to touch it.
        if (path && factor_is_due && error == status::no_memory) path->drop_factor(*call.mnum);
        share_results();
        if (error != status::ok) throw Failure{error, 0, false};
    }

private:
    void require(bool sound) const { ranks.require(sound ? status::ok : status::bad_argument); }

    bool is_sound() { return find_path() && settle_parameters() && settle_rows() && has_matrix() && has_vectors(); }

    bool find_path()
    {
        if (request.phases.analyse) return true;
        path = dynamic_cast<Path<I>*>(static_cast<solver::Record*>(call.pt[0]));
        return path && path->analysed.matrix_type == *call.mtype && path->analysed.orig_n == *call.n &&
               path->ranks.size() == ranks.size() && path->ranks.rank() == ranks.rank();
    }

    bool settle_parameters()
    {
        solver::Parameters<I> asked;
        std::copy_n(call.iparm, VOK_PDS_PARAMETER_COUNT, asked.begin());
        asked[VOK_PDS_CHANGED_ROWS] = 0;
        asked[VOK_PDS_MOST_STEPS] = std::abs(std::max(asked[VOK_PDS_MOST_STEPS], -std::numeric_limits<I>::max()));
        if (asked[VOK_PDS_PARAMETERS_GIVEN] == 0 || path)
            asked[VOK_PDS_ORDERING] = path ? path->analysed.iparm[VOK_PDS_ORDERING] : 0;
        if (path) asked[VOK_PDS_LAYOUT] = path->analysed.iparm[VOK_PDS_LAYOUT];
        solver::Parameters<I>& iparm = request.iparm;
        if (!solver::settle_parameters(asked.data(), *call.mtype, request.phases, path ? &path->analysed : nullptr,
                                       iparm) ||
            iparm[VOK_PDS_SCHUR] > largest_schur_mode)
            return false;
        if (is_spread(iparm)) iparm[VOK_PDS_SCALING] = iparm[VOK_PDS_MATCHING] = 0;

        const i64 where = request.layout(), solve = request.phases.solve;
        if (where == cluster::layout::on_root) return true;
        return where > 0 && where <= cluster::layout::solution_everywhere && iparm[VOK_PDS_PARTIAL_SOLVE] == 0 &&
               (solve == 0 ||
                (solve == 33 && (iparm[VOK_PDS_SOLUTION_OVER_B] == 0 || where == cluster::layout::own_rows)));
    }

    bool settle_rows()
    {
        if (request.layout() == layout::on_root) {
            request.rows = {0, ranks.is_root() ? *call.n : 0};
            return true;
        }
        const i64 first = call.iparm[VOK_PDS_FIRST_OWN_ROW], last = call.iparm[VOK_PDS_LAST_OWN_ROW];
        if (last < first) return last + 1 == first;
        if (first < 1 || last > *call.n) return false;
        request.rows = {first - 1, last};
        return true;
    }

    bool has_matrix() const
    {
        const solver::Phases phases = request.phases;
        if (ranks.is_root() && phases.analyse && solver::asks_for_marks(request.iparm) &&
            !(call.perm && solver::are_marks<I>({call.perm, size_t(*call.n)})))
            return false;
        if (request.rows.empty() || !(phases.analyse || phases.factor)) return true;
        const solver::Pattern<I> own{request.rows.size(), call.ia, call.ja, request.base()};
        if (!call.ia || !starts_ascend(own)) return false;
        if (own.entries() > 0 && (!call.ja || (request.reads_values() && !call.a))) return false;
        return std::all_of(call.ja, call.ja + own.entries(),
                           [&](I column) { return column >= own.base && column - own.base < *call.n; });
    }

    bool has_vectors() const
    {
        if (ranks.is_root() && request.phases.factor && request.iparm[VOK_PDS_SCHUR] != 0 && !call.x) return false;
        if (!request.phases.solve || *call.nrhs == 0) return true;
        const bool has_b = !request.rows.empty();
        const bool has_x = request.layout() == layout::own_rows
                               ? has_b
                               : ranks.is_root() || request.layout() == layout::solution_everywhere;
        return (!has_b || call.b) && (!has_x || call.x) && !(has_b && has_x && call.b == call.x);
    }

    // All that decides which messages are sent: ranks that differ in it would wait for each other.
    auto fingerprint() const
    {
        const solver::Parameters<I>& p = request.iparm;
        return std::to_array<i64>({*call.phase,
                                   *call.mtype,
                                   *call.n,
                                   *call.mnum,
                                   request.phases.solve ? *call.nrhs : 0,
                                   p[VOK_PDS_PARAMETERS_GIVEN] != 0,
                                   p[VOK_PDS_ORDERING] == spread_ordering,
                                   p[VOK_PDS_SOLUTION_OVER_B] != 0,
                                   p[VOK_PDS_MOST_STEPS],
                                   p[VOK_PDS_TOLERANCE],
                                   p[VOK_PDS_SMALL_PIVOTS],
                                   p[VOK_PDS_SCALING],
                                   p[VOK_PDS_TRANSPOSITION],
                                   p[VOK_PDS_MATCHING],
                                   p[VOK_PDS_PIVOTING],
                                   p[VOK_PDS_BACKWARD_ERROR] < 0,
                                   p[VOK_PDS_SINGLE_PRECISION],
                                   p[VOK_PDS_PARTIAL_SOLVE],
                                   p[VOK_PDS_ZERO_BASED] == 1,
                                   p[VOK_PDS_SCHUR],
                                   p[VOK_PDS_BLOCKS],
                                   p[VOK_PDS_LAYOUT],
                                   p[VOK_PDS_OUT_OF_CORE] != 0});
    }

    bool every_row_has_a_rank() const
    {
        Array<Range> ranges;
        ranks.together([&] { ranges.resize(ranks.size()); });
        ranks.all_gather(request.rows, ranges.data());
        std::ranges::sort(ranges, {}, &Range::first);
        i64 covered = 0;
        for (const Range range : ranges)
            if (range.first <= covered) covered = std::max(covered, range.end);
        return covered == *call.n;
    }

    template <class T> bool values_are_finite() const
    {
        if (request.rows.empty() || !request.reads_values()) return true;
        const i64 entries = call.ia[request.rows.size()] - request.base();
        return solver::are_finite<T>(
            {static_cast<const T*>(call.a), size_t(entries * request.block() * request.block())});
    }

    // What was behind `pt` stays until the new analysis is complete, and if the values are going to be refused.
    void analyse()
    {
        std::unique_ptr<Path<I>> fresh;
        solver::with_value_type(*call.mtype, request.iparm[VOK_PDS_SINGLE_PRECISION] == 1, [&]<class T>(T) {
            require(values_are_finite<T>());
            ranks.together([&] { fresh = make_path<T, I>(request.iparm); });
        });
        fresh->ranks = ranks.split(0);
        fresh->analysed.matrix_type = *call.mtype;
        fresh->analysed.orig_n = *call.n;
        fresh->analysed.iparm = request.iparm;
        fresh->analysed.symbolic.marked = solver::asks_for_marks(request.iparm);
        fresh->analyse(request);
        solver::release(call.pt);
        path = fresh.release();
        call.pt[0] = static_cast<solver::Record*>(path);
    }

    void share_results() const
    {
        I results[std::size(results_in_iparm)];
        for (size_t i = 0; i < std::size(results); ++i) results[i] = call.iparm[results_in_iparm[i]];
        ranks.broadcast(results, std::size(results));
        for (size_t i = 0; i < std::size(results); ++i) call.iparm[results_in_iparm[i]] = results[i];
    }

    const Call<I>& call;
    const Communicator& ranks;
    Request<I> request;
    Path<I>* path = nullptr;
};

template <class I> i32 enter(const Call<I>& call, const i32* comm)
{
    if (call.pt && call.phase && *call.phase == VOK_PDS_RELEASE) {
        solver::release(call.pt);
        return status::ok;
    }
    return status_of_failures([&] { Entry<I>(call, Communicator::borrowed(comm)).run(); });
}

}  // namespace
}  // namespace vok::cluster

#define ROUTINE(names, result, name, ...)                                                           \
    result VOK_INDEXED_##names(name)(VOK_LIST(VALUES, __VA_ARGS__))                                 \
    {                                                                                               \
        const auto answer = vok::cluster::enter<I>(                                                 \
            {pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x}, comm); \
        if (error) *error = answer;                                                                 \
    }
#define VOK_INDEX_FILE <vok/rows/cluster_entry.inc>
#include <vok/rows/each_index.h>
