#include "layer/service/platform.hpp"

#include <dlfcn.h>
#include <sched.h>
#include <unistd.h>

#include <bitset>
#include <cstdio>
#include <cstdlib>

#include "common/system_file.hpp"

namespace vok::platform {

ThreadSlot ThreadSlot::create()
{
    ThreadSlot slot;
    return pthread_key_create(&slot.key_, nullptr) == 0 ? slot : ThreadSlot();
}

namespace {

// Numbers of processors or of nodes, as many as Linux can be built for. They stand in place, like all that the count
// needs: it belongs to a program's first call, which must do without memory.
using Numbers = std::bitset<8192>;

// Those of the process's first thread: the caller may have been bound to a single one, and the answer is kept.
Numbers allowed_processors()
{
    Numbers allowed;
    cpu_set_t set[Numbers().size() / CPU_SETSIZE];
    if (sched_getaffinity(getpid(), sizeof set, set) != 0) return allowed;
    for (size_t cpu = 0; cpu < allowed.size(); ++cpu) allowed[cpu] = CPU_ISSET_S(cpu, sizeof set, set);
    return allowed;
}

// The numbers in a list such as "0-3,8". `%zu` in the file's name stands for the processor or node that it is about.
Numbers read_list(const char* file, size_t about = 0)
{
    char name[100];
    std::snprintf(name, sizeof name, file, about);
    const SystemFile list(name);
    Numbers numbers;
    const char* text = list.text();
    for (char* end; *text; text = end + (*end == ',')) {
        size_t first = std::strtoul(text, &end, 10), last = first;
        if (end == text) break;
        if (*end == '-') last = std::strtoul(end + 1, &end, 10);
        for (; first <= last && first < numbers.size(); ++first) numbers.set(first);
    }
    return numbers;
}

}  // namespace

std::optional<Processors> count_processors()
{
    const Numbers allowed = allowed_processors();
    if (allowed.none()) return std::nullopt;

    // The hardware threads of a core all show the same list. The first of them counts.
    Numbers counted;
    i32 cores = 0;
    for (size_t cpu = 0; cpu < allowed.size(); ++cpu) {
        if (!allowed[cpu]) continue;
        cores += (read_list("/sys/devices/system/cpu/cpu%zu/topology/thread_siblings_list", cpu) & counted).none();
        counted.set(cpu);
    }
    const Numbers online = read_list("/sys/devices/system/node/online");
    i32 nodes = 0;
    for (size_t node = 0; node < online.size(); ++node)
        nodes += online[node] && (read_list("/sys/devices/system/node/node%zu/cpulist", node) & allowed).any();
    return Processors{nodes, cores, i32(allowed.count())};
}

std::filesystem::path own_file()
{
    Dl_info info;
    if (!dladdr(reinterpret_cast<void*>(&own_file), &info) || !info.dli_fname) return {};
    std::error_code failed;
    const auto file = std::filesystem::absolute(info.dli_fname, failed);
    return failed ? std::filesystem::path() : file;
}

void* load_library(const std::filesystem::path& file) { return dlopen(file.c_str(), RTLD_NOW | RTLD_LOCAL); }

void* loaded_library(const std::filesystem::path& file)
{
    void* const library = dlopen(file.c_str(), RTLD_NOW | RTLD_NOLOAD);
    if (library) dlclose(library);  // keeps the count of its users as it was
    return library;
}

}  // namespace vok::platform
