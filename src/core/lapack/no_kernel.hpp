// Routines that the core has a name for but no kernel.
#pragma once

#include <vok/core_service.h>

#include <string>

namespace vok::core {

constexpr i32 no_kernel_message = 1430;
constexpr i64 no_kernel_info = -1003;

// Says so, so that nobody takes the untouched arguments for a result.
inline void report_no_kernel(const std::string& routine, i64* info = nullptr)
{
    vok_serv_print(0, no_kernel_message, 1, routine.c_str());
    if (info) *info = no_kernel_info;
}

}  // namespace vok::core
