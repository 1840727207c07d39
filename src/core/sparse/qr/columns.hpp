// The pattern of A by rows and by columns, and the graph of A'A, in which columns are neighbours when they share a row.
#pragma once

#include "core/solver/pattern.hpp"
#include "core/sparse/handle.hpp"

namespace vok::sparse::qr {

// Counted from 0 and without gaps, whatever the caller's arrays are like.
struct Rows {
    i64 width = 0;
    Array<i64> start, column;
    Array<i64> first_value;  // of each row, among the caller's values

    i64 size() const { return i64(first_value.size()); }
};

// The record's indices must be valid.
template <class I> Rows rows_of(const FormatRecord<I>& a, i64 entries)
{
    Rows rows{a.cols, Array<i64>(a.rows + size_t(1)), Array<i64>(entries), Array<i64>(a.rows)};
    i64 at = rows.start[0] = 0;
    for (i64 i = 0; i < a.rows; ++i) {
        rows.first_value[i] = i64(a.rows_start[i]) - a.index_base;
        for (i64 k = a.rows_start[i]; k < a.rows_end[i]; ++k)
            rows.column[at++] = a.col_indx[k - a.index_base] - a.index_base;
        rows.start[i + 1] = at;
    }
    return rows;
}

// The columns that have entries are the vertices of the graph: first those with one entry, then the others.
struct Columns {
    Array<i64> start, entry;  // the entries of each column, as places in the rows
    Array<i64> row_of_entry;
    Array<i64> column_of_vertex, vertex_of_column;

    explicit Columns(const Rows& a) : row_of_entry(a.column.size()), vertex_of_column(a.width, -1)
    {
        solver::list_by_key(
            i64(a.column.size()), a.width, [&](i64 k) { return a.column[k]; }, start, entry);
        for (i64 i = 0; i < a.size(); ++i)
            std::fill(row_of_entry.begin() + a.start[i], row_of_entry.begin() + a.start[i + 1], i);
        column_of_vertex.reserve(a.width);
        for (const size_t count : {1, 2})
            for (i64 j = 0; j < a.width; ++j) {
                if (std::min<size_t>(entries(j).size(), 2) != count) continue;
                vertex_of_column[j] = vertices();
                column_of_vertex.push_back(j);
            }
    }

    i64 vertices() const { return i64(column_of_vertex.size()); }
    std::span<const i64> entries(i64 j) const { return {entry.data() + start[j], entry.data() + start[j + 1]}; }
};

// Finds the neighbours of vertices; each thread has its own.
class NeighbourSearch {
public:
    NeighbourSearch(const Rows& a, const Columns& columns) : a_(a), columns_(columns) {}

    i64 count(i64 vertex)
    {
        return search(vertex, [](i64) {});
    }

    // Writes them in ascending order. A long list is read off the marks, which is cheaper than sorting it.
    void list(i64 vertex, std::span<i64> neighbours)
    {
        constexpr i64 long_share = 20;
        i64* next = neighbours.data();
        if (i64(neighbours.size()) < a_.width / long_share) {
            search(vertex, [&](i64 other) { *next++ = other; });
            std::ranges::sort(neighbours);
            return;
        }
        count(vertex);
        for (i64 other = 0; other < columns_.vertices(); ++other)
            if (marks_[other] == searches_ && other != vertex) *next++ = other;
    }

private:
    template <class Visit> i64 search(i64 vertex, const Visit& visit)
    {
        if (marks_.empty()) marks_.assign(columns_.vertices(), 0);
        const i64 mark = marks_[vertex] = ++searches_;
        i64 found = 0;
        for (const i64 entry : columns_.entries(columns_.column_of_vertex[vertex])) {
            const i64 row = columns_.row_of_entry[entry];
            for (i64 k = a_.start[row]; k < a_.start[row + 1]; ++k) {
                const i64 other = columns_.vertex_of_column[a_.column[k]];
                if (std::exchange(marks_[other], mark) != mark) {
                    visit(other);
                    ++found;
                }
            }
            if (found == columns_.vertices() - 1) break;
        }
        return found;
    }

    const Rows& a_;
    const Columns& columns_;
    Array<i64> marks_;
    alignas(64) i64 searches_ = 0;  // apart from the next thread's
};

}  // namespace vok::sparse::qr
