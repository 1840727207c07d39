// How the Schur complement leaves the factor: in the caller's units, as a dense matrix or as compressed rows.
#pragma once

#include <atomic>
#include <cmath>

#include "core/solver/factor/schur.hpp"
#include "layer/solver/analysis/matrix_copy.hpp"
#include "layer/solver/disk/slot_on_disk.hpp"

namespace vok::solver {

template <class T, class I> class SchurComplement {
public:
    // Starts at supernode `first`, and ends with the factor.
    SchurComplement(Problem<T, I>& problem, i64 first)
        : problem_(problem),
          factor_(problem.factor()),
          supernodes_{first, factor_.structure.supernodes},
          origin_(factor_.structure.shape(first).first),
          order_(factor_.structure.order() - origin_)
    {
    }

    // To problem.compressed_schur or to `schur`, as iparm says; null is nowhere. False if a value isn't finite: nobody
    // has divided by them yet, so no pivot has told.
    bool hand_over(T* schur) const
    {
        if (problem_.keeps_schur_rows()) {
            write_rows(problem_.compressed_schur);
            return are_finite<T>(problem_.compressed_schur.values);
        }
        if (!schur) return true;
        write_dense(schur);
        std::atomic<bool> finite = true;
        for_items(order_, order_ * order_, [&](i64 i) {
            if (!are_finite<T>({schur + i * order_, size_t(order_)})) finite.store(false, std::memory_order_relaxed);
        });
        return finite;
    }

private:
    void write_dense(T* schur) const
    {
        if (problem_.on_disk()) {
            std::fill_n(schur, order_ * order_, T(0));
            for_panels([&](i64 s, const Panel<T, I>& panel) {
                copy_to_dense_schur(factor_.kind, factor_.structure, factor_.structure.list(s), panel, origin_, schur);
            });
        } else {
            export_dense_schur(factor_, supernodes_.first, schur);
        }
        if (!problem_.scaling_in_use()) return;
        for_items(order_, order_ * order_, [&](i64 i) {
            for (i64 j = 0; j < order_; ++j) schur[i * order_ + j] = unscaled(schur[i * order_ + j], i, j);
        });
    }

    void write_rows(CompressedSchur<T, I>& rows) const
    {
        Array<i64> next(order_ + 1, 0);
        for_values([&](i64 i, i64, T) { ++next[i + 1]; });
        std::partial_sum(next.begin(), next.end(), next.begin());
        rows.start = next;
        rows.column.resize(next.back());
        rows.values.resize(next.back());
        for_values([&](i64 i, i64 j, T value) {
            rows.column[next[i]] = I(j);
            rows.values[next[i]++] = problem_.scaling_in_use() ? unscaled(value, i, j) : value;
        });
    }

    template <class Visit> void for_values(const Visit& visit) const
    {
        for_panels([&](i64 s, const Panel<T, I>& panel) {
            for_trailing_values(factor_.kind, factor_.structure, factor_.structure.list(s), panel, origin_, visit);
        });
    }

    void for_panels(FunctionRef<void(i64, const Panel<T, I>&)> visit) const
    {
        if (problem_.on_disk()) return for_panels_on_disk(problem_, supernodes_, visit);
        for (i64 s = supernodes_.first; s < supernodes_.end; ++s) visit(s, factor_.panel(s));
    }

    T unscaled(T value, i64 i, i64 j) const
    {
        const I* const marked = problem_.symbolic.perm.data() + origin_;
        const Real<T>* const scaling = problem_.scaling_in_use();
        const Real<T> row = scaling[problem_.symbolic.order() + marked[i]], column = scaling[marked[j]];
        // Their product may leave the range of numbers where the result doesn't.
        return std::isnormal(row * column) ? value / (row * column) : value / row / column;
    }

    Problem<T, I>& problem_;
    const Factor<T, I> factor_;
    const Range supernodes_;
    const i64 origin_;  // its first row in the factor
    const i64 order_;
};

}  // namespace vok::solver
