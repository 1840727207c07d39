// The exported FEAST routines: their checks, and failures as values of info.
#include <cctype>

#include "layer/sparse/eigen/feast.hpp"
#include "layer/sparse/eigen/scaled_pencil.hpp"

namespace vok::sparse::eigen {

namespace {

// Caller arguments are packed into a FeastCall and worked on inside one guard, run. The matrix
// routines go through the contour solver to its end, and the standard problem is the general one
// with a null ib. The filter routine instead takes one step of the iteration per call, so the
// caller must keep ijob, fpm and the work arrays from one call to the next.
constexpr i64 most_points = 1024;

// Body may throw only Failure or NoMemory: with noexcept, anything else ends the program.
template <class T, class Body> void run(const FeastCall<T>& call, bool valid, const Body& body) noexcept
try {
    if (valid && call.is_valid()) return body();
    *call.info = VOK_FEAST_WRONG_ARGUMENT;
} catch (const Failure& failure) {
    *call.info = failure.status == VOK_SPARSE_NO_MEMORY ? VOK_FEAST_NO_MEMORY : VOK_FEAST_SOLVER_FAILED;
} catch (const NoMemory&) {
    *call.info = VOK_FEAST_NO_MEMORY;
}

template <class T>
void scsrgv(char uplo, i64 n, const T* a, const i64* ia, const i64* ja, const T* b, const i64* ib, const i64* jb,
            i64* fpm, T* epsout, i64* loop, T emin, T emax, i64 m0, T* e, T* x, i64* m, T* res, i64* info)
{
    const FeastCall<T> call{n, fpm, epsout, loop, emin, emax, m0, e, x, m, res, info};
    // The cast matters because toupper is undefined for negative chars other than EOF.
    const int letter = std::toupper(static_cast<unsigned char>(uplo));
    const i64 points = fpm[VOK_FEAST_POINTS];
    *m = 0;
    run(call, (letter == 'U' || letter == 'L') && points >= 1 && points <= most_points, [&] {
        const i32 mode = letter == 'U' ? VOK_SPARSE_UPPER : VOK_SPARSE_LOWER;
        const auto left = matrix_of(n, a, ia, ja, mode);
        if (!ib) return solve_by_contour<T>(call, *left, nullptr);
        const ScaledPencil<T> scaled(*left, *matrix_of(n, b, ib, jb, mode));
        solve_by_contour(call, *scaled.a, scaled.b.get());
        // Only the *m vectors found are turned back, also when the solver stopped unconverged
        // without throwing.
        scaled.scale_back(x, *m);
    });
}

template <class T>
void scsrev(char uplo, i64 n, const T* a, const i64* ia, const i64* ja, i64* fpm, T* epsout, i64* loop, T emin, T emax,
            i64 m0, T* e, T* x, i64* m, T* res, i64* info)
{
    scsrgv<T>(uplo, n, a, ia, ja, nullptr, nullptr, nullptr, fpm, epsout, loop, emin, emax, m0, e, x, m, res, info);
}

template <class T>
void srci_pfilter(i64* ijob, i64 n, void*, T* work, T* workc, T* aq, T* sq, i64* fpm, T* epsout, i64* loop, T emin,
                  T emax, i64 m0, T* e, T* x, i64* m, T* res, i64* info, const T* filter)
{
    const FeastCall<T> call{n, fpm, epsout, loop, emin, emax, m0, e, x, m, res, info};
    run(call, true, [&] { iterate(call, ijob, work, workc, aq, sq, filter); });
    // An exception or a rejected call leaves ijob at the old request, and a caller looping until
    // done would repeat it forever.
    if (*info < 0) *ijob = VOK_FEAST_DONE;
}

}  // namespace

}  // namespace vok::sparse::eigen

extern "C" {

void vok_feast_feastinit(int64_t* fpm)
{
    std::fill_n(fpm, VOK_FEAST_PARAMETERS, 0);
    fpm[VOK_FEAST_POINTS] = 8;
    fpm[VOK_FEAST_DIGITS] = 12;
    // The iteration goes on while loop <= 20, so up to 21 projections are made: the first and 20
    // refinements.
    fpm[VOK_FEAST_LOOPS] = 20;
    fpm[VOK_FEAST_SINGLE_DIGITS] = 5;
}

#define VOK_NAME(p, name) vok_feast_##p##feast_##name
// The name both ends the exported symbol and picks the template above, so the two must change
// together.
#define ROUTINE(letters, result, name, ...)                                 \
    result VOK_##letters(VOK_NAME, name)(VOK_LIST(REFERENCES, __VA_ARGS__)) \
    {                                                                       \
        vok::sparse::eigen::name<T>(VOK_LIST(CONTENTS, __VA_ARGS__));       \
    }
#define VOK_FILE <vok/rows/feast.inc>
#include <vok/rows/each_sd.h>

}  // extern "C"
