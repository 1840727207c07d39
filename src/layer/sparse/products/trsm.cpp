/*
 * Hands a solve with `columns` right-hand sides to the spblas driver, over the view that with_view
 * makes of the handle; the macros at the end instantiate it for the value and index types.
 */
#include "layer/sparse/products/trsm.hpp"

#include "layer/spblas/drivers.hpp"

namespace vok::sparse {

template <class T, class I>
void solve_unprepared(const Handle<I>& a, const Form& form, bool by_rows, i64 columns, T alpha, const T* x, i64 ldx,
                      T* y, i64 ldy)
{
    // The driver gets of_view, the form that comes with the view, not the caller's form.
    with_view<T>(a, form, [&](const auto& view, const Form& of_view) {
        spblas::solve(view, of_view, by_rows, columns, alpha, x, ldx, y, ldy);
    });
}

#define VOK_INSTANCE(T, I) \
    template void solve_unprepared(const Handle<I>&, const Form&, bool, i64, T, const T*, i64, T*, i64);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::sparse
