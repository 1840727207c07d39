// The exported drivers for a factor on disk. Here the row lists, the entry maps and the links are on disk too.
#include <vok/solver_disk.h>

#include <mutex>

#include "core/solver/problem.hpp"
#include "core/solver/single_steps/disk_record.hpp"
#include "core/solver/single_steps/words.hpp"
#include "layer/solver/disk/disk_factorization.hpp"
#include "layer/solver/disk/disk_solve.hpp"

// An entry in(T, x) of a parameter list becomes the member const T* x, and out(T, x) becomes T* x.
// The records, the drivers and the braces that fill the records are made from the same lists,
// which keeps members and arguments in the same order.
#define VOK_MEMBER_in(type, x) const type* x;
#define VOK_MEMBER_out(type, x) type* x;
#define VOK_MEMBERS(...) VOK_SCAN(VOK_SCAN(VOK_JOIN(VOK_MEMBER_, __VA_ARGS__)))
// A driver takes all the parameters of its list, whether its body uses them or not.
#define VOK_TAKE_in(type, x) , [[maybe_unused]] const type* x
#define VOK_TAKE_out(type, x) , [[maybe_unused]] type* x

namespace vok::solver {
namespace {

// With this value in the schedule word, run goes through the supernodes one at a time instead of
// by branch steps.
constexpr i64 single_panel_schedule = 2;

// The arguments that all factorizations have,
template <class T, class I> struct Arguments {
    // These are pointers to what the caller passed, so results such as *error are written straight
    // through them.
    VOK_MEMBERS(VOK_DISK_HEAD, VOK_DISK_TAIL)
};

// and those that only some have.
template <class T, class I> struct KindArguments {
    // What a kind lacks stays null. A null scaling means an unscaled matrix, and then entry_row
    // isn't used either.
    Kind kind;
    const i64* u_ptr = nullptr;
    T* u_buffer = nullptr;
    const I* u_entry_start = nullptr;
    i64* u_entry_pos = nullptr;
    I* piv2 = nullptr;
    SmallPivots<Real<T>> small_pivots = {};
    const Real<T>* scaling = nullptr;
    I* entry_row = nullptr;
};

template <class I>
Structure<I> structure_of(i64 supernodes, const I* sn_first, const i64* row_ptr, const i64* l_ptr, const i64* u_ptr)
{
    // Without supernodes sn_first isn't read. Otherwise its last start, which counts from 1, gives
    // the number of nodes: 1, 3, 6 for two supernodes means 5.
    if (supernodes < 1) return {};
    return {sn_first[supernodes] - 1, supernodes, sn_first, row_ptr, nullptr, l_ptr, u_ptr};
}

// For a symmetric or Hermitian factor, words other than 1 and 2 mean the matrix itself.
template <class T, class I> Operation operation_of(Kind kind, const I* trans)
{
    if (kind.has_upper()) return operation_of_word(*trans);
    // For real values 1 and 2 mean the matrix itself too, as a symmetric matrix equals its
    // transpose.
    return is_complex<T> && (*trans == 1 || *trans == 2) ? operation_of_word(*trans) : Operation::plain;
}

// Connects the caller's lists and buffers with the base class. run sets the steps going; the
// overrides enter links, load the entries of A and check and export finished panels. An error
// inside an override leaves as an exception, which factor turns into a code.
template <class T, class I> class ListedFactorization : public DiskFactorization<T, I> {
    using DiskFactorization<T, I>::stored_, DiskFactorization<T, I>::buffers_;

public:
    // Cholesky gets no pivot list, whatever the caller passed. The links count from 1 and name a
    // source by a column, so they come with sn_of_col to find its supernode.
    ListedFactorization(const Arguments<T, I>& a, const KindArguments<T, I>& own)
        : DiskFactorization<T, I>(
              DiskRecord<T, I>{a.record}.stored(
                  {own.kind, structure_of(*a.supernodes, a.sn_first, a.row_ptr, a.l_ptr, own.u_ptr), a.l_buffer,
                   own.u_buffer, own.kind.method == Method::cholesky ? nullptr : a.piv, own.piv2},
                  a.row_buffer),
              {a.incoming_start, a.incoming_end, 1, a.incoming_column, a.incoming_rows, a.sn_of_col}, own.small_pivots),
          a_(a),
          own_(own),
          record_{a.record},
          structure_(stored_.factor.structure),
          progress_(100, *a.print != 0)
    {
    }

    // Returns the error, unless it throws.
    i64 run(bool single_panels)
    {
        // An end equal to its start is an empty list. starting appends at these ends, so they must
        // be reset before the first step or links of an earlier run would count.
        std::copy_n(a_.incoming_start, structure_.supernodes, a_.incoming_end);
        if (!progress_.tell(0)) return status::bad_argument;
        // The right-hand sides can be solved forward along with the factorization. solve asks the
        // same question of the record and then leaves out its forward part, so both calls must
        // agree on nrhs.
        if (record_.fuses_forward(*a_.nrhs)) forward_.emplace(stored_, operation_of<T>(own_.kind, a_.trans), a_.rhs);
        if (single_panels) {
            const i64 values = record_.number(disk_word::source_values);
            // A kind without an upper factor needs no room for upper values.
            const Room slot{record_.number(disk_word::source_rows), values, own_.kind.has_upper() ? values : 0};
            for (i64 s = 0; s < structure_.supernodes; ++s) this->single_step(s, slot);
        } else {
            record_.tables(a_.node_range).for_steps([&](const BranchStep& step) { this->branch_step(step); });
        }
        if (forward_) forward_->end();
        // A refusal at 0 or 100 percent gives bad_argument, while one in between is thrown by
        // report as stopped. Single panels end without the call for 100.
        return single_panels || progress_.tell(100) ? status::ok : status::bad_argument;
    }

private:
    void assemble(i64 s, SupernodeStep<T, I>& step) override
    {
        step.clear();
        const MatrixValues<T, I> entries{
            .values = a_.values, .scaling = own_.scaling, .column = a_.value_column, .perm = a_.perm};
        // The buffers for positions, sources and rows are shared by all supernodes. The lock has
        // to last from the reading to the end of the loading, or another worker could overwrite
        // them in between.
        const std::lock_guard lock(entry_buffers_);
        const EntryPlaces<I> lower = read_places(s, false);
        step.load(lower, false, entries);
        if (own_.kind.has_upper())
            step.load(read_places(s, true), true, entries);
        else if (*a_.diagonal_control == 1)
            step.copy_matrix_diagonal(lower, entries, a_.matrix_diagonal + structure_.first_node(s));
    }

    EntryPlaces<I> read_places(i64 s, bool upper) const
    {
        const I* const start = upper ? own_.u_entry_start : a_.l_entry_start;
        // The starts count from 1 and go by column. With starts 1, 4, 6, 9, a supernode of the
        // first two columns has first = 0 and count = 5, and the next column has first = 5 and
        // count = 3.
        const i64 first = start[structure_.first_node(s)] - 1, count = start[structure_.first_node(s + 1)] - 1 - first;
        const i64 offset = upper ? record_.number(disk_word::upper_entries) : 0;
        i64* const position = upper ? own_.u_entry_pos : a_.l_entry_pos;
        // Lower and upper entries share the source and row buffers, the upper ones behind the
        // first upper_entries places. Positions have a buffer for each half and need no offset.
        I* const source = a_.entry_source + offset;
        I* const row = own_.scaling ? own_.entry_row + offset : nullptr;
        stored_.store->read(upper ? Stream::u_positions : Stream::l_positions, first, count, position);
        stored_.store->read(upper ? Stream::u_sources : Stream::l_sources, first, count, source);
        if (row) stored_.store->read(upper ? Stream::u_rows : Stream::l_rows, first, count, row);
        // The buffers begin with entry number first, so that number goes along to turn the starts
        // into places in them.
        return {start, position, source, row, first};
    }

    // Enters the supernodes into the lists of their targets, whose workers then wait for them.
    void starting(Range range) override
    {
        for (i64 s = range.first; s < range.end; ++s) {
            // The starts run over the links of the whole matrix, but the buffers hold those of one
            // supernode and are overwritten by the next.
            const i64 first = a_.outgoing_start[s] - 1, count = a_.outgoing_start[s + 1] - 1 - first;
            stored_.store->read(Stream::link_columns, first, count, a_.outgoing_column);
            stored_.store->read(Stream::link_rows, first, count, a_.outgoing_rows);
            for (i64 link = 0; link < count; ++link) {
                const i64 target = a_.sn_of_col[a_.outgoing_column[link] - 1] - 1, slot = a_.incoming_end[target]++;
                // Checked before anything is written to the slot. With a start of 5 and 2 expected
                // updates, slots 5 and 6 pass and slot 7 throws, so a list can't grow into its
                // neighbour's.
                if (slot - a_.incoming_start[target] >= a_.update_count[target]) throw Outcome{status::bad_argument};
                // The source is entered by its first column, counted from 1.
                a_.incoming_column[slot - 1] = a_.sn_first[s];
                a_.incoming_rows[slot - 1] = a_.outgoing_rows[link];
            }
        }
    }

    void finished(Range range) override
    {
        for (i64 s = range.first; s < range.end; ++s) {
            // A supernode that has had fewer or more updates than the caller announced has wrong
            // values, so the run ends with an error.
            if (this->applied_[s] != a_.update_count[s]) throw Outcome{status::bad_argument};
            const Panel<T, I> panel = buffers_.panel(s);
            if (*a_.diagonal_control == 1) export_diagonal(panel, a_.factor_diagonal + structure_.first_node(s));
            // Done here while the panel is still in the buffers, which saves reading it again for
            // the forward solve.
            if (forward_) forward_->step(buffers_, s);
            report(panel.width * panel.height);
        }
    }

    void export_diagonal(const Panel<T, I>& panel, T* diagonal) const
    {
        // Cholesky keeps the root of each pivot, so a diagonal value of 3 is exported as 9. Other
        // kinds hand out the value as it is stored.
        const bool squares = is_definite_type(*a_.matrix_type);
        for (i64 j = 0; j < panel.width; ++j)
            diagonal[j] = squares ? product(panel.diagonal(j), panel.diagonal(j)) : panel.diagonal(j);
    }

    // 100 percent is kept for the end, and a stop counts only when the percentage has grown.
    void report(i64 values)
    {
        done_ += values;
        // With a total of 200, 100 finished values give 99 / 200, which is 49 percent. A total
        // below 1 counts as 1, so there is no division by zero.
        const i32 percent = i32(std::min(double(done_ - 1) / double(std::max<i64>(*a_.total_work, 1)) * 100, 99.0));
        if (!progress_.tell(percent) && percent > percent_) throw Outcome{status::stopped};
        percent_ = percent;
    }

    // Both records are held by reference and must outlive this object. The drivers build them in
    // the call to factor, which lasts longer.
    const Arguments<T, I>& a_;
    const KindArguments<T, I>& own_;
    const DiskRecord<T, I> record_;
    // Refers into stored_ of the base class, which is built before this member.
    const Structure<I>& structure_;
    std::mutex entry_buffers_;
    std::optional<FusedForward<T, I>> forward_;
    Progress progress_;
    i64 done_ = 0;
    // Starts below 0, so that a stop at the first report counts.
    i32 percent_ = -1;
};

template <class T, class I> I factor(const Arguments<T, I>& a, const KindArguments<T, I>& own, PivotCounts& counts)
{
    const i64 schedule = DiskRecord<T, I>{a.record}.number(disk_word::schedule);
    if (schedule != 0 && schedule != single_panel_schedule && schedule != 3) return *a.error = status::ok;
    // Declared outside the try block so that the counts can still be read after an exception from
    // run. If the constructor throws, it stays empty and counts keeps its initial values.
    std::optional<ListedFactorization<T, I>> factorization;
    try {
        *a.error = I(factorization.emplace(a, own).run(schedule == single_panel_schedule));
    } catch (const Outcome& outcome) {
        *a.error = I(outcome.error_of_driver(own.kind, [&](i64 row) { return a.perm[row]; }));
    } catch (const StoreError& failure) {
        *a.error = failure.code;
        // The caller's error gets the code of the store, while the record notes in general that
        // the disk failed.
        a.record[disk_word::error] = status::disk_failed;
    } catch (const NoMemory&) {
        *a.error = status::no_memory;
    }
    if (factorization) counts = factorization->counts();
    return *a.error;
}

// The solve drivers choose the kind here as well, so they need the same pivot_mode as the
// factorization to read its pivots rightly.
Kind indefinite_kind(bool hermitian, i64 pivot_mode)
{
    return {pivot_mode == 0 ? Method::bunch_kaufman : Method::diagonal_pivots, hermitian};
}

// There is a driver for each list of parameters that the rows name, such as drive_VOK_DISK_LU.
#define VOK_DRIVER(result, parameters)   \
    template <class T, class I, class R> \
    result drive_##parameters([[maybe_unused]] bool hermitian, VOK_LONG_LIST(TAKE, parameters))
// Fills Arguments by position, so the two lists must stand in the order of its members.
#define VOK_ARGUMENTS                                      \
    {                                                      \
        VOK_LONG_LIST(NAMES, VOK_DISK_HEAD, VOK_DISK_TAIL) \
    }

// The counts are dropped, since the parameters of this driver have no place for them.
VOK_DRIVER(I, VOK_DISK_CHOLESKY)
{
    PivotCounts counts;
    return factor<T, I>(VOK_ARGUMENTS, {.kind = {Method::cholesky, hermitian}}, counts);
}

VOK_DRIVER(I, VOK_DISK_INDEFINITE)
{
    PivotCounts counts;
    factor<T, I>(VOK_ARGUMENTS,
                 {.kind = indefinite_kind(hermitian, *pivot_mode),
                  .small_pivots = *threshold,
                  .scaling = *scaled > 0 ? scaling : nullptr,
                  .entry_row = entry_row},
                 counts);
    *replaced = I(counts.replaced);
    *positive = I(counts.positive);
    *negative = I(counts.negative);
    // factor has already stored the error here, so its return value isn't needed above.
    return *error;
}

VOK_DRIVER(I, VOK_DISK_LU)
{
    PivotCounts counts;
    return factor<T, I>(VOK_ARGUMENTS, {{Method::lu}, u_ptr, u_buffer, u_entry_start, u_entry_pos}, counts);
}

// Complete pivoting exchanges rows and columns, hence a second pivot list. Of the counts just the
// replaced pivots are handed out, since an unsymmetric matrix has no inertia to report.
VOK_DRIVER(I, VOK_DISK_UNSYMMETRIC)
{
    PivotCounts counts;
    factor<T, I>(VOK_ARGUMENTS,
                 {{Method::complete_pivots},
                  u_ptr,
                  u_buffer,
                  u_entry_start,
                  u_entry_pos,
                  piv2,
                  *threshold,
                  *scaled > 0 ? scaling : nullptr,
                  entry_row},
                 counts);
    *replaced = I(counts.replaced);
    return *error;
}

template <class T, class I> struct SolveArguments {
    // trans and rhs stand between head and tail here and in VOK_SOLVE_ARGUMENTS, which fills this
    // record by position.
    VOK_MEMBERS(VOK_DISK_SOLVE_HEAD, in(I, trans), out(T, rhs), VOK_DISK_SOLVE_TAIL)
};

template <class T, class I>
void solve(const SolveArguments<T, I>& a, Kind kind, const I* piv = nullptr, const i64* u_ptr = nullptr,
           T* u_buffer = nullptr, const I* piv2 = nullptr)
{
    if (*a.supernodes < 1) return;
    const DiskRecord<T, I> record{a.record};
    // A solve only reads the pivots.
    const Factor<T, I> factor{kind,
                              structure_of(*a.supernodes, a.sn_first, a.row_ptr, a.l_ptr, u_ptr),
                              a.l_buffer,
                              u_buffer,
                              const_cast<I*>(piv),
                              const_cast<I*>(piv2)};
    Plan plan = Plan::whole(kind, operation_of<T>(kind, a.trans), *a.stage, *a.supernodes);
    // The factorization has then already carried the right-hand sides through the forward part,
    // and a second time would spoil them.
    if (record.fuses_forward(*a.nrhs)) plan.forward = {};
    try {
        solve_from_disk<T, I>(record.stored(factor, a.row_buffer), plan, {a.rhs, *a.nrhs, *a.ldb});
    } catch (const StoreError&) {
        // The solve drivers return nothing, so a failure shows in the error word of the record.
        a.record[disk_word::error] = status::disk_failed;
    } catch (const NoMemory&) {
        a.record[disk_word::error] = status::no_memory;
    }
}

#define VOK_SOLVE_ARGUMENTS                                                                  \
    {                                                                                        \
        VOK_LIST(NAMES, VOK_DISK_SOLVE_HEAD, in(I, trans), out(T, rhs), VOK_DISK_SOLVE_TAIL) \
    }

VOK_DRIVER(void, VOK_DISK_SOLVE_CHOLESKY) { solve<T, I>(VOK_SOLVE_ARGUMENTS, {Method::cholesky, hermitian}); }
VOK_DRIVER(void, VOK_DISK_SOLVE_INDEFINITE)
{
    solve<T, I>(VOK_SOLVE_ARGUMENTS, indefinite_kind(hermitian, *pivot_mode), piv);
}
VOK_DRIVER(void, VOK_DISK_SOLVE_LU) { solve<T, I>(VOK_SOLVE_ARGUMENTS, {Method::lu}, piv, u_ptr, u_buffer); }
VOK_DRIVER(void, VOK_DISK_SOLVE_UNSYMMETRIC)
{
    solve<T, I>(VOK_SOLVE_ARGUMENTS, {Method::complete_pivots}, piv, u_ptr, u_buffer, piv2);
}

// The first argument of ROUTINE picks both the macro for the exported name and one of these.
// HERMITIAN alone changes what a driver does.
enum Prefix { PLAIN, PREFIX, HERMITIAN };

}  // namespace
}  // namespace vok::solver

#define ROUTINE(prefix, result, name, parameters)                                                          \
    result VOK_PDS_##prefix(name)(VOK_LONG_LIST(REFERENCES, parameters))                                   \
    {                                                                                                      \
        using namespace vok::solver;                                                                       \
        return drive_##parameters<T, I, R>(Prefix::prefix == HERMITIAN, VOK_LONG_LIST(NAMES, parameters)); \
    }
#include <vok/rows/solver_disk_rows.h>
