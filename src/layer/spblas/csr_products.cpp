#include "layer/spblas/csr_products.hpp"

#include "layer/spblas/drivers.hpp"

namespace vok::spblas {

// The one body behind the functions of a value type. Hundreds of copies made for their constants would only
// cost room: what pays to be known in advance is a parameter of the kernels.
template <class T, class I>
[[gnu::noinline, gnu::noclone]] void run(const CsrCode& code, const I* m, const I* n, const I* k, const T* alpha,
                                         const T* val, const I* indx, const I* pntrb, const I* pntre, const T* b,
                                         const I* ldb, T* c, const I* ldc, const T* beta)
{
    const core::sparse::Csr<T, I> a{*m, *k, val, indx, pntrb, pntre, code.one_based};
    multiply(a, code.form, code.by_rows, *n, *alpha, b, *ldb, *beta, c, *ldc);
}

}  // namespace vok::spblas

// The library's own business: callers outside it have csrmm.
#pragma GCC visibility push(hidden)

#define VOK_FILE "layer/spblas/csr_products_of_type.inc"
#define VOK_INDEX_FILE <vok/rows/each_sd.h>
#define VOK_COMPLEX 0
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef VOK_COMPLEX
#define VOK_INDEX_FILE <vok/rows/each_cz.h>
#define VOK_COMPLEX 1
#include <vok/rows/each_index.h>

#pragma GCC visibility pop
