// The factorization of a panel, and the table of all kernels for one kind of vector register.
#pragma once

#include "core/solver/kernels/diagonal_block.hpp"
#include "core/solver/kernels/tiles.hpp"

namespace vok::solver {

// Factors a panel in two stages and gathers the kernels for four value types into one table of
// function pointers. The diagonal block comes first: its triangles, D and pivots stay in the
// panel, where finish_rows reads them to make the rows below, one slice at a time. The block must
// therefore be finished, without a failed pivot, before any slice. The unnamed namespace gives
// each source file that includes this its own code, for its own vectors.
extern const AllPanelKernels wide_panel_kernels;  // for processors with vectors of 64 bytes

namespace {

// Cholesky's method goes through a diagonal block in steps of so many columns.
constexpr i64 cholesky_step = 16;

template <class T, class Lanes> class PanelFactorization {
    using Tiled = Tiles<T, Lanes>;

public:
    static constexpr PanelKernels<T> table() { return {scratch_size, subtract, factor_diagonal_block, finish_rows}; }

private:
    // Behind that of the tiles lies a copy of the diagonal block. A vector's worth lets all start at a whole one.
    static i64 scratch_size(i64 width) { return Tiled::scratch_size(width) + width * width + 64 / sizeof(T); }
    // Steps up to a multiple of 64 bytes: doubles that start 16 bytes past one move on by 48 / 8 =
    // 6. At most 7 are skipped, within the 8 that scratch_size adds, and aligning twice changes
    // nothing.
    static T* aligned(T* scratch) { return scratch + -reinterpret_cast<uintptr_t>(scratch) % 64 / sizeof(T); }

    static void subtract(const PanelProduct<T>& product, T* scratch) { Tiled::subtract(product, aligned(scratch)); }

    static i64 factor_diagonal_block(Kind kind, const DensePanel<T>& a, SmallPivots<Real<T>> small, PivotCounts& counts,
                                     T* scratch)
    {
        DiagonalBlock<T> block(kind, a, small, counts);
        if (kind.has_upper()) return block.lu(kind.method == Method::complete_pivots);
        if (kind.method == Method::bunch_kaufman) return block.bunch_kaufman();
        if (kind.method == Method::diagonal_pivots) return block.diagonal_pivots();

        // A width of 40 takes steps of 16, 16 and 8, which leave 24, 8 and 0 rows to solve and
        // update.
        for (i64 j = 0; j < a.width; j += cholesky_step) {
            const i64 end = std::min(j + cholesky_step, a.width), rest = a.width - end;
            if (const i64 failed = block.cholesky(j, end)) return failed;
            if (rest == 0) break;
            T* const below = &a(end, j);
            // The solve applies B^-T, so conjugating L makes it the L^-H that Cholesky needs.
            Tiled::solve(rest, end - j, {&a(j, j), 1, a.height, true, false}, below, a.height, aligned(scratch));
            PanelProduct<T> update{rest, rest, end - j, below, a.height, below, a.height, &a(end, end), a.height};
            update.hermitian = true;
            // Only the lower triangle counts, so tiles wholly above the diagonal are skipped.
            update.band = 0;
            subtract(update, scratch);
        }
        return 0;
    }

    static void finish_rows(Kind kind, const DensePanel<T>& a, i64 first, i64 count, T* scratch)
    {
        if (count < 1) return;
        scratch = aligned(scratch);
        const i64 n = a.width, ld = a.height;
        T* const l21 = &a(n + first, 0);
        if (kind.method == Method::cholesky)
            return Tiled::solve(count, n, {a.lower, 1, ld, true, false}, l21, ld, scratch);
        if (kind.has_upper()) {
            // The columns must follow the block's column swaps before they meet U11, which the
            // exchanged steps below present as a lower triangle.
            if (kind.method == Method::complete_pivots) swap_columns(a.piv2, count, n, l21, ld);
            Tiled::solve(count, n, {a.lower, ld, 1, false, false}, l21, ld, scratch);
            // U12 is stored transposed, so the block's row swaps are column swaps here.
            swap_columns(a.piv, count, n, a.upper + first, ld - n);
            return Tiled::solve(count, n, {a.lower, 1, ld, false, true}, a.upper + first, ld - n, scratch);
        }
        typename Tiled::Triangle l11{a.lower, 1, ld, kind.hermitian, true};
        // Bunch-Kaufman swaps rows only from the current column on, so earlier columns of L still
        // lack the later swaps. Diagonal pivoting swaps whole rows and needs no copy.
        if (kind.method == Method::bunch_kaufman) {
            T* const copy = scratch + Tiled::scratch_size(n);
            copy_as_triangle(a, copy);
            l11.values = copy;
            l11.depth_step = n;
        }
        swap_columns(a.piv, count, n, l21, ld);
        Tiled::solve(count, n, l11, l21, ld, scratch);
        divide_by_d(a, kind.hermitian, count, l21);
    }

    static void swap_columns(PivotList piv, i64 m, i64 n, T* x, i64 ld)
    {
        for (i64 j = 0; j < n; ++j) {
            // Both entries of a 2x2 pivot name the partner of its second column: with -4, -4 at
            // columns 0 and 1, columns 1 and 3 are swapped, once.
            const i64 other = std::abs(piv[j]) - 1;
            if (piv[j] < 0) ++j;
            if (other != j) std::swap_ranges(x + j * ld, x + j * ld + m, x + other * ld);
        }
    }

    // The unit triangle that a Bunch-Kaufman block is once all its swaps are done first.
    static void copy_as_triangle(const DensePanel<T>& a, T* l)
    {
        const i64 n = a.width;
        for (i64 k = 0; k < n;) {
            const i64 end = k + (a.piv[k] < 0 ? 2 : 1), p = std::abs(a.piv[k]) - 1;
            for (i64 j = 0; p != end - 1 && j < k; ++j) std::swap(l[end - 1 + j * n], l[p + j * n]);
            // In a 2x2 block this corner belongs to D, not L. In a 1x1 block it is the diagonal,
            // which a unit solve takes as 1 anyway.
            l[end - 1 + k * n] = 0;
            for (; k < end; ++k) std::copy(&a(end, k), &a(n, k), l + end + k * n);
        }
    }

    static void divide_by_d(const DensePanel<T>& a, bool hermitian, i64 m, T* rows)
    {
        // The solve left L21 D in these rows.
        for (i64 j = 0; j < a.width; ++j) {
            T* const x = rows + j * a.height;
            if (a.piv[j] < 0) {
                const PairInverse<T> inverse(a(j, j), a(j + 1, j), a(j + 1, j + 1), hermitian);
                for (i64 i = 0; i < m; ++i) inverse.apply(x[i], x[i + a.height]);
                ++j;
            } else {
                const T inverse = T(1) / a(j, j);
                for (i64 i = 0; i < m; ++i) x[i] = product(x[i], inverse);
            }
        }
    }
};

template <template <class> class Lanes> constexpr AllPanelKernels kernel_table()
{
    return {PanelFactorization<float, Lanes<float>>::table(), PanelFactorization<double, Lanes<double>>::table(),
            PanelFactorization<std::complex<float>, Lanes<float>>::table(),
            PanelFactorization<std::complex<double>, Lanes<double>>::table()};
}

}  // namespace
}  // namespace vok::solver
