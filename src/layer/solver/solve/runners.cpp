#include "layer/solver/solve/runners.hpp"

namespace vok::solver {
namespace {

// Rows that a thread moves at a time.
constexpr i64 moved_rows = 16384;

// Columns that go through the factor together. More would read it less often, but leave the caches.
constexpr i64 group = 4 * lane_count;

void for_slices(i64 rows, i64 threads, FunctionRef<void(Slice)> body)
{
    const i64 pieces = threads > 1 ? ceil_div(rows, moved_rows) : 1;
    run_parallel(pieces, threads, [&](i64 piece) { body(slice_even(rows, pieces, piece)); });
}

// Solves for one group of columns after the other, in vectors of its own.
template <class T, class I, class V> class Chunk {
public:
    Chunk(const Solve<T, I>& solve, const Tree<I>& tree, i64 threads, i64 columns)
        : solve_(solve),
          threads_(threads),
          order_(solve.factor.structure.order()),
          values_(order_ * vectors_for(columns)),
          runner_({solve.factor, solve.plan.transposed, vectors(columns)}, solve.most_below, tree, threads)
    {
    }

    void solve(Vectors<const T> b, Vectors<T> solution)
    {
        const Vectors<V> x = vectors(b.columns);
        runner_.use(x);
        for_slices(order_, threads_, [&](Slice rows) { gather(solve_.maps.in, rows, b, x); });
        run_plan(solve_.plan, solve_.factor, x, runner_);
        for_slices(order_, threads_, [&](Slice rows) { scatter(solve_.maps.out, rows, x, solution); });
    }

private:
    static i64 vectors_for(i64 columns) { return std::is_same_v<T, V> ? columns : ceil_div(columns, lane_count); }
    Vectors<V> vectors(i64 columns) { return {values_.data(), vectors_for(columns), order_}; }

    const Solve<T, I>& solve_;
    i64 threads_, order_;
    Array<V> values_;
    TreeRunner<T, I, V> runner_;
};

template <class V, class T, class I>
void solve_chunks(const Solve<T, I>& solve, i64 threads, i64 count, Vectors<const T> b, Vectors<T> x)
{
    const i64 threads_each = solve.tree.leaves() > 1 || count == 1 ? ceil_div(threads, count) : 1;
    const Tree<I> tree = threads_each > 1 || x.columns == 1 ? solve.tree : Tree<I>::one_leaf(solve.tree.supernodes);
    Array<Chunk<T, I, V>> chunks;
    chunks.reserve(count);
    for (i64 chunk = 0; chunk < count; ++chunk)
        chunks.emplace_back(solve, tree, threads_each, std::min(slice_even(x.columns, count, chunk).size, group));

    run_parallel(count, [&](i64 chunk) {
        const Slice columns = slice_even(x.columns, count, chunk);
        for (i64 first = columns.first, end = first + columns.size; first < end; first += group) {
            const i64 size = std::min(group, end - first);
            chunks[chunk].solve({b.column(first), size, b.ld}, {x.column(first), size, x.ld});
        }
    });
}

}  // namespace

template <class T, class I> void Solve<T, I>::in_turn(Vectors<T> x) const
{
    if (x.columns < 1) return;
    Array<T> work(most_below * x.columns);
    run_plan(plan, factor, x, Sweep<T, I>{factor, plan.transposed, x, work.data()});
}

template <class T, class I> void Solve<T, I>::on_threads(i64 threads, Vectors<const T> b, Vectors<T> x) const
{
    if (x.columns < 1 || factor.structure.order() < 1) return;
    // Each chunk reads the whole factor, so with a tree to keep the threads busy it is better to fill the groups.
    const i64 chunks = std::min(threads, tree.leaves() > 1 ? ceil_div(x.columns, group) : x.columns);
    if (chunks == x.columns) return solve_chunks<T>(*this, threads, chunks, b, x);
    solve_chunks<Lanes<T>>(*this, threads, chunks, b, x);
}

#define VOK_INSTANCE(T, I) template struct Solve<T, I>;
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
