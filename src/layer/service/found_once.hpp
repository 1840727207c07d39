// A value that is the same whoever finds it, and is found once. While one thread finds it, others do so for themselves
// instead of waiting: a child that is forked meanwhile doesn't have that thread.
#pragma once

#include <atomic>

namespace vok {

template <class T> class FoundOnce {
public:
    template <class Find> T get(const Find& find)
    {
        if (state_.load(std::memory_order_acquire) == State::kept) return value_;
        const T found = find();
        if (State none = State::none; state_.compare_exchange_strong(none, State::taken)) keep(found);
        return found;
    }

    void keep(const T& value)
    {
        value_ = value;
        state_.store(State::kept, std::memory_order_release);
    }

private:
    enum class State { none, taken, kept };
    std::atomic<State> state_ = State::none;
    T value_ = {};
};

}  // namespace vok
