// The library behind the kernels serves many threads at once, each of them by itself. Left alone, it would start
// threads of its own as soon as it is loaded; it doesn't if these counts are set by then.

extern "C" int blas_cpu_number, blas_num_threads;

namespace {

// With a priority, since the other library's start has none.
[[gnu::constructor(101)]] void work_on_the_callers_thread() { blas_cpu_number = blas_num_threads = 1; }

}  // namespace
