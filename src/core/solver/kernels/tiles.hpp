// Products and triangular solves on tiles of rows that stay in registers. A product is subtracted straight into the
// scattered rows of its target, so the BLAS's buffer, its packing of small operands and a pass over the result are
// saved. Complex values go through the real multiplication: A (Re B) + i A (Im B), with A's parts as rows.
//
// `Lanes` is a kind of vector register: see narrow.cpp.
#pragma once

#include "common/vectors.hpp"
#include "core/solver/kernels/panel_kernels.hpp"

namespace vok::solver {
namespace {

// Operands are cut into blocks of this depth and width: a tile of A then stays in the first cache, B in the second.
constexpr i64 tile_block = 192;

template <class T, class Lanes> class Tiles {
    using R = Real<T>;
    using Vector = typename Lanes::Vector;

    static constexpr int parts = sizeof(T) / sizeof(R);
    static constexpr int lanes = sizeof(Vector) / sizeof(T);  // values in a vector
    static constexpr int tall = 3;                            // vectors down a tile
    static constexpr int strip = Lanes::columns / parts;      // columns across it
    static constexpr int tile_rows = tall * lanes;

    // With more strips than this, a tile of A is worth a copy that lies in one piece.
    static constexpr i64 strips_without_copy = 2;

    // So few rows of so narrow a triangular solve aren't worth packing the triangle.
    static constexpr i64 few_rows = 2, narrow = 8;

    // From this depth on, a multiplication lasts long enough to fetch its target meanwhile.
    static constexpr i64 prefetch_from = 16;

public:
    static i64 scratch_size(i64 width)
    {
        const i64 block = std::min(width, tile_block);
        return (whole_vectors(block) + tile_rows) * (block + 1);  // one more step of depth keeps a 2x2 pivot whole
    }

    static void subtract(const PanelProduct<T>& p, T* scratch)
    {
        for (i64 j = 0; j < p.n; j += tile_block) {
            const i64 n = std::min(tile_block, p.n - j);
            for (i64 l = 0, depth; l < p.depth; l += depth) {
                depth = block_depth(p, l);
                pack(p, j, n, l, depth, scratch);
                subtract_block(p, j, n, p.a + l * p.lda, depth, scratch, scratch + whole_vectors(n) * depth);
            }
        }
    }

    // A lower triangle B, with B(j, l) at values[j * step + l * depth_step].
    struct Triangle {
        const T* values;
        i64 step, depth_step;
        bool conjugated, unit;

        T operator()(i64 j, i64 l) const
        {
            const T value = values[j * step + l * depth_step];
            return conjugated ? conjugate(value) : value;
        }
    };

    // X := X B^-T for X of m x n.
    static void solve(i64 m, i64 n, const Triangle& b, T* x, i64 ldx, T* scratch)
    {
        if (!is_complex<T> && m <= few_rows && n <= narrow) {
            for (i64 i = 0; i < m; ++i) solve_row(n, b, x + i, ldx);
            return;
        }
        for (i64 j = 0; j < n; j += tile_block) {
            const i64 width = std::min(tile_block, n - j);
            for (i64 l = 0; l < j; l += tile_block) {
                pack(b, j, width, l, tile_block, scratch);
                const PanelProduct<T> p{m, width, tile_block, x + l * ldx, ldx, nullptr, 0, x + j * ldx, ldx};
                subtract_block(p, 0, width, p.a, tile_block, scratch, scratch + whole_vectors(width) * tile_block);
            }
            pack(b, j, width, j, width, scratch);
            for_tiles(m, [&]<int vectors>(i64 i, i64 rows) {
                solve_tile<vectors>(rows, width, scratch, x + i + j * ldx, ldx, scratch + whole_vectors(width) * width);
            });
        }
    }

private:
    // One row of real values, with the same bits as solve_tile: the sums add up in the same order.
    static void solve_row(i64 n, const Triangle& b, T* x, i64 ldx)
    {
        for (i64 j = 0; j < n; ++j) {
            T sum = 0;
            for (i64 l = 0; l < j; ++l) sum += x[l * ldx] * b(j, l);
            x[j * ldx] = (x[j * ldx] - sum) * (b.unit ? T(1) : T(1) / b(j, j));
        }
    }

    static i64 whole_vectors(i64 n) { return (n + lanes - 1) / lanes * lanes; }

    static Vector load(const T* x) { return Lanes::load(reinterpret_cast<const R*>(x)); }
    static void store(T* x, Vector v) { Lanes::store(reinterpret_cast<R*>(x), v); }

    // Only the first `count` values are touched; a load has zeros behind them.
    static Vector load(const T* x, i64 count) { return Lanes::load(reinterpret_cast<const R*>(x), count * parts); }
    static void store(T* x, Vector v, i64 count) { Lanes::store(reinterpret_cast<R*>(x), v, count * parts); }

    static Vector conjugated(Vector v)
    {
        Vector signs;
        for (int i = 0; i < lanes * parts; ++i) signs[i] = i % 2 ? -1 : 1;
        return is_complex<T> ? v * signs : v;
    }
    static Vector times_i(Vector v) { return crossed(conjugated(v)); }
    static Vector times(Vector v, T factor)
    {
        if constexpr (is_complex<T>)
            return v * factor.real() + times_i(v) * factor.imag();
        else
            return v * factor;
    }

    // B is packed in groups of a vector's worth of its rows, one step of the depth after the other.
    static i64 packed_at(i64 j, i64 l, i64 depth) { return (j / lanes * depth + l) * lanes + j % lanes; }

    static i64 block_depth(const PanelProduct<T>& p, i64 first)
    {
        if (p.depth - first <= tile_block) return p.depth - first;
        i64 depth = 0;
        while (depth < tile_block) depth += p.d.pair_at(first + depth) ? 2 : 1;
        return depth;
    }

    // Packs n rows of B D^T from row j0 and step l0 on.
    static void pack(const PanelProduct<T>& p, i64 j0, i64 n, i64 l0, i64 depth, T* packed)
    {
        for (i64 j = 0; j < n; j += lanes, packed += depth * lanes) {
            const i64 count = std::min<i64>(lanes, n - j), ldb = p.ldb;
            const T* const b = p.b + j0 + j + l0 * ldb;
            const bool hermitian = p.hermitian;
            const auto column = [&](i64 l) {
                const Vector v = load(b + l * ldb, count);
                return hermitian ? conjugated(v) : v;
            };
            if (!p.d.values) {
                for (i64 l = 0; l < depth; ++l) store(packed + l * lanes, column(l));
                continue;
            }
            for (i64 l = 0; l < depth; ++l) {
                const T* const d = p.d.values + (l0 + l) * p.d.step;
                if (p.d.pair_at(l0 + l)) {
                    const Vector x = column(l), y = column(l + 1);
                    store(packed + l * lanes, times(x, d[0]) + times(y, hermitian ? conjugate(d[1]) : d[1]));
                    store(packed + ++l * lanes, times(x, d[1]) + times(y, d[p.d.step]));
                } else {
                    store(packed + l * lanes, times(column(l), d[0]));
                }
            }
        }
    }

    // The same for a triangle, whose diagonal is inverted. What lies above it is not read by the solve.
    static void pack(const Triangle& b, i64 j0, i64 n, i64 l0, i64 depth, T* packed)
    {
        for (i64 j = 0; j < n; j += lanes, packed += depth * lanes) {
            const i64 count = std::min<i64>(lanes, n - j), row = j0 + j;
            for (i64 l = 0; l < std::min(depth, row + count - l0); ++l) {
                const i64 diagonal = l0 + l - row;
                store(packed + l * lanes, Vector{});
                for (i64 i = std::max<i64>(0, diagonal + 1); i < count; ++i) packed[l * lanes + i] = b(row + i, l0 + l);
                if (diagonal >= 0) packed[l * lanes + diagonal] = b.unit ? T(1) : T(1) / b(l0 + l, l0 + l);
            }
        }
    }

    // Calls body<vectors>(first row, rows) for the tiles of m rows.
    template <class Body> static void for_tiles(i64 m, const Body& body)
    {
        for (i64 i = 0; i < m; i += tile_rows) {
            const i64 rows = std::min<i64>(tile_rows, m - i);
            if (rows > 2 * lanes)
                body.template operator()<3>(i, rows);
            else if (rows > lanes)
                body.template operator()<2>(i, rows);
            else
                body.template operator()<1>(i, rows);
        }
    }

    // The v-th vector of a tile's column, of which the last holds `last` values.
    template <int vectors> static Vector load_of_tile(const T* column, int v, i64 last)
    {
        return v + 1 < vectors ? load(column + v * lanes) : load(column + v * lanes, last);
    }

    // A tile of A, whose last vector holds `last` values.
    struct Tile {
        const T* values;
        i64 ld, last;
        // With each step of the depth, a cache line of the next tile is asked for. The processor can't guess them.
        const T* ahead = values;
        i64 ahead_ld = 0;
    };

    template <int vectors, int columns>
    static void multiply_columns(i64 depth, Tile a, const T* packed, Vector (*result)[vectors])
    {
        constexpr int lines_ahead = columns < strip ? vectors : 1;
        Vector sums[columns * parts][vectors] = {};
        const R* b = reinterpret_cast<const R*>(packed);
        for (i64 l = 0; l < depth; ++l, a.values += a.ld, a.ahead += a.ahead_ld, b += lanes * parts) {
            for (int v = 0; v < lines_ahead; ++v) __builtin_prefetch(a.ahead + v * lanes, 0, 2);
            Vector x[vectors];
            for (int v = 0; v < vectors; ++v) x[v] = load_of_tile<vectors>(a.values, v, a.last);
            for (int j = 0; j < columns * parts; ++j)
                for (int v = 0; v < vectors; ++v) sums[j][v] += x[v] * b[j];
        }
        for (int j = 0; j < columns; ++j)
            for (int v = 0; v < vectors; ++v)
                result[j][v] =
                    is_complex<T> ? sums[j * parts][v] + times_i(sums[j * parts + parts - 1][v]) : sums[j][v];
    }

    // result := a tile of A times the first `columns`, at least, of a strip of packed B.
    template <int vectors>
    static void multiply(i64 depth, const Tile& a, const T* b, i64 columns, Vector (*result)[vectors])
    {
        if (columns > strip / 2)
            multiply_columns<vectors, strip>(depth, a, b, result);
        else
            multiply_columns<vectors, strip / 2>(depth, a, b, result);
    }

    // Subtracts `count` values of each of some columns' sums, which belong to the rows from the i-th on.
    static void scatter(const PanelProduct<T>& p, i64 i, i64 count, T* const* targets, i64 columns, const Vector* sums,
                        i64 step)
    {
        const i32* const rows = p.rows ? p.rows + i : nullptr;
        if (!rows || rows[count - 1] - rows[0] == count - 1) {
            const i64 first = rows ? rows[0] - p.row_shift : i;
            for (i64 j = 0; j < columns; ++j)
                store(targets[j] + first, load(targets[j] + first, count) - sums[j * step], count);
            return;
        }
        const T* const values = reinterpret_cast<const T*>(sums);
        for (i64 k = 0; k < count; ++k) {
            const i64 row = rows[k] - p.row_shift;
            for (i64 j = 0; j < columns; ++j) targets[j][row] -= values[j * step * lanes + k];
        }
    }

    static void subtract_block(const PanelProduct<T>& p, i64 j0, i64 n, const T* a, i64 depth, const T* b, T* copy)
    {
        for_tiles(p.m, [&]<int vectors>(i64 i, i64 rows) {
            const i64 useful = std::min(n, i + rows + p.band - j0), last = rows - (vectors - 1) * lanes;
            Tile tile{a + i, p.lda, last};
            if (useful > strips_without_copy * strip) {
                for (i64 l = 0; l < depth; ++l)
                    for (int v = 0; v < vectors; ++v)
                        store(copy + (l * vectors + v) * lanes,
                              load_of_tile<vectors>(tile.values + l * tile.ld, v, last));
                tile = {copy, vectors * lanes, last};
            }
            for (i64 j = 0, v = 0; j < useful; j += strip, ++v) {
                const i64 columns = std::min<i64>(strip, useful - j);
                T* targets[strip];
                for (i64 k = 0; k < columns; ++k)
                    targets[k] = p.c + (p.columns ? p.columns[j0 + j + k] : j0 + j + k) * p.ldc;
                if (depth >= prefetch_from) prefetch_rows(p, i, rows, targets, columns);
                const bool more = v < tall && i + rows + v * lanes < p.m;
                tile.ahead = more ? a + std::min(i + rows + (v + 1) * lanes, p.m) - 1 : a;
                tile.ahead_ld = more ? p.lda : 0;

                Vector sums[strip][vectors];
                multiply<vectors>(depth, tile, b + packed_at(j, 0, depth), columns, sums);
                for (int v = 0; v < vectors; ++v)
                    scatter(p, i + v * lanes, v + 1 < vectors ? lanes : last, targets, columns, &sums[0][v], vectors);
            }
        });
    }

    // Inlined by force: the compiler drops a call that does nothing but prefetch.
    [[gnu::always_inline]] static void prefetch_rows(const PanelProduct<T>& p, i64 first, i64 count, T* const* targets,
                                                     i64 columns)
    {
        for (i64 i = first; i < first + count + lanes - 1; i += lanes) {
            const i64 k = std::min(i, first + count - 1), row = p.rows ? p.rows[k] - p.row_shift : k;
            for (i64 j = 0; j < columns; ++j) __builtin_prefetch(targets[j] + row, 1, 3);
        }
    }

    // `solved` takes the columns of the tile as they are done.
    template <int vectors> static void solve_tile(i64 rows, i64 n, const T* b, T* x, i64 ldx, T* solved)
    {
        constexpr i64 ld = vectors * lanes;
        const i64 last = rows - (vectors - 1) * lanes;
        for (i64 j0 = 0; j0 < n; j0 += strip) {
            const i64 columns = std::min<i64>(strip, n - j0);
            const T* const of_strip = b + packed_at(j0, 0, n);
            Vector sums[strip][vectors];
            for (i64 j = 0; j < columns; ++j)
                for (int v = 1; v <= tall; ++v) __builtin_prefetch(x + (j0 + j) * ldx + rows + v * lanes - 1, 1, 2);
            multiply<vectors>(j0, {solved, ld, lanes}, of_strip, columns, sums);
            for (i64 j = 0; j < columns; ++j) {
                const T* const b_column = of_strip + (j0 + j) * lanes;
                T* const column = x + (j0 + j) * ldx;
                Vector done[vectors];
                for (int v = 0; v < vectors; ++v) {
                    done[v] = times(load_of_tile<vectors>(column, v, last) - sums[j][v], b_column[j]);
                    store(solved + (j0 + j) * ld + v * lanes, done[v]);
                    store(column + v * lanes, done[v], v + 1 < vectors ? lanes : last);
                }
                for (i64 k = j + 1; k < columns; ++k)
                    for (int v = 0; v < vectors; ++v) sums[k][v] += times(done[v], b_column[k]);
            }
        }
    }
};

}  // namespace
}  // namespace vok::solver
