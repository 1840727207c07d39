// Jacobians by central differences, which are exact for quadratic functions but for rounding.
#include <vok/jacobian.h>

#include "core/testing.h"
#include "support.hpp"

namespace vok::test {
namespace {

// Counts the calls of quadratic, and those of shifted too, which goes through it. A test sets it
// to 0 before the calls that it wants to count.
int calls;

// f = (x0^2, x0 x1, x1 + 3 x2)
template <class R> void quadratic(const i64* m, const i64* n, const R* x, R* f)
{
    EXPECT_EQ(*m, 3);
    EXPECT_EQ(*n, 3);
    f[0] = x[0] * x[0];
    f[1] = x[0] * x[1];
    f[2] = x[1] + 3 * x[2];
    ++calls;
}

// Adds slope * x0 to the third value, so that of all derivatives only that of f[2] by x[0]
// changes, from 0 to the slope. A result with that entry right shows that user_data reached the
// function.
template <class R> void shifted(const i64* m, const i64* n, const R* x, R* f, void* user_data)
{
    quadratic(m, n, x, f);
    f[2] += *static_cast<R*>(user_data) * x[0];
}

template <class R> i64 jacobi(i64 n, i64 m, R* fjac, R* x, R eps)
{
    if constexpr (std::is_same_v<R, float>)
        return vok_trs_sjacobi(quadratic<R>, &n, &m, fjac, x, &eps);
    else
        return vok_trs_djacobi(quadratic<R>, &n, &m, fjac, x, &eps);
}

template <class R> i64 jacobix(i64 n, i64 m, R* fjac, R* x, R eps, void* user_data)
{
    if constexpr (std::is_same_v<R, float>)
        return vok_trs_sjacobix(shifted<R>, &n, &m, fjac, x, &eps, user_data);
    else
        return vok_trs_djacobix(shifted<R>, &n, &m, fjac, x, &eps, user_data);
}

template <class R> class Jacobi : public testing::Test {
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Jacobi, RealTypes);

// The first variable is moved by a part of itself, the second by a fixed step; the third lies between.
TYPED_TEST(Jacobi, DifferentiatesAQuadraticFunction)
{
    using R = TypeParam;
    // The step is 2^-7, a power of two, so that scaling by it is exact. Dividing by so small a
    // step magnifies what rounding there is, hence the wide margin.
    const R eps = R(0.0078125), allowed = 1000 * std::numeric_limits<R>::epsilon();
    const std::vector<R> start{-4, 0, eps};
    auto x = start;
    // An entry that the routine forgets stays NaN.
    std::vector<R> fjac(9, std::numeric_limits<R>::quiet_NaN());
    calls = 0;
    EXPECT_EQ(jacobi(3, 3, fjac.data(), x.data(), eps), VOK_TRS_SUCCESS);
    // Two calls for each of three variables, one on either side.
    EXPECT_EQ(calls, 6);
    // Each variable has to be put back exactly, not by undoing the step with rounding.
    EXPECT_EQ(x, start);
    // Stored by columns, one for each variable: entry i + 3 * j is the derivative of f[i] by x[j].
    // At (-4, 0, eps) the first column is 2 * x0 = -8, x1 = 0 and 0, the second 0, x0 = -4 and 1.
    expect_near(fjac, {-8, 0, 0, 0, -4, 1, 0, 0, 3}, allowed);

    R slope = 5;
    EXPECT_EQ(jacobix(3, 3, fjac.data(), x.data(), eps, &slope), VOK_TRS_SUCCESS);
    expect_near(fjac, {-8, 0, 5, 0, -4, 1, 0, 0, 3}, allowed);
}

// Rounding changes these steps, or leaves nothing of them. The function's second value is x1 to the bit.
TYPED_TEST(Jacobi, DividesByTheStepThatWasTaken)
{
    using R = TypeParam;
    // Next to 1, a step of 0.1 epsilon is lost altogether, while 0.7 epsilon becomes a whole
    // epsilon upwards and half of one downwards. The two points are then 1.5 epsilon apart, not
    // 1.4, and a quotient by the intended distance would be 1.07.
    for (const R ulps : {R(0.1), R(0.7), R(1.4), R(83.7)})
        for (const R at : {R(1), R(-3), R(1e6)}) {
            // With x0 = 1 the product x0 * x1 has no rounding error of its own, so entry 4, its
            // derivative by x1, shows errors of the step alone.
            std::vector<R> x{1, at, 0}, fjac(9);
            EXPECT_EQ(jacobi(3, 3, fjac.data(), x.data(), ulps * std::numeric_limits<R>::epsilon()), VOK_TRS_SUCCESS);
            EXPECT_EQ(x[1], at);
            EXPECT_NEAR(fjac[4], 1, tolerance<R>(1)) << ulps << " at " << at;
        }
}

TYPED_TEST(Jacobi, CallsNothingWhenItCannotStart)
{
    using R = TypeParam;
    std::vector<R> x(3, 1), fjac(9, 7);
    calls = 0;
    EXPECT_EQ(jacobi<R>(0, 3, fjac.data(), x.data(), 1), VOK_TRS_INVALID_OPTION);
    EXPECT_EQ(jacobi<R>(3, 0, fjac.data(), x.data(), 1), VOK_TRS_INVALID_OPTION);
    EXPECT_EQ(jacobi<R>(3, 3, nullptr, x.data(), 1), VOK_TRS_INVALID_OPTION);
    EXPECT_EQ(jacobi<R>(3, 3, fjac.data(), x.data(), 0), VOK_TRS_INVALID_OPTION);
    EXPECT_EQ(jacobix<R>(3, 3, fjac.data(), x.data(), 1, nullptr), VOK_TRS_INVALID_OPTION);
    // Lets that many allocations pass before one is refused. Both cases must report it, so the
    // routine has to get all its memory before the first call of the function; -1 ends the
    // refusals.
    for (const int refused : {0, 1}) {
        vok_core_test_fail_allocations_after(refused);
        EXPECT_EQ(jacobi<R>(3, 3, fjac.data(), x.data(), 1), VOK_TRS_OUT_OF_MEMORY);
        vok_core_test_fail_allocations_after(-1);
    }
    EXPECT_EQ(calls, 0);
    // The 7s are still there: a call that fails leaves the result alone.
    EXPECT_EQ(fjac, std::vector<R>(9, 7));
}

}  // namespace
}  // namespace vok::test
