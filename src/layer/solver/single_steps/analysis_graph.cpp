// The exported steps that make a graph and the whole rows out of a triangle or a whole pattern.
#include "layer/solver/analysis/graph.hpp"

#include <vok/solver_analysis.h>

#include "layer/solver/analysis/blocks.hpp"
#include "layer/solver/single_steps/on_handle.hpp"

namespace vok::solver {

namespace {

// Rows that are longer than this on average are worth a table of their places, which lets threads copy them.
constexpr double long_rows_above = 6;

// The first part of a triangle has the longer rows.
constexpr float first_part_of_a_triangle = 0.48f;

// The starts of the whole rows, whether they have been grouped or not.
template <class I> Pattern<I> whole_rows(const Analysis<I>& h)
{
    // A filled block_start marks grouped rows, and the starts of the single rows are then those in
    // orig_full_ptr. Starts that are still empty give n = -1.
    const Array<I>& start = h.block_start.empty() ? h.full_ptr : h.orig_full_ptr;
    return {std::ssize(start) - 1, start.data()};
}

// Packs the rows in the sequence of row_order, so the place of a row follows from the lengths of
// the rows before it there, not from its number.
template <class I> void create_full_rows(Analysis<I>& h)
{
    const Pattern<I> whole = whole_rows(h);
    const i64 n = whole.n;
    const Pattern<I> a{n, h.ia, h.ja}, transposed{n, h.tia.data(), h.tja.data()};
    const auto copy_row = [&](i64 i, I* to) {
        if (!h.unsym) {
            // With transposed row {0, 2} and own row {2, 5}, row 2 becomes 0, 2, 5. With own row
            // {5} the diagonal is put in between and the result is the same, so the length agrees
            // with starts that count one diagonal per row.
            to = std::ranges::remove_copy(transposed.row(i), to, I(i)).out;
            if (a.find(i, i) < 0) *to++ = I(i);
        }
        return std::ranges::copy(a.row(i), to).out;
    };

    h.memory.obtain(h.full_ja, whole.entries());
    I* next = h.full_ja.data();
    if (double(whole.entries()) <= long_rows_above * double(n)) {
        for (i64 j = 0; j < n; ++j) next = copy_row(h.row_order[j], next);
        return;
    }
    Array<I> offsets;
    h.memory.obtain(offsets, n + 1);
    // Lengths go one place up: 3, 2, 4 become the offsets 0, 3, 5, 9, and each row can be copied
    // without waiting for the one before.
    for (i64 j = 0; j < n; ++j) offsets[j + 1] = I(whole.length(h.row_order[j]));
    lengths_to_starts(offsets.data(), n);
    for_items(n, whole.entries(), [&](i64 j) { copy_row(h.row_order[j], next + offsets[j]); });
    h.memory.release(offsets);
}

template <class I> bool has_row_order(const Analysis<I>& h)
{
    // A row_order of another length would make create_full_rows read past its end or leave rows
    // out.
    return has_graph(h) && std::ssize(h.row_order) == whole_rows(h).n;
}

template <class I> bool has_pattern(const Analysis<I>& h) { return h.ia != nullptr; }

template <class I> void ungroup_rows(Analysis<I>& h)
{
    // ia and ja describe single rows, so h.n must count those again before a pattern is built from
    // it.
    if (h.block_start.empty()) return;
    h.n = h.orig_n;
    for (Array<I>* of_blocks :
         {&h.block_start, &h.xadj, &h.adjncy, &h.row_to_block, &h.orig_full_ptr, &h.block_ia, &h.block_ja})
        h.memory.release(*of_blocks);
}

template <class I> void create_graph_of_rows(Analysis<I>& h)
{
    ungroup_rows(h);
    // Dropped before the steps that can run out of memory, so that a failure on the way can't
    // leave the starts of an earlier graph for has_graph to find.
    h.memory.release(h.full_ptr);
    const Pattern<I> a{h.n, h.ia, h.ja};
    h.memory.obtain(h.tia, a.n + 1);
    h.memory.obtain(h.tja, a.entries());
    transpose(a, h.tia.data(), h.tja.data());
    create_graph(h, pattern_of(h.tia, h.tja));
    const auto has_diagonal = [&](i64 i) { return a.find(i, i) >= 0; };
    // An unsymmetric matrix counts its own entries off the diagonal: 7 entries with 2 on the
    // diagonal give 5.
    h.graph_nnz =
        h.unsym ? a.entries() - std::ranges::count_if(std::views::iota(i64(0), a.n), has_diagonal) : h.xadj[a.n];
    h.memory.obtain(h.full_ptr, h.n + 1);
    // A symmetric row has its neighbours and the diagonal, so each start moves up by the number of
    // rows before it: xadj 0, 1, 3, 4 gives 0, 2, 5, 7.
    for (i64 i = 0; i <= h.n; ++i) h.full_ptr[i] = h.unsym ? h.ia[i] : I(h.xadj[i] + i);
}

// All numbers count from 1.
template <class I> void adjacency_of_whole(const Pattern<I>& a, I* start, I* neighbours)
{
    // The end of one row's output gives the start of the next: if the first row holds 1, 2, 3,
    // then 2 and 3 are written and start[1] becomes 3.
    start[0] = 1;
    for (i64 i = 0; i < a.n; ++i)
        start[i + 1] = I(std::ranges::remove_copy(a.row(i), neighbours + start[i] - 1, I(i + 1)).out - neighbours + 1);
}

// Counts the neighbours of each row, turns the counts into starts, then fills the rows. Unless
// one_pass is set, work needs room for 2n + 1 numbers.
template <class I> void adjacency_of_triangle(const Pattern<I>& a, bool one_pass, I* start, I* neighbours, I* work)
{
    const auto for_edges = [&](i64 first, i64 end, const auto& visit) {
        for (i64 i = first; i < end; ++i)
            for (const I j : a.row(i))
                if (j != i + 1) {
                    visit(i, j - 1);
                    visit(j - 1, i);
                }
    };
    const auto fill = [&](i64 first, i64 end, I* next) {
        for_edges(first, end, [&](i64 from, i64 to) { neighbours[next[from]++ - 1] = I(to + 1); });
    };
    // For n = 10 this gives 4 - 1 = 3, so rows 0 to 2 form the first part. For n = 1 the first
    // part is empty.
    const i64 n = a.n, seam = std::max<i64>(i64(float(n) * first_part_of_a_triangle), 1) - 1;
    std::fill_n(start, n + 1, I(0));
    for_edges(0, seam, [&](i64 from, i64) { ++start[from + 1]; });
    // Taken between the two counts, while start holds just what the first part adds to each row.
    if (!one_pass) std::copy_n(start + 1, n, work + n + 1);
    for_edges(seam, n, [&](i64 from, i64) { ++start[from + 1]; });
    lengths_to_starts(start, n, 1);
    if (one_pass) {
        fill(0, n, start);
        // Filling has moved each start to that of the next row: 1, 2, 4, 5 became 2, 4, 5, 5. The
        // shift and the 1 in front bring the starts back.
        std::shift_right(start, start + n + 1, 1);
        start[0] = 1;
        return;
    }
    // The second part writes behind what the first puts into the same row.
    I* const next[] = {work, work + n + 1};
    for (i64 i = 0; i < n; ++i) {
        next[0][i] = start[i];
        next[1][i] += start[i];
    }
    const i64 bounds[] = {0, seam, n};
    // Each place has one writer, and the neighbours come out in the same order as in one pass.
    for_items(2, a.entries(), [&](i64 part) { fill(bounds[part], bounds[part + 1], next[part]); });
}

template <class I>
void adjacency(const Pattern<I>& a, bool triangle, const I* one_pass, I* start, I* neighbours, I* work)
{
    if (triangle)
        adjacency_of_triangle(a, *one_pass != 0, start, neighbours, work);
    else
        adjacency_of_whole(a, start, neighbours);
}

}  // namespace

}  // namespace vok::solver

using namespace vok::solver;

// The second step needs full_ptr from the first and a row_order of matching length, else it
// returns bad_argument.
#define STEPS(copy, I)                                                             \
    int32_t vok_pds_##copy##pds_create_pattern_for_metis_omp(void* handle)         \
    {                                                                              \
        return status_of_step<I>(handle, has_pattern<I>, create_graph_of_rows<I>); \
    }                                                                              \
    int32_t vok_pds_##copy##pds_create_full_ja_omp(void* handle)                   \
    {                                                                              \
        return status_of_step<I>(handle, has_row_order<I>, create_full_rows<I>);   \
    }
// The sp_ names run the same code as the others, since a pattern has no values and just the index
// width counts.
STEPS(, int64_t)
STEPS(sp_, int64_t)
STEPS(lp64_, int32_t)
STEPS(lp64_sp_, int32_t)

#define ADJACENCY(width, I)                                                                                        \
    void vok_pds_##width##ladj_mod_vavoviv(const I* n, const void*, const void*, const void*, const I* one_pass,   \
                                           const I* ia, const I* ja, const void*, I* adj_ptr, I* adj_ind, I* work, \
                                           const I* mode)                                                          \
    {                                                                                                              \
        adjacency<I>({*n, ia, ja, 1}, *mode == 1, one_pass, adj_ptr, adj_ind, work);                               \
    }
ADJACENCY(, int64_t)
ADJACENCY(lp64_, int32_t)
