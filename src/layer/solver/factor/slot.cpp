#include "layer/solver/factor/slot.hpp"

#include <atomic>

#include "common/instances.hpp"
#include "layer/solver/analysis/balance.hpp"
#include "layer/solver/analysis/scaling.hpp"

namespace vok::solver {
namespace {

// Scales the values for a factorization, if there is a scaling, and returns the largest of them.
template <class T, class I> Real<T> scale_values(Problem<T, I>& problem, const Array<T>& values)
{
    const Real<T>* const scaling = problem.scaling_in_use();
    Array<T>& scaled = problem.scaled_values;
    const Pattern<I> a = pattern_of(problem.start, problem.column);
    const i64 size = problem.symbolic.block * problem.symbolic.block;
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

// How far the scaled rows and columns may be from 1. Pivots may get as small as its square, and have to stay far from
// those that are replaced.
template <class R> constexpr R most_uneven = sizeof(R) == 4 ? 1 << 4 : 1 << 10;

struct Fitness {
    bool is_even = true;  // the largest of the scaled entries of each row and column is nearly 1, or 0
    i64 weak_pivots = 0;  // of those that the analysis matched
};

template <class T, class I>
Fitness examine(const Problem<T, I>& problem, const Array<T>& values, const Array<T>& scaled, Real<T> largest)
{
    constexpr Real<T> most = most_uneven<Real<T>>, least = 1 / most;
    const Real<T> least_pivot = std::exp2(Real<T>(-highest_cost_of_a_pivot));
    if (!(largest <= most)) return {false};
    const Pattern<I> a = pattern_of(problem.start, problem.column);
    const i64 columns = problem.unsym ? a.n : 0;  // a triangle's rows are its columns
    enum : char { has_small = 1, has_large = 2 };
    Array<char> found(columns + a.n, 0);
    const auto note = [&](i64 line, char size) {
        const std::atomic_ref<char> mark(found[line]);
        if (!(mark.load(std::memory_order_relaxed) & size)) mark.fetch_or(size, std::memory_order_relaxed);
    };
    std::atomic<i64> weak_pivots = 0;
    for_slices(a.n, a.entries(), [&](i64 first, i64 end) {
        i64 weak = 0;
        for (i64 i = first; i < end; ++i)
            for (i64 p = a.first(i); p < a.first(i + 1); ++p) {
                const I j = a.column[p];
                const Real<T> own = magnitude(scaled[p]);
                if (!problem.match.empty() && problem.match[j] == i) weak += own < least_pivot;
                if (values[p] == T(0)) continue;  // a scaled value may be 0 because it underflows
                const char size = own >= least ? has_large : has_small;
                note(j, size);
                note(columns + i, size);
            }
        weak_pivots += weak;
    });
    return {std::ranges::find(found, has_small) == found.end(), weak_pivots};
}

// A scaling for the values alone: the matching may have been made for others.
template <class T, class I> Array<Real<T>> even_out(const Problem<T, I>& problem, const Array<T>& values)
{
    if (!problem.unsym) return scaling_of_triangle(problem, values);
    const Array<double> cost = costs_of(values.data(), std::ssize(values));
    const Costs<I> costs{pattern_of(problem.start, problem.column), cost.data()};
    Exponents e = equilibrate(costs);
    centre(e, false);
    undo_units(costs, problem.match, largest_exponent<Real<T>>, e);
    return scaling_of<Real<T>>(e);
}

// The arrays of an earlier factorization are used again.
template <class T, class I> void size_factor(Problem<T, I>& problem, FactorSlot<T, I>& slot)
{
    const Structure<I> structure = problem.symbolic.structure();
    const Kind kind = problem.kind();
    const auto provide = [&](auto& array, i64 count) {
        if (i64(array.size()) != count) problem.memory.obtain(array, count);
    };
    if (!problem.on_disk()) {
        provide(slot.l_val, structure.l_size());
        provide(slot.u_val, structure.u_size());
    }
    if (kind.method != Method::cholesky) provide(slot.piv, structure.order());
    if (kind.has_upper()) provide(slot.piv2, structure.order());
}

}  // namespace

template <class T, class I> Loaded<T> load_slot(Problem<T, I>& problem, i64 number, Array<T> values)
{
    if (std::ssize(problem.slots) < number) problem.slots.resize(number);
    problem.slot_in_use = number - 1;
    FactorSlot<T, I>& slot = problem.slot();
    slot.valid = slot.holds_matrix = slot.values_unsaved = false;
    problem.slot_of_entries = -1;
    slot.values = std::move(values);
    problem.memory.add(-std::exchange(slot.pivoting, {}).bytes());
    if (!problem.partners) size_factor(problem, slot);

    // The scaling of the analysis serves most values, then that of the values before these.
    Array<T>& scaled = problem.scaled_values;
    Array<Real<T>> earlier = std::exchange(slot.scaling, {});
    Loaded<T> loaded{scale_values(problem, slot.values), !earlier.empty()};
    const auto serves = [&](i64 most_weak_pivots) {
        if (!problem.scaling_in_use()) return true;
        const Fitness fitness = examine(problem, slot.values, scaled, loaded.largest);
        return fitness.is_even && fitness.weak_pivots <= most_weak_pivots;
    };
    if (!serves(0)) {
        if (!earlier.empty()) {
            slot.scaling = std::move(earlier);
            loaded = {scale_values(problem, slot.values), false};
        }
        // Some pivots stay weak under any scaling.
        if (slot.scaling.empty() || !serves(2 * slot.weak_pivots)) {
            slot.scaling = even_out(problem, slot.values);
            loaded = {scale_values(problem, slot.values), true};
            slot.weak_pivots = examine(problem, slot.values, scaled, loaded.largest).weak_pivots;
        }
    }
    problem.entries = {problem.scaling_in_use() ? scaled.data() : slot.values.data()};
    problem.slot_of_entries = problem.slot_in_use;
    return loaded;
}

#define VOK_INSTANCE(T, I) template Loaded<T> load_slot(Problem<T, I>&, i64, Array<T>);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
