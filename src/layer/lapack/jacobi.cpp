// Jacobians by central differences.
#include <vok/jacobian.h>

#include <cmath>

#include "common/buffer.hpp"

namespace vok::lapack {
namespace {

// `evaluate(m, n, x, f)` calls the caller's function.
template <class T, class Evaluate>
i64 jacobian(const i64* n_given, const i64* m_given, T* fjac, T* x, const T* eps_given, const Evaluate& evaluate)
{
    // The sizes and eps come by pointer, so this must stay ahead of the lines that read them.
    if (!n_given || !m_given || !fjac || !x || !eps_given) return VOK_TRS_INVALID_OPTION;
    const i64 n = *n_given, m = *m_given;
    const T eps = *eps_given;
    // Written as !(eps > 0) so that a NaN is refused too.
    if (n < 1 || m < 1 || !(eps > 0)) return VOK_TRS_INVALID_OPTION;
    const Buffer<T> ahead(m, 128), behind(m, 128);
    if (!ahead || !behind) return VOK_TRS_OUT_OF_MEMORY;

    // In double also for float: rounding 1 + eps would spoil the step.
    const double further = 1 + double(eps), nearer = 1 - double(eps);
    for (i64 j = 0; j < n; ++j) {
        const T at = x[j];
        // With eps = 0.001, x[j] = 0 is moved to 0.001 and -0.001, but x[j] = 200 to 200.2 and
        // 199.8.
        const bool absolute = eps > std::abs(at);
        // A step that rounding swallows becomes the least that there is.
        const auto moved = [=](T to, T beyond) { return to == at ? std::nextafter(at, beyond) : to; };
        // A relative step ahead leads away from zero: -200 goes to -200.2, and behind to -199.8.
        // The difference is then negative, which the signed scale below makes good.
        const T ahead_of = moved(absolute ? at + eps : T(at * further), 2 * at),
                behind_of = moved(absolute ? at - eps : T(at * nearer), 0);
        x[j] = ahead_of;
        evaluate(&m, &n, x, ahead.data());
        x[j] = behind_of;
        evaluate(&m, &n, x, behind.data());
        // Put back from the copy, not by undoing the step, so the next column starts from the
        // exact point and the caller gets x unchanged.
        x[j] = at;

        // What rounding has left of the steps, which may be far from what was meant.
        const T scale = 1 / (ahead_of - behind_of);
        // Column j holds the derivatives by x[j]: for m = 3, that of f[1] by x[2] goes to fjac[7].
        for (i64 i = 0; i < m; ++i) fjac[i + j * m] = scale * (ahead[i] - behind[i]);
    }
    return VOK_TRS_SUCCESS;
}

template <class T, class Function> i64 plain(Function fcn, const i64* n, const i64* m, T* fjac, T* x, const T* eps)
{
    // Tested here because jacobian() calls what it is given without a check.
    if (!fcn) return VOK_TRS_INVALID_OPTION;
    return jacobian(n, m, fjac, x, eps, fcn);
}

template <class T, class Function>
i64 with_data(Function fcn, const i64* n, const i64* m, T* fjac, T* x, const T* eps, void* user_data)
{
    // A null user_data is an error even if the function would never read it.
    if (!fcn || !user_data) return VOK_TRS_INVALID_OPTION;
    return jacobian(n, m, fjac, x, eps,
                    [=](const i64* m, const i64* n, const T* x, T* f) { fcn(m, n, x, f, user_data); });
}

}  // namespace
}  // namespace vok::lapack

using namespace vok;

extern "C" {

i64 vok_trs_sjacobi(vok_trs_sfunction fcn, const i64* n, const i64* m, float* fjac, float* x, const float* eps)
{
    return lapack::plain(fcn, n, m, fjac, x, eps);
}

i64 vok_trs_djacobi(vok_trs_dfunction fcn, const i64* n, const i64* m, double* fjac, double* x, const double* eps)
{
    return lapack::plain(fcn, n, m, fjac, x, eps);
}

i64 vok_trs_sjacobix(vok_trs_sfunctionx fcn, const i64* n, const i64* m, float* fjac, float* x, const float* eps,
                     void* user_data)
{
    return lapack::with_data(fcn, n, m, fjac, x, eps, user_data);
}

// As in the other three entry points, the pointer types choose T, and the status is returned as it
// comes.
i64 vok_trs_djacobix(vok_trs_dfunctionx fcn, const i64* n, const i64* m, double* fjac, double* x, const double* eps,
                     void* user_data)
{
    return lapack::with_data(fcn, n, m, fjac, x, eps, user_data);
}

}  // extern "C"
