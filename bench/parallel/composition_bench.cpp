// Calls issued from a program's own parallel code. Products stand against the core's kernel called the same way: a
// ratio near 1 means that the two levels of threads don't get in each other's way; few products in a large machine
// should do better than that. Long calls that overlap stand against the same calls in turn.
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

// What one call works on. It overwrites b.
struct Operands {
    explicit Operands(i64 n) : n(n)
    {
        for (i64 i = 0; i < n; ++i) a[size_t(i * (n + 1))] = double(n);
    }

    i64 n;
    std::vector<double> a = test::random_values<double>(n * n), b = a, tau = std::vector<double>(size_t(n)),
                        work = std::vector<double>(size_t(64 * n));
    std::vector<i64> pivots = std::vector<i64>(size_t(n));
    i64 info = 0;
};

using Call = void (*)(Operands&);

void gemm(Operands& o)
{
    threaded::gemm('N', 'N', o.n, o.n, o.n, 1.0, o.a.data(), o.n, o.a.data(), o.n, 0.0, o.b.data(), o.n);
}
void syrk(Operands& o) { threaded::syrk('L', 'N', o.n, o.n, 1.0, o.a.data(), o.n, 0.0, o.b.data(), o.n); }
void trsm(Operands& o) { threaded::trsm('L', 'L', 'N', 'N', o.n, o.n, 1.0, o.a.data(), o.n, o.b.data(), o.n); }
void getrf(Operands& o) { threaded::getrf(o.n, o.n, o.b.data(), o.n, o.pivots.data(), &o.info); }
void potrf(Operands& o) { threaded::potrf('L', o.n, o.b.data(), o.n, &o.info); }
void geqrf(Operands& o)
{
    threaded::geqrf(o.n, o.n, o.b.data(), o.n, o.tau.data(), o.work.data(), i64(o.work.size()), &o.info);
}

// Calls that overlap, against the same calls one after the other, of which each has the machine to itself. Below 1,
// cores were idle while a call could have used them.
template <class Overlapping, class InTurn>
void overlap(benchmark::State& state, std::vector<Operands>& all, const Overlapping& overlapping, const InTurn& in_turn)
{
    compare(state, "to_turns", overlapping, in_turn, [&](int) {
        for (Operands& o : all) o.b = o.a;
    });
}

// The long call begins while the short one runs.
void beside_a_short_call(benchmark::State& state, Call call)
{
    std::vector<Operands> both{Operands(2800), Operands(900)};
    overlap(
        state, both,
        [&] {
            const std::jthread other([&] { gemm(both[1]); });
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            call(both[0]);
        },
        [&] {
            gemm(both[1]);
            call(both[0]);
        });
}

void fewer_than_cores_in_parallel_loop(benchmark::State& state, Call call)
{
    std::vector<Operands> three(3, Operands(2800));
    overlap(
        state, three, [&] { tbb::parallel_for(size_t(0), three.size(), [&](size_t i) { call(three[i]); }); },
        [&] { std::ranges::for_each(three, call); });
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

#define OVERLAPPING(call)                                                \
    BENCHMARK_CAPTURE(beside_a_short_call, call, call)->Apply(settings); \
    BENCHMARK_CAPTURE(fewer_than_cores_in_parallel_loop, call, call)->Apply(settings);
OVERLAPPING(gemm)
OVERLAPPING(syrk)
OVERLAPPING(trsm)
OVERLAPPING(getrf)
OVERLAPPING(potrf)
OVERLAPPING(geqrf)

}  // namespace
}  // namespace vok::bench
