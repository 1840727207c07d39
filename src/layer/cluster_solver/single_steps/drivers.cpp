// The exported drivers of <vok/cluster_drivers.h>: their lists of arguments become calls of the steps.
#include <vok/cluster_drivers.h>

#include "core/solver/single_steps/words.hpp"
#include "layer/cluster_solver/central/counts.hpp"
#include "layer/cluster_solver/central/replica.hpp"
#include "layer/cluster_solver/path.hpp"
#include "layer/cluster_solver/single_steps/product.hpp"
#include "layer/cluster_solver/vectors.hpp"
#include "layer/solver/single_steps/factor_arguments.hpp"

// The functions below have the parameters of their rows, the unused ones too.
#pragma GCC diagnostic ignored "-Wunused-parameter"

namespace vok::cluster {
namespace {

using solver::status::bad_argument, solver::status::no_memory;

// Calls move(ranks, a value of the matrix's type, block, own rows) and returns the status of such a routine.
template <class R, class I, class Move> I move_data(i64 mtype, const I* iparm, const i32* comm, const Move& move)
try {
    // `move` starts only once the communicator is made, and whatever Failure it throws ends here
    // as a status, since these routines are called from C.
    const Communicator ranks = Communicator::of_handle(comm);
    const i64 block = std::max<i64>(iparm[VOK_PDS_BLOCKS], 1);
    // The two words count from 1 and include both ends, whatever the base of the matrix is: 3 and
    // 5 become {2, 5}, three rows. A rank without rows may pass 3 and 2; its empty range is
    // replaced by the default one, so the steps never see an odd starting place.
    const Range asked{i64(iparm[VOK_PDS_FIRST_OWN_ROW]) - 1, iparm[VOK_PDS_LAST_OWN_ROW]},
        rows = asked.empty() ? Range{} : asked;
    // The third argument is there only for its type, from which the generic lambda deduces T. R is
    // the real type in both cases.
    solver::is_complex_type(mtype) ? move(ranks, std::complex<R>(), block, rows) : move(ranks, R(), block, rows);
    return 0;
} catch (const Failure& failure) {
    // A shortage of memory with `own` set is reported as the number in failed_ranks, not as the
    // status itself.
    return failure.status == no_memory && failure.own ? failure.failed_ranks : failure.status;
}

// The root gets three new arrays, whose ownership passes to the caller by release(). On the other
// ranks the three output pointers are not touched.
template <class R, class I>
void assemble_csr_full(const void*, const I* n, const I* mtype, const I* iparm, const I* ia, const I* ja, const void* a,
                       I** whole_ia, I** whole_ja, void** whole_a, const void*, const void*, const void*, const I*,
                       const i32* comm, I* status)
{
    *status = move_data<R>(*mtype, iparm, comm, [&]<class T>(const Communicator& ranks, T, i64 block, Range rows) {
        const i64 base = iparm[VOK_PDS_ZERO_BASED] == 1 ? 0 : 1;
        // Each entry of the matrix carries block * block values, so with blocks of 3 there are 9
        // behind every place in ja.
        auto whole =
            assemble_matrix<T, I>(ranks, *n, block, {rows, ia, ja, static_cast<const T*>(a), base, block * block});
        // The other ranks may leave only here, after the assembly, in which they take part.
        if (!ranks.is_root()) return;
        *whole_ia = whole.start.release();
        *whole_ja = whole.column.release();
        *whole_a = whole.values.release();
    });
}

template <class R, class I>
void assemble_rhs_full(const void*, const I* n, const I* nrhs, const I* mtype, const I* iparm, const void*,
                       const void* b, void** whole_b, const i32* comm, I* status)
{
    *status = move_data<R>(*mtype, iparm, comm, [&]<class T>(const Communicator& ranks, T, i64 block, Range rows) {
        // `n` counts block rows: 10 of them with blocks of 2 give columns of 20 scalars. A
        // negative number of right-hand sides is taken as none.
        const i64 order = *n * block, columns = std::max<i64>(*nrhs, 0);
        Buffer<T> whole;
        // The caller's pointer stays null until the vectors are complete. If a later step throws,
        // the buffer still belongs to `whole`, and the caller doesn't get a half-filled array.
        if (ranks.is_root()) {
            *whole_b = nullptr;
            whole = Buffer<T>(order * columns, result_alignment);
        }
        // Only the root allocates, but all ranks must make this call: it tells them of the root's
        // failure before they start to send their rows.
        ranks.require(whole || !ranks.is_root() ? 0 : no_memory);
        assemble_vectors(ranks, order, columns, scalar_rows(rows, block), static_cast<const T*>(b), whole.data());
        if (ranks.is_root()) *whole_b = whole.release();
    });
}

// The way back from assemble_rhs_full: the root's whole_x is dealt out, and each rank's x gets the
// rows that its iparm asks for.
template <class R, class I>
void distr_sol(const void*, const I* n, const I* nrhs, const I* mtype, const I* iparm, const void* whole_x, void* x,
               const i32* comm, I* status)
{
    *status = move_data<R>(*mtype, iparm, comm, [&]<class T>(const Communicator& ranks, T, i64 block, Range rows) {
        distribute_vectors(ranks, *n * block, *nrhs, scalar_rows(rows, block), static_cast<const T*>(whole_x),
                           static_cast<T*>(x));
    });
}

// The rank with the matrix calls this while the others call lnnt_cvavoviv_slave; both enter
// count_factor on the same communicator, so neither can be called alone when there are several
// ranks.
template <class, class I>
void lnnt_cvavoviv(const I* n, const I* ia, const I* ja, const I* perm, const I* invp, const I* parent, i64* entries,
                   I* row_counts, I* col_counts, const void*, I* status, const i32* comm)
{
    *entries = 0;
    const i32 error = status_of_failures([&] {
        const auto counts = count_factor<I>(Communicator::borrowed(comm), {{*n, ia, ja, 1}, {perm, invp, 1}}, parent);
        std::ranges::copy(counts.rows, row_counts);
        std::ranges::copy(counts.columns, col_counts);
        *entries = std::accumulate(counts.columns.begin(), counts.columns.end(), i64(0));
    });
    // `status` is written only after a failure; on success the caller's old value remains.
    // Whatever the failure was, it is reported as no_memory.
    if (error != 0) *status = no_memory;
}

template <class, class I> void lnnt_cvavoviv_slave(const I*, const i32* comm)
{
    status_of_failures([&] { count_factor<I>(Communicator::borrowed(comm)); });
}

// All ranks must call this with the same matrix and nrhs, because each works out its own share of
// rows or columns without asking the others. The x of the other ranks is overwritten, which is why
// it isn't const.
template <class T, class I>
void amuxy_cvavoviv(I* error, const I* n, const I* nrhs, const I* mtype, const void*, const void*, const I* ia,
                    const I* ja, const T* a, T* x, T* y, const void*, const i32* comm)
{
    *error = status_of_failures(
        [&] { SharedProduct<T, I>(Communicator::of_handle(comm), *mtype, *n, ia, ja, a).multiply(*nrhs, x, y); });
}

// The tables of a distribution as callers hold them: supernodes count from 1 and ranks from 0, both inclusive.
template <class I> Array<I> pairs_of(const Array<Range>& ranges, i64 base)
{
    // The range {4, 7} becomes the pair 5, 7 with base 1, and 4, 6 with base 0. An empty one
    // becomes 2, 1 in either base, a first beyond its last, by which ranges_of knows it again.
    Array<I> pairs;
    for (const Range range : ranges)
        pairs.insert(pairs.end(),
                     {I(range.empty() ? 2 : range.first + base), I(range.empty() ? 1 : range.end + base - 1)});
    return pairs;
}

template <class I> Array<Range> ranges_of(const I* pairs, i64 count, i64 base)
{
    // Pairs whose first exceeds their last are skipped and keep the empty default. With base 1 the
    // pair 5, 7 gives {4, 7}, the inverse of pairs_of.
    Array<Range> ranges(count);
    for (i64 i = 0; i < count; ++i)
        if (pairs[2 * i] <= pairs[2 * i + 1]) ranges[i] = {pairs[2 * i] - base, pairs[2 * i + 1] - base + 1};
    return ranges;
}

// The words of a list layout that a solve reads.
constexpr i64 word_of_leaf_length = 2, word_of_leaf_start = 5;

// A replica that also owns the tables in the form that callers see. The words only borrow: they
// point into this object and are valid as long as it lives and its arrays aren't refilled, so
// show() has to follow every factorization.
template <class T, class I> struct CallersReplica : Replica<T, I> {
    // Fills the words that <vok/cluster_drivers.h> promises.
    void show(void** words, i64 slot)
    {
        parts = pairs_of<I>(this->distribution.parts, 1);
        groups = pairs_of<I>(this->distribution.groups, 0);
        list_layout[word_of_leaf_length] = this->lists.leaf_length;
        list_layout[word_of_leaf_start] = this->lists.leaf_start;
        const Structure<I>& structure = this->structure;
        const auto& share = this->shares[slot];
        // The values and pivots are those of one slot, the last one shown; the tables of the
        // structure are shared by all slots.
        const std::pair<i64, const void*> shown[] = {
            {VOK_CPDS_TREE, this->tree.table},  {VOK_CPDS_SN_FIRST, structure.sn_first},
            {VOK_CPDS_L_PTR, structure.l_ptr},  {VOK_CPDS_ROW_PTR, this->whole_row_ptr},
            {VOK_CPDS_PARTS, parts.data()},     {VOK_CPDS_L_VAL, share.l_val.data()},
            {VOK_CPDS_ROWS, structure.rows},    {VOK_CPDS_LIST_LAYOUT, list_layout},
            {VOK_CPDS_PIV, share.piv.data()},   {VOK_CPDS_GROUPS, groups.data()},
            {VOK_CPDS_PIV2, share.piv2.data()}, {VOK_CPDS_U_VAL, share.u_val.data()},
            {VOK_CPDS_U_PTR, structure.u_ptr},  {VOK_CPDS_VB_VAL, structure.vb_val},
            {VOK_CPDS_VB_ROW, structure.vb_row}};
        for (const auto& [word, array] : shown) words[word] = const_cast<void*>(array);
    }

    // These must be members and not locals of show(), as the words keep their addresses after it
    // has returned.
    Array<I> parts, groups;
    i64 list_layout[word_of_leaf_start + 1] = {};
};

// The root's replica lasts for one call, and so do the groups of all. The outcome has this rank's counts, or with
// `sums` those of all on the root and none on the others.
template <class T, class I>
solver::Outcome factor_with(const Communicator& ranks, void** words, const WholeProblem<T, I>& whole, i64 slot,
                            bool prints, bool sums, I* piv, I* piv2, I* done)
{
    // The root works on a local replica that ends with this call; the others replace the pointer
    // below by the record that the caller keeps in words[0], so that later calls find it.
    CallersReplica<T, I> roots, *replica = &roots;
    ranks.together([&] {
        if (ranks.is_root()) return;
        // words[0] must be null or point to a Record. If it is null or a record of another type,
        // the cast gives null and a new replica takes its place.
        replica = dynamic_cast<CallersReplica<T, I>*>(static_cast<solver::Record*>(words[0]));
        if (replica) return;
        solver::replace_record(words, replica = new CallersReplica<T, I>);
    });
    solver::Outcome outcome = replica->factor(ranks, whole, slot, prints);
    if (!sums || !ranks.is_root()) outcome.counts = sums ? solver::PivotCounts{} : replica->shares[slot].counts;
    // Off the root `roots` is never used, so its levels are empty and `done` isn't touched; it may
    // be null there. On the root the supernodes of its own parts get 1, and the others keep the 0
    // set by the caller of this function.
    for (const Level& level : roots.levels) std::fill_n(done + level.own().first, level.own().size(), 1);
    // The levels refer to the groups of this call, so they go before the replica is kept for
    // later. The loop above still needs them.
    replica->levels.clear();
    ranks.together([&] {
        if (!ranks.is_root()) replica->show(words, slot);
    });
    // Adding up yields the whole list only because each place is filled by one rank and is 0 on
    // the others. All ranks must take part in both sums, in the same order, even if the root's
    // caller passes null and wants no copy.
    const auto gather = [&](Array<I>& pivots, I* callers) {
        ranks.sum_at(0, pivots.data(), std::ssize(pivots));
        if (ranks.is_root() && callers) std::ranges::copy(pivots, callers);
    };
    gather(replica->shares[slot].piv, piv);
    gather(replica->shares[slot].piv2, piv2);
    return outcome;
}

// The test for a positive number comes first because the most negative i64, seen as unsigned, has
// a single bit too. 4 passes, 6 and 0 don't.
bool is_power_of_two(i64 leaves) { return leaves > 0 && std::has_single_bit(uint64_t(leaves)); }

template <class T, class I, class R = Real<T>>
void blkl_cvavoviv_vbsr(VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_FACTOR, VOK_CLUSTER_FACTOR_BLOCKS))
{
    *error = *replaced = *positive = *negative = 0;
    if (*n < 1) return;
    const i32 status = status_of_failures([&] {
        const Communicator ranks = Communicator::of_handle(comm);
        // `mnum` counts from 1 and becomes slot mnum - 1. The arrays `done` and `l_entry_start`
        // are demanded of the root alone.
        const bool sound = is_power_of_two(*leaves) && *mnum > 0 && (!ranks.is_root() || (done && l_entry_start));
        ranks.require(sound ? 0 : bad_argument);
        const i64 size = std::max<i64>(*block, 1);
        WholeProblem<T, I> whole;
        if (ranks.is_root()) {
            whole = {solver::factorization_of<T, I>(VOK_LONG_LIST(NAMES, VOK_FACTOR_JOB)), {tree, *leaves}, ia[*n] - 1};
            // ia counts from 1, so ia[n] = 8 means 7 entries, and with blocks of 3 that makes 63
            // values. With variable blocks this product doesn't hold, and the caller's length is
            // taken.
            whole.values = vb_row ? *a_length : whole.entries * size * size;
            // The job uses either scaling, with the row map, or the starts of blocks; whichever
            // doesn't apply is set to null here.
            whole.job.entries.block_start = whole.job.entries.scaling ? nullptr : a_block_start;
            if (!whole.job.entries.scaling) whole.job.maps.row = nullptr;
            std::fill_n(done, *supernodes, 0);
        }
        // Only the root has filled in the job, so it alone can find this combination; the call
        // stands outside the root's branch because the others have to hear the verdict.
        ranks.require(whole.job.entries.scaling && !vb_row && size > 1 ? bad_argument : 0);
        const solver::Outcome outcome =
            factor_with(ranks, replica, whole, *mnum - 1, *print != 0, *factor_mode == 2, piv, piv2, done);
        *replaced = I(outcome.counts.replaced);
        *positive = I(outcome.counts.positive);
        *negative = I(outcome.counts.negative);
        if (outcome.ok()) return;
        const auto column_of = [&](i64 row) { return solver::column_of_row(whole.job, row); };
        // The job needed to turn a row into a column exists on the root alone, so the others pass
        // 0 and take the root's value from the broadcast. A result that isn't positive names no
        // column and is reported as no_memory.
        const i64 failure = ranks.is_root() ? outcome.error_of_driver(whole.job.factor.kind, column_of) : 0;
        *error = ranks.broadcast_value(I(failure > 0 ? failure : no_memory));
    });
    // Failures that were thrown, those of the argument checks included, reach the caller as
    // no_memory.
    if (status != 0) *error = no_memory;
}

template <class T, class I, class R = Real<T>> void blkl_cvavoviv(VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_FACTOR))
{
    blkl_cvavoviv_vbsr<T, I>(VOK_LONG_LIST(NAMES, VOK_CLUSTER_FACTOR), nullptr, nullptr, nullptr, nullptr, nullptr);
}

// The root keeps no tables, and gets those of rank 1. Alone, it has all supernodes in their order.
template <class I>
Distribution distribution_of(const Communicator& ranks, i64 supernodes, i64 leaves, const I* parts, const I* groups)
{
    Distribution distribution;
    ranks.together([&] {
        // A single rank reads neither of the caller's tables nor `leaves`: one part holds all
        // supernodes and one group holds rank 0.
        if (ranks.size() == 1) {
            distribution.parts = {{0, supernodes}};
            distribution.groups = {{0, 1}};
            return;
        }
        distribution.leaves = leaves;
        // There is a part for each rank on each level, and a group for each node of the binary
        // tree: 4 leaves give 4 + 2 + 1 = 7 groups. `leaves` has to be set before levels() is
        // asked.
        const i64 part_count = ranks.size() * distribution.levels(), group_count = 2 * leaves - 1;
        // The root only makes room of the right size, which the receive below fills; its own
        // `parts` and `groups` aren't read.
        distribution.parts = ranks.is_root() ? Array<Range>(part_count) : ranges_of(parts, part_count, 1);
        distribution.groups = ranks.is_root() ? Array<Range>(group_count) : ranges_of(groups, group_count, 0);
    });
    // Both ends go through the tables in the same order, so the messages match. Ranks beyond 1 do
    // nothing here.
    for (Array<Range>* table : {&distribution.parts, &distribution.groups}) {
        if (ranks.rank() == 1) ranks.send(table->data(), std::ssize(*table), 0);
        if (ranks.is_root() && ranks.size() > 1) ranks.receive(table->data(), std::ssize(*table), 1);
    }
    return distribution;
}

#define VOK_CLUSTER_SOLVE VOK_CLUSTER_SOLVE_FACTOR, VOK_CLUSTER_SOLVE_TREE, VOK_CLUSTER_SOLVE_BLOCKS

template <class T, class I> void solve(i64 columns, bool swaps, I* marks, VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_SOLVE))
{
    *error = 0;
    if (*n < 1 || columns < 1) return;
    const Kind kind = solver::kind_of_words(*unsymmetric, *factor_mode, *sign == 1 ? 1 : -1, *pivot_mode);
    Structure<I> structure =
        solver::structure_of(kind, *n, *supernodes, sn_first, row_ptr, rows, l_ptr, u_ptr, *block, vb_row, vb_val);
    solver::Plan plan = solver::Plan::whole(kind, solver::operation_of_word(*operation), *steps, *supernodes);
    // The entries for several columns come without the swaps, those for one column with them;
    // nothing else in the plan differs.
    if (!swaps) plan.swap_first = plan.swap_back = {};
    const i32 status = status_of_failures([&] {
        const Communicator ranks = Communicator::of_handle(comm);
        ranks.require(is_power_of_two(*leaves) ? 0 : bad_argument);
        const Distribution distribution = distribution_of(ranks, *supernodes, *leaves, parts, groups);
        const Array<Level> levels = make_levels(ranks, distribution);
        // Declared out here because structure.row_ptr points into it until the solve is over.
        Array<i64> own_row_ptr;
        ranks.together([&] {
            if (ranks.is_root()) return;
            // Off the root, `rows` is only the rank's share of the lists, so the starts in the
            // whole list don't fit and are worked out anew. This must precede the lines below,
            // which hand `structure` on.
            const ListLayout lists{list_layout[word_of_leaf_start], list_layout[word_of_leaf_length],
                                   first_of_top<I>({tree, *leaves}, *supernodes)};
            own_row_ptr = lists.starts(row_ptr, *supernodes);
            structure.row_ptr = own_row_ptr.data();
        });
        PanelsInMemory<T, I> panels(kind, structure, distribution, ranks.rank());
        // The constructor has already worked out the packing of the rank's share; only the arrays
        // are set here. If the rank's first part starts at place 100 of the whole L, its skipped()
        // is 100 and its values begin at l_val[0].
        panels.factor = {
            kind, structure, const_cast<T*>(l_val), const_cast<T*>(u_val), const_cast<I*>(piv), const_cast<I*>(piv2)};
        solve_levels<T, I>(ranks, distribution, {kind, structure, levels, panels}, plan,
                           {x, columns, structure.order()}, marks);
        // Callers count places in the whole list.
        for (i64 s = 0; marks && !ranks.is_root() && s < *supernodes; ++s)
            if (marks[s] > 0) marks[s] += I(list_layout[word_of_leaf_start] - 1);
    });
    if (status != 0) *error = no_memory;
}

template <class T, class I> void slv_omp_nrhs_vbsr(VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_SOLVE))
{
    solve<T, I>(*nrhs, false, nullptr, VOK_LONG_LIST(NAMES, VOK_CLUSTER_SOLVE));
}

template <class T, class I>
void slv_omp_nrhs(VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_SOLVE_FACTOR, VOK_CLUSTER_SOLVE_TREE))
{
    slv_omp_nrhs_vbsr<T, I>(VOK_LONG_LIST(NAMES, VOK_CLUSTER_SOLVE_FACTOR, VOK_CLUSTER_SOLVE_TREE), nullptr, nullptr,
                            nullptr);
}

#define VOK_CLUSTER_SOLVE_ONE VOK_CLUSTER_SOLVE_FACTOR, out(I, marks), VOK_CLUSTER_SOLVE_TREE

template <class T, class I>
void slv_omp_vbsr(VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_SOLVE_ONE, VOK_CLUSTER_SOLVE_BLOCKS))
{
    // Supernodes for which the solve reports no window keep -1, while 0 means that no row lies
    // beyond the window. The shift in solve() changes only positive marks: with a leaf start of
    // 11, mark 1 becomes 11.
    if (marks) std::fill_n(marks, *supernodes, -1);
    // At most one column is solved, even if nrhs is 5; with nrhs below 1, solve() returns at once
    // and the marks stay at -1.
    solve<T, I>(std::min<i64>(*nrhs, 1), true, marks, VOK_LONG_LIST(NAMES, VOK_CLUSTER_SOLVE));
}

template <class T, class I> void slv_omp(VOK_LONG_LIST(REFERENCES, VOK_CLUSTER_SOLVE_ONE))
{
    slv_omp_vbsr<T, I>(VOK_LONG_LIST(NAMES, VOK_CLUSTER_SOLVE_ONE), nullptr, nullptr, nullptr);
}

}  // namespace
}  // namespace vok::cluster

extern "C" {
// Every row of the included header becomes an exported function, so a template above must bear its
// row's name and take its parameters in the same order. For the routines that move data, the first
// template argument is the real type, and mtype decides at run time whether the values are
// complex.
#define ROUTINE(form, result, name, ...)                                    \
    result VOK_PDS_##form(name)(VOK_LONG_LIST(REFERENCES, __VA_ARGS__))     \
    {                                                                       \
        return vok::cluster::name<T, I>(VOK_LONG_LIST(NAMES, __VA_ARGS__)); \
    }
#include <vok/rows/cluster_driver_rows.h>
}
