// The exported routines for callers that are templates: exported::order(handle) calls that of the handle's index
// width; those that exist for each value type take it first, as in exported::mv(as<double>, ...).
#pragma once

#include <vok/sparse.h>

namespace vok::sparse::exported {

template <class T> struct As {
};
template <class T> constexpr As<T> as;

#pragma push_macro("HANDLE")
#undef HANDLE
#define TYPE_P As<T>,
#define TYPE_PLAIN
#define HANDLE VOK_SPARSE_PLAIN(handle)
#define ROUTINE(letters, result, name, ...)                              \
    inline result name(TYPE_##letters VOK_LIST(VALUES, __VA_ARGS__))     \
    {                                                                    \
        return VOK_SPARSE_##letters(name)(VOK_LIST(NAMES, __VA_ARGS__)); \
    }
#include <vok/rows/sparse_rows.h>
#undef TYPE_P
#undef TYPE_PLAIN
#pragma pop_macro("HANDLE")

}  // namespace vok::sparse::exported
