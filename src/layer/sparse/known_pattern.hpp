// Where the entries of a matrix by rows were when something was prepared for them. The caller may write others into the
// same arrays and nobody tells, so all are compared, which takes a small part of the time to prepare anew.
#pragma once

#include <atomic>

#include "common/array.hpp"
#include "layer/sparse/pieces.hpp"

namespace vok::sparse {

template <class I> class KnownPattern {
public:
    KnownPattern() = default;

    // The record must have all arrays, and its lines must start inside them.
    explicit KnownPattern(const FormatRecord<I>& record)
        : columns_(record.cols),
          base_(record.index_base),
          cuts_(cut_lines(record, record.rows)),
          places_(cuts_.size(), 0),
          starts_(record.rows_start, record.rows_start + record.rows),
          ends_(record.rows_end, record.rows_end + record.rows)
    {
        if (columns_ > most_columns) return;
        for (size_t piece = 1; piece < cuts_.size(); ++piece)
            places_[piece] = places_[piece - 1] + count_entries(record, cuts_[piece - 1], cuts_[piece]);
        indices_.resize(size_t(places_.back()));
        each_stretch(record, [&](i64 place, const I* indices, i64 size) {
            for (i64 k = 0; k < size; ++k) indices_[size_t(place + k)] = uint32_t(indices[k] - base_);
        });
    }

    bool is_of(const FormatRecord<I>& record) const
    {
        const size_t rows = size_t(record.rows);
        if (rows != starts_.size() || record.cols != columns_ || columns_ > most_columns ||
            record.index_base != base_ || !has_arrays(record, record.rows) ||
            !std::equal(starts_.begin(), starts_.end(), record.rows_start) ||
            !std::equal(ends_.begin(), ends_.end(), record.rows_end))
            return false;
        std::atomic<bool> same = true;
        each_stretch(record, [&](i64 place, const I* indices, i64 size) {
            const uint32_t* const known = indices_.data() + place;
            i64 differences = 0;  // all bits that differ: without a branch, this is vector code
            for (i64 k = 0; k < size; ++k) differences |= (i64(indices[k]) - base_) ^ i64(known[k]);
            if (differences != 0) same = false;
        });
        return same;
    }

private:
    // An index fits 32 bits: no memory is there for vectors of more numbers.
    static constexpr i64 most_columns = i64(1) << 32;

    // Calls use(place among the known indices, the record's indices, their number).
    template <class Use> void each_stretch(const FormatRecord<I>& record, const Use& use) const
    {
        run_parallel(i64(cuts_.size()) - 1, [&](i64 piece) {
            i64 place = places_[size_t(piece)];
            for_stretches(record, cuts_[size_t(piece)], cuts_[size_t(piece) + 1], [&](i64 start, i64 size) {
                use(place, record.col_indx + start, size);
                place += size;
            });
        });
    }

    i64 columns_ = 0, base_ = 0;
    Cuts cuts_;    // the pieces of a comparison,
    Cuts places_;  // and where the indices of each start
    Array<I> starts_, ends_;
    Array<uint32_t> indices_;  // counted from 0, without gaps
};

}  // namespace vok::sparse
