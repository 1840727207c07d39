// The BLAS behind the core asks its environment how many threads to start, as soon as it is loaded. The linker
// leads that question here, so that it starts none: threads are the layer's business, and idle ones would spin
// for a while beside them.

extern "C" int __wrap_openblas_num_threads_env(void) { return 1; }
