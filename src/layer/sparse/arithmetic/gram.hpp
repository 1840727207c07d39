// The upper triangle of alpha A^H A + beta C for a dense C, from the rows of A as they are. A row gives the products of
// its pairs of entries, which may belong anywhere in C.
#pragma once

#include <numeric>

#include "common/array.hpp"
#include "core/sparse/arithmetic/dense_result.hpp"
#include "layer/service/mode.hpp"
#include "layer/sparse/arithmetic/records.hpp"
#include "layer/sparse/arithmetic/stages.hpp"

namespace vok::sparse {

// Fewer pairs than this aren't worth a second thread. So many numbers of C are scaled in the time of one.
constexpr i64 least_pairs = 2 * least_entries, numbers_per_pair = 16;

// Parts of A have sums of their own if there are enough pairs for each number of these, and not too many numbers.
constexpr i64 least_sums = 8, most_sums = 64, least_pairs_of_number = 8, most_numbers = 1 << 23;

// Else threads have rows of C to themselves, and each reads the whole of A. That pays if each is spared so many pairs
// for an entry, the scaling of C included, or if C is far larger than the caches, so that its numbers take most of the
// time. Where it doesn't, one thread scales C as well: numbers in the caches of others would cost it more than that.
constexpr double least_pairs_spared = 2.25;
constexpr i64 large_order = 4096;

// With so many threads for each pair of an entry, that reading takes longer than atomic additions do. But these wait
// for each other at the same number: no row of C may have more than one pair in 64.
constexpr double many_threads_for_pair = 6;
constexpr i64 least_spread = 64;

// What some rows of A tell about all.
struct PairEstimate {
    double pairs = 0, pairs_of_entry = 0;
    double work_of_entry = 0;  // the same with the scaling of C
    Array<i64> before;         // the work for the rows of C in front of each; none if all of it is little
    bool spread = true;
};

template <class I> bool has_work_for_threads(const core::sparse::Pattern<I>& a, i64 rows, i64 order)
{
    i64 pairs = order * order / 2 / numbers_per_pair;
    for (i64 row = 0; row < rows && pairs < least_pairs; ++row) pairs += a[row].size * (a[row].size + 1) / 2;
    return pairs >= least_pairs;
}

// Looks at short runs of rows, since patterns repeat.
template <class I> PairEstimate estimate_pairs(const core::sparse::Pattern<I>& a, i64 rows, i64 order)
{
    if (!has_work_for_threads(a, rows, order)) return {};
    constexpr i64 runs = 64, run_length = 16;
    const i64 step = std::max(rows / runs, run_length);
    Array<i64> before(size_t(order) + 1, 0);
    double entries = 0, rows_seen = 0;
    for (i64 start = 0; start < rows; start += step)
        for (i64 row = start; row < std::min(start + run_length, rows); ++row, ++rows_seen)
            for (i64 p = a.begin(row), size = a.end(row) - p; p < a.end(row); ++p, ++entries)
                before[a.column(p) + 1] += order + (size - 1) * (order - a.column(p));
    const i64 most = std::ranges::max(before), all = std::reduce(before.begin(), before.end());
    const double pairs = double(all) / double(order), part_seen = rows > 0 ? rows_seen / double(rows) : 1;
    entries = std::max(entries, 1.0);
    for (i64 i = 0; i < order; ++i)
        before[i + 1] += i64(part_seen * double(order) * double(order - i) / numbers_per_pair);
    std::partial_sum(before.begin(), before.end(), before.begin());
    const double work = double(before.back()) / double(order);
    return {pairs / part_seen, pairs / entries, work / entries, std::move(before), most <= all / least_spread};
}

template <class T, class I> class Gram {
    using Dense = core::sparse::Strided<T>;
    using Sharing = core::sparse::Sharing;

public:
    // Takes all memory that it needs.
    Gram(T alpha, const Operand<T, I>& a, i64 rows, i64 order)
        : alpha_(alpha), a_(a), rows_(rows), order_(order), estimate_(estimate_pairs(a, rows, order))
    {
        // The threads have no say in this, so that they don't change the bits.
        const i64 numbers = std::max<i64>(order * order, 1);
        const double least = double(std::max(least_pairs_of_number * numbers, least_entries));
        const i64 sums = std::min({i64(estimate_.pairs / least), most_numbers / numbers, most_sums});
        if (sums < least_sums) return;
        sums_ = sums;
        numbers_.resize(size_t(sums * numbers));
    }

    void update(T beta, const Dense& c)
    {
        if (sums_ > 0) return update_by_sums(beta, c);
        const i64 threads = estimate_.before.empty() ? 1 : most_runners();
        const bool large = order_ >= large_order;
        if (threads == 1 || !(large || estimate_.work_of_entry * double(threads - 1) >= least_pairs_spared * threads)) {
            scale({0, order_}, beta, c);
            core::sparse::add_pairs<Sharing::none>(alpha_, a_, {0, rows_}, c);
        } else if (large && estimate_.spread && !strictly_reproducible() &&
                   many_threads_for_pair * estimate_.pairs_of_entry < double(threads)) {
            update_atomically(2 * threads, beta, c);
        } else {
            update_by_rows(threads, beta, c);
        }
    }

private:
    void scale(Slice rows, T beta, const Dense& c) const
    {
        core::sparse::scale_rows(rows.first, rows.first + rows.size, order_, true, beta, c);
    }

    void update_by_sums(T beta, const Dense& c)
    {
        const auto sum = [&](i64 number) { return Dense{numbers_.data() + number * order_ * order_, order_, 1}; };
        run_parallel(sums_, [&](i64 piece) {
            std::fill_n(sum(piece).data, order_ * order_, T(0));
            core::sparse::add_pairs<Sharing::none>(alpha_, a_, slice_even(rows_, sums_, piece), sum(piece));
        });
        const i64 pieces = std::min(order_, pieces_for_work(i64(numbers_.size()) / 4));
        run_parallel(pieces, [&](i64 piece) {
            const Slice share = slice_even(order_, pieces, piece);
            scale(share, beta, c);
            for (i64 number = 0; number < sums_; ++number)
                for (i64 i = share.first; i < share.first + share.size; ++i)
                    for (i64 j = i; j < order_; ++j) c(i, j) += sum(number)(i, j);
        });
    }

    void update_by_rows(i64 threads, T beta, const Dense& c) const
    {
        const Cuts cuts = cut_by_work(order_, estimate_.before.data(), threads);
        run_parallel(threads, [&](i64 piece) {
            const Slice own{cuts[size_t(piece)], cuts[size_t(piece) + 1] - cuts[size_t(piece)]};
            scale(own, beta, c);
            core::sparse::add_pairs<Sharing::rows>(alpha_, a_, {0, rows_}, c, own);
        });
    }

    void update_atomically(i64 pieces, T beta, const Dense& c) const
    {
        run_parallel(pieces, [&](i64 piece) { scale(slice_even(order_, pieces, piece), beta, c); });
        run_parallel(pieces, [&](i64 piece) {
            core::sparse::add_pairs<Sharing::numbers>(alpha_, a_, slice_even(rows_, pieces, piece), c);
        });
    }

    T alpha_;
    Operand<T, I> a_;
    i64 rows_, order_;
    PairEstimate estimate_;
    i64 sums_ = 0;
    Array<T> numbers_;  // of all sums
};

}  // namespace vok::sparse
