// Operands beside pages that aren't there: whoever reads past them crashes.
#pragma once

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>

#include "values.hpp"

namespace vok::test {

// A copy of the values that ends at such a page, or begins at one.
template <class T> class Guarded {
public:
    explicit Guarded(const std::vector<T>& values, bool at_end = true)
        : page_(size_t(getpagesize())),
          room_((values.size() * sizeof(T) / page_ + 1) * page_),
          mapping_(static_cast<char*>(mmap(nullptr, room_ + 2 * page_, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0))),
          data_(reinterpret_cast<T*>(mapping_ + page_ + (at_end ? room_ - values.size() * sizeof(T) : 0)))
    {
        mprotect(mapping_ + page_, room_, PROT_READ | PROT_WRITE);
        std::copy(values.begin(), values.end(), data_);
    }
    Guarded(const Guarded&) = delete;
    ~Guarded() { munmap(mapping_, room_ + 2 * page_); }

    T* data() const { return data_; }

    // From now on a write crashes, too.
    const T* frozen() const
    {
        mprotect(mapping_ + page_, room_, PROT_READ);
        return data_;
    }

private:
    size_t page_, room_;
    char* mapping_;
    T* data_;
};

}  // namespace vok::test
