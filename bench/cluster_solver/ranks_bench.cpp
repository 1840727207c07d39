// The cluster solver factors a cube on 1 to 8 ranks of one thread each, by both paths. For each reading, this program
// starts itself under mpiexec.
//
//   speedup      against one rank
//   of_one_core  the time, against that of the shared-memory solver on one thread
//   held         the most that a rank keeps of a factorization, against one rank
//   peak_MB      the most resident memory that a rank has ever had, with its program and the whole matrix
#include <malloc.h>
#include <mpi.h>
#include <sys/resource.h>
#include <vok/cluster_solver.h>

#include <filesystem>
#include <map>

#include "layer/service/threads.hpp"
#include "solver/factored_grid.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// A core's speed changes from second to second, and the slowest rank decides. So all numbers of ranks take turns, and
// the best time of each counts.
constexpr i32 side = 50, most_ranks = 8, rounds = 3, repetitions = 4;
constexpr i32 shared_memory = 0, central = 2, spread = 5;  // the two paths as iparm[VOK_PDS_ORDERING]

struct Result {
    double factor = INFINITY, solve = INFINITY, bytes = 0, peak_bytes = 0;
};

double bytes_in_use() { return double(mallinfo2().uordblks + mallinfo2().hblkhd); }

double peak_resident_bytes()
{
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    return 1024 * double(usage.ru_maxrss);
}

void run_as_a_rank(i32 path)
{
    const ThreadCap cap(1);
    const GridMatrix a(VOK_PDS_REAL_DEFINITE, side, 3);
    std::vector<double> b(a.n, 1.0), x(a.n);
    void* state[64] = {};
    const auto call = [&](i32 phase) {
        const i32 one = 1, silent = 0, comm = MPI_Comm_c2f(MPI_COMM_WORLD);
        i32 iparm[64] = {}, error;
        iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        iparm[VOK_PDS_ORDERING] = path;
        const auto enter = [&](auto entry, auto... more) {
            entry(state, &one, &one, &a.type, &phase, &a.n, a.values.data(), a.starts.data(), a.columns.data(), nullptr,
                  &one, iparm, &silent, b.data(), x.data(), more..., &error);
        };
        MPI_Barrier(MPI_COMM_WORLD);
        const double time =
            seconds([&] { path == shared_memory ? enter(vok_pds_lp64_vavoviv) : enter(vok_cpds_lp64_vavoviv, &comm); });
        if (error) MPI_Abort(MPI_COMM_WORLD, 1);
        return time;
    };
    call(11);
    Result result{.bytes = -bytes_in_use()};
    for (int i = 0; i < repetitions; ++i) result.factor = std::min(result.factor, call(22));
    for (int i = 0; i < repetitions; ++i) result.solve = std::min(result.solve, call(33));
    result.bytes += bytes_in_use();
    result.peak_bytes = peak_resident_bytes();
    for (double* bytes : {&result.bytes, &result.peak_bytes})
        MPI_Allreduce(MPI_IN_PLACE, bytes, 1, MPI_DOUBLE, MPI_MAX, MPI_COMM_WORLD);
    call(VOK_PDS_RELEASE);
    int rank;
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    if (rank == 0) std::printf("%g %g %g %g\n", result.factor, result.solve, result.bytes, result.peak_bytes);
}

// Ranks that fail leave no bytes.
void improve(Result& best, i32 path, i32 ranks)
{
    setenv("PROGRAM", std::filesystem::read_symlink("/proc/self/exe").c_str(), true);
    const std::string command =
        "mpiexec.mpich -n " + std::to_string(ranks) + " \"$PROGRAM\" --rank " + std::to_string(path);
    FILE* const output = popen(command.c_str(), "r");
    if (Result next;
        std::fscanf(output, "%lg %lg %lg %lg", &next.factor, &next.solve, &next.bytes, &next.peak_bytes) == 4)
        best = {std::min(best.factor, next.factor), std::min(best.solve, next.solve), next.bytes, next.peak_bytes};
    pclose(output);
}

struct Results {
    Result one_core;
    std::map<i64, Result> on_ranks;

    explicit Results(i32 path)
    {
        for (i32 round = 0; round < rounds; ++round) {
            improve(one_core, shared_memory, 1);
            for (i32 ranks = 1; ranks <= most_ranks; ranks *= 2) improve(on_ranks[ranks], path, ranks);
        }
    }
};

void factor(benchmark::State& state, i32 path)
{
    static std::map<i32, Results> of_path;
    Results& results = of_path.try_emplace(path, path).first->second;
    const Result &one = results.on_ranks[1], &all = results.on_ranks[state.range(0)];
    if (all.bytes == 0) return state.SkipWithError("the ranks failed");
    for (auto _ : state) state.SetIterationTime(all.factor);
    state.counters["speedup"] = one.factor / all.factor;
    state.counters["of_one_core"] = all.factor / results.one_core.factor;
    state.counters["held"] = all.bytes / one.bytes;
    state.counters["peak_MB"] = all.peak_bytes / 1e6;
    state.counters["solve_speedup"] = one.solve / all.solve;
}

void on_ranks(benchmark::internal::Benchmark* rows)
{
    rows->RangeMultiplier(2)->Range(1, most_ranks)->Iterations(1)->UseManualTime()->Unit(benchmark::kMillisecond);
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
