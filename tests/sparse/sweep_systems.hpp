// What the tests of triangular solves and relaxation share: matrices as lists of entries, their handles, and the
// results by definition, in double precision.
#pragma once

#include <map>

#include "layer/sparse/triangular/analysis.hpp"
#include "matrices.hpp"

namespace vok::test {

using sparse::Descr;
using Exact = std::complex<double>;
using ExactVector = std::vector<Exact>;

constexpr i32 as_is = VOK_SPARSE_NON_TRANSPOSE, lower = VOK_SPARSE_LOWER, upper = VOK_SPARSE_UPPER,
              full = VOK_SPARSE_FULL;
constexpr i32 non_unit = VOK_SPARSE_NON_UNIT, unit = VOK_SPARSE_UNIT, many_calls = 100;
constexpr uint32_t narrow_family = 1, wide_family = 2;

// A typed test takes a single type parameter, so value and index type travel as a pair. The list
// below gives each value type one index width, not the full product of both.
template <class T, class I> struct Types {
    using Value = T;
    using Index = I;
};
using SweepTypes = testing::Types<Types<double, i32>, Types<float, i64>, Types<std::complex<float>, i32>,
                                  Types<std::complex<double>, i64>>;

// One ordered map from column to value per row. Naming a place creates it with the value zero, and
// naming it again adds nothing, so patterns are built first and `give_values` fills them in.
struct System {
    i64 cols = 0;
    std::vector<std::map<i64, Exact>> rows;

    i64 size() const { return i64(rows.size()); }

    // The sums of rows and columns stay small beside the diagonal, whether that is taken as ones or not.
    void give_values(bool complex)
    {
        // One counter serves both row i and column i, so there must be as many as the larger
        // dimension. A diagonal entry counts twice.
        std::vector<i64> degree(size_t(std::max(cols, size())));
        for (i64 i = 0; i < size(); ++i)
            for (const auto& [j, value] : rows[i]) {
                ++degree[i];
                ++degree[j];
            }
        // The seed is fixed, so equal patterns get equal values on each call.
        std::mt19937 bits(7);
        const auto next = [&] { return double(bits() % 2001) / 1000 - 1; };
        for (i64 i = 0; i < size(); ++i)
            for (auto& [j, value] : rows[i]) {
                const double re = next(), im = complex ? next() : 0;
                // The real part of the diagonal lies between 1.5 and 2.5. With 3 other entries in
                // row i and 2 in column i the degree is 7, so real values there are at most 1/7
                // each and 5/7 together, less than even a diagonal of ones.
                value = i == j ? Exact(2 + re / 2, im) : Exact(re, im) / double(std::max(degree[i], degree[j]));
            }
    }

    // The matrix that an operation and a descriptor make of these entries.
    System as(i32 operation, const Descr& descr) const
    {
        const bool symmetric = descr.type == VOK_SPARSE_SYMMETRIC || descr.type == VOK_SPARSE_HERMITIAN;
        const bool diagonal = descr.type == VOK_SPARSE_DIAGONAL || descr.type == VOK_SPARSE_BLOCK_DIAGONAL;
        const bool whole = descr.type == VOK_SPARSE_GENERAL || (symmetric && descr.mode == full);
        // The shape is kept when the operation transposes, so that takes a square matrix.
        System result{cols, decltype(rows)(rows.size())};
        // The triangle is chosen in the matrix as stored and transposed afterwards: entry (2, 0)
        // of a lower triangle lands at (0, 2).
        const auto put = [&](i64 i, i64 j, Exact value) {
            if (operation != as_is) std::swap(i, j);
            result.rows[i][j] = operation == VOK_SPARSE_CONJUGATE_TRANSPOSE ? std::conj(value) : value;
        };
        for (i64 i = 0; i < size(); ++i) {
            for (const auto& [j, value] : rows[i]) {
                // With `lower`, entry (2, 0) compares true with true and stays, while (0, 2)
                // compares false with true and is dropped. The diagonal itself gets through for
                // every type.
                if (i != j && !whole && (diagonal || (j < i) != (descr.mode == lower))) continue;
                put(i, j, value);
                if (symmetric && !whole && i != j)
                    put(j, i, descr.type == VOK_SPARSE_HERMITIAN ? std::conj(value) : value);
            }
            // This follows the row's own entries, so that the one replaces a stored diagonal
            // entry. Where none is stored, it adds one.
            if (descr.type != VOK_SPARSE_GENERAL && descr.diag == unit) put(i, i, 1);
        }
        return result;
    }

    ExactVector times(const ExactVector& x) const
    {
        ExactVector y(rows.size());
        for (i64 i = 0; i < size(); ++i)
            for (const auto& [j, value] : rows[i]) y[i] += value * x[j];
        return y;
    }

    // Works in place, so row i reads what earlier steps wrote to `x`. With a diagonal of 2, a rest
    // of 6 and x[i] = 1, an omega of 0.5 gives 1 + 0.5 * (3 - 1) = 2. Every row needs its diagonal
    // entry, as `at` throws without it.
    void sweep(bool forward, Exact omega, const ExactVector& b, ExactVector& x) const
    {
        for (i64 step = 0; step < size(); ++step) {
            const i64 i = forward ? step : size() - 1 - step;
            Exact rest = b[i];
            for (const auto& [j, value] : rows[i]) rest -= j == i ? 0 : value * x[j];
            x[i] += omega * (rest / rows[i].at(i) - x[i]);
        }
    }

    // A symmetric Gauss-Seidel step. From zeros it solves with any triangle.
    ExactVector relaxed(const ExactVector& b, ExactVector x) const
    {
        // A lower triangle is solved by the first sweep, and the second finds its equations met
        // already. An upper one is solved by the second, where row i reads only later rows, which
        // are done by then.
        sweep(true, 1, b, x);
        sweep(false, 1, b, x);
        return x;
    }
};

// Each point is linked to those next to it, and with `corners` to all around it.
inline System grid(i64 nx, i64 ny, i64 nz, bool corners)
{
    System a{nx * ny * nz, {}};
    a.rows.resize(size_t(a.cols));
    for (i64 i = 0; i < a.cols; ++i)
        for (int k = 0; k < 27; ++k) {
            // k = 13 is the point itself. k = 5 gives dx = 1, dy = 0 and dz = -1, a link that is
            // kept only with `corners`.
            const i64 dx = k % 3 - 1, dy = k / 3 % 3 - 1, dz = k / 9 - 1;
            const i64 x = i % nx + dx, y = i / nx % ny + dy, z = i / nx / ny + dz;
            // Neighbours outside the grid are dropped; without the test they would wrap to another
            // line or plane.
            if (x >= 0 && x < nx && y >= 0 && y < ny && z >= 0 && z < nz &&
                (corners || dx * dx + dy * dy + dz * dz <= 1))
                a.rows[i][x + nx * (y + ny * z)];
        }
    return a;
}

// A grid with further links in one direction only: along its lines, and to anywhere near the same place in the planes
// on either side. Its chunks aren't banded, and their inner entries have several distances.
inline System ragged_grid()
{
    constexpr i64 nx = 45, ny = 20, plane = nx * ny;
    System a = grid(nx, ny, 10, false);
    std::mt19937 bits(3);
    for (i64 i = 0; i < a.cols; ++i)
        for (const i64 sign : {-1, 1}) {
            // Steps along the line span 2 to 7 points, so they never fall on the grid's own links.
            // The other end lies from 90 before to 89 behind the same place in the next plane.
            const i64 along = i % nx + sign * i64(2 + bits() % 6),
                      across = i + sign * plane + i64(bits() % (4 * nx)) - 2 * nx;
            if (bits() % 4 == 0 && along >= 0 && along < nx) a.rows[i][i - i % nx + along];
            if (across >= 0 && across < a.cols && across / plane == i / plane + sign) a.rows[i][across];
        }
    return a;
}

inline System random_pattern(i64 rows, i64 cols, i64 links)
{
    System a{cols, decltype(System::rows)(size_t(rows))};
    std::mt19937 bits(5);
    // k = 0 sets the diagonal, which therefore needs at least as many columns as rows. The draws
    // after it may repeat a column, so a row has at most links + 1 entries.
    for (i64 i = 0; i < rows; ++i)
        for (i64 k = 0; k <= links; ++k) a.rows[i][k ? i64(bits() % uint64_t(cols)) : i];
    return a;
}

// `for_threads` says whether an analysis of the matrix is expected to gain from several threads.
struct Sample {
    const char* name;
    System system;
    bool for_threads;
};

inline std::vector<Sample> samples(bool complex)
{
    // Those for threads have 8640, 6960 and 9000 rows; the others have 600 or fewer, down to none
    // at all.
    std::vector<Sample> all = {{"whole chunks", grid(48, 18, 10, false), true},
                               {"corners", grid(29, 24, 10, true), true},
                               {"ragged", ragged_grid(), true},
                               {"random", random_pattern(600, 600, 4), false},
                               {"long rows", random_pattern(70, 70, 60), false},
                               {"plane", grid(19, 9, 1, true), false},
                               {"one row", grid(1, 1, 1, false), false},
                               {"empty", {}, false}};
    for (Sample& sample : all) sample.system.give_values(complex);
    return all;
}

template <class T> std::vector<T> rounded(const ExactVector& x)
{
    std::vector<T> result;
    result.reserve(std::max<size_t>(x.size(), 1));  // never a null pointer
    for (const Exact& entry : x) result.push_back(value<T>(entry.real(), entry.imag()));
    return result;
}

// Drawn in T and then widened, so that the right-hand side a solve gets is the one the expected
// result was computed from.
template <class T> ExactVector random_vector(i64 n, unsigned seed)
{
    const std::vector<T> values = random_values<T>(n, seed);
    return {values.begin(), values.end()};
}

inline ExactVector operator*(Exact alpha, ExactVector x)
{
    for (Exact& entry : x) entry *= alpha;
    return x;
}

// Fills a result before the solve, so that an entry left unwritten stays NaN.
template <class T> std::vector<T> spoilt(i64 n) { return rounded<T>(ExactVector(size_t(n), nan_value<Exact>())); }

template <class T> void expect_exact(const std::vector<T>& actual, const ExactVector& expected)
{
    expect_near(actual, rounded<T>(expected), tolerance<T>(30));
}

// Untidy arrays count from 1, and have gaps between the rows, falling columns, and some entries in two parts.
template <class T, class I> struct SystemHandle {
    // Members are destroyed in reverse order, so the handle goes before the arrays it was made
    // from.
    std::vector<I> starts, ends, columns;
    std::vector<T> values;
    Owned<I> handle;

    SystemHandle(const System& a, bool tidy, uint32_t kernel_family = wide_family)
    {
        const I base = !tidy;
        const auto put = [&](i64 column, Exact entry) {
            columns.push_back(I(column) + base);
            values.push_back(value<T>(entry.real(), entry.imag()));
        };
        for (i64 i = 0; i <= a.size(); ++i) {
            // NaN fills the gap before each untidy row, so that reading it would show in the
            // results. Both forms get one more entry behind the last row, which keeps `data()`
            // from being null for an empty matrix.
            if (!tidy || i == a.size()) put(0, nan_value<Exact>());
            // The last start leaves out the entry just put: a tidy matrix of 3 entries has 4 in
            // its array, yet ends at 3. That lets the starts from the second on serve as the tidy
            // ends.
            starts.push_back(I(columns.size()) + base - (i == a.size()));
            if (i == a.size()) break;
            // Entry (3, 2) has 3 + 4 = 7, so an untidy row stores it as two halves that a solve
            // must add up.
            for (const auto& [j, entry] : a.rows[i])
                for (int parts = !tidy && (i + 2 * j) % 7 == 0 ? 2 : 1, part = 0; part < parts; ++part)
                    put(j, entry / double(parts));
            ends.push_back(I(columns.size()) + base);
            if (tidy) continue;
            std::reverse(columns.begin() + starts.back() - base, columns.end());
            std::reverse(values.begin() + starts.back() - base, values.end());
        }
        // Without rows, `ends` would be empty and its pointer could be null.
        ends.push_back(0);
        handle = owned<I>([&](auto** made) {
            return api::create_csr(as<T>, made, base, I(a.size()), I(a.cols), starts.data(),
                                   tidy ? starts.data() + 1 : ends.data(), columns.data(), values.data());
        });
        handle->kernel_family = kernel_family;
    }

    sparse::Handle<I>* get() const { return handle.get(); }
    const sparse::Analysis<T, I>* analysis(i32 fill) const { return sparse::analysis_of<T>(*handle, fill); }
};

}  // namespace vok::test
