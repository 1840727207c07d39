// Room for numbers on the stack that start without a value. A plain array of complex numbers would be cleared at each
// call, which can take many times as long as the call's work.
#pragma once

#include <vok/types.h>

#include <cstddef>

namespace vok {

template <class T, i64 size> class Scratch {
public:
    T* data() { return reinterpret_cast<T*>(memory_); }
    T& operator[](i64 i) { return data()[i]; }

private:
    alignas(64) std::byte memory_[size_t(size) * sizeof(T)];
};

}  // namespace vok
