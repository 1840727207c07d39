// The record that the exported drivers for a factor on disk take; <vok/solver_disk.h> tells what its words mean.
#pragma once

#include "core/solver/disk/branch_schedule.hpp"
#include "core/solver/disk/stored_factor.hpp"

namespace vok::solver {

namespace disk_word {
enum {
    source_values = 4,
    source_rows = 5,
    error = 10,
    depth = 24,
    phase = 34,
    separate_forward = 35,
    store = 37,
    row_capacity = 38,
    value_capacity = 39,
    upper_entries = 44,
    schedule = 46,
    levels = 49,
    arrays = 68,
    count = 69
};
}

static_assert(sizeof(Store) == size_t(Stream::count) * sizeof(int), "callers hand over a store as its descriptors");

template <class T, class I> struct DiskArrays {
    const I* level_bounds;
    const I* path;
    const I* finished;
    const I* first_leaf;
    const I* height;
    T* diagonal;
};

template <class T, class I> struct DiskRecord {
    i64* words;

    // With 32-bit indices, only the lower half of most words counts.
    i64 number(i64 word) const { return I(words[word]); }
    const DiskArrays<T, I>& arrays() const { return *reinterpret_cast<DiskArrays<T, I>*>(words[disk_word::arrays]); }

    // Whether the factorization does the forward step of the solve, while it has each panel at hand.
    bool fuses_forward(i64 nrhs) const
    {
        const i64 phase = number(disk_word::phase);
        return (phase == 13 || phase == 23) && words[disk_word::separate_forward] == 0 && nrhs == 1;
    }

    StoredFactor<T, I> stored(const Factor<T, I>& factor, I* row_buffer) const
    {
        const i64 values = words[disk_word::value_capacity];
        return {reinterpret_cast<const Store*>(words[disk_word::store]),
                factor,
                row_buffer,
                {words[disk_word::row_capacity], values, factor.kind.has_upper() ? values : 0},
                arrays().diagonal};
    }

    BranchTables<I> tables(const I* node_range) const
    {
        const DiskArrays<T, I>& a = arrays();
        return {number(disk_word::depth),
                number(disk_word::levels),
                a.level_bounds,
                a.path,
                a.finished,
                a.first_leaf,
                a.height,
                node_range};
    }
};

}  // namespace vok::solver
