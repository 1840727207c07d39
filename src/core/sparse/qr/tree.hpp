// The fronts of a QR factorization. A front is a dense matrix that stacks the rows of A that start in its pivot
// columns and the rows that its children have left over; it makes the rows of R for its pivots and leaves the rest to
// its parent. Columns go by their numbers, which are their places in A P; empty columns have none.
#pragma once

#include "core/sparse/qr/columns.hpp"

namespace vok::sparse::qr {

// Successive columns share a front as long as that gives R at most this share of zeros more.
constexpr double most_zeros = 0.1;

// By column number.
struct ColumnOrder {
    Array<i64> column;  // of A
    Array<i64> parent;  // in the elimination tree, or -1
    Array<i64> length;  // of the row of R
};

struct Front {
    i64 first;   // number of its first pivot; the others follow
    i64 pivots;  // its first columns
    i64 width;   // all its columns
    i64 parent;  // or -1
    i64 list;    // where its columns start in the tree's lists

    i64 rest() const { return width - pivots; }
};

// Fronts are numbered as they are worked on: the leaves, then each front as soon as all its children have a number.
class FrontTree {
public:
    Rows a;                            // its columns are places in the row's front
    Array<i64> column_of_a;            // by number
    Array<i64> lead_start, lead_rows;  // the rows of A that start at each column
    Array<Front> fronts;
    Array<i64> child_start, child_list;
    Array<i64> columns;    // of all fronts, ascending in each
    Array<i64> in_parent;  // beside those that aren't pivots, their places in the parent
    i64 leaves = 0;

    FrontTree(Rows rows, const Columns& by_columns, ColumnOrder order)
        : a(std::move(rows)), column_of_a(std::move(order.column))
    {
        const Array<i64> front_of_column = number_fronts(supernodes(order));
        solver::list_by_key(
            size(), size(), [&](i64 f) { return fronts[f].parent; }, child_start, child_list);
        const Array<i64> lead = leading_columns(by_columns);
        solver::list_by_key(
            a.size(), numbers(), [&](i64 i) { return lead[i]; }, lead_start, lead_rows);
        list_columns(by_columns, front_of_column, lead);
    }

    i64 size() const { return i64(fronts.size()); }
    i64 numbers() const { return i64(column_of_a.size()); }

    std::span<const i64> children(i64 f) const
    {
        return {child_list.data() + child_start[f], child_list.data() + child_start[f + 1]};
    }

    // The rows of A that start in so many columns from this one on.
    std::span<const i64> rows_starting(i64 column, i64 count = 1) const
    {
        return {lead_rows.data() + lead_start[column], lead_rows.data() + lead_start[column + count]};
    }

    // Where the columns of a front that aren't its pivots stand in its parent.
    const i64* places_in_parent(const Front& front) const { return in_parent.data() + front.list + front.pivots; }

private:
    // A column joins the front of the one before it where R gets few zeros by that. A front more costs time, above all
    // in a long chain, where each hands nearly all that it has to the next.
    static Array<Front> supernodes(const ColumnOrder& order)
    {
        const i64 n = i64(order.parent.size());
        Array<Front> runs;
        Array<i64> run_of(n);
        runs.reserve(n);
        double entries = 0;  // that R has in the last run
        for (i64 j = 0; j < n; ++j) {
            const bool continues = j > 0 && order.parent[j - 1] == j;
            const double pivots = continues ? double(runs.back().pivots) : 0;
            const double numbers = pivots * (pivots + 1) / 2 + (pivots + 1) * double(order.length[j]);
            entries += double(order.length[j]);
            if (!continues || numbers > (1 + most_zeros) * entries) {
                runs.push_back({j, 0, 0, -1, 0});
                entries = double(order.length[j]);
            }
            Front& run = runs.back();
            run.width = run.pivots++ + order.length[j];
            run.parent = order.parent[j];
            run_of[j] = i64(runs.size()) - 1;
        }
        for (Front& run : runs)
            if (run.parent >= 0) run.parent = run_of[run.parent];
        return runs;
    }

    // Returns the front of each column.
    Array<i64> number_fronts(const Array<Front>& runs)
    {
        Array<i64> open_children(runs.size(), 0), front_of_column(numbers());
        for (const Front& run : runs)
            if (run.parent >= 0) ++open_children[run.parent];
        fronts.reserve(runs.size());
        for (size_t k = 0; k < runs.size(); ++k)
            if (open_children[k] == 0) fronts.push_back(runs[k]);
        leaves = size();
        i64 listed = 0;
        for (i64 f = 0; f < size(); ++f) {
            fronts[f].list = std::exchange(listed, listed + fronts[f].width);
            std::fill_n(&front_of_column[fronts[f].first], fronts[f].pivots, f);
            const i64 parent = fronts[f].parent;
            if (parent >= 0 && --open_children[parent] == 0) fronts.push_back(runs[parent]);
        }
        for (Front& front : fronts)
            if (front.parent >= 0) front.parent = front_of_column[runs[front.parent].first];
        columns.resize(listed);
        in_parent.resize(listed);
        return front_of_column;
    }

    // -1 for an empty row.
    Array<i64> leading_columns(const Columns& by_columns) const
    {
        Array<i64> lead(a.size(), -1);
        for (i64 j = numbers() - 1; j >= 0; --j)
            for (const i64 entry : by_columns.entries(column_of_a[j])) lead[by_columns.row_of_entry[entry]] = j;
        return lead;
    }

    // A column belongs to the fronts on the ways from those of its rows up to its own. As the columns come in
    // ascending order, so do the lists.
    void list_columns(const Columns& by_columns, const Array<i64>& front_of_column, const Array<i64>& lead)
    {
        struct Progress {
            i64 length = 0, last = -1;
        };
        Array<Progress> progress(size());
        for (i64 j = 0; j < numbers(); ++j) {
            const auto append = [&](i64 f) {
                const i64 at = fronts[f].list + progress[f].length++;
                columns[at] = progress[f].last = j;
                return at;
            };
            const auto place_in = [&](i64 f) { return progress[f].length - (progress[f].last == j); };
            append(front_of_column[j]);
            for (const i64 entry : by_columns.entries(column_of_a[j])) {
                i64 f = front_of_column[lead[by_columns.row_of_entry[entry]]];
                a.column[entry] = place_in(f);
                for (; progress[f].last != j; f = fronts[f].parent) in_parent[append(f)] = place_in(fronts[f].parent);
            }
        }
    }
};

}  // namespace vok::sparse::qr
