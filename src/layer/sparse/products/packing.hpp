// Builds the copies of a CSR record in slices, and chooses between them.
#pragma once

#include <atomic>
#include <numeric>

#include "core/sparse/products/slices.hpp"
#include "layer/sparse/pieces.hpp"
#include "layer/sparse/sharing.hpp"

namespace vok::sparse {

enum class Storage { rows, by_place, by_diagonal };

// Diagonals save the columns and load x in vectors, so they may take a little more room than the rows.
constexpr double most_bytes_by_diagonal = 1.05;
// Slices by place save the ends of the rows, if these weigh enough; beyond that much padding they are slower.
constexpr double least_gain_by_place = 1.15, most_padding_by_place = 1.2, least_mean_row = 8;

template <class T, class I, Runs runs> Slices<T, I, runs>* slices_of(const FormatRecord<I>& record)
{
    return static_cast<Slices<T, I, runs>*>(runs == Runs::by_place ? record.opt_data->esb_data
                                                                   : record.opt_data->dia_data);
}

// A slice costs its runs, and as much as one more.
inline i64 work_before_slice(const Array<i64>& starts, i64 slice) { return starts[size_t(slice)] + slice; }

inline MatrixLines lines_of_slices(const Array<i64>& starts, i64 rows, double run_time)
{
    const i64 count = i64(starts.size()) - 1, work = work_before_slice(starts, count);
    return {count, slice_height, rows, work, run_time * double(work)};
}

// The first run of each slice, and the number of all.
template <class T, class I> Array<i64> count_runs(const Csr<T, I>& a, Runs runs)
{
    const i64 count = ceil_div(a.rows, slice_height);
    Array<i64> starts(size_t(count) + 1);
    starts[0] = 0;
    const Cuts cuts = cut_evenly(count, lines_of(a).work);
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        DiagonalCounter<I> diagonals;
        for (i64 slice = cuts[size_t(piece)]; slice < cuts[size_t(piece) + 1]; ++slice)
            starts[size_t(slice) + 1] = runs == Runs::by_place ? longest_row(a, slice) : diagonals(a, slice);
    });
    std::partial_sum(starts.begin(), starts.end(), starts.begin());
    return starts;
}

// Whether the slices have fewer diagonals in all. It stops counting once they don't, so that a matrix for which
// diagonals won't pay loses no time over them.
template <class T, class I> bool has_fewer_diagonals(const Csr<T, I>& a, double most)
{
    constexpr i64 slices_at_once = 64;  // between looks at what other threads have counted
    const Cuts cuts = cut_evenly(ceil_div(a.rows, slice_height), lines_of(a).work);
    std::atomic<i64> all = 0;
    run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
        DiagonalCounter<I> diagonals;
        const i64 end = cuts[size_t(piece) + 1];
        for (i64 slice = cuts[size_t(piece)]; slice < end && double(all) < most;) {
            const i64 before = all, stop = std::min(slice + slices_at_once, end);
            i64 count = 0;
            for (; slice < stop && double(before + count) < most; ++slice) count += diagonals(a, slice);
            all += count;
        }
    });
    return double(all) < most;
}

// By the bytes that a product reads, and by what the loop over the rows spends on their ends.
template <class T, class I> Storage choose_storage(const Csr<T, I>& a)
{
    const i64 slices = ceil_div(a.rows, slice_height);
    i64 entries = 0, padded_rows = 0, places = 0;
    for (i64 row = 0, longest = 0; row < a.rows; ++row) {
        const i64 length = std::max<i64>(a.end(row) - a.begin(row), 0);
        longest = row % slice_height == 0 ? length : std::max(longest, length);
        entries += length;
        padded_rows += length > 4 ? (ceil_div(length, 8) + 1) * 8 : (ceil_div(length, 4) + 1) * 4;
        if (row % slice_height == slice_height - 1 || row == a.rows - 1) places += longest * slice_height;
    }
    constexpr double index = sizeof(I), value = sizeof(T);
    const double csr_bytes = double(entries) * (index + value) + index * double(a.rows + 1);
    const double most_diagonals =
        (most_bytes_by_diagonal * csr_bytes - index * double(slices + 1)) / (index + slice_height * value);
    // But for repeated entries, a slice has at least the diagonals of its longest row.
    if (double(places / slice_height) < most_diagonals && has_fewer_diagonals(a, most_diagonals))
        return Storage::by_diagonal;
    if (double(places) * (index + value) + index * double(slices + 1) < csr_bytes) return Storage::by_place;
    const bool pays = double(padded_rows) >= least_gain_by_place * double(places) &&
                      double(places) <= most_padding_by_place * double(entries) &&
                      double(entries) >= least_mean_row * double(a.rows);
    return pays ? Storage::by_place : Storage::rows;
}

template <class T> Array<T> conjugates_of(const Array<T>& values)
{
    Array<T> result(values.size());
    std::ranges::transform(values, result.begin(), [](T value) { return conjugate(value); });
    return result;
}

// Builds the copy once, and its conjugates when they are asked for. False for a matrix that is too small for it.
template <Runs runs, class T, class I> bool ensure_slices(FormatRecord<I>& record, bool conjugated)
{
    if (auto* const kept = slices_of<T, I, runs>(record)) {
        Array<T>& wanted = conjugated ? kept->conj_values : kept->values;
        if (wanted.empty()) wanted = conjugates_of(conjugated ? kept->values : kept->conj_values);
        return true;
    }
    const Csr<T, I> a = csr_view<T>(record, conjugated);
    if (runs == Runs::by_diagonal && std::min(a.rows, a.columns) < slice_height) return false;
    std::unique_ptr<Slices<T, I, runs>> copy(new Slices<T, I, runs>);
    if (!copy) throw std::bad_alloc();
    copy->rows = a.rows;
    copy->columns = a.columns;
    copy->starts = count_runs(a, runs);
    Array<T>& numbers = conjugated ? copy->conj_values : copy->values;
    numbers.resize(size_t(copy->starts.back() * slice_height));
    copy->indices.resize(size_t(copy->starts.back() * copy->indices_of_run));

    constexpr double run_time = 20;
    const MatrixLines lines = lines_of_slices(copy->starts, a.rows, run_time);
    const auto before = [&](i64 slice) { return work_before_slice(copy->starts, slice); };
    const i64 pieces = lines.pieces();
    run_parallel(pieces, [&](i64 piece) {
        Array<I> diagonals;
        const i64 end = lines.first_of(piece + 1, pieces, before);
        for (i64 slice = lines.first_of(piece, pieces, before); slice < end; ++slice)
            fill_slice(a, slice, *copy, numbers.data(), diagonals);
    });
    (runs == Runs::by_place ? record.opt_data->esb_data : record.opt_data->dia_data) = copy.release();
    return true;
}

}  // namespace vok::sparse
