// At exit the BLAS behind the core lets go of its table of kernels, while threads of the program may still be
// computing. The linker leads that step here, so that they can go on until the process ends.

extern "C" void __wrap_gotoblas_dynamic_quit(void) {}
