// The other processes of a cluster, as the one that has the analysis sees them. Where a handle has partners, these
// steps are theirs, and so is the factor. Only the thread that called the entry turns to them.
#pragma once

#include "core/solver/pattern.hpp"
#include "core/solver/problem.hpp"
#include "core/solver/solve/row_map.hpp"

namespace vok::solver {

template <class I> class AnalysisPartners {
public:
    // With this process.
    virtual i64 rank_count() const = 0;
    // The lengths of L's columns; throws bad_alloc.
    virtual Array<I> column_counts(const OrderedGraph<I>& graph, const Array<I>& parent) = 0;

protected:
    ~AnalysisPartners() = default;
};

// Both return a status, and work on the slot in use.
template <class T, class I> class Partners : public AnalysisPartners<I> {
public:
    virtual i32 factor(Problem<T, I>& problem) = 0;
    virtual i32 solve(const Problem<T, I>& problem, const Plan& plan, const RowMaps<T, I>& maps, Vectors<const T> b,
                      Vectors<T> x) = 0;

    static Partners& of(const Problem<T, I>& problem) { return static_cast<Partners&>(*problem.partners); }

protected:
    ~Partners() = default;
};

}  // namespace vok::solver
