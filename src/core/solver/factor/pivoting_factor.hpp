// LU factors of a sparse matrix whose pivots are chosen among all rows that are left: for systems that a factorization
// with fixed supernodes can't be trusted with. They are computed on one thread, in double precision.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>
#include <optional>
#include <utility>

#include "common/array.hpp"
#include "common/function_ref.hpp"
#include "core/solver/matrix_type.hpp"
#include "core/solver/solve/plan.hpp"
#include "core/solver/symbolic.hpp"

namespace vok::solver {

// Where a factorization gives up.
struct PivotingLimits {
    double operations;
    i64 entries;
};

// The method of Gilbert and Peierls: column k of L and U solves a triangular system with the columns of L before it,
// and visits only the rows that its entries reach.
//
// Beside each value stands the size of the terms that it was summed up from. A difference of which only rounding errors
// are left counts as 0. So a column that depends on those before it has no pivot, and is skipped: its unknown is 0, and
// rows that are left over are ignored. An equation that follows from others does no harm, and x seldom grows out of
// noise.
template <class T> class PivotingFactor {
    using Value = std::conditional_t<is_complex<T>, std::complex<double>, double>;

public:
    // Calls what it is given for all entries, in any order; those that come twice add up.
    using Entries = FunctionRef<void(FunctionRef<void(i64 row, i64 column, T value)>)>;

    // Columns are eliminated in the given order. Of several rows with a pivot that is large enough, the first is taken.
    PivotingFactor(Array<i64> rows, Array<i64> columns, Entries entries, const PivotingLimits& limits)
        : n_(std::ssize(rows)),
          rows_(std::move(rows)),
          columns_(std::move(columns)),
          row_scale_(n_, 0.0),
          step_of_(n_, none),
          pivot_row_(n_),
          pivot_(n_)
    {
        const Columns a = scaled_columns(entries);
        Work x(n_);
        double operations = 0;
        for (i64 k = 0; k < n_; ++k) {
            load(a, k, x);
            operations += eliminate(x);
            if (operations > limits.operations || std::ssize(l_.row) + std::ssize(u_.row) > limits.entries) return;
            store(k, x);
        }
        is_complete_ = true;
    }

    // Else it would have more entries, or take more operations.
    bool is_complete() const { return is_complete_; }

    // Else columns were skipped, and some right-hand sides have no solution.
    bool is_regular() const { return std::ranges::find(pivot_row_, none) == pivot_row_.end(); }

    i64 bytes() const
    {
        const i64 entries = i64(l_.row.capacity() + u_.row.capacity());
        return entries * i64(sizeof(i64) + sizeof(Value)) + n_ * i64(7 * sizeof(i64) + sizeof(Value));
    }

    // How far b contradicts the equations: what is left of it in rows that gave no pivot, as a share of the terms that
    // this was summed up from.
    double contradiction(const T* b) const
    {
        Array<Value> rows = scaled(b);
        Array<double> sizes(n_);
        for (i64 i = 0; i < n_; ++i) sizes[i] = magnitude(rows[i]);
        eliminate_rows(rows, [](Value l) { return -l; });
        eliminate_rows(sizes, [](Value l) { return magnitude(l); });
        double largest = 0;
        for (i64 i = 0; i < n_; ++i)
            if (step_of_[i] == none && sizes[i] > 0) largest = std::max(largest, magnitude(rows[i]) / sizes[i]);
        return largest;
    }

    // x solves all equations whose rows gave a pivot.
    void solve(const T* b, T* x) const
    {
        Array<Value> rows = scaled(b);
        eliminate_rows(rows, [](Value l) { return -l; });
        Array<Value> steps(n_, Value(0));
        for (i64 k = n_ - 1; k >= 0; --k) {
            if (pivot_row_[k] == none) continue;
            const Value value = (steps[k] += rows[pivot_row_[k]]) /= pivot_[k];
            for (i64 p = u_.start[k]; p < u_.start[k + 1]; ++p) steps[u_.row[p]] -= product(u_.value[p], value);
        }
        for (i64 k = 0; k < n_; ++k) x[columns_[k]] = T(steps[k]);
    }

private:
    static constexpr i64 none = -1;
    // Of a sum, as a share of the size of its terms: those of the entries, which come in T, and those of the
    // elimination.
    static constexpr double rounding_errors =
        2 * std::numeric_limits<Real<T>>::epsilon() + 8 * std::numeric_limits<double>::epsilon();

    struct Columns {
        Array<i64> start{0}, row;
        Array<Value> value;

        void add(i64 i, Value v)
        {
            row.push_back(i);
            value.push_back(v);
        }
        void close() { start.push_back(std::ssize(row)); }
    };

    // The column that is being eliminated.
    struct Work {
        struct Visit {
            i64 row, next, end;  // the entries of L that are still to be followed from this row
        };

        explicit Work(i64 n) : value(n, Value(0)), size(n, 0.0), reached_by(n, none) {}

        Array<Value> value;     // of each row, and 0 where it doesn't reach
        Array<double> size;     // of the terms in that
        Array<i64> reached_by;  // the last column that did
        Array<i64> rows;        // that this one reaches, each behind those that it passes its value on to
        Array<Visit> path;
        i64 subtracted;  // so many columns of L
    };

    // In the order of elimination, with the largest entry of each row at 1.
    Columns scaled_columns(Entries entries)
    {
        Array<i64> row_at(n_), column_at(n_);
        for (i64 k = 0; k < n_; ++k) row_at[rows_[k]] = column_at[columns_[k]] = k;
        Columns a;
        a.start.resize(n_ + 1, 0);
        entries([&](i64 row, i64 column, T value) {
            double& largest = row_scale_[row_at[row]];
            largest = std::max(largest, magnitude(Value(value)));
            ++a.start[column_at[column] + 1];
        });
        // Powers of 2 make no rounding errors.
        for (double& scale : row_scale_)
            scale = scale >= std::numeric_limits<double>::min() ? std::exp2(-std::ilogb(scale)) : 1;
        for (i64 k = 0; k < n_; ++k) a.start[k + 1] += a.start[k];
        a.row.resize(a.start[n_]);
        a.value.resize(a.start[n_]);
        Array<i64> next(a.start.begin(), a.start.end() - 1);
        entries([&](i64 row, i64 column, T value) {
            const i64 at = next[column_at[column]]++, i = row_at[row];
            a.row[at] = i;
            a.value[at] = row_scale_[i] * Value(value);
        });
        return a;
    }

    void load(const Columns& a, i64 k, Work& x) const
    {
        x.rows.clear();
        for (i64 p = a.start[k]; p < a.start[k + 1]; ++p) {
            if (a.value[p] == Value(0)) continue;
            reach(a.row[p], k, x);
            x.value[a.row[p]] += a.value[p];
            x.size[a.row[p]] += magnitude(a.value[p]);
        }
    }

    void reach(i64 first, i64 k, Work& x) const
    {
        const auto enter = [&](i64 row) {
            if (std::exchange(x.reached_by[row], k) == k) return;
            const i64 step = step_of_[row];
            x.path.push_back({row, step == none ? 0 : l_.start[step], step == none ? 0 : l_.start[step + 1]});
        };
        enter(first);
        while (!x.path.empty()) {
            auto& [row, next, end] = x.path.back();
            if (next < end) {
                enter(l_.row[next++]);
            } else {
                x.rows.push_back(row);
                x.path.pop_back();
            }
        }
    }

    Array<Value> scaled(const T* b) const
    {
        Array<Value> rows(n_);
        for (i64 i = 0; i < n_; ++i) rows[i] = row_scale_[i] * Value(b[rows_[i]]);
        return rows;
    }

    // Of each row that gave a pivot, adds factor_of(l) times its value to that of the rows below.
    template <class V, class F> void eliminate_rows(Array<V>& rows, const F& factor_of) const
    {
        for (i64 k = 0; k < n_; ++k) {
            if (pivot_row_[k] == none) continue;
            const V value = rows[pivot_row_[k]];
            for (i64 p = l_.start[k]; p < l_.start[k + 1]; ++p)
                rows[l_.row[p]] += product(factor_of(l_.value[p]), value);
        }
    }

    // Returns the operations that it took.
    double eliminate(Work& x) const
    {
        i64 operations = 0;
        x.subtracted = 0;
        for (i64 at = std::ssize(x.rows) - 1; at >= 0; --at) {
            const i64 row = x.rows[at], step = step_of_[row];
            if (magnitude(x.value[row]) <= rounding_errors * x.size[row]) x.value[row] = 0;
            if (step == none || x.value[row] == Value(0)) continue;
            ++x.subtracted;
            const Value value = x.value[row];
            const double size = magnitude(value);
            for (i64 p = l_.start[step]; p < l_.start[step + 1]; ++p) {
                x.value[l_.row[p]] -= product(l_.value[p], value);
                x.size[l_.row[p]] += magnitude(l_.value[p]) * size;
            }
            operations += 2 * (l_.start[step + 1] - l_.start[step]);
        }
        return double(operations);
    }

    // Chooses the pivot, and moves x into L and U.
    void store(i64 k, Work& x)
    {
        const i64 row = pivot_row_[k] = row_of_pivot(x);
        if (row != none) {
            pivot_[k] = x.value[row];
            step_of_[row] = k;
        }
        for (const i64 i : x.rows) {
            const Value value = std::exchange(x.value[i], Value(0));
            x.size[i] = 0;
            if (value == Value(0) || i == row) continue;
            if (step_of_[i] != none)
                u_.add(step_of_[i], value);
            else if (row != none)
                l_.add(i, value / pivot_[k]);
        }
        l_.close();
        u_.close();
    }

    // None if in each row nothing is left but noise: the rounding errors of all columns that were subtracted. Like the
    // steps of a random walk, they mostly add up to less than three times the root of their number. But those columns
    // may bring far larger errors of their own along; then noise is taken for a pivot.
    i64 row_of_pivot(const Work& x) const
    {
        constexpr double large_enough = 0.1;
        const double noise = 3 * std::sqrt(double(x.subtracted)) * std::numeric_limits<double>::epsilon();
        const auto size_left = [&](i64 row) { return step_of_[row] == none ? magnitude(x.value[row]) : 0; };
        double largest = 0;
        bool is_noise = true;
        for (const i64 row : x.rows) {
            largest = std::max(largest, size_left(row));
            is_noise = is_noise && size_left(row) <= noise * x.size[row];
        }
        if (is_noise) return none;
        i64 first = none;
        for (const i64 row : x.rows)
            if (size_left(row) > 0 && size_left(row) >= large_enough * largest && (first == none || row < first))
                first = row;
        return first;
    }

    i64 n_;
    Array<i64> rows_, columns_;  // of the matrix, in the order of elimination, by which all else counts
    Array<double> row_scale_;
    Array<i64> step_of_, pivot_row_;  // in which step a row gave the pivot, and the row of each step; or none
    Array<Value> pivot_;
    Columns l_, u_;  // without their diagonals; L has rows, U has steps
    bool is_complete_ = false;
};

// The factors of op(A), once a solve has asked for them. Operations that give the same matrix share one.
template <class T> class KeptPivotingFactor {
public:
    // Null if it takes too long, or much more memory than the given factor with fixed supernodes.
    template <class I>
    const PivotingFactor<T>* provide(i64 matrix_type, Operation operation, bool may_take_seconds,
                                     const Symbolic<I>& fixed,
                                     FunctionRef<PivotingFactor<T>(const PivotingLimits&)> make)
    {
        constexpr double moment = 2e6, seconds = 2.5e9;            // in operations
        constexpr i64 most_growth = 10, always_allowed = 250'000;  // of entries; the latter take a few megabytes
        const double most = may_take_seconds ? seconds : moment;
        auto& [factor, takes_more] = kept_[size_t(first_with_same_matrix(matrix_type, operation))];
        if (!factor && std::max(fixed.operations, takes_more) < most) {
            factor.emplace(make({most, most_growth * fixed.structure().l_size() + always_allowed}));
            if (!factor->is_complete()) {
                factor.reset();
                takes_more = most;
            }
        }
        return factor ? &*factor : nullptr;
    }

    i64 bytes() const
    {
        i64 sum = 0;
        for (const Kept& kept : kept_)
            if (kept.factor) sum += kept.factor->bytes();
        return sum;
    }

private:
    static Operation first_with_same_matrix(i64 type, Operation operation)
    {
        using enum Operation;
        if (!is_complex<T> && operation == conjugate_transpose) operation = transpose;
        const Operation own = is_hermitian_type(type) ? conjugate_transpose : transpose;  // of a symmetric matrix
        return is_triangle_type(type) && operation == own ? plain : operation;
    }

    struct Kept {
        std::optional<PivotingFactor<T>> factor;
        double takes_more = 0;  // operations than these, or more memory
    };
    Kept kept_[3];  // by the operation
};

}  // namespace vok::solver
