// What the tests of sparse routines share: calls by value type, handles that end by themselves, samples.
#pragma once

#include <vok/sparse.h>

#include <memory>

#include "common/scalar.hpp"
#include "layer/sparse/exported.hpp"
#include "support.hpp"

namespace vok::test {

namespace api = sparse::exported;
using api::as;

template <class I> struct Destroy {
    void operator()(sparse::Handle<I>* handle) const { api::destroy(handle); }
};
template <class I> using Owned = std::unique_ptr<sparse::Handle<I>, Destroy<I>>;

// The handle that make(&handle) returns; the call must succeed.
template <class I, class Make> Owned<I> owned(const Make& make)
{
    sparse::Handle<I>* handle = nullptr;
    EXPECT_EQ(make(&handle), VOK_SPARSE_SUCCESS);
    return Owned<I>(handle);
}

constexpr vok_sparse_descr general{VOK_SPARSE_GENERAL, 0, 0};
constexpr i32 operations[] = {VOK_SPARSE_NON_TRANSPOSE, VOK_SPARSE_TRANSPOSE, VOK_SPARSE_CONJUGATE_TRANSPOSE};
constexpr i32 layouts[] = {VOK_SPARSE_ROW_MAJOR, VOK_SPARSE_COLUMN_MAJOR};

// A dense matrix by columns, as the reference.
template <class T> struct Reference {
    i64 rows, cols;
    std::vector<T> values;

    Reference(i64 m, i64 n) : rows(m), cols(n), values(size_t(m * n)) {}
    T& operator()(i64 i, i64 j) { return values[size_t(i + j * rows)]; }
    T operator()(i64 i, i64 j) const { return values[size_t(i + j * rows)]; }
    bool operator==(const Reference&) const = default;

    Reference with(i32 operation) const
    {
        if (operation == VOK_SPARSE_NON_TRANSPOSE) return *this;
        Reference result(cols, rows);
        for (i64 i = 0; i < rows; ++i)
            for (i64 j = 0; j < cols; ++j)
                result(j, i) = operation == VOK_SPARSE_TRANSPOSE ? (*this)(i, j) : conjugate((*this)(i, j));
        return result;
    }
};

// About a third of the entries, with a row and a column left empty.
template <class T> Reference<T> sample(i64 rows, i64 cols)
{
    Reference<T> a(rows, cols);
    const auto values = random_values<T>(rows * cols);
    for (i64 i = 0; i < rows; ++i)
        for (i64 j = 0; j < cols; ++j)
            if ((i * 7 + j * 5) % 3 == 0 && i != 2 && j != 1) a(i, j) = values[size_t(i + j * rows)];
    return a;
}

template <class T, class I> Reference<T> dense(const sparse::Handle<I>* handle, i64 rows, i64 cols)
{
    Reference<T> result(rows, cols);
    std::fill(result.values.begin(), result.values.end(), nan_value<T>());
    EXPECT_EQ(api::convert_dense(as<T>, handle, general, VOK_SPARSE_COLUMN_MAJOR, I(rows), result.values.data()),
              VOK_SPARSE_SUCCESS);
    return result;
}

}  // namespace vok::test
