// What the layer takes from the operating system.
#pragma once

#include <vok/types.h>

#include <pthread.h>

#include <filesystem>
#include <optional>

namespace vok::platform {

// One value for each thread, 0 at first; always 0 in a slot that doesn't exist.
class ThreadSlot {
public:
    static ThreadSlot create();  // none, when the system has none left
    bool exists() const { return key_ != none; }
    i64 get() const { return exists() ? reinterpret_cast<i64>(pthread_getspecific(key_)) : 0; }
    void set(i64 value) const
    {
        if (exists()) pthread_setspecific(key_, reinterpret_cast<void*>(value));
    }
    void free() const { pthread_key_delete(key_); }

private:
    static constexpr pthread_key_t none = ~pthread_key_t();
    pthread_key_t key_ = none;
};

struct Processors {
    i32 nodes, cores, logical;
};

// The processors that this process may use; nothing when the system doesn't tell.
std::optional<Processors> count_processors();

// The file that holds this code; empty when it can't be found.
std::filesystem::path own_file();

// A library's handle, or null. The second form only finds one that is loaded already.
void* load_library(const std::filesystem::path& file);
void* loaded_library(const std::filesystem::path& file);

}  // namespace vok::platform
