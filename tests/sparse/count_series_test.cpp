// The estimate of how many eigenvalues lie beyond a point. The solvers correct it, so they would hide its faults.
#include "core/sparse/eigen/series.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using namespace core::sparse;

// The eigenvalues 0.5, 1.5, ... 99.5, with exact moments.
TEST(CountSeries, CountsFromEitherEndAndIsItsTransformOnTheGrid)
{
    constexpr i64 terms = 512;
    for (const bool largest : {false, true}) {
        const Mapping mapping{largest ? 100.0 : 0.0, 100};
        Array<double> moments(terms, 0.0);
        for (size_t k = 0; k < terms; ++k)
            for (double value = 0.5; value < 100; ++value) moments[k] += std::cos(double(k) * mapping.angle(value));
        const CountSeries series(mapping, largest, moments);
        for (const double count : {1, 10, 60}) EXPECT_NEAR(series(largest ? 100 - count : count), count, 0.25);

        i64 cell = 0;
        for (i64 j = 0; j < terms; ++j) {
            std::complex<double> entry = 0;
            const double angle = (largest ? -2 : 2) * std::numbers::pi * double(j) / (4 * terms);
            for (size_t k = 0; k < terms; ++k) entry += series.coefficients()[k] * std::polar(1.0, double(k) * angle);
            ASSERT_NEAR(entry.real(), series(series.grid_point(j)), 1e-8);
            if (entry.real() < 10) cell = j;
        }
        EXPECT_EQ(std::trunc(series(series.locate(cell, 10))), 10);

        // 32 values at the wanted end: 10, 10 and 12 from below.
        const double low = largest ? 68 : 0, high = largest ? 100 : 32;
        const Array<double> ends = series.slice_ends(low, high, 32, 3);
        ASSERT_EQ(ends.size(), 2);
        EXPECT_NEAR(ends[0], low + 10, 1);
        EXPECT_NEAR(ends[1], low + 20, 1);
        EXPECT_TRUE(series.slice_ends(low, high, 32, 1).empty());
    }
}

}  // namespace
}  // namespace vok::test
