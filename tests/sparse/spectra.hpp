// Matrices of grids whose eigenvalues are known in closed form, for tests and benchmarks. Equal sides make most of
// them multiple.
#pragma once

#include <algorithm>
#include <map>
#include <numbers>
#include <numeric>

#include "../values.hpp"

namespace vok::test {

struct Entries {
    i64 rows = 0, cols = 0;
    std::map<std::pair<i64, i64>, double> at;

    std::vector<double> operator*(const std::vector<double>& x) const
    {
        std::vector<double> y(static_cast<size_t>(rows));
        for (const auto& [place, value] : at) y[size_t(place.first)] += value * x[size_t(place.second)];
        return y;
    }

    Entries transposed() const
    {
        Entries result{cols, rows, {}};
        for (const auto& [place, value] : at) result.at[{place.second, place.first}] = value;
        return result;
    }
};

inline Entries tridiagonal(i64 n, double beside, double diagonal)
{
    Entries a{n, n, {}};
    for (i64 i = 0; i < n; ++i) {
        a.at[{i, i}] = diagonal;
        if (i > 0 && beside != 0) a.at[{i, i - 1}] = a.at[{i - 1, i}] = beside;
    }
    return a;
}

// Adds the Kronecker product of a and b below the first `skipped` rows.
inline void add_kronecker(Entries& sum, const Entries& a, const Entries& b, i64 skipped = 0)
{
    sum.rows = skipped + a.rows * b.rows;
    sum.cols = a.cols * b.cols;
    for (const auto& [p, x] : a.at)
        for (const auto& [q, y] : b.at)
            sum.at[{skipped + p.first * b.rows + q.first, p.second * b.cols + q.second}] += x * y;
}

// Ascending: all sums of mode(cosine) over the cosines of two sides with fixed ends.
template <class Mode> std::vector<double> sums_of_modes(i64 nx, i64 ny, const Mode& mode)
{
    const auto of = [&](i64 i, i64 n) { return mode(std::cos(double(i) * std::numbers::pi / double(n + 1))); };
    std::vector<double> values;
    for (i64 i = 1; i <= nx; ++i)
        for (i64 j = 1; j <= ny; ++j) values.push_back(of(i, nx) + of(j, ny));
    std::ranges::sort(values);
    return values;
}

// b is empty but for a pencil. The values are ascending; those of a matrix that isn't square are singular values.
struct Spectrum {
    Entries a, b;
    std::vector<double> values;
};

inline Spectrum laplacian(i64 nx, i64 ny)
{
    Spectrum grid{{}, {}, sums_of_modes(nx, ny, [](double c) { return 2 - 2 * c; })};
    add_kronecker(grid.a, tridiagonal(nx, -1, 2), tridiagonal(ny, 0, 1));
    add_kronecker(grid.a, tridiagonal(nx, 0, 1), tridiagonal(ny, -1, 2));
    return grid;
}

// Stiffness and mass of bilinear elements. The unknowns are scaled, so that the two matrices don't commute.
inline Spectrum finite_elements(i64 nx, i64 ny)
{
    Spectrum grid{{}, {}, sums_of_modes(nx, ny, [](double c) { return (2 - 2 * c) / (1 + c / 2); })};
    add_kronecker(grid.a, tridiagonal(nx, -1, 2), tridiagonal(ny, 0.25, 1));
    add_kronecker(grid.a, tridiagonal(nx, 0.25, 1), tridiagonal(ny, -1, 2));
    add_kronecker(grid.b, tridiagonal(nx, 0.25, 1), tridiagonal(ny, 0.25, 1));
    const auto scale = [](i64 i) { return 1 + double(i % 3) / 2; };
    for (Entries* matrix : {&grid.a, &grid.b})
        for (auto& [place, value] : matrix->at) value *= scale(place.first) * scale(place.second);
    return grid;
}

// A cantilever of beam elements, whose largest value is 1e9 times the smallest.
inline Spectrum cantilever(i64 elements, double length)
{
    const double h = length / double(elements);
    const double stiffness[4][4] = {{12, 6, -12, 6}, {6, 4, -6, 2}, {-12, -6, 12, -6}, {6, 2, -6, 4}};
    const double mass[4][4] = {{156, 22, 54, -13}, {22, 4, 13, -3}, {54, 13, 156, -22}, {-13, -3, -22, 4}};
    Spectrum beam{{2 * elements, 2 * elements, {}}, {2 * elements, 2 * elements, {}}, {}};
    for (i64 first = -2; first < 2 * elements - 2; first += 2)  // the clamped end has no unknowns
        for (i64 i = std::max<i64>(-first, 0); i < 4; ++i)
            for (i64 j = std::max<i64>(-first, 0); j < 4; ++j) {
                const double slopes = std::pow(h, i % 2 + j % 2);
                beam.a.at[{first + i, first + j}] += stiffness[i][j] * slopes / (h * h * h);
                beam.b.at[{first + i, first + j}] += mass[i][j] * slopes * h / 420;
            }
    for (const double value : {12.36236, 485.5188, 3806.55}) beam.values.push_back(value / std::pow(length, 4));
    return beam;
}

// Differences along all edges, those to the boundary included: a root of the Laplacian with twice as many rows.
inline Spectrum gradient(i64 nx, i64 ny)
{
    const auto differences = [](i64 n) {
        Entries d{n + 1, n, {}};
        for (i64 i = 0; i < n; ++i) {
            d.at[{i, i}] = 1;
            d.at[{i + 1, i}] = -1;
        }
        return d;
    };
    Spectrum grid{{}, {}, sums_of_modes(nx, ny, [](double c) { return 2 - 2 * c; })};
    for (double& value : grid.values) value = std::sqrt(value);
    add_kronecker(grid.a, differences(nx), tridiagonal(ny, 0, 1));
    add_kronecker(grid.a, tridiagonal(nx, 0, 1), differences(ny), grid.a.rows);
    return grid;
}

// Compressed rows of the entries that keep(row, column) names.
template <class T, class I> struct Rows {
    std::vector<I> starts, columns;
    std::vector<T> values;

    template <class Keep> Rows(const Entries& a, I base, const Keep& keep) : starts(size_t(a.rows + 1), 0)
    {
        for (const auto& [place, value] : a.at) {
            if (!keep(place.first, place.second)) continue;
            ++starts[size_t(place.first + 1)];
            columns.push_back(I(place.second) + base);
            values.push_back(T(value));
        }
        starts[0] = base;
        std::partial_sum(starts.begin(), starts.end(), starts.begin());
    }
};

}  // namespace vok::test
