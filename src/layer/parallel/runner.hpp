// The runner of every parallel region. It keeps three promises: no more threads are at work for a call than
// the caller's cap says, nested regions included; they come from the caller's arena; and each has a number of
// its own for as long as it works. An exception of a body reaches the thread that started the region.
#pragma once

#include <vok/types.h>

#include <algorithm>
#include <chrono>
#include <type_traits>

#include "common/function_ref.hpp"

namespace vok {

// Workers fall asleep after some 100 microseconds without work.
constexpr std::chrono::microseconds workers_awake_for{80};

// The threads of the arena that this thread is in.
i64 arena_size();

// The most threads that a region started here can have: the cap, or the arena's size if that is less.
i64 most_runners();

// Runners of a region with so many pieces have numbers below this: workspace for each is workspace for all.
inline i64 runners_for(i64 pieces) { return pieces < 2 ? 1 : std::min(pieces, most_runners()); }

namespace detail {

enum class Order { any, ascending };

void share_pieces(i64 pieces, i64 runners, Order order, FunctionRef<void(i64 piece, i64 runner)> body);

template <class Body> void run_pieces(i64 pieces, i64 runners, Order order, const Body& body)
{
    const auto run = [&](i64 piece, [[maybe_unused]] i64 runner) {
        if constexpr (std::is_invocable_v<const Body&, i64>)
            body(piece);
        else
            body(piece, runner);
    };
    if (pieces == 1) return run(0, 0);
    if (pieces > 1) share_pieces(pieces, runners, order, run);
}

}  // namespace detail

// Calls body(piece), or body(piece, runner), for each piece from 0 to pieces - 1 and returns when all are done. A
// single piece runs on the calling thread at the price of a plain call. In regions of the same size, a piece
// tends to run on the processor that it had last time. Pieces must not wait for each other.
template <class Body> void run_parallel(i64 pieces, const Body& body)
{
    detail::run_pieces(pieces, pieces, detail::Order::any, body);
}

// The same on at most so many runners.
template <class Body> void run_parallel(i64 pieces, i64 runners, const Body& body)
{
    detail::run_pieces(pieces, runners, detail::Order::any, body);
}

// Pieces are taken in ascending order, so a piece may wait (wait.hpp) for those before it: each of them is done
// or in the hands of a running thread. A body that fails must release those who wait for it.
template <class Body> void run_in_order(i64 pieces, i64 runners, const Body& body)
{
    detail::run_pieces(pieces, runners, detail::Order::ascending, body);
}

// Runners for work that comes up as it is done; see run_on_demand.
class Reserve {
public:
    // Asks for more runners. Fewer may come, or none: who leaves work for them must look for it again itself.
    virtual void call(i64 runners) = 0;

protected:
    ~Reserve() = default;
};

// Calls work(reserve, runner) on this thread and on each runner that is called later, at most `runners` at a time,
// and returns when all have ended. Nobody waits: a runner ends when it finds nothing to do.
void run_on_demand(i64 runners, FunctionRef<void(Reserve&, i64 runner)> work);

}  // namespace vok
