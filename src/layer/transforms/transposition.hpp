// Batches of scaled copies and sums of matrices. The threads share the values of the whole batch, so that
// a few large matrices are cut and many small ones are handed out together.
#pragma once

#include <vok/core_trans.h>
#include <vok/service.h>

#include <algorithm>
#include <array>

#include "common/batch.hpp"
#include "common/buffer.hpp"
#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/transforms/spans.hpp"

namespace vok::trans {

// A piece moves this many bytes at least. The call for each matrix takes as long as `call_bytes`, but for the first one
// of a group: sharing groups out costs that much again.
constexpr i64 least_bytes = 1 << 18, call_bytes = 256;
// Smaller matrices are moved sooner than sorted.
constexpr i64 least_sorted_bytes = 512;
// Matrices are cut between multiples of this, so that no two pieces write to one cache line of a row.
constexpr i64 cut_unit = 64;

constexpr bool transposes(char trans) { return (trans & ~0x20) == 'T' || (trans & ~0x20) == 'C'; }

// An operand as it is stored, seen through its letter: rows and columns are those of op(x). A batch has many of one
// size.
template <class T> struct Operand {
    char ordering, trans;
    Operands<T> each;
    i64 ld, stride = 1;

    bool rows_adjoin() const { return ((ordering & ~0x20) == 'R') == transposes(trans); }
    i64 place(i64 row, i64 column) const
    {
        return rows_adjoin() ? row * stride + column * ld : row * ld + column * stride;
    }
    T* at(i64 matrix, i64 row, i64 column) const { return each[matrix] + place(row, column); }

    // The memory in which those of a slice lie.
    Span around(Slice s, i64 rows, i64 cols, bool written) const
    {
        const auto [first, last] = each.bounds(s.first, s.size);
        return {reinterpret_cast<const char*>(first),
                reinterpret_cast<const char*>(last + place(rows - 1, cols - 1) + 1), written};
    }
};

// b = alpha * op(a), with b of rows x cols.
template <class T> struct Copy {
    i64 rows, cols;
    T alpha;
    Operand<const T> a;
    Operand<T> b;

    bool divisible() const { return true; }
    void run(i64 matrix, i64 row, i64 column, i64 m, i64 n) const
    {
        if (transposes(a.trans)) std::swap(m, n);
        core::omatcopy2_seq(a.ordering, a.trans, m, n, alpha, a.at(matrix, row, column), a.ld, a.stride,
                            b.at(matrix, row, column), b.ld, b.stride);
    }
    std::array<Span, 2> around(Slice s) const
    {
        return {a.around(s, rows, cols, false), b.around(s, rows, cols, true)};
    }
};

// c = alpha * op(a) + beta * op(b).
template <class T> struct Sum {
    i64 rows, cols;
    T alpha, beta;
    Operand<const T> a, b;
    Operand<T> c;

    bool divisible() const { return true; }
    void run(i64 matrix, i64 row, i64 column, i64 m, i64 n) const
    {
        core::omatadd_seq(a.ordering, a.trans, b.trans, m, n, alpha, a.at(matrix, row, column), a.ld, beta,
                          b.at(matrix, row, column), b.ld, c.at(matrix, row, column), c.ld);
    }
    std::array<Span, 3> around(Slice s) const
    {
        // The sum may replace an operand, value by value.
        const auto read = [&](const Operand<const T>& x) {
            const bool replaced =
                s.size == 1 && x.each[s.first] == c.each[s.first] && x.ld == c.ld && !transposes(x.trans);
            return replaced ? Span{} : x.around(s, rows, cols, false);
        };
        return {read(a), read(b), c.around(s, rows, cols, true)};
    }
};

// ab = alpha * op(ab), with the old ab of rows x cols.
template <class T> struct Replacement {
    i64 rows, cols;
    T alpha;
    Operand<T> ab;
    i64 ldb;

    // Only the parts of a square that keeps its place find room for each other.
    bool divisible() const { return transposes(ab.trans) && rows == cols && ab.ld == ldb; }
    void run(i64 matrix, i64, i64 column, i64, i64 n) const
    {
        if (n < cols)
            exchange(ab.each[matrix], column, n);
        else
            core::imatcopy(ab.ordering, ab.trans, rows, cols, alpha, ab.each[matrix], ab.ld, ldb);
    }
    // Exchanges what lies below the diagonal in `count` columns with what lies across it.
    void exchange(T* x, i64 first, i64 count) const
    {
        T tile[cut_unit * cut_unit];
        const auto block = [&](i64 i, i64 j) { return x + i + j * ab.ld; };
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
    std::array<Span, 1> around(Slice s) const
    {
        const Operand<T> before{ab.ordering, 'N', ab.each, ab.ld}, after{ab.ordering, ab.trans, ab.each, ldb};
        Span span = before.around(s, rows, cols, true);
        span.include(after.around(s, rows, cols, true));
        return {span};
    }
};

// Where a group begins: the matrices and the values in all groups before it.
struct GroupStart {
    i64 group = 0, matrices = 0, values = 0;
};

// The values of the batch from `first` to `last`, which begin in the group that starts there.
struct Share {
    GroupStart start;
    i64 first, last;
};

// Groups of matrices, each of which has a task: make(group). All matrices are numbered through the groups.
template <class Make> struct Batch {
    i64 groups;
    Integers sizes;
    const Make& make;
    i64 least_cut = 0;  // a matrix with fewer values isn't cut, but in the share where it begins

    GroupStart after(const GroupStart& at) const
    {
        const i64 size = std::max<i64>(sizes[at.group], 0);
        return {at.group + 1, at.matrices + size, at.values + size * values_of(make(at.group))};
    }

    // Calls visit(task, matrices, first, last) for what the share has of each group: the values from `first` to `last`
    // of those matrices.
    template <class Visit> void each(const Share& share, const Visit& visit) const
    {
        for (GroupStart at = share.start; at.group < groups && at.values < share.last; at = after(at)) {
            const auto task = make(at.group);
            const i64 size = values_of(task);
            i64 first = std::max<i64>(share.first - at.values, 0);
            i64 last = std::min(share.last - at.values, size * sizes[at.group]);
            if (first >= last) continue;
            if (size < least_cut || !task.divisible()) {
                first = ceil_div(first, size) * size;
                last = ceil_div(last, size) * size;
            }
            const i64 begin = first / size, end = ceil_div(last, size);
            if (begin < end)
                visit(task, Slice{at.matrices + begin, end - begin}, first - begin * size, last - begin * size);
        }
    }

    // Runs a share. Of a matrix that is cut it does whole rows, or columns if there are no fewer.
    void run(const Share& share) const
    {
        each(share, [](const auto& task, Slice matrices, i64 first, i64 last) {
            const bool by_rows = task.rows > task.cols;
            const i64 length = by_rows ? task.rows : task.cols, size = values_of(task);
            const auto cut = [&](i64 value) {
                return value <= 0 ? 0 : value >= size ? length : value / (size / length) / cut_unit * cut_unit;
            };
            for (i64 i = matrices.first; i < matrices.first + matrices.size; ++i, first -= size, last -= size) {
                const i64 from = cut(first), count = cut(last) - from;
                task.run(i, by_rows ? from : 0, by_rows ? 0 : from, by_rows ? count : task.rows,
                         by_rows ? task.cols : count);
            }
        });
    }

private:
    static i64 values_of(const auto& task) { return std::max<i64>(task.rows, 0) * std::max<i64>(task.cols, 0); }
};

// Whether the matrices lie apart, each by itself.
template <class Make> bool matrices_apart(const Batch<Make>& batch, const Share& all, i64 matrices)
{
    Span read = {}, written = {};
    bool interleaved = false;
    batch.each(all, [&](const auto& task, Slice s, i64, i64) {
        for (const Span& span : task.around(s)) (span.written ? written : read).include(span);
        const auto result = [&](i64 i) { return task.around({s.first + i, 1}).back(); };
        interleaved = interleaved || (s.size > 1 && meet(result(0), result(1)));
    });
    if (interleaved) return false;  // as blocks of a larger matrix are
    const bool reads_count = meet(read, written);
    const Buffer<Span> spans(matrices * (reads_count ? 3 : 1));
    if (!spans) return false;
    i64 count = 0;
    batch.each(all, [&](const auto& task, Slice s, i64, i64) {
        for (i64 i = s.first; i < s.first + s.size; ++i)
            for (const Span& span : task.around({i, 1}))
                if (span.written || reads_count) spans[count++] = span;
    });
    return apart(spans.data(), count);
}

// Runs the tasks that make(group) gives. A negative size of a group counts as 0.
template <class Make> void run_batch(i64 groups, Integers sizes, const Make& make)
{
    Batch<Make> batch{groups, sizes, make};
    GroupStart end;
    while (end.group < groups) end = batch.after(end);
    const Share all{{}, 0, end.values};
    const auto one_by_one = [&] {
        for (i64 group = 0, matrix = 0; group < groups; ++group) {
            const auto task = make(group);
            for (const i64 last = matrix + std::max<i64>(sizes[group], 0); matrix < last; ++matrix)
                task.run(matrix, 0, 0, task.rows, task.cols);
        }
    };

    const i64 threads = vok_serv_get_max_threads(), bytes = end.values * i64(sizeof(make(0).alpha));
    const i64 worth = (bytes + (end.matrices - groups) * call_bytes) / least_bytes;
    const i64 pieces = threads == 1 ? 1 : std::min({worth, 4 * threads, end.values});
    if (pieces < 2) return one_by_one();
    const Buffer<Share> shares(pieces);
    if (!shares) return one_by_one();
    GroupStart start;
    for (i64 piece = 0; piece < pieces; ++piece) {
        const Slice values = slice_even(end.values, pieces, piece);
        while (batch.after(start).values <= values.first) start = batch.after(start);
        shares[piece] = {start, values.first, values.first + values.size};
    }
    batch.least_cut = end.values / pieces / 8;

    const auto around = [&](i64 piece) {
        decltype(make(0).around({})) spans = {};
        batch.each(shares[piece], [&](const auto& task, Slice matrices, i64, i64) {
            const auto own = task.around(matrices);
            for (size_t i = 0; i < own.size(); ++i) spans[i].include(own[i]);
        });
        return spans;
    };
    if (!pieces_apart(Buffer<decltype(around(0))>(pieces), pieces, end.matrices, around) &&
        (bytes < end.matrices * least_sorted_bytes || !matrices_apart(batch, all, end.matrices)))
        return one_by_one();
    run_parallel(pieces, [&](i64 piece) { batch.run(shares[piece]); });
}

}  // namespace vok::trans
