// MPI stands behind a library of its own, so that only programs that call the cluster solver need it.
#include <dlfcn.h>

#include <climits>
#include <cstdio>

#include "common/mpi_table.hpp"

namespace {

const vok_mpi_wrapper* load_wrappers()
{
    static vok_mpi_wrapper table[vok::mpi::slots];
    // The name under which this library was loaded may be relative to a folder that the program has left; its origin
    // isn't.
    Dl_info unused;
    void* core = nullptr;
    char folder[PATH_MAX] = "", path[PATH_MAX + 32];
    const bool found = dladdr1(table, &unused, &core, RTLD_DL_LINKMAP) && dlinfo(core, RTLD_DI_ORIGIN, folder) == 0;
    std::snprintf(path, sizeof path, "%s%s%s", folder, found ? "/" : "", VOK_MPI_LIBRARY);
    void* const library = dlopen(path, RTLD_NOW);
    void* const fill = library ? dlsym(library, "vok_mpi_fill_wrappers") : nullptr;
    if (!fill) {
        std::fprintf(stderr, "vok: the cluster solver can't reach MPI: %s\n", dlerror());
        return nullptr;
    }
    reinterpret_cast<void (*)(vok_mpi_wrapper*)>(fill)(table);
    return table;
}

}  // namespace

const vok_mpi_wrapper* vok_serv_get_mpi_wrappers()
{
    static const vok_mpi_wrapper* const table = load_wrappers();
    return table;
}
