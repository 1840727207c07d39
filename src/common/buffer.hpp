// Workspace from the core's allocator, given back when it goes out of scope.
#pragma once

#include <vok/core_service.h>

#include <type_traits>
#include <utility>

namespace vok {

template <class T> class Buffer {
    static_assert(std::is_trivially_copyable_v<T>, "the elements start without a value");

public:
    Buffer() = default;

    // Without memory for `count` elements, or when their size overflows, the buffer tests as false.
    explicit Buffer(i64 count, i32 alignment = 64)
    {
        size_t bytes;
        if (count < 0 || __builtin_mul_overflow(size_t(count), sizeof(T), &bytes)) return;
        data_ = static_cast<T*>(vok_serv_malloc(bytes, alignment));
    }

    Buffer(Buffer&& other) noexcept : data_(std::exchange(other.data_, nullptr)) {}
    Buffer& operator=(Buffer&& other) noexcept
    {
        std::swap(data_, other.data_);
        return *this;
    }
    ~Buffer() { vok_serv_free(data_); }

    explicit operator bool() const { return data_; }
    T* data() const { return data_; }
    T& operator[](i64 i) const { return data_[i]; }

    // Hands the block over to an owner that returns it with vok_serv_free.
    T* release() { return std::exchange(data_, nullptr); }

    // Like operator bool, but says aloud which routine went without its workspace.
    bool or_warn(const char* routine) const { return vok_serv_check_ptr_and_warn(data_, routine) == 0; }

private:
    T* data_ = nullptr;
};

}  // namespace vok
