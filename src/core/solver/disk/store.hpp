// The store of a factor that doesn't stay in memory: one file for each kind of panel, in $TMPDIR or else /tmp. The
// files have no name, so they are gone when the store is, however the process ends.
#pragma once

#include <fcntl.h>
#include <unistd.h>
#include <vok/types.h>

#include <array>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <utility>

namespace vok::solver {

// Thrown by the store and by those who place its panels in buffers. The exported drivers return the code.
struct StoreError {
    enum Code {
        cannot_create = -20,
        cannot_write = -21,
        cannot_read = -22,
        no_room_for_rows = -35,
        no_room_for_panel = -36,
        no_room_for_window = -44,
    } code;
};

class StoreFile {
public:
    StoreFile() = default;
    StoreFile(StoreFile&& other) noexcept : descriptor_(std::exchange(other.descriptor_, -1)) {}
    StoreFile& operator=(StoreFile&& other) noexcept
    {
        std::swap(descriptor_, other.descriptor_);
        return *this;
    }
    ~StoreFile()
    {
        if (descriptor_ >= 0) close(descriptor_);
    }

    void create()
    {
        if (descriptor_ >= 0) return;
        const char* directory = secure_getenv("TMPDIR");
        if (!directory || !*directory) directory = "/tmp";
        descriptor_ = open(directory, O_TMPFILE | O_EXCL | O_RDWR | O_CLOEXEC, 0600);
        if (descriptor_ < 0) descriptor_ = create_and_unlink(directory);
        if (descriptor_ < 0) throw StoreError{StoreError::cannot_create};
    }

    void read(i64 offset, i64 bytes, void* to) const
    {
        if (!transfer(pread, offset, bytes, static_cast<char*>(to))) throw StoreError{StoreError::cannot_read};
    }
    void write(i64 offset, i64 bytes, const void* from) const
    {
        if (!transfer(pwrite, offset, bytes, static_cast<const char*>(from)))
            throw StoreError{StoreError::cannot_write};
    }

private:
    // For file systems that can't make a file without a name.
    static int create_and_unlink(const char* directory)
    {
        char path[PATH_MAX];
        if (std::snprintf(path, sizeof path, "%s/vok_factor_XXXXXX", directory) >= int(sizeof path)) return -1;
        const int descriptor = mkostemp(path, O_CLOEXEC);
        if (descriptor >= 0) unlink(path);
        return descriptor;
    }

    // The system may move less than it was asked to, or be interrupted by a signal.
    template <class Call, class Byte> bool transfer(const Call& call, i64 offset, i64 bytes, Byte* data) const
    {
        for (i64 done = 0; done < bytes;) {
            const i64 moved = call(descriptor_, data + done, size_t(bytes - done), offset + done);
            if (moved > 0)
                done += moved;
            else if (moved == 0 || errno != EINTR)
                return false;
        }
        return true;
    }

    int descriptor_ = -1;
};

// What a file holds. Each is an image of the array that a factor in memory has (factor.hpp).
enum class Stream {
    rows,
    lower,
    upper,
    l_positions,  // the entry maps, for L and for U
    u_positions,
    l_sources,
    u_sources,
    l_rows,
    u_rows,
    link_columns,  // for each supernode and each target of it: a column of the target,
    link_rows,     // and how many rows of the supernode reach it
    count
};

// Positions count elements, from 0. Once a stream is created, any number of threads may read it and write to
// different places of it.
class Store {
public:
    void create(Stream stream) { files_[size_t(stream)].create(); }
    const StoreFile& file(Stream stream) const { return files_[size_t(stream)]; }

    template <class E> void read(Stream stream, i64 position, i64 count, E* to) const
    {
        file(stream).read(position * i64(sizeof(E)), count * i64(sizeof(E)), to);
    }
    template <class E> void write(Stream stream, i64 position, i64 count, const E* from) const
    {
        file(stream).write(position * i64(sizeof(E)), count * i64(sizeof(E)), from);
    }

    // The last `tail` rows of a panel that starts at `position`, packed.
    template <class E> void read_tail(Stream stream, i64 position, i64 height, i64 width, i64 tail, E* to) const
    {
        if (tail == height) return read(stream, position, height * width, to);
        for (i64 j = 0; j < width; ++j) read(stream, position + (j + 1) * height - tail, tail, to + j * tail);
    }

private:
    std::array<StoreFile, size_t(Stream::count)> files_;
};

}  // namespace vok::solver
