/*
 * Answers the loader's notices with a library handle: the prefix of the name tells whether the
 * layer has a say, and the path is built from the directory of the layer's own file, which is kept
 * once found.
 */
#include "layer/service/loading.hpp"

#include <mutex>
#include <string_view>

#include "layer/service/platform.hpp"

namespace vok {

namespace {

constexpr std::string_view core_prefix = "libvok_";
constexpr std::string_view scheduler_prefix = "libtbb.so.12";
constexpr std::string_view scheduler_directory = "../tbb/vc14";

// The layer's own directory; asked again at the next notice when it couldn't be found.
std::filesystem::path layer_directory()
{
    // Guards the path while it is filled in; callers get a copy made under the lock.
    static constinit std::mutex lock;
    static std::filesystem::path directory;
    const std::scoped_lock hold(lock);
    if (directory.empty()) directory = platform::own_file().parent_path();
    return directory;
}

}  // namespace

void* loading_hook(i32 notice, const char* library)
{
    if (notice != about_to_load || !library) return nullptr;
    const std::string_view name = library;
    const bool core = name.starts_with(core_prefix);
    if (!core && !name.starts_with(scheduler_prefix)) return nullptr;

    const std::filesystem::path directory = layer_directory();
    if (directory.empty()) return nullptr;
    if (!core) {
        // With the layer in /a/lib, libtbb.so.12 is sought as /a/lib/../tbb/vc14/libtbb.so.12,
        // first among the libraries already loaded.
        const std::filesystem::path apart = directory / scheduler_directory / name;
        if (void* const loaded = platform::loaded_library(apart)) return loaded;
        if (void* const found = platform::load_library(apart)) return found;
    }
    return platform::load_library(directory / name);
}

}  // namespace vok
