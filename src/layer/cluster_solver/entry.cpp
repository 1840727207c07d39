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
        : call_(call), ranks_(ranks), request_{call, phases_of(call), {}, {}}
    {
    }

    void run()
    {
        require(call_.pt && request_.phases.any() && (*call_.n == 0 || is_sound()));
        require(ranks_.broadcast_value(fingerprint()) == fingerprint());
        if (*call_.n == 0) return ranks_.require(solver::enter(call_));
        ranks_.require(solver::blocks_can_be_counted(*call_.n, request_.iparm) ? status::ok : status::no_memory);

        bool factor_is_due = request_.phases.factor;
        const i32 error = status_of_failures([&] {
            if (request_.layout() != layout::on_root) require(every_row_has_a_rank());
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
    void require(bool sound) const { ranks_.require(sound ? status::ok : status::bad_argument); }

    bool is_sound() { return find_path() && settle_parameters() && settle_rows() && has_matrix() && has_vectors(); }

    bool find_path()
    {
        if (request_.phases.analyse) return true;
        path_ = dynamic_cast<Path<I>*>(static_cast<solver::Record*>(call_.pt[0]));
        return path_ && path_->analysed.matrix_type == *call_.mtype && path_->analysed.orig_n == *call_.n &&
               path_->ranks.size() == ranks_.size() && path_->ranks.rank() == ranks_.rank();
    }

    bool settle_parameters()
    {
        solver::Parameters<I> asked;
        std::copy_n(call_.iparm, VOK_PDS_PARAMETER_COUNT, asked.begin());
        asked[VOK_PDS_CHANGED_ROWS] = 0;
        asked[VOK_PDS_MOST_STEPS] = std::abs(std::max(asked[VOK_PDS_MOST_STEPS], -std::numeric_limits<I>::max()));
        if (asked[VOK_PDS_PARAMETERS_GIVEN] == 0 || path_)
            asked[VOK_PDS_ORDERING] = path_ ? path_->analysed.iparm[VOK_PDS_ORDERING] : 0;
        if (path_) asked[VOK_PDS_LAYOUT] = path_->analysed.iparm[VOK_PDS_LAYOUT];
        solver::Parameters<I>& iparm = request_.iparm;
        if (!solver::settle_parameters(asked.data(), *call_.mtype, request_.phases, path_ ? &path_->analysed : nullptr,
                                       iparm) ||
            iparm[VOK_PDS_SCHUR] > largest_schur_mode)
            return false;
        if (is_spread(iparm)) iparm[VOK_PDS_SCALING] = iparm[VOK_PDS_MATCHING] = 0;

        const i64 where = request_.layout(), solve = request_.phases.solve;
        if (where == cluster::layout::on_root) return true;
        return where > 0 && where <= cluster::layout::solution_everywhere && iparm[VOK_PDS_PARTIAL_SOLVE] == 0 &&
               (solve == 0 ||
                (solve == 33 && (iparm[VOK_PDS_SOLUTION_OVER_B] == 0 || where == cluster::layout::own_rows)));
    }

    bool settle_rows()
    {
        if (request_.layout() == layout::on_root) {
            request_.rows = {0, ranks_.is_root() ? *call_.n : 0};
            return true;
        }
        const i64 first = call_.iparm[VOK_PDS_FIRST_OWN_ROW], last = call_.iparm[VOK_PDS_LAST_OWN_ROW];
        if (last < first) return last + 1 == first;
        if (first < 1 || last > *call_.n) return false;
        request_.rows = {first - 1, last};
        return true;
    }

    bool has_matrix() const
    {
        const solver::Phases phases = request_.phases;
        if (ranks_.is_root() && phases.analyse && solver::asks_for_marks(request_.iparm) &&
            !(call_.perm && solver::are_marks<I>({call_.perm, size_t(*call_.n)})))
            return false;
        if (request_.rows.empty() || !(phases.analyse || phases.factor)) return true;
        const solver::Pattern<I> own{request_.rows.size(), call_.ia, call_.ja, request_.base()};
        if (!call_.ia || !starts_ascend(own)) return false;
        if (own.entries() > 0 && (!call_.ja || (request_.reads_values() && !call_.a))) return false;
        return std::all_of(call_.ja, call_.ja + own.entries(),
                           [&](I column) { return column >= own.base && column - own.base < *call_.n; });
    }

    bool has_vectors() const
    {
        if (ranks_.is_root() && request_.phases.factor && request_.iparm[VOK_PDS_SCHUR] != 0 && !call_.x) return false;
        if (!request_.phases.solve || *call_.nrhs == 0) return true;
        const bool has_b = !request_.rows.empty();
        const bool has_x = request_.layout() == layout::own_rows
                               ? has_b
                               : ranks_.is_root() || request_.layout() == layout::solution_everywhere;
        return (!has_b || call_.b) && (!has_x || call_.x) && !(has_b && has_x && call_.b == call_.x);
    }

    // All that decides which messages are sent: ranks that differ in it would wait for each other.
    auto fingerprint() const
    {
        const solver::Parameters<I>& p = request_.iparm;
        return std::to_array<i64>({*call_.phase,
                                   *call_.mtype,
                                   *call_.n,
                                   *call_.mnum,
                                   request_.phases.solve ? *call_.nrhs : 0,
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
        ranks_.together([&] { ranges.resize(ranks_.size()); });
        ranks_.all_gather(request_.rows, ranges.data());
        std::ranges::sort(ranges, {}, &Range::first);
        i64 covered = 0;
        for (const Range range : ranges)
            if (range.first <= covered) covered = std::max(covered, range.end);
        return covered == *call_.n;
    }

    template <class T> bool values_are_finite() const
    {
        if (request_.rows.empty() || !request_.reads_values()) return true;
        const i64 entries = call_.ia[request_.rows.size()] - request_.base();
        return solver::are_finite<T>(
            {static_cast<const T*>(call_.a), size_t(entries * request_.block() * request_.block())});
    }

    // What was behind `pt` stays until the new analysis is complete, and if the values are going to be refused.
    void analyse()
    {
        std::unique_ptr<Path<I>> fresh;
        solver::with_value_type(*call_.mtype, request_.iparm[VOK_PDS_SINGLE_PRECISION] == 1, [&]<class T>(T) {
            require(values_are_finite<T>());
            ranks_.together([&] { fresh = make_path<T, I>(request_.iparm); });
        });
        fresh->ranks = ranks_.split(0);
        fresh->analysed.matrix_type = *call_.mtype;
        fresh->analysed.orig_n = *call_.n;
        fresh->analysed.iparm = request_.iparm;
        fresh->analysed.symbolic.marked = solver::asks_for_marks(request_.iparm);
        fresh->analyse(request_);
        solver::release(call_.pt);
        path_ = fresh.release();
        call_.pt[0] = static_cast<solver::Record*>(path_);
    }

    void share_results() const
    {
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
