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

    bool factors_next = false;    // for a phase 11: its values are those of a factorization that follows
    bool told_from_zero = false;  // messages count rows and columns from 0, whatever `ia` and `ja` do

    // `msglvl` may be what is wrong with the call.
    bool prints() const { return msglvl && *msglvl != 0; }
};

constexpr i64 words_of_pt = 64;

// What the last word has beside the record in the first: it tells a record from what a caller forgot to set to zeros.
inline void* seal_of(const void* record)
{
    return reinterpret_cast<void*>(reinterpret_cast<uintptr_t>(record) ^ 0x9e3779b97f4a7c15);
}

// Whether it holds a record or none. Some callers set only the first words to 0, and the others tell nothing then.
inline bool is_sound(void* const* pt) { return !pt[0] || pt[words_of_pt - 1] == seal_of(pt[0]); }

// Phase -1. Returns the status. A pt that was never set holds nothing to free, and may be used from then on.
inline i32 release(void** pt)
{
    if (!pt) return status::bad_argument;
    if (is_sound(pt)) delete static_cast<Record*>(pt[0]);
    std::fill_n(pt, words_of_pt, nullptr);
    return status::ok;
}

inline void replace_record(void** pt, Record* record)
{
    release(pt);
    pt[0] = pt[1] = record;
    pt[words_of_pt - 1] = seal_of(record);
}

// The phases of a call. Throws a Refusal unless all its scalars are there and sound.
template <class I> Phases phases_of(const Call<I>& call)
{
    require_pointer(call.pt, "pt");
    if (!is_sound(call.pt)) throw Refusal("pt was never set: it has to start as 64 zeros");
    require_pointer(call.maxfct, "maxfct");
    require_pointer(call.mnum, "mnum");
    require_pointer(call.mtype, "mtype");
    require_pointer(call.phase, "phase");
    require_pointer(call.n, "n");
    require_pointer(call.iparm, "iparm");
    require_pointer(call.msglvl, "msglvl");
    const Phases phases = phases_of(*call.phase);
    if (!phases.any()) throw Refusal("there is no phase ", *call.phase);
    if (!is_matrix_type(*call.mtype)) throw Refusal("there is no mtype ", *call.mtype);
    require_not_negative({"n", *call.n});
    if (const I mnum = *call.mnum, maxfct = *call.maxfct; mnum < 1 || mnum > maxfct)
        throw Refusal("mnum is ", mnum, ", but must lie between 1 and maxfct, which is ", maxfct);
    require_up_to(1, {"msglvl", *call.msglvl});
    if (phases.solve) {
        require_pointer(call.nrhs, "nrhs");
        require_not_negative({"nrhs", *call.nrhs});
    }
    return phases;
}

// Throws a Refusal unless the call is for the matrix that was analysed; `analysed` is null if `pt` has another record.
template <class I> void require_analysis(const Call<I>& call, const Analysis<I>* analysed)
{
    if (!call.pt[0]) throw Refusal("nothing has been analysed yet: phase 11 comes first");
    if (!analysed) throw Refusal("pt holds the analysis of another routine, with other integers or for clusters");
    if (analysed->matrix_type != *call.mtype)
        throw Refusal("mtype is ", *call.mtype, ", but was ", analysed->matrix_type, " for the analysis");
    if (analysed->orig_n != *call.n)
        throw Refusal("n is ", *call.n, ", but was ", analysed->orig_n, " for the analysis");
}

// The same for a system without rows, whose analysis leaves nothing behind `pt`.
template <class I> void require_no_analysis(const Call<I>& call, Phases phases)
{
    if (!phases.analyse && call.pt[0]) throw Refusal("n is 0, but wasn't for the analysis");
}

inline Refusal missing_factor(i64 mnum) { return Refusal("mnum ", mnum, " has no factor: phase 22 comes first"); }

template <class I> void require_marks(const I* perm, i64 n)
{
    require_pointer(perm, "perm");
    if (!are_marks<I>({perm, size_t(n)}))
        throw Refusal("perm must hold 1 for each marked row, of which there is at least one, and 0 for the others");
}

inline void require_place_for_schur(const void* x)
{
    if (!x) throw Refusal("x is a null pointer, but receives the Schur complement");
}

inline void require_two_arrays(const void* b, const void* x)
{
    if (b == x) throw Refusal("b and x are the same array");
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
