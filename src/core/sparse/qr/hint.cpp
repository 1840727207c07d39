// The hint that makes the QR factorization allow for dependent columns.
#include <vok/sparse_qr.h>

#include "core/sparse/handle.hpp"

namespace vok::sparse::qr {

namespace {

template <class I> i32 set_qr_hint(Handle<I>* matrix, i32 hint)
{
    if (!matrix) return VOK_SPARSE_NOT_INITIALISED;
    matrix->qr_tolerant = hint != 0;
    return VOK_SPARSE_SUCCESS;
}

}  // namespace

}  // namespace vok::sparse::qr

extern "C" {

#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...)                          \
    result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                                \
        return vok::sparse::qr::name(VOK_LIST(NAMES, __VA_ARGS__));  \
    }
#define VOK_INDEX_FILE <vok/rows/sparse_qr_hint.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
