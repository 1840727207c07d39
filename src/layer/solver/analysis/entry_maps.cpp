/*
 * Finds, for each entry of A, the place in the factor's panels to which its value goes.
 * EntryMapper counts the records of each column of L and row of U, turns the counts into starts,
 * writes records that name the other index, and then replaces these indices by places. Counting
 * and writing both go through for_entries, so they agree on where an entry belongs. Starts,
 * positions and sources count from 1, which leaves the sign of a position free to mark a mirrored
 * entry.
 */
#include "layer/solver/analysis/entry_maps.hpp"

#include <atomic>

#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

namespace {

// An entry gets a record in its column of L or in its row of U. That names the other index first; then, supernode by
// supernode, it becomes a place in the panel. Threads may share the work.
template <class I, bool shared> class EntryMapper {
public:
    EntryMapper(Symbolic<I>& to, const Pattern<I>& a, const Order<I>& order, const I* match)
        : to_(to), structure_(to.structure()), a_(a), order_(order), match_(match), panel_end_(a.n)
    {
        structure_.block = 1;  // fixed blocks are entries as they are
    }

    void run()
    {
        for_items(structure_.supernodes, a_.n, [&](i64 s) {
            const Shape shape = structure_.shape(s);
            std::fill_n(panel_end_.begin() + shape.first, shape.width, I(shape.first + shape.width));
        });
        // While the records are written, start[j + 1] is the next one of column j.
        I *const l_start = reset(to_.l_entry_start), *const u_start = has_upper() ? reset(to_.u_entry_start) : nullptr;
        // Counts go two places on, so that after the summing column j begins at start[j + 1], and
        // after the writing at start[j]. With 2 and 1 records in two columns, {0, 0, 2, 1} becomes
        // {1, 1, 3, 4} and then {1, 3, 4, 4}, whose last element is surplus and dropped.
        for_entries([&](i64 column, i64, i64) { increment(l_start[column + 2]); },
                    [&](i64 row, i64, i64) { increment(u_start[row + 2]); });
        to_.l_entry_pos.resize(sum_up(to_.l_entry_start));
        to_.u_entry_pos.resize(has_upper() ? sum_up(to_.u_entry_start) : 0);
        to_.entry_source.resize(a_.entries());
        write_records(l_start, u_start);
        to_.l_entry_start.pop_back();
        if (has_upper()) to_.u_entry_start.pop_back();
        place_records();
        // This comes last, since place_records needs the starts by column.
        if (structure_.variable()) count_by_nodes();
    }

private:
    bool has_upper() const { return structure_.u_ptr != nullptr; }

    I* reset(Array<I>& start) const
    {
        start.assign(a_.n + 2, 0);
        return start.data();
    }

    // Returns the number of records.
    static i64 sum_up(Array<I>& start)
    {
        start[0] = 1;
        std::partial_sum(start.begin(), start.end(), start.begin());
        return start.back() - 1;
    }

    // Returns the old value. Relaxed order is enough, as each call only needs a number of its own;
    // with several threads the order of the records within a column may vary.
    static I increment(I& counter)
    {
        return shared ? std::atomic_ref(counter).fetch_add(1, std::memory_order_relaxed) : counter++;
    }

    // Calls lower(column, row + 1, entry) or upper(row, column + 1, entry) for all entries. If A is a triangle that
    // holds the mirror image of an entry of L, the row is negative.
    template <class Lower, class Upper> void for_entries(const Lower& lower, const Upper& upper) const
    {
        const bool whole = has_upper();
        for_slices(a_.n, 4 * a_.entries(), [=, this, a = a_, order = order_](i64 first, i64 end) {
            for (i64 k = first; k < end; ++k) {
                const i64 i = order.position_of(k), row = match_ ? match_[k] : k, own_end = panel_end_[i];
                for (i64 p = a.first(row), row_end = a.first(row + 1); p < row_end; ++p) {
                    const i64 j = order.position_of(a.column[p]);
                    // The diagonal block belongs whole to L's panel, even above the diagonal: if a
                    // panel has rows 4 to 6, row 4 sends column 6 to L and column 7 to U.
                    if (whole)
                        j < own_end ? lower(j, i + 1, p) : upper(i, j + 1, p);
                    else
                        j <= i ? lower(j, i + 1, p) : lower(i, -(j + 1), p);
                }
            }
        });
    }

    void write_records(I* l_next, I* u_next) const
    {
        const auto write = [](I& next, i64 index, i64 entry, i64* position, I* source) {
            const I record = increment(next) - 1;
            position[record] = index;
            source[record] = I(entry + 1);
        };
        i64 *const l_position = to_.l_entry_pos.data(), *const u_position = to_.u_entry_pos.data();
        I *const l_source = to_.entry_source.data(), *const u_source = l_source + to_.l_entry_pos.size();
        for_entries([=](i64 j, i64 row, i64 entry) { write(l_next[j + 1], row, entry, l_position, l_source); },
                    [=](i64 i, i64 column, i64 entry) { write(u_next[i + 1], column, entry, u_position, u_source); });
    }

    void place_records() const
    {
        // Each slice has its own `place` and changes only the records of its supernodes. The array
        // isn't cleared between supernodes, so every index in a record must be in its supernode's
        // list, or a stale place would be used.
        for_slices(structure_.supernodes, i64(to_.rows.size()) + 2 * a_.entries(), [this](i64 first, i64 end) {
            Array<I> places(a_.n);
            I* const place = places.data();
            const auto settle = [place](const I* start, i64* positions, i64 origin) {
                for (i64 k = start[0] - 1, last = start[1] - 1; k < last; ++k) {
                    const i64 index = positions[k];
                    positions[k] = index > 0 ? origin + place[index - 1] : -(origin + place[-index - 1]);
                }
            };
            for (i64 s = first; s < end; ++s) {
                const Shape shape = structure_.shape(s);
                structure_.for_rows(structure_.list(s), [&](i64 i, i64 row) { place[row] = I(i); });
                for (i64 k = 0, j = shape.first; k < shape.width; ++k, ++j) {
                    settle(&to_.l_entry_start[j], to_.l_entry_pos.data(), 1 + shape.l_start + k * shape.height);
                    // Places count the panel's own rows first, but U's part holds only what lies
                    // behind them, hence the width taken off.
                    if (has_upper())
                        settle(&to_.u_entry_start[j], to_.u_entry_pos.data(),
                               1 + shape.u_start + k * shape.below() - shape.width);
                }
            }
        });
    }

    void count_by_nodes() const
    {
        for (Array<I>* start : {&to_.l_entry_start, &to_.u_entry_start}) {
            if (start->empty()) continue;
            // Works in place as long as row_of(node) isn't below node. Nodes that start at rows 0
            // and 2 of 3 turn {1, 3, 4, 6} into {1, 4, 6}.
            for (i64 node = 0; node <= to_.nodes; ++node) (*start)[node] = (*start)[structure_.row_of(node)];
            start->resize(to_.nodes + 1);
        }
    }

    Symbolic<I>& to_;
    Structure<I> structure_;
    const Pattern<I> a_;
    const Order<I> order_;
    const I* const match_;
    Array<I> panel_end_;  // of each row: the first row behind those that share its panel
};

}  // namespace

template <class I> void map_entries(Symbolic<I>& symbolic, const Pattern<I>& a, const Order<I>& order, const I* match)
{
    // Must ask for the same split as for_entries: with plain counters, two slices could lose
    // increments and overwrite each other's records.
    const bool shared = slices_for(a.n, 4 * a.entries()) > 1;
    shared ? EntryMapper<I, true>(symbolic, a, order, match).run()
           : EntryMapper<I, false>(symbolic, a, order, match).run();
}

template void map_entries(Symbolic<i32>&, const Pattern<i32>&, const Order<i32>&, const i32*);
template void map_entries(Symbolic<i64>&, const Pattern<i64>&, const Order<i64>&, const i64*);

}  // namespace vok::solver
