// The full matrix of a stored triangle, for calls that each take the caller's values of the moment. Its positions stay
// in the handle.
#pragma once

#include "layer/sparse/known_pattern.hpp"
#include "layer/sparse/mirror.hpp"

namespace vok::sparse {

template <class I> class MirrorPositions : public StageData {
public:
    bool complete() const { return origins_.complete() && full_.complete(); }

    i32 find(const FormatRecord<I>& from, bool lower)
    {
        lower_ = lower;
        const i32 status = mirror_positions(from, lower, origins_, full_);
        if (status != VOK_SPARSE_SUCCESS) return status;
        vok_serv_free(std::exchange(origins_.col_indx, nullptr));  // full_ has them
        stored_ = KnownPattern<I>(from);
        return VOK_SPARSE_SUCCESS;
    }

    // Whether the stored entries are still where they were.
    bool hold_for(const FormatRecord<I>& from, bool lower) const { return lower == lower_ && stored_.is_of(from); }

    const FormatRecord<I>& full() const { return full_; }

    template <class T> Array<T> values(const FormatRecord<I>& from) const
    {
        Array<T> values(size_t(full_.nnz) * size_t(from.block_size) * size_t(from.block_size));
        mirror_values(from, lower_, true, origins_, full_, values.data());
        return values;
    }

private:
    bool lower_ = true;
    KnownPattern<I> stored_;
    FormatRecord<I> origins_;  // of the full matrix's values
    FormatRecord<I> full_;     // without values
};

// The positions of B's full matrix: those of an earlier call, if they still hold.
template <class I> i32 find_positions(Handle<I>& b, bool lower, std::shared_ptr<const MirrorPositions<I>>& positions)
{
    const FormatRecord<I>& stored = *b.matrix;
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
