// What the tests of factors on disk share.
#pragma once

#include <sys/resource.h>

#include <csignal>
#include <filesystem>

#include "solver/problems.hpp"

namespace vok::test {

// Pairs of rows that are strongly coupled and have weak diagonal entries: no factor without swaps or 2x2 pivots.
inline SparseMatrix matrix_that_needs_pivots(int type, i64 nx, i64 ny, i64 nz = 1)
{
    SparseMatrix a = grid_matrix(type, nx, ny, nz, 2);
    for (i64 i = 0; i < a.n() && !is_definite(type); i += 2) {
        const Number first = a.rows[i][i], second = a.rows[i + 1][i + 1];
        a.set(i, i, 0.25);
        a.set(i + 1, i + 1, -0.125);
        a.set(i, i + 1, 2.0 * first);
        a.set(i + 1, i, 2.0 * second);
    }
    return a;
}

// While it lives, no file grows beyond so many bytes.
class FullDisk {
public:
    explicit FullDisk(rlim_t bytes) : handler_(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &before_);
        const rlimit limit{bytes, before_.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk()
    {
        setrlimit(RLIMIT_FSIZE, &before_);
        std::signal(SIGXFSZ, handler_);
    }

private:
    void (*handler_)(int);
    rlimit before_;
};

inline i64 open_files() { return std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}); }

}  // namespace vok::test
