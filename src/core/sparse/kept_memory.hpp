// Memory that a prepared handle keeps for its calls. It serves one at a time; calls that run beside that one, on other
// threads of the program, get a block of their own.
#pragma once

#include <mutex>

#include "common/array.hpp"
#include "common/buffer.hpp"
#include "core/sparse/handle.hpp"

namespace vok::sparse {

template <class T> struct KeptMemory : StageData {
    std::mutex turn;
    Array<T> numbers;

    explicit KeptMemory(i64 count) : numbers(size_t(count)) {}
};

template <class T> class Loan {
public:
    // Tests as false when there is no memory for a block of its own.
    explicit Loan(KeptMemory<T>& kept) : turn_(kept.turn, std::try_to_lock), data_(kept.numbers.data())
    {
        if (turn_) return;
        own_ = Buffer<T>(i64(kept.numbers.size()));
        data_ = own_.data();
    }

    bool is_of_handle() const { return turn_.owns_lock(); }
    explicit operator bool() const { return turn_ || own_; }
    T* data() const { return data_; }

private:
    std::unique_lock<std::mutex> turn_;
    Buffer<T> own_;
    T* data_;
};

}  // namespace vok::sparse
