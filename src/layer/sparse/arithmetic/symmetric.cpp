// X B X^T and X X^T with a sparse result, whose arrays come and go through the caller's three slots.
#include "layer/sparse/arithmetic/mirror_positions.hpp"
#include "layer/sparse/arithmetic/records.hpp"
#include "layer/sparse/arithmetic/stages.hpp"
#include "layer/sparse/dispatch.hpp"

namespace vok::sparse {

namespace {

// Rows of more terms than this on average are shared by their terms. Those of lighter ones say less about the time than
// the number of rows does.
constexpr i64 most_terms_of_light_row = 1000;

template <class T, class I> struct Slots {
    i64 base;
    T*& values;
    I*& columns;
    I*& starts;
};

constexpr bool counts_rows(i32 request)
{
    return request != VOK_SPARSE_FINALIZE_PRODUCT && request != VOK_SPARSE_FINALIZE_PATTERN;
}

template <class T, class I> i32 check_request(i32 request, T** values, I** columns, I** starts)
{
    if (!values || !columns || !starts) return VOK_SPARSE_NOT_INITIALISED;
    const bool known = request >= VOK_SPARSE_WHOLE_PRODUCT && request <= VOK_SPARSE_FINALIZE_PATTERN;
    return known && (counts_rows(request) || *starts) ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INVALID_VALUE;
}

template <class X> void allocate_if_null(X*& slot, i64 count)
{
    if (!slot) slot = new_array<X>(count);
    if (!slot) throw std::bad_alloc();
}

// Counts the rows unless their starts are there, and returns the cuts that their work calls for, if any.
template <class I>
Cuts ensure_starts(const Factors<I>& factors, const ProductTeam<I>& team, bool fills, i64 base, I*& starts)
{
    if (starts) return {};
    const i64 rows = factors.rows;
    allocate_if_null(starts, rows + 1);
    Array<i64> work(fills && team.pieces > 1 ? size_t(rows) + 1 : 0);
    if (!count_rows(factors, team, base, starts, work.empty() ? nullptr : work.data())) throw std::bad_alloc();
    const bool heavy = !work.empty() && work.back() > most_terms_of_light_row * rows;
    return heavy ? cut_by_work(rows, work.data(), team.pieces) : Cuts();
}

template <class T, class I>
void run_stages(i32 request, const Factors<I>& factors, const FactorValues<T, I>& values, bool by_columns,
                bool has_columns, const Slots<T, I>& c)
{
    const i64 block = values.left.order, numbers = block * block;
    ProductTeam<I> team(estimate_terms(factors, block), vok_serv_get_max_threads(), nullptr);
    Array<I> markers(size_t(team.runners * (factors.widest() + 1)));
    team.markers = markers.data();
    const Cuts cuts = ensure_starts(factors, team, request != VOK_SPARSE_COUNT_ROWS, c.base, c.starts);
    if (request == VOK_SPARSE_COUNT_ROWS) {
        c.columns = nullptr;
        c.values = nullptr;
        return;
    }
    const i64 entries = c.starts[factors.rows] - c.base;
    allocate_if_null(c.columns, entries);
    if (!wants_values(request)) {
        fill_rows<I>(factors, team, cuts, {c.base, c.starts, c.columns, true}, nullptr);
        c.values = nullptr;
        return;
    }
    allocate_if_null(c.values, count_of(entries, numbers));
    const i64 scratch_length = factors.middle ? factors.inner * numbers : 0;
    Array<T> scratch(size_t(team.runners * scratch_length));
    const BlockValues<T> sums{c.values, block, by_columns};
    const auto sum_row = [&](const RowProduct<I>& product, const Row<I>& result, i64 position, i64 runner) {
        product.sum(values, result, sums.from(position), scratch.data() + runner * scratch_length);
    };
    const SumRow<I> sum = sum_row;
    fill_rows(factors, team, cuts, {c.base, c.starts, c.columns, !has_columns}, &sum);
}

// Without memory nothing is left of the result, not even what earlier stages have made.
template <class T, class I, class Multiply> i32 whole_or_nothing(const Slots<T, I>& c, const Multiply& multiply)
{
    const i32 status = without_exceptions(multiply);
    if (status == VOK_SPARSE_NO_MEMORY) {
        vok_serv_free(std::exchange(c.values, nullptr));
        vok_serv_free(std::exchange(c.columns, nullptr));
        vok_serv_free(std::exchange(c.starts, nullptr));
    }
    return status;
}

// X is A or its transpose, and Y the other one.
template <class T, class I>
std::pair<Factors<I>, FactorValues<T, I>> outer_factors(i32 operation, i64 rows, i64 cols, Operand<T, I> x,
                                                        Operand<T, I> y)
{
    if (operation != VOK_SPARSE_NON_TRANSPOSE) {
        std::swap(x, y);
        std::swap(rows, cols);
    }
    return {{rows, rows, x, y, cols}, {x.blocks, y.blocks}};
}

template <class T, class I> i32 check_middle(const Descr& descr, const Handle<I>& b, i64 order, i64 block)
{
    if (descr.type < VOK_SPARSE_SYMMETRIC || descr.type > VOK_SPARSE_BLOCK_DIAGONAL) return VOK_SPARSE_NOT_SUPPORTED;
    if (descr.mode != VOK_SPARSE_LOWER && descr.mode != VOK_SPARSE_UPPER) return VOK_SPARSE_INTERNAL_ERROR;
    if (b.format != csr && b.format != bsr) return VOK_SPARSE_NOT_SUPPORTED;
    if (const i32 status = check_matrix<T>(b)) return status;
    if (b.matrix->block_size != block) return VOK_SPARSE_NOT_SUPPORTED;
    return b.matrix->rows == order && b.matrix->cols == order ? VOK_SPARSE_SUCCESS : VOK_SPARSE_INVALID_VALUE;
}

template <class T, class I>
i32 bsr__g_n_sypr(i32 request, i32 operation, I rows, I cols, i32 a_base, const T* a_values, const I* a_columns,
                  const I* a_starts, const I* a_ends, i32 at_base, const T* at_values, const I* at_columns,
                  const I* at_starts, const I* at_ends, const Descr* descr, Handle<I>* b, i32 c_base, T** c_values,
                  I** c_columns, I** c_starts, I a_by_columns, I b_by_columns, I block_size)
{
    if (!descr || !b) return VOK_SPARSE_NOT_INITIALISED;
    if (const i32 status = check_request(request, c_values, c_columns, c_starts)) return status;
    auto outer = outer_factors<T, I>(
        operation, rows, cols, {{a_starts, a_ends, a_columns, a_base != 0}, {a_values, block_size, a_by_columns != 0}},
        {{at_starts, at_ends, at_columns, at_base != 0}, {at_values, block_size, a_by_columns != 0}});
    Factors<I>& factors = outer.first;
    FactorValues<T, I>& values = outer.second;
    if (!have_their_bases(factors)) return VOK_SPARSE_INVALID_VALUE;
    if (const i32 status = check_middle<T>(*descr, *b, factors.inner, block_size)) return status;

    const Slots<T, I> c{c_base != 0, *c_values, *c_columns, *c_starts};
    // Columns that come without their starts are only room.
    const bool has_columns = *c_columns && *c_starts;
    return whole_or_nothing(c, [&] {
        std::shared_ptr<const MirrorPositions<I>> positions;
        const i32 status = find_positions(*b, descr->mode == VOK_SPARSE_LOWER, positions);
        if (status != VOK_SPARSE_SUCCESS) return status;
        const FormatRecord<I>& full = positions->full();
        const Array<T> b_values = wants_values(request) ? positions->template values<T>(*b->matrix) : Array<T>();
        factors.middle = pattern_of(full);
        values.middle = {b_values.data(), block_size, full.block_layout == column_major};
        if (descr->diag == VOK_SPARSE_UNIT) values.unit_diagonal = full.diag_data->row_positions->diag_pos;
        run_stages(request, factors, values, a_by_columns && b_by_columns, has_columns, c);
        return i32(VOK_SPARSE_SUCCESS);
    });
}

template <class I> bool has_sorted_rows(const Pattern<I>& a, i64 rows)
{
    const Cuts cuts = cut_evenly(rows, core::sparse::count_entries(a.starts, a.ends, rows));
    std::atomic<bool> sorted = true;
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        if (!rows_are_sorted(a, cuts[size_t(piece)], cuts[size_t(piece) + 1])) sorted = false;
    });
    return sorted;
}

template <class T, class I>
i32 bsr__g_n_syrk(i32 request, i32 operation, I rows, I cols, i32 a_base, const T* a_values, const I* a_columns,
                  const I* a_starts, const I* a_ends, i32 at_base, const T* at_values, const I* at_columns,
                  const I* at_starts, const I* at_ends, i32 c_base, T** c_values, I** c_columns, I** c_starts,
                  I by_columns, I block_size)
{
    if (const i32 status = check_request(request, c_values, c_columns, c_starts)) return status;
    auto outer = outer_factors<T, I>(
        operation, rows, cols, {{a_starts, a_ends, a_columns, a_base != 0}, {a_values, block_size, by_columns != 0}},
        {{at_starts, at_ends, at_columns, at_base != 0}, {at_values, block_size, by_columns != 0}});
    Factors<I>& factors = outer.first;
    FactorValues<T, I>& values = outer.second;
    if (!have_their_bases(factors) || !has_sorted_rows(factors.right, factors.inner)) return VOK_SPARSE_INVALID_VALUE;
    factors.upper = true;
    // This product has no stage without values.
    const i32 stages = wants_values(request) ? request : VOK_SPARSE_WHOLE_PRODUCT;
    const Slots<T, I> c{c_base != 0, *c_values, *c_columns, *c_starts};
    return whole_or_nothing(c, [&] {
        run_stages(stages, factors, values, by_columns != 0, false, c);
        return VOK_SPARSE_SUCCESS;
    });
}

template <class T> i32 csr__g_n_sypr(i32 request, i32 operation, auto rows, auto... rest)
{
    return bsr__g_n_sypr<T, decltype(rows)>(request, operation, rows, rest..., 0, 0, 1);
}

template <class T> i32 csr__g_n_syrk(i32 request, i32 operation, auto rows, auto... rest)
{
    return bsr__g_n_syrk<T, decltype(rows)>(request, operation, rows, rest..., 0, 1);
}

}  // namespace

}  // namespace vok::sparse

extern "C" {

#define ROUTINE VOK_SPARSE_EXPORT
#define VOK_INDEX_FILE <vok/rows/each_sdcz.h>
#define VOK_FILE <vok/rows/sparse_symmetric_products.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
