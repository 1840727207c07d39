// Benchmarks that state a routine's speed as a ratio, both sides measured in the same run.
#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include "../tests/values.hpp"

namespace vok::bench {

template <class Function> double seconds(Function&& function)
{
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double median(std::vector<double> values)
{
    std::nth_element(values.begin(), values.begin() + values.size() / 2, values.end());
    return values[values.size() / 2];
}

// Runs both functions in turn and reports the first one's time, and as the counter `name` how many
// times faster it was than the other. Very short functions are repeated for each reading. What uses up its
// input gets it anew from prepare(number of calls), which isn't timed.
template <class Function, class Other, class Prepare>
void compare(benchmark::State& state, const char* name, Function&& function, Other&& other, Prepare&& prepare)
{
    constexpr double least_reading = 2e-4;
    prepare(1);
    function();
    prepare(1);
    const int repeats = std::clamp(int(least_reading / std::max(seconds(other), 1e-9)), 1, 10000);
    const auto reading = [&](auto& f) {
        prepare(repeats);
        return seconds([&] {
                   for (int i = 0; i < repeats; ++i) f();
               }) /
               repeats;
    };
    std::vector<double> ours, theirs;
    for (auto _ : state) {
        theirs.push_back(reading(other));
        ours.push_back(reading(function));
        state.SetIterationTime(ours.back());
    }
    state.counters[name] = median(theirs) / median(ours);
}

template <class Function, class Other>
void compare(benchmark::State& state, const char* name, Function&& function, Other&& other)
{
    compare(state, name, function, other, [](int) {});
}

// How the routines of the layer are measured: `threaded` against the core's kernel on one thread.
template <class Threaded, class Single> void speedup(benchmark::State& state, Threaded&& threaded, Single&& single)
{
    compare(state, "speedup", threaded, single);
}

// Enough readings for a steady median; compare() repeats short functions within each.
inline void settings(benchmark::internal::Benchmark* benchmark)
{
    benchmark->UseManualTime()->Iterations(5)->Unit(benchmark::kMicrosecond);
}

}  // namespace vok::bench
