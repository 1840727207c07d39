// The factor of a sparse QR factorization, and the work on one front that makes a part of it.
#pragma once

#include <memory>
#include <random>

#include "core/sparse/qr/panel.hpp"

namespace vok::sparse::qr {

// A pivot is dead when no row is left for it or, in the tolerant form, next to nothing of its column. It gets no
// reflector and uses up no row; its row of R has a diagonal only, and its unknown is 0.
constexpr i64 dead = -1;

// Next to nothing is what roundings may have left of a dependent column, or less than the least norm (times the largest
// one, in a matrix of small numbers).
constexpr double least_norm = 1e-16;

// The pools, which serve any number of factorizations.
template <class T> struct Factor {
    // What a front has in memory of its own, because dead pivots in it or below it made it outgrow its places.
    struct Excess {
        Array<i64> labels;
        Array<T> panels, contribution;
    };

    struct Shape {
        i64 rows, live;
        i64* labels;  // each row stands for a row of A, whose place in vectors it uses
        T* panels;    // one after the other
        std::unique_ptr<Excess> excess;
    };

    const FrontTree& tree;
    const Layout layout;
    Array<Shape> shapes;
    Array<i64> labels;
    Array<i64> stairs;     // beside the tree's columns
    Array<i64> pivot_row;  // by column number: the label of its row of R, or dead
    Array<T> r;            // a front's rows of R, each as long as the front is wide
    Array<T> reflectors;

    explicit Factor(const FrontTree& tree)
        : tree(tree),
          layout(tree),
          shapes(tree.size()),
          labels(layout.totals().labels),
          stairs(tree.columns.size()),
          pivot_row(tree.numbers())
    {
    }

    // By far the largest arrays wait until it is clear that they are needed.
    void make_room()
    {
        r.resize(layout.totals().r);
        reflectors.resize(layout.totals().reflectors);
    }

    Excess& excess(i64 f)
    {
        std::unique_ptr<Excess>& excess = shapes[f].excess;
        if (!excess) excess = std::make_unique<Excess>();
        return *excess;
    }

    void drop_excess()
    {
        for (Shape& shape : shapes) shape.excess.reset();
    }

    i64 most_rows() const
    {
        i64 rows = 0;
        for (const Shape& shape : shapes) rows = std::max(rows, shape.rows);
        return rows;
    }

    Contribution contribution(i64 f) const { return {tree.fronts[f], shapes[f].rows - shapes[f].live}; }
};

template <class T> struct Tolerances {
    Array<Samples<T>> z;  // by column number; empty in the plain form
    Array<Samples<T>> w;  // beside the tree's columns
    T least = 0, dead_diagonal = 1;
};

// A dead pivot gets the largest norm of a column with two entries or more, where that can be divided by.
template <class T> Tolerances<T> tolerances_for(const FrontTree& tree, const T* values)
{
    struct Column {
        long double squares = 0;  // has the range for the square of any double
        i64 entries = 0;
    };
    const Rows& a = tree.a;
    Array<Column> columns(tree.numbers());
    for (const Front& front : tree.fronts)
        for (const i64 row : tree.rows_starting(front.first, front.pivots))
            for (i64 k = a.start[row]; k < a.start[row + 1]; ++k) {
                const long double value = values[a.first_value[row] + k - a.start[row]];
                Column& column = columns[tree.columns[front.list + a.column[k]]];
                column.squares += value * value;
                ++column.entries;
            }

    long double most_squares = 0;
    for (const Column& column : columns) most_squares = std::max(most_squares, column.squares);
    const long double shortest = least_norm * std::min(1.0L, std::sqrt(most_squares));
    const T least = std::max(T(shortest), std::numeric_limits<T>::min());

    Tolerances<T> tolerances{Array<Samples<T>>(tree.numbers()), Array<Samples<T>>(tree.columns.size()), least};
    T largest = 0;
    std::mt19937_64 bits;
    for (i64 j = 0; j < tree.numbers(); ++j) {
        const T norm = T(std::sqrt(columns[j].squares));
        const auto drawn = bits();
        for (i64 k = 0; k < samples; ++k) tolerances.z[j].values[k] = T(int8_t(drawn >> 8 * k)) / 128 * norm;
        if (columns[j].entries > 1) largest = std::max(largest, norm);
    }
    if (std::isnormal(largest)) tolerances.dead_diagonal = largest;
    return tolerances;
}

// One thread's buffers. For each front it assembles, factors, passes on and keeps. They grow with the fronts that the
// thread gets, and std::bad_alloc is thrown where they can't.
template <class T> class FrontWorker {
public:
    FrontWorker(Factor<T>& factor, const T* values, Tolerances<T>& tolerances, T* store)
        : factor_(factor),
          tree_(factor.tree),
          layout_(factor.layout),
          values_(values),
          tolerances_(tolerances),
          store_(store)
    {
    }

    // Stacks the rows in the order of their first columns. The children must have passed theirs on.
    void assemble(i64 f)
    {
        const Front& front = tree_.fronts[f];
        const i64 pitch = pitch_of(front);
        i64* const stair = stair_of(front);
        const i64 rows = count_stairs(
            tree_, f, [&](i64 child) { return factor_.contribution(child); }, stair);
        make_room(f, rows);
        // When all rows have their places, each stair has moved behind those that start in its column.
        const auto new_row = [&](i64 lead, i64 label) {
            factor_.shapes[f].labels[stair[lead]] = label;
            T* const row = &matrix_[stair[lead]++ * pitch];
            std::fill_n(row, pitch, T(0));
            return row;
        };

        const Rows& a = tree_.a;
        for (i64 j = 0; j < front.pivots; ++j)
            for (const i64 i : tree_.rows_starting(front.first + j)) {
                T* const row = new_row(j, i);
                const T* value = values_ + a.first_value[i];
                for (i64 k = a.start[i]; k < a.start[i + 1]; ++k) row[a.column[k]] += *value++;
            }
        for (const i64 child : tree_.children(f)) {
            const Contribution passed = factor_.contribution(child);
            const i64* const places = tree_.places_in_parent(tree_.fronts[child]);
            const i64* const labels = factor_.shapes[child].labels + factor_.shapes[child].live;
            const i64 end = tree_.fronts[child].rest();
            for (i64 k = 0; k < passed.rows; ++k) {
                T* const row = new_row(places[passed.lead(k)], labels[k]);
                const T* value = contribution_row(child, passed, k);
                for (i64 j = passed.lead(k); j < end; ++j) row[places[j]] = *value++;
            }
            if (factor_.shapes[child].excess) recycle(factor_.shapes[child].excess->contribution);
        }
        if (is_tolerant()) gather_samples(f);
    }

    // F := Q' F, which has the rows of R on top and below them those for the parent.
    void factorize(i64 f, Helpers helpers)
    {
        const Front& front = tree_.fronts[f];
        const i64* const stair = stair_of(front);
        const i64* const labels = factor_.shapes[f].labels;
        const Dependence<T> dependence{samples_of(front), tolerances_.least};
        i64* const pivot_row = &factor_.pivot_row[front.first];
        const i64 rows = factor_.shapes[f].rows;
        PanelStep<T> step(matrix_.data(), front.width, pitch_of(front), stair, &matrix_[numbers_of(front, rows)]);
        i64 kept = 0;
        const auto run = [&](const Panel& panel, bool tolerant) {
            const i64 live =
                step.run(panel, tolerant ? &dependence : nullptr, room_for_panel(f, kept, panel.numbers()), helpers);
            if (live > 0) kept += Panel(panel.column, panel.row, live, stair).numbers();
            return live;
        };

        i64 row = 0;
        for (i64 j = 0; j < front.pivots;) {
            const i64 planned = std::min({pivot_panel, front.pivots - j, rows - row});
            const i64 live = planned > 0 ? run({j, row, planned, stair}, is_tolerant()) : 0;
            std::copy_n(labels + row, live, pivot_row + j);
            j += live;
            row += live;
            if (live < planned || planned == 0) pivot_row[j++] = dead;
        }
        factor_.shapes[f].live = row;

        if (factor_.contribution(f).triangular)
            for (i64 j = front.pivots; j < front.width; j += contribution_panel, row += contribution_panel)
                run({j, row, std::min(contribution_panel, front.width - j), stair}, false);
        settle_panels(f, kept);
    }

    void pass_on(i64 f)
    {
        const Front& front = tree_.fronts[f];
        const Contribution passed = factor_.contribution(f);
        if (passed.rows > layout_.room(f).slots)
            factor_.excess(f).contribution = buffer_for(passed.numbers(passed.rows));
        for (i64 k = 0; k < passed.rows; ++k) {
            const T* const row = &matrix_[(factor_.shapes[f].live + k) * pitch_of(front)];
            std::copy(row + front.pivots + passed.lead(k), row + front.width, contribution_row(f, passed, k));
        }
    }

    // Stores the rows of R; false if one has a zero on its diagonal.
    bool keep(i64 f) const
    {
        const Front& front = tree_.fronts[f];
        const T* row = matrix_.data();
        bool regular = true;
        for (i64 j = 0; j < front.pivots; ++j) {
            T* const r = &factor_.r[layout_.places[f].r + j * front.width];
            if (factor_.pivot_row[front.first + j] == dead) {
                std::fill(r + j, r + front.width, T(0));
                r[j] = tolerances_.dead_diagonal;
            } else {
                std::copy(row + j, row + front.width, r + j);
                row += pitch_of(front);
            }
            regular &= r[j] != 0;
        }
        return regular;
    }

private:
    // So many stand before what a PanelStep works in.
    static i64 numbers_of(const Front& front, i64 rows)
    {
        return ceil_div(rows * pitch_of(front), strip_unit) * strip_unit;
    }

    i64* stair_of(const Front& front) const { return &factor_.stairs[front.list]; }

    bool is_tolerant() const { return !tolerances_.z.empty(); }

    Samples<T>* samples_of(const Front& front) const { return is_tolerant() ? &tolerances_.w[front.list] : nullptr; }

    void gather_samples(i64 f)
    {
        const Front& front = tree_.fronts[f];
        Samples<T>* const w = samples_of(front);
        std::copy_n(&tolerances_.z[front.first], front.pivots, w);
        std::fill_n(w + front.pivots, front.rest(), Samples<T>(0));
        for (const i64 child : tree_.children(f)) {
            const Front& below = tree_.fronts[child];
            const i64* const places = tree_.places_in_parent(below);
            const Samples<T>* const passed = samples_of(below) + below.pivots;
            for (i64 j = 0; j < below.rest(); ++j)
                for (i64 k = 0; k < samples; ++k) w[places[j]].values[k] += passed[j].values[k];
        }
    }

    T* contribution_row(i64 f, const Contribution& passed, i64 k) const
    {
        const auto& excess = factor_.shapes[f].excess;
        if (excess && !excess->contribution.empty()) return &excess->contribution[passed.numbers(k)];
        return store_ + layout_.contribution_row(f, k);
    }

    // A front's contribution is about as large as what it has read, and fresh pages are dear.
    void recycle(Array<T>& contribution)
    {
        if (contribution.size() > spare_.size()) spare_.swap(contribution);
        contribution = Array<T>();
    }

    Array<T> buffer_for(i64 numbers)
    {
        const i64 size = i64(spare_.size());
        return numbers <= size && size <= 2 * numbers ? std::exchange(spare_, Array<T>()) : Array<T>(numbers);
    }

    void make_room(i64 f, i64 rows)
    {
        auto& shape = factor_.shapes[f];
        shape.rows = rows;
        shape.labels = factor_.labels.data() + layout_.places[f].labels;
        shape.panels = factor_.reflectors.data() + layout_.places[f].reflectors;
        const Front& front = tree_.fronts[f];
        fit_matrix(numbers_of(front, rows) + panel_work(rows, front.width));
        if (rows <= layout_.room(f).labels) return;
        factor_.excess(f).labels.resize(rows);
        shape.labels = shape.excess->labels.data();
    }

    // Most threads get small fronts only. If each had room for the largest one, the C library would hand all that back
    // to the system after every factorization, and fresh pages are dear.
    void fit_matrix(i64 size)
    {
        if (size <= i64(matrix_.size())) return;
        const i64 largest = layout_.largest_front + strip_unit + panel_work(layout_.most_rows, layout_.most_columns);
        if (size > largest) return enlarge(matrix_, 0, size);
        matrix_ = Array<T>();
        matrix_.resize(size <= batch_numbers ? std::min(batch_numbers, largest) : largest);
    }

    // Keeps the first `kept` numbers. The next front is often a little larger still.
    static void enlarge(Array<T>& buffer, i64 kept, i64 size)
    {
        if (size <= i64(buffer.size())) return;
        Array<T> larger(size + size / 4);
        std::copy_n(buffer.data(), kept, larger.data());
        buffer = std::move(larger);
    }

    // The panels of a front that outgrow their place lie in `panels` until their number is known.
    T* room_for_panel(i64 f, i64 kept, i64 numbers)
    {
        T*& place = factor_.shapes[f].panels;
        const bool moved = place == panels_.data();
        if (!moved && kept + numbers <= layout_.room(f).reflectors) return place + kept;
        enlarge(panels_, moved ? kept : 0, kept + numbers);
        if (!moved) std::copy_n(place, kept, panels_.data());
        place = panels_.data();
        return place + kept;
    }

    void settle_panels(i64 f, i64 kept)
    {
        if (factor_.shapes[f].panels != panels_.data()) return;
        Array<T>& own = factor_.excess(f).panels;
        own.resize(kept);
        std::copy_n(panels_.data(), kept, own.data());
        factor_.shapes[f].panels = own.data();
    }

    Factor<T>& factor_;
    const FrontTree& tree_;
    const Layout& layout_;
    const T* const values_;
    Tolerances<T>& tolerances_;
    T* const store_;  // of all contributions
    Array<T> matrix_, panels_, spare_;
};

// Calls visit(panel, kept) for each panel of a front.
template <class T, class Visit> void for_panels(const Factor<T>& factor, i64 f, const Visit& visit)
{
    const Front& front = factor.tree.fronts[f];
    const i64* const stair = &factor.stairs[front.list];
    const i64* const pivot_row = &factor.pivot_row[front.first];
    const T* kept = factor.shapes[f].panels;
    i64 j = 0, row = 0;
    const auto next = [&](i64 width) {
        const Panel panel(j, row, width, stair);
        visit(panel, kept);
        kept += panel.numbers();
        j += width;
        row += width;
    };
    while (j < front.pivots) {
        const i64 live =
            std::find(pivot_row + j, pivot_row + std::min(j + pivot_panel, front.pivots), dead) - (pivot_row + j);
        if (live > 0)
            next(live);
        else
            ++j;
    }
    const Contribution passed = factor.contribution(f);
    while (passed.triangular && j < front.width) next(std::min(contribution_panel, front.width - j));
}

// Applies the transposed reflectors of a front to y, which has the rows of A. `gathered` has room for the front's.
template <class T> void apply_front(const Factor<T>& factor, i64 f, T* y, T* gathered)
{
    const auto& shape = factor.shapes[f];
    for (i64 i = 0; i < shape.rows; ++i) gathered[i] = y[shape.labels[i]];
    for_panels(factor, f, [&](const Panel& panel, const T* kept) { apply_panel(panel, kept, gathered); });
    const i64 used = shape.live + factor.contribution(f).rows;
    for (i64 i = 0; i < used; ++i) y[shape.labels[i]] = gathered[i];
}

// The way back: y gets the front's rows from those of R and what the parent has left.
template <class T> void apply_front_back(const Factor<T>& factor, i64 f, T* y, T* gathered)
{
    const auto& shape = factor.shapes[f];
    const i64 used = shape.live + factor.contribution(f).rows;
    for (i64 i = 0; i < used; ++i) gathered[i] = y[shape.labels[i]];
    std::fill(gathered + used, gathered + shape.rows, T(0));
    Array<std::pair<Panel, const T*>> panels;
    for_panels(factor, f, [&](const Panel& panel, const T* kept) { panels.emplace_back(panel, kept); });
    for (; !panels.empty(); panels.pop_back()) apply_panel(panels.back().first, panels.back().second, gathered, false);
    for (i64 i = 0; i < shape.rows; ++i) y[shape.labels[i]] = gathered[i];
}

// Back substitution with the rows of R of a small front. z has the front's columns: the right-hand sides of its
// pivots, which become their unknowns, and the unknowns of the rest.
template <class T> void substitute(const Front& front, const T* r, T* z)
{
    for (i64 j = front.pivots - 1; j >= 0; --j) {
        const T* const row = r + j * front.width;
        z[j] = (z[j] - sum_of_products(j + 1, front.width, row, z)) / row[j];
    }
}

// Forward substitution with the same rows as the columns of R'. What the pivots take from the rest is subtracted there.
template <class T> void eliminate(const Front& front, const T* r, T* z)
{
    for (i64 j = 0; j < front.pivots; ++j) {
        const T* const row = r + j * front.width;
        const T unknown = z[j] /= row[j];
        for (i64 k = j + 1; k < front.width; ++k) z[k] -= unknown * row[k];
    }
}

}  // namespace vok::sparse::qr
