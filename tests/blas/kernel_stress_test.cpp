// The core's kernels called from all threads at once, as the layer does it: a kernel library that shares
// scratch between its callers gives a wrong result once in thousands of calls.
#include <vok/core_blas.h>
#include <vok/core_lapack.h>

#include <atomic>
#include <cstring>
#include <functional>

#include "layer/parallel/runner.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// Computes the result of each kernel and order once on a single thread, then repeats the same
// calls from many threads and counts results that differ in any byte. The kernels array has to
// outlive the cases, which refer to its entries.
template <class T> class KernelStress : public testing::Test {
};
TYPED_TEST_SUITE(KernelStress, ValueTypes);

TYPED_TEST(KernelStress, ConcurrentCallsDontDisturbEachOther)
{
    using T = TypeParam;
    using Kernel = std::function<void(i64 n, const T* a, T* b)>;  // leaves a result in place of b
    const Kernel kernels[] = {
        [](i64 n, const T* a, T* b) {
            // gemm can't write over its own operand, so the product goes to c first.
            std::vector<T> c(size_t(n * n));
            core::gemm('N', 'T', n, n, n, T(1), a, n, b, n, T(0), c.data(), n);
            std::copy(c.begin(), c.end(), b);
        },
        [](i64 n, const T* a, T* b) { core::trsm('L', 'L', 'N', 'N', n, n, T(1), a, n, b, n); },
        [](i64 n, const T*, T* b) {
            std::vector<i64> ipiv(static_cast<size_t>(n));
            i64 info;
            core::getrf(n, n, b, n, ipiv.data(), &info);
        },
        [](i64 n, const T* a, T* b) {
            // a is shared by all threads, so potrf factors a copy of it.
            std::copy_n(a, n * n, b);
            i64 info;
            core::potrf('L', n, b, n, &info);
        },
        [](i64 n, const T*, T* b) {
            std::vector<T> tau(static_cast<size_t>(n)), work(size_t(32 * n));
            i64 info;
            core::geqrf(n, n, b, n, tau.data(), work.data(), i64(work.size()), &info);
        },
    };
    // Three orders times five kernels make 15 cases, so each one is repeated about 1,667 times.
    constexpr i64 orders[] = {96, 41, 8}, calls = 25000;

    struct Case {
        const Kernel& kernel;
        i64 n;
        std::vector<T> a, b, result;
    };
    std::vector<Case> cases;
    for (const i64 n : orders)
        for (const Kernel& kernel : kernels) {
            Case c{kernel, n, random_values<T>(n * n, 1), random_values<T>(n * n, 2), {}};
            // trsm divides by this diagonal and potrf needs it real and large, hence the detour
            // through Real.
            for (i64 i = 0; i < n; ++i) c.a[size_t(i * (n + 1))] = T(Real<T>(2 * n));
            c.result = c.b;
            kernel(n, c.a.data(), c.result.data());
            cases.push_back(std::move(c));
        }

    std::atomic<i64> wrong = 0;
    run_parallel(calls, [&](i64 call) {
        const Case& c = cases[size_t(call) % cases.size()];
        std::vector<T> b = c.b;
        c.kernel(c.n, c.a.data(), b.data());
        // The comparison is bitwise, so even a zero of the other sign counts as wrong.
        wrong += std::memcmp(b.data(), c.result.data(), b.size() * sizeof(T)) != 0;
    });
    EXPECT_EQ(wrong, 0);
}

}  // namespace
}  // namespace vok::test
