#include "layer/solver/factor/slot.hpp"

#include <atomic>

#include "common/instances.hpp"
#include "layer/solver/analysis/graph.hpp"

namespace vok::solver {
namespace {

// Scales the values for a factorization, where there is a scaling, and returns the largest of them.
template <class T, class I> Real<T> scale_values(const Solver<T, I>& solver, const Array<T>& values, Array<T>& scaled)
{
    const Pattern<I> a = pattern_of(solver.start, solver.column);
    const i64 size = solver.symbolic.block * solver.symbolic.block;
    const Real<T>* const scaling = solver.scaling.data();
    if (scaling) scaled.resize(values.size());
    std::atomic<Real<T>> largest = 0;
    for_slices(a.n, i64(values.size()), [&](i64 first, i64 end) {
        for (i64 i = first; scaling && i < end; ++i)
            for (i64 p = a.first(i); p < a.first(i + 1); ++p)
                scaled[p] = values[p] * scaling[a.n + i] * scaling[a.column[p]];
        const T* const result = scaling ? scaled.data() : values.data();
        Real<T> own = 0;
        for (i64 p = size * a.first(first); p < size * a.first(end); ++p)
            if (magnitude(result[p]) > own) own = std::max(own, std::abs(result[p]));
        for (Real<T> seen = largest; seen < own && !largest.compare_exchange_weak(seen, own);) {
        }
    });
    return largest;
}

// The arrays of an earlier factorization are used again.
template <class T, class I> void size_factor(Solver<T, I>& solver, FactorSlot<T, I>& slot)
{
    const Structure<I> structure = solver.symbolic.structure();
    const Kind kind = solver.kind();
    const auto provide = [&](auto& array, i64 count) {
        if (i64(array.size()) != count) solver.memory.obtain(array, count);
    };
    if (!solver.on_disk()) {
        provide(slot.l_val, structure.l_size());
        provide(slot.u_val, structure.u_size());
    }
    if (kind.method != Method::cholesky) provide(slot.piv, structure.order());
    if (kind.has_upper()) provide(slot.piv2, structure.order());
}

}  // namespace

template <class T, class I> Real<T> load_slot(Solver<T, I>& solver, i64 number, Array<T> values)
{
    if (std::ssize(solver.slots) < number) solver.slots.resize(number);
    solver.slot_in_use = number - 1;
    FactorSlot<T, I>& slot = solver.slot();
    slot.valid = slot.loaded = slot.values_unsaved = false;
    solver.slot_of_entries = -1;
    slot.values = std::move(values);
    if (!solver.partners) size_factor(solver, slot);

    const Real<T> largest = scale_values(solver, slot.values, solver.scaled_values);
    solver.entries = {solver.scaling.empty() ? slot.values.data() : solver.scaled_values.data()};
    solver.slot_of_entries = solver.slot_in_use;
    return largest;
}

#define VOK_INSTANCE(T, I) template Real<T> load_slot(Solver<T, I>&, i64, Array<T>);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
