// The multifrontal QR factorization and its solves. Each front is the work of one thread; those that are free help it.
#pragma once

#include <atomic>

#include "core/sparse/qr/factor.hpp"
#include "layer/blas/gemv.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"

namespace vok::sparse::qr {

// From so many pivots on, the back substitution of a front is left to the BLAS.
constexpr i64 least_blas_pivots = 32;

// Solves with fewer numbers in R run on one thread.
constexpr i64 least_numbers_to_share = 1000 * 1000;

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

    // The same from the roots down: each front waits for its parent.
    template <class Work> void run_downwards(i64 workers, const Work& work)
    {
        run_in_order(layout_.batches(), workers, [&](i64 piece, i64 worker) {
            const i64 batch = layout_.batches() - 1 - piece;
            for (i64 f = layout_.batch_start[batch + 1] - 1; f >= layout_.batch_start[batch]; --f) {
                if (const i64 parent = tree_.fronts[f].parent; parent >= 0)
                    wait_until([&] { return done_[parent].load(std::memory_order_acquire); });
                work(f, worker);
            }
        });
    }

    // Lets those start that wait for this front.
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

    // The numbers that a factorization keeps.
    i64 kept_numbers() const { return factor_.layout.totals().r + factor_.layout.totals().reflectors; }

    void factorize(const T* values, bool tolerant)
    {
        factored_ = singular_ = false;
        factor_.drop_excess();
        factor_.make_room();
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
                    worker.factorize(f, [](i64 pieces, auto body) { run_parallel(pieces, body); });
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
        Array<T> unknowns = at_rows_of_r(b), room;
        solve_with_r(unknowns.data(), room);
        std::fill_n(x, tree_.a.width, T(0));
        for (i64 j = 0; j < tree_.numbers(); ++j) x[tree_.column_of_a[j]] = unknowns[j];
    }

    // With A P = Q R, where Q has as many columns as R:  Q' b.
    Array<T> shares_of_q(const T* b) const { return at_rows_of_r(times_q_transposed(b).data()); }

    // y := Q z.
    void combine_q(const T* z, T* y) const
    {
        std::fill_n(y, tree_.a.size(), T(0));
        for (i64 j = 0; j < tree_.numbers(); ++j)
            if (const i64 row = factor_.pivot_row[j]; row != dead) y[row] = z[j];
        FrontQueue queue(tree_, factor_.layout);
        Array<Array<T>> gathered = room_for_fronts(queue);
        std::atomic<bool> out_of_memory = false;
        queue.run_downwards(i64(gathered.size()), [&](i64 f, i64 worker) {
            try {
                apply_front_back(factor_, f, y, gathered[worker].data());
            } catch (const NoMemory&) {
                out_of_memory = true;
            }
            queue.release(f);
        });
        if (out_of_memory) throw std::bad_alloc();
    }

    // The columns of A in the order of R's.
    const Array<i64>& column_order() const { return tree_.column_of_a; }

    // z := inv(R) z. The room serves from call to call.
    void solve_with_r(T* z, Array<T>& room) const
    {
        room.resize(tree_.columns.size());
        FrontQueue queue(tree_, factor_.layout);
        queue.run_downwards(workers_for_solve(queue), [&](i64 f, i64) {
            const Front& front = tree_.fronts[f];
            T* const gathered = &room[front.list];
            std::copy_n(z + front.first, front.pivots, gathered);
            for (i64 j = front.pivots; j < front.width; ++j) gathered[j] = z[tree_.columns[front.list + j]];
            solve_front(front, &factor_.r[factor_.layout.places[f].r], gathered);
            std::copy_n(gathered, front.pivots, z + front.first);
            queue.release(f);
        });
    }

    // z := inv(R') z. A front passes on what its unknowns take from the equations behind them.
    void solve_with_r_transposed(T* z, Array<T>& room) const
    {
        room.resize(tree_.columns.size());
        FrontQueue queue(tree_, factor_.layout);
        queue.run(workers_for_solve(queue), [&](i64 f, i64) {
            const Front& front = tree_.fronts[f];
            T* const sums = &room[front.list];
            std::copy_n(z + front.first, front.pivots, sums);
            std::fill_n(sums + front.pivots, front.rest(), T(0));
            for (const i64 child : tree_.children(f)) {
                const Front& below = tree_.fronts[child];
                const i64* const places = tree_.places_in_parent(below);
                const T* const passed = &room[below.list + below.pivots];
                for (i64 j = 0; j < below.rest(); ++j) sums[places[j]] += passed[j];
            }
            solve_front_transposed(front, &factor_.r[factor_.layout.places[f].r], sums);
            std::copy_n(sums, front.pivots, z + front.first);
            queue.release(f);
        });
    }

private:
    Array<T> at_rows_of_r(const T* y) const
    {
        Array<T> z(tree_.numbers());
        for (i64 j = 0; j < tree_.numbers(); ++j) {
            const i64 row = factor_.pivot_row[j];
            z[j] = row == dead ? 0 : y[row];
        }
        return z;
    }

    // For each worker the rows of a front.
    Array<Array<T>> room_for_fronts(const FrontQueue& queue) const
    {
        Array<Array<T>> gathered(queue.workers());
        const i64 most_rows = factor_.most_rows();
        for (Array<T>& rows : gathered) rows.resize(most_rows);
        return gathered;
    }

    // Only the numbers at the labels of the rows of R mean something.
    Array<T> times_q_transposed(const T* b) const
    {
        Array<T> y(b, b + tree_.a.size());
        FrontQueue queue(tree_, factor_.layout);
        Array<Array<T>> gathered = room_for_fronts(queue);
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

    // z1 := inv(R1') z1,  z2 := z2 - R2' z1.
    static void solve_front_transposed(const Front& front, const T* r, T* z)
    {
        if (front.pivots < least_blas_pivots) return eliminate(front, r, z);
        core::trsv('L', 'N', 'N', front.pivots, r, front.width, z, 1);
        if (front.rest() > 0)
            blas::gemv('N', front.rest(), front.pivots, T(-1), r + front.pivots, front.width, z, 1, T(1),
                       z + front.pivots, 1);
    }

    // Short solves take longer on several threads.
    i64 workers_for_solve(const FrontQueue& queue) const
    {
        return i64(factor_.r.size()) < least_numbers_to_share ? 1 : queue.workers();
    }

    const FrontTree tree_;
    Factor<T> factor_;
    bool factored_ = false;
    std::atomic<bool> singular_ = false;
};

}  // namespace vok::sparse::qr
