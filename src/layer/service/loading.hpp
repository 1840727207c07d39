// Where the core library and the task scheduler are loaded from when a program loads them late.
#pragma once

#include <vok/types.h>

namespace vok {

// The loader's notice that it is about to load a library; every other notice is left to it.
constexpr i32 about_to_load = 1;

// Answers the library's handle, or null to let the loader go on in its own way. The core library comes
// from the layer's own directory; the task scheduler from ../tbb/vc14 beside it, or else from there too.
void* loading_hook(i32 notice, const char* library);

}  // namespace vok
