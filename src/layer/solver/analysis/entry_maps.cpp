// The pattern is brought into the factor's order, each entry with its number in A; then its rows are sorted and looked
// up in the lists of the supernodes.
#include "layer/solver/analysis/entry_maps.hpp"

#include <vok/solver_analysis.h>

#include <atomic>

#include "core/solver/analysis/entry_maps.hpp"
#include "core/solver/handle.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

namespace {

// Where the full maps tell their sizes in the caller's record.
constexpr i64 lower_count_word = 30, upper_count_word = 31;

// The rows of A that the rows of the factor stand for.
template <class I> struct MatchedOrder {
    Order<I> order;
    const I* match;  // null, or counted like the order

    i64 matched(i64 row) const { return match ? match[row] - order.base : row; }
    i64 row_at(i64 position) const { return matched(order.row_at(position)); }
};

template <class I> I fetch_add(I& counter, I amount)
{
    return std::atomic_ref(counter).fetch_add(amount, std::memory_order_relaxed);
}

// Each row gets the mirror images in whatever order threads bring them, and then its own entries.
template <class I> void permute_triangle(const Pattern<I>& a, const Order<I>& order, const CodedPattern<I>& to, I* next)
{
    const auto for_entries = [&](i64 i, const auto& visit) {
        const i64 row = order.row_at(i);
        for (i64 p = a.first(row); p < a.first(row + 1); ++p) visit(order.position_of(a.column[p] - a.base), I(p + 1));
    };
    for_items(a.n, a.n, [&](i64 i) { to.start[i + 1] = I(a.length(order.row_at(i))); });
    for_items(a.n, 4 * a.entries(), [&](i64 i) {
        for_entries(i, [&](i64 j, I) {
            if (j != i) fetch_add(to.start[j + 1], I(1));
        });
    });
    lengths_to_starts(to.start, a.n, 1);
    std::copy_n(to.start, a.n, next);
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
    for (i64 i = 0; i < a.n; ++i) to.start[i + 1] = I(graph.length(order.row_at(i)) + 1);
    lengths_to_starts(to.start, a.n, 1);
    for_items(a.n, 4 * graph.entries(), [&](i64 i) {
        i64 q = to.start[i] - 1;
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
    for_items(a.n, 4 * pattern.entries(), [&](i64 i) {
        if (pattern.length(i) < long_row)
            sort_pairs(a.column + pattern.first(i), a.code + pattern.first(i), pattern.length(i));
    });
    bool cleared = false;
    for (i64 i = 0; i < a.n; ++i) {
        if (pattern.length(i) < long_row) continue;
        if (!std::exchange(cleared, true)) std::fill_n(marks, a.n, I(0));
        sort_long_row(a, i, codes, marks);
    }
}

// Every entry gets the code of its mirror image.
template <class I> void transpose_codes(const CodedPattern<I>& a)
{
    const Pattern<I> pattern = a.pattern();
    for_items(a.n, 4 * pattern.entries(), [&](i64 i) {
        for (i64 p = pattern.first(i + 1) - 1; p >= pattern.first(i) && a.column[p] - 1 > i; --p)
            if (const i64 mirror = pattern.find(a.column[p] - 1, i); mirror >= 0) std::swap(a.code[p], a.code[mirror]);
    });
}

// Makes the starts of a map and returns the number of its records.
template <class I, class P>
i64 count_records(const Supernodes<I, P>& supernodes, MapPart part, const CodedPattern<I>& a, I* start)
{
    for_items(supernodes.count, a.pattern().entries(), [&](i64 s) {
        for_columns_of(supernodes, s, part, a, [&](i64 j, i64, auto, i64 first, i64 end) {
            start[j + 1] = I(end - first - std::count(a.code + first, a.code + end, I(0)));
        });
    });
    std::fill(start + supernodes.first[supernodes.count], start + a.n + 1, I(0));
    lengths_to_starts(start, a.n, 1);
    return start[a.n] - 1;
}

template <class I, class P>
void write_records(const Supernodes<I, P>& supernodes, MapPart part, const CodedPattern<I>& a, const P* column_start,
                   const MatchedOrder<I>& rows, const EntryMap<I, P>& map)
{
    for_items(supernodes.count, 4 * a.pattern().entries(), [&](i64 s) {
        for_columns_of(supernodes, s, part, a, [&](i64 j, i64 k, std::span<const I> list, i64 first, i64 end) {
            const i64 top = column_start[j - k] + k * i64(list.size());
            auto place = list.begin();
            for (i64 p = first, record = map.start[j] - 1; p < end; ++p) {
                if (a.code[p] == 0) continue;
                place = std::lower_bound(place, list.end(), a.column[p]);
                const i64 position = top + (place - list.begin());
                if (map.row) map.row[record] = I(rows.row_at(part == MapPart::upper ? j : a.column[p] - 1) + 1);
                map.position[record] = P(a.code[p] < 0 ? -position : position);
                map.source[record++] = std::abs(a.code[p]);
            }
        });
    });
}

// Both maps of a whole matrix with so many entries. They share `source` and `row`, where those of U go to the end.
// reserve(map, records) may give a map its positions once their number is known.
template <class I, class P, class Reserve>
void write_both_maps(const Supernodes<I, P>& supernodes, const CodedPattern<I>& a, i64 entries, const P* l_start,
                     const P* u_start, const MatchedOrder<I>& rows, EntryMap<I, P> lower, EntryMap<I, P> upper,
                     const Reserve& reserve)
{
    const i64 in_upper = count_records(supernodes, MapPart::upper, a, upper.start);
    reserve(MapPart::upper, in_upper, upper);
    upper.source += entries - in_upper;
    if (upper.row) upper.row += entries - in_upper;
    write_records(supernodes, MapPart::upper, a, u_start, rows, upper);
    transpose_codes(a);
    reserve(MapPart::lower, count_records(supernodes, MapPart::lower, a, lower.start), lower);
    write_records(supernodes, MapPart::lower, a, l_start, rows, lower);
}

// A structure of variable blocks as one of single rows. The panels lie alike in both.
template <class I> struct SingleRows {
    Array<I> first, lists;
    Array<i64> list_start, l_ptr, u_ptr;

    explicit SingleRows(const Structure<I>& blocks)
        : first(blocks.supernodes + 1), list_start(blocks.supernodes + 1), l_ptr(blocks.order()), u_ptr(blocks.order())
    {
        for (i64 s = 0; s < blocks.supernodes; ++s) {
            const Shape shape = blocks.shape(s);
            first[s + 1] = I(shape.width);
            list_start[s + 1] = shape.height;
            l_ptr[shape.first] = shape.l_start + 1;
            u_ptr[shape.first] = shape.u_start + 1;
        }
        lengths_to_starts(first.data(), blocks.supernodes, 1);
        lengths_to_starts(list_start.data(), blocks.supernodes, 1);
        lists.resize(list_start.back() - 1);
        for_items(blocks.supernodes, i64(lists.size()), [&](i64 s) {
            blocks.for_rows(blocks.list(s), [&](i64 i, i64 row) { lists[list_start[s] - 1 + i] = I(row + 1); });
        });
    }
};

template <class I>
void map_to_structure(Symbolic<I>& to, const Supernodes<I, i64>& supernodes, const i64* l_start, const i64* u_start,
                      const Pattern<I>& a, const MatchedOrder<I>& rows, const Pattern<I>& graph)
{
    const bool triangle = to.u_ptr.empty();
    const i64 entries = triangle ? 2 * a.entries() : graph.entries() + a.n;
    Array<I> start(a.n + 1), column(entries), code(entries), codes(a.n), marks(a.n);
    const CodedPattern<I> coded{a.n, start.data(), column.data(), code.data()};
    if (triangle)
        permute_triangle(a, rows.order, coded, marks.data());
    else if (!rows.match && entries == a.entries())
        permute_whole(a, rows.order, coded);
    else
        permute_graph(a, graph, rows, coded);
    sort_rows(coded, codes.data(), marks.data());

    to.entry_source.resize(a.entries());
    to.l_entry_start.resize(a.n + 1);
    to.u_entry_start.resize(triangle ? 0 : a.n + 1);
    EntryMap<I, i64> lower{to.l_entry_start.data(), nullptr, to.entry_source.data(), nullptr}, upper = lower;
    upper.start = to.u_entry_start.data();
    const auto reserve = [&](MapPart part, i64 records, EntryMap<I, i64>& map) {
        Array<i64>& positions = part == MapPart::upper ? to.u_entry_pos : to.l_entry_pos;
        positions.resize(records);
        map.position = positions.data();
    };
    if (!triangle)
        return write_both_maps(supernodes, coded, a.entries(), l_start, u_start, rows, lower, upper, reserve);
    reserve(MapPart::triangle, count_records(supernodes, MapPart::triangle, coded, lower.start), lower);
    write_records(supernodes, MapPart::triangle, coded, l_start, rows, lower);
}

template <class I>
void map_triangle(const Pattern<I>& a, const Order<I>& order, const Supernodes<I, I>& supernodes, const I* l_start,
                  const CodedPattern<I>& coded, I* marks, I* codes, const EntryMap<I, I>& map)
{
    permute_triangle(a, order, coded, marks);
    sort_rows(coded, codes, marks);
    count_records(supernodes, MapPart::triangle, coded, map.start);
    write_records(supernodes, MapPart::triangle, coded, l_start, {order, nullptr}, map);
}

// `coded` comes in with the graph if the matrix is unsymmetric; the map of U has room for it.
template <class I>
i32 map_whole(const Pattern<I>& a, bool unsymmetric, MatchedOrder<I> rows, I* composed,
              const Supernodes<I, I>& supernodes, const I* l_start, const I* u_start, const CodedPattern<I>& coded,
              const EntryMap<I, I>& lower, const EntryMap<I, I>& upper, i64* sizes)
try {
    Array<I> codes(a.n), marks(a.n);
    bool symmetric = !unsymmetric || coded.pattern().entries() + a.n == a.entries();
    for (i64 i = 0; unsymmetric && symmetric && i < a.n; ++i) symmetric = rows.matched(i) == i;
    if (symmetric) {
        rows.match = nullptr;
        permute_whole(a, rows.order, coded);
    } else {
        std::copy_n(coded.start, a.n + 1, upper.start);
        std::copy_n(coded.column, coded.pattern().entries(), upper.position);
        permute_graph<I>(a, {a.n, upper.start, upper.position, 1}, rows, coded);
        for (i64 i = 0; lower.row && i < a.n; ++i) composed[i] = I(rows.row_at(i) + 1);
    }
    sort_rows(coded, codes.data(), marks.data());
    write_both_maps(supernodes, coded, a.entries(), l_start, u_start, rows, lower, upper, [](MapPart, i64, auto&) {});
    sizes[lower_count_word] = lower.start[a.n] / 2 * 2;
    sizes[upper_count_word] = upper.start[a.n] - 1;
    return status::ok;
} catch (const NoMemory&) {
    return status::no_memory;
}

}  // namespace

template <class I>
void map_entries(Symbolic<I>& to, const Pattern<I>& a, const Order<I>& order, const Pattern<I>& graph, const I* match)
{
    const Structure<I> structure = to.structure();
    if (!structure.variable()) {
        const Supernodes<I, i64> supernodes{to.supernodes, structure.sn_first, structure.row_ptr, structure.rows};
        return map_to_structure(to, supernodes, structure.l_ptr, structure.u_ptr, a, {order, match}, graph);
    }
    const SingleRows<I> single(structure);
    const Supernodes<I, i64> supernodes{to.supernodes, single.first.data(), single.list_start.data(),
                                        single.lists.data()};
    map_to_structure(to, supernodes, single.l_ptr.data(), single.u_ptr.data(), a, {order, match}, graph);
    for (Array<I>* start : {&to.l_entry_start, &to.u_entry_start}) {
        if (start->empty()) continue;
        for (i64 node = 0; node <= to.nodes; ++node) (*start)[node] = (*start)[structure.row_of(node)];
        start->resize(to.nodes + 1);
    }
}

template void map_entries(Symbolic<i32>&, const Pattern<i32>&, const Order<i32>&, const Pattern<i32>&, const i32*);
template void map_entries(Symbolic<i64>&, const Pattern<i64>&, const Order<i64>&, const Pattern<i64>&, const i64*);

}  // namespace vok::solver

using namespace vok::solver;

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
