// Large entries for the diagonal, and a scaling that makes them the largest of their rows and columns. All is done
// on logarithms, so that the sizes of the entries may differ by any factor.
#pragma once

#include <cmath>
#include <utility>

#include "core/solver/pattern.hpp"

namespace vok::solver {

// The cost of an entry is -log2 of its size; that of a zero is infinite.
template <class I> struct Costs {
    Pattern<I> pattern;  // from 0
    const double* cost;

    template <class Visit> void for_row(i64 i, const Visit& visit) const
    {
        for (i64 p = pattern.first(i), end = pattern.first(i + 1); p < end; ++p)
            if (cost[p] != INFINITY) visit(pattern.column[p], cost[p]);
    }
};

// log2 of the factors for rows and columns.
struct Exponents {
    Array<double> row, column;
};

// Brings the largest entry of each row and column near 1: in each sweep, every row and column takes the square root of
// what its largest entry lacks.
template <class I> Exponents equilibrate(const Costs<I>& a)
{
    constexpr int most_sweeps = 16;  // each halves the error of the exponents
    const i64 n = a.pattern.n;
    Exponents e{Array<double>(n, 0.0), Array<double>(n, 0.0)}, least;
    double error = INFINITY;
    for (int sweep = 0; sweep < most_sweeps && error > 1; ++sweep) {
        least.row.resize(n);
        least.column.assign(n, INFINITY);
        for (i64 i = 0; i < n; ++i) {
            double least_of_row = INFINITY;
            for (i64 p = a.pattern.first(i), end = a.pattern.first(i + 1); p < end; ++p) {
                const I j = a.pattern.column[p];
                const double cost = a.cost[p] - (e.row[i] + e.column[j]);
                least_of_row = std::min(least_of_row, cost);
                least.column[j] = std::min(least.column[j], cost);
            }
            least.row[i] = least_of_row;
        }
        error = 0;
        const auto step = [&](double& exponent, double cost) {
            if (cost == INFINITY) return;
            exponent += cost / 2;
            error = std::max(error, std::abs(cost));
        };
        for (i64 i = 0; i < n; ++i) {
            step(e.row[i], least.row[i]);
            step(e.column[i], least.column[i]);
        }
    }
    return e;
}

// An entry of the scaled diagonal may cost so much and still serve as a pivot.
constexpr double highest_cost_of_a_pivot = 7;

constexpr double highest_cost_of_a_sound_diagonal = 2;

// What a matching may gain over a sound diagonal: in one row, and in the mean of a cycle.
constexpr double highest_gain_of_a_row = 5, highest_gain_of_a_cycle = 3;

// Whether the diagonal can stay where it is, at a glance; gains_little() looks closer.
template <class I> bool has_sound_diagonal(const Costs<I>& a, const Exponents& e)
{
    for (i64 i = 0; i < a.pattern.n; ++i) {
        const i64 p = a.pattern.find(i, i);
        if (p < 0 || a.cost[p] - e.row[i] - e.column[i] > highest_cost_of_a_sound_diagonal) return false;
    }
    return true;
}

// How many pivots are too weak where the diagonal has to serve as it is; with a matching, entries (match[j], j) do.
template <class I> i64 count_weak_pivots(const Costs<I>& a, const Exponents& e, const Array<I>& match)
{
    i64 weak = 0;
    for (i64 j = 0; j < a.pattern.n; ++j) {
        const i64 i = match.empty() ? j : match[j], p = a.pattern.find(i, j);
        weak += p < 0 || a.cost[p] - e.row[i] - e.column[j] > highest_cost_of_a_pivot;
    }
    return weak;
}

// Exponents for the columns with which, given the best ones for the rows, the costs have the least sum of squares.
// Whatever factors the rows and columns came with are undone. Conjugate gradients, as Curtis and Reid proposed.
template <class I> Array<double> least_squares_columns(const Costs<I>& a)
{
    constexpr int most_steps = 200;
    constexpr double square_error_of_a_column = 1e-3;
    const i64 n = a.pattern.n;
    Array<double> x(n, 0.0), count(n, 0.0), residual(n, 0.0), direction(n, 0.0), image(n);
    // Adds to each column by how much the values of its entries exceed the means of their rows.
    const auto add_deviations = [&](const auto& value_of, Array<double>& sums) {
        for (i64 i = 0; i < n; ++i) {
            double sum = 0, entries = 0;
            a.for_row(i, [&](I j, double cost) {
                sum += value_of(j, cost);
                ++entries;
            });
            const double mean = sum / std::max(entries, 1.0);
            a.for_row(i, [&](I j, double cost) { sums[j] += value_of(j, cost) - mean; });
        }
    };
    for (i64 i = 0; i < n; ++i) a.for_row(i, [&](I j, double) { ++count[j]; });
    for (double& entries : count) entries = std::max(entries, 1.0);
    add_deviations([](I, double cost) { return cost; }, residual);
    double error = INFINITY;
    for (int step = 0; step < most_steps; ++step) {
        const double before = std::exchange(error, 0);
        for (i64 j = 0; j < n; ++j) error += residual[j] * residual[j] / count[j];
        if (error <= square_error_of_a_column * double(n)) break;
        for (i64 j = 0; j < n; ++j) {
            direction[j] = residual[j] / count[j] + error / before * direction[j];
            image[j] = 0;
        }
        add_deviations([&](I j, double) { return direction[j]; }, image);
        const double length = error / std::inner_product(image.begin(), image.end(), direction.begin(), 0.0);
        for (i64 j = 0; j < n; ++j) {
            x[j] += length * direction[j];
            residual[j] -= length * image[j];
        }
    }
    return x;
}

// The highest exponents for the rows that the given ones of the columns allow, and then the highest for the columns.
// Those without entries get 0.
template <class I> Exponents highest_exponents(const Costs<I>& a, const Array<double>& columns)
{
    const i64 n = a.pattern.n;
    Exponents e{Array<double>(n, INFINITY), Array<double>(n, INFINITY)};
    for (i64 i = 0; i < n; ++i) {
        a.for_row(i, [&](I j, double cost) { e.row[i] = std::min(e.row[i], cost - columns[j]); });
        a.for_row(i, [&](I j, double cost) { e.column[j] = std::min(e.column[j], cost - e.row[i]); });
    }
    for (Array<double>* const exponents : {&e.row, &e.column}) std::ranges::replace(*exponents, double(INFINITY), 0.0);
    return e;
}

// The matching of rows to columns with the largest product, by shortest augmenting paths. The dual variables are the
// exponents: no entry costs less than those of its row and column together, and matched ones cost just that. Where
// there is no full matching, as many rows as possible are matched and the exponents mean nothing.
template <class I> class Matching {
public:
    Array<I> column_of, row_of;  // -1 if unmatched
    Exponents exponents;

    explicit Matching(const Costs<I>& a) : a_(a), n_(a.pattern.n)
    {
        // Many exponents fit a matching, and the search stops at the first: if it has far to go, they make the scaled
        // matrix as ill-conditioned as they can. So it starts from the matrix as it is only if that is nearly as good.
        start_from(highest_exponents(a, Array<double>(n_, 0.0)));
        if (first_unmatched_row() >= 0) {
            Exponents evened = highest_exponents(a, least_squares_columns(a));
            if (sum_of(evened) > sum_of(exponents) + least_gain_of_a_row * double(n_)) start_from(std::move(evened));
        }
        for (i64 i = 0; i < n_; ++i)
            if (column_of[i] < 0) augment(I(i));
    }

    // -1 if the matching is full.
    i64 first_unmatched_row() const
    {
        const i64 i = std::ranges::find(column_of, -1) - column_of.begin();
        return i < n_ ? i : -1;
    }

private:
    static constexpr double least_gain_of_a_row = 0.05;
    static constexpr double settled = -1;  // as a distance: no path can improve on it

    double slack(i64 i, i64 j, double cost) const
    {
        return std::max(cost - exponents.row[i] - exponents.column[j], 0.0);
    }

    // A lower bound of the matching's cost; the search raises it until they meet.
    double sum_of(const Exponents& e) const
    {
        double sum = 0;
        for (i64 i = 0; i < n_; ++i) sum += e.row[i] + e.column[i];
        return sum;
    }

    void start_from(Exponents start)
    {
        exponents = std::move(start);
        column_of.assign(n_, -1);
        row_of.assign(n_, -1);
        for (i64 i = 0; i < n_; ++i) match_cheaply(i, true);
        for (i64 i = 0; i < n_; ++i) match_cheaply(i, false);
    }

    // Among equals the diagonal goes first: it keeps what symmetry the pattern has.
    void match_cheaply(i64 i, bool diagonal_only)
    {
        if (column_of[i] >= 0) return;
        a_.for_row(i, [&](I j, double cost) {
            if (column_of[i] >= 0 || row_of[j] >= 0 || (diagonal_only && j != i) || slack(i, j, cost) > 0) return;
            column_of[i] = j;
            row_of[j] = I(i);
        });
    }

    // Returns the nearest free column and its distance, or -1.
    std::pair<I, double> search(I start)
    {
        I nearest = -1;
        double bound = INFINITY;
        const auto scan = [&](I i, double from) {
            a_.for_row(i, [&](I j, double cost) {
                const double to = from + slack(i, j, cost);
                if (to >= bound || to >= distance_[j]) return;
                if (distance_[j] == INFINITY) reached_.push_back(j);
                distance_[j] = to;
                came_from_[j] = i;
                if (row_of[j] < 0) {
                    nearest = j;
                    bound = to;
                    return;
                }
                heap_.push_back({to, pushes_++, j});
                std::ranges::push_heap(heap_, std::greater());
            });
        };
        for (scan(start, 0); !heap_.empty() && heap_[0].distance < bound;) {
            std::ranges::pop_heap(heap_, std::greater());
            const Candidate next = heap_.back();
            heap_.pop_back();
            if (distance_[next.column] == settled) continue;
            distance_[next.column] = settled;
            passed_.push_back(next);
            scan(row_of[next.column], next.distance);
        }
        return {nearest, bound};
    }

    void augment(I start)
    {
        if (distance_.empty()) {
            distance_.assign(n_, INFINITY);
            came_from_.resize(n_);
        }
        heap_.clear();
        passed_.clear();
        reached_.clear();
        const auto [free, length] = search(start);
        // No later path can lead through the columns of a search that failed: they stay settled.
        if (free < 0) return;
        exponents.row[start] += length;
        for (const Candidate& c : passed_) {
            exponents.column[c.column] -= length - c.distance;
            exponents.row[row_of[c.column]] += length - c.distance;
        }
        for (I j = free; j >= 0;) {
            row_of[j] = came_from_[j];
            std::swap(j, column_of[row_of[j]]);
        }
        for (const I j : reached_) distance_[j] = INFINITY;
    }

    struct Candidate {
        double distance;
        i64 age;  // equal distances are searched breadth first, which keeps the paths short
        I column;
        auto operator<=>(const Candidate&) const = default;
    };

    Costs<I> a_;
    i64 n_;
    Array<double> distance_;
    Array<I> came_from_, reached_;
    Array<Candidate> heap_, passed_;
    i64 pushes_ = 0;
};

// Whether a full matching only trades the diagonal for somewhat larger entries. Where a flow runs in circles, it would
// shift whole circles, and leave a matrix that can't be factored without pivots from afar. What a cycle of the matching
// gains is the same in whatever units rows and columns come.
template <class I> bool gains_little(const Costs<I>& a, const Matching<I>& matching)
{
    Array<char> seen(a.pattern.n, 0);
    for (i64 first = 0; first < a.pattern.n; ++first) {
        double gain = 0, length = 0;
        for (I i = I(first); !seen[i]; i = matching.column_of[i]) {
            const i64 p = a.pattern.find(i, i);
            const double cost =
                (p < 0 ? INFINITY : a.cost[p]) - matching.exponents.row[i] - matching.exponents.column[i];
            if (cost > highest_gain_of_a_row) return false;
            gain += cost;
            ++length;
            seen[i] = 1;
        }
        if (gain > highest_gain_of_a_cycle * length) return false;
    }
    return true;
}

// Rows of a symmetric matrix that are to be eliminated together, each next to one that it has an entry with.
template <class I> struct PivotGroups {
    Array<I> start, rows;

    i64 count() const { return i64(start.size()) - 1; }
    bool all_single() const { return start.empty() || count() == i64(rows.size()); }
};

// Cuts the cycles and paths of a matching into pairs. One of odd length leaves out the row with the best diagonal
// entry; if none is fit for a pivot, a short one stays whole. diagonal(i) is the cost of the scaled entry.
template <class I, class Diagonal> PivotGroups<I> pair_rows(const Matching<I>& matching, const Diagonal& diagonal)
{
    constexpr i64 longest_group = 15;
    const i64 n = i64(matching.column_of.size());
    PivotGroups<I> groups{Array<I>(1, 0), {}};
    Array<I>& rows = groups.rows;
    rows.reserve(n);
    Array<char> taken(n, 0);
    const auto cut = [&](I from, bool cycle) {
        const i64 first = i64(rows.size());
        for (I i = from; i >= 0 && !taken[i]; i = matching.column_of[i]) {
            taken[i] = 1;
            rows.push_back(i);
        }
        const i64 end = i64(rows.size());
        i64 single = end;
        if ((end - first) % 2) {
            single = first;
            for (i64 k = first; k < end; k += cycle ? 1 : 2)
                if (diagonal(rows[k]) < diagonal(rows[single])) single = k;
            if (end - first <= longest_group && diagonal(rows[single]) > highest_cost_of_a_pivot)
                return groups.start.push_back(I(end));
            if (cycle) std::rotate(rows.begin() + first, rows.begin() + std::exchange(single, first), rows.end());
        }
        for (i64 k = first; k < end;) {
            k += k == single ? 1 : 2;
            groups.start.push_back(I(k));
        }
    };
    for (i64 i = 0; i < n; ++i)
        if (matching.row_of[i] < 0) cut(I(i), false);
    for (i64 i = 0; i < n; ++i) cut(I(i), true);
    return groups;
}

}  // namespace vok::solver
