/* One row states a routine's signature; everything that repeats it is made from the row.
 *
 *   ROUTINE(P, void, axpy, size(n), value(T, alpha), in(T, x), size(incx), out(T, y), size(incy))
 *
 * The first entry picks the letters of the name (see each_sdcz.h; PLAIN adds none). Each parameter
 * has a kind:
 *
 *   letter(uplo)      an option letter             size(n)      a 64-bit integer
 *   value(T, alpha)   one value                    in(T, x)     an array that is read
 *                                                  out(T, y)    an array that is written
 *
 * Batch routines take integers of either width and have a flag behind their parameters that tells it:
 *
 *   integer(n)        one such integer             integers(n)  an array of them that is read
 *                                                  results(n)   an array of them that is written
 *
 * COMPLEX_RESULT(...) is a row whose C function writes its result through a first argument.
 * DIRECT(...) is a ROUTINE that callers also reach as name_direct, which is never threaded.
 * OWN(...) is a row whose kernel the core writes itself, where ROUTINE has a Fortran one behind it.
 *
 * Callers never meet the rows: tools/expand-header puts plain prototypes in their place, under the comment that
 * stands above each row.
 *
 * VOK_LIST(kind of list, parameters...) turns the parameters into one of these lists: */
#ifndef VOK_SIGNATURE_H
#define VOK_SIGNATURE_H

/* Compilers have __VA_OPT__ in all modes, but strict ones complain about it outside of system headers. */
#pragma GCC system_header

#include <vok/types.h>

#define VOK_PLAIN(make, name) make(, name)

/* By reference, as C and Fortran callers pass them: const char* uplo, const int64_t* n, ... */
#define VOK_REFERENCES_letter(x) , const char* x
#define VOK_REFERENCES_size(x) , const int64_t* x
#define VOK_REFERENCES_value(type, x) , const type* x
#define VOK_REFERENCES_in(type, x) , const type* x
#define VOK_REFERENCES_out(type, x) , type* x
#define VOK_REFERENCES_integer(x) , const void* x
#define VOK_REFERENCES_integers(x) , const void* x
#define VOK_REFERENCES_results(x) , void* x

/* The same for callers whose integers have 32 bits. */
#define VOK_NARROW_REFERENCES_letter(x) , const char* x
#define VOK_NARROW_REFERENCES_size(x) , const int32_t* x
#define VOK_NARROW_REFERENCES_value(type, x) , const type* x
#define VOK_NARROW_REFERENCES_in(type, x) , const type* x
#define VOK_NARROW_REFERENCES_out(type, x) , type* x

/* Plain values, as C++ code passes them: char uplo, int64_t n, ... */
#define VOK_VALUES_letter(x) , char x
#define VOK_VALUES_size(x) , int64_t x
#define VOK_VALUES_value(type, x) , type x
#define VOK_VALUES_in(type, x) , const type* x
#define VOK_VALUES_out(type, x) , type* x

/* Arguments for a function by reference, out of plain values: &uplo, &n, x, ... */
#define VOK_ADDRESSES_letter(x) , &x
#define VOK_ADDRESSES_size(x) , &x
#define VOK_ADDRESSES_value(type, x) , &x
#define VOK_ADDRESSES_in(type, x) , x
#define VOK_ADDRESSES_out(type, x) , x

/* Arguments for a function of plain values, out of references: *uplo, *n, x, ... */
#define VOK_CONTENTS_letter(x) , *x
#define VOK_CONTENTS_size(x) , *x
#define VOK_CONTENTS_value(type, x) , *x
#define VOK_CONTENTS_in(type, x) , x
#define VOK_CONTENTS_out(type, x) , x

/* The arguments as they came: uplo, n, x, ... */
#define VOK_NAMES_letter(x) , x
#define VOK_NAMES_size(x) , x
#define VOK_NAMES_value(type, x) , x
#define VOK_NAMES_in(type, x) , x
#define VOK_NAMES_out(type, x) , x
#define VOK_NAMES_integer(x) , x
#define VOK_NAMES_integers(x) , x
#define VOK_NAMES_results(x) , x

#define VOK_LIST(list, ...) VOK_DROP_FIRST(_ VOK_JOIN(VOK_##list##_, __VA_ARGS__))
/* The same for the solver's drivers, which have up to 80 parameters. */
#define VOK_LONG_LIST(list, ...) VOK_SCAN(VOK_SCAN(VOK_LIST(list, __VA_ARGS__)))
#define VOK_DROP_FIRST(...) VOK_DROP_FIRST_(__VA_ARGS__)
#define VOK_DROP_FIRST_(first, ...) __VA_ARGS__

/* Puts the prefix before each parameter and joins the results. A macro can't call itself, so each
 * step leaves the next one for another scan; the scans suffice for 28 parameters. */
#define VOK_JOIN(prefix, ...) VOK_SCAN(VOK_JOIN_STEP(prefix, __VA_ARGS__))
#define VOK_JOIN_STEP(prefix, parameter, ...) \
    prefix##parameter __VA_OPT__(VOK_JOIN_AGAIN VOK_NOTHING(prefix, __VA_ARGS__))
#define VOK_JOIN_AGAIN() VOK_JOIN_STEP
#define VOK_NOTHING ()
#define VOK_SCAN(...) VOK_SCAN3(VOK_SCAN3(VOK_SCAN3(__VA_ARGS__)))
#define VOK_SCAN3(...) VOK_SCAN2(VOK_SCAN2(VOK_SCAN2(__VA_ARGS__)))
#define VOK_SCAN2(...) VOK_SCAN1(VOK_SCAN1(VOK_SCAN1(__VA_ARGS__)))
#define VOK_SCAN1(...) __VA_ARGS__

#endif
