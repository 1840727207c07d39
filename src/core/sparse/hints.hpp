// Finding the function that an optimisation stage stored for an operation.
#pragma once

#include "core/sparse/handle.hpp"

namespace vok::sparse {

// Whether what was prepared for one descriptor serves another: both say the same where it matters.
constexpr bool same_use(const Descr& a, const Descr& b)
{
    if (a.type != b.type) return false;
    switch (a.type) {
        case VOK_SPARSE_GENERAL:
            return true;
        case VOK_SPARSE_DIAGONAL:
        case VOK_SPARSE_BLOCK_DIAGONAL:
            return a.diag == b.diag;
        default:
            return a.mode == b.mode && a.diag == b.diag;
    }
}

// The first hint that matches the call and has an entry stored; a dense layout of 0 matches any.
template <class I>
const OpHint<I>* find_hint(const OpHint<I>* list, i32 operation, const Descr& descr, i32 dense_layout = 0)
{
    for (const OpHint<I>* hint = list; hint; hint = hint->next)
        if (hint->stored_entry && hint->operation == operation && same_use(hint->descr, descr) &&
            (!dense_layout || hint->dense_layout == dense_layout))
            return hint;
    return nullptr;
}

// Stored functions differ in their parameters from one list of hints to the next; Entry is those of the list.
template <class Entry, class I> void store_entry(OpHint<I>& hint, Entry* entry)
{
    hint.stored_entry = reinterpret_cast<void (*)()>(entry);
}
template <class Entry, class I> Entry* stored_entry(const OpHint<I>& hint)
{
    return reinterpret_cast<Entry*>(hint.stored_entry);
}

}  // namespace vok::sparse
