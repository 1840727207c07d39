// Solves the Laplacian of a cube with the cluster solver. Every rank builds its own rows and gets its own solution.
//
//   mpiexec.mpich -n 4 cluster_solve [side]
#include <mpi.h>
#include <vok/cluster_solver.h>

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <vector>

int main(int argc, char** argv)
{
    int provided, rank, ranks;
    MPI_Init_thread(&argc, &argv, MPI_THREAD_FUNNELED, &provided);
    MPI_Comm_rank(MPI_COMM_WORLD, &rank);
    MPI_Comm_size(MPI_COMM_WORLD, &ranks);
    const int side = std::clamp(argc > 1 ? std::atoi(argv[1]) : 40, 2, 500), n = side * side * side;
    const int first = int(long(n) * rank / ranks), end = int(long(n) * (rank + 1) / ranks);

    // The upper triangle, from 0, and a right-hand side whose solution is all ones.
    std::vector<int> starts{0}, columns;
    std::vector<double> values, b, x(end - first);
    for (int row = first; row < end; ++row) {
        columns.push_back(row);
        values.push_back(6);
        b.push_back(6);
        for (const int step : {1, side, side * side}) {
            const int place = row / step % side;
            const bool next = place != side - 1, previous = place != 0;
            if (next) {
                columns.push_back(row + step);
                values.push_back(-1);
            }
            b.back() -= next + previous;
        }
        starts.push_back(int(columns.size()));
    }

    void* state[64] = {};
    int iparm[64] = {};
    iparm[VOK_PDS_ZERO_BASED] = 1;
    iparm[VOK_PDS_LAYOUT] = 2;  // each rank has some rows of the matrix, b and x:
    iparm[VOK_PDS_FIRST_OWN_ROW] = first + 1;
    iparm[VOK_PDS_LAST_OWN_ROW] = end;
    const auto run = [&](int phase) {
        const int one = 1, silent = 0, type = VOK_PDS_REAL_DEFINITE, comm = MPI_Comm_c2f(MPI_COMM_WORLD);
        int error = 0;
        vok_cpds_lp64_vavoviv(state, &one, &one, &type, &phase, &n, values.data(), starts.data(), columns.data(),
                              nullptr, &one, iparm, &silent, b.data(), x.data(), &comm, &error);
        return error;
    };
    const int error = run(13);  // analyse, factor and solve
    run(VOK_PDS_RELEASE);

    double worst = 0;
    for (const double value : x) worst = std::max(worst, std::abs(value - 1));
    MPI_Allreduce(MPI_IN_PLACE, &worst, 1, MPI_DOUBLE, MPI_MAX, MPI_COMM_WORLD);
    if (rank == 0 && error != 0) std::fprintf(stderr, "the solver failed with error %d\n", error);
    if (rank == 0 && error == 0) std::printf("%d rows on %d ranks: the largest error is %.1e\n", n, ranks, worst);
    MPI_Finalize();
    return error != 0;
}
