// The exported solve that is told what to do by a descriptor, with its gather and scatter.
#pragma once

#include "core/solver/parameters.hpp"
#include "core/solver/single_steps/words.hpp"
#include "layer/solver/single_steps/solve_by_arrays.hpp"

namespace vok::solver {

// Places in the descriptor; <vok/solver_solve.h> tells what they mean.
namespace word {
// The solves write `error`, `failed` and `iteration_failed`; they only read the other places.
enum {
    nodes = 0,
    reals_per_value = 4,
    solution_to_b = 7,
    prints = 10,
    type = 11,
    threads = 14,
    most_below = 22,
    supernodes = 30,
    divergence = 39,
    most_iterations = 40,
    stagnation_from = 41,
    iteration_failed = 42,
    failed = 47,
    error = 49,
    pivoting = 50,
    steps = 54,
    no_tree = 55,
    leaves = 59,
    scaled = 66,
    operation = 67,
    one_thread = 90,
    schur = 91,
    schur_rows = 95,
    block = 104,
    variable_blocks = 106
};
}

// Only the general types, those above 10, are matched, and they have their own factors for the rows.
constexpr bool is_general_type(i64 type) { return type > 10; }

// Says how positions in the factor's order correspond to the caller's rows, and which scale
// factors go with them. The map keeps the pointers, so the arrays must outlive it.
template <class T, class I>
RowMap<T, I> row_map_of(i64 n, const I* perm, const I* match, const Real<T>* scaling, bool scaled, bool of_rows,
                        bool divide)
{
    // Without scaling the matching is ignored too, even if `match` isn't null.
    if (!scaled) return {perm, nullptr, 1};
    // The factors of the columns come first, those of the rows n places later: with n = 4 a map of
    // rows begins at scaling[4].
    return {perm, of_rows ? match : nullptr, 1, of_rows ? scaling + n : scaling, divide};
}

// Brings right sides into the factor's order. A plain solve with a general type takes them by
// rows, with matching and row factors; a transposed one takes them by columns. scatter_rows
// chooses the other way round.
template <class T, class I>
void gather_rows(const I*, i64 n, i64 type, i64 nrhs, T* x, const T* b, const I* perm, const I* match,
                 const Real<T>* scaling, i64 scaled, i64 divide, i64 first, i64 operation)
{
    const bool general = is_general_type(type);
    // `first` counts from 1: with n = 10, first = 3 gathers the 8 positions from 2 on. A value of
    // n + 1 leaves nothing to do.
    if (first <= n)
        gather<T, I, T>(
            row_map_of<T>(n, perm, match, scaling, scaled > 0, general && operation == 0, divide && !general),
            {first - 1, n - first + 1}, {b, nrhs, n}, {x, nrhs, n});
}

// Puts the solutions into the caller's order: in b if `to_b` is 1; in x itself if it is 0, by way of `work`.
template <class T, class I> void scatter_to(i64 to_b, const RowMap<T, I>& map, Vectors<T> x, T* b, T* work)
{
    // Values of `to_b` other than 0 and 1 move nothing, and the solutions stay in x in the
    // factor's order.
    const i64 n = x.ld;
    if (to_b == 1) scatter(map, {0, n}, x, {b, x.columns, n});
    for (i64 c = 0; to_b == 0 && c < x.columns; ++c) {
        // A permutation can't be scattered onto its own source, so each column goes through
        // `work`, which needs room for n values, not for all columns.
        scatter<T, I, T>(map, {0, n}, {x.column(c)}, {work});
        // Starts at map.first, so the rows that belong to earlier positions keep what x had there.
        for (i64 i = map.first; i < n; ++i) x.column(c)[map.row(i)] = work[map.row(i)];
    }
}

template <class T, class I>
void scatter_rows(i64 to_b, I*, i64 n, i64 type, i64 nrhs, T* x, T* b, T* work, const I* perm, const Real<T>* scaling,
                  const I* match, const I*, i64 scaled, i64 divide, i64 first, i64 operation)
{
    // Solutions are ordered by the columns of the matrix, unless the solve is transposed; then
    // they take the matching and factors of the rows.
    RowMap<T, I> map =
        row_map_of<T>(n, perm, match, scaling, scaled > 0, is_general_type(type) && operation > 0, divide);
    // From counting from 1 to counting from 0: first = 4 makes the copy in scatter_to begin at
    // position 3.
    map.first = first - 1;
    scatter_to(to_b, map, {x, nrhs, n}, b, work);
}

// Lowers the thread count to what the columns can use, then scatters: 8 threads with a limit of 4
// and 3 columns become 3. The scatter itself doesn't read the count.
template <class T, class I>
void scatter_rows_and_count(i64 to_b, I* threads, i64 n, i64 type, i64 nrhs, T* x, T* b, T* work, const I* perm,
                            const Real<T>* scaling, const I* match, const I* most_threads, i64 scaled, i64 divide,
                            i64 first, i64 operation)
{
    *threads = std::min({*threads, *most_threads, I(nrhs)});
    scatter_rows<T, I>(to_b, threads, n, type, nrhs, x, b, work, perm, scaling, match, most_threads, scaled, divide,
                       first, operation);
}

// A factor with all that belongs to it. The descriptor has 64-bit words, of which as many bits count as I has.
template <class T, class I> struct DescribedFactor {
    // Smaller systems aren't worth threads.
    static constexpr i64 threads_from_nodes = 2000;
    static constexpr i64 partial_mode = 59, partial_rows = 60;  // in the options
    // What solve() writes to the error word; 0 stands for success.
    static constexpr i64 no_memory = 1, unknown_type = 2;

    // All arrays belong to the caller. The descriptor is written through this pointer even by the
    // const solve(), so two solves at once must not share one.
    i64* descriptor;
    const I *sn_first, *rows, *node_supernode, *piv, *piv2;
    const i64 *row_ptr, *l_ptr, *u_ptr;
    const T *l_val, *u_val;
    const I *perm, *match;
    const Real<T>* scaling;
    const I* tree;
    // Needed only if the word variable_blocks is 1; solve_by_cgs leaves them null.
    const i64 *vb_val = nullptr, *vb_row = nullptr;
    const I* block_start = nullptr;

    // What a single call adds to that.
    struct Request {
        // An empty request thus means a full solve with the solution left in x.
        i64 steps = step::all, to_b = 0;
        i64 partial = 0, partial_rows = 0;
    };

    i64 operator[](int place) const { return I(descriptor[place]); }

    // Tells the outcome in the descriptor.
    void solve(const Request& request, i64 nrhs, T* x, T* b, T* work) const
    {
        // The type is tested first, so arrays of real values are never run through as a complex
        // factor or the reverse. The error word is set anew by each call, while `failed` is only
        // ever raised here, not cleared.
        const i64 error = !has_known_type()                                             ? unknown_type
                          : two_without_memory([&] { run(request, nrhs, x, b, work); }) ? no_memory
                                                                                        : 0;
        descriptor[word::error] = error;
        if (error) descriptor[word::failed] = -1;
    }

private:
    bool has_known_type() const
    {
        const i64 type = (*this)[word::type];
        return is_matrix_type(type) && is_complex_type(type) == is_complex<T>;
    }

    Factor<T, I> factor() const
    {
        const bool variable = descriptor[word::variable_blocks] == 1;
        // The structure only refers to the caller's arrays. A block word of 0 counts as 1;
        // otherwise rows_in_order would find no rows in any node.
        const Structure<I> structure{(*this)[word::nodes],
                                     (*this)[word::supernodes],
                                     sn_first,
                                     row_ptr,
                                     rows,
                                     l_ptr,
                                     u_ptr,
                                     std::max<i64>((*this)[word::block], 1),
                                     variable ? vb_row : nullptr,
                                     vb_val};
        // Bit 1 of the pivoting word makes no difference: 0 and 2 both give false, 1 and 3 both
        // give true.
        const Kind kind = kind_of_type((*this)[word::type], (descriptor[word::pivoting] & ~i64(2)) != 0);
        return factor_of_arrays(kind, structure, l_val, u_val, piv, piv2);
    }

    // The permutation of the nodes, row by row.
    Array<I> rows_in_order(const Structure<I>& structure) const
    {
        // Expands a permutation of nodes into one of rows, both counted from 1. With blocks of 3,
        // the nodes 2, 1 become the rows 4 5 6 1 2 3.
        Array<I> list;
        list.reserve(structure.order());
        const auto first_row = [&](i64 node) {
            // Takes a node from 0 and gives its first row from 1. The end of a node is the start
            // of the next, so block_start needs one entry more than there are nodes.
            return structure.variable() ? block_start[node] : node * structure.block + 1;
        };
        for (const I node : std::span(perm, structure.nodes))
            for (i64 row = first_row(node - 1); row < first_row(node); ++row) list.push_back(I(row));
        return list;
    }

    // Decides between the walk over the tree on several threads and the solve in turn. The cheap
    // tests come first and also keep `tree` from being read when the descriptor says there is
    // none.
    bool walks_tree(const Request& request, i64 nrhs) const
    {
        const auto& words = *this;
        if (is_complex<T> || nrhs != 1 || words[word::nodes] < threads_from_nodes) return false;
        // Each leaf needs a thread of its own: 4 leaves with 3 threads are solved in turn.
        if (words[word::threads] < std::max<i64>(2, words[word::leaves])) return false;
        if (words[word::schur] || words[word::one_thread] || descriptor[word::no_tree] == 1) return false;
        if (request.partial || request.partial_rows) return false;
        const I last = I(words[word::supernodes]);
        // With 50 supernodes a tree that begins 1, 49, 50, 50 is solved in turn too. The test
        // reads four entries, so `tree` must have them.
        return !std::ranges::equal(std::span(tree, 4), std::array<I, 4>{1, I(last - 1), last, last});
    }

    // Chooses which supernodes the step goes through. Only a single step beside a Schur complement
    // gets less than the whole factor.
    Plan plan_for(Kind kind, i64 steps) const
    {
        const auto& words = *this;
        const Operation operation = operation_of_word(words[word::operation]);
        if (!words[word::schur] || steps == step::all)
            return Plan::whole(kind, operation, steps, words[word::supernodes]);
        // The Schur rows are the last ones: with 100 nodes and 10 such rows, node_supernode[90] -
        // 1 is their first supernode, counted from 0.
        const i64 marked = node_supernode[words[word::nodes] - words[word::schur_rows]] - 1;
        // Here the diagonal step means a full solve within the Schur supernodes. The forward and
        // backward steps stop before them, so the three together cover the factor without overlap.
        if (steps == step::diagonal)
            return Plan::around_schur(kind, operation, step::all, {marked, words[word::supernodes]});
        return Plan::around_schur(kind, operation, steps, {0, marked});
    }

    // x is the workspace: b is gathered into it in the factor's order, solved in place and
    // scattered at the end. So b keeps its values unless the request puts the solution there.
    void run(const Request& request, i64 nrhs, T* x, T* b, T* work) const
    {
        const auto& words = *this;
        const Factor<T, I> factor = this->factor();
        const Structure<I>& structure = factor.structure;
        const i64 n = structure.order();
        Solve<T, I> solve{factor, words[word::most_below] * structure.block, plan_for(factor.kind, request.steps)};

        // With single rows the caller's permutation serves as it is. Otherwise the expanded one
        // must live until the last scatter, because the maps point into it.
        const Array<I> expanded = structure.single_rows() ? Array<I>() : rows_in_order(structure);
        const bool general = is_general_type(words[word::type]);
        const auto map = [&](bool of_rows) {
            return row_map_of<T>(n, expanded.empty() ? perm : expanded.data(), match, scaling, words[word::scaled] > 0,
                                 general && of_rows, false);
        };
        // Right sides go in by rows and solutions come out by columns; a transposed solve swaps
        // the two maps.
        RowMaps<T, I> maps = RowMaps<T, I>{map(!solve.plan.transposed), map(solve.plan.transposed)}.of_step(
            request.steps, factor.kind.has_d() || words[word::schur]);
        // Both numbers must be positive, or the solve isn't partial. The last partial_rows nodes
        // are the marked ones: 100 nodes and 10 of them make node 90, from 0, the first.
        if (request.partial > 0 && request.partial_rows > 0) {
            const i64 marked = structure.nodes - request.partial_rows;
            solve.plan = solve.plan.partial(request.partial, node_supernode[marked] - 1);
            // The forward step has made the rest of what a backward step gets.
            if (request.partial != 2 || request.steps != step::backward)
                maps = maps.partial(request.partial, structure.row_of(marked));
        }

        gather<T, I, T>(maps.in, {0, n}, {b, nrhs, n}, {x, nrhs, n});
        if (walks_tree(request, nrhs)) {
            // The tree must be set before on_threads. A single column is enough there, since
            // walks_tree refuses more.
            solve.tree = {{tree, words[word::leaves]}, structure.supernodes};
            // The descriptor may ask for more threads than the service allows now, so the smaller
            // number is used.
            solve.on_threads(std::min<i64>(words[word::threads], vok_serv_get_max_threads()), {x, 1, n}, {x, 1, n});
        } else {
            solve.in_turn({x, nrhs, n});
        }
        scatter_to(request.to_b, maps.out, {x, nrhs, n}, b, work);
    }
};

// Finds the value type at run time, casts the untyped arrays to it and lets DescribedFactor do the
// work. The outcome is found only in the descriptor.
template <class R, class I>
void solve_by_descriptor(i64 nrhs, void* x, void* b, const I* perm, const I*, const I* sn_first, const i64* row_ptr,
                         const I* rows, const i64* l_ptr, const void* l_val, const i64* u_ptr, const void* u_val,
                         const I* node_supernode, const I* piv, const I* piv2, i64* descriptor, const i64* options,
                         void* work, const I* match, const R* scaling, const I* tree, I*, const i64* vb_val, const i64*,
                         const i64* vb_row, const I* block_start)
{
    // The argument carries nothing but its type, from which T is deduced.
    const auto solve = [&]<class T>(T) {
        const DescribedFactor<T, I> factor{descriptor,
                                           sn_first,
                                           rows,
                                           node_supernode,
                                           piv,
                                           piv2,
                                           row_ptr,
                                           l_ptr,
                                           u_ptr,
                                           static_cast<const T*>(l_val),
                                           static_cast<const T*>(u_val),
                                           perm,
                                           match,
                                           scaling,
                                           tree,
                                           vb_val,
                                           vb_row,
                                           block_start};
        factor.solve({factor[word::steps], factor[word::solution_to_b], options[factor.partial_mode],
                      options[factor.partial_rows]},
                     nrhs, static_cast<T*>(x), static_cast<T*>(b), static_cast<T*>(work));
    };
    // 1 real per value means R, any other number std::complex<R>. If that disagrees with the
    // matrix type, solve() reports unknown_type before it touches the values.
    I(descriptor[word::reals_per_value]) == 1 ? solve(R()) : solve(std::complex<R>());
}

}  // namespace vok::solver
