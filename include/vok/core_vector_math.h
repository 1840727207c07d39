/* What the core's vector-math kernels keep for each thread. */
#ifndef VOK_CORE_VECTOR_MATH_H
#define VOK_CORE_VECTOR_MATH_H

#include <vok/types.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Reads or sets this thread's error callback, mode word, the input vector that error reports count from, and
 * error status. A setter returns the value before. */
void* vok_vml_kernel_GetErrorCallBack(void);
void* vok_vml_kernel_SetErrorCallBack(void* callback);
uint32_t vok_vml_kernel_GetMode(void);
uint32_t vok_vml_kernel_SetMode(uint32_t mode);
const void* vok_vml_kernel_GetInterfInputVectorPointer(void);
const void* vok_vml_kernel_SetInterfInputVectorPointer(const void* vector);
int32_t vok_vml_kernel_GetErrStatus(void);
int32_t vok_vml_kernel_SetErrStatus(int32_t status);

#ifdef __cplusplus
}
#endif

#endif
