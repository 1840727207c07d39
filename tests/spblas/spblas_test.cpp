// The classic sparse BLAS against dense matrices: every storage, kind of matrix, triangle, diagonal, operation
// and index base.
#include <vok/core_service.h>

#include "core/testing.h"
#include "guarded.hpp"
#include "layer/spblas/threaded.hpp"
#include "narrow_vectors.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

// By columns, as all dense operands here unless the storage wants them by rows.
template <class T> struct Dense {
    // The sizes come before the values because the length of the vector is computed from them.
    // Built from two numbers, the matrix is all zeros, which described() and product() count on; a
    // third item replaces the vector and has to hold rows * columns values.
    i64 rows, columns;
    std::vector<T> values = std::vector<T>(size_t(rows * columns));
    T& operator()(i64 i, i64 j) { return values[size_t(i + j * rows)]; }
    const T& operator()(i64 i, i64 j) const { return values[size_t(i + j * rows)]; }
};

// About a third of the entries, and a diagonal that makes solves well behaved.
template <class T> Dense<T> sparse_matrix(i64 rows, i64 columns)
{
    Dense<T> a{rows, columns, random_values<T>(rows * columns, 7)};
    for (i64 j = 0; j < columns; ++j)
        for (i64 i = 0; i < rows; ++i) {
            // As j * 3 is a multiple of 3, the second test depends on i alone: rows 0, 3, 6 and so
            // on keep their off-diagonal entries, scaled by 0.3, while the other rows have nothing
            // but their diagonal entry.
            if (i == j)
                a(i, j) += T(3);
            else if ((i * 5 + j * 3) % 3 != 0)
                a(i, j) = 0;
            else
                a(i, j) *= T(0.3);
        }
    return a;
}

// The kinds are G for general, S symmetric, H Hermitian, A antisymmetric, T triangular and D
// diagonal. L or U names the triangle that is read, a diagonal of U stands for ones, and the
// operation is N, T or C. The order here isn't the order in which the routines take them.
struct Letters {
    char kind, triangle, diagonal, operation;
};

// The matrix that the letters make of A, with the operation applied. Only blocks of `block` count as diagonal.
template <class T> Dense<T> described(const Dense<T>& a, const Letters& letters, i64 block = 1)
{
    const auto [kind, triangle, diagonal, operation] = letters;
    // The test's diagonals are complex, which a Hermitian one isn't; it must come through every operation as it is.
    const bool own_conjugate = kind == 'H' && operation == 'C';
    // Starts as zeros, so the branches below leave out what a triangular matrix has on its other
    // side.
    Dense<T> m{a.rows, a.columns};
    for (i64 j = 0; j < a.columns; ++j)
        for (i64 i = 0; i < a.rows; ++i) {
            // True for entries strictly inside the named triangle: (2, 0) with L, (0, 2) with U.
            // On the diagonal the value means nothing, but there the branches for G, D and i == j
            // decide first.
            const bool stored = (j < i) == (triangle == 'L');
            // G ignores the triangle and diagonal letters. D with unit diagonal is the identity
            // whatever the block size; otherwise it keeps whole blocks, so with blocks of 3 the
            // entry (3, 5) stays, as both indices divide to 1. An antisymmetric diagonal is zero
            // under either diagonal letter. Mirrored kinds read a(j, i), so they need a square
            // matrix.
            if (kind == 'G')
                m(i, j) = a(i, j);
            else if (kind == 'D')
                m(i, j) = diagonal == 'U' ? T(i == j) : i / block == j / block ? a(i, j) : T(0);
            else if (i == j)
                m(i, j) = kind == 'A' ? T(0) : diagonal == 'U' ? T(1) : own_conjugate ? conjugate(a(i, j)) : a(i, j);
            else if (stored)
                m(i, j) = a(i, j);
            else if (kind != 'T')
                m(i, j) = kind == 'S' ? a(j, i) : kind == 'H' ? conjugate(a(j, i)) : -a(j, i);
        }
    // Any letter but N turns the matrix, and C conjugates as well. A Hermitian diagonal was
    // conjugated above for C, so this second conjugation gives back the entry as it was.
    if (operation == 'N') return m;
    Dense<T> turned{a.columns, a.rows};
    for (i64 j = 0; j < a.columns; ++j)
        for (i64 i = 0; i < a.rows; ++i) turned(j, i) = operation == 'C' ? conjugate(m(i, j)) : m(i, j);
    return turned;
}

// Needs as many rows in b as a has columns, which isn't checked. The result is summed up from
// zeros, one column of a at a time.
template <class T> Dense<T> product(const Dense<T>& a, const Dense<T>& b)
{
    Dense<T> c{a.rows, b.columns};
    for (i64 j = 0; j < b.columns; ++j)
        for (i64 l = 0; l < a.columns; ++l)
            for (i64 i = 0; i < a.rows; ++i) c(i, j) += a(i, l) * b(l, j);
    return c;
}

// Dense operands as the routines take them: with more room in each column or row than is used.
template <class T> struct Padded {
    // The order of the members matters: ld is computed from rows and columns, and the length of
    // values from ld.
    bool by_rows;
    i64 rows, columns, ld;
    std::vector<T> values;

    // Entries that aren't used hold 77. The tests compare the whole vector with another Padded, so
    // a routine that writes between the columns or rows is caught. For 12 by 6 by columns, ld is
    // 14 and 12 of the 84 values are padding; by rows, ld is 8 and 24 of 96 are.
    Padded(const Dense<T>& from, bool by_rows)
        : by_rows(by_rows),
          rows(from.rows),
          columns(from.columns),
          ld((by_rows ? columns : rows) + 2),
          values(size_t(ld * (by_rows ? rows : columns)), T(77))
    {
        for (i64 j = 0; j < columns; ++j)
            for (i64 i = 0; i < rows; ++i) at(i, j) = from(i, j);
    }
    T& at(i64 i, i64 j) { return values[size_t(by_rows ? i * ld + j : i + j * ld)]; }
};

// One matrix in one storage, and the calls of its routines.
template <class T, class I> struct Storage {
    // What the arrays hold depends on the storage. In compressed rows, one has the starts, three
    // the ends and two the columns; coordinates have rows in one and columns in two; diagonals
    // have their distances in two; skyline has the pointers of the lower triangle in one and of
    // the upper in two.
    std::vector<T> values;
    std::vector<I> one, two, three;
    std::string descr;  // filled in but for the kind, triangle and diagonal
    // The sizes as the routines want them: counted in blocks for InBsr, and swapped back after the
    // transposition in InCsc.
    I m, k;
    // Handed to described() by the checks, since a diagonal matrix in block storage keeps its
    // whole diagonal blocks.
    i64 block = 1;

    // Overwrites the first three characters and leaves the fourth, which tells the index base. The
    // pointer goes to the object's own string, so the next call changes what an earlier one
    // returned.
    const char* descriptor(const Letters& l)
    {
        descr[0] = l.kind;
        descr[1] = l.triangle;
        descr[2] = l.diagonal;
        return descr.c_str();
    }
    // Besides the base of the indices, this decides how the checks lay out dense operands: by rows
    // when counting from 0, by columns when counting from 1.
    bool zero_based() const { return descr[3] == 'C'; }
    void add(T value, i64 index)
    {
        values.push_back(value);
        two.push_back(I(index));
    }

    Storage(const Dense<T>& a, bool zero_based) : descr(zero_based ? "...C" : "...F"), m(I(a.rows)), k(I(a.columns)) {}
};

// Rows with gaps between them, whose positions count from neither 0 nor 1, some with their entries out of order.
template <class T, class I> struct InCsr : Storage<T, I> {
    // The members of the base need this-> throughout, because the base class depends on the
    // template parameters.
    InCsr(const Dense<T>& a, bool zero_based) : Storage<T, I>(a, zero_based)
    {
        for (i64 i = 0; i < a.rows; ++i) {
            // Positions begin at 9 while the arrays passed begin at their first element, so an
            // entry is found by the distance from one[0]. If row 0 has 18 entries, it runs from 9
            // to 27 and row 1 begins at 28, after the gap.
            this->one.push_back(I(this->values.size() + 9));
            for (i64 step = 0; step < a.columns; ++step) {
                // Rows 3, 7, 11 and so on go from the last column to the first. Row 3 is among
                // those that sparse_matrix() fills, so it really has several entries in falling
                // order.
                const i64 j = i % 4 == 3 ? a.columns - 1 - step : step;
                if (a(i, j) != T(0)) this->add(a(i, j), j + !zero_based);
            }
            this->three.push_back(I(this->values.size() + 9));
            // The gap between rows: a NaN whose column, 1048576, is far beyond any operand here. A
            // routine that took the start of the next row for the end of this one would pick it
            // up.
            this->add(nan_value<T>(), 1 << 20);
        }
    }
    void mv(const Letters& l, T alpha, const T* x, T beta, T* y)
    {
        threaded::csrmv(l.operation, this->m, this->k, alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), x, beta, y);
    }
    // Here n is the number of columns of the dense operands, while m and k are the sizes of the
    // sparse matrix before the operation.
    void mm(const Letters& l, I n, T alpha, const T* b, I ldb, T beta, T* c, I ldc)
    {
        threaded::csrmm(l.operation, this->m, n, this->k, alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), b, ldb, beta, c, ldc);
    }
    // Solves take a single size, since their matrix is square. There is no beta: y is output
    // alone, and the checks hand it over filled with NaN.
    void sv(const Letters& l, T alpha, const T* x, T* y)
    {
        threaded::csrsv(l.operation, this->m, alpha, this->descriptor(l), this->values.data(), this->two.data(),
                        this->one.data(), this->three.data(), x, y);
    }
    void sm(const Letters& l, I n, T alpha, const T* b, I ldb, T* c, I ldc)
    {
        threaded::csrsm(l.operation, this->m, n, alpha, this->descriptor(l), this->values.data(), this->two.data(),
                        this->one.data(), this->three.data(), b, ldb, c, ldc);
    }
};

// With G the triangle and diagonal letters don't matter, and T turns the matrix without
// conjugating it.
template <class T> Dense<T> transpose(const Dense<T>& a) { return described(a, {'G', 'L', 'N', 'T'}); }

// The compressed columns of a matrix are the compressed rows of its transpose, so the base class
// builds the arrays, gaps and reversed columns included. For a matrix of 12 by 18 it sees 18 by
// 12, and the swap restores m = 12 and k = 18 for the calls. The methods below hide those of
// InCsr.
template <class T, class I> struct InCsc : InCsr<T, I> {
    InCsc(const Dense<T>& a, bool zero_based) : InCsr<T, I>(transpose(a), zero_based) { std::swap(this->m, this->k); }
    void mv(const Letters& l, T alpha, const T* x, T beta, T* y)
    {
        threaded::cscmv(l.operation, this->m, this->k, alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), x, beta, y);
    }
    void mm(const Letters& l, I n, T alpha, const T* b, I ldb, T beta, T* c, I ldc)
    {
        threaded::cscmm(l.operation, this->m, n, this->k, alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), b, ldb, beta, c, ldc);
    }
    void sv(const Letters& l, T alpha, const T* x, T* y)
    {
        threaded::cscsv(l.operation, this->m, alpha, this->descriptor(l), this->values.data(), this->two.data(),
                        this->one.data(), this->three.data(), x, y);
    }
    void sm(const Letters& l, I n, T alpha, const T* b, I ldb, T* c, I ldc)
    {
        threaded::cscsm(l.operation, this->m, n, alpha, this->descriptor(l), this->values.data(), this->two.data(),
                        this->one.data(), this->three.data(), b, ldb, c, ldc);
    }
};

template <class T, class I> struct InCoo : Storage<T, I> {
    // Number of stored entries, which is twice the number of nonzeros because each is split in
    // two.
    I count;
    InCoo(const Dense<T>& a, bool zero_based) : Storage<T, I>(a, zero_based)
    {
        // Every entry in two halves, the second ones in another order.
        for (i64 half = 0; half < 2; ++half)
            for (i64 p = 0; p < a.rows * a.columns; ++p) {
                // The first pass goes down the columns, the second along the rows. In a matrix of
                // 12 by 18, p = 13 is entry (1, 1) in the first and (0, 13) in the second.
                const i64 i = half ? p / a.columns : p % a.rows, j = half ? p % a.columns : p / a.rows;
                if (a(i, j) == T(0)) continue;
                this->one.push_back(I(i + !zero_based));
                // Both halves have the same indices, so a routine has to add up repeated entries;
                // one that kept just the last would be off by a factor of two.
                this->add(a(i, j) * T(0.5), j + !zero_based);
            }
        count = I(this->values.size());
    }
    void mv(const Letters& l, T alpha, const T* x, T beta, T* y)
    {
        threaded::coomv(l.operation, this->m, this->k, alpha, this->descriptor(l), this->values.data(),
                        this->one.data(), this->two.data(), count, x, beta, y);
    }
    void mm(const Letters& l, I n, T alpha, const T* b, I ldb, T beta, T* c, I ldc)
    {
        threaded::coomm(l.operation, this->m, n, this->k, alpha, this->descriptor(l), this->values.data(),
                        this->one.data(), this->two.data(), count, b, ldb, beta, c, ldc);
    }
    void sv(const Letters& l, T alpha, const T* x, T* y)
    {
        threaded::coosv(l.operation, this->m, alpha, this->descriptor(l), this->values.data(), this->one.data(),
                        this->two.data(), count, x, y);
    }
    void sm(const Letters& l, I n, T alpha, const T* b, I ldb, T* c, I ldc)
    {
        threaded::coosm(l.operation, this->m, n, alpha, this->descriptor(l), this->values.data(), this->one.data(),
                        this->two.data(), count, b, ldb, c, ldc);
    }
};

// Each block is stored, zeros included, and rows of blocks follow each other without gaps, so the
// end of one is the start of the next. ShortForms relies on that.
template <class T, class I> struct InBsr : Storage<T, I> {
    using Storage<T, I>::block;
    InBsr(const Dense<T>& a, bool zero_based, i64 order = 3) : Storage<T, I>(a, zero_based)
    {
        block = order;
        // The division drops what doesn't fill a block, so both sizes have to be multiples of the
        // order. The sizes 12, 18 and 15 in check() are multiples of the default 3.
        this->m = I(a.rows / block);
        this->k = I(a.columns / block);
        for (i64 i = 0; i < this->m; ++i) {
            this->one.push_back(I(this->two.size() + !zero_based));
            for (i64 step = 0; step < this->k; ++step) {
                // Odd rows start at the second block and finish with the first: with five blocks,
                // the order is 1, 2, 3, 4, 0.
                const i64 j = i % 2 ? (step + 1) % this->k : step;  // some rows are out of order
                this->two.push_back(I(j + !zero_based));
                // Inside a block the entries go by rows when counting from 0 and by columns when
                // counting from 1. With order 3, p = 1 is the entry (0, 1) of the block in the
                // first case and (1, 0) in the second.
                for (i64 p = 0; p < block * block; ++p)
                    this->values.push_back(zero_based ? a(i * block + p / block, j * block + p % block)
                                                      : a(i * block + p % block, j * block + p / block));
            }
            this->three.push_back(I(this->two.size() + !zero_based));
        }
    }
    void mv(const Letters& l, T alpha, const T* x, T beta, T* y)
    {
        threaded::bsrmv(l.operation, this->m, this->k, I(block), alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), x, beta, y);
    }
    void mm(const Letters& l, I n, T alpha, const T* b, I ldb, T beta, T* c, I ldc)
    {
        threaded::bsrmm(l.operation, this->m, n, this->k, I(block), alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), b, ldb, beta, c, ldc);
    }
    void sv(const Letters& l, T alpha, const T* x, T* y)
    {
        threaded::bsrsv(l.operation, this->m, I(block), alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), x, y);
    }
    void sm(const Letters& l, I n, T alpha, const T* b, I ldb, T* c, I ldc)
    {
        threaded::bsrsm(l.operation, this->m, n, I(block), alpha, this->descriptor(l), this->values.data(),
                        this->two.data(), this->one.data(), this->three.data(), b, ldb, c, ldc);
    }
};

// All diagonals of the matrix are stored, even those that are zero. Distances have no index base,
// so the second parameter is ignored and the descriptor says F, which makes the dense operands go
// by columns.
template <class T, class I> struct InDia : Storage<T, I> {
    I ld, count;
    InDia(const Dense<T>& a, bool) : Storage<T, I>(a, false), ld(I(a.rows + 1)), count(I(a.rows + a.columns - 1))
    {
        // Places that no entry fills stay NaN: the extra row that ld leaves, and the parts of each
        // diagonal that lie outside the matrix. Reading one would spoil the result.
        this->values.assign(size_t(ld) * count, nan_value<T>());
        for (i64 d = 0; d < count; ++d) {
            // With 12 rows and 29 diagonals, d = 0, 1 and 5 give the distances -11, -4 and -5.
            // Sizes whose count is a multiple of 7 would repeat some diagonals and miss others.
            const i64 distance = (d * 7) % count - (a.rows - 1);  // in no order; 7 and the count have no divisor
            this->two.push_back(I(distance));
            // An entry is kept at its row number, not at its place along the diagonal. For
            // distance -1, place 0 is left NaN and place 1 holds a(1, 0).
            for (i64 i = 0; i < a.rows; ++i)
                if (i + distance >= 0 && i + distance < a.columns)
                    this->values[size_t(i + d * ld)] = a(i, i + distance);
        }
    }
    void mv(const Letters& l, T alpha, const T* x, T beta, T* y)
    {
        threaded::diamv(l.operation, this->m, this->k, alpha, this->descriptor(l), this->values.data(), ld,
                        this->two.data(), count, x, beta, y);
    }
    void mm(const Letters& l, I n, T alpha, const T* b, I ldb, T beta, T* c, I ldc)
    {
        threaded::diamm(l.operation, this->m, n, this->k, alpha, this->descriptor(l), this->values.data(), ld,
                        this->two.data(), count, b, ldb, beta, c, ldc);
    }
    void sv(const Letters& l, T alpha, const T* x, T* y)
    {
        threaded::diasv(l.operation, this->m, alpha, this->descriptor(l), this->values.data(), ld, this->two.data(),
                        count, x, y);
    }
    void sm(const Letters& l, I n, T alpha, const T* b, I ldb, T* c, I ldc)
    {
        threaded::diasm(l.operation, this->m, n, alpha, this->descriptor(l), this->values.data(), ld, this->two.data(),
                        count, b, ldb, c, ldc);
    }
};

// Holds both triangles, one after the other, since the triangle letter says which one the arrays have.
template <class T, class I> struct InSkyline : Storage<T, I> {
    // The upper triangle by columns; the inherited values hold the lower one by rows.
    std::vector<T> upper;
    // The descriptor says F for either base, so dense operands go by columns; the parameter does
    // no more than make the pointers start at 0 or 1.
    InSkyline(const Dense<T>& a, bool zero_based) : Storage<T, I>(a, false)
    {
        for (const bool lower : {true, false}) {
            auto& values = lower ? this->values : upper;
            auto& starts = lower ? this->one : this->two;
            for (i64 i = 0; i < a.rows; ++i) {
                starts.push_back(I(values.size() + !zero_based));
                // Skips the leading zeros of row i, or of column i for the upper triangle, but
                // stops at the diagonal, which is stored even if it is zero. From the first
                // nonzero on, zeros are stored too: if it is at 2 in row 5, the row takes four
                // values.
                i64 first = 0;
                while (first < i && (lower ? a(i, first) : a(first, i)) == T(0)) ++first;
                for (i64 j = first; j <= i; ++j) values.push_back(lower ? a(i, j) : a(j, i));
            }
            starts.push_back(I(values.size() + !zero_based));
        }
    }
    // Any letter but L gets the upper arrays, and pntr() has to choose alike. UnlistedLetters
    // passes an X here.
    const T* val(const Letters& l) const { return l.triangle == 'L' ? this->values.data() : upper.data(); }
    const I* pntr(const Letters& l) const { return l.triangle == 'L' ? this->one.data() : this->two.data(); }
    void mv(const Letters& l, T alpha, const T* x, T beta, T* y)
    {
        threaded::skymv(l.operation, this->m, this->k, alpha, this->descriptor(l), val(l), pntr(l), x, beta, y);
    }
    void mm(const Letters& l, I n, T alpha, const T* b, I ldb, T beta, T* c, I ldc)
    {
        threaded::skymm(l.operation, this->m, n, this->k, alpha, this->descriptor(l), val(l), pntr(l), b, ldb, beta, c,
                        ldc);
    }
    void sv(const Letters& l, T alpha, const T* x, T* y)
    {
        threaded::skysv(l.operation, this->m, alpha, this->descriptor(l), val(l), pntr(l), x, y);
    }
    void sm(const Letters& l, I n, T alpha, const T* b, I ldb, T* c, I ldc)
    {
        threaded::skysm(l.operation, this->m, n, alpha, this->descriptor(l), val(l), pntr(l), b, ldb, c, ldc);
    }
};

// Typed tests take one type per case, so the value and index types travel together in this one.
template <class T, class I> struct Types {
    using Value = T;
    using Index = I;
};
using AllTypes = testing::Types<Types<float, i32>, Types<float, i64>, Types<double, i32>, Types<double, i64>,
                                Types<std::complex<float>, i32>, Types<std::complex<float>, i64>,
                                Types<std::complex<double>, i32>, Types<std::complex<double>, i64>>;

// Compares each storage with a dense reference: described() says which matrix the letters mean,
// product() multiplies with it, and the results of the routines have to come near that.
template <class Both> class Spblas : public testing::Test {
protected:
    using T = typename Both::Value;
    using I = typename Both::Index;
    i64 columns = 6;  // a group of columns that share a pass over the matrix, and two more
    const T alpha = value<T>(0.5, -1);

    // Lets allocations succeed again, also after a test that made them fail and ended early, so
    // that the next test isn't affected.
    void TearDown() override { vok_core_test_fail_allocations_after(-1); }

    // Calls run with 12 combinations of triangle, diagonal and operation for each letter in kinds.
    // The trace names the letters in the message of a failure.
    template <class Run> static void for_all_letters(const char* kinds, const Run& run)
    {
        for (const char* kind = kinds; *kind; ++kind)
            for (const char triangle : {'L', 'U'})
                for (const char diagonal : {'N', 'U'})
                    for (const char operation : {'N', 'T', 'C'}) {
                        const Letters letters{*kind, triangle, diagonal, operation};
                        SCOPED_TRACE(testing::Message() << *kind << triangle << diagonal << " op " << operation);
                        run(letters);
                    }
    }

    // What the letters mean to skyline storage, which knows no conjugates.
    template <class Stored> static Letters effective(Letters letters)
    {
        // Changes the reference alone. The routine still gets the letters C and H, and has to
        // treat them like T and S.
        if constexpr (std::is_same_v<Stored, InSkyline<T, I>>) {
            if (letters.operation == 'C') letters.operation = 'T';
            if (letters.kind == 'H') letters.kind = 'S';
        }
        return letters;
    }

    // The trailing arguments go on to the constructor of the storage; InBsr takes its block order
    // that way.
    template <class Stored> void check_products(const char* kinds, const Dense<T>& a, bool zero_based, auto... order)
    {
        SCOPED_TRACE(zero_based ? "from 0" : "from 1");
        Stored stored(a, zero_based, order...);
        const bool by_rows = stored.zero_based();
        for_all_letters(kinds, [&](const Letters& letters) {
            // The operation is already applied to m, so b has as many rows as m has columns, and c
            // as many as m has rows, for transposed products too.
            const Dense<T> m = described(a, effective<Stored>(letters), stored.block);
            const Dense<T> b{m.columns, columns, random_values<T>(m.columns * columns, 3)};
            Dense<T> c{m.rows, columns, random_values<T>(m.rows * columns, 4)}, expected = product(m, b);
            // The diagonal letter also picks beta, so each kind is run both with a beta that keeps
            // the old result and with zero.
            const T beta = letters.diagonal == 'N' ? value<T>(2, 1) : T(0);
            for (size_t i = 0; i < c.values.size(); ++i) {
                // The expected value must be computed before c is overwritten. With beta zero, c
                // then becomes NaN, so a routine that multiplies the old result by zero instead of
                // ignoring it fails.
                expected.values[i] = alpha * expected.values[i] + beta * c.values[i];
                if (beta == T(0)) c.values[i] = nan_value<T>();
            }
            // The vector form is checked on the first column: y is a copy, so c keeps its start
            // values for the product with all columns below.
            std::vector<T> y(c.values.begin(), c.values.begin() + m.rows);
            stored.mv(letters, alpha, b.values.data(), beta, y.data());
            expect_near(y, {expected.values.begin(), expected.values.begin() + m.rows}, tolerance<T>(4 * m.columns));

            Padded<T> result(c, by_rows), wanted(expected, by_rows), operand(b, by_rows);
            stored.mm(letters, I(columns), alpha, operand.values.data(), I(operand.ld), beta, result.values.data(),
                      I(result.ld));
            // Compares the padding too, which both sides start with as 77.
            expect_near(result.values, wanted.values, tolerance<T>(4 * m.columns));
        });
    }

    // Solves for a right-hand side that a known X gives.
    template <class Stored> void check_solves(const char* kinds, const Dense<T>& a, bool zero_based, auto... order)
    {
        SCOPED_TRACE(zero_based ? "from 0" : "from 1");
        Stored stored(a, zero_based, order...);
        const bool by_rows = stored.zero_based();
        for_all_letters(kinds, [&](const Letters& letters) {
            const Dense<T> x{a.rows, columns, random_values<T>(a.rows * columns, 3)};
            // With b = op(A) * x, solving op(A) * y = alpha * b has to give alpha * x. That needs
            // a square matrix, so a.rows serves for all sizes.
            const Dense<T> b = product(described(a, effective<Stored>(letters), stored.block), x);
            Dense<T> expected = x, unset = x;
            for (T& entry : expected.values) entry *= alpha;
            // Results start as NaN, so an entry that the solve doesn't write or that it reads
            // first can't pass.
            for (T& entry : unset.values) entry = nan_value<T>();
            std::vector<T> y(size_t(a.rows), nan_value<T>());
            stored.sv(letters, alpha, b.values.data(), y.data());
            // A solve carries the rounding errors of earlier unknowns into later ones, so it gets
            // a hundred times the tolerance.
            const Real<T> close = 100 * tolerance<T>(a.rows);
            expect_near(y, {expected.values.begin(), expected.values.begin() + a.rows}, close);

            Padded<T> result(unset, by_rows), wanted(expected, by_rows), operand(b, by_rows);
            stored.sm(letters, I(columns), alpha, operand.values.data(), I(operand.ld), result.values.data(),
                      I(result.ld));
            expect_near(result.values, wanted.values, close);
        });
    }

    // The rectangular kinds can't include those that mirror a triangle, as described() would read
    // outside the matrix. The sizes suit the storages: all are multiples of the block order 3, and
    // both 12 + 18 - 1 and 15 + 15 - 1 are 29, which has no divisor in common with the 7 in InDia.
    template <class Stored> void check(const char* rectangular, const char* square)
    {
        for (const bool zero_based : {false, true}) {
            check_products<Stored>(rectangular, sparse_matrix<T>(12, 18), zero_based);
            check_products<Stored>(square, sparse_matrix<T>(15, 15), zero_based);
            check_solves<Stored>("TD", sparse_matrix<T>(15, 15), zero_based);
        }
    }
};
TYPED_TEST_SUITE(Spblas, AllTypes);

#define TYPES                            \
    using T = typename TypeParam::Value; \
    using I = typename TypeParam::Index;

// By rows, a single group of columns has other kernels than more.
TYPED_TEST(Spblas, Csr)
{
    TYPES
    for (const i64 columns : {4, 6}) {
        // Four columns are exactly one group; six are a group and two more.
        this->columns = columns;
        this->template check<InCsr<T, I>>("G", "GSHATD");
    }
}

// In a long row, the part beside the diagonal is looked for first. The entries of the list are repeated.
TYPED_TEST(Spblas, LongRows)
{
    TYPES
    const Dense<T> a = sparse_matrix<T>(60, 60);
    // Rows 3, 15, 27, 39 and 51 are both filled by sparse_matrix() and reversed by InCsr, so long
    // rows occur in rising and in falling order.
    this->template check_products<InCsr<T, I>>("ST", a, false);
    this->template check_solves<InCsr<T, I>>("T", a, false);
    this->template check_solves<InCoo<T, I>>("T", a, false);
}

TYPED_TEST(Spblas, Csc) { TYPES this->template check<InCsc<T, I>>("G", "GSHATD"); }
TYPED_TEST(Spblas, Coo) { TYPES this->template check<InCoo<T, I>>("G", "GSHATD"); }
TYPED_TEST(Spblas, Bsr) { TYPES this->template check<InBsr<T, I>>("G", "GSHATD"); }
TYPED_TEST(Spblas, Diagonals) { TYPES this->template check<InDia<T, I>>("G", "GSHATD"); }
// G is left out because the arrays passed hold one triangle, from which a general matrix can't be
// read.
TYPED_TEST(Spblas, Skyline) { TYPES this->template check<InSkyline<T, I>>("", "SHATD"); }

// Orders with kernels of their own and others, against columns that fill their vectors, overlap in them, or leave some.
TYPED_TEST(Spblas, BlockOrdersAndColumnCounts)
{
    TYPES
    const std::pair<i64, i64> cases[] = {{1, 35}, {2, 33}, {2, 7}, {3, 17}, {4, 9},
                                         {5, 3},  {6, 2},  {7, 1}, {8, 4},  {11, 5}};
    for (const auto& [order, columns] : cases)
        for (const bool zero_based : {false, true}) {
            SCOPED_TRACE(testing::Message() << "order " << order << ", columns " << columns);
            this->columns = columns;
            // The argument is true for i64 and false for i32, so each value type runs under both
            // settings without more cases.
            const NarrowVectors narrow(sizeof(I) == 8);
            // Three blocks each way, whatever the order, so the middle row of blocks is one that
            // InBsr stores out of order.
            const Dense<T> a = sparse_matrix<T>(3 * order, 3 * order);
            this->template check_products<InBsr<T, I>>("GSHATD", a, zero_based, order);
            this->template check_solves<InBsr<T, I>>("TD", a, zero_based, order);
        }
}

// No such matrix is Hermitian, but the operation letter still says how long the vectors are.
TEST(SpblasBsr, AHermitianProductThatIsNotSquareStaysInItsVectors)
{
    using T = std::complex<double>;
    // One row and three columns with blocks of one: 2 at column 0 and i at column 2. The second
    // array serves as the column indices.
    const i32 starts[] = {0, 2}, columns[] = {0, 2};
    const T row[] = {2, T(0, 1)};
    // Under C the operand has m = 1 value and the result k = 3. Mirroring the entry at column 2,
    // as in a true Hermitian product, would need from[2], which isn't there.
    const Guarded<T> from(std::vector<T>{5}), to(std::vector<T>(3, nan_value<T>()));
    threaded::bsrmv('C', 1, 3, 1, T(1), "HUNC", row, columns, starts, starts + 1, from.data(), T(0), to.data());
    // The conjugate transpose times 5 gives 2 * 5 = 10, nothing for the empty column, and -i * 5.
    EXPECT_EQ(std::vector<T>(to.data(), to.data() + 3), (std::vector<T>{10, 0, T(0, -5)}));
}

// The short routines take letters one by one instead of a descriptor.
TYPED_TEST(Spblas, ShortForms)
{
    TYPES
    constexpr i64 m = 15;
    const Dense<T> a = sparse_matrix<T>(m, m);
    const Dense<T> x{m, 1, random_values<T>(m, 3)};
    std::vector<T> y(size_t(m), nan_value<T>());
    // The short products have no alpha or beta, so the result is the plain product. Filling y with
    // NaN afterwards keeps the next routine from passing on what this one left.
    const auto expect = [&](const Letters& letters, i64 block = 1) {
        expect_near(y, product(described(a, letters, block), x).values, tolerance<T>(4 * m));
        std::fill(y.begin(), y.end(), nan_value<T>());
    };
    // Here x is the right-hand side. The solution isn't known beforehand, so it is multiplied by
    // the matrix again and has to give x.
    const auto expect_solved = [&](const Letters& letters) {
        expect_near(product(described(a, letters), Dense<T>{m, 1, y}).values, x.values, 100 * tolerance<T>(m));
        std::fill(y.begin(), y.end(), nan_value<T>());
    };
    for (const int base : {0, 1}) {
        SCOPED_TRACE(base);
        InCoo<T, I> coo(a, base == 0);
        InBsr<T, I> bsr(a, base == 0);
        // The short routines take one array of m + 1 pointers instead of starts and ends. With no
        // gaps between the rows, the starts and the last end make it: 1, 6, 11, 16, 21 and 26 for
        // five rows of five blocks counted from 1.
        bsr.one.push_back(bsr.three.back());
        std::vector<T> val;
        // Built by hand, because InCsr leaves gaps between its rows and counts positions from 9,
        // which a single array of pointers can't express.
        std::vector<I> ia{I(base)}, ja;
        for (i64 i = 0; i < m; ++i) {
            for (i64 j = 0; j < m; ++j)
                if (a(i, j) != T(0)) {
                    val.push_back(a(i, j));
                    ja.push_back(I(j + base));
                }
            ia.push_back(I(val.size() + size_t(base)));
        }
        // This and the next two lambdas put the arrays of a storage behind the base and the
        // letters, so a call below names just the routine and its letters.
        const auto csr = [&](auto routine, auto... letters) {
            routine(base, letters..., I(m), val.data(), ia.data(), ja.data(), x.values.data(), y.data());
        };
        const auto entries = [&](auto routine, auto... letters) {
            routine(base, letters..., I(m), coo.values.data(), coo.one.data(), coo.two.data(), coo.count,
                    x.values.data(), y.data());
        };
        const auto blocks = [&](auto routine, auto... letters) {
            routine(base, letters..., bsr.m, I(bsr.block), bsr.values.data(), bsr.one.data(), bsr.two.data(),
                    x.values.data(), y.data());
        };
        for (const char trans : {'N', 'T', 'C'}) {
            // The names stand for routines of several value and index types, which can't be passed
            // as one argument; the lambda leaves the choice to the call.
            csr([](auto... all) { threaded::csrgemv(all...); }, trans);
            expect({'G', 'L', 'N', trans});
            entries([](auto... all) { threaded::coogemv(all...); }, trans);
            expect({'G', 'L', 'N', trans});
            blocks([](auto... all) { threaded::bsrgemv(all...); }, trans);
            expect({'G', 'L', 'N', trans});
            for (const char uplo : {'L', 'U'})
                for (const char diag : {'N', 'U'}) {
                    const Letters letters{'T', uplo, diag, trans};
                    // The routines want triangle, operation, diagonal, while Letters has the
                    // diagonal before the operation.
                    csr([](auto... all) { threaded::csrtrsv(all...); }, uplo, trans, diag);
                    expect_solved(letters);
                    entries([](auto... all) { threaded::cootrsv(all...); }, uplo, trans, diag);
                    expect_solved(letters);
                    blocks([](auto... all) { threaded::bsrtrsv(all...); }, uplo, trans, diag);
                    expect_solved(letters);
                }
        }
        for (const char uplo : {'L', 'U'}) {
            csr([](auto... all) { threaded::csrsymv(all...); }, uplo);
            expect({'S', uplo, 'N', 'N'});
            entries([](auto... all) { threaded::coosymv(all...); }, uplo);
            expect({'S', uplo, 'N', 'N'});
            blocks([](auto... all) { threaded::bsrsymv(all...); }, uplo);
            expect({'S', uplo, 'N', 'N'});
        }
    }
    // Outside the loop over the bases, since distances have none and these routines take no base.
    InDia<T, I> dia(a, false);
    const auto diagonals = [&](auto routine, auto... letters) {
        routine(letters..., I(m), dia.values.data(), dia.ld, dia.two.data(), dia.count, x.values.data(), y.data());
    };
    for (const char uplo : {'L', 'U'}) {
        diagonals([](auto... all) { threaded::diasymv(all...); }, uplo);
        expect({'S', uplo, 'N', 'N'});
        diagonals([](auto... all) { threaded::diatrsv(all...); }, uplo, 'C', 'N');
        expect_solved({'T', uplo, 'N', 'C'});
    }
    diagonals([](auto... all) { threaded::diagemv(all...); }, 'C');
    expect({'G', 'L', 'N', 'C'});
}

// A letter that a routine doesn't list is no error; what it means differs from storage to storage.
TYPED_TEST(Spblas, UnlistedLetters)
{
    TYPES
    constexpr i64 m = 15;
    const Dense<T> a = sparse_matrix<T>(m, m);
    const Dense<T> x{m, 1, random_values<T>(m, 3)}, old{m, 1, random_values<T>(m, 4)};
    const T two(2);
    // The call always passes a beta of two; the parameter beta is the factor that the old y is
    // expected to end up with. The expected values are summed before the call, as it overwrites y.
    const auto expect = [&](auto&& stored, const Letters& given, const Dense<T>& matrix, T beta) {
        std::vector<T> y = old.values, expected = product(matrix, x).values;
        for (size_t i = 0; i < y.size(); ++i) expected[i] += beta * y[i];
        stored.mv(given, T(1), x.values.data(), two, y.data());
        expect_near(y, expected, tolerance<T>(4 * m));
    };
    const Dense<T> nothing{m, m};
    const Letters unknown{'X', 'X', 'X', 'N'}, triangle{'t', 'x', 'x', 'x'};
    // An unknown kind makes the compressed rows and columns return with y as it was, hence a
    // factor of 1. Coordinates and diagonals add nothing either, but still scale y by two.
    expect(InCsr<T, I>(a, false), unknown, nothing, T(1));
    expect(InCsc<T, I>(a, false), unknown, nothing, T(1));
    expect(InCoo<T, I>(a, false), unknown, nothing, two);
    expect(InDia<T, I>(a, false), unknown, nothing, two);
    // Block storage takes an unknown kind for symmetric with the lower triangle, and skyline
    // storage takes it for the identity, so there y becomes x + 2 * y.
    expect(InBsr<T, I>(a, false), unknown, described(a, {'S', 'L', 'N', 'N'}), two);
    expect(InSkyline<T, I>(a, false), unknown, described(a, {'D', 'L', 'U', 'N'}), two);
    // A lower-case t counts as T, but the other unknown letters differ. Compressed rows and
    // coordinates read them as upper, unit and conjugate transposed; blocks as lower, not unit and
    // transposed; skyline as upper, not unit and transposed.
    expect(InCsr<T, I>(a, false), triangle, described(a, {'T', 'U', 'U', 'C'}), two);
    expect(InCoo<T, I>(a, false), triangle, described(a, {'T', 'U', 'U', 'C'}), two);
    expect(InBsr<T, I>(a, false), triangle, described(a, {'T', 'L', 'N', 'T'}), two);
    expect(InSkyline<T, I>(a, false), triangle, described(a, {'T', 'U', 'N', 'T'}), two);
}

TYPED_TEST(Spblas, CooSolvesWithoutMemory)
{
    // Stays in force through all the solves until TearDown() lifts it. The solves still have to
    // give the right result.
    TYPES
    vok_core_test_fail_allocations_after(0);
    this->template check_solves<InCoo<T, I>>("TD", sparse_matrix<T>(15, 15), false);
}

TEST(SpblasBsr, ASolveWithoutMemoryShowsInItsResult)
{
    // One diagonal block of order 2 and two right-hand sides. With the leading dimension 3, the
    // results belong in c[0], c[1], c[3] and c[4], and c[2] is padding.
    const double block[] = {2, 1, 1, 3}, b[] = {1, 2, 3, 4};
    for (const i32 base : {0, 1}) {
        const i32 starts[] = {base, base + 1};
        double c[5] = {};
        vok_core_test_fail_allocations_after(0);
        threaded::bsrsm('N', 1, 2, 2, 1.0, base ? "DLNF" : "DLNC", block, &base, starts, starts + 1, b, 2, c, 3);
        // A plain TEST has no TearDown() to do this, so the limit is lifted right after the call.
        vok_core_test_fail_allocations_after(-1);
        // No argument reports a failure, so the results have to be NaN, while the padding keeps
        // its zero.
        for (int i = 0; i < 5; ++i) EXPECT_EQ(std::isnan(c[i]), i != 2) << i;
    }
}

// Diagonals that run through several strips of the result, and begin and end within them.
TEST(SpblasDia, LongDiagonals)
{
    // The distances give 15000, 23617, 40000, 39999 and 1 entries. The last diagonal is nothing
    // but the corner (0, 39999).
    const i64 m = 40000, count = 5, distances[count] = {-25000, 16383, 0, -1, 39999};
    const auto values = random_values<double>(m * count), x = random_values<double>(m, 2);
    for (const char* letters : {"GLNF", "SLNF", "SUNF"})
        for (const char* operation : {"N", "T"}) {
            std::vector<double> y(m, nan_value<double>()), expected(m);
            for (i64 d = 0; d < count; ++d)
                for (i64 i = 0, j = distances[d]; i < m && j < m; ++i, ++j) {
                    const bool mirrored = letters[0] == 'S';
                    // Skips rows above the start of a diagonal below the main one, such as the
                    // first 25000 at distance -25000, and for a symmetric matrix the triangle that
                    // isn't named.
                    if (j < 0 || (mirrored && (letters[1] == 'L' ? j > i : j < i))) continue;
                    const double value = values[size_t(i + d * m)];
                    // A symmetric entry counts at (i, j) and again at (j, i), except on the
                    // diagonal, where it would be added twice. A general one counts once, at the
                    // place that the operation gives it.
                    if (mirrored || *operation == 'N') expected[size_t(i)] += value * x[size_t(j)];
                    if (mirrored ? i != j : *operation == 'T') expected[size_t(j)] += value * x[size_t(i)];
                }
            const double one = 1, zero = 0;
            // Calls the exported routine itself, which takes all its arguments by address.
            vok_spblas_vok_ddiamv(operation, &m, &m, &one, letters, values.data(), &m, distances, &count, x.data(),
                                  &zero, y.data());
            expect_near(y, expected, tolerance<double>(count));
        }
}

// The main diagonal in two parts, through several strips, between others that must not be read.
TEST(SpblasDia, SolveWithTheDiagonalAlone)
{
    // Distance 0 appears twice, and its two parts have to be added. The diagonals at -1 and 2 keep
    // their NaN.
    const i64 m = 600, count = 4, distances[count] = {-1, 0, 2, 0};
    std::vector<double> values(m * count, nan_value<double>()), y(m);
    for (i64 i = 0; i < m; ++i) {
        // The parts i and 1 add up to i + 1, so 3 * (i + 1) / (i + 1) is 3 in each row. In row 0
        // the first part is zero, so dividing by it alone would fail.
        values[size_t(m + i)] = double(i);
        values[size_t(3 * m + i)] = 1;
        y[size_t(i)] = double(i + 1);
    }
    // The right-hand side and the result are the same vector, so this also covers a solve in
    // place.
    threaded::diasv('N', m, 3.0, "DLNF", values.data(), m, distances, count, y.data(), y.data());
    EXPECT_EQ(y, std::vector<double>(m, 3));
}

// Entries outside the matrix count for nothing, whether or not there is memory to sort the entries.
TEST(SpblasCoo, SolvesLeaveOutEntriesBeyondTheMatrix)
{
    // Counted from 1, the upper triangle is 2, 1 over 0, 4, and the entry 100 is in column 3 of a
    // matrix of order 2.
    const i64 m = 2, nnz = 4, rows[] = {1, 2, 1, 1}, columns[] = {1, 2, 2, 3};
    const double values[] = {2, 4, 1, 100}, x[] = {2, 9};
    for (const i64 allocations : {-1, 0}) {
        std::vector<double> y{0, 0, 55};
        vok_core_test_fail_allocations_after(allocations);
        vok_spblas_vok_dcootrsv("U", "T", "N", &m, values, rows, columns, &nnz, x, y.data());
        vok_core_test_fail_allocations_after(-1);
        // Transposed, the first unknown is 2 / 2 = 1 and the second (9 - 1 * 1) / 4 = 2. The 55
        // lies where the entry in column 3 would write.
        EXPECT_EQ(y, (std::vector<double>{1, 2, 55}));
    }
}

// The three arrays of a result, or of an operand, that count from 1.
template <class T, class I> struct Triple {
    std::vector<T> values;
    std::vector<I> columns, starts;

    // With backwards, each row has its columns in falling order, for operands that a routine has
    // to sort.
    explicit Triple(const Dense<T>& a, bool backwards = false) : starts{1}
    {
        for (i64 i = 0; i < a.rows; ++i) {
            for (i64 step = 0; step < a.columns; ++step) {
                const i64 j = backwards ? a.columns - 1 - step : step;
                if (a(i, j) != T(0)) {
                    values.push_back(a(i, j));
                    columns.push_back(I(j + 1));
                }
            }
            starts.push_back(I(values.size() + 1));
        }
    }
    // For results: room entries to fill, and starts of -5, which no valid pointer can be, so those
    // that are never written stand out.
    Triple(i64 rows, i64 room) : values(size_t(room)), columns(size_t(room)), starts(size_t(rows + 1), I(-5)) {}

    // Adds entries up, so a column that a routine wrote twice in a row isn't hidden by the last
    // one.
    Dense<T> dense(i64 columns_of_all) const
    {
        Dense<T> a{i64(starts.size()) - 1, columns_of_all};
        for (i64 i = 0; i < a.rows; ++i)
            for (I p = starts[size_t(i)]; p < starts[size_t(i + 1)]; ++p)
                a(i, columns[size_t(p - 1)] - 1) += values[size_t(p - 1)];
        return a;
    }
};

// Runs a routine that makes a sparse result in all the ways that callers do.
template <class T, class I, class Routine> void check_result(const Dense<T>& expected, const Routine& routine)
{
    const Real<T> close = tolerance<T>(100);
    // The -9 shows whether info is written at all.
    I info = -9, room = 0;
    Triple<T, I> counted(expected.rows, 0);
    // Request 1 writes just the row pointers, so a result without room for entries will do. The
    // last pointer, less the 1 it counts from, gives the size for the later requests.
    routine(I(1), counted, &room, &info);
    ASSERT_EQ(info, 0);
    const I size = counted.starts.back() - 1;

    // With the row pointers at hand, the room isn't looked at.
    Triple<T, I> filled(expected.rows, size);
    // Request 2 needs the pointers of request 1 and fills in columns and values. It has to leave
    // the pointers as they are.
    filled.starts = counted.starts;
    routine(I(2), filled, &room, &info);
    ASSERT_EQ(info, 0);
    EXPECT_EQ(filled.starts, counted.starts);
    expect_near(filled.dense(expected.columns).values, expected.values, close);
    for (i64 i = 0; i < expected.rows; ++i)
        EXPECT_TRUE(std::is_sorted(&filled.columns[size_t(filled.starts[size_t(i)] - 1)],
                                   &filled.columns[0] + filled.starts[size_t(i + 1)] - 1));

    // Request 0 counts and fills in one call, here with exactly the room it needs.
    room = size;
    Triple<T, I> at_once(expected.rows, size);
    routine(I(0), at_once, &room, &info);
    ASSERT_EQ(info, 0);
    expect_near(at_once.dense(expected.columns).values, expected.values, close);

    // One entry short, so the last row doesn't fit. Its number, counted from 1, is expected in
    // info, the last pointer is to stand where that row would begin, and the final value must stay
    // 55.
    room = size - 1;
    Triple<T, I> cut(expected.rows, size);
    cut.values.back() = T(55);
    routine(I(0), cut, &room, &info);
    EXPECT_EQ(info, expected.rows);
    EXPECT_EQ(cut.values.back(), T(55));
    EXPECT_EQ(cut.starts.back(), counted.starts[size_t(expected.rows - 1)]);

    vok_core_test_fail_allocations_after(0);
    // There is room enough now, so a nonzero info can come from nothing but the failed allocation.
    routine(I(0), cut, &size, &info);
    vok_core_test_fail_allocations_after(-1);
    EXPECT_NE(info, 0);
}

TYPED_TEST(Spblas, SumsAndProducts)
{
    TYPES
    const Dense<T> a = sparse_matrix<T>(12, 18), square = sparse_matrix<T>(18, 18), other = sparse_matrix<T>(12, 9);
    const T beta = value<T>(2, -1);
    for (const char trans : {'N', 'T', 'C'}) {
        SCOPED_TRACE(trans);
        const Letters as{'G', 'L', 'N', trans};
        // Shaped so that b has the 12 by 18 of a once the operation is applied: 18 by 12 for T and
        // C.
        const Dense<T> b{trans == 'N' ? 12 : 18, trans == 'N' ? 18 : 12, random_values<T>(12 * 18, 5)};
        Dense<T> sum = described(b, as);
        for (size_t i = 0; i < sum.values.size(); ++i) sum.values[i] = a.values[i] + beta * sum.values[i];
        // Made anew for each operation, since the product below sorts its operands in place and
        // the next round needs left in falling order again.
        Triple<T, I> left(a, true), right(b);
        check_result<T, I>(sum, [&](I request, Triple<T, I>& c, const I* room, I* info) {
            threaded::csradd(trans, request, I(0), I(12), I(18), left.values.data(), left.columns.data(),
                             left.starts.data(), beta, right.values.data(), right.columns.data(), right.starts.data(),
                             c.values.data(), c.columns.data(), c.starts.data(), room, info);
        });

        // Without transposition the product is 12 by 18 times 18 by 18; otherwise a counts as 18
        // by 12 and meets the factor of 12 by 9. The sizes passed remain those of a as stored.
        const Dense<T>& factor = trans == 'N' ? square : other;
        const Dense<T> expected = product(described(a, as), factor);
        const I columns = I(factor.columns);
        Triple<T, I> second(factor, true);
        check_result<T, I>(expected, [&](I request, Triple<T, I>& c, const I* room, I* info) {
            threaded::csrmultcsr(trans, request, I(3), I(12), I(18), columns, left.values.data(), left.columns.data(),
                                 left.starts.data(), second.values.data(), second.columns.data(), second.starts.data(),
                                 c.values.data(), c.columns.data(), c.starts.data(), room, info);
        });
        // The operands were to be put in order on the way.
        EXPECT_EQ(left.columns, (Triple<T, I>(a).columns));
        // The columns are compared for one operand and the values for the other, as both have to
        // move together when a row is sorted.
        EXPECT_EQ(second.values, (Triple<T, I>(factor).values));

        // The dense result starts as NaN, so the routine has to write its zeros too, and the
        // padding is compared along with it.
        Dense<T> unset = expected;
        for (T& entry : unset.values) entry = nan_value<T>();
        Padded<T> c(unset, false), wanted(expected, false);
        threaded::csrmultd(trans, I(12), I(18), columns, left.values.data(), left.columns.data(), left.starts.data(),
                           second.values.data(), second.columns.data(), second.starts.data(), c.values.data(), I(c.ld));
        expect_near(c.values, wanted.values, tolerance<T>(100));
    }
}

}  // namespace
}  // namespace vok::test
