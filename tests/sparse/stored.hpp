// Untidy matrices in every storage, and what descriptors make of them, for the tests of products and solves.
#pragma once

#include <random>
#include <sstream>

#include "core/sparse/handle.hpp"
#include "core/testing.h"
#include "narrow_vectors.hpp"
#include "sparse/matrices.hpp"

namespace vok::test {

using sparse::Descr;

// Each value type once and each index width twice.
template <class T, class I> struct Pair {
    using Value = T;
    using Index = I;
};
using Pairs = testing::Types<Pair<double, i32>, Pair<float, i64>, Pair<std::complex<double>, i64>,
                             Pair<std::complex<float>, i32>>;

#define TYPES                            \
    using T = typename TypeParam::Value; \
    using I = typename TypeParam::Index

struct Storage {
    sparse::Format format = sparse::csr;
    i32 base = 0;
    i64 block = 1;
    bool by_columns = false;  // of the blocks
    bool gaps = false;        // before each line, which then needs starts and ends of its own

    friend std::ostream& operator<<(std::ostream& out, const Storage& s)
    {
        return out << "format " << s.format << ", base " << s.base << ", blocks of " << s.block
                   << (s.by_columns ? " by columns" : "") << (s.gaps ? ", gaps" : "");
    }
};

using Places = std::vector<std::pair<i64, i64>>;

// About a third of the places in any order, with the whole diagonal, and some twice. Row 2 is empty if it may be.
inline Places untidy(i64 rows, i64 cols, bool empty_row = true)
{
    Places places;
    for (i64 i = 0; i < rows; ++i)
        for (i64 j = 0; j < cols; ++j)
            if ((i == j || (i * 7 + j * 5 + i * j) % 3 == 0) && !(empty_row && i == 2))
                places.insert(places.end(), (i + 2 * j) % 7 == 3 ? 2 : 1, {i, j});
    std::shuffle(places.begin(), places.end(), std::mt19937());
    return places;
}

// A handle with its arrays. Sizes and places count blocks; `heavy` is added to the numbers on the diagonal, which
// are real.
template <class T, class I> struct Stored {
    struct Entry {
        i64 row, column;
        T value;
    };

    Storage storage;
    i64 rows, cols;  // of single numbers
    std::vector<I> starts, ends, lines, indices;
    std::vector<T> values;
    std::vector<Entry> entries;
    Owned<I> handle;

    Stored(Storage how, i64 m, i64 n, Places places, Real<T> heavy = 0)
        : storage(how), rows(m * how.block), cols(n * how.block)
    {
        const i64 b = how.block;
        const bool csc = how.format == sparse::csc;
        const auto line_of = [&](const auto& place) { return csc ? place.second : place.first; };
        if (how.format != sparse::coo) std::ranges::stable_sort(places, {}, line_of);
        const auto numbers = random_values<T>(i64(places.size()) * b * b);
        const auto add = [&](i64 i, i64 j) {
            lines.push_back(I(i + how.base));
            indices.push_back(I((csc ? i : j) + how.base));
            for (i64 k = 0; k < b * b; ++k) {
                const i64 row = i * b + (how.by_columns ? k % b : k / b),
                          column = j * b + (how.by_columns ? k / b : k % b);
                values.push_back(row == column ? T(std::real(numbers[entries.size()]) + heavy)
                                               : numbers[entries.size()]);
                entries.push_back({row, column, values.back()});
            }
        };
        size_t next = 0;
        for (i64 line = 0; line < (csc ? n : m) && how.format != sparse::coo; ++line) {
            if (how.gaps) {
                indices.push_back(-99);
                values.insert(values.end(), size_t(b * b), nan_value<T>());
            }
            starts.push_back(I(i64(indices.size()) + how.base));
            for (; next < places.size() && line_of(places[next]) == line; ++next)
                add(places[next].first, places[next].second);
            ends.push_back(I(i64(indices.size()) + how.base));
        }
        for (; next < places.size(); ++next) add(places[next].first, places[next].second);
        starts.push_back(I(i64(indices.size()) + how.base));
        handle = owned<I>([&](auto dest) { return create(dest, I(m), I(n)); });
    }

    sparse::Handle<I>* get() const { return handle.get(); }

    // The stored entries, added up.
    Reference<T> dense() const
    {
        Reference<T> a(rows, cols);
        for (const Entry& entry : entries) a(entry.row, entry.column) += entry.value;
        return a;
    }

    // The matrix that a descriptor stands for. `both` tells whether the full fill mode takes both triangles.
    Reference<T> described(const Descr& descr, bool both = false) const
    {
        const Reference<T> stored = dense();
        if (descr.type == VOK_SPARSE_GENERAL) return stored;
        const bool mirrored = descr.type <= VOK_SPARSE_HERMITIAN,
                   whole = mirrored && both && descr.mode == VOK_SPARSE_FULL;
        const bool diagonal = descr.type == VOK_SPARSE_DIAGONAL || descr.type == VOK_SPARSE_BLOCK_DIAGONAL;
        const i64 unit = descr.type >= VOK_SPARSE_DIAGONAL ? storage.block : 1;
        Reference<T> a(rows, cols);
        for (i64 i = 0; i < rows; ++i)
            for (i64 j = 0; j < cols; ++j)
                if (i / unit == j / unit)
                    a(i, j) = descr.diag == VOK_SPARSE_UNIT ? T(i == j) : stored(i, j);
                else if (whole || (!diagonal && (j < i) == (descr.mode == VOK_SPARSE_LOWER)))
                    a(i, j) = stored(i, j);
                else if (mirrored && j < rows && i < cols)
                    a(i, j) = descr.type == VOK_SPARSE_HERMITIAN ? conjugate(stored(j, i)) : stored(j, i);
        return a;
    }

private:
    i32 create(sparse::Handle<I>** dest, I m, I n)
    {
        I* const line_ends = storage.gaps ? ends.data() : starts.data() + 1;
        switch (storage.format) {
            case sparse::coo:
                return api::create_coo(as<T>, dest, storage.base, m, n, I(indices.size()), lines.data(), indices.data(),
                                       values.data());
            case sparse::csr:
                return api::create_csr(as<T>, dest, storage.base, m, n, starts.data(), line_ends, indices.data(),
                                       values.data());
            case sparse::csc:
                return api::create_csc(as<T>, dest, storage.base, m, n, starts.data(), line_ends, indices.data(),
                                       values.data());
            default:
                return api::create_bsr(as<T>, dest, storage.base, layouts[storage.by_columns], m, n, I(storage.block),
                                       starts.data(), line_ends, indices.data(), values.data());
        }
    }
};

// All formats and bases; blocks of a fixed order and of others, in both layouts.
inline std::vector<Storage> all_storages()
{
    std::vector<Storage> all;
    for (const i32 base : {0, 1}) {
        for (const auto format : {sparse::coo, sparse::csr, sparse::csc}) all.push_back({format, base});
        all.push_back({base ? sparse::csr : sparse::csc, base, 1, false, true});
        for (const i64 block : {1, 3, 13}) all.push_back({sparse::bsr, base, block, base == 1});
        all.push_back({sparse::bsr, base, 2, base == 0});
        all.push_back({sparse::bsr, base, 4 + base, base == 1, true});
    }
    return all;
}

inline std::vector<Descr> all_descriptors()
{
    std::vector<Descr> all{general};
    for (i32 type = VOK_SPARSE_SYMMETRIC; type <= VOK_SPARSE_BLOCK_DIAGONAL; ++type)
        for (const i32 mode : {VOK_SPARSE_LOWER, VOK_SPARSE_UPPER, VOK_SPARSE_FULL})
            for (const i32 diag : {VOK_SPARSE_NON_UNIT, VOK_SPARSE_UNIT})
                if (mode == VOK_SPARSE_LOWER || (type != VOK_SPARSE_DIAGONAL && type != VOK_SPARSE_BLOCK_DIAGONAL))
                    all.push_back({type, mode, diag});
    return all;
}

inline std::string call_name(const Storage& storage, i32 operation, const Descr& descr)
{
    std::ostringstream name;
    name << storage << "; operation " << operation << ", descriptor " << descr.type << " " << descr.mode << " "
         << descr.diag;
    return name.str();
}

// A dense operand with `spare` numbers behind each of its lines.
template <class T> struct Operand {
    i64 rows, n, ld;
    bool by_rows;
    std::vector<T> values;

    Operand(i64 height, i64 columns, i32 layout = VOK_SPARSE_COLUMN_MAJOR, i64 spare = 0)
        : rows(height),
          n(columns),
          ld((layout == VOK_SPARSE_ROW_MAJOR ? n : rows) + spare),
          by_rows(layout == VOK_SPARSE_ROW_MAJOR),
          values(random_values<T>(ld * (by_rows ? rows : n)))
    {
    }
    T& operator()(i64 i, i64 j) { return values[size_t(by_rows ? i * ld + j : i + j * ld)]; }
    T* data() { return values.data(); }

    // Becomes what a product with this beta must not read, if there is such a thing.
    void spoil_for(T beta)
    {
        for (i64 i = 0; i < rows && beta == T(0); ++i)
            for (i64 j = 0; j < n; ++j) (*this)(i, j) = nan_value<T>();
    }
};

// alpha A B + beta C for a matrix that each(f) lists as f(row, column, value).
template <class T, class Each> Operand<T> listed_product(const Each& each, T alpha, Operand<T>& b, T beta, Operand<T> c)
{
    for (i64 i = 0; i < c.rows; ++i)
        for (i64 j = 0; j < c.n; ++j) c(i, j) = beta == T(0) ? T(0) : beta * c(i, j);
    each([&](i64 row, i64 column, T value) {
        for (i64 j = 0; j < c.n; ++j) c(row, j) += product(product(alpha, value), b(column, j));
    });
    return c;
}

template <class T>
Operand<T> expected_product(const Reference<T>& a, T alpha, Operand<T>& b, T beta, const Operand<T>& c)
{
    const auto each = [&](const auto& f) {
        for (i64 j = 0; j < a.cols; ++j)
            for (i64 i = 0; i < a.rows; ++i)
                if (a(i, j) != T(0)) f(i, j, a(i, j));
    };
    return listed_product(each, alpha, b, beta, c);
}

// The same for the stored entries of a matrix that is too large to be dense.
template <class T, class I>
Operand<T> expected_product(const Stored<T, I>& a, i32 operation, T alpha, Operand<T>& b, T beta, const Operand<T>& c)
{
    const auto each = [&](const auto& f) {
        for (const auto& [row, column, value] : a.entries)
            operation == VOK_SPARSE_NON_TRANSPOSE
                ? f(row, column, value)
                : f(column, row, operation == VOK_SPARSE_TRANSPOSE ? value : conjugate(value));
    };
    return listed_product(each, alpha, b, beta, c);
}

// A factor that is neither 1 nor, for complex types, real.
template <class T> T factor(double size)
{
    if constexpr (is_complex<T>) return T(Real<T>(size), Real<T>(-0.25));
    return T(Real<T>(size));
}

// Entries at these distances from the diagonal.
inline Places band(i64 rows, i64 cols, std::initializer_list<i64> distances)
{
    Places places;
    for (i64 i = 0; i < rows; ++i)
        for (const i64 distance : distances)
            if (i + distance >= 0 && i + distance < cols) places.push_back({i, i + distance});
    return places;
}

// Rows of `least` to `most` entries anywhere.
inline Places scattered(i64 rows, i64 cols, i64 least, i64 most)
{
    std::mt19937 random;
    Places places;
    for (i64 i = 0; i < rows; ++i)
        for (i64 left = least + i64(random()) % (most - least + 1); left > 0; --left)
            places.push_back({i, i64(random()) % cols});
    return places;
}

}  // namespace vok::test
