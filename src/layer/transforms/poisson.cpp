// The exported passes: each name is a precision, a direction and the conditions at the ends of its lines.
#include "layer/transforms/poisson_solve.hpp"
#include "layer/transforms/poisson_transform.hpp"

namespace vok::poisson {

// The directions by the names that the passes have.
template <class T> void transform_2d(vok_pdepl_thread_params& g, Ends ends, bool forward)
{
    // Transforms the rows, so that solve_2d is left with independent systems down the columns, one
    // for each mode.
    transform<T>(g, rows_2d(g), first_direction, g.tt_handle_2d, ends, forward, false);
}
template <class T> void transform_3d_x(vok_pdepl_thread_params& g, Ends ends, bool forward)
{
    // Shares its direction and handle with the pass along z. A problem needs only one of the two:
    // solve_3d works along z after x and y, solve_nonuniform along x after y and z.
    transform<T>(g, along_x(g), first_direction, g.tt_handle_3d_a, ends, forward, true);
}
template <class T> void transform_3d_y(vok_pdepl_thread_params& g, Ends ends, bool forward)
{
    // Along y in both kinds of 3D problem, hence the second handle, which no other pass uses.
    transform<T>(g, along_y(g), second_direction, g.tt_handle_3d_b, ends, forward, true);
}
template <class T> void transform_3d_z(vok_pdepl_thread_params& g, Ends ends, bool forward)
{
    // Takes the place of the pass along x where the steps along x differ and the systems are
    // solved in that direction.
    transform<T>(g, along_z(g), first_direction, g.tt_handle_3d_a, ends, forward, true);
}
// Gives solve_nonuniform the name that SOLVE puts together for its problem.
template <class T> void solve_nonuniform_3d(vok_pdepl_thread_params& g, Ends ends) { solve_nonuniform<T>(g, ends); }

}  // namespace vok::poisson

extern "C" {

using namespace vok::poisson;

// Pasting TYPE_ and the precision letter gives one of these names, which then expands to the type.
#define TYPE_s float
#define TYPE_d double
// Periodic ends come only as a pair, since Ends::periodic looks at the first end alone.
#define EACH_PAIR(PASS, ...) \
    PASS(dd, __VA_ARGS__) PASS(dn, __VA_ARGS__) PASS(nd, __VA_ARGS__) PASS(nn, __VA_ARGS__) PASS(pp, __VA_ARGS__)

// `ends` serves twice, as the end of the name and as the constant from poisson.hpp: (dn, d, 2d)
// makes vok_pdepl_d_ft_2d_dn, which calls transform_2d<double>(*grid, dn, true), and its inverse.
#define TRANSFORM(ends, precision, direction)                                               \
    void vok_pdepl_##precision##_ft_##direction##_##ends(vok_pdepl_thread_params* grid)     \
    {                                                                                       \
        transform_##direction<TYPE_##precision>(*grid, ends, true);                         \
    }                                                                                       \
    void vok_pdepl_##precision##_inv_ft_##direction##_##ends(vok_pdepl_thread_params* grid) \
    {                                                                                       \
        transform_##direction<TYPE_##precision>(*grid, ends, false);                        \
    }
// Failures are told by the grid's status, as minus the number of failed chunks. A solve that finds
// it negative already leaves the grid alone.
#define SOLVE(ends, precision, problem)                                               \
    void vok_pdepl_##precision##_lu_##problem##_##ends(vok_pdepl_thread_params* grid) \
    {                                                                                 \
        solve_##problem<TYPE_##precision>(*grid, ends);                               \
    }
// Here pp means that the poles belong to the grid, and dd that they don't.
#define SOLVE_SPHERE(ends, precision)                                            \
    void vok_pdepl_##precision##_lu_sph_2d_##ends(vok_pdepl_thread_params* grid) \
    {                                                                            \
        solve_sphere<TYPE_##precision>(*grid, ends);                             \
    }

#define TRANSFORMS(precision, direction) EACH_PAIR(TRANSFORM, precision, direction)
#define SOLVES(precision, problem) EACH_PAIR(SOLVE, precision, problem)
#define SPHERE(precision) SOLVE_SPHERE(dd, precision) SOLVE_SPHERE(pp, precision)
#include <vok/rows/poisson.inc>

// A fixed answer, whatever the machine has: the solves split their lines among threads themselves,
// in run_pass.
void vok_pdepl_pl_get_max_thread(int64_t* threads, int64_t* more)
{
    *threads = 1;
    *more = 0;
}

}  // extern "C"
