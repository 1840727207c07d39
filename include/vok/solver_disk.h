/* The drivers of the direct sparse solver for a factor that lies in files, for callers who bring their own analysis.
 * To solve a system so, set iparm[VOK_PDS_OUT_OF_CORE] and call the entry in <vok/solver.h>.
 *
 * Names with lp64 take 32-bit indices, names with sp single precision. All arguments are passed by address, and all
 * numbers in the arrays count from 1. Arguments called unused or work are not read and may be null: the drivers
 * bring their own workspace. Nothing is kept after a call.
 *
 * Structure. Supernode s has the columns sn_first[s] to sn_first[s + 1] - 1 and one list of rows, its own columns
 * first; sn_of_col names the supernode of each column. Its panel is dense and lies by columns. row_ptr (for each
 * supernode) and l_ptr (for each column) tell where lists and columns start in their files.
 *
 * `record` is an array of 69 words, counted from 0:
 *   4, 5     schedule 2: a source is read into the value buffers behind so many values, its rows behind so many rows
 *   10       receives -11 if the files fail or a buffer is too small; from a solve without memory, -2
 *   24, 49   schedules 0 and 3: the depth of the tree, and its number of levels
 *   34, 35   if word 34 is 13 or 23, word 35 is 0 and nrhs is 1, the factorization does the forward step on `rhs`, and
 *            the solve leaves it out
 *   37       the address of eleven file descriptors (int), each file a plain array: row lists; L; U; for L and then
 *            for U the positions of A's entries; likewise their numbers in `values`; likewise their rows; for each
 *            supernode and each one that it updates, a column of the latter; the number of rows from there on
 *   38, 39   the entries of row_buffer, and the values of l_buffer and of u_buffer
 *   44       the entries for U stand in entry_source and entry_row behind so many for L
 *   46       the schedule: 2 keeps one panel and one source in memory, 0 and 3 a chain of tree nodes; others do nothing
 *   68       the address of six pointers. Five are the tables of schedules 0 and 3, for a complete binary tree with the
 *            leaves numbered first and the inner nodes in postorder: the lowest height of each level (leaves have 1),
 *            and depth + 1; for each leaf the nodes up to the root; likewise 1 where it is that node's last leaf; the
 *            first leaf below each node (0 for a leaf); each node's height. The sixth is the factor's diagonal: a value
 *            for each column, or two with Bunch and Kaufman's pivots.
 *
 * Factorizations write the files of L and U, the pivots and the diagonal. They return `error`: 0; -1 for a pivot that
 * is zero or not finite, for lists that contradict each other, and if vok_serv_progress asks to stop at 0 or 100
 * percent; -13 if it does so in between; -2 without memory; -20 or less together with word 10.
 *   l_entry_start       for each column, where its entries of A start in their files; l_entry_pos, entry_source and
 *                       entry_row are buffers for those of one supernode. A negative position is a mirrored entry.
 *   value_column, perm  for scaling: the column of each value, and that of A for each column of the factor
 *   outgoing_start      for each supernode, where its targets start in their files; outgoing_column and outgoing_rows
 *                       are buffers for those of one supernode
 *   incoming_start      for each supernode, where its update_count sources go in incoming_column and incoming_rows;
 *                       incoming_end receives where they end
 *   node_range          the first and the last supernode of each tree node
 *   total_work, print   the values of L, for the percentages; whether these are printed
 *   diagonal_control    1: factor_diagonal receives the factor's diagonal, squared if matrix_type is 2 or 4, and for
 *                       symmetric and Hermitian matrices matrix_diagonal receives that of A
 *
 * Solves overwrite the nrhs columns of `rhs`, which lie ldb apart. `stage` is 0 for the whole solve, or 1, 2, 3 for its
 * forward, diagonal and backward step. `trans` is 0 for A, 1 for A^T, 2 for A^H, here and in the forward step of a
 * factorization; real symmetric drivers don't read it. */
#ifndef VOK_SOLVER_DISK_H
#define VOK_SOLVER_DISK_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(prefix, result, name, ...) result VOK_PDS_##prefix(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/solver_disk_rows.h>
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
