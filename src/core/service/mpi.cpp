// MPI stands behind a library of its own, so that only programs that call the cluster solver need it.
#include <dlfcn.h>

#include <climits>
#include <cstdio>
#include <cstring>

#include "common/mpi_table.hpp"

namespace {

const vok_mpi_wrapper* load_wrappers()
{
    static vok_mpi_wrapper table[vok::mpi::slots];
    Dl_info core{};
    dladdr(table, &core);
    const char* const slash = core.dli_fname ? std::strrchr(core.dli_fname, '/') : nullptr;
    char path[PATH_MAX];
    std::snprintf(path, sizeof path, "%.*slibvok_mpi.so", slash ? int(slash + 1 - core.dli_fname) : 0,
                  slash ? core.dli_fname : "");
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
