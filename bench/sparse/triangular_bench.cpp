// Prepared triangular solves and Gauss-Seidel steps with a million unknowns: all threads against a handle prepared for
// one, and against one that isn't prepared.
#include <vok/sparse.h>

#include <memory>
#include <set>

#include "layer/service/threads.hpp"
#include "support.hpp"

namespace vok::bench {
namespace {

// Lower triangles in four patterns are generated, and a solve or a Gauss-Seidel step is timed on
// three handles to the same arrays. `trsv` and `symgs` hand their hint routine, descriptor and
// call to `three_ways`, which makes the handles and compares them. The Triangle must outlive the
// handles, which are made from pointers into it. A hint must be given before `optimize` to have a
// part in the preparation.
constexpr i32 rows = 1000000, as_is = VOK_SPARSE_NON_TRANSPOSE, many_calls = 1000;
constexpr vok_sparse_descr triangle{VOK_SPARSE_TRIANGULAR, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};
constexpr vok_sparse_descr symmetric{VOK_SPARSE_SYMMETRIC, VOK_SPARSE_LOWER, VOK_SPARSE_NON_UNIT};

// The numbers count the neighbours in a whole matrix. Rows of the triangle have at most 4, 14, 3
// and 9 entries, the diagonal included.
enum Pattern { cube_7, cube_27, plane_5, random_8 };

// The columns of a row's entries, up to the diagonal.
std::set<i32> columns_of(Pattern pattern, i32 row, std::mt19937& bits)
{
    std::set<i32> columns = {row};
    // Both sides give a million points: 1000 * 1000 or 100 * 100 * 100.
    const i32 side = pattern == plane_5 ? 1000 : 100;
    // k written in base 3 is an offset in three directions. k = 13 would be the point itself, and
    // the 13 before it are the neighbours with smaller row numbers.
    for (int k = 0; k < 13; ++k) {
        const i32 dx = k % 3 - 1, dy = k / 3 % 3 - 1, dz = k / 9 - 1;
        const i32 x = row % side + dx, y = row / side % side + dy, z = row / side / side + dz;
        if (pattern == random_8) {
            // Repeated draws, and those that hit the diagonal, merge in the set, so a row can have
            // fewer than nine entries.
            if (k < 8) columns.insert(i32(bits() % unsigned(row + 1)));
        } else if (x >= 0 && x < side && y >= 0 && y < side && z >= 0 &&
                   (pattern == cube_27 || dx * dx + dy * dy + dz * dz == 1)) {
            // The checks on x and y keep a neighbour from wrapping to the next line. z needs no
            // upper check, as dz is never positive here. In a plane z is 0, so the check for z >=
            // 0 leaves only dz = 0.
            columns.insert(x + side * (y + side * z));
        }
    }
    // The set is sorted, so the diagonal is the last entry of its row.
    return columns;
}

using Handle = std::unique_ptr<vok_sparse_handle_i4, decltype(&vok_sparse_destroy_i4)>;

struct Triangle {
    std::vector<i32> starts = {0}, columns;
    std::vector<double> values, b = test::random_values<double>(rows), x = b;

    explicit Triangle(Pattern pattern)
    {
        std::mt19937 bits(1);
        for (i32 row = 0; row < rows; ++row) {
            for (const i32 column : columns_of(pattern, row, bits)) {
                columns.push_back(column);
                // The diagonal outweighs the at most 13 entries of -1 beside it, so the solution
                // can't grow from row to row.
                values.push_back(column == row ? 200 : -1);
            }
            starts.push_back(i32(columns.size()));
        }
    }

    // Without `announce` it stays unprepared.
    Handle handle(decltype(&vok_sparse_set_trsv_hint_i4) announce, vok_sparse_descr descr, i32 threads)
    {
        // The cap ends with this method: it limits the preparation, not the calls timed later.
        const ThreadCap cap(threads);
        vok_sparse_handle_i4* a = nullptr;
        vok_sparse_d_create_csr_i4(&a, 0, rows, rows, &starts[0], &starts[1], columns.data(), values.data());
        if (announce) announce(a, as_is, descr, many_calls);
        vok_sparse_optimize_i4(a);
        return {a, vok_sparse_destroy_i4};
    }
};

// `announce` has the type of the trsv hint, which the symgs hint must share to be passed here.
template <class Call>
void three_ways(benchmark::State& state, Triangle& t, decltype(&vok_sparse_set_trsv_hint_i4) announce,
                vok_sparse_descr descr, const Call& call)
{
    const Handle all = t.handle(announce, descr, 0), one = t.handle(announce, descr, 1),
                 plain = t.handle(nullptr, descr, 0);
    const auto time_of = [&](const Handle& a) {
        std::vector<double> times;
        for (int i = 0; i < 5; ++i) times.push_back(seconds([&] { call(a.get()); }));
        return median(times);
    };
    speedup(
        state, [&] { call(all.get()); }, [&] { call(one.get()); });
    // Timed apart from `speedup`, as medians of five calls. If the unprepared handle takes 60 ms
    // and the prepared one 15 ms, this is 4.
    state.counters["to_unprepared"] = time_of(plain) / time_of(all);
}

void trsv(benchmark::State& state, Pattern pattern)
{
    Triangle t(pattern);
    three_ways(state, t, vok_sparse_set_trsv_hint_i4, triangle,
               [&](vok_sparse_handle_i4* a) { vok_sparse_d_trsv_i4(as_is, 1, a, triangle, t.b.data(), t.x.data()); });
}

void symgs(benchmark::State& state, Pattern pattern)
{
    Triangle t(pattern);
    three_ways(state, t, vok_sparse_set_symgs_hint_i4, symmetric,
               [&](vok_sparse_handle_i4* a) { vok_sparse_d_symgs_i4(as_is, a, symmetric, 0, t.b.data(), t.x.data()); });
}

BENCHMARK_CAPTURE(trsv, cube_7, cube_7)->Apply(settings);
BENCHMARK_CAPTURE(trsv, cube_27, cube_27)->Apply(settings);
BENCHMARK_CAPTURE(trsv, plane_5, plane_5)->Apply(settings);
BENCHMARK_CAPTURE(trsv, random_8, random_8)->Apply(settings);
BENCHMARK_CAPTURE(symgs, cube_27, cube_27)->Apply(settings);
BENCHMARK_CAPTURE(symgs, plane_5, plane_5)->Apply(settings);
BENCHMARK_CAPTURE(symgs, random_8, random_8)->Apply(settings);

}  // namespace
}  // namespace vok::bench
