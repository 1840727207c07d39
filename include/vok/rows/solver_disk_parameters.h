/* The parameters of the drivers for a factor on disk, which the rows of solver_disk*.inc share. */
#ifndef VOK_SOLVER_DISK_PARAMETERS_H
#define VOK_SOLVER_DISK_PARAMETERS_H

/* The ## pastes ch_ to the name as it is written, before any expansion. VOK_PDS_PLAIN is looked up
   only where a row uses this, so it must be defined by then. */
#define VOK_PDS_HERMITIAN(name) VOK_PDS_PLAIN(ch_##name)

#define VOK_DISK_HEAD \
    in(void, unused1), in(I, value_column), in(T, values), in(I, supernodes), in(void, unused5), in(I, order), \
    in(int64_t, total_work), in(void, unused8), in(int64_t, row_ptr), out(I, row_buffer), in(int64_t, l_ptr), \
    out(T, l_buffer), in(I, trans), in(void, unused14), in(void, unused15), in(void, unused16), in(void, unused17), \
    in(I, update_count), out(int64_t, incoming_end), in(I, sn_of_col), in(I, sn_first), out(I, piv), \
    in(I, l_entry_start), out(int64_t, l_entry_pos), out(I, entry_source), in(I, perm), in(void, unused27), \
    in(I, node_range), in(void, unused29), in(I, print), out(I, error), in(void, unused32), \
    out(T, matrix_diagonal), out(T, factor_diagonal), in(I, diagonal_control), in(I, matrix_type)

/* The last 13 parameters. Their unused entries have letters because their places differ: the tail
   starts at 38 for Cholesky and at 48 for the unsymmetric driver. */
#define VOK_DISK_TAIL \
    in(int64_t, incoming_start), in(void, unused_a), in(void, unused_b), in(int64_t, outgoing_start), \
    out(I, outgoing_column), out(I, outgoing_rows), out(I, incoming_column), out(I, incoming_rows), \
    out(int64_t, record), in(void, unused_c), in(I, nrhs), out(T, rhs), in(void, unused_d)

/* Fills places 37 to 41, which is why the LU list goes on with unused42. */
#define VOK_DISK_UPPER \
    in(void, unused37), in(int64_t, u_ptr), out(T, u_buffer), in(I, u_entry_start), out(int64_t, u_entry_pos)

#define VOK_DISK_CHOLESKY VOK_DISK_HEAD, in(void, unused37), VOK_DISK_TAIL
/* 36 + 8 + 13 = 57 parameters, more than the 28 that VOK_LIST can scan, so the factorization lists
   need VOK_LONG_LIST. */
#define VOK_DISK_INDEFINITE \
    VOK_DISK_HEAD, out(I, replaced), in(R, threshold), in(R, scaling), in(I, pivot_mode), in(I, scaled), \
    out(I, negative), out(I, positive), out(I, entry_row), VOK_DISK_TAIL
#define VOK_DISK_LU VOK_DISK_HEAD, VOK_DISK_UPPER, in(void, unused42), VOK_DISK_TAIL
#define VOK_DISK_UNSYMMETRIC \
    VOK_DISK_HEAD, VOK_DISK_UPPER, out(I, piv2), out(I, replaced), in(R, threshold), in(R, scaling), in(I, scaled), \
    out(I, entry_row), VOK_DISK_TAIL

/* The first 11 parameters of each solve driver. The row and factor buffers are out even though
   this is the solve, so callers must pass writable arrays. */
#define VOK_DISK_SOLVE_HEAD \
    in(I, ldb), in(I, nrhs), in(void, unused3), in(void, unused4), in(I, supernodes), in(void, unused6), \
    in(I, sn_first), in(int64_t, row_ptr), out(I, row_buffer), in(int64_t, l_ptr), out(T, l_buffer)

#define VOK_DISK_SOLVE_TAIL in(void, unused_a), in(void, unused_b), in(int64_t, stage), out(int64_t, record)

#define VOK_DISK_SOLVE_CHOLESKY \
    VOK_DISK_SOLVE_HEAD, in(I, trans), in(void, unused13), out(T, rhs), in(void, work), VOK_DISK_SOLVE_TAIL
#define VOK_DISK_SOLVE_INDEFINITE \
    VOK_DISK_SOLVE_HEAD, in(I, trans), in(I, piv), out(T, rhs), in(void, work), in(I, pivot_mode), VOK_DISK_SOLVE_TAIL
#define VOK_DISK_SOLVE_LU \
    VOK_DISK_SOLVE_HEAD, in(int64_t, u_ptr), out(T, u_buffer), in(I, trans), in(I, piv), out(T, rhs), in(void, work), \
    VOK_DISK_SOLVE_TAIL
/* The longest solve list: 11 + 7 + 4 = 22 parameters, which VOK_LIST still manages. */
#define VOK_DISK_SOLVE_UNSYMMETRIC \
    VOK_DISK_SOLVE_HEAD, in(int64_t, u_ptr), out(T, u_buffer), in(I, trans), in(I, piv), in(I, piv2), out(T, rhs), \
    in(void, work), VOK_DISK_SOLVE_TAIL

#endif
