/*
 * Wraps a CSR or BSR handle and its descriptor as a Matrix, so that solvers multiply, shift, scale
 * and convert it through one interface. The matrix_of functions clone a given handle or build one
 * on given arrays, and hand it to a HandleMatrix, which may still depend on arrays that others
 * own. Triangles and entries are read from compressed rows, after a conversion where the storage
 * is different, and the descriptor decides which stored entries count. A status other than success
 * is thrown as a Failure, except that of a hint.
 */
#include "layer/sparse/eigen/matrix.hpp"

#include <cmath>
#include <numeric>

#include "common/instances.hpp"
#include "core/sparse/relabel.hpp"
#include "layer/sparse/arithmetic/exported.hpp"

namespace vok::sparse::eigen {

namespace {

using exported::as;

// Both go into hints alone: they influence what gets prepared, not the result of a product.
constexpr i32 expected_calls = 100, expected_vectors = 100;

template <class I> using Owned = std::unique_ptr<Handle<I>>;

// The handle that make(&handle) returns.
template <class I, class Make> Owned<I> made_by(const Make& make)
{
    // A failing status throws before anything is owned, so make must not leave a handle behind
    // when it fails.
    Handle<I>* handle = nullptr;
    must(make(&handle));
    return Owned<I>(handle);
}

// Products and conversions only read a handle's arrays.
template <class T> Owned<i64> handle_on(i32 base, i64 m, i64 n, const T* a, const i64* ia, const i64* ja)
{
    i64 *const starts = const_cast<i64*>(ia), *const columns = const_cast<i64*>(ja);
    return made_by<i64>([&](Handle<i64>** made) {
        // With starts + 1 as the rows' ends, each row ends where the next one starts: the arrays
        // must have no gaps and n + 1 places for m = n rows.
        return exported::create_csr(as<T>, made, base, m, n, starts, starts + 1, columns, const_cast<T*>(a));
    });
}

// Two passes over the same filter: the first counts each row's entries on or right of the
// diagonal, the second copies them in stored order. Rows aren't sorted here. Indices of either
// base come out counted from 1.
template <class T, class I> Triangle<T> upper_entries(const FormatRecord<I>& csr)
{
    const i64 base = csr.index_base;
    const auto for_upper = [&](i64 i, const auto& use) {
        for (i64 p = csr.rows_start[i] - base; p < csr.rows_end[i] - base; ++p)
            if (csr.col_indx[p] - base >= i) use(p);
    };
    Triangle<T> upper;
    // Counts go one place behind their row, and the 1 in front turns their running sum into
    // starts: rows with 2 and 1 upper entries give 1, 2, 1 and then 1, 3, 4. The last number is
    // the count of entries plus one.
    upper.ia.assign(size_t(csr.rows) + 1, 0);
    upper.ia[0] = 1;
    for (i64 i = 0; i < csr.rows; ++i) for_upper(i, [&](i64) { ++upper.ia[size_t(i + 1)]; });
    std::partial_sum(upper.ia.begin(), upper.ia.end(), upper.ia.begin());
    // One more, so that an empty triangle has arrays too.
    upper.ja.reserve(size_t(upper.ia.back()));
    upper.a.reserve(size_t(upper.ia.back()));
    for (i64 i = 0; i < csr.rows; ++i)
        for_upper(i, [&](i64 p) {
            upper.ja.push_back(csr.col_indx[p] - base + 1);
            upper.a.push_back(static_cast<const T*>(csr.values)[p]);
        });
    return upper;
}

// A general matrix is read through its upper triangle.
template <class T, class I> Triangle<T> triangle_of(const Handle<I>& a, const Descr& descr)
{
    require(descr.type == VOK_SPARSE_GENERAL || descr.type == VOK_SPARSE_SYMMETRIC, VOK_SPARSE_NOT_SUPPORTED);
    // The transpose of a stored lower triangle is the upper one of the same symmetric matrix, so
    // upper_entries serves both. Without it, only the diagonal would pass the filter.
    const bool lower = descr.type == VOK_SPARSE_SYMMETRIC && descr.mode == VOK_SPARSE_LOWER;
    if (a.format == csr && !lower) return upper_entries<T>(*a.matrix);
    const i32 operation = lower ? VOK_SPARSE_TRANSPOSE : VOK_SPARSE_NON_TRANSPOSE;
    const auto rows = made_by<I>([&](Handle<I>** made) { return exported::convert_csr(&a, operation, made); });
    return upper_entries<T>(*rows->matrix);
}

// Applies the descriptor to compressed rows: drops what it ignores and writes out the mirror
// images that it implies. The block size matters to the block types alone, whose diagonal blocks
// count as a whole.
template <class T, class I> Entries<T> entries_of(const FormatRecord<I>& csr, const Descr& descr, i64 block)
{
    const bool whole =
        descr.type == VOK_SPARSE_GENERAL || (descr.type == VOK_SPARSE_HERMITIAN && descr.mode == VOK_SPARSE_FULL);
    const bool mirrored = descr.type == VOK_SPARSE_SYMMETRIC || descr.type == VOK_SPARSE_HERMITIAN;
    const bool diagonal = descr.type == VOK_SPARSE_DIAGONAL || descr.type == VOK_SPARSE_BLOCK_DIAGONAL;
    const i64 unit = descr.type >= VOK_SPARSE_BLOCK_TRIANGULAR ? block : 1, base = csr.index_base;
    Entries<T> entries;
    const auto add = [&](i64 i, i64 j, T value) {
        entries.row.push_back(i);
        entries.column.push_back(j);
        entries.value.push_back(value);
    };
    for (i64 i = 0; i < csr.rows; ++i)
        for (i64 p = csr.rows_start[i] - base; p < csr.rows_end[i] - base; ++p) {
            // Negative below the diagonal, positive above, 0 on it, in steps of unit. With blocks
            // of 2, entry (3, 2) gives 1 - 1 = 0 and stays whatever the mode; with a unit of 1 it
            // gives -1 and stays only for a lower triangle.
            const i64 j = csr.col_indx[p] - base, above = j / unit - i / unit;
            if (!whole && above != 0 && (diagonal || (above < 0) != (descr.mode == VOK_SPARSE_LOWER))) continue;
            add(i, j, static_cast<const T*>(csr.values)[p]);
            // Diagonal entries have no mirror image; adding one would double them, as repeated
            // entries add up.
            if (!whole && mirrored && i != j) add(j, i, entries.value.back());
        }
    return entries;
}

// The identity, stored like a given matrix.
template <class T, class I> struct Identity {
    // One sequence serves as both: row i starts at place i and its single entry or block lies in
    // column i. The handle points into these arrays, so it mustn't be used after this object is
    // gone.
    Array<I> places;  // where the rows start, and their columns
    Array<T> values;
    Owned<I> handle;

    explicit Identity(const Handle<I>& like) : places(size_t(like.rows) + 1)
    {
        const I n = like.rows, size = like.matrix->block_size, base = like.matrix->index_base;
        std::iota(places.begin(), places.end(), base);
        values.assign(size_t(i64(n) * size * size), T(0));
        // Sets the diagonal of each diagonal block. For blocks of 2, row 3 hits 3 * 2 + 1 = 7, the
        // last number of the second block. A block of the identity reads the same by rows and by
        // columns, so the layout doesn't matter here.
        for (i64 row = 0; row < i64(n) * size; ++row) values[size_t(row * size + row % size)] = 1;
        I* const at = places.data();
        const i32 layout = base == 0 ? VOK_SPARSE_ROW_MAJOR : VOK_SPARSE_COLUMN_MAJOR;
        handle = made_by<I>([&](Handle<I>** made) {
            return like.format == csr
                       ? exported::create_csr(as<T>, made, i32(base), n, n, at, at + 1, at, values.data())
                       : exported::create_bsr(as<T>, made, i32(base), layout, n, n, size, at, at + 1, at,
                                              values.data());
        });
    }
};

template <class T, class I> class HandleMatrix final : public Matrix<T> {
public:
    // The orders are counted in single rows and columns, not blocks. The base class is initialized
    // first, so the handle is read before it is moved away.
    HandleMatrix(Owned<I> handle, Descr descr)
        : Matrix<T>(i64(handle->rows) * handle->matrix->block_size, i64(handle->cols) * handle->matrix->block_size),
          handle_(std::move(handle)),
          descr_(descr)
    {
    }

    // A hint that is refused only costs time.
    void prepare(bool with_transpose, i32 layout) const override
    {
        if (layout == 0) exported::set_memory_hint(handle_.get(), VOK_SPARSE_MEMORY_AGGRESSIVE);
        for (const i32 operation : {VOK_SPARSE_NON_TRANSPOSE, VOK_SPARSE_TRANSPOSE}) {
            if (operation == VOK_SPARSE_TRANSPOSE && !with_transpose) break;
            exported::set_mv_hint(handle_.get(), operation, descr_, expected_calls);
            if (layout != 0)
                exported::set_mm_hint(handle_.get(), operation, descr_, layout, expected_vectors, expected_calls);
        }
        // Unlike the hints, a failure here ends the call.
        must(exported::optimize(handle_.get()));
    }

    void multiply(i32 operation, const T* x, T* y, i64 vectors, i32 layout) const override
    {
        if (vectors == 1) return must(exported::mv(as<T>, operation, T(1), handle_.get(), descr_, x, T(0), y));
        const bool stored = operation == VOK_SPARSE_NON_TRANSPOSE, by_rows = layout == VOK_SPARSE_ROW_MAJOR;
        // Without gaps, the leading dimension is the count of vectors by rows, and the length of
        // one vector by columns. For a 5 x 3 matrix transposed, x has columns of 5 and y columns
        // of 3.
        const i64 ldx = by_rows ? vectors : stored ? this->cols : this->rows;
        const i64 ldy = by_rows ? vectors : stored ? this->rows : this->cols;
        must(exported::mm(as<T>, operation, T(1), handle_.get(), descr_, layout, x, I(vectors), I(ldx), T(0), y,
                          I(ldy)));
    }

    // Compares block indices, so entries off the diagonal but inside a diagonal block don't count.
    // It looks at what is stored, zeros included, and ignores the descriptor.
    bool has_blocks(i32 side) const override
    {
        const FormatRecord<I>& a = *handle_->matrix;
        for (i64 i = 0; i < handle_->rows; ++i)
            for (i64 p = a.rows_start[i] - a.index_base; p < a.rows_end[i] - a.index_base; ++p)
                if (const i64 column = a.col_indx[p] - a.index_base; side == VOK_SPARSE_LOWER ? column < i : column > i)
                    return true;
        return false;
    }

    Entries<T> entries() const override
    {
        if (handle_->format == csr) return entries_of<T>(*handle_->matrix, descr_, 1);
        return entries_of<T>(*compressed_rows()->matrix, descr_, handle_->matrix->block_size);
    }

    Triangle<T> triangle() const override { return triangle_of<T>(*handle_, descr_); }

    Triangle<T> shifted_triangle(T shift, const Matrix<T>* b) const override
    {
        // The cast holds only if B was made with the same index type as A. The sum is then read by
        // A's descriptor, so B must have its entries in the same triangle.
        if (b) return triangle_of_sum(-shift, static_cast<const HandleMatrix*>(b)->handle_.get());
        // The temporary identity lives until the end of this statement, which covers the addition
        // that reads its arrays.
        return triangle_of_sum(-shift, Identity<T, I>(*handle_).handle.get());
    }

    std::unique_ptr<Matrix<T>> scaled(const Array<int>& powers) const override
    {
        // The conversion yields arrays of its own, so scaling in place leaves this matrix as it
        // was. Powers are looked up by row and by column, one for each single row, also for a
        // matrix of blocks. With powers 1 and -3, entry (0, 1) is multiplied by 2^-2, and so is
        // (1, 0), which keeps symmetry.
        Owned<I> copy = compressed_rows();
        const FormatRecord<I>& rows = *copy->matrix;
        T* const values = static_cast<T*>(rows.values);
        for (i64 i = 0; i < rows.rows; ++i)
            for (i64 p = rows.rows_start[i] - rows.index_base; p < rows.rows_end[i] - rows.index_base; ++p)
                values[p] =
                    std::ldexp(values[p], powers[size_t(i)] + powers[size_t(rows.col_indx[p] - rows.index_base)]);
        return std::make_unique<HandleMatrix>(std::move(copy), descr_);
    }

    std::unique_ptr<Matrix<double>> in_double() const override
    {
        Owned<I> copy = compressed_rows();
        FormatRecord<I>& rows = *copy->matrix;
        // The converted rows follow each other without gaps, so the end of the last one tells the
        // count: an end of 8 from base 1 means 7 entries.
        const i64 count = rows.rows_end[rows.rows - 1] - rows.index_base;
        double* const values = new_array<double>(count + 1);  // an empty matrix has an array too
        require(values, VOK_SPARSE_NO_MEMORY);
        std::copy_n(static_cast<const T*>(rows.values), count, values);
        // From here on the handle holds the new array in place of the old one, which is freed. The
        // value type has to change with it, as it tells what the untyped pointer leads to.
        vok_serv_free(std::exchange(rows.values, values));
        copy->value_type = value_type_of<double>;
        return std::make_unique<HandleMatrix<double, I>>(std::move(copy), descr_);
    }

private:
    Owned<I> compressed_rows() const
    {
        return made_by<I>(
            [&](Handle<I>** made) { return exported::convert_csr(handle_.get(), VOK_SPARSE_NON_TRANSPOSE, made); });
    }

    // Computes factor * other + A; callers pass the negated shift.
    Triangle<T> triangle_of_sum(T factor, Handle<I>* other) const
    {
        const auto sum = made_by<I>([&](Handle<I>** made) {
            return exported::add(as<T>, VOK_SPARSE_NON_TRANSPOSE, other, factor, handle_.get(), made);
        });
        return triangle_of<T>(*sum, descr_);
    }

    const Owned<I> handle_;
    const Descr descr_;
};

}  // namespace

// By a handle of our own: what the caller's has prepared may be of former values, and what we prepare isn't for later.
template <class T, class I> std::unique_ptr<Matrix<T>> matrix_of(Handle<I>* handle, Descr descr)
{
    // A null clone is reported as std::bad_alloc, not as a Failure.
    Owned<I> own = shallow_clone(*handle);
    if (!own) throw std::bad_alloc();
    // Products prepare no blocks whose rows' ends have an array of their own.
    if (own->format == bsr) must(exported::convert_to_3_arrays_in_place(as<T>, own.get()));
    return std::make_unique<HandleMatrix<T, I>>(std::move(own), descr);
}

template <class T>
std::unique_ptr<Matrix<T>> matrix_of(i64 m, i64 n, const Array<T>& a, const Array<i64>& ia, const Array<i64>& ja)
{
    return std::make_unique<HandleMatrix<T, i64>>(handle_on(0, m, n, a.data(), ia.data(), ja.data()),
                                                  Descr{VOK_SPARSE_GENERAL, 0, 0});
}

template <class T> std::unique_ptr<Matrix<T>> matrix_of(i64 n, const T* a, const i64* ia, const i64* ja, i32 mode)
{
    return std::make_unique<HandleMatrix<T, i64>>(handle_on(1, n, n, a, ia, ja),
                                                  Descr{VOK_SPARSE_SYMMETRIC, mode, VOK_SPARSE_NON_UNIT});
}

// T appears in no argument of this overload, so callers have to name it. The bodies stand in this
// source file, hence the explicit instances for use elsewhere; the overloads on plain arrays need
// one per value type, their indices being i64.
#define INSTANCE(T, I) template std::unique_ptr<Matrix<T>> matrix_of<T>(Handle<I>*, Descr);
VOK_EACH_REAL_AND_INDEX(INSTANCE)
template std::unique_ptr<Matrix<float>> matrix_of(i64, i64, const Array<float>&, const Array<i64>&, const Array<i64>&);
template std::unique_ptr<Matrix<double>> matrix_of(i64, i64, const Array<double>&, const Array<i64>&,
                                                   const Array<i64>&);
template std::unique_ptr<Matrix<float>> matrix_of(i64, const float*, const i64*, const i64*, i32);
template std::unique_ptr<Matrix<double>> matrix_of(i64, const double*, const i64*, const i64*, i32);

}  // namespace vok::sparse::eigen
