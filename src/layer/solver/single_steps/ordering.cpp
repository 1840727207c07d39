// The exported entries of the ordering: their option words, records and statuses.
#include <vok/solver_ordering.h>

#include <bit>
#include <cstdio>

#include "core/solver/problem.hpp"
#include "layer/solver/ordering/nested_dissection.hpp"
#include "layer/solver/single_steps/indexed_export.hpp"

namespace vok::solver {

namespace {

template <class I> constexpr I default_options[8] = {0, 3, 1, 2, 0, VOK_PDS_ORDERING_COMPRESS, -1, 1};

template <class I> OrderingOptions options_from(const I* words, const Adjacency<I, I>& graph, i64 leaves)
{
    OrderingOptions options;
    // The number of leaves becomes a power of two: 5 gives 8, and 0 or less gives 1.
    options.leaves = i64(std::bit_ceil(uint64_t(std::max<i64>(leaves, 1))));
    options.prune_above = OrderingOptions::nothing;
    options.compress = words[VOK_PDS_ORDERING_FLAGS] & VOK_PDS_ORDERING_COMPRESS;
    options.components = words[VOK_PDS_ORDERING_FLAGS] & VOK_PDS_ORDERING_COMPONENTS;
    options.separators = std::max<i64>(words[VOK_PDS_ORDERING_SEPARATORS], 1);
    // The word holds tenths of the average row length. With 100 vertices, 600 adjacency entries
    // and a word of 25, the limit is 25 * 600 / 1000 = 15, which is 2.5 times the average of 6. It
    // never exceeds the number of vertices. An empty graph is left out, as it would divide by
    // zero.
    if (const double tenths = double(words[VOK_PDS_ORDERING_PRUNING]); tenths > 0 && graph.vertices > 0) {
        const double n = double(graph.vertices), edges = double(graph.start[graph.vertices] - graph.start[0]);
        options.prune_above = i64(std::min(tenths * edges / (10 * n), n));
        // Pruning turns compression off, even if the flags ask for it.
        options.compress = false;
    }
    return options;
}

template <class I>
void metis_nodend_vavoviv_quv(const I* n, const I* adj_start, const I* adj_list, const I* numbering, const I* words,
                              I* perm, I* iperm, const I*, I* tree, I* leaves, I* error)
try {
    // An error left by an earlier step makes this one do nothing and stays as it is.
    if (*error != 0) return;
    const double start = vok_serv_dsecnd();
    // From here on words may be the defaults, so the tests of pruning and timing further down read
    // those as well.
    if (words[VOK_PDS_ORDERING_GIVEN] == 0) words = default_options<I>;
    const Adjacency<I, I> graph{std::max<i64>(*n, 0), adj_start, adj_list, nullptr, *numbering == 1};
    const OrderingOptions options = options_from(words, graph, *leaves);
    nested_dissection(graph, options, perm, iperm, tree);
    *leaves = I(options.leaves);
    // Written counting from 0, so it has to come before the shift below, which turns it into the
    // number of vertices for callers who count from 1.
    if (words[VOK_PDS_ORDERING_PRUNING] > 0 && options.leaves == 1) tree[3] = I(graph.vertices - 1);
    if (graph.base == 1) {
        for (i64 v = 0; v < graph.vertices; ++v) {
            ++perm[v];
            ++iperm[v];
        }
        // The tree has four words for each leaf of the rounded number, not of the number asked
        // for: a caller who asks for 5 leaves needs room for 32 words.
        for (i64 k = 0; k < 4 * options.leaves; ++k) ++tree[k];
    }
    if (words[VOK_PDS_ORDERING_DEBUG] & VOK_PDS_ORDERING_TIMED)
        std::printf("Nested dissection: %.3f s\n", vok_serv_dsecnd() - start);
} catch (const NoMemory&) {
    *error = status::no_memory;
}

template <class Control, class Record, class I>
void metis_mlevelnesteddissection_vavoviv(Control* control, const Record* graph, I* order, float imbalance, I end,
                                          I* tree, I leaf, I leaves, I, I, I node, I* error)
try {
    if (*error != 0 || graph->vertices < 1) return;
    if (control->operation != VOK_PDS_ORDERING_BY_EDGES && control->operation != VOK_PDS_ORDERING_BY_VERTICES) {
        *error = status::bad_argument;
        return;
    }
    OrderingOptions options;
    options.cover_edge_cuts = control->operation == VOK_PDS_ORDERING_BY_EDGES;
    options.separators = std::max<i64>(control->separators, 1);
    options.coarsest = control->coarsest;
    // An imbalance below 1 leaves the default of the options in force.
    if (imbalance >= 1) options.imbalance = imbalance;
    if (control->debug & VOK_PDS_ORDERING_TIMED) options.cover_seconds = &control->separator_seconds;

    // The branch is numbered by its own vertices first. The loop below then carries each position
    // to the label of its vertex in the whole graph, or to the same index if there are no labels.
    Array<I> position(graph->vertices);
    dissect_branch(Adjacency<I, I>{graph->vertices, graph->adj_start, graph->adj_list, graph->weights}, options,
                   {end, leaf, leaves, node}, position.data(), tree);
    for (I v = 0; v < graph->vertices; ++v) order[graph->labels ? graph->labels[v] : v] = position[v];
} catch (const NoMemory&) {
    *error = status::no_memory;
}

// A thread needs a table with a word for each coarse vertex. Where that would be long and the rows are short, a hash
// table of fixed size will do.
template <class Control, class Record, class I>
void metis_ccgraphgettunedthreads(const Control*, const Record* graph, I size, I* threads)
{
    constexpr i64 hashed_from = 16376, hash_words = 2047, most_constraints = 511, short_row = 16;
    const i64 vertices = graph->vertices, edges = graph->edges, constraints = graph->constraints;
    // A table pays if the graph's own arrays are at least as long. With 1000 vertices, 5000 edges
    // and 1 constraint, 11001 words allow a plain table of up to 10997. For a size of 20000 that
    // fails, but the rows average 5 edges and the hash table needs only 2047 words, so the answer
    // is still 1.
    const auto pays_for = [&](i64 words) { return vertices + 1 + 2 * edges >= words + 2 * constraints + 2; };
    const bool hashed = size >= hashed_from && constraints <= most_constraints && edges < short_row * vertices;
    *threads = pays_for(size) || (hashed && pays_for(hash_words));
}

}  // namespace

}  // namespace vok::solver

extern "C" {

#define ROUTINE VOK_INDEXED_EXPORT
#define VOK_INDEX_FILE <vok/rows/solver_ordering.inc>
#include <vok/rows/each_index.h>

}  // extern "C"
