// The exported entry maps, which come with the pattern in the factor's order: first each entry gets its number in A,
// then the rows are sorted and looked up in the lists of the supernodes.
#include <vok/solver_analysis.h>

#include <atomic>

#include "core/solver/problem.hpp"
#include "core/solver/single_steps/coded_pattern.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

namespace {

// Where the full maps tell their sizes in the caller's record.
constexpr i64 lower_count_word = 30, upper_count_word = 31;

// The rows of A that the rows of the factor stand for.
template <class I> struct MatchedOrder {
    // Counted from its own base, which serves for `match`, too.
    Order<I> order;
    const I* match;  // null, or counted like the order

    // Takes and returns rows counted from 0. Without a match each row stands for itself.
    i64 matched(i64 row) const { return match ? match[row] - order.base : row; }
    i64 row_at(i64 position) const { return matched(order.row_at(position)); }
};

// Returns the value from before the addition, so that each caller gets a place of its own. Relaxed
// order is enough: the threads agree on nothing but the counter, and what they store in their
// places is read after the loop.
template <class I> I fetch_add(I& counter, I amount)
{
    return std::atomic_ref(counter).fetch_add(amount, std::memory_order_relaxed);
}

// Each row gets the mirror images in whatever order threads bring them, and then its own entries.
template <class I> void permute_triangle(const Pattern<I>& a, const Order<I>& order, const CodedPattern<I>& to, I* next)
{
    // Visits the row at position i of the new order, giving the new position of each column and
    // the entry's number in A. Numbers count from 1, which leaves 0 free and lets the sign carry a
    // meaning.
    const auto for_entries = [&](i64 i, const auto& visit) {
        const i64 row = order.row_at(i);
        for (i64 p = a.first(row); p < a.first(row + 1); ++p) visit(order.position_of(a.column[p] - a.base), I(p + 1));
    };
    // A loop of its own, since these assignments would wipe out mirror images that other threads
    // had already added.
    for_items(a.n, a.n, [&](i64 i) { to.start[i + 1] = I(a.length(order.row_at(i))); });
    // Each entry off the diagonal also takes a place in the row of its column. Several threads may
    // raise the same counter.
    for_items(a.n, 4 * a.entries(), [&](i64 i) {
        for_entries(i, [&](i64 j, I) {
            if (j != i) fetch_add(to.start[j + 1], I(1));
        });
    });
    lengths_to_starts(to.start, a.n, 1);
    // From here on, `next` holds the place, counted from 1, for the next mirror image of each row.
    std::copy_n(to.start, a.n, next);
    // Own entries fill a row from its end downwards and mirror images from its start upwards; the
    // exact lengths keep them from meeting. Own entries off the diagonal get negative codes. With
    // the order unchanged, the upper triangle (0,0), (0,1), (1,1) with numbers 1, 2, 3 gives
    // starts 1, 3, 5, columns 2, 1, 1, 2 and codes -2, 1, 2, 3.
    for_items(a.n, 4 * a.entries(), [&](i64 i) {
        i64 own = to.start[i + 1] - 1;
        for_entries(i, [&](i64 j, I code) {
            --own;
            to.column[own] = I(j + 1);
            to.code[own] = j == i ? code : -code;
            if (j == i) return;
            const i64 mirror = fetch_add(next[j], I(1)) - 1;
            to.column[mirror] = I(i + 1);
            to.code[mirror] = code;
        });
    });
}

// For a matrix whose pattern is symmetric.
template <class I> void permute_whole(const Pattern<I>& a, const Order<I>& order, const CodedPattern<I>& to)
{
    // Both triangles are there, so a row keeps its length and needs no mirror images. All codes
    // are positive.
    for (i64 i = 0; i < a.n; ++i) to.start[i + 1] = I(a.length(order.row_at(i)));
    lengths_to_starts(to.start, a.n, 1);
    for_items(a.n, a.entries(), [&](i64 i) {
        const i64 row = order.row_at(i);
        for (i64 p = a.first(row), q = to.start[i] - 1; p < a.first(row + 1); ++p, ++q) {
            to.column[q] = I(order.position_of(a.column[p] - a.base) + 1);
            to.code[q] = I(p + 1);
        }
    });
}

// For any other: the pattern is that of the graph and the diagonal.
template <class I>
void permute_graph(const Pattern<I>& a, const Pattern<I>& graph, const MatchedOrder<I>& rows, const CodedPattern<I>& to)
{
    const Order<I>& order = rows.order;
    // The graph has no diagonal, hence the one more.
    for (i64 i = 0; i < a.n; ++i) to.start[i + 1] = I(graph.length(order.row_at(i)) + 1);
    lengths_to_starts(to.start, a.n, 1);
    for_items(a.n, 4 * graph.entries(), [&](i64 i) {
        i64 q = to.start[i] - 1;
        // The column comes from the graph, but the entry is looked up in the matched row of A.
        // Where A has none the code is 0; such places count for no record and are skipped when
        // records are written.
        const auto put = [&](i64 column) {
            to.column[q] = I(order.position_of(column) + 1);
            to.code[q++] = I(a.find(rows.row_at(i), column) + 1);
        };
        put(order.row_at(i));
        for (const I column : graph.row(order.row_at(i))) put(column - graph.base);
    });
}

// `codes` and `marks` have room for n numbers each.
template <class I> void sort_rows(const CodedPattern<I>& a, I* codes, I* marks)
{
    const Pattern<I> pattern = a.pattern();
    const i64 long_row = long_row_from(a.n);
    // Short rows are sorted in parallel, in place. Long ones wait for the loop below, as they
    // share the two scratch arrays and must go one by one.
    for_items(a.n, 4 * pattern.entries(), [&](i64 i) {
        if (pattern.length(i) < long_row)
            sort_pairs(a.column + pattern.first(i), a.code + pattern.first(i), pattern.length(i));
    });
    bool cleared = false;
    for (i64 i = 0; i < a.n; ++i) {
        if (pattern.length(i) < long_row) continue;
        // Cleared once, and only if there is a long row at all. It can't be left out, because
        // map_triangle hands in the array that permute_triangle used for its places.
        if (!std::exchange(cleared, true)) std::fill_n(marks, a.n, I(0));
        sort_long_row(a, i, codes, marks);
    }
}

// Every entry gets the code of its mirror image.
template <class I> void transpose_codes(const CodedPattern<I>& a)
{
    // Afterwards the part of row j right of the diagonal holds the numbers of the entries below
    // the diagonal in column j. That way the map of L can be made by going along rows, like that
    // of U.
    const Pattern<I> pattern = a.pattern();
    for_items(a.n, 4 * pattern.entries(), [&](i64 i) {
        // Goes backwards from the end of the row to the diagonal, so the rows have to be sorted.
        // Only the upper one of two mirror images starts a swap; if both did, the second would
        // undo the first, and threads would get in each other's way.
        for (i64 p = pattern.first(i + 1) - 1; p >= pattern.first(i) && a.column[p] - 1 > i; --p)
            if (const i64 mirror = pattern.find(a.column[p] - 1, i); mirror >= 0) std::swap(a.code[p], a.code[mirror]);
    });
}

// Makes the starts of a map and returns the number of its records.
template <class I> i64 count_records(const Supernodes<I>& supernodes, MapPart part, const CodedPattern<I>& a, I* start)
{
    // The length of column j goes to start[j + 1], less the places with code 0, which A doesn't
    // fill.
    for_items(supernodes.count, a.pattern().entries(), [&](i64 s) {
        for_columns_of(supernodes, s, part, a, [&](i64 j, i64, auto, i64 first, i64 end) {
            start[j + 1] = I(end - first - std::count(a.code + first, a.code + end, I(0)));
        });
    });
    // Columns behind the last supernode have no records. As `first` counts from 1, this starts at
    // the place for the length of the first such column, and does nothing if the supernodes cover
    // all n.
    std::fill(start + supernodes.first[supernodes.count], start + a.n + 1, I(0));
    lengths_to_starts(start, a.n, 1);
    // Starts count from 1, so the last one is one more than the number of records.
    return start[a.n] - 1;
}

// Needs sorted rows and the starts that count_records made for the same part and the same codes.
// Each column then has its own range of records, and supernodes can be written in parallel.
template <class I>
void write_records(const Supernodes<I>& supernodes, MapPart part, const CodedPattern<I>& a, const I* column_start,
                   const MatchedOrder<I>& rows, const EntryMap<I>& map)
{
    for_items(supernodes.count, 4 * a.pattern().entries(), [&](i64 s) {
        for_columns_of(supernodes, s, part, a, [&](i64 j, i64 k, std::span<const I> list, i64 first, i64 end) {
            // The columns of a supernode lie one after the other, each as long as its list. If the
            // first starts at 101 and the list has 5 rows, column k = 2 starts at 111, and the
            // third row of the list is at 113.
            const i64 top = column_start[j - k] + k * i64(list.size());
            auto place = list.begin();
            for (i64 p = first, record = map.start[j] - 1; p < end; ++p) {
                if (a.code[p] == 0) continue;
                // The search goes on from the last hit, as both the entries and the list ascend.
                // Each entry's row must be in the list, since the place found isn't compared with
                // it.
                place = std::lower_bound(place, list.end(), a.column[p]);
                const i64 position = top + (place - list.begin());
                // For U the row is j itself. Otherwise the entry was reached through its mirror
                // image, and its row is what the pattern has as the column.
                if (map.row) map.row[record] = I(rows.row_at(part == MapPart::upper ? j : a.column[p] - 1) + 1);
                // The sign tells an entry from A's own row from a mirrored one; only
                // permute_triangle makes negative codes. The source loses the sign.
                map.position[record] = I(a.code[p] < 0 ? -position : position);
                map.source[record++] = std::abs(a.code[p]);
            }
        });
    });
}

// Both maps of a whole matrix with so many entries. They share `source` and `row`, where those of U go to the end.
template <class I>
void write_both_maps(const Supernodes<I>& supernodes, const CodedPattern<I>& a, i64 entries, const I* l_start,
                     const I* u_start, const MatchedOrder<I>& rows, const EntryMap<I>& lower, EntryMap<I> upper)
{
    // Counted before anything is written, since it tells where the records of U begin. With 10
    // entries, 4 of them in U, L has places 0 to 5 and U has 6 to 9. `upper` is a copy, so the
    // caller's pointers don't move.
    const i64 in_upper = count_records(supernodes, MapPart::upper, a, upper.start);
    upper.source += entries - in_upper;
    if (upper.row) upper.row += entries - in_upper;
    // Has to come before transpose_codes, after which the codes right of the diagonal are those of
    // L.
    write_records(supernodes, MapPart::upper, a, u_start, rows, upper);
    transpose_codes(a);
    count_records(supernodes, MapPart::lower, a, lower.start);
    write_records(supernodes, MapPart::lower, a, l_start, rows, lower);
}

template <class I>
void map_triangle(const Pattern<I>& a, const Order<I>& order, const Supernodes<I>& supernodes, const I* l_start,
                  const CodedPattern<I>& coded, I* marks, I* codes, const EntryMap<I>& map)
{
    // `marks` does double duty: first it holds the next free places, then it is scratch space for
    // long rows.
    permute_triangle(a, order, coded, marks);
    sort_rows(coded, codes, marks);
    count_records(supernodes, MapPart::triangle, coded, map.start);
    write_records(supernodes, MapPart::triangle, coded, l_start, {order, nullptr}, map);
}

// `coded` comes in with the graph if the matrix is unsymmetric; the map of U has room for it.
template <class I>
i32 map_whole(const Pattern<I>& a, bool unsymmetric, MatchedOrder<I> rows, I* composed, const Supernodes<I>& supernodes,
              const I* l_start, const I* u_start, const CodedPattern<I>& coded, const EntryMap<I>& lower,
              const EntryMap<I>& upper, i64* sizes)
try {
    // Taken before any output is touched, so that a failure here leaves the caller's arrays as
    // they were.
    Array<I> codes(a.n), marks(a.n);
    // If the graph and the diagonal together have as many entries as A, A lacks none of them and
    // its rows can be taken as they are. For n = 3 and 4 entries in the graph, that is 7. It also
    // takes a match that moves no row.
    bool symmetric = !unsymmetric || coded.pattern().entries() + a.n == a.entries();
    for (i64 i = 0; unsymmetric && symmetric && i < a.n; ++i) symmetric = rows.matched(i) == i;
    if (symmetric) {
        rows.match = nullptr;
        permute_whole(a, rows.order, coded);
    } else {
        // The graph comes in the very arrays that permute_graph fills, so it is first moved to the
        // map of U. There it is overwritten later, when the records are made.
        std::copy_n(coded.start, a.n + 1, upper.start);
        std::copy_n(coded.column, coded.pattern().entries(), upper.position);
        permute_graph<I>(a, {a.n, upper.start, upper.position, 1}, rows, coded);
        // Filled only on this path and only if rows are wanted: for each position, the row of A,
        // counted from 1.
        for (i64 i = 0; lower.row && i < a.n; ++i) composed[i] = I(rows.row_at(i) + 1);
    }
    sort_rows(coded, codes.data(), marks.data());
    write_both_maps(supernodes, coded, a.entries(), l_start, u_start, rows, lower, upper);
    // The last start is the number of records plus 1, so this rounds that number up to an even
    // one: 7 records give 8, and 6 give 6. The size of U is exact.
    sizes[lower_count_word] = lower.start[a.n] / 2 * 2;
    sizes[upper_count_word] = upper.start[a.n] - 1;
    return status::ok;
} catch (const NoMemory&) {
    return status::no_memory;
}

}  // namespace
}  // namespace vok::solver

using namespace vok::solver;

// All arrays count from 1. Without `want_rows` the row array is passed as null and never written.
// The second entry does nothing if `status` comes in with a failure, and takes the number of
// supernodes plus 1, where the first takes the number itself.
#define MAPS(width, I)                                                                                              \
    void vok_pds_##width##invs_perm_mod_vavoviv(                                                                    \
        const I* n, const I* ia, const I* ja, const I* perm, const I* iperm, const I* nsuper, const I* sn_first,    \
        const void*, const I* sn_rowptr, const I* sn_rows, const I* col_pos, I* map_src, I* pat_ptr, I* pat_col,    \
        I* pat_src, I* work1, I* work2, void*, I* map_ptr, I* map_pos, I* map_row, const I* want_rows)              \
    {                                                                                                               \
        map_triangle<I>({*n, ia, ja, 1}, {perm, iperm, 1}, {*nsuper, sn_first, sn_rowptr, sn_rows}, col_pos,        \
                        {*n, pat_ptr, pat_col, pat_src}, work1, work2,                                              \
                        {map_ptr, map_pos, map_src, *want_rows ? map_row : nullptr});                               \
    }                                                                                                               \
    void vok_pds_##width##inv_perm_mod_mod_vavoviv(                                                                 \
        const I* n, const I* mtype, const I* ia, const I* ja, const I* perm, const I* iperm, const I* match, void*, \
        I* composed, I* pat_ptr, I* pat_col, I* pat_src, const I* nsuper_plus_1, const I* sn_first,                 \
        const I* u_col_pos, const I* l_col_pos, const I* sn_rowptr, const I* sn_rows, const I* want_rows,           \
        I* u_map_ptr, I* u_map_pos, I* l_map_ptr, I* l_map_pos, I* map_src, I* map_row, int64_t* sizes, I* status)  \
    {                                                                                                               \
        if (*status != 0) return;                                                                                   \
        if (!*want_rows) map_row = nullptr;                                                                         \
        *status = map_whole<I>({*n, ia, ja, 1}, *mtype >= 11, {{perm, iperm, 1}, match}, composed,                  \
                               {*nsuper_plus_1 - 1, sn_first, sn_rowptr, sn_rows}, l_col_pos, u_col_pos,            \
                               {*n, pat_ptr, pat_col, pat_src}, {l_map_ptr, l_map_pos, map_src, map_row},           \
                               {u_map_ptr, u_map_pos, map_src, map_row}, sizes);                                    \
    }
MAPS(, int64_t)
MAPS(lp64_, int32_t)
