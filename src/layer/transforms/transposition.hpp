// Batches of scaled copies and sums of matrices. The threads share the values of the whole batch, so that
// a few large matrices are cut and many small ones are handed out together.
#pragma once

#include <vok/core_trans.h>
#include <vok/service.h>

#include <algorithm>
#include <ranges>
#include <tuple>

#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/spans.hpp"

namespace vok::trans {

// A piece moves this many bytes at least, about 50 µs of work.
constexpr i64 least_bytes = 1 << 18;
// Matrices are cut between multiples of this, so that no two pieces write to one cache line of a row.
constexpr i64 cut_unit = 64;

constexpr bool transposes(char trans) { return (trans & ~0x20) == 'T' || (trans & ~0x20) == 'C'; }

// A matrix as it is stored, seen through its letter: rows and columns are those of op(x).
template <class T> struct Operand {
    char ordering, trans;
    T* x;
    i64 ld, stride = 1;

    bool rows_adjoin() const { return ((ordering & ~0x20) == 'R') == transposes(trans); }
    T* at(i64 row, i64 column) const
    {
        return rows_adjoin() ? x + row * stride + column * ld : x + row * ld + column * stride;
    }
    Span span(i64 rows, i64 cols, bool written) const
    {
        return {reinterpret_cast<const char*>(x), reinterpret_cast<const char*>(at(rows - 1, cols - 1) + 1), written};
    }
};

// b = alpha * op(a), with b of rows x cols.
template <class T> struct Copy {
    i64 rows, cols;
    T alpha;
    Operand<const T> a;
    Operand<T> b;

    static constexpr i64 operands = 2;

    bool divisible() const { return true; }
    void run(i64 row, i64 column, i64 m, i64 n) const
    {
        if (transposes(a.trans)) std::swap(m, n);
        core::omatcopy2_seq(a.ordering, a.trans, m, n, alpha, a.at(row, column), a.ld, a.stride, b.at(row, column),
                            b.ld, b.stride);
    }
    void store_spans(Span* spans) const
    {
        spans[0] = a.span(rows, cols, false);
        spans[1] = b.span(rows, cols, true);
    }
};

// c = alpha * op(a) + beta * op(b).
template <class T> struct Sum {
    i64 rows, cols;
    T alpha, beta;
    Operand<const T> a, b;
    Operand<T> c;

    static constexpr i64 operands = 3;

    bool divisible() const { return true; }
    void run(i64 row, i64 column, i64 m, i64 n) const
    {
        core::omatadd_seq(a.ordering, a.trans, b.trans, m, n, alpha, a.at(row, column), a.ld, beta, b.at(row, column),
                          b.ld, c.at(row, column), c.ld);
    }
    void store_spans(Span* spans) const
    {
        // The sum may replace an operand, value by value.
        const auto read = [&](const Operand<const T>& x) {
            const bool replaced = x.x == c.x && x.ld == c.ld && !transposes(x.trans);
            return replaced ? Span{} : x.span(rows, cols, false);
        };
        spans[0] = read(a);
        spans[1] = read(b);
        spans[2] = c.span(rows, cols, true);
    }
};

// ab = alpha * op(ab), with the old ab of rows x cols.
template <class T> struct Replacement {
    i64 rows, cols;
    T alpha;
    Operand<T> ab;
    i64 ldb;

    static constexpr i64 operands = 1;

    // Only the parts of a square that keeps its place find room for each other.
    bool divisible() const { return transposes(ab.trans) && rows == cols && ab.ld == ldb; }
    void run(i64, i64 column, i64, i64 n) const
    {
        if (n < cols)
            exchange(column, n);
        else
            core::imatcopy(ab.ordering, ab.trans, rows, cols, alpha, ab.x, ab.ld, ldb);
    }
    // Exchanges what lies below the diagonal in `count` columns with what lies across it.
    void exchange(i64 first, i64 count) const
    {
        T tile[cut_unit * cut_unit];
        const auto block = [&](i64 i, i64 j) { return ab.x + i + j * ab.ld; };
        for (i64 j = first; j < first + count; j += cut_unit) {
            const i64 n = std::min(cut_unit, cols - j);
            core::imatcopy('C', ab.trans, n, n, alpha, block(j, j), ab.ld, ab.ld);
            for (i64 i = j + cut_unit; i < rows; i += cut_unit) {
                const i64 m = std::min(cut_unit, rows - i);
                core::omatcopy('C', ab.trans, m, n, alpha, block(i, j), ab.ld, tile, n);
                core::omatcopy('C', ab.trans, n, m, alpha, block(j, i), ab.ld, block(i, j), ab.ld);
                core::omatcopy('C', 'N', n, m, T(1), tile, n, block(j, i), ab.ld);
            }
        }
    }
    void store_spans(Span* spans) const
    {
        const Operand<T> before{ab.ordering, 'N', ab.x, ab.ld}, after{ab.ordering, ab.trans, ab.x, ldb};
        spans[0] = before.span(rows, cols, true);
        spans[0].end = std::max(spans[0].end, after.span(rows, cols, true).end);
    }
};

// A matrix of the batch, and the number of values in all matrices before it.
template <class Task> struct Entry {
    Task task;
    i64 before;

    i64 size() const { return task.rows * task.cols; }

    // Runs the share of this matrix in the values from `first` to `last` of the batch.
    void run(i64 first, i64 last) const
    {
        if (!task.divisible()) {
            if (before >= first && before < last) task.run(0, 0, task.rows, task.cols);
            return;
        }
        const bool by_rows = task.rows > task.cols;
        const i64 length = by_rows ? task.rows : task.cols;
        const auto cut = [&](i64 value) {
            if (value >= before + size()) return length;
            return std::max<i64>(value - before, 0) / (size() / length) / cut_unit * cut_unit;
        };
        const i64 from = cut(first), count = cut(last) - from;
        if (count < 1) return;
        if (by_rows)
            task.run(from, 0, count, task.cols);
        else
            task.run(0, from, task.rows, count);
    }
};

// How many pieces a batch of so many values is worth.
template <class Task> i64 pieces_of(i64 values)
{
    const i64 threads = vok_serv_get_max_threads(), value_bytes = sizeof(Task::alpha);
    return threads == 1 ? 1 : std::min(values * value_bytes / least_bytes, 4 * threads);
}

// Shares the values of `count` tasks that lie apart; entry_of(i) gives task i.
template <class EntryOf> void share_values(i64 pieces, i64 count, const EntryOf& entry_of)
{
    const auto end_of = [&](i64 i) {
        const auto& entry = entry_of(i);
        return entry.before + entry.size();
    };
    const i64 values = end_of(count - 1);
    run_parallel(pieces, [&](i64 piece) {
        const Slice share = slice_even(values, pieces, piece);
        const i64 end = share.first + share.size;
        const std::ranges::iota_view<i64, i64> numbers(0, count);
        i64 i = *std::ranges::partition_point(numbers, [&](i64 number) { return end_of(number) <= share.first; });
        for (; i < count && entry_of(i).before < end; ++i) entry_of(i).run(share.first, end);
    });
}

// Runs the tasks that each(visit) hands out, `count` of them with `values` values together.
template <class Task, class Each> void run_batch(i64 count, i64 values, const Each& each)
{
    const auto one_by_one = [&] { each([](const Task& task) { task.run(0, 0, task.rows, task.cols); }); };
    const i64 pieces = pieces_of<Task>(values);
    if (pieces < 2) return one_by_one();

    const Buffer<Entry<Task>> entries(count);
    const Buffer<Span> spans(count * Task::operands);
    if (!entries || !spans) return one_by_one();
    i64 found = 0, before = 0;
    each([&](const Task& task) {
        if (task.rows < 1 || task.cols < 1) return;
        task.store_spans(&spans[found * Task::operands]);
        entries[found] = {task, before};
        before += entries[found++].size();
    });
    if (found == 0 || !apart(spans.data(), found * Task::operands)) return one_by_one();
    share_values(pieces, found, [&](i64 i) -> const Entry<Task>& { return entries[i]; });
}

// Whether the matrices of a strided batch lie apart, judged by the first two and the last. What isn't as
// simple as one array for each operand counts as no.
template <class Task> bool evenly_apart(const Task& first, const Task& second, const Task& last)
{
    Span spans[3][Task::operands], whole[Task::operands];
    first.store_spans(spans[0]);
    second.store_spans(spans[1]);
    last.store_spans(spans[2]);
    for (i64 i = 0; i < Task::operands; ++i) {
        const auto [a, b, z] = std::tuple(spans[0][i], spans[1][i], spans[2][i]);
        if (a.written && a.begin < b.end && b.begin < a.end) return false;
        whole[i] = {std::min(a.begin, z.begin), std::max(a.end, z.end), a.written};
    }
    return apart(whole, Task::operands);
}

// The same for tasks of one size that make(i) gives, which needn't be written down first.
template <class Task, class Make> void run_strided(i64 rows, i64 cols, i64 count, const Make& make)
{
    if (rows < 1 || cols < 1) return;
    const i64 values = count * rows * cols, pieces = pieces_of<Task>(values);
    if (pieces > 1 && count > 1 && evenly_apart<Task>(make(0), make(1), make(count - 1)))
        return share_values(pieces, count, [&](i64 i) { return Entry<Task>{make(i), i * rows * cols}; });
    run_batch<Task>(count, values, [&](const auto& visit) {
        for (i64 i = 0; i < count; ++i) visit(make(i));
    });
}

}  // namespace vok::trans
