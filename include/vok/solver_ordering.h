/* The order in which the direct solver eliminates, for callers who want it alone: nested dissection of the graph of a
 * symmetric matrix. A separator cuts the graph in two and gets the last positions, the right half those before it and
 * the left half the first; so on in each half, down to parts of 200 vertices, which are ordered by minimum degree.
 * The order is the same in every run and on any number of threads. The graph is only read.
 *
 * The separator tree with p leaves is 2p pairs (first, last) of positions. Pairs 0 to p - 1 are the leaves from left
 * to right; one that holds nothing has last = first - 1. Pair p is no node. Pairs p + 1 to 2p - 1 are the inner nodes
 * in preorder, each with the positions of its separator, or of its whole part if that was too small to be split; the
 * inner nodes below such a one are (-1, -1) before the numbering is added. Pruned vertices come last and belong to
 * the root; with one leaf, the last word of the tree is then n - 1.
 *
 * Names with lp64 take 32-bit integers, the others 64-bit ones. */
#ifndef VOK_SOLVER_ORDERING_H
#define VOK_SOLVER_ORDERING_H

#include <vok/rows/macros_begin.h>
#include <vok/rows/signature.h>
#include <vok/rows/solver_index_names.h>

/* The places of the options. Words 1 to 3 name a kind of matching, first cut and refinement; there is one kind of
 * each, whatever they say. */
enum {
    VOK_PDS_ORDERING_GIVEN = 0,     /* 0: the other words aren't read, and their defaults hold */
    VOK_PDS_ORDERING_DEBUG = 4,     /* VOK_PDS_ORDERING_TIMED or 0, the default */
    VOK_PDS_ORDERING_FLAGS = 5,     /* the flags below; the default is to compress */
    VOK_PDS_ORDERING_PRUNING = 6,   /* k > 0: no compression, but vertices with more than k / 10 times the average
                                       degree are set aside; the default is -1 */
    VOK_PDS_ORDERING_SEPARATORS = 7 /* the searches for each separator, of which the best is kept; the default is 1 */
};

enum {
    VOK_PDS_ORDERING_COMPRESS = 1,  /* neighbours that have all their other neighbours in common are ordered as one */
    VOK_PDS_ORDERING_COMPONENTS = 2 /* each connected component gets consecutive positions; leaf 0 holds them all */
};

/* Measure the time, and print it to standard output at the end of a whole ordering. */
enum { VOK_PDS_ORDERING_TIMED = 1 };

/* How separators are found: as the smallest cover of a cut through edges, or directly. */
enum { VOK_PDS_ORDERING_BY_EDGES = 3, VOK_PDS_ORDERING_BY_VERTICES = 4 };

/* How a branch is dissected. */
typedef struct vok_pds_ordering_control {
    int64_t coarsest;         /* the vertices at which coarsening stops; 100 is a good number */
    int64_t debug;            /* VOK_PDS_ORDERING_TIMED or 0 */
    int64_t operation;        /* VOK_PDS_ORDERING_BY_... */
    int64_t separators;       /* the searches for each separator by vertices */
    double separator_seconds; /* if timed, what all threads spent on covering edge cuts is added */
} vok_pds_ordering_control;

/* The graph of a branch, counted from 0. The arrays stay the caller's. */
typedef struct vok_pds_ordering_graph {
    int64_t vertices, edges; /* edges: the length of adj_list */
    int64_t constraints;     /* weights that a vertex carries along when it is contracted: 1 */
    const int64_t *adj_start, *adj_list;
    const int64_t* weights; /* of the vertices, each at least 1; null for all 1 */
    const int64_t* labels;  /* the vertices' numbers in the whole graph; null if this is it */
} vok_pds_ordering_graph;

/* The same two with 32-bit integers. The sum of the weights must fit, too. */
typedef struct vok_pds_lp64_ordering_control {
    int32_t coarsest, debug, operation, separators;
    double separator_seconds;
} vok_pds_lp64_ordering_control;

typedef struct vok_pds_lp64_ordering_graph {
    int32_t vertices, edges, constraints;
    const int32_t *adj_start, *adj_list, *weights, *labels;
} vok_pds_lp64_ordering_graph;

#ifdef __cplusplus
extern "C" {
#endif

#define ROUTINE(solver, result, name, ...) result VOK_INDEXED_##solver(name)(VOK_LIST(VALUES, __VA_ARGS__));
#define VOK_INDEX_FILE <vok/rows/solver_ordering.inc>
#include <vok/rows/each_index.h>
#undef VOK_INDEX_FILE
#undef ROUTINE

#ifdef __cplusplus
}
#endif

#include <vok/rows/macros_end.h>

#endif
