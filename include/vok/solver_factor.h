/* The numerical factorization of the direct sparse solver, for callers who bring their own analysis; all others
 * want <vok/solver.h>. Names with lp64 take 32-bit indices, names with sp single precision. Everything is passed by
 * address, the caller owns all arrays, and unused arguments may be null. Numbers in arrays count from 1.
 *
 * The structure. The matrix has n nodes of `block` rows each. Supernode s owns the nodes from sn_first[s] to that
 * before sn_first[s + 1]; its list starts at row_ptr[s] in `rows` and names its own nodes, then those below, ascending.
 * Its values are one dense panel by columns in l_val, diagonal block included; with `unsymmetric` = 1 the rows of U
 * right of that block are a second panel, transposed, in u_val. l_ptr and u_ptr (n + 1 each) tell where the column of
 * a node starts, counted in blocks. With variable blocks, node j has the scalar rows from vb_row[j] on, its columns
 * start at vb_val[j] in l_val, and u_ptr counts scalars.
 *
 * The links. The sources of supernode s stand from link_start[s] (which counts from 0) in link_source, and link_rows
 * tells how many nodes at the end of the source's list lie in that of s. link_count[s] is 0 if it has none.
 *
 * The entries. For the records from l_entry_start[j] on, the entry_source-th entry of `a` goes to the column of node j
 * at l_entry_pos: l_ptr[j] plus its place in the list, negated if it is the mirror image of that place. The records of
 * U, from u_entry_start[j] on, follow those of L in entry_source and entry_row. With block > 1 an entry is a block by
 * columns, or by rows if done[0] is not 0 on entry (variable blocks of symmetric matrices: always by columns); a
 * variable one starts at offset a_block_start[entry]. With block = 1, a position is that of a single value in l_val.
 * If l_entry_start is null, the panels hold the entries already. perm[j] is the column of A that node j stands for.
 * With factor_mode = 2 and scaled > 0, an entry is multiplied by scale[its column, from a_column] and by
 * scale[entry_row of its record, plus n if unsymmetric].
 *
 * The method. Symmetric matrices: factor_mode 0 is Cholesky's; 2 is L D L^T with Bunch-Kaufman pivots if pivot_mode is
 * 0, else with 1x1 pivots; sign is -1 for Hermitian matrices, else 1. Unsymmetric ones: 1 is LU with row pivots, 2 with
 * complete pivoting. Pivots stay in their diagonal block; piv and piv2 receive the rows and columns that were swapped
 * there, as in LAPACK. Except in Cholesky's method, pivots up to the size of `threshold` are replaced by it.
 *
 * The results. replaced, positive and negative count pivots, and done[s] marks the supernodes that were dealt with.
 * vok_serv_progress hears which share of total_work, the sum over all supernodes of list length times scalar width, is
 * done. error: 0; perm of the node at which Cholesky's method failed; -1 for another pivot of no use; -2 without
 * memory; -13 after a request to stop. */
#ifndef VOK_SOLVER_FACTOR_H
#define VOK_SOLVER_FACTOR_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(form, result, name, ...) result VOK_PDS_##form(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/solver_factor_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
