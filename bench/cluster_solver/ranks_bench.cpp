// The cluster solver factors a cube on 1 to 8 ranks of one thread each, by both paths. For each row, this program
// starts itself under mpiexec.
//
//   speedup      against one rank                held   the most that a rank keeps of a factorization, against one rank
//   of_one_core  the time, against that of the shared-memory solver on one thread
#include <malloc.h>
#include <mpi.h>
#include <vok/cluster_solver.h>

#include <filesystem>
#include <map>

#include "layer/service/threads.hpp"
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

constexpr i32 side = 50, repetitions = 3;
constexpr i32 central = 2, spread = 5;  // as iparm[1]

struct Result {
    double factor = INFINITY, solve = INFINITY, bytes = 0;
};

double bytes_in_use() { return double(mallinfo2().uordblks + mallinfo2().hblkhd); }

void run_as_a_rank(i32 ordering)
{
    const ThreadCap cap(1);
    const GridMatrix a(VOK_PDS_REAL_DEFINITE, side, 3);
    std::vector<double> b(a.n, 1.0), x(a.n);
    void* state[64] = {};
    const auto call = [&](i32 phase) {
        const i32 one = 1, silent = 0, comm = MPI_Comm_c2f(MPI_COMM_WORLD);
        i32 iparm[64] = {1, ordering}, error;
        MPI_Barrier(MPI_COMM_WORLD);
        const double time = seconds([&] {
            vok_cpds_lp64_vavoviv(state, &one, &one, &a.type, &phase, &a.n, a.values.data(), a.starts.data(),
                                  a.columns.data(), nullptr, &one, iparm, &silent, b.data(), x.data(), &comm, &error);
        });
        if (error) MPI_Abort(MPI_COMM_WORLD, 1);
        return time;
    };
    call(11);
    Result result{.bytes = -bytes_in_use()};
    for (int i = 0; i < repetitions; ++i) result.factor = std::min(result.factor, call(22));
    for (int i = 0; i < repetitions; ++i) result.solve = std::min(result.solve, call(33));
    result.bytes += bytes_in_use();
    MPI_Allreduce(MPI_IN_PLACE, &result.bytes, 1, MPI_DOUBLE, MPI_MAX, MPI_COMM_WORLD);
    call(VOK_PDS_RELEASE);
    int rank;
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    if (rank == 0) std::printf("%g %g %g\n", result.factor, result.solve, result.bytes);
}

// Each is measured once.
const Result& result_of(i64 ordering, i64 ranks)
{
    static std::map<std::pair<i64, i64>, Result> results;
    const auto [place, fresh] = results.try_emplace({ordering, ranks});
    Result& result = place->second;
    if (!fresh) return result;
    setenv("PROGRAM", std::filesystem::read_symlink("/proc/self/exe").c_str(), true);
    const std::string command =
        VOK_MPIEXEC " -n " + std::to_string(ranks) + " \"$PROGRAM\" --rank " + std::to_string(ordering);
    FILE* const output = popen(command.c_str(), "r");
    if (std::fscanf(output, "%lg %lg %lg", &result.factor, &result.solve, &result.bytes) != 3) result = {};
    pclose(output);
    return result;
}

double seconds_on_one_core()
{
    FactoredGrid grid(VOK_PDS_REAL_DEFINITE, side, 3);
    const ThreadCap cap(1);
    return std::min(seconds([&] { grid.call(22); }), seconds([&] { grid.call(22); }));
}

void factor(benchmark::State& state, i32 ordering)
{
    static const double one_core = seconds_on_one_core();
    const Result &one = result_of(ordering, 1), &all = result_of(ordering, state.range(0));
    if (all.bytes == 0) return state.SkipWithError("the ranks failed");
    for (auto _ : state) state.SetIterationTime(all.factor);
    state.counters["speedup"] = one.factor / all.factor;
    state.counters["of_one_core"] = all.factor / one_core;
    state.counters["held"] = all.bytes / one.bytes;
    state.counters["solve_speedup"] = one.solve / all.solve;
}

void on_ranks(benchmark::internal::Benchmark* rows)
{
    rows->RangeMultiplier(2)->Range(1, 8)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
}

BENCHMARK_CAPTURE(factor, analysis_on_the_root, central)->Apply(on_ranks);
BENCHMARK_CAPTURE(factor, analysis_spread, spread)->Apply(on_ranks);

}  // namespace
}  // namespace vok::bench

int main(int count, char** arguments)
{
    if (count == 3 && std::string(arguments[1]) == "--rank") {
        int provided;
        MPI_Init_thread(&count, &arguments, MPI_THREAD_FUNNELED, &provided);
        vok::bench::run_as_a_rank(std::atoi(arguments[2]));
        return MPI_Finalize();
    }
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
