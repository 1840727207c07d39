// The parts of a system that have nothing to do with each other. Each is judged for itself, as its unknowns may be of
// quite another size.
#pragma once

#include "layer/solver/refinement/measured_system.hpp"

namespace vok::solver {

template <class T> class SystemParts {
public:
    explicit SystemParts(MeasuredSystem<T>& system) : system_(system), n_(system.n), of_row_(n_), of_unknown_(n_)
    {
        Parts parts(n_);
        system.join(parts);
        Array<i64> number(2 * n_, none);
        const auto number_of = [&](i64 member) {
            if (number[member] == none) number[member] = count_++;
            return number[member];
        };
        for (i64 i = 0; i < n_; ++i) {
            of_row_[i] = number_of(parts.of_row(i));
            of_unknown_[i] = parts.is_joined(i) ? number_of(parts.of_unknown(i)) : none;
        }
    }

    // Where b is 0 in all equations of a part, its solution is 0. What a factor with replaced pivots finds there are
    // the rounding errors of other parts.
    void clear_idle(T* x, const T* b) const
    {
        Array<char> is_driven(count_, 0);
        for (i64 i = 0; i < n_; ++i)
            if (b[i] != T(0)) is_driven[of_row_[i]] = 1;
        for (i64 j = 0; j < n_; ++j)
            if (of_unknown_[j] != none && !is_driven[of_unknown_[j]]) x[j] = 0;
    }

    // What |op(A)| |x| would be if all unknowns of a part were as large as its largest, in the units of the scaling.
    // Where x is 0 but for rounding errors, this tells their size; its own doesn't. But an unknown that a huge diagonal
    // entry holds is large in these units, too. If `capped`, none counts as larger than the largest is without units.
    Array<Real<T>> row_sizes(const T* x, bool capped) const
    {
        const auto unit = [&](i64 j) { return system_.units ? system_.units[j] : Real<T>(1); };
        Array<Real<T>> largest(count_, 0), cap(count_, capped ? 0 : INFINITY), sizes(n_);
        for (i64 j = 0; j < n_; ++j) {
            const i64 part = of_unknown_[j];
            if (part == none) continue;
            largest[part] = worse(largest[part], std::abs(x[j]) / unit(j));
            cap[part] = worse(cap[part], std::abs(x[j]));
        }
        Array<T> even(n_), unused(n_);
        for (i64 j = 0; j < n_; ++j) {
            const i64 part = of_unknown_[j];
            even[j] = part != none ? std::min(largest[part] * unit(j), cap[part]) : 0;
        }
        system_.measure(1, even.data(), even.data(), unused.data(), sizes.data(), false);
        return sizes;
    }

    // Whether b is far more than rounding errors of such sizes, in each part where it isn't 0. Else x has only grown
    // along what A takes to almost 0.
    bool outweighs_rounding(const T* b, const Array<Real<T>>& sizes) const
    {
        Array<char> is_driven(count_, 0), is_heavy(count_, 0);
        for (i64 i = 0; i < n_; ++i) {
            const Real<T> own = std::abs(b[i]);
            if (own > 0) is_driven[of_row_[i]] = 1;
            if (own > 10 * std::numeric_limits<Real<T>>::epsilon() * sizes[i]) is_heavy[of_row_[i]] = 1;
        }
        return is_driven == is_heavy;
    }

    // For each row, the size of the largest entry that b has in its part.
    Array<Real<T>> largest_beside(const T* b) const
    {
        Array<Real<T>> largest(count_, 0), result(n_);
        for (i64 i = 0; i < n_; ++i) largest[of_row_[i]] = std::max(largest[of_row_[i]], std::abs(b[i]));
        for (i64 i = 0; i < n_; ++i) result[i] = largest[of_row_[i]];
        return result;
    }

    // The size of the largest unknown of each part.
    Array<Real<T>> largest_unknowns(const T* x, const Real<T>* units) const
    {
        Array<Real<T>> largest(count_, 0);
        for (i64 j = 0; j < n_; ++j)
            if (of_unknown_[j] != none)
                largest[of_unknown_[j]] = worse(largest[of_unknown_[j]], std::abs(x[j]) / (units ? units[j] : 1));
        return largest;
    }

    i64 count() const { return count_; }
    i64 of_row(i64 i) const { return of_row_[i]; }

private:
    static constexpr i64 none = -1;  // of an unknown that is in no equation, and may have any size

    MeasuredSystem<T>& system_;
    const i64 n_;
    i64 count_ = 0;
    Array<i64> of_row_, of_unknown_;
};

}  // namespace vok::solver
