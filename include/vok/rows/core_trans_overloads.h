/* For our own C++ code, the kernels of core_trans.h as overloads that take plain values:
 *
 *   core::omatcopy('C', 'T', rows, cols, alpha, a, lda, b, ldb) */
#ifdef __cplusplus
namespace vok::core {

#define ROUTINE(letters, result, name, ...)                                 \
    inline result name(VOK_LIST(VALUES, __VA_ARGS__))                       \
    {                                                                       \
        return VOK_##letters(VOK_NAME, name)(VOK_LIST(NAMES, __VA_ARGS__)); \
    }
#include <vok/rows/each_sdcz.h>
#undef ROUTINE

}  // namespace vok::core
#endif
