// Sparse systems of all nine types, and a caller of the solver's entry. Tests hold all values as double complex
// numbers; types, precisions and index widths are chosen at run time.
#pragma once

#include <vok/solver.h>

#include <algorithm>
#include <map>

#include "core/solver/problem.hpp"
#include "values.hpp"

namespace vok::test {

using Number = std::complex<double>;
using Numbers = std::vector<Number>;

constexpr int matrix_types[] = {
    VOK_PDS_REAL_DEFINITE,     VOK_PDS_REAL_INDEFINITE,           VOK_PDS_REAL_SYMMETRIC_PATTERN,
    VOK_PDS_REAL_GENERAL,      VOK_PDS_HERMITIAN_DEFINITE,        VOK_PDS_HERMITIAN_INDEFINITE,
    VOK_PDS_COMPLEX_SYMMETRIC, VOK_PDS_COMPLEX_SYMMETRIC_PATTERN, VOK_PDS_COMPLEX_GENERAL};

constexpr bool has_complex_values(int type)
{
    return type == VOK_PDS_COMPLEX_SYMMETRIC_PATTERN || type == VOK_PDS_HERMITIAN_DEFINITE ||
           type == VOK_PDS_HERMITIAN_INDEFINITE || type == VOK_PDS_COMPLEX_SYMMETRIC || type == VOK_PDS_COMPLEX_GENERAL;
}
constexpr bool passes_triangle(int type) { return type % 2 == 0; }
constexpr bool is_definite(int type) { return type == VOK_PDS_REAL_DEFINITE || type == VOK_PDS_HERMITIAN_DEFINITE; }

// Holds both triangles, whatever its type.
struct SparseMatrix {
    int type = VOK_PDS_REAL_GENERAL;
    std::vector<std::map<i64, Number>> rows;

    i64 n() const { return i64(rows.size()); }

    // Sets the mirror image too where the type has one.
    void set(i64 i, i64 j, Number value)
    {
        const bool hermitian = std::abs(type) == VOK_PDS_HERMITIAN_DEFINITE;
        if (!has_complex_values(type) || (hermitian && i == j)) value = value.real();
        rows[i][j] = value;
        if (passes_triangle(type)) rows[j][i] = hermitian ? std::conj(value) : value;
    }

    // `operation` counts as iparm[VOK_PDS_TRANSPOSITION]. With `sizes`, gives |A| |x|.
    Numbers times(const Numbers& x, int operation = 0, bool sizes = false) const
    {
        Numbers y(x.size());
        for (i64 i = 0; i < n(); ++i)
            for (const auto& [j, value] : rows[i])
                for (size_t column = 0; column < x.size(); column += rows.size()) {
                    const Number term = (operation == 1 ? std::conj(value) : value) * x[column + (operation ? i : j)];
                    y[column + (operation ? j : i)] += sizes ? std::abs(term) : term;
                }
        return y;
    }

    // By columns.
    Numbers dense() const
    {
        Numbers a(n() * n());
        for (i64 i = 0; i < n(); ++i)
            for (const auto& [j, value] : rows[i]) a[i + j * n()] = value;
        return a;
    }
};

using Edges = std::vector<std::pair<i64, i64>>;

inline Edges grid_edges(i64 nx, i64 ny, i64 nz = 1)
{
    Edges edges;
    for (i64 i = 0; i < nx * ny * nz; ++i) {
        if (i % nx > 0) edges.emplace_back(i, i - 1);
        if (i / nx % ny > 0) edges.emplace_back(i, i - nx);
        if (i >= nx * ny) edges.emplace_back(i, i - nx * ny);
    }
    return edges;
}

inline Edges random_edges(i64 n, i64 count, unsigned seed = 1)
{
    std::mt19937 bits(seed);
    Edges edges;
    while (n > 1 && i64(edges.size()) < count)
        if (const i64 i = bits() % n, j = bits() % n; i != j) edges.emplace_back(i, j);
    return edges;
}

// A well-conditioned matrix on a graph; each vertex has `block` rows. The diagonal dominates, with both signs where
// the type allows. General matrices lack some of the mirror images.
inline SparseMatrix matrix_on(int type, i64 vertices, const Edges& edges, i64 block = 1, unsigned seed = 1)
{
    SparseMatrix a{type, std::vector<std::map<i64, Number>>(vertices * block)};
    std::mt19937 bits(seed);
    const auto part = [&] { return double(i64(bits() % 2048) - 1024) / 1024; };  // exact in single precision
    const auto join = [&](i64 v, i64 w) {
        for (i64 i = v * block; i < (v + 1) * block; ++i)
            for (i64 j = w * block; j < (w + 1) * block; ++j) a.set(i, j, {part(), part()});
    };
    for (i64 v = 0; v < vertices; ++v) join(v, v);
    for (const auto& [v, w] : edges) {
        join(v, w);
        if (type < VOK_PDS_REAL_GENERAL || bits() % 3) join(w, v);
    }
    for (i64 i = 0; i < a.n(); ++i) {
        double sum = 1;
        for (const auto& [j, value] : a.rows[i]) sum += std::abs(value);
        a.set(i, i, {std::ceil(sum) * (is_definite(type) || bits() % 3 ? 1 : -1), part()});
    }
    return a;
}

inline SparseMatrix grid_matrix(int type, i64 nx, i64 ny, i64 nz = 1, i64 block = 1)
{
    return matrix_on(type, nx * ny * nz, grid_edges(nx, ny, nz), block);
}

inline SparseMatrix random_matrix(int type, i64 n, i64 edges, unsigned seed = 1)
{
    return matrix_on(type, n, random_edges(n, edges, seed), 1, seed);
}

// The Laplacian of a grid minus a multiple of the identity.
inline SparseMatrix shifted_laplacian(int type, i64 nx, i64 ny, double shift, bool neumann = false)
{
    SparseMatrix a{type, decltype(a.rows)(nx * ny)};
    for (i64 i = 0; i < a.n(); ++i) a.set(i, i, neumann ? 0 : 4 - shift);
    for (const auto& [v, w] : grid_edges(nx, ny)) {
        a.set(v, w, -1);
        for (const i64 i : {v, w})
            if (neumann) a.set(i, i, a.rows[i][i] + 1.0);
    }
    return a;
}

// Without a scaling, the first solution is poor in all rows but the last, whose unknowns are much larger.
inline SparseMatrix waves_in_two_units()
{
    SparseMatrix a = shifted_laplacian(VOK_PDS_REAL_INDEFINITE, 100, 100, 1 + 1e-11);
    for (auto& row : a.rows)
        for (auto& [j, value] : row) value *= 1e7;
    for (i64 i = 0; i < 5; ++i) a.rows.push_back({{a.n(), 1e-7}});
    return a;
}

// A circuit: the first node is tied to the ground by 1, and pairs of nodes, which are tied by 2^strong, to the first
// one by 2^-weak.
inline SparseMatrix weakly_tied_islands(int type, i64 islands, int weak, int strong)
{
    SparseMatrix a{type, decltype(a.rows)(1 + 2 * islands)};
    const auto tie = [&](i64 i, i64 j, double value) {
        for (const i64 k : {i, j}) a.rows[k][k] += value;
        a.rows[i][j] = a.rows[j][i] = -value;
    };
    a.set(0, 0, 1);
    for (i64 i = 1; i < a.n(); i += 2) {
        tie(i, 0, std::ldexp(1, -weak));
        tie(i + 1, i, std::ldexp(1, strong));
    }
    return a;
}

// With islands that have nothing to do with it. A factor whose pivots may come from anywhere fills up there.
inline SparseMatrix beside_islands(SparseMatrix a, i64 islands = 5000)
{
    const i64 first = a.n();
    for (const auto& row : weakly_tied_islands(a.type, islands, 24, 23).rows) {
        a.rows.emplace_back();
        for (const auto& [j, value] : row) a.rows.back()[first + j] = value;
    }
    return a;
}

// [H C^T; C 0] for a symmetric type: H on a grid, and a constraint on every other pair of points. Nothing is stored
// of the zero block.
inline SparseMatrix saddle_point_matrix(int type, i64 nx, i64 ny)
{
    SparseMatrix a = grid_matrix(type, nx, ny);
    for (i64 j = 0; j + 1 < nx * ny; j += 4) {
        a.rows.emplace_back();
        a.set(a.n() - 1, j, {2, 0.5});
        a.set(a.n() - 1, j + 1, {-1, 0.25});
    }
    return a;
}

// The same matrix as a caller may pass it: imaginary parts on a Hermitian diagonal count as 0.
inline SparseMatrix with_imaginary_diagonal(SparseMatrix a)
{
    for (i64 i = 0; i < a.n(); ++i) a.rows[i][i] += Number(0, double(i % 5));
    return a;
}

// For an indefinite type: 2x2 pivots tie two hubs together, until the entry between these overflows. The hubs' own
// diagonal entries stay finite.
inline SparseMatrix overflowing_hubs(int type, bool single)
{
    constexpr i64 pairs = 40;
    const double tie = single ? 1e33 : 1e300, inside = single ? 1e29 : 1e293;
    SparseMatrix a{type, decltype(a.rows)(2 * pairs + 2)};
    for (i64 i = 0; i < a.n(); ++i) {
        a.set(i, i, i < 2 * pairs ? 0 : 1);
        a.set(i, i ^ 1, inside);
        if (i < 2 * pairs) a.set(i, 2 * pairs + i % 2, tie);
    }
    return a;
}

// Exact in single precision.
inline Numbers right_sides(const SparseMatrix& a, i64 columns = 1, unsigned seed = 7)
{
    Numbers b;
    for (const auto v : random_values<std::complex<float>>(a.n() * columns, seed))
        b.emplace_back(v.real(), has_complex_values(a.type) ? v.imag() : 0);
    return b;
}

// NaN if there is one.
inline double largest_difference(const Numbers& one, const Numbers& other)
{
    double largest = one.size() == other.size() ? 0 : NAN;
    for (size_t i = 0; i < one.size() && !std::isnan(largest); ++i)
        if (const double size = std::abs(one[i] - other[i]); !(size <= largest)) largest = size;
    return largest;
}

// Newton's step for a diode, at each node of which the potential, the electrons and the holes are unknown. Some of its
// pivots are tiny and right.
inline SparseMatrix diode_matrix(i64 nodes, double doping = 1e18, double bias = -5)
{
    const double intrinsic = 1e10, voltage = 0.0259, step = 1e-5, charge = 1.6e-19 / 1.04e-12 / voltage;
    const auto bernoulli = [](double x) { return std::abs(x) < 1e-10 ? 1 - x / 2 : x / std::expm1(x); };
    std::vector<double> potential(nodes), electrons(nodes), holes(nodes);
    for (i64 i = 0; i < nodes; ++i) {
        const bool is_p = i < nodes / 2;
        potential[i] = std::asinh((is_p ? -doping : doping) / intrinsic / 2) + (is_p ? bias / voltage : 0);
        electrons[i] = is_p ? intrinsic * intrinsic / doping : doping;
        holes[i] = is_p ? doping : intrinsic * intrinsic / doping;
    }
    SparseMatrix a{VOK_PDS_REAL_GENERAL, decltype(a.rows)(3 * nodes)};
    const auto add = [&](i64 i, i64 j, double value) { a.rows[i][j] += value; };
    for (const i64 end : {i64(0), nodes - 1})
        for (i64 k = 0; k < 3; ++k) add(3 * end + k, 3 * end + k, 1);
    for (i64 i = 1; i + 1 < nodes; ++i) {
        const i64 p = 3 * i, n = p + 1, h = p + 2;
        for (const i64 j : {i - 1, i + 1}) {
            const double rise = potential[j] - potential[i], flow = 30 / step / step;
            add(p, 3 * j, -1 / step / step);
            add(p, p, 1 / step / step);
            add(n, 3 * j + 1, -flow * bernoulli(-rise));
            add(n, n, flow * bernoulli(rise));
            add(h, 3 * j + 2, -flow * bernoulli(rise));
            add(h, h, flow * bernoulli(-rise));
            const double drift_n = flow / 2 * (electrons[i] + electrons[j]), drift_h = flow / 2 * (holes[i] + holes[j]);
            add(n, 3 * j, drift_n);
            add(n, p, -drift_n);
            add(h, 3 * j, -drift_h);
            add(h, p, drift_h);
        }
        add(p, n, charge);
        add(p, h, -charge);
        const double rate = 1e6 / (electrons[i] + holes[i] + 2 * intrinsic);
        for (const i64 row : {n, h}) {
            add(row, n, rate * holes[i]);
            add(row, h, rate * electrons[i]);
        }
    }
    return a;
}

// max |b - A x| over max (|A| |x| + |b|).
inline double residual(const SparseMatrix& a, const Numbers& x, const Numbers& b, int operation = 0)
{
    const Numbers zero(b.size());
    return largest_difference(a.times(x, operation), b) /
           (largest_difference(a.times(x, operation, true), zero) + largest_difference(b, zero));
}

// max |r| / (|A| |x| + |b|) over the rows where that isn't 0 / 0.
inline double backward_error(const SparseMatrix& a, const Numbers& x, const Numbers& b, int operation = 0)
{
    const Numbers image = a.times(x, operation), sizes = a.times(x, operation, true);
    double worst = 0;
    for (i64 i = 0; i < a.n(); ++i)
        if (const double size = sizes[i].real() + std::abs(b[i]), error = std::abs(image[i] - b[i]) / size;
            size != 0 && !(error <= worst))
            worst = error;
    return worst;
}

// A user of the entry. All arguments are members, which a test may change between calls. They are converted for each
// call: an empty array becomes a null pointer. x and b are read back.
struct SolverCaller {
    void* pt[64] = {};
    bool wide;  // 64-bit indices
    i64 maxfct = 1, mnum = 1, mtype = 0, n = 0, nrhs = 1, msglvl = 0;
    std::vector<i64> ia, ja, perm, iparm = std::vector<i64>(64);
    Numbers a, b, x;

    explicit SolverCaller(bool single = false, bool wide = false) : wide(wide)
    {
        iparm[VOK_PDS_SINGLE_PRECISION] = single;
    }
    SolverCaller(const SolverCaller&) = delete;
    ~SolverCaller() { call(VOK_PDS_RELEASE); }

    bool single() const { return iparm[VOK_PDS_SINGLE_PRECISION] == 1; }
    double tolerance() const { return single() ? 2e-5 : 1e-13; }  // for residual()

    // Lays the matrix out as iparm[VOK_PDS_ZERO_BASED] and iparm[VOK_PDS_BLOCKS] say.
    void pass(const SparseMatrix& matrix)
    {
        const i64 base = iparm[VOK_PDS_ZERO_BASED] == 1 ? 0 : 1, k = std::max<i64>(iparm[VOK_PDS_BLOCKS], 1);
        mtype = matrix.type;
        n = matrix.n() / k;
        ia.assign(1, base);
        ja.clear();
        a.clear();
        for (i64 row = 0; row < n; ++row) {
            std::map<i64, Numbers> blocks;
            for (i64 i = 0; i < k; ++i)
                for (const auto& [j, value] : matrix.rows[row * k + i])
                    if (j / k >= row || !passes_triangle(matrix.type))
                        blocks.try_emplace(j / k, k * k).first->second[base ? i + j % k * k : j % k + i * k] = value;
            for (const auto& [column, values] : blocks) {
                ja.push_back(column + base);
                a.insert(a.end(), values.begin(), values.end());
            }
            ia.push_back(i64(ja.size()) + base);
        }
    }

    // Sets b and nrhs, and an x full of NaN.
    void pass(const Numbers& right_sides)
    {
        b = right_sides;
        nrhs = n > 0 ? i64(b.size()) / (n * std::max<i64>(iparm[VOK_PDS_BLOCKS], 1)) : 0;
        x.assign(b.size(), nan_value<Number>());
    }

    // Returns the error.
    i64 call(i64 phase)
    {
        if (wide) return single() ? call<float>(vok_pds_vavoviv, phase) : call<double>(vok_pds_vavoviv, phase);
        return single() ? call<float>(vok_pds_lp64_vavoviv, phase) : call<double>(vok_pds_lp64_vavoviv, phase);
    }

    // The records behind pt.
    template <class T, class I> solver::Problem<T, I>& state() { return *static_cast<solver::Problem<T, I>*>(pt[0]); }
    template <class I> solver::Analysis<I>& handle() { return *static_cast<solver::Analysis<I>*>(pt[0]); }

protected:
    template <class R, class I, class... Rest> i64 call(void (*entry)(void**, const I*, Rest...), i64 phase)
    {
        const size_t parts = has_complex_values(int(mtype)) ? 2 : 1;
        const auto packed = [&](const Numbers& values) {
            std::vector<R> reals(parts * values.size());
            for (size_t i = 0; i < reals.size(); ++i)
                reals[i] = R(i % parts ? values[i / 2].imag() : values[i / parts].real());
            return reals;
        };
        const auto unpack = [&](const std::vector<R>& reals, Numbers& values) {
            for (size_t i = 0; i < values.size(); ++i)
                values[i] = {reals[parts * i], parts == 2 ? reals[2 * i + 1] : 0};
        };
        const auto narrow = [](const std::vector<i64>& numbers) {
            return std::vector<I>(numbers.begin(), numbers.end());
        };
        const std::vector<I> s = narrow({maxfct, mnum, mtype, phase, n, nrhs, msglvl});
        std::vector<I> parameters = narrow(iparm);
        std::vector<R> own_b = packed(b), own_x = packed(x);
        I error = 99;
        entry(pt, &s[0], &s[1], &s[2], &s[3], &s[4], packed(a).data(), narrow(ia).data(), narrow(ja).data(),
              narrow(perm).data(), &s[5], parameters.data(), &s[6], own_b.data(), own_x.data(), &error);
        iparm.assign(parameters.begin(), parameters.end());
        unpack(own_b, b);
        unpack(own_x, x);
        return error;
    }
};

}  // namespace vok::test
