// What the cluster solver's entry keeps behind `pt`: one of its two ways through the phases.
#pragma once

#include <memory>

#include "layer/cluster_solver/communicator.hpp"
#include "layer/solver/entry.hpp"

namespace vok::cluster {

// The values of iparm[VOK_PDS_LAYOUT].
namespace layout {
constexpr i64 on_root = 0, solution_on_root = 1, own_rows = 2, solution_everywhere = 3;
}

// Places in iparm.
constexpr i64 results_in_iparm[] = {VOK_PDS_STEPS_TAKEN,     VOK_PDS_REPLACED_PIVOTS, VOK_PDS_POSITIVE_PIVOTS,
                                    VOK_PDS_NEGATIVE_PIVOTS, VOK_PDS_FAILING_ROW,     VOK_PDS_BACKWARD_ERROR};

// A call that has passed the entry's checks on all ranks: its scalars and parameters are the same everywhere and can be
// followed, the arrays that its phases need are there, `ia` ascends, `ja` is in range, and every row has a rank. The
// values, the triangle and whether `mnum` has a factor are still to be checked.
template <class I> struct Request {
    solver::Call<I> call;  // a path writes the results that go into iparm on the root; the entry tells the others
    solver::Phases phases;
    solver::Parameters<I> iparm;  // with the defaults and the choices of the analysis
    solver::Range rows;           // of the matrix and b that this rank passes, from 0; in blocks if there are any

    i64 layout() const { return iparm[VOK_PDS_LAYOUT]; }
    i64 block() const { return std::max<i64>(iparm[VOK_PDS_BLOCKS], 1); }
    i64 base() const { return iparm[VOK_PDS_ZERO_BASED] == 1 ? 0 : 1; }
    bool reads_values() const { return phases.factor || iparm[VOK_PDS_SCALING] != 0 || iparm[VOK_PDS_MATCHING] != 0; }
};

// All ranks run the phases; these throw a Failure, and nothing else. One whose analysis fails is dropped.
template <class I> class Path : public solver::Record {
public:
    virtual void analyse(const Request<I>&) = 0;
    virtual void factor(const Request<I>&) = 0;
    virtual void solve(const Request<I>&) = 0;  // nrhs may be 0
    // Of this mnum, if there is one. Local; throws nothing.
    virtual void drop_factor(i64 number) = 0;

    // The entry sets these before the analysis.
    Communicator ranks;
    solver::Analysis<I> analysed;  // only matrix_type, orig_n, iparm, and symbolic.marked as 0 or 1
};

// See spread/spread_path.hpp. Local; throws bad_alloc.
template <class T, class I> std::unique_ptr<Path<I>> make_spread_path();

}  // namespace vok::cluster
