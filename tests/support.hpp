// What the tests share: typed tests, tolerances, thread counts.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <cfenv>

#include "layer/service/testing.h"
#include "layer/service/threads.hpp"
#include "values.hpp"

namespace vok::test {

// Tests make short calls with pauses between them, and mean them to be shared.
inline const bool short_calls_are_shared = (vok_thread_test_always_wake_workers(1), true);

using ValueTypes = testing::Types<float, double, std::complex<float>, std::complex<double>>;

// How far two ways of adding up `terms` products of numbers around 1 may lie apart.
template <class T> Real<T> tolerance(i64 terms)
{
    return 8 * std::numeric_limits<Real<T>>::epsilon() * Real<T>(std::max<i64>(terms, 8));
}

// Compares entry by entry; a NaN never passes.
template <class T> void expect_near(const std::vector<T>& actual, const std::vector<T>& expected, Real<T> tolerance)
{
    ASSERT_EQ(actual.size(), expected.size());
    for (size_t i = 0; i < actual.size(); ++i)
        ASSERT_TRUE(std::abs(actual[i] - expected[i]) <= tolerance)
            << "entry " << i << ": " << actual[i] << " instead of " << expected[i];
}

// Debug builds often trap divisions by zero and invalid operations. This one notes those of its own thread. Clang
// divides before it knows whether the result counts.
struct NoTrap {
#ifdef __clang__
    static constexpr int errors = 0;
#else
    static constexpr int errors = FE_DIVBYZERO | FE_INVALID;
#endif
    NoTrap() { std::feclearexcept(FE_ALL_EXCEPT); }
    ~NoTrap() { EXPECT_EQ(std::fetestexcept(errors), 0); }
};

// And this one ends the program at them, as those builds do.
struct Trapping {
    Trapping() { std::feclearexcept(FE_ALL_EXCEPT), feenableexcept(errors); }
    ~Trapping() { fedisableexcept(errors); }
    static constexpr int errors = FE_DIVBYZERO | FE_INVALID | FE_OVERFLOW;
};

// Thread counts that meet an inline call, uneven shares and a full machine.
constexpr i32 thread_counts[] = {1, 3, 8};

}  // namespace vok::test
