// Rows of the plain product C = alpha A B + beta C with a matrix in compressed rows or rows of blocks: the product
// that is asked for most, and the one that threads can share.
#pragma once

#include "core/sparse/product.hpp"
#include "core/sparse/register_packs.hpp"

namespace vok::core::sparse {

// The dense side of a product, with n columns.
template <class T> struct Operands {
    bool by_rows;
    i64 n;
    T alpha;
    const T* b;
    i64 ldb;
    T beta;
    T* c;
    i64 ldc;

    bool are_vectors() const { return n == 1 && (!by_rows || (ldb == 1 && ldc == 1)); }
    i64 row_step() const { return by_rows ? ldc : 1; }
};

template <class T> Operands<T> vectors(T alpha, const T* x, T beta, T* y)
{
    return {false, 1, alpha, x, 0, beta, y, 0};
}

// Rows that are multiplied with all groups of columns in turn, while their entries are in the cache.
constexpr i64 rows_at_once = 128;

template <class T, class I> void multiply_vector(const Csr<T, I> a, i64 first, i64 last, const Operands<T> to)
{
    // Aligned, because rows of one entry take half as long again where this loop happens to lie badly.
    const auto each_row = [&](const auto& update) __attribute__((aligned(64)))
    {
        for (i64 row = first; row < last; ++row) update(to.c[row - first], times(to.alpha, a.times_vector(row, to.b)));
    };
    if (to.beta == T(0))
        each_row([](T& entry, T sum) { entry = sum; });
    else
        each_row([&](T& entry, T sum) { entry = updated(sum, to.beta, entry); });
}

// The sums of a row of C in `count` packs of `width` numbers. The last pack ends with the columns, and may overlap
// the one before it.
template <class T, int width, int count> class RowSums {
public:
    explicit RowSums(i64 columns) : last_(columns - width) {}

    void add(T value, const T* b_row)
    {
#pragma GCC unroll 4
        for (int k = 0; k < count; ++k) {
            RegisterPack<T, width> b;
            b.load(b_row + place(k));
            sums_[k].add_product(value, b);
        }
    }

    void add(const RowSums& other)
    {
#pragma GCC unroll 4
        for (int k = 0; k < count; ++k) sums_[k].add(other.sums_[k]);
    }

    void update(T alpha, T beta, T* c_row) const
    {
        RegisterPack<T, width> results[count];
#pragma GCC unroll 4
        for (int k = 0; k < count; ++k) {
            results[k].add_product(alpha, sums_[k]);
            if (beta == T(0)) continue;
            RegisterPack<T, width> old;
            old.load(c_row + place(k));
            results[k].add_product(beta, old);
        }
#pragma GCC unroll 4
        for (int k = 0; k < count; ++k) results[k].store(c_row + place(k));
    }

private:
    i64 place(int k) const { return k > 0 && k == count - 1 ? last_ : k * width; }

    i64 last_;
    RegisterPack<T, width> sums_[count];
};

// The rows that one line of a view stands for: 1, or the order of its blocks.
template <class View> i64 line_height(const View& a)
{
    if constexpr (is_bsr<View>) return a.block;
    return 1;
}

// Whether neighbouring lines mostly end far apart in B, so that the processor can't foresee what they take from it.
template <class View> bool lines_jump(const View& a, i64 first, i64 last)
{
    constexpr i64 near = 64;
    i64 far = 0, seen = 0;
    for (i64 line = first + 1; line < last; ++line) {
        if (a.begin(line - 1) >= a.end(line - 1) || a.begin(line) >= a.end(line)) continue;
        const i64 distance = i64(a.indices[a.end(line) - 1]) - a.indices[a.end(line - 1) - 1];
        far += std::abs(distance) * line_height(a) > near;
        ++seen;
    }
    return 2 * far > seen;
}

template <int width, int count, class T, class I>
void multiply_group(const Csr<T, I> a, i64 first, i64 last, const Operands<T> to)
{
    constexpr i64 entries_ahead = 512, rows_of_b_ahead = 32, line = 64 / sizeof(T);
    const T* const b = to.b - a.base * to.ldb;
    // Indices may be read as far as some row has entries.
    const i64 final_row = a.rows - 1;
    const i64 foreseen = lines_jump(a, first, std::min(last, first + 5)) && a.begin(final_row) < a.end(final_row)
                             ? a.end(final_row) - rows_of_b_ahead
                             : 0;
    for (i64 row = first; row < last; ++row) {
        RowSums<T, width, count> sums(to.n), others(to.n);  // two, so that neighbours don't wait for each other
        i64 p = a.begin(row);
        const i64 end = a.end(row);
        for (i64 q = p; q < end; q += line) {
            __builtin_prefetch(a.values + q + entries_ahead);
            __builtin_prefetch(a.indices + q + entries_ahead);
        }
        // In a band, the rows of B behind the outermost ones are the next to come from afar.
        if (p < end && foreseen == 0)
            for (const i64 outermost : {p, end - 1})
                for (i64 k = 0; k < width * count; k += line)
                    __builtin_prefetch(b + (a.indices[outermost] + rows_of_b_ahead / count) * to.ldb + k);
        if (end <= foreseen)
            for (; p < end; ++p) {
                const T* const coming = b + a.indices[p + rows_of_b_ahead] * to.ldb;
                for (i64 k = 0; k < width * count; k += line) __builtin_prefetch(coming + k);
                __builtin_prefetch(coming + to.n - 1);
                sums.add(a.values[p], b + a.indices[p] * to.ldb);
            }
        for (; p + 2 <= end; p += 2) {
            sums.add(a.values[p], b + a.indices[p] * to.ldb);
            others.add(a.values[p + 1], b + a.indices[p + 1] * to.ldb);
        }
        if (p < end) sums.add(a.values[p], b + a.indices[p] * to.ldb);
        sums.add(others);
        sums.update(to.alpha, to.beta, to.c + (row - first) * to.ldc);
    }
}

// Takes the widest packs that the group's columns fill, and as few as cover them.
template <int width, int most, class T, class I>
void multiply_in_packs(const Csr<T, I>& a, i64 first, i64 last, const Operands<T>& to)
{
    if constexpr (width > 1)
        if (to.n < width) return multiply_in_packs < width / 2, width == 2 ? 1 : 2 > (a, first, last, to);
    [&]<int... fewer>(std::integer_sequence<int, fewer...>)
    {
        const i64 count = (to.n + width - 1) / width;
        ((count == fewer + 1 ? multiply_group<width, fewer + 1>(a, first, last, to) : void()), ...);
    }
    (std::make_integer_sequence<int, most>());
}

// B and C by rows: the vectors run along their rows.
template <class T, class I> void multiply_along_rows(const Csr<T, I>& a, i64 first, i64 last, const Operands<T>& to)
{
    with_widest_vectors([&](auto bytes) {
        constexpr int width = bytes() / sizeof(T), packs = 4;
        for (i64 column = 0; column < to.n; column += packs * width) {
            Operands<T> group = to;
            group.n = std::min<i64>(to.n - column, packs * width);
            group.b += column;
            group.c += column;
            multiply_in_packs<width, packs>(a, first, last, group);
        }
    });
}

template <class T, class I> void multiply_down_columns(const Csr<T, I>& a, i64 first, i64 last, const Operands<T>& to)
{
    const ByColumns<const T> b{to.b, to.ldb};
    const ByColumns<T> c{to.c - first, to.ldc};
    in_column_groups(to.n, [&](i64 column, auto width) {
        if constexpr (width() == 1 && !is_complex<T>)
            multiply_vector(a, first, last, vectors(to.alpha, &b(0, column), to.beta, &c(first, column)));
        else
            multiply_lines<Way::gather, false, width()>(a, Form(), first, last, to.alpha, b, to.beta, c, column);
    });
}

template <class T, class I> void multiply_along_rows(const Bsr<T, I>& a, i64 first, i64 last, const Operands<T>& to)
{
    const Strided<T> c{to.c - first * a.block * to.ldc, to.ldc, 1};
    gather_block_rows(
        AlongRows<T, I>({.a = a, .x = {to.b, to.ldb, 1}, .y = c, .n = to.n, .alpha = to.alpha, .beta = to.beta}), first,
        last);
}

template <class T, class I> void multiply_down_columns(const Bsr<T, I>& a, i64 first, i64 last, const Operands<T>& to)
{
    scale((last - first) * a.block, to.n, to.beta, ByColumns<T>{to.c, to.ldc});
    in_column_groups(to.n, [&](i64 column, i64 width) {
        add_block_product<T>(a, Form(), first, last, to.alpha, {to.b + column * to.ldb, 1, to.ldb},
                             {to.c + column * to.ldc - first * a.block, 1, to.ldc}, width);
    });
}

// The rows, or rows of blocks, from `first` up to `last`. C starts with the first of them.
template <class View, class T> void multiply_rows(const View& a, i64 first, i64 last, Operands<T> to)
{
    const i64 step = std::max<i64>(rows_at_once / line_height(a), 1);
    for (i64 top = first; top < last; top += step) {
        if (to.by_rows && !to.are_vectors())
            multiply_along_rows(a, top, std::min(top + step, last), to);
        else
            multiply_down_columns(a, top, std::min(top + step, last), to);
        to.c += step * line_height(a) * to.row_step();
    }
}

}  // namespace vok::core::sparse
