// The multifrontal QR factorization and its solves. Each front is the work of one thread.
#pragma once

#include <atomic>

#include "core/sparse/qr/factor.hpp"
#include "layer/blas/gemv.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"

namespace vok::sparse::qr {

// From so many pivots on, the back substitution of a front is left to the BLAS.
constexpr i64 least_blas_pivots = 32;

// Hands the fronts out in the order of their numbers. Whoever takes one waits for its children, which running threads
// have taken before.
class FrontQueue {
public:
    FrontQueue(const FrontTree& tree, const Layout& layout) : tree(tree), layout(layout), done(tree.size()) {}

    // No more fronts can be at work than the tree has leaves.
    i64 workers() const { return runners_for(std::min(layout.batches(), tree.leaves)); }

    // Calls work(front, worker), which must call release(front) and must not throw.
    template <class Work> void run(i64 workers, const Work& work)
    {
        run_in_order(layout.batches(), workers, [&](i64 batch, i64 worker) {
            for (i64 f = layout.batch_start[batch]; f < layout.batch_start[batch + 1]; ++f) {
                for (const i64 child : tree.children(f))
                    wait_until([&] { return done[child].load(std::memory_order_acquire); });
                work(f, worker);
            }
        });
    }

    // Lets the parent start.
    void release(i64 f) { done[f].store(true, std::memory_order_release); }

private:
    const FrontTree& tree;
    const Layout& layout;
    Array<std::atomic<bool>> done;
};

// All steps throw std::bad_alloc, the solves before they write their result.
template <class T> class Factorization : public StageData {
public:
    explicit Factorization(FrontTree fronts) : tree(std::move(fronts)), factor(tree) {}

    bool has_entries() const { return !tree.a.column.empty(); }
    bool is_factored() const { return factored; }
    bool is_singular() const { return singular; }

    void factorize(const T* values, bool tolerant)
    {
        factored = singular = false;
        factor.drop_excess();
        const Tolerances<T> tolerances = tolerant ? tolerances_for(tree, values) : Tolerances<T>{};
        Array<T> store(factor.layout.slot_start.back());
        FrontQueue queue(tree, factor.layout);
        Array<FrontWorker<T>> workers;
        for (i64 count = queue.workers(); count > 0; --count)
            workers.emplace_back(factor, values, tolerances, store.data());

        std::atomic<bool> out_of_memory = false;
        queue.run(i64(workers.size()), [&](i64 f, i64 number) {
            FrontWorker<T>& worker = workers[number];
            try {
                if (!out_of_memory) {
                    worker.assemble(f);
                    worker.factorize(f);
                    worker.pass_on(f);
                }
            } catch (const NoMemory&) {
                out_of_memory = true;
            }
            queue.release(f);
            if (!out_of_memory && !worker.keep(f)) singular = true;
        });
        if (out_of_memory) {
            factor.drop_excess();
            throw std::bad_alloc();
        }
        factored = true;
    }

    void solve(const T* b, T* x) const { rsolve(times_q_transposed(b).data(), x); }

    void qmult(const T* b, T* x) const
    {
        const Array<T> y = times_q_transposed(b);
        std::fill_n(x, y.size(), T(0));
        for (const i64 row : factor.pivot_row)
            if (row != dead) x[row] = y[row];
    }

    void rsolve(const T* b, T* x) const
    {
        Array<T> unknowns(tree.numbers()), gathered(factor.layout.most_columns);
        for (i64 f = tree.size() - 1; f >= 0; --f) {
            const Front& front = tree.fronts[f];
            for (i64 j = 0; j < front.pivots; ++j) {
                const i64 row = factor.pivot_row[front.first + j];
                gathered[j] = row == dead ? 0 : b[row];
            }
            for (i64 j = front.pivots; j < front.width; ++j) gathered[j] = unknowns[tree.columns[front.list + j]];
            solve_front(front, &factor.r[factor.layout.places[f].r], gathered.data());
            std::copy_n(gathered.data(), front.pivots, &unknowns[front.first]);
        }
        std::fill_n(x, tree.a.width, T(0));
        for (i64 j = 0; j < tree.numbers(); ++j) x[tree.column_of_a[j]] = unknowns[j];
    }

private:
    // Only the numbers at the labels of the rows of R mean something.
    Array<T> times_q_transposed(const T* b) const
    {
        Array<T> y(b, b + tree.a.size());
        FrontQueue queue(tree, factor.layout);
        Array<Array<T>> gathered(queue.workers());
        const i64 most_rows = factor.most_rows();
        for (Array<T>& rows : gathered) rows.resize(most_rows);
        queue.run(i64(gathered.size()), [&](i64 f, i64 worker) {
            apply_front(factor, f, y.data(), gathered[worker].data());
            queue.release(f);
        });
        return y;
    }

    static void solve_front(const Front& front, const T* r, T* z)
    {
        if (front.pivots < least_blas_pivots) return substitute(front, r, z);
        if (front.rest() > 0)
            blas::gemv('T', front.rest(), front.pivots, T(-1), r + front.pivots, front.width, z + front.pivots, 1, T(1),
                       z, 1);
        core::trsv('L', 'T', 'N', front.pivots, r, front.width, z, 1);
    }

    const FrontTree tree;
    Factor<T> factor;
    bool factored = false;
    std::atomic<bool> singular = false;
};

}  // namespace vok::sparse::qr
