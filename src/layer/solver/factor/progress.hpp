// How a factorization tells of its progress and hears that it should stop, and how it ends.
#pragma once

#include <vok/core_service.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <cstring>

#include "core/solver/problem.hpp"

namespace vok::solver {

// The work that a supernode counts for.
template <class I> i64 work_of(const Structure<I>& structure, i64 s)
{
    return i64(structure.list(s).size()) * structure.shape(s).width;
}
// That of all supernodes, or of those before `end`.
template <class I> i64 total_work(const Structure<I>& structure, i64 end = INT64_MAX)
{
    i64 work = 0;
    for (i64 s = 0; s < std::min(end, structure.supernodes); ++s) work += work_of(structure, s);
    return work;
}

// Shared by all threads of a factorization.
class Progress {
public:
    // With `prints`, percentages also go to standard output as they grow.
    explicit Progress(i64 total, bool prints = false, const char* text = "Vavoviv: factorization phase")
        : total_(std::max<i64>(total, 1)), prints_(prints), text_(text)
    {
    }

    // Threads should gather so much work before they report it: they all write to one counter.
    i64 grain() const { return total_ / 1024; }

    // Adds finished work and reports it. False if the answer is to stop.
    bool advance(i64 work, i64 thread = 0)
    {
        const i64 done = done_.fetch_add(work, std::memory_order_relaxed) + work;
        return tell(i32(std::min(done, total_) * 100 / total_), thread);
    }

    // The same for those who count for themselves.
    bool tell(i32 percent, i64 thread = 0)
    {
        const i32 number = i32(thread);
        if (prints_) print(percent);
        return vok_serv_progress(&number, &percent, text_, i32(std::strlen(text_) + 1)) == 0;
    }

    ~Progress()
    {
        if (printed_ >= 0) std::printf("\n");
    }

private:
    void print(i32 percent)
    {
        vok_serv_lock(&print_lock_);
        if (percent > printed_) {
            std::printf("%s %d%%", printed_ < 0 ? "Factorization:" : "", percent);
            std::fflush(stdout);
            printed_ = percent;
        }
        vok_serv_unlock(&print_lock_);
    }

    const i64 total_;
    const bool prints_;
    const char* const text_;
    std::atomic<i64> done_ = 0;
    i32 print_lock_ = 0, printed_ = -1;
};

struct Outcome {
    // `singular`: a pivot not positive for Cholesky's method; else zero with a threshold of zero, or not finite.
    i32 status = status::ok;
    i64 failed_row = -1;  // of the bad pivot, in the factor's order and in scalars, if it is known
    PivotCounts counts = {};

    bool ok() const { return status == status::ok; }

    // Adds that of another thread or a later pass. The first failure stays, but of bad pivots that in the lowest row.
    Outcome& operator+=(const Outcome& other)
    {
        if (ok() || (status == status::singular && other.status == status && other.failed_row < failed_row)) {
            status = other.status;
            failed_row = other.failed_row;
        }
        counts += other.counts;
        return *this;
    }

    // What drivers without a handle report: of a bad pivot of Cholesky's method the column, and -1 for others.
    template <class ColumnOf> i64 error_of_driver(Kind kind, const ColumnOf& column_of) const
    {
        if (status != status::singular) return status;
        return kind.method == Method::cholesky ? i64(column_of(failed_row)) : -1;
    }
};

// Where the threads stop that share a factorization. After a bad pivot they still do the supernodes before it, which
// are all that those need: so the lowest of several bad pivots is found, whichever thread is the fastest.
class Cutoff {
public:
    void lower_to(i64 s)
    {
        for (i64 seen = end_; s < seen && !end_.compare_exchange_weak(seen, s);) {
        }
    }
    void stop_all() { lower_to(0); }

    bool skips(i64 s) const { return s >= end_.load(std::memory_order_relaxed); }
    bool is_set() const { return end_.load(std::memory_order_relaxed) != nowhere; }

private:
    static constexpr i64 nowhere = INT64_MAX;
    alignas(64) std::atomic<i64> end_ = nowhere;
};

}  // namespace vok::solver
