/* Runs through all rows of the solve phase with the macro ROUTINE that stands at that point, and takes it back. A row
 * names the routine and then the layer's function that does its work. */
#define VOK_FACTOR_ARRAYS                                                                                          \
    in(I, sn_first), in(int64_t, row_ptr), in(I, rows), in(int64_t, l_ptr), in(T, l_val), in(int64_t, u_ptr),      \
        in(T, u_val), in(I, piv), in(I, piv2)
/* These are int64_t rather than I, so their width stays the same when the rows are expanded for
   32-bit indices. */
#define VOK_BLOCK_ARRAYS in(int64_t, vb_val), in(int64_t, unused_offsets), in(int64_t, vb_row)
/* The caller gives the range to work on as first and last. With the nine factor arrays the list
   has 27 entries, so a row that adds more than one to it exceeds the 28 that VOK_LIST can scan. */
#define VOK_IN_TURN                                                                                                \
    value(I, block), value(I, nodes), in(I, unused), value(I, nrhs), value(I, most_below), value(I, supernodes),   \
        value(I, first), value(I, last), VOK_FACTOR_ARRAYS, out(T, x), value(I, pivot_mode), in(I, options),       \
        value(I, factor_kind), value(I, unsymmetric), value(I, symmetry), value(I, steps), value(I, operation),    \
        value(I, diagonal_with_forward), out(I, status)
/* Close to the list above but not interchangeable with it: nrhs comes by pointer instead of by
   value, and leaves, tree and marks replace first, last and options. */
#define VOK_ON_THREADS                                                                                             \
    value(I, block), value(I, nodes), in(I, unused), in(I, nrhs), value(I, most_below), value(I, supernodes),      \
        VOK_FACTOR_ARRAYS, out(T, x), value(I, pivot_mode), value(I, leaves), in(I, tree), out(I, marks),          \
        value(I, factor_kind), value(I, unsymmetric), value(I, symmetry), value(I, steps), value(I, operation),    \
        out(I, status)
/* Reads b and writes x. Here match stands before scaling, while the scatter list has them the
   other way round. */
#define VOK_GATHER                                                                                                 \
    in(I, unused), value(I, n), value(I, type), value(I, nrhs), out(T, x), in(T, b), in(I, perm), in(I, match),    \
        in(R, scaling), value(I, scaled), value(I, divide), value(I, first), value(I, operation)
/* Both x and b are out, since to_b is a run-time value and the signature has to allow writing
   either. */
#define VOK_SCATTER                                                                                                \
    value(I, to_b), out(I, threads), value(I, n), value(I, type), value(I, nrhs), out(T, x), out(T, b),            \
        out(T, work), in(I, perm), in(R, scaling), in(I, match), in(I, most_threads), value(I, scaled),            \
        value(I, divide), value(I, first), value(I, operation)
/* Has the same 13 places as VOK_FUSED_PARAMETERS, so the arguments line up one for one. The phase,
   however, is a pointer here and a value there, and the threshold is untyped. */
#define VOK_STORED                                                                                                 \
    value(I, mnum), in(I, unused_phase), in(I, iparm), in(I, unused_ia), in(I, unused_ja), in(T, unused_a),        \
        in(void, unused_threshold), in(I, unused_perm), out(T, x), in(T, b), out(void*, pt), value(I, msglvl),     \
        out(I, error)
/* Only r and shadow are read-only. The other vectors, the status, the iteration and the scalars
   are written through the caller's pointers. */
#define VOK_CGS_STEP                                                                                               \
    value(I, nrhs), value(I, n), in(T, r), out(T, x), out(T, q), out(T, p), out(T, v), in(T, shadow),              \
        out(I, status), out(I, iteration), out(T, scalars)

/* The lists above are expanded anew in each pass, with the I, T and R of that pass, so they must
   stay defined until the last one. Without VOK_SOLVER_TYPES, each_solver_type.h picks the value
   types itself. */
#define VOK_FILE <vok/rows/solver_solve.inc>
#include <vok/rows/each_solver_type.h>
/* VOK_FILE is defined again with no #undef in between, so this relies on each_solver_type.h to
   take it back, and VOK_SOLVER_TYPES likewise. */
#define VOK_FILE <vok/rows/solver_solve_sd.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_sd.h>
#include <vok/rows/each_solver_type.h>
#define VOK_FILE <vok/rows/solver_solve_cz.inc>
#define VOK_SOLVER_TYPES <vok/rows/each_cz.h>
#include <vok/rows/each_solver_type.h>

#undef VOK_FACTOR_ARRAYS
#undef VOK_BLOCK_ARRAYS
#undef VOK_IN_TURN
#undef VOK_ON_THREADS
#undef VOK_GATHER
#undef VOK_SCATTER
#undef VOK_STORED
#undef VOK_CGS_STEP
#undef ROUTINE
