// Vector mathematics: the caller's kernel runs over parts of the vectors, and its settings and errors behave
// as if it had run on the calling thread.
#include <vok/core_service.h>
#include <vok/core_vector_math.h>
#include <vok/threaders.h>

#include <dlfcn.h>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstdio>
#include <tuple>
#include <type_traits>
#include <utility>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/service/found_once.hpp"

namespace vok {

namespace {

constexpr i32 shared_from = 100;         // elements; shorter vectors never leave the calling thread
constexpr float cost_per_part = 10'000;  // what a part should weigh, in the caller's units

// The core's functions, found by name in the module of the first threaded call.
struct CoreFunctions {
    decltype(&vok_vml_kernel_GetErrorCallBack) get_error_callback;
    decltype(&vok_vml_kernel_SetErrorCallBack) set_error_callback;
    decltype(&vok_vml_kernel_GetMode) get_mode;
    decltype(&vok_vml_kernel_SetMode) set_mode;
    decltype(&vok_vml_kernel_SetInterfInputVectorPointer) set_input_vector;
    decltype(&vok_vml_kernel_GetErrStatus) get_status;
    decltype(&vok_vml_kernel_SetErrStatus) set_status;
};

CoreFunctions core_functions(void* module)
{
    static constinit FoundOnce<CoreFunctions> kept;
    return kept.get([module] {
        const auto slot = [](auto& function) { return reinterpret_cast<void**>(&function); };
        CoreFunctions found;
        i32 loaded;
        vok_vml_serv_LoadFunctions(module, slot(found.get_error_callback), slot(found.set_error_callback),
                                   slot(found.get_mode), slot(found.set_mode), slot(found.set_input_vector),
                                   slot(found.get_status), slot(found.set_status), &loaded);
        return found;
    });
}

// Argument i of the kernel for a part that starts at element `first`: vectors move on, by their increment
// if one follows them, and everything else stays.
template <size_t i, class... Arguments> auto moved(const std::tuple<Arguments...>& arguments, i64 first)
{
    using All = std::tuple<Arguments...>;
    const auto argument = std::get<i>(arguments);
    if constexpr (!std::is_pointer_v<std::tuple_element_t<i, All>>)
        return argument;
    else if constexpr (std::is_same_v<std::tuple_element_t<std::min(i + 1, sizeof...(Arguments) - 1), All>, i32>)
        return argument + first * std::get<i + 1>(arguments);
    else
        return argument + first;
}

// Costs that give no sensible length leave the vector whole (too cheap) or cut it to elements (too dear).
i32 part_length(i32 n, float cost)
{
    const float length = cost_per_part / cost;
    return length >= 1 && length < float(n) ? i32(length) : length >= 0 && length < 1 ? 1 : n;
}

// The mode chooses how fine the cut is: one part for each thread, all parts that are worth it, or a few for each.
i64 parts_for(i32 n, i32 length, uint32_t mode)
{
    constexpr uint32_t partitioning = 0x30000, fixed = 0x10000, fine = 0x20000;
    if ((mode & partitioning) == fine) return ceil_div(n, length);
    return pieces_for(n, length, most_runners() * ((mode & partitioning) == fixed ? 1 : 4));
}

template <class... Arguments>
void run_kernel(float cost, void* module, void (*kernel)(i32, Arguments...), i32 n,
                std::type_identity_t<Arguments>... given)
{
    if (n < shared_from) return kernel(n, given...);

    const CoreFunctions core = core_functions(module);
    const std::tuple<Arguments...> arguments(given...);
    void* const callback = core.get_error_callback();
    const uint32_t mode = core.get_mode();
    std::atomic<i32> status = 0;

    const auto run_part = [&](Slice part) {
        core.set_error_callback(callback);
        core.set_mode(mode);
        core.set_input_vector(std::get<0>(arguments));
        core.set_status(0);
        [&]<size_t... i>(std::index_sequence<i...>) { kernel(i32(part.size), moved<i>(arguments, part.first)...); }
        (std::index_sequence_for<Arguments...>());
        if (const i32 found = core.get_status(); found != 0) status = found;
    };
    const i64 parts = parts_for(n, part_length(n, cost), mode);
    run_parallel(parts, [&](i64 part) { run_part(slice_even(n, parts, part)); });
    core.set_input_vector(nullptr);
    core.set_status(status);
}

}  // namespace

}  // namespace vok

extern "C" {

#define THREADER(name, ...)                                                                                       \
    void name(void (*kernel)(int32_t n, VOK_LIST(VALUES, __VA_ARGS__)), int32_t n, VOK_LIST(VALUES, __VA_ARGS__), \
              float cost, void* module)                                                                           \
    {                                                                                                             \
        vok::run_kernel(cost, module, kernel, n, VOK_LIST(NAMES, __VA_ARGS__));                                   \
    }
#include <vok/rows/vector_math_rows.h>

void vok_vml_serv_LoadFunctions(void* module, void** get_error_callback, void** set_error_callback, void** get_mode,
                                void** set_mode, void** set_input_vector_pointer, void** get_error_status,
                                void** set_error_status, int32_t* loaded)
{
    constexpr int32_t not_loaded = 771, lacks_function = 772;  // messages
    if (!module) {
        vok_serv_print(1, not_loaded, 0);
        vok_serv_exit(2);
    }
    const std::pair<void**, const char*> functions[] = {
        {get_error_callback, "GetErrorCallBack"},
        {set_error_callback, "SetErrorCallBack"},
        {get_mode, "GetMode"},
        {set_mode, "SetMode"},
        {set_input_vector_pointer, "SetInterfInputVectorPointer"},
        {get_error_status, "GetErrStatus"},
        {set_error_status, "SetErrStatus"},
    };
    char full_name[64];
    for (const auto& [slot, name] : functions) {
        std::snprintf(full_name, sizeof full_name, "vok_vml_kernel_%s", name);
        *slot = dlsym(module, full_name);
    }
    for (const auto& [slot, name] : functions)
        if (!*slot) {
            std::snprintf(full_name, sizeof full_name, "_vok%s", name);
            vok_serv_print(1, lacks_function, 1, full_name);
            vok_serv_exit(2);
        }
    *loaded = 1;
}

int32_t vok_vml_serv_GetMinN(int32_t* out) { return *out = 1; }

}  // extern "C"
