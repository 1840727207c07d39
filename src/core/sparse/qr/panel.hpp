// Householder panels of a front. Fronts lie by rows: rows are what comes in and goes out, and the short reflectors of
// a staircase still fill the vector registers.
//
// A panel's reflectors, I - tau v v' for each column, make up Q = I - V T V'. Column j of T has tau on the diagonal,
// and above it -tau T V' v with the T and V of the columns before. They are kept as one block by rows: V below its
// diagonal of ones, and T from the diagonal up.
#pragma once

#include <vok/core_blas.h>

#include <bit>
#include <cstring>

#include "common/function_ref.hpp"
#include "core/lapack/eigen_bulge.hpp"
#include "core/sparse/qr/dependence.hpp"
#include "core/sparse/qr/layout.hpp"

namespace vok::sparse::qr {

constexpr i64 widest_strip = 4 * strip_unit;
static_assert(pivot_panel <= widest_strip && contribution_panel <= widest_strip);

// Matrix products pay from this size of a panel and of what it updates, unless the staircase leaves most of V zero.
constexpr i64 least_blocked_width = 8, least_blocked_columns = 24;

// A higher panel is factored in a copy: its rows lie too far apart for the caches, and each reflector visits them all.
// But a narrow front has hardly more than the panel.
constexpr i64 highest_in_place = 2048;
constexpr bool needs_copy(i64 rows, i64 columns) { return rows > highest_in_place && columns > widest_strip; }

// Free threads help to update a front, in pieces of so many columns.
constexpr i64 piece_of_update = 64;
using Helpers = FunctionRef<void(i64 pieces, FunctionRef<void(i64 piece)> body)>;

// A column can have millions of rows, and one accumulator for all of them loses most digits of single precision. So
// only so many terms, or rows of a matrix product, are added in one go, and longer sums are those of their halves.
constexpr i64 longest_run = 128, longest_product = 384;

// Stands apart so that short sums, by far the most, need no call.
template <class Sum> [[gnu::noinline]] auto sum_of_halves(i64 first, i64 end, Sum sum) -> decltype(sum(first, end));

// sum(first, end) adds up a short range.
template <class Sum> auto sum_by_halves(i64 first, i64 end, Sum sum)
{
    return end - first <= longest_run ? sum(first, end) : sum_of_halves(first, end, sum);
}

template <class Sum> auto sum_of_halves(i64 first, i64 end, Sum sum) -> decltype(sum(first, end))
{
    const i64 middle = first + (end - first) / 2;
    return sum_by_halves(first, middle, sum) + sum_by_halves(middle, end, sum);
}

template <class T> T sum_of_products(i64 first, i64 end, const T* x, const T* y)
{
    return sum_by_halves(first, end, [=](i64 from, i64 to) {
        return core::dot(to - from, core::Turned<T>{x + from, nullptr}, y + from);
    });
}

// So many numbers of a row, in registers.
template <class T, i64 width> class Strip {
public:
    Strip() = default;
    explicit Strip(const T* row) { std::memcpy(parts_, row, sizeof parts_); }

    void write(T* row) const { std::memcpy(row, parts_, sizeof parts_); }

    void add(T factor, const T* row)
    {
        for (i64 k = 0; k < count; ++k) parts_[k] += factor * load(row + k * lanes);
    }

    friend Strip operator+(Strip a, const Strip& b)
    {
        for (i64 k = 0; k < count; ++k) a.parts_[k] += b.parts_[k];
        return a;
    }

    void subtract_from(T* row, T factor) const
    {
        for (i64 k = 0; k < count; ++k) {
            const Lanes difference = load(row + k * lanes) - factor * parts_[k];
            std::memcpy(row + k * lanes, &difference, sizeof difference);
        }
    }

    T dot(const T* row) const
    {
        Lanes products = {};
        for (i64 k = 0; k < count; ++k) products += load(row + k * lanes) * parts_[k];
        T sum = 0;
        for (i64 i = 0; i < lanes; ++i) sum += products[i];
        return sum;
    }

private:
    typedef T Lanes __attribute__((vector_size(32)));
    static constexpr i64 lanes = 32 / sizeof(T), count = width / lanes;

    static Lanes load(const T* from)
    {
        Lanes loaded;
        std::memcpy(&loaded, from, sizeof loaded);
        return loaded;
    }

    Lanes parts_[count] = {};
};

constexpr i64 strip_for(i64 columns) { return std::min(ceil_div(columns, strip_unit) * strip_unit, widest_strip); }

// Calls body<strip_for(columns)>().
template <class Body> auto with_strip(i64 columns, const Body& body)
{
    if (columns <= strip_unit) return body.template operator()<strip_unit>();
    if (columns <= 2 * strip_unit) return body.template operator()<2 * strip_unit>();
    if (columns <= 3 * strip_unit) return body.template operator()<3 * strip_unit>();
    return body.template operator()<widest_strip>();
}

// The products of V with so many columns of a front: once for all rows, and once for each time that they are halved.
constexpr i64 products_with(i64 rows, i64 columns)
{
    const i64 halvings = std::bit_width(size_t(std::max<i64>(rows - 1, 0) / longest_product));
    return (1 + halvings) * widest_strip * columns;
}

// The numbers that a PanelStep works in: a reflector beside the copy of a strip, or products.
constexpr i64 panel_work(i64 rows, i64 columns)
{
    return std::max(rows * (needs_copy(rows, columns) ? 1 + widest_strip : 1), products_with(rows, columns));
}

// Factors one panel of a front and updates the columns behind it.
template <class T> class PanelStep {
public:
    PanelStep(T* front, i64 columns, i64 pitch, const i64* stair, T* work)
        : front_(front), columns_(columns), pitch_(pitch), stair_(stair), work_(work)
    {
    }

    // Returns how many columns got a reflector: the panel closes before one that depends on others, if `dependence`
    // isn't null. `kept` gets the block.
    i64 run(const Panel& planned, const Dependence<T>* dependence, T* kept, Helpers helpers)
    {
        const i64 live = with_strip(planned.width, [&]<i64 width> { return factor<width>(planned, dependence); });
        if (live == 0) return 0;
        const Panel panel(planned.column, planned.row, live, stair_);
        for (i64 i = 0; i < panel.height; ++i) std::copy_n(corner(panel) + i * pitch_, live, kept + i * live);

        const i64 behind = panel.column + strip_for(planned.width);
        if (products_pay(panel, columns_ - behind))
            update_by_products(panel, behind, kept, helpers);
        else
            for (i64 j = behind; j < columns_; j += widest_strip)
                with_strip(columns_ - j, [&]<i64 width> { update_strip<width>(panel, j); });

        if (dependence)
            for (i64 j = 0; j < live; ++j) {
                const i64 pivot = panel.column + j;
                dependence->eliminate(pivot, corner(panel) + j * pitch_ + j, behind - pivot, columns_ - pivot);
            }

        for (i64 i = 0; i < live; ++i)
            for (i64 j = i; j < live; ++j) kept[i * live + j] = t_[j][i];
        return live;
    }

private:
    T* corner(const Panel& panel) const { return front_ + panel.row * pitch_ + panel.column; }
    i64 length(const Panel& panel, i64 j) const { return std::max<i64>(stair_[panel.column + j] - panel.row - j, 1); }

    template <i64 width> i64 factor(const Panel& panel, const Dependence<T>* dependence)
    {
        if (!needs_copy(panel.height, columns_)) return factor_strip<width>(panel, dependence, corner(panel), pitch_);
        T* const copy = work_ + panel.height;
        for (i64 i = 0; i < panel.height; ++i) std::copy_n(corner(panel) + i * pitch_, width, copy + i * width);
        const i64 live = factor_strip<width>(panel, dependence, copy, width);
        for (i64 i = 0; i < panel.height; ++i) std::copy_n(copy + i * width, width, corner(panel) + i * pitch_);
        return live;
    }

    // Each reflector meets the whole strip C: v' C has V' v for T on its left, and on its right what the update
    // C - tau v (v' C) needs.
    template <i64 width> i64 factor_strip(const Panel& panel, const Dependence<T>* dependence, T* strip, i64 step)
    {
        const i64 columns = std::min(width, columns_ - panel.column);
        T* const v = work_;
        for (i64 j = 0; j < panel.width; ++j) {
            T* const rows = strip + j * step;
            const i64 size = length(panel, j);
            for (i64 i = 0; i < size; ++i) v[i] = rows[i * step + j];
            T diagonal = std::exchange(v[0], 1);
            const T tau = size > 1 ? core::make_reflector(size, diagonal, v + 1, sum_of_products(1, size, v, v)) : 0;
            if (dependence && dependence->hides(panel.column + j, diagonal)) return j;

            const auto sum = sum_by_halves(0, size, [=](i64 first, i64 end) {
                Strip<T, width> part;
                for (i64 i = first; i < end; ++i) part.add(v[i], rows + i * step);
                return part;
            });
            T products[width], right[width];
            sum.write(products);
#pragma omp simd
            for (int k = 0; k < int(width); ++k) right[k] = k > int(j) ? products[k] : 0;
            const Strip<T, width> update(right);
            for (i64 i = 0; i < size; ++i) {
                const T entry = v[i];
                update.subtract_from(rows + i * step, tau * entry);
                rows[i * step + j] = entry;
            }
            rows[j] = diagonal;
            if (dependence) dependence->eliminate(panel.column + j, rows + j, 1, columns - j);

            Strip<T, width> column;
            for (i64 k = 0; k < j; ++k) column.add(-tau * products[k], t_[k]);
            column.write(t_[j]);
            t_[j][j] = tau;
        }
        return panel.width;
    }

    bool products_pay(const Panel& panel, i64 count) const
    {
        if (panel.width < least_blocked_width || count < least_blocked_columns) return false;
        return length(panel, 0) + length(panel, panel.width - 1) > panel.height;
    }

    // C := C - tau v (v' C) for one reflector after the other.
    template <i64 width> void update_strip(const Panel& panel, i64 first) const
    {
        const i64 step = pitch_;
        for (i64 j = 0; j < panel.width; ++j) {
            const T* const v = corner(panel) + j * step + j;
            T* const rows = front_ + (panel.row + j) * step + first;
            const i64 size = length(panel, j);
            const T tau = t_[j][j];
            auto sum = sum_by_halves(1, size, [=](i64 first, i64 end) {
                Strip<T, width> part;
                for (i64 i = first; i < end; ++i) part.add(v[i * step], rows + i * step);
                return part;
            });
            sum.add(1, rows);
            sum.subtract_from(rows, tau);
            for (i64 i = 1; i < size; ++i) sum.subtract_from(rows + i * step, tau * v[i * step]);
        }
    }

    // products := C' V by halves of the rows. What the second halves give stands behind it.
    void multiply(i64 rows, i64 k, const T* c, i64 count, const T* v, T* products) const
    {
        if (rows <= longest_product)
            return core::gemm('N', 'T', count, k, rows, T(1), c, pitch_, v, k, T(0), products, count);
        const i64 half = rows / 2;
        T* const second = products + count * k;
        multiply(half, k, c, count, v, products);
        multiply(rows - half, k, c + half * pitch_, count, v + half * k, second);
        for (i64 i = 0; i < count * k; ++i) products[i] += second[i];
    }

    // C := Q' C = C - V T' V' C. To the kernels, which go by columns, C and V are their transposes.
    void update_by_products(const Panel& panel, i64 first, T* v, Helpers helpers) const
    {
        const i64 k = panel.width;
        for (i64 i = 0; i < k; ++i) {
            std::fill(v + i * k + i, v + (i + 1) * k, T(0));
            v[i * k + i] = 1;
        }
        helpers(ceil_div(columns_ - first, piece_of_update), [&](i64 piece) {
            const i64 from = first + piece * piece_of_update, count = std::min(columns_ - from, piece_of_update);
            T* const c = front_ + panel.row * pitch_ + from;
            T* const products = work_ + products_with(panel.height, from - first);
            multiply(panel.height, k, c, count, v, products);
            core::trmm('R', 'U', 'N', 'N', count, k, T(1), t_[0], widest_strip, products, count);
            core::gemm('N', 'N', count, panel.height, k, T(-1), products, count, v, k, T(1), c, pitch_);
        });
    }

    T* const front_;
    const i64 columns_, pitch_;
    const i64* const stair_;
    T* const work_;
    alignas(64) T t_[widest_strip][widest_strip];  // by columns
};

// y := Q' y = y - V T' V' y for a kept block, or Q y = y - V T V' y; y has the front's rows.
template <class T> void apply_panel(const Panel& panel, const T* kept, T* y, bool transposed = true)
{
    y += panel.row;
    with_strip(panel.width, [&]<i64 width> {
        const i64 k = panel.width, height = panel.height;
        // Strips serve the rows below V's diagonal, but for the last ones, where they would read past the block.
        const i64 end = std::max(k, height - ceil_div(width - k, k));
        const auto for_other_rows = [&](const auto& body) {
            for (i64 i = 0; i < k; ++i) body(i, i);
            for (i64 i = end; i < height; ++i) body(i, k);
        };
        const auto sum = sum_by_halves(k, end, [=](i64 first, i64 last) {
            Strip<T, width> part;
            for (i64 i = first; i < last; ++i) part.add(y[i], kept + i * k);
            return part;
        });
        T products[width], weights[width] = {};
        sum.write(products);
        for_other_rows([&](i64 i, i64 size) {
            for (i64 j = 0; j < size; ++j) products[j] += kept[i * k + j] * y[i];
        });
        for (i64 i = 0; i < k; ++i) products[i] += y[i];
        for (i64 i = 0; i < k; ++i)
            for (i64 j = i; j < k; ++j)
                if (transposed)
                    weights[j] += kept[i * k + j] * products[i];
                else
                    weights[i] += kept[i * k + j] * products[j];

        const Strip<T, width> strip(weights);
        for_other_rows([&](i64 i, i64 size) {
            T product = 0;
            for (i64 j = 0; j < size; ++j) product += kept[i * k + j] * weights[j];
            y[i] -= product;
        });
        for (i64 i = 0; i < k; ++i) y[i] -= weights[i];
        for (i64 i = k; i < end; ++i) y[i] -= strip.dot(kept + i * k);
    });
}

}  // namespace vok::sparse::qr
