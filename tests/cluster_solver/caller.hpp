// A user of the cluster solver's entry. Every rank knows the whole problem, and passes what its layout gives it.
#pragma once

#include <vok/cluster_solver.h>

#include "cluster_solver/ranks.hpp"
#include "solver/problems.hpp"

namespace vok::test {

// How the rows are dealt out in the layouts 1 to 3.
enum class Cut { in_order, reversed, overlapping, copies, none_on_root };

inline solver::Range rows_of(Cut cut, i64 n, i64 rank, i64 ranks = rank_count())
{
    if (cut == Cut::copies) return {0, n};
    if (cut == Cut::none_on_root && ranks > 1)
        return rank == 0 ? solver::Range{} : rows_of(Cut::in_order, n, rank - 1, ranks - 1);
    if (cut == Cut::reversed) rank = ranks - 1 - rank;
    const i64 more = cut == Cut::overlapping ? n / 3 : 0;
    return {n * rank / ranks, std::min(n, n * (rank + 1) / ranks + more)};
}

struct ClusterCaller : SolverCaller {
    Cut cut = Cut::in_order;

    using SolverCaller::SolverCaller;

    void choose_spread_path()
    {
        iparm[VOK_PDS_PARAMETERS_GIVEN] = 1;
        iparm[VOK_PDS_ORDERING] = 5;
        iparm[VOK_PDS_PIVOTING] = 1;
    }

    i64 layout() const { return iparm[VOK_PDS_LAYOUT]; }
    i64 block() const { return std::max<i64>(iparm[VOK_PDS_BLOCKS], 1); }
    solver::Range rows(i64 rank = own_rank()) const
    {
        return layout() != 0 ? rows_of(cut, n, rank) : solver::Range{0, rank == 0 ? n : 0};
    }

    // Of a row that several ranks have, some entries are split among them and the others go to one of them.
    void pass(const SparseMatrix& matrix)
    {
        mtype = matrix.type;
        n = matrix.n() / block();
        iparm[VOK_PDS_FIRST_OWN_ROW] = rows().first + 1;
        iparm[VOK_PDS_LAST_OWN_ROW] = rows().end;
        ia = ja = std::vector<i64>();
        a = Numbers();
        if (rows().empty()) return;
        SolverCaller::pass(matrix);
        const std::vector<i64> start = std::exchange(ia, {}), column = std::exchange(ja, {});
        const Numbers values = std::exchange(a, {});
        const i64 base = start[0], size = block() * block();
        ia.push_back(base);
        for (i64 row = rows().first; row < rows().end; ++row) {
            const i64 count = holders(row, rank_count()), turn = holders(row, own_rank());
            for (i64 p = start[row] - base; p < start[row + 1] - base; ++p) {
                const bool split = column[p] % 5 == 0;
                if (!split && column[p] % count != turn) continue;
                ja.push_back(column[p]);
                for (i64 i = 0; i < size; ++i) a.push_back(values[p * size + i] / double(split ? count : 1));
            }
            ia.push_back(i64(ja.size()) + base);
        }
    }

    void pass(const Numbers& right_sides)
    {
        SolverCaller::pass(right_sides);
        b = own_part(right_sides);
        for (size_t i = 0; i < b.size(); ++i)
            b[i] /= double(holders(rows().first + i64(i) / block() % rows().size(), rank_count()));
        x.resize(layout() == 2 ? b.size() : layout() == 3 || own_rank() == 0 ? x.size() : 0);
    }

    Numbers own_part(const Numbers& whole) const
    {
        Numbers part;
        for (size_t i = 0; i < whole.size(); ++i)
            if (rows().contains(i64(i) / block() % n)) part.push_back(whole[i]);
        return part;
    }

    // How far this rank's solution is from its part of a whole one.
    double distance_from(const Numbers& whole) const
    {
        const bool own_rows = layout() == 0 || layout() == 2;
        if (layout() == 1 && own_rank() != 0) return 0;
        return largest_difference(iparm[VOK_PDS_SOLUTION_OVER_B] ? b : x, own_rows ? own_part(whole) : whole);
    }

    i64 call(i64 phase)
    {
        if (wide)
            return single() ? SolverCaller::call<float>(entry<i64>, phase)
                            : SolverCaller::call<double>(entry<i64>, phase);
        return single() ? SolverCaller::call<float>(entry<i32>, phase) : SolverCaller::call<double>(entry<i32>, phase);
    }

private:
    // The ranks before `end` that have a row.
    i64 holders(i64 row, i64 end) const
    {
        i64 count = 0;
        for (i64 rank = 0; rank < end; ++rank) count += rows(rank).contains(row);
        return count;
    }

    template <class I>
    static void entry(void** pt, const I* maxfct, const I* mnum, const I* mtype, const I* phase, const I* n,
                      const void* a, const I* ia, const I* ja, const I* perm, const I* nrhs, I* iparm, const I* msglvl,
                      void* b, void* x, I* error)
    {
        if constexpr (sizeof(I) == 8)
            vok_cpds_vavoviv(pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x, world(),
                             error);
        else
            vok_cpds_lp64_vavoviv(pt, maxfct, mnum, mtype, phase, n, a, ia, ja, perm, nrhs, iparm, msglvl, b, x,
                                  world(), error);
    }
};

// Solutions that are known, exact in single precision, and their right-hand sides.
struct System {
    SparseMatrix a;
    Numbers x, b;

    explicit System(SparseMatrix matrix, i64 columns = 1, int operation = 0)
        : a(std::move(matrix)), x(right_sides(a, columns)), b(a.times(x, operation))
    {
    }
};

// For the well-conditioned matrices of the tests.
inline double allowed_distance(const SolverCaller& caller) { return caller.single() ? 1e-4 : 1e-12; }

inline void expect_solved(ClusterCaller& c, const System& system, i64 phase = 13)
{
    c.pass(system.a);
    c.pass(system.b);
    EXPECT_EQ(c.call(phase), 0);
    EXPECT_LE(c.distance_from(system.x), allowed_distance(c));
}

// Two grids that hang on a dense block: a separator of several panels, whatever the ordering does.
inline SparseMatrix wide_separator(int type, i64 block = 1, i64 width = 420)
{
    const i64 dense = width / block, side = 8, grid = side * side;
    Edges edges;
    for (const i64 first : {dense, dense + grid}) {
        for (const auto& [v, w] : grid_edges(side, side)) edges.emplace_back(first + v, first + w);
        for (i64 v = 0; v < grid; v += 3) edges.emplace_back(first + v, 7 * v % dense);
    }
    SparseMatrix a = matrix_on(type, dense + 2 * grid, edges, block);

    // The block is filled in the order of its rows, which takes a fraction of the time of set().
    const i64 order = dense * block;
    const auto part = [](uint64_t key) { return double(key * key * 0x9e3779b97f4a7c15 >> 53) / 1024 - 1; };
    for (i64 i = 0; i < order; ++i) {
        auto& row = a.rows[i];
        const Number diagonal = row[i];
        auto next = row.end();
        for (i64 j = order - 1; j >= 0; --j) {
            const bool mirrored = passes_triangle(type) && j < i;
            const i64 key = 2 * (mirrored ? j * order + i : i * order + j);
            const Number value(part(key), has_complex_values(type) ? part(key + 1) : 0);
            next = row.insert_or_assign(
                next, j, mirrored && std::abs(type) == VOK_PDS_HERMITIAN_DEFINITE ? std::conj(value) : value);
        }
        row[i] = diagonal + std::copysign(double(order), diagonal.real());
    }
    return a;
}

}  // namespace vok::test
