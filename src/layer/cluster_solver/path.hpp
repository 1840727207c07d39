// What the cluster solver's entry keeps behind `pt`: one of its two ways through the phases.
#pragma once

#include <memory>

#include "layer/cluster_solver/communicator.hpp"
#include "layer/solver/entry.hpp"

namespace vok::cluster {

// The values of iparm[39].
namespace layout {
constexpr i64 on_root = 0, solution_on_root = 1, own_rows = 2, solution_everywhere = 3;
}

// Places in iparm.
constexpr i64 first_own_row = 40, last_own_row = 41;
constexpr i64 results_in_iparm[] = {solver::parameter::steps_taken, solver::parameter::replaced,
                                    solver::parameter::positive,    solver::parameter::negative,
                                    solver::parameter::failing_row, solver::parameter::backward_error};

// A call that has passed the entry's checks on all ranks: its scalars and parameters are the same everywhere and can be
// followed, the arrays that its phases need are there, `ia` ascends, `ja` is in range, and every row has a rank. The
// values, the triangle and whether `mnum` has a factor are still to be checked.
template <class I> struct Request {
    solver::Call<I> call;  // a path writes the results that go into iparm on the root; the entry tells the others
    solver::Phases phases;
    solver::Parameters<I> iparm;  // with the defaults and the choices of the analysis
    solver::Range rows;           // of the matrix and b that this rank passes, from 0; in blocks if there are any

    i64 layout() const { return iparm[solver::parameter::layout]; }
    i64 block() const { return std::max<i64>(iparm[solver::parameter::blocks], 1); }
    i64 base() const { return iparm[solver::parameter::zero_based] == 1 ? 0 : 1; }
    bool reads_values() const
    {
        return phases.factor || iparm[solver::parameter::scaling] != 0 || iparm[solver::parameter::matching] != 0;
    }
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
    solver::Handle<I> analysed;  // only matrix_type, orig_n, iparm, and symbolic.marked as 0 or 1
};

// See spread/handle.hpp. Local; throws bad_alloc.
template <class T, class I> std::unique_ptr<Path<I>> make_spread_path();

}  // namespace vok::cluster
