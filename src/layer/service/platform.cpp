#include "layer/service/platform.hpp"

#include <dlfcn.h>
#include <sched.h>
#include <unistd.h>

#include <fstream>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace vok::platform {

ThreadSlot ThreadSlot::create()
{
    ThreadSlot slot;
    return pthread_key_create(&slot.key_, nullptr) == 0 ? slot : ThreadSlot();
}

namespace {

// Those of the process's first thread: the caller may have been bound to a single one, and the answer is kept.
std::vector<int> allowed_processors()
{
    for (int limit = 1024; limit <= 1 << 20; limit *= 2) {
        const size_t bytes = CPU_ALLOC_SIZE(limit);
        cpu_set_t* const set = CPU_ALLOC(limit);
        if (!set) return {};
        std::vector<int> allowed;
        const bool known = sched_getaffinity(getpid(), bytes, set) == 0;
        for (int cpu = 0; known && cpu < limit; ++cpu)
            if (CPU_ISSET_S(cpu, bytes, set)) allowed.push_back(cpu);
        CPU_FREE(set);
        if (known) return allowed;
    }
    return {};
}

// The processors in a list such as "0-3,8".
std::set<int> read_list(const std::filesystem::path& file)
{
    std::set<int> numbers;
    std::ifstream stream(file);
    for (std::string range; std::getline(stream, range, ',');) {
        std::istringstream text(range);
        int first, last;
        char dash;
        if (!(text >> first)) continue;
        if (!(text >> dash >> last)) last = first;
        for (int cpu = first; cpu <= last; ++cpu) numbers.insert(cpu);
    }
    return numbers;
}

}  // namespace

std::optional<Processors> count_processors()
{
    const std::filesystem::path system = "/sys/devices/system";
    const std::vector<int> allowed = allowed_processors();
    if (allowed.empty()) return std::nullopt;

    // The hardware threads of a core all show the same list; its first entry stands for the core.
    std::set<int> cores;
    for (const int cpu : allowed) {
        const auto siblings = read_list(system / ("cpu/cpu" + std::to_string(cpu)) / "topology/thread_siblings_list");
        cores.insert(siblings.empty() ? cpu : *siblings.begin());
    }
    i32 nodes = 0;
    for (const int node : read_list(system / "node/online")) {
        const auto members = read_list(system / ("node/node" + std::to_string(node)) / "cpulist");
        for (const int cpu : allowed)
            if (members.contains(cpu)) {
                ++nodes;
                break;
            }
    }
    return Processors{nodes, i32(cores.size()), i32(allowed.size())};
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
