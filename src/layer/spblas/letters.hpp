// What the option letters of the classic sparse BLAS say. No letter is an error: one that a routine doesn't
// list means the alternative to the one that it does.
#pragma once

#include "common/letters.hpp"
#include "core/sparse/views.hpp"

namespace vok::spblas {

using core::sparse::Form, core::sparse::Kind;

struct Letters {
    Form form;
    bool is_listed = true;    // whether the first letter names a kind of matrix
    bool zero_based = false;  // which also means that dense matrices are stored by rows
};

constexpr void set_operation(Form& form, char transa)
{
    form.transpose = !blas::is(transa, 'N');
    form.conjugate = form.transpose && !blas::is(transa, 'T');
}

constexpr Letters product_letters(char transa, const char* descr)
{
    using blas::is;
    Letters letters;
    set_operation(letters.form, transa);
    letters.form.lower = is(descr[1], 'L');
    letters.form.unit = !is(descr[2], 'N');
    letters.zero_based = is(descr[3], 'C');
    constexpr struct {
        char letter;
        Kind kind;
    } kinds[] = {{'G', Kind::general},       {'S', Kind::symmetric},  {'H', Kind::hermitian},
                 {'A', Kind::antisymmetric}, {'T', Kind::triangular}, {'D', Kind::diagonal}};
    letters.is_listed = false;
    for (const auto& [letter, kind] : kinds)
        if (is(descr[0], letter)) {
            letters.form.kind = kind;
            letters.is_listed = true;
        }
    return letters;
}

// A solve takes everything but T as the diagonal of a matrix.
constexpr Letters solve_letters(char transa, const char* descr)
{
    Letters letters = product_letters(transa, descr);
    letters.form.kind = blas::is(descr[0], 'T') ? Kind::triangular : Kind::diagonal;
    return letters;
}

// The forms of the short routines, which take no descriptor.
constexpr Form general(char transa)
{
    Form form;
    set_operation(form, transa);
    return form;
}

constexpr Form symmetric(char uplo) { return {.kind = Kind::symmetric, .lower = blas::is(uplo, 'L')}; }

constexpr Form triangular(char uplo, char transa, char diag)
{
    Form form{.kind = Kind::triangular, .lower = blas::is(uplo, 'L'), .unit = !blas::is(diag, 'N')};
    set_operation(form, transa);
    return form;
}

}  // namespace vok::spblas
