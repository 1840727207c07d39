// The factor of a slot's matrix that keeps small pivots. They may be noise, which a replacement guards against, but
// those of a diode or of a weakly grounded net are small and right.
#pragma once

#include "core/solver/parameters.hpp"
#include "core/solver/partners.hpp"
#include "layer/solver/factor/slot.hpp"
#include "layer/solver/phases/factor.hpp"

namespace vok::solver {

// Stands in the place of the slot in use, for as long as this lives.
template <class T, class I> class FaithfulFactor {
public:
    explicit FaithfulFactor(Solver<T, I>& solver)
        : solver_(solver),
          own_(take_slot(solver)),
          iparm_(solver.iparm),
          small_pivots_(solver.small_pivots),
          message_level_(std::exchange(solver.message_level, 0)),
          schur_(std::move(solver.compressed_schur)),
          entries_(solver.entries),
          slot_of_entries_(solver.slot_of_entries),
          scaled_values_(std::move(solver.scaled_values))
    {
        solver_.slot() = std::move(own_.faithful[0]);
        solver_.uses_faithful_factor = true;
    }
    FaithfulFactor(const FaithfulFactor&) = delete;
    ~FaithfulFactor()
    {
        own_.faithful[0] = std::move(solver_.slot());
        solver_.slot() = std::move(own_);
        solver_.uses_faithful_factor = false;
        solver_.compressed_schur = std::move(schur_);
        solver_.message_level = message_level_;
        solver_.small_pivots = small_pivots_;
        solver_.iparm = iparm_;
        solver_.entries = entries_;
        solver_.slot_of_entries = slot_of_entries_;
        solver_.scaled_values = std::move(scaled_values_);
    }

    // The status of its factorization, which an earlier solve may have done. Pivots of exactly 0 become as large as a
    // rounding error.
    i32 provide()
    {
        if (solver_.slot().valid) return status::ok;
        using Limits = std::numeric_limits<Real<T>>;
        const Real<T> largest = load_slot(solver_, solver_.slot_in_use + 1, Array<T>(own_.values)).largest;
        solver_.small_pivots = {Limits::min(), std::max(Limits::min(), Limits::epsilon() * largest)};
        return solver_.partners ? Partners<T, I>::of(solver_).factor(solver_) : factor_phase<T, I>(solver_, nullptr);
    }

private:
    static FactorSlot<T, I> take_slot(Solver<T, I>& solver)
    {
        solver.slot().faithful.resize(1);  // may fail, and so comes first
        return std::move(solver.slot());
    }

    Solver<T, I>& solver_;
    FactorSlot<T, I> own_;
    const Parameters<I> iparm_;
    const SmallPivots<Real<T>> small_pivots_;
    const i64 message_level_;
    CompressedSchur<T, I> schur_;
    const Entries<T, I> entries_;
    const i64 slot_of_entries_;
    Array<T> scaled_values_;
};

}  // namespace vok::solver
