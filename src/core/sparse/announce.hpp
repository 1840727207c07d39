// Hints of coming operations, as callers give them.
#pragma once

#include "core/sparse/hints.hpp"

namespace vok::sparse {

// Any hint, also one that is there already, may come because the values have changed.
template <class I>
i32 add_hint(Handle<I>* matrix, OpHint<I>* Handle<I>::*list, i32 operation, Descr descr, I expected_calls,
             i32 dense_layout = 0, i32 sor_type = 0)
{
    // Checked before the arguments, so a null matrix gives this status even when they are invalid
    // too.
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    // Zero expected calls are accepted. A refused call leaves both the list and `to_prepare` as
    // they were.
    if (!is_operation(operation) || !is_valid(descr) || expected_calls < 0) return VOK_SPARSE_INVALID_VALUE;
    // A hint is the same only if operation, descriptor, layout and SOR type all agree; the number
    // of calls isn't compared.
    for (OpHint<I>* hint = matrix->*list; hint; hint = hint->next)
        if (hint->operation == operation && same_use(hint->descr, descr) && hint->dense_layout == dense_layout &&
            hint->sor_type == sor_type) {
            // The new number replaces the old: 100 calls and then 5 leave 5, not 105.
            hint->expected_calls = expected_calls;
            matrix->to_prepare = true;
            return VOK_SPARSE_SUCCESS;
        }
    auto* hint = new OpHint<I>;
    if (!hint) return VOK_SPARSE_NO_MEMORY;
    hint->operation = operation;
    hint->descr = descr;
    hint->expected_calls = expected_calls;
    hint->dense_layout = dense_layout;
    hint->sor_type = sor_type;
    hint->next = std::exchange(matrix->*list, hint);  // the latest hint is found first
    matrix->to_prepare = true;
    return VOK_SPARSE_SUCCESS;
}

// `name` is pasted into both the function and the list: trsv makes set_trsv_hint, which fills
// trsv_hints. Layout and SOR type stay 0.
#define VOK_VECTOR_HINT(name)                                                                        \
    template <class I> i32 set_##name##_hint(Handle<I>* matrix, i32 operation, Descr descr, I calls) \
    {                                                                                                \
        return add_hint(matrix, &Handle<I>::name##_hints, operation, descr, calls);                  \
    }
// A null matrix skips the check here, so that add_hint answers with its own status. `columns` is
// checked but not stored: hints for 4 and then 16 columns, otherwise alike, share one entry.
#define VOK_DENSE_HINT(name)                                                                             \
    template <class I>                                                                                   \
    i32 set_##name##_hint(Handle<I>* matrix, i32 operation, Descr descr, i32 layout, I columns, I calls) \
    {                                                                                                    \
        if (matrix && (!is_layout(layout) || columns < 1)) return VOK_SPARSE_INVALID_VALUE;              \
        return add_hint(matrix, &Handle<I>::name##_hints, operation, descr, calls, layout);              \
    }
// Each name has its own list, so equal arguments to two of these setters never meet in one hint.
VOK_VECTOR_HINT(trsv)
VOK_VECTOR_HINT(mv)
VOK_VECTOR_HINT(dotmv)
VOK_VECTOR_HINT(symgs)
VOK_VECTOR_HINT(lu_smoother)
VOK_DENSE_HINT(trsm)
VOK_DENSE_HINT(mm)
#undef VOK_VECTOR_HINT
#undef VOK_DENSE_HINT

template <class I> i32 set_sorv_hint(Handle<I>* matrix, i32 sor_type, Descr descr, I calls)
{
    // The operation is fixed, so hints in this list differ by descriptor and SOR type alone.
    return add_hint(matrix, &Handle<I>::sorv_hints, VOK_SPARSE_NON_TRANSPOSE, descr, calls, 0, sor_type);
}

// A single value rather than a list: the last accepted call wins.
template <class I> i32 set_memory_hint(Handle<I>* matrix, i32 usage)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    if (usage != VOK_SPARSE_MEMORY_NONE && usage != VOK_SPARSE_MEMORY_AGGRESSIVE) return VOK_SPARSE_INVALID_VALUE;
    matrix->memory_hint = uint32_t(usage);
    matrix->to_prepare = true;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace vok::sparse
