/* For our own C++ code, the kernels of core_lapack.h as overloads that take plain values:
 *
 *   core::getrf(m, n, a, lda, ipiv, &info) */
#ifdef __cplusplus
namespace vok::core {

#define VOK_NAME(p, name) vok_lapack_x##p##name
#define CORE_ROW(letters, result, name, overload, ...)                             \
    inline result overload(VOK_LIST(VALUES, __VA_ARGS__))                          \
    {                                                                              \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(ADDRESSES, __VA_ARGS__));    \
    }
#include <vok/rows/lapack_rows.h>

}  // namespace vok::core
#endif
