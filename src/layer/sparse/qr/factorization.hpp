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
    FrontQueue(const FrontTree& tree, const Layout& layout) : tree_(tree), layout_(layout), done_(tree.size()) {}

    // No more fronts can be at work than the tree has leaves.
    i64 workers() const { return runners_for(std::min(layout_.batches(), tree_.leaves)); }

    // Calls work(front, worker), which must call release(front) and must not throw.
    template <class Work> void run(i64 workers, const Work& work)
    {
        run_in_order(layout_.batches(), workers, [&](i64 batch, i64 worker) {
            for (i64 f = layout_.batch_start[batch]; f < layout_.batch_start[batch + 1]; ++f) {
                for (const i64 child : tree_.children(f))
                    wait_until([&] { return done_[child].load(std::memory_order_acquire); });
                work(f, worker);
            }
        });
    }

    // Lets the parent start.
    void release(i64 f) { done_[f].store(true, std::memory_order_release); }

private:
    const FrontTree& tree_;
    const Layout& layout_;
    Array<std::atomic<bool>> done_;
};

// All steps throw std::bad_alloc, the solves before they write their result.
template <class T> class Factorization : public StageData {
public:
    explicit Factorization(FrontTree fronts) : tree_(std::move(fronts)), factor_(tree_) {}

    bool has_entries() const { return !tree_.a.column.empty(); }
    bool is_factored() const { return factored_; }
    bool is_singular() const { return singular_; }

    void factorize(const T* values, bool tolerant)
    {
        factored_ = singular_ = false;
        factor_.drop_excess();
        Tolerances<T> tolerances = tolerant ? tolerances_for(tree_, values) : Tolerances<T>{};
        Array<T> store(factor_.layout.slot_start.back());
        FrontQueue queue(tree_, factor_.layout);
        Array<FrontWorker<T>> workers;
        for (i64 count = queue.workers(); count > 0; --count)
            workers.emplace_back(factor_, values, tolerances, store.data());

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
            if (!out_of_memory && !worker.keep(f)) singular_ = true;
        });
        if (out_of_memory) {
            factor_.drop_excess();
            throw std::bad_alloc();
        }
        factored_ = true;
    }

    void solve(const T* b, T* x) const { rsolve(times_q_transposed(b).data(), x); }

    void qmult(const T* b, T* x) const
    {
        const Array<T> y = times_q_transposed(b);
        std::fill_n(x, y.size(), T(0));
        for (const i64 row : factor_.pivot_row)
            if (row != dead) x[row] = y[row];
    }

    void rsolve(const T* b, T* x) const
    {
        Array<T> unknowns(tree_.numbers()), gathered(factor_.layout.most_columns);
        for (i64 f = tree_.size() - 1; f >= 0; --f) {
            const Front& front = tree_.fronts[f];
            for (i64 j = 0; j < front.pivots; ++j) {
                const i64 row = factor_.pivot_row[front.first + j];
                gathered[j] = row == dead ? 0 : b[row];
            }
            for (i64 j = front.pivots; j < front.width; ++j) gathered[j] = unknowns[tree_.columns[front.list + j]];
            solve_front(front, &factor_.r[factor_.layout.places[f].r], gathered.data());
            std::copy_n(gathered.data(), front.pivots, &unknowns[front.first]);
        }
        std::fill_n(x, tree_.a.width, T(0));
        for (i64 j = 0; j < tree_.numbers(); ++j) x[tree_.column_of_a[j]] = unknowns[j];
    }

private:
    // Only the numbers at the labels of the rows of R mean something.
    Array<T> times_q_transposed(const T* b) const
    {
        Array<T> y(b, b + tree_.a.size());
        FrontQueue queue(tree_, factor_.layout);
        Array<Array<T>> gathered(queue.workers());
        const i64 most_rows = factor_.most_rows();
        for (Array<T>& rows : gathered) rows.resize(most_rows);
        queue.run(i64(gathered.size()), [&](i64 f, i64 worker) {
            apply_front(factor_, f, y.data(), gathered[worker].data());
            queue.release(f);
        });
        return y;
    }

    // The front's rows of R are [R1 R2], and z has the right-hand sides z1 of its pivots and the unknowns z2 of the
    // rest: z1 := inv(R1) (z1 - R2 z2).
    static void solve_front(const Front& front, const T* r, T* z)
    {
        if (front.pivots < least_blas_pivots) return substitute(front, r, z);
        if (front.rest() > 0)
            blas::gemv('T', front.rest(), front.pivots, T(-1), r + front.pivots, front.width, z + front.pivots, 1, T(1),
                       z, 1);
        core::trsv('L', 'T', 'N', front.pivots, r, front.width, z, 1);
    }

    const FrontTree tree_;
    Factor<T> factor_;
    bool factored_ = false;
    std::atomic<bool> singular_ = false;
};

}  // namespace vok::sparse::qr
