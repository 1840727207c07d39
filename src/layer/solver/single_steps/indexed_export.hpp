// Defines the exported function of a row that has an index width only, as a call of its namesake in vok::solver.
#pragma once

#include <vok/rows/signature.h>
#include <vok/rows/solver_index_names.h>

#define VOK_INDEXED_EXPORT(names, result, name, ...)                \
    result VOK_INDEXED_##names(name)(VOK_LIST(VALUES, __VA_ARGS__)) \
    {                                                               \
        return vok::solver::name(VOK_LIST(NAMES, __VA_ARGS__));     \
    }
