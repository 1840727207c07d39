// The sizes of all that a QR factorization writes, and each front's places in it, worked out from counts alone.
#pragma once

#include "core/sparse/qr/tree.hpp"

namespace vok::sparse::qr {

// Columns of a panel, among the pivots and among the rest.
constexpr i64 pivot_panel = 24, contribution_panel = 32;

// Kernels take the columns of a front so many at a time; its rows have room for what they overshoot.
constexpr i64 strip_unit = 8;
constexpr i64 pitch_of(const Front& front) { return front.width + strip_unit - 1; }

// Threads take small fronts in batches of about so many numbers: one by one they would fight for the queue and for
// the cache lines that neighbours share.
constexpr i64 batch_numbers = 16384;

// The rows that a front passes to its parent. Where as many are left as it has columns behind its pivots, or more, they
// are reduced to a triangle first. Row k of that has `width` - k numbers.
struct Contribution {
    i64 rows, width;
    bool triangular;

    Contribution(const Front& front, i64 rows_left)
        : rows(std::min(rows_left, front.rest())), width(front.rest()), triangular(rows_left >= front.rest())
    {
    }

    // Where a row starts, counted from the first column behind the pivots.
    i64 lead(i64 row) const { return triangular ? row : 0; }

    // The numbers of so many rows.
    i64 numbers(i64 rows) const { return rows * width - (triangular ? rows * (rows - 1) / 2 : 0); }
};

// stair[j] := the number of a front's rows that start left of column j. Returns the number of all.
template <class ContributionOf>
i64 count_stairs(const FrontTree& tree, i64 f, const ContributionOf& contribution_of, i64* stair)
{
    const Front& front = tree.fronts[f];
    for (i64 j = 0; j < front.pivots; ++j) stair[j] = i64(tree.rows_starting(front.first + j).size());
    std::fill_n(stair + front.pivots, front.rest(), 0);
    for (const i64 child : tree.children(f)) {
        const Contribution passed = contribution_of(child);
        const i64* const places = tree.places_in_parent(tree.fronts[child]);
        for (i64 k = 0; k < passed.rows; ++k) ++stair[places[passed.lead(k)]];
    }
    i64 rows = 0;
    for (i64 j = 0; j < front.width; ++j) stair[j] = std::exchange(rows, rows + stair[j]);
    return rows;
}

// The reflectors of some columns of a front. They end where the last one's rows do: `stair` counts, for each column,
// the rows that start in it or before it.
struct Panel {
    i64 column, row, width, height;

    Panel(i64 column, i64 row, i64 width, const i64* stair)
        : column(column), row(row), width(width), height(std::max(stair[column + width - 1] - row, width))
    {
    }

    i64 numbers() const { return width * height; }
};

// Exact, unless columns turn out to be dependent: each of them leaves one more row to the parent. A front that outgrows
// its places gets memory of its own then.
class Layout {
public:
    struct Place {
        i64 labels, slots, r, reflectors;
    };

    Array<Place> places;  // of each front, and behind them the totals
    // Row k of a contribution lies in the store at slot_start[slots[place.slots + k]]. A front takes over the slots of
    // its children, whose rows it has read by then.
    Array<i64> slots, slot_start;
    Array<i64> batch_start;
    i64 most_rows = 0, most_columns = 0, largest_front = 0;

    explicit Layout(const FrontTree& tree) : places(tree.size() + 1), slot_start(1, 0)
    {
        for (const Front& front : tree.fronts) most_columns = std::max(most_columns, front.width);
        Array<i64> stair(most_columns);
        Array<Contribution> passed;
        passed.reserve(tree.size());
        slots.reserve(tree.columns.size());
        i64 in_batch = batch_numbers + 1;
        for (i64 f = 0; f < tree.size(); ++f) {
            const Front& front = tree.fronts[f];
            const i64 rows = count_stairs(
                tree, f, [&](i64 child) { return passed[child]; }, stair.data());
            passed.emplace_back(front, std::max<i64>(rows - front.pivots, 0));
            assign_slots(tree, f, passed.back());
            const i64 reflectors = reflectors_of(front, rows, stair.data());
            places[f + 1] = {places[f].labels + rows, i64(slots.size()), places[f].r + front.pivots * front.width,
                             places[f].reflectors + reflectors};

            const i64 numbers = rows * pitch_of(front);
            most_rows = std::max(most_rows, rows);
            largest_front = std::max(largest_front, numbers);
            if (in_batch + numbers > batch_numbers) {
                batch_start.push_back(f);
                in_batch = 0;
            }
            in_batch += numbers;
        }
        batch_start.push_back(tree.size());
        std::partial_sum(slot_start.begin(), slot_start.end(), slot_start.begin());
    }

    const Place& totals() const { return places.back(); }
    i64 batches() const { return i64(batch_start.size()) - 1; }

    // How much of everything a front has.
    Place room(i64 f) const
    {
        const Place &here = places[f], &next = places[f + 1];
        return {next.labels - here.labels, next.slots - here.slots, next.r - here.r, next.reflectors - here.reflectors};
    }

    i64 contribution_row(i64 f, i64 k) const { return slot_start[slots[places[f].slots + k]]; }

private:
    // Until they are summed up, slot_start has the slots' lengths, one place behind their numbers.
    void assign_slots(const FrontTree& tree, i64 f, Contribution passed)
    {
        const size_t first = slots.size(), end = first + passed.rows;
        for (const i64 child : tree.children(f))
            for (i64 k = places[child].slots; k < places[child + 1].slots && slots.size() < end; ++k)
                slots.push_back(slots[k]);
        while (slots.size() < end) {
            slots.push_back(i64(slot_start.size()) - 1);
            slot_start.push_back(0);
        }
        for (i64 k = 0; k < passed.rows; ++k) {
            i64& length = slot_start[slots[first + k] + 1];
            length = std::max(length, tree.fronts[f].rest() - passed.lead(k));
        }
    }

    i64 reflectors_of(const Front& front, i64 rows, i64* stair) const
    {
        // The rows that start in a column or before it are those that start left of the next.
        std::shift_left(stair, stair + front.width, 1);
        stair[front.width - 1] = rows;
        i64 numbers = 0;
        const auto add = [&](i64 first, i64 end, i64 width) {
            for (i64 j = first; j < end; j += width) numbers += Panel(j, j, std::min(width, end - j), stair).numbers();
        };
        add(0, std::min(front.pivots, rows), pivot_panel);
        if (rows >= front.width) add(front.pivots, front.width, contribution_panel);
        return numbers;
    }
};

}  // namespace vok::sparse::qr
