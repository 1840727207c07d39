// What the batched routines of LAPACK share: the checks of all arguments at once, a status for each
// matrix, and the division of the matrices among the threads.
#pragma once

#include <vok/core_service.h>

#include <algorithm>
#include <cmath>
#include <initializer_list>

#include "common/batch.hpp"
#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/parallel/crew.hpp"
#include "layer/parallel/runner.hpp"

namespace vok::lapack {

struct Check {
    bool wrong;
    i64 position;  // of the argument, counted from 1
};

inline i64 first_wrong(std::initializer_list<Check> checks)
{
    for (const Check& check : checks)
        if (check.wrong) return check.position;
    return 0;
}

// Whether matrices of `columns` columns reach into each other when they lie `stride` elements apart.
inline bool overlap(i64 stride, i64 ld, i64 columns)
{
    i64 size;
    return __builtin_mul_overflow(ld, columns, &size) || stride < std::max<i64>(1, size);
}

// Calls work(group, matrix) for each matrix that begins within a piece's share of the total time. The
// matrices are numbered through the groups; one of a group takes about cost(group) nanoseconds.
template <class Size, class Cost, class Work>
void run_share(double total, i64 pieces, i64 piece, i64 groups, const Size& size, const Cost& cost, const Work& work)
{
    const bool to_the_end = piece == pieces - 1;
    const double begin = total * double(piece) / double(pieces), end = total * double(piece + 1) / double(pieces);
    double before = 0;
    i64 number = 0;
    for (i64 g = 0; g < groups && (to_the_end || before < end); ++g) {
        // Both neighbours of a border compute it alike, so no matrix is lost or done twice.
        const auto first_from = [&](double time) {
            return std::clamp<i64>(i64(std::ceil((time - before) / cost(g))), 0, size(g));
        };
        const i64 last = to_the_end ? size(g) : first_from(end);
        for (i64 i = first_from(begin); i < last; ++i) work(g, number + i);
        before += double(size(g)) * cost(g);
        number += size(g);
    }
}

// Calls work(group, matrix, runner) for all matrices, in pieces that take equally long.
template <class Size, class Cost, class Work>
void share_out(i64 groups, const Size& size, const Cost& cost, const Work& work)
{
    double total = 0;
    i64 matrices = 0;
    for (i64 g = 0; g < groups; ++g) {
        total += double(size(g)) * cost(g);
        matrices += size(g);
    }
    const auto run = [&](i64 pieces) {
        run_parallel(pieces, [&](i64 piece, i64 runner) {
            run_share(total, pieces, piece, groups, size, cost, [&](i64 g, i64 i) { work(g, i, runner); });
        });
    };
    const i64 threads = most_runners(), wanted = pieces_lasting(total, matrices, threads);
    if (wanted == 1) return run(1);  // a large matrix can have the other threads
    const Crew crew(std::min(wanted, threads), total);
    run(pieces_lasting(total, matrices, crew.threads()));
}

// A call for `size` matrices that share all sizes.
class StridedBatch {
public:
    StridedBatch(const char* name, i64 size, Results info) : name_(name), size_(size), info_(info) {}

    // True when an argument is wrong: then the first such one is reported and stands in each status.
    bool refuses(std::initializer_list<Check> checks) const
    {
        const i64 position = first_wrong(checks);
        if (position) {
            fill(-position);
            report(name_, position);
        }
        return position;
    }

    void out_of_memory() const
    {
        report(name_, 1000);
        fill(1000);
    }

    // Calls work(i), which returns the status of matrix i. One call takes about `cost` nanoseconds.
    template <class Work> void run(double cost, const Work& work) const
    {
        run_with_runner(cost, [&](i64 i, i64) { return work(i); });
    }

    // The same with work(i, runner), for work that needs memory of its own.
    template <class Work> void run_with_runner(double cost, const Work& work) const
    {
        share_out(
            1, [&](i64) { return size_; }, [&](i64) { return cost; },
            [&](i64, i64 i, i64 runner) { info_.set(i, work(i, runner)); });
    }

    static void report(const char* name, i64 position)
    {
        vok_serv_xerbla(name, &position, i32(vok_serv_strnlen_s(name, 4096)));
    }

private:
    void fill(i64 status) const
    {
        for (i64 i = 0; i < size_; ++i) info_.set(i, status);
    }

    const char* name_;
    i64 size_;
    Results info_;
};

// A call for groups of matrices that share their sizes within the group.
class GroupedBatch {
public:
    GroupedBatch(const char* name, i64 groups, Integers sizes, Results info)
        : name_(name), groups_(groups), sizes_(sizes), info_(info)
    {
    }

    // True when there is nothing to do or an argument is wrong: the number of groups or their sizes, which
    // stand at the positions given, or, as wrong(g) tells, one of group g's own.
    template <class Wrong> bool refuses(i64 groups_position, i64 sizes_position, const Wrong& wrong)
    {
        if (groups_ < 0) return refused(groups_position);
        for (i64 g = 0; g < groups_; ++g)
            if (sizes_[g] < 0) return refused(sizes_position);
        i64 first = 0;
        for (i64 g = 0; g < groups_; ++g) {
            const i64 position = wrong(g);
            if (position)
                for (i64 i = 0; i < sizes_[g]; ++i) info_.set(matrices_ + i, -position);
            if (!first) first = position;
            matrices_ += sizes_[g];
        }
        return first ? refused(first) : matrices_ == 0;
    }

    void out_of_memory() const { StridedBatch(name_, matrices_, info_).out_of_memory(); }

    i64 matrices() const { return matrices_; }

    // Calls work(g, i), which returns the status of matrix i in group g.
    template <class Cost, class Work> void run(const Cost& cost, const Work& work) const
    {
        share_out(
            groups_, [&](i64 g) { return sizes_[g]; }, cost, [&](i64 g, i64 i, i64) { info_.set(i, work(g, i)); });
    }

private:
    bool refused(i64 position) const
    {
        StridedBatch::report(name_, position);
        return true;
    }

    const char* name_;
    i64 groups_;
    Integers sizes_;
    Results info_;
    i64 matrices_ = 0;
};

// Pivots as the kernels take them, with 64 bits: the caller's own, or copies when his are narrower.
class Pivots {
public:
    // For `matrices` vectors of up to `length` pivots. Tests as false when there is no memory.
    Pivots(bool narrow, i64 matrices, i64 length)
        : length_(length),
          narrow_(narrow),
          copies_(narrow ? Buffer<i64>(std::max<i64>(matrices * length, 1), 128) : Buffer<i64>())
    {
    }
    explicit operator bool() const { return !narrow_ || copies_; }

    // Calls write(pivots), whose pivots go to the caller's vector.
    template <class Write> i64 written(i64 matrix, void* own, i64 count, const Write& write) const
    {
        if (!narrow_) return write(static_cast<i64*>(own));
        i64* const copy = &copies_[matrix * length_];
        const i64 status = write(copy);
        std::copy_n(copy, count, static_cast<i32*>(own));
        return status;
    }

    const i64* read(i64 matrix, const void* own) const
    {
        if (!narrow_) return static_cast<const i64*>(own);
        return std::copy_n(static_cast<const i32*>(own), length_, &copies_[matrix * length_]) - length_;
    }

private:
    i64 length_;
    bool narrow_;
    Buffer<i64> copies_;
};

}  // namespace vok::lapack
