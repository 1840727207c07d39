// What the layer is for: the same routines on one thread and on all, with the result checked.
#include <vok/core_blas.h>
#include <vok/service.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <functional>
#include <vector>

#include "blas/threaded.hpp"
int main() { std::puts("later"); }
