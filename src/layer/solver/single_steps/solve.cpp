// The exported solves of <vok/solver_solve.h>; the headers solve_*.hpp say what each does.
#include <vok/solver_solve.h>

#include "layer/solver/single_steps/solve_by_cgs.hpp"
#include "layer/solver/single_steps/solve_by_state.hpp"

extern "C" {

#define ROUTINE(marks, result, name, driver, ...)                               \
    result VOK_PDS_##marks(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__))        \
    {                                                                           \
        return vok::solver::driver<T, I>(VOK_LONG_LIST(CONTENTS, __VA_ARGS__)); \
    }
#include <vok/rows/solver_solve_rows.h>

}  // extern "C"
