#include "layer/sparse/arithmetic/stages.hpp"

#include "common/instances.hpp"

namespace vok::sparse {

namespace {

constexpr i64 sampled_rows = 16;

template <class I> i64 entries_of(const core::sparse::Pattern<I>& a, i64 rows)
{
    return core::sparse::count_entries(a.starts, a.ends, rows);
}

template <class I> bool starts_too_early(const core::sparse::Pattern<I>& a, i64 rows)
{
    return core::sparse::starts_too_early(a.base, a.starts, a.ends, rows);
}

}  // namespace

template <class I> bool have_their_bases(const Factors<I>& factors)
{
    const core::sparse::Pattern<I>&x = factors.left, &y = factors.right;
    if (starts_too_early(x, factors.rows)) return false;
    if (factors.inner > 0) return !starts_too_early(y, factors.inner);
    // Not told how many rows Y has, it looks among those that X uses for the first one with entries.
    i64 row_of_y = 0;
    for (i64 row = 0; row < factors.rows; ++row)
        for (i64 entry = x.begin(row); entry < x.end(row); ++entry)
            for (; row_of_y <= x.column(entry); ++row_of_y)
                if (y.begin(row_of_y) < y.end(row_of_y)) return y.begin(row_of_y) >= 0;
    return true;
}

template <class I> i64 estimate_terms(const Factors<I>& factors, i64 block)
{
    constexpr double plenty = 1e15;
    const i64 step = std::max<i64>(factors.rows / sampled_rows, 1);
    double terms = double(entries_of(factors.left, factors.rows));
    for (i64 row = step / 2; row < factors.rows; row += step)
        terms += double(step) * double(count_terms(factors.left[row], factors.second()));
    if (factors.middle) terms *= 1 + double(entries_of(factors.right, factors.inner)) / double(factors.inner + 1);
    return factors.rows + i64(std::min(terms * double(block) * double(block) * double(block), plenty));
}

template <class I>
bool count_rows(const Factors<I>& factors, const ProductTeam<I>& team, i64 base, I* starts, i64* work)
{
    ProductMemory<I> memory(factors, team.runners, false);
    // A runner clears its markers when it first comes, the last one included, which tells that it has.
    const i64 width = factors.widest(), length = width + 1;
    for (i64 runner = 0; runner < team.runners; ++runner) team.markers[runner * length + width] = 0;
    run_parallel(team.pieces, team.runners, [&](i64 piece, i64 runner) {
        I* const markers = team.markers + runner * length;
        if (markers[width] == 0) std::fill_n(markers, length, I(-1));
        const auto [first, size] = slice_even(factors.rows, team.pieces, piece);
        RowProduct<I> product(factors, first, first + size, markers, memory, runner);
        for (i64 row = first; row < first + size; ++row) {
            product.move_to(row);
            starts[row + 1] = I(product.count());
            if (work) work[row + 1] = product.terms();
        }
    });
    i64 end = base;
    starts[0] = I(base);
    for (i64 row = 1; row <= factors.rows; ++row) {
        end += starts[row];
        starts[row] = I(end);
    }
    if (work) {
        work[0] = 0;
        for (i64 row = 1; row <= factors.rows; ++row) work[row] += work[row - 1];
    }
    return end <= std::numeric_limits<I>::max();
}

template <class I>
void fill_rows(const Factors<I>& factors, const ProductTeam<I>& team, const Cuts& cuts, const RowsToFill<I>& c,
               const SumRow<I>* sum)
{
    ProductMemory<I> memory(factors, team.runners, c.lists_columns);
    const core::sparse::Pattern<I> result{c.starts, c.starts + 1, c.columns, c.base};
    run_parallel(team.pieces, team.runners, [&](i64 piece, i64 runner) {
        const Slice even = slice_even(factors.rows, team.pieces, piece);
        const i64 first = cuts.empty() ? even.first : cuts[size_t(piece)];
        const i64 last = cuts.empty() ? first + even.size : cuts[size_t(piece) + 1];
        RowProduct<I> product(factors, first, last, team.markers + runner * (factors.widest() + 1), memory, runner);
        for (i64 row = first; row < last; ++row) {
            product.move_to(row);
            if (c.lists_columns) product.list(c.base, c.columns + result.begin(row));
            if (sum) (*sum)(product, result[row], result.begin(row), runner);
        }
    });
}

#define INSTANTIATE(T, I)                                                                                \
    template bool have_their_bases(const Factors<I>&);                                                   \
    template i64 estimate_terms(const Factors<I>&, i64);                                                 \
    template bool count_rows(const Factors<I>&, const ProductTeam<I>&, i64, I*, i64*);                   \
    template void fill_rows(const Factors<I>&, const ProductTeam<I>&, const Cuts&, const RowsToFill<I>&, \
                            const SumRow<I>*);
VOK_EACH_INDEX(INSTANTIATE, void)

}  // namespace vok::sparse
