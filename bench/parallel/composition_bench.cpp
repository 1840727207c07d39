// Products issued from a program's own parallel code, against the core's kernel called the same way. A
// ratio near 1 means that the two levels of threads don't get in each other's way; few products in a
// large machine should do better than that.
#include <vok/core_blas.h>

#include <oneapi/tbb/enumerable_thread_specific.h>
#include <oneapi/tbb/parallel_for.h>

#include <barrier>
#include <functional>
#include <thread>

#include "layer/blas/threaded.hpp"
#include "layer/lapack/threaded.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// The threads of an application that lives outside oneTBB; they stay for the whole benchmark.
class Application {
public:
    static constexpr i64 threads = 8;

    Application()
    {
        for (i64 thread = 0; thread < threads; ++thread) workers_.emplace_back([this, thread] { work(thread); });
    }
    ~Application()
    {
        task_ = nullptr;
        gate_.arrive_and_wait();
    }

    void run(i64 count, const std::function<void(i64)>& task)
    {
        count_ = count;
        task_ = &task;
        gate_.arrive_and_wait();
        gate_.arrive_and_wait();
    }

private:
    void work(i64 thread)
    {
        for (;;) {
            gate_.arrive_and_wait();
            if (!task_) return;
            for (i64 i = thread; i < count_; i += threads) (*task_)(i);
            gate_.arrive_and_wait();
        }
    }

    i64 count_ = 0;
    const std::function<void(i64)>* task_ = nullptr;
    std::barrier<> gate_{threads + 1};
    std::vector<std::jthread> workers_;
};

template <class Run> void products(benchmark::State& state, const Run& run)
{
    const i64 n = state.range(0), count = state.range(1);
    const auto a = test::random_values<double>(n * n), b = test::random_values<double>(n * n);
    std::vector<std::vector<double>> c(size_t(std::min<i64>(count, 64)), std::vector<double>(size_t(n * n)));
    const std::function<void(i64)> layer = [&](i64 i) {
        threaded::gemm('N', 'N', n, n, n, 1.0, a.data(), n, b.data(), n, 0.0, c[size_t(i) % c.size()].data(), n);
    };
    const std::function<void(i64)> kernel = [&](i64 i) {
        core::gemm('N', 'N', n, n, n, 1.0, a.data(), n, b.data(), n, 0.0, c[size_t(i) % c.size()].data(), n);
    };
    compare(
        state, "to_kernels", [&] { run(count, layer); }, [&] { run(count, kernel); });
}

void inside_parallel_loop(benchmark::State& state)
{
    products(state, [](i64 count, const auto& task) { tbb::parallel_for(i64(0), count, task); });
}

void from_application_threads(benchmark::State& state)
{
    Application application;
    products(state, [&](i64 count, const auto& task) { application.run(count, task); });
}

// Wide QR factorizations with the workspace that a query recommends, against those with plenty.
void wide_qr_inside_parallel_loop(benchmark::State& state)
{
    const i64 m = state.range(0), n = state.range(1), count = 32, plenty = 256 * n;
    const auto a = test::random_values<double>(m * n);
    double recommended;
    i64 refused;
    threaded::geqrf(m, n, static_cast<double*>(nullptr), m, static_cast<double*>(nullptr), &recommended, -1, &refused);
    tbb::enumerable_thread_specific<std::vector<double>> memory(size_t(m * n + m + plenty));
    const auto run = [&](i64 lwork) {
        tbb::parallel_for(i64(0), count, [&](i64) {
            double *const copy = memory.local().data(), *const tau = std::copy(a.begin(), a.end(), copy);
            i64 info;
            threaded::geqrf(m, n, copy, m, tau, tau + m, lwork, &info);
        });
    };
    compare(
        state, "to_plenty", [&] { run(i64(recommended)); }, [&] { run(plenty); });
}

void cases(benchmark::internal::Benchmark* b)
{
    b->Args({100, 2000})->Args({200, 800})->Args({500, 80})->Args({1000, 16})->Args({1000, 4});
    settings(b);
    b->Iterations(15);
}
BENCHMARK(inside_parallel_loop)->Apply(cases);
BENCHMARK(from_application_threads)->Apply(cases);
BENCHMARK(wide_qr_inside_parallel_loop)->Args({100, 3000})->Args({300, 3000})->Apply(settings);

}  // namespace
}  // namespace vok::bench
