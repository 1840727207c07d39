// The vector-math settings of each thread. Setters answer the value before.
#include <vok/core_vector_math.h>

#include <utility>

namespace {

// Each thread has its own copy and begins with these values, so a setting made on one thread
// doesn't reach the others.
thread_local void* error_callback = nullptr;
thread_local uint32_t mode = 0;
thread_local const void* input_vector = nullptr;
thread_local int32_t error_status = 0;

}  // namespace

extern "C" {

void* vok_vml_kernel_GetErrorCallBack(void) { return error_callback; }
// The returned value lets a caller put the former setting back when it is done.
void* vok_vml_kernel_SetErrorCallBack(void* callback) { return std::exchange(error_callback, callback); }
uint32_t vok_vml_kernel_GetMode(void) { return mode; }
uint32_t vok_vml_kernel_SetMode(uint32_t value) { return std::exchange(mode, value); }
const void* vok_vml_kernel_GetInterfInputVectorPointer(void) { return input_vector; }
const void* vok_vml_kernel_SetInterfInputVectorPointer(const void* vector)
{
    // Only the pointer is kept, so the vector must outlive any use of it through the getter.
    return std::exchange(input_vector, vector);
}
int32_t vok_vml_kernel_GetErrStatus(void) { return error_status; }
int32_t vok_vml_kernel_SetErrStatus(int32_t status) { return std::exchange(error_status, status); }

}  // extern "C"
