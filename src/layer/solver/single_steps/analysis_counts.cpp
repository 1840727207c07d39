// The lengths of the factor's rows and columns, by its row subtrees.
#include <tbb/queuing_mutex.h>
#include <vok/solver_analysis.h>

#include "core/solver/analysis/elimination_tree.hpp"
#include "layer/solver/analysis/slices.hpp"
#include "layer/solver/single_steps/on_handle.hpp"

namespace vok::solver {

namespace {

// Each chunk has two arrays of n numbers.
constexpr i64 most_chunks = 16, most_chunk_bytes = 512'000'000;

// A floor for cache_block(), so that a machine which reports tiny or zero cache sizes still gets a
// usable block.
constexpr i64 least_cache_block = 512 * 1024;

// Panels are widened if more than this share of the columns is too long for the cache.
constexpr double most_percent_long = 5;
// What a panel is widened to. It is a lower bound only: tune_panel_width keeps a width that is
// already larger.
constexpr i64 wide_panel = 256;

// Walks the subtrees of all rows in one go, with the handle's own array as the counters. The
// callback is empty because the lengths of the rows aren't needed here.
template <class I> void count_columns(Analysis<I>& h)
{
    Array<I> seen(h.n, 0);
    // An array that is long enough is used again, and may be longer than n. So only its first n
    // places are filled and counted.
    if (i64(h.col_counts.size()) < h.n) h.memory.obtain(h.col_counts, h.n);
    h.memory.add(seen);
    // Each column starts with its diagonal entry, as the walk counts only those off the diagonal.
    std::fill_n(h.col_counts.begin(), h.n, 1);
    const OrderedGraph<I> graph{{h.n, h.xadj.data(), h.adjncy.data()}, {h.new_to_old.data(), h.old_to_new.data()}};
    walk_row_subtrees(graph, h.etree_parent.data(), 0, h.n, seen.data(), h.col_counts.data(), [](i64, i64) {});
    h.memory.release(seen);
}

// What count_columns relies on: it indexes both directions of the order and the tree without
// looking at their sizes.
template <class I> bool has_order_and_tree(const Analysis<I>& h)
{
    const auto is_whole = [&](const Array<I>& array) { return std::ssize(array) == h.n; };
    return has_graph(h) && is_whole(h.new_to_old) && is_whole(h.old_to_new) && is_whole(h.etree_parent);
}

// Counts the entries off the diagonal.
template <class I> void count_in_chunks(const OrderedGraph<I>& graph, const I* parent, I* row_counts, I* col_counts)
{
    const i64 n = graph.size();
    // Halved until the scratch arrays stay within the limit. With n = 10,000,000 and 16 threads,
    // 16 and 8 chunks would take 1,280 and 640 million bytes, so 4 remain, with 320 million. A
    // single chunk is accepted whatever its size.
    i64 chunks = vok_serv_get_max_threads();
    while (chunks > 1 && 8 * n * chunks > most_chunk_bytes) chunks /= 2;
    // No more chunks than rows, so n must be at least 1 here; count_rows_and_columns returns early
    // for less.
    chunks = std::min({chunks, n, most_chunks});
    tbb::queuing_mutex mutex;
    run_parallel(chunks, [&](i64 chunk) {
        const Slice rows = slice_even(n, chunks, chunk);
        const i64 end = rows.first + rows.size;
        // A row of the factor has no columns beyond its own number, so the arrays can end where
        // the slice does.
        Array<I> seen(end, 0), counts(end, 0);
        // Each row belongs to one chunk, so its length can be written straight away. A column gets
        // entries from many chunks, which is why those are counted apart and added later.
        walk_row_subtrees(graph, parent, rows.first, end, seen.data(), counts.data(),
                          [&](i64 i, i64 entries) { row_counts[i] = I(entries); });
        // Held until the chunk ends, so that the sums of two chunks never mix. They go on top of
        // what col_counts already holds.
        const tbb::queuing_mutex::scoped_lock lock(mutex);
        for (i64 j = 0; j < end; ++j) col_counts[j] += counts[j];
    });
}

// The bytes of cache that one thread has to itself.
i64 cache_block()
{
    // The share in the third level is split among the cores that can be busy, and never divided by
    // 0. With 32 MB for 8 cores but only 4 threads, each has 8 MB, to which its second level is
    // added.
    const i64 sharing = std::max(std::min(vok_serv_get_ncorespercpu(), vok_serv_get_max_threads()), 1);
    return std::max(least_cache_block, vok_serv_get_cache_size(3) / sharing + vok_serv_get_cache_size(2));
}

// Two panels should fit the block. `entry_bytes` are those of one entry of the pattern.
template <class I> void tune_panel_width(std::span<const I> counts, i64 block, double entry_bytes, I& width)
{
    // The longest column that still fits. A block of 1,048,576 bytes, a width of 64 and entries of
    // 8 bytes give 1,048,576 / 1,024 = 1,024 entries.
    const double limit = std::floor(double(block) / (2 * double(width) * entry_bytes));
    // Of 1,000 columns, 51 long ones widen the panels and 50 don't. A width of 1 is left alone.
    // `counts` must not be empty, as its size is a divisor.
    const i64 long_columns = std::ranges::count_if(counts, [&](I count) { return double(count) > limit; });
    if (width != 1 && 100 * double(long_columns) / double(counts.size()) > most_percent_long)
        width = std::max(width, I(wide_panel));
}

// Row lengths are told without the diagonal and column lengths with it. For n below 2 it returns
// before `error`, `n_out`, `largest`, `width` and `block` are touched.
template <class I>
void count_rows_and_columns(const OrderedGraph<I>& graph, const I* parent, i64* n_out, I* row_counts, I* col_counts,
                            I* largest, I* width, i64* block, const I* single, const I* entry_size, I* error)
try {
    const i64 n = graph.size();
    if (n < 1) return;
    if (n == 1) {
        row_counts[0] = 0;
        col_counts[0] = 1;
        return;
    }
    count_in_chunks(graph, parent, row_counts, col_counts);
    // Adds the diagonal, which the chunks leave out.
    for (i64 j = 0; j < n; ++j) ++col_counts[j];
    *error = status::ok;
    *largest = *std::max_element(col_counts, col_counts + n);
    *n_out = n;
    // A caller who passes -1 wants the counts alone; cache and panel width stay as they are.
    if (*block == -1) return;
    *block = cache_block();
    tune_panel_width<I>({col_counts, size_t(n)}, *block, double(*entry_size) * (*single == 1 ? 4 : 8), *width);
} catch (const NoMemory&) {
    *error = status::no_memory;
}

}  // namespace

}  // namespace vok::solver

using namespace vok::solver;

// Only the pattern matters for the counts, so copies for float and double with the same index type
// run the same code.
#define STEP(copy, I)                                                              \
    int32_t vok_pds_##copy##pds_nnz_count_omp(void* handle)                        \
    {                                                                              \
        return status_of_step<I>(handle, has_order_and_tree<I>, count_columns<I>); \
    }
STEP(, int64_t)
STEP(sp_, int64_t)
STEP(lp64_, int32_t)
STEP(lp64_sp_, int32_t)

#define COUNTS(copy, I)                                                                                                \
    void vok_pds_##copy##lnnt_vavoviv(const I* n, const I* ia, const I* ja, const I* perm, const I* iperm,             \
                                      const I* parent, int64_t* n_out, I* row_counts, I* col_counts, I* largest,       \
                                      const void*, I* width, int64_t* cache_block, const I* single,                    \
                                      const I* entry_size, I* status)                                                  \
    {                                                                                                                  \
        count_rows_and_columns<I>({{*n, ia, ja, 1}, {perm, iperm, 1}}, parent, n_out, row_counts, col_counts, largest, \
                                  width, cache_block, single, entry_size, status);                                     \
    }
COUNTS(, int64_t)
COUNTS(lp64_, int32_t)
