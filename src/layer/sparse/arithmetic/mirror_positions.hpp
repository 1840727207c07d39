// The full matrix of a stored triangle for calls that each take the caller's values of the moment: its positions stay
// in the handle while they hold.
#pragma once

#include "common/array.hpp"
#include "layer/sparse/mirror.hpp"

namespace vok::sparse {

template <class I> class MirrorPositions : public StageData {
public:
    bool complete() const { return stored_.complete() && origins_.complete() && full_.complete(); }

    i32 find(const FormatRecord<I>& from, bool lower)
    {
        lower_ = lower;
        const i32 status = mirror_positions(from, lower, origins_, full_);
        if (status != VOK_SPARSE_SUCCESS) return status;
        starts_.assign(from.rows_start, from.rows_start + from.rows);
        stored_.index_base = from.index_base;
        return count_and_fill(
            cut_lines(from, from.rows), [&](i64 first, i64 last) { return count_entries(from, first, last); },
            [&](i64 entries) { return allocate(stored_, from.rows, entries, 0); },
            [&](i64 first, i64 last, i64 position) { pack_lines(from, first, last, 0, position, stored_); });
    }

    // Whether the stored entries are still where they were. Nobody tells when they have moved, so all are compared,
    // which takes a small part of the time to find the positions.
    bool hold_for(const FormatRecord<I>& from, bool lower) const
    {
        if (lower != lower_ || from.index_base != stored_.index_base || !has_arrays(from, from.rows)) return false;
        const Cuts cuts = cut_lines(stored_, from.rows);
        std::atomic<bool> same = true;
        run_parallel(i64(cuts.size()) - 1, [&](i64 piece) {
            if (!same_lines(from, cuts[size_t(piece)], cuts[size_t(piece) + 1])) same = false;
        });
        return same;
    }

    const FormatRecord<I>& full() const { return full_; }

    template <class T> Array<T> values(const FormatRecord<I>& from) const
    {
        Array<T> values(size_t(full_.nnz) * size_t(from.block_size) * size_t(from.block_size));
        mirror_values(from, lower_, true, origins_, full_, values.data());
        return values;
    }

private:
    bool same_lines(const FormatRecord<I>& from, i64 first, i64 last) const
    {
        for (i64 row = first; row < last; ++row) {
            const i64 size = std::max<i64>(i64(from.rows_end[row]) - from.rows_start[row], 0);
            if (from.rows_start[row] != starts_[size_t(row)] || size != stored_.rows_end[row] - stored_.rows_start[row])
                return false;
        }
        bool same = true;
        const I* columns = stored_.col_indx + (stored_.rows_start[first] - stored_.index_base);
        for_stretches(from, first, last, [&](i64 start, i64 size) {
            same = same && std::equal(columns, columns + size, from.col_indx + start);
            columns += size;
        });
        return same;
    }

    bool lower_ = true;
    Array<I> starts_;          // of the stored rows, which may have gaps between them,
    FormatRecord<I> stored_;   // and the same rows without gaps or values
    FormatRecord<I> origins_;  // of the full matrix's values
    FormatRecord<I> full_;     // without values
};

// The positions of B's full matrix: those of an earlier call, if they still hold.
template <class I> i32 find_positions(Handle<I>& b, bool lower, std::shared_ptr<const MirrorPositions<I>>& positions)
{
    const FormatRecord<I>& stored = b.as_given();
    positions = std::static_pointer_cast<const MirrorPositions<I>>(b.mirror_positions.load());
    if (positions && positions->hold_for(stored, lower)) return VOK_SPARSE_SUCCESS;
    auto found = new_record<MirrorPositions<I>>();
    if (!found) return VOK_SPARSE_NO_MEMORY;
    const i32 status = found->find(stored, lower);
    if (status != VOK_SPARSE_SUCCESS) return status;
    positions = std::move(found);
    b.mirror_positions = positions;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
