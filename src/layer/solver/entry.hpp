// The entry of the direct solver, as the cluster solver calls it on its root.
#pragma once

#include "core/solver/parameters.hpp"
#include "core/solver/partners.hpp"

namespace vok::solver {

// The arguments as the caller passed them.
template <class I> struct Call {
    void** pt;
    const I *maxfct, *mnum, *mtype, *phase, *n;
    const void* a;
    const I *ia, *ja, *perm, *nrhs;
    I* iparm;
    const I* msglvl;
    void *b, *x;

    bool factors_next = false;  // for a phase 11: its values are those of a factorization that follows
};

constexpr i64 words_of_pt = 64;

inline void release(void** pt)
{
    delete static_cast<Record*>(pt[0]);
    std::fill_n(pt, words_of_pt, nullptr);
}

// The phases of a call; none unless all its scalars are there and sound.
template <class I> Phases phases_of(const Call<I>& call)
{
    if (!call.maxfct || !call.mnum || !call.mtype || !call.phase || !call.n || !call.iparm || !call.msglvl) return {};
    const Phases phases = phases_of(*call.phase);
    const I mnum = *call.mnum, msglvl = *call.msglvl;
    const bool sound = is_matrix_type(*call.mtype) && *call.n >= 0 && mnum >= 1 && mnum <= *call.maxfct &&
                       (msglvl == 0 || msglvl == 1) && (!phases.solve || (call.nrhs && *call.nrhs >= 0));
    return sound ? phases : Phases{};
}

// Returns what run gives for a value of the matrix's type.
template <class Run> auto with_value_type(i64 type, bool single, const Run& run)
{
    if (is_complex_type(type)) return single ? run(std::complex<float>()) : run(std::complex<double>());
    return single ? run(float()) : run(double());
}

// Returns the error. An analysis keeps the partners, which must be of the call's value type.
template <class I> i32 enter(const Call<I>& call, AnalysisPartners<I>* partners = nullptr);

}  // namespace vok::solver
