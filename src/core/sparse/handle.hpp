// The sparse matrix handle and its records, as the core and the layer share them. Each exists for 32-bit
// and 64-bit indices; the value type is known from the handle, so values are void pointers here.
//
// Rules that all code keeps to:
//  - `matrix` holds the arrays that an export tells, with the values of the moment, and never changes its address. Only
//    a call that asks for it replaces or reorders them, and forgets what was derived from the old positions.
//  - Whatever is derived keeps the values of the last optimize, also `sorted_copy`.
//  - Diagonal values exist only in the record that they were computed for.
//  - nnz is for information. Arrays are sized by the lengths of the lines.
#pragma once

#include <vok/core_service.h>
#include <vok/sparse.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <limits>
#include <memory>
#include <utility>

#include "common/scalar.hpp"

namespace vok::sparse {

using Descr = vok_sparse_descr;

enum ValueType : uint32_t { double_real = 0, single_real = 1, double_complex = 2, single_complex = 3 };
enum Format : uint32_t { coo = 0, csr = 1, csc = 2, bsr = 3 };
enum BlockLayout { row_major = 0, column_major = 1 };  // in records; arguments have the codes 101 and 102

template <class T>
constexpr ValueType value_type_of = std::is_same_v<Real<T>, double> ? (is_complex<T> ? double_complex : double_real)
                                                                    : (is_complex<T> ? single_complex : single_real);

constexpr size_t value_bytes(uint32_t value_type)
{
    constexpr size_t bytes[] = {8, 4, 16, 8};
    return bytes[value_type];
}

// Whether the descriptor's type exists and has the words that it needs.
constexpr bool is_valid(const Descr& descr)
{
    const bool diag = descr.diag == VOK_SPARSE_NON_UNIT || descr.diag == VOK_SPARSE_UNIT;
    switch (descr.type) {
        case VOK_SPARSE_GENERAL:
            return true;
        case VOK_SPARSE_DIAGONAL:
        case VOK_SPARSE_BLOCK_DIAGONAL:
            return diag;
        case VOK_SPARSE_SYMMETRIC:
        case VOK_SPARSE_HERMITIAN:
        case VOK_SPARSE_TRIANGULAR:
        case VOK_SPARSE_BLOCK_TRIANGULAR:
            return diag && descr.mode >= VOK_SPARSE_LOWER && descr.mode <= VOK_SPARSE_FULL;
        default:
            return false;
    }
}

constexpr bool is_operation(i32 operation)
{
    return operation >= VOK_SPARSE_NON_TRANSPOSE && operation <= VOK_SPARSE_CONJUGATE_TRANSPOSE;
}
constexpr bool is_layout(i32 layout) { return layout == VOK_SPARSE_ROW_MAJOR || layout == VOK_SPARSE_COLUMN_MAJOR; }

// Whether the lines of a dense matrix lie apart from each other. A single one needs no distance.
constexpr bool lines_fit(i32 layout, i64 rows, i64 columns, i64 ld)
{
    const bool by_rows = layout == VOK_SPARSE_ROW_MAJOR;
    const i64 lines = by_rows ? rows : columns, length = by_rows ? columns : rows;
    return ld >= (lines > 1 ? length : 0);
}

// Whether an array is missing that a call needs. One for no numbers may be null, as data() of an empty vector is.
constexpr bool is_missing(const void* array, i64 numbers) { return !array && numbers > 0; }

// Blocks are never larger than this, so that the numbers in one can be counted.
constexpr i64 largest_block = i64(1) << 30;

// Numbers in all lines together, or -1 when they can't be counted; no memory is there for that many.
constexpr i64 count_of(i64 lines, i64 numbers)
{
    i64 count = 0;
    return __builtin_mul_overflow(lines, numbers, &count) ? -1 : count;
}

// An array from the core's allocator, which the record that takes it frees; null when there is no memory.
template <class X> X* new_array(i64 count, size_t factor = 1)
{
    size_t bytes;
    if (count < 0 || __builtin_mul_overflow(size_t(count), factor, &bytes) ||
        __builtin_mul_overflow(bytes, sizeof(X), &bytes))
        return nullptr;
    return static_cast<X*>(vok_serv_malloc(bytes, 0));
}

// Takes its memory from the core's allocator; `new` gives null when there is none.
struct CoreAllocated {
    static void* operator new(size_t bytes) noexcept { return vok_serv_malloc(bytes, 0); }
    static void operator delete(void* block) { vok_serv_free(block); }
};

// What an optimisation stage keeps in a record. Each stage derives its own, whose destructor frees it.
struct StageData : CoreAllocated {
    virtual ~StageData() = default;
};

// Positions in the matrix arrays, counted from 0, for each line.
template <class I> struct RowPositions : CoreAllocated {
    I* diag_pos = nullptr;     // the diagonal entry, or -1
    I* lower_end = nullptr;    // the first entry that isn't left of the diagonal
    I* upper_start = nullptr;  // the first entry right of it

    ~RowPositions()
    {
        for (I* array : {diag_pos, lower_end, upper_start}) vok_serv_free(array);
    }
};

struct DiagValues : CoreAllocated {
    void* diag_values = nullptr;
    void* diag_inverse = nullptr;  // reciprocals of the diagonal's numbers
    void* block_lu = nullptr;      // or factors of its blocks, with their pivots
    i64* block_pivots = nullptr;

    ~DiagValues()
    {
        for (void* array : {diag_values, diag_inverse, block_lu, static_cast<void*>(block_pivots)})
            vok_serv_free(array);
    }
};

enum DiagCacheBits : uint32_t { positions_built = 1, values_built = 2 };

// The cached diagonal of a record.
template <class I> struct DiagData : CoreAllocated {
    I missing_diag_count = 0;
    I zero_diag_count = 0;
    I singular_block_count = 0;
    uint32_t cache_bits = 0;
    RowPositions<I>* row_positions = new RowPositions<I>;
    DiagValues* inverse_block = new DiagValues;

    bool complete() const { return row_positions && inverse_block; }
    ~DiagData()
    {
        delete row_positions;
        delete inverse_block;
    }
};

// What the optimisation stages keep for a record.
template <class I> struct OptData : CoreAllocated {
    StageData* lu_bsr = nullptr;
    StageData* lu_csr = nullptr;
    StageData* dia_data = nullptr;
    StageData* esb_data = nullptr;
    StageData* sym_unit = nullptr;
    StageData* sor_work = nullptr;

    ~OptData() { clear(); }

    void clear()
    {
        for (StageData** data : {&lu_bsr, &lu_csr, &dia_data, &esb_data, &sym_unit, &sor_work})
            delete std::exchange(*data, nullptr);
    }
};

// A matrix in CSR, CSC or BSR storage. Line i (a row, a column for CSC, a row of blocks for BSR) has the
// entries from rows_start[i] up to rows_end[i], which carry the index base as the indices do.
template <class I> struct FormatRecord : CoreAllocated {
    I sorted = 0;
    I rows = 0, cols = 0;  // of blocks for BSR
    I nnz = 0;
    I index_base = 0;
    I block_size = 1;
    I block_layout = row_major;
    I owns_arrays = 1;
    I inplace_copy = 1;           // the arrays may be replaced by a copy that the record owns
    I is_sycl_cpu = 0;            // never free the arrays
    I three_array = 0;            // rows_end is rows_start + 1
    bool callers_arrays = false;  // a setter put them here, so the caller knows them even if the record owns them
    I* rows_start = nullptr;
    I* rows_end = nullptr;
    I* col_indx = nullptr;
    void* values = nullptr;
    void* conj_values = nullptr;  // the conjugates, in the kept transpose of a complex matrix
    DiagData<I>* diag_data = new DiagData<I>;
    OptData<I>* opt_data = new OptData<I>;

    FormatRecord() = default;
    FormatRecord(const FormatRecord&) = delete;
    ~FormatRecord()
    {
        if (owns_arrays && !is_sycl_cpu) {
            if (!rows_start || rows_end != rows_start + 1) vok_serv_free(rows_end);
            for (void* array : {static_cast<void*>(rows_start), static_cast<void*>(col_indx), values})
                vok_serv_free(array);
        }
        vok_serv_free(conj_values);
        delete diag_data;
        delete opt_data;
    }

    bool complete() const { return diag_data && diag_data->complete() && opt_data; }

    // Exchanges the arrays and what describes them, and leaves the derived data where they are.
    void swap_arrays(FormatRecord& other)
    {
        std::swap(sorted, other.sorted);
        std::swap(nnz, other.nnz);
        std::swap(owns_arrays, other.owns_arrays);
        std::swap(is_sycl_cpu, other.is_sycl_cpu);
        std::swap(three_array, other.three_array);
        std::swap(callers_arrays, other.callers_arrays);
        std::swap(rows_start, other.rows_start);
        std::swap(rows_end, other.rows_end);
        std::swap(col_indx, other.col_indx);
        std::swap(values, other.values);
        std::swap(conj_values, other.conj_values);
    }
};

template <class I> struct CooRecord : CoreAllocated {
    I sorted = 0;
    I rows = 0, cols = 0;
    I nnz = 0;
    I index_base = 0;
    I owns_arrays = 1;
    I inplace_copy = 1;
    I is_sycl_cpu = 0;
    bool callers_arrays = false;
    I* row_indx = nullptr;
    I* col_indx = nullptr;
    void* values = nullptr;

    CooRecord() = default;
    CooRecord(const CooRecord&) = delete;
    bool complete() const { return true; }
    ~CooRecord()
    {
        if (!owns_arrays || is_sycl_cpu) return;
        for (void* array : {static_cast<void*>(row_indx), static_cast<void*>(col_indx), values}) vok_serv_free(array);
    }
};

// An operation that the caller announced. An optimisation stage stores the function that runs it.
template <class I> struct OpHint : CoreAllocated {
    i32 operation = VOK_SPARSE_NON_TRANSPOSE;
    Descr descr = {};
    I expected_calls = 0;
    i32 dense_layout = 0;
    i32 sor_type = 0;
    void (*stored_entry)() = nullptr;
    void (*second_entry)() = nullptr;
    OpHint* next = nullptr;
};

// Vector units that kernels are written for, by the processor codes 4 to 9 of the core.
inline uint32_t kernel_family_of_machine()
{
    constexpr uint32_t families[] = {1, 2, 4, 3, 0, 3};
    const i32 code = vok_serv_cpu_detect();
    return code >= 4 && code <= 9 ? families[code - 4] : 0;
}

// An empty record, or null when there is no memory for all of it.
template <class Record> std::unique_ptr<Record> new_record()
{
    std::unique_ptr<Record> record(new Record);
    return record && record->complete() ? std::move(record) : nullptr;
}

template <class I> struct Handle : CoreAllocated {
    uint32_t value_type = double_real;
    uint32_t format = csr;
    uint32_t memory_hint = VOK_SPARSE_MEMORY_AGGRESSIVE;
    uint32_t kernel_family = kernel_family_of_machine();
    I rows = 0, cols = 0;
    union {
        FormatRecord<I>* matrix = nullptr;
        CooRecord<I>* coo_matrix;  // when the format is COO
    };
    std::unique_ptr<FormatRecord<I>> sorted_copy;  // made for routines that search the lines, unless they are in order
    FormatRecord<I>* transpose = nullptr;
    FormatRecord<I>* lower_part = nullptr;  // the full symmetric matrix of a stored triangle
    FormatRecord<I>* upper_part = nullptr;
    std::unique_ptr<StageData> sweeps;         // what triangular solves and Gauss-Seidel steps share
    std::unique_ptr<StageData> former_sweeps;  // the same from before, for the next optimize to take up
    // Only its positions, from the last sypr. Calls that overlap share them, and each may replace them.
    std::atomic<std::shared_ptr<const StageData>> mirror_positions;
    OpHint<I>* trsv_hints = nullptr;
    OpHint<I>* trsm_hints = nullptr;
    OpHint<I>* mv_hints = nullptr;
    OpHint<I>* dotmv_hints = nullptr;
    OpHint<I>* mm_hints = nullptr;
    OpHint<I>* symgs_hints = nullptr;
    OpHint<I>* lu_smoother_hints = nullptr;
    OpHint<I>* sorv_hints = nullptr;
    bool to_prepare = false;  // a hint has come since the last optimize, or what that had prepared is gone
    StageData* qr_data = nullptr;
    bool qr_tolerant = false;  // QR looks for dependent columns; a hint, which outlives qr_data

    // Conversions are refused where the variable for the result holds the source. It may still hold a handle that is
    // gone, so its address waits for many others before a new handle can get it.
    static void operator delete(void* block)
    {
        static constinit std::array<std::atomic<void*>, 256> waiting = {};
        static constinit std::atomic<size_t> count = 0;
        vok_serv_free(waiting[count++ % waiting.size()].exchange(block));
    }

    Handle() = default;
    Handle(const Handle&) = delete;
    ~Handle()
    {
        forget_derived();
        if (format == coo)
            delete coo_matrix;
        else
            delete matrix;
        for (OpHint<I>* hint : hint_lists())
            while (hint) delete std::exchange(hint, hint->next);
    }

    std::array<OpHint<I>*, 8> hint_lists() const
    {
        return {trsv_hints, trsm_hints, mv_hints, dotmv_hints, mm_hints, symgs_hints, lu_smoother_hints, sorv_hints};
    }

    // The lines in order, once ensure_sorted has seen to that.
    FormatRecord<I>& sorted_lines() const { return sorted_copy ? *sorted_copy : *matrix; }

    // For new entries: drops everything that was computed from the old ones.
    void forget_derived()
    {
        delete std::exchange(qr_data, nullptr);
        mirror_positions.store(nullptr);
        forget_prepared();
    }

    // For new values at the same positions: QR has analysed only these, and reads the values when it factors.
    void forget_prepared()
    {
        to_prepare = true;
        if (sweeps) former_sweeps = std::move(sweeps);
        sorted_copy.reset();
        for (FormatRecord<I>** part : {&transpose, &lower_part, &upper_part}) delete std::exchange(*part, nullptr);
        for (OpHint<I>* hint : hint_lists())
            for (; hint; hint = hint->next) hint->stored_entry = hint->second_entry = nullptr;
        if (format == coo || !matrix) return;
        matrix->diag_data->cache_bits = 0;
        matrix->opt_data->clear();
    }

    // For the same entries at new positions. Copies stay, unless something has looked the old positions up: then
    // there is no telling which stored function relies on them.
    void forget_positions()
    {
        delete std::exchange(qr_data, nullptr);
        if (matrix->diag_data->cache_bits) forget_prepared();
    }
};

// A handle with an empty record of its format, or null.
template <class I> std::unique_ptr<Handle<I>> new_handle(uint32_t value_type, uint32_t format, I rows, I cols)
{
    std::unique_ptr<Handle<I>> handle(new Handle<I>);
    if (!handle) return nullptr;
    handle->value_type = value_type;
    handle->format = format;
    const auto fill = [&](auto*& place) {
        place = new_record<std::remove_reference_t<decltype(*place)>>().release();
        if (!place) return false;
        place->rows = handle->rows = rows;
        place->cols = handle->cols = cols;
        return true;
    };
    const bool filled = format == coo ? fill(handle->coo_matrix) : fill(handle->matrix);
    return filled ? std::move(handle) : nullptr;
}

// The size of op(A) in single numbers; a BSR handle itself counts blocks.
template <class I> struct Shape {
    I rows, cols;
};

template <class I> Shape<I> shape_of(const Handle<I>& a, i32 operation = VOK_SPARSE_NON_TRANSPOSE)
{
    const I block = a.format == bsr && a.matrix ? a.matrix->block_size : 1;
    const Shape<I> stored{I(a.rows * block), I(a.cols * block)};
    return operation == VOK_SPARSE_NON_TRANSPOSE ? stored : Shape<I>{stored.cols, stored.rows};
}

// The lines of a compressed matrix, and how many places each has: rows and columns, or the reverse for CSC.
struct Extent {
    i64 lines, width;
};

template <class I> Extent extent(const FormatRecord<I>& record, uint32_t format)
{
    return format == csc ? Extent{record.cols, record.rows} : Extent{record.rows, record.cols};
}

}  // namespace vok::sparse
