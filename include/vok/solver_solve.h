/* The pieces that the direct sparse solver's solve phase is made of, for programs that hold a supernodal factor in
 * arrays of their own or want a single step. To solve a system, <vok/solver.h> is all that is needed.
 *
 * Names with lp64 take 32-bit integers and names with sp single precision; cmplx or c_ means complex values. Every
 * argument goes by reference, numbers in index arrays count from 1, and the factor is only read. Vectors are stored
 * by columns, without gaps. What a kind of factor or an option doesn't need may be null.
 *
 * The factor counts nodes: a node is `block` rows, or with variable blocks (vbsr) the rows from vb_row[j] up to
 * vb_row[j + 1]. A supernode is a run of nodes whose columns have the same rows.
 *
 *   sn_first       for each supernode, and one more, its first node
 *   row_ptr, rows  where its list of nodes starts, and the lists: its own nodes, then those below, ascending
 *   l_ptr, l_val   for each node, and one more, where its column starts, counted in blocks. A supernode's values are
 *                  one dense panel by columns, with the factored diagonal block on top.
 *   u_ptr, u_val   the same for the rows of U beside the diagonal block, transposed. With variable blocks, u_ptr
 *                  counts single values.
 *   vb_val         with variable blocks, for each node, and one more, where its values start in l_val
 *   piv, piv2      for each row, the row and the column of its diagonal block that it was swapped with. Bunch-Kaufman
 *                  blocks are as LAPACK's ?sytf2 and ?hetf2 leave their lower triangle.
 *
 *   unsymmetric    not 0: L U
 *   factor_kind    otherwise 2: L D L^T, and any other value: L L^T
 *   symmetry       -1: Hermitian, L^H in place of L^T; 1: symmetric
 *   pivot_mode     0: Bunch-Kaufman pivots; else 1x1 pivots, with whole rows swapped
 *   steps          0: all; 1: forward; 2: diagonal; 3: backward. 1, 2 and 3 in turn are the same as 0.
 *   operation      solves with 0: A; 1: A^T; 2: A^H
 *
 * A tree table cuts the supernodes into a binary tree with P leaves, P a power of two: the rows below a supernode
 * belong to its node of the tree or to one above it. It holds pairs (first, last): P for the leaves, one for all the
 * rest, then the inner nodes in preorder; and from word 16383 on, for each leaf, the pairs of its path to the root.
 *
 * A descriptor is an array of 64-bit words, counted from 0:
 *
 *   0    nodes                        50   0 or 2: 1x1 pivots          67   operation
 *   4    1: real values; 2: complex   54   steps                       90   not 0: one thread
 *   7    1: solution to b; 0: to x    55   1: no tree                  91   not 0: the last rows are a Schur
 *   11   matrix type                  59   leaves of the tree table         complement; word 95 counts them
 *   14   threads                      66   1: rows are matched and     104  block
 *   22   most nodes below a block          scaled                      106  1: variable blocks
 *   30   supernodes                   47, 49  receive -1 and 1 (no memory) or 2 (unknown type); else 49 receives 0 */
#ifndef VOK_SOLVER_SOLVE_H
#define VOK_SOLVER_SOLVE_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(marks, result, name, driver, ...) result VOK_PDS_##marks(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__));
#include <vok/rows/solver_solve_rows.h>

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
