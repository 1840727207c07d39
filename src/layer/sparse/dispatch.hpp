// From the exported functions to templates: by value type, and without exceptions.
#pragma once

#include <cstdio>
#include <new>

#include "common/array.hpp"
#include "core/sparse/handle.hpp"

namespace vok::sparse {

// Calls body<T>() for the type that a handle's code names.
template <class Body> i32 for_value_type(uint32_t code, i32 unknown, const Body& body)
{
    switch (code) {
        case double_real:
            return body.template operator()<double>();
        case single_real:
            return body.template operator()<float>();
        case double_complex:
            return body.template operator()<std::complex<double>>();
        case single_complex:
            return body.template operator()<std::complex<float>>();
        default:
            return unknown;
    }
}

template <class Body> i32 without_exceptions(const Body& body) noexcept
{
    try {
        return body();
    } catch (const NoMemory&) {
        return VOK_SPARSE_NO_MEMORY;
    } catch (...) {
        return VOK_SPARSE_INTERNAL_ERROR;
    }
}

// What the program has printed so far appears before a call that may take long. Not all streams: that would wait for
// any thread that reads from one.
inline void show_output() { std::fflush(stdout); }

}  // namespace vok::sparse

// Defines the exported function of a row, which calls the template of the same name.
#define VOK_SPARSE_EXPORT(letters, result, name, ...)                                                     \
    result VOK_SPARSE_##letters(name)(VOK_LIST(VALUES, __VA_ARGS__))                                      \
    {                                                                                                     \
        return vok::sparse::without_exceptions(                                                           \
            [&] { return vok::sparse::name VOK_TYPE_ARGUMENT_##letters(VOK_LIST(NAMES, __VA_ARGS__)); }); \
    }
#define VOK_TYPE_ARGUMENT_P <T>
#define VOK_TYPE_ARGUMENT_PLAIN
#define HANDLE VOK_SPARSE_PLAIN(handle)
