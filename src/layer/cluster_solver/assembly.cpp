// Ranges that follow each other in rank order are gathered as they are. Any others are first summed by all ranks, each
// taking one chunk of rows, so that the root receives every entry once. Copies of the whole matrix are summed in
// stages, as they arrive; of other ranges, all slices of a chunk are collected and then merged row by row.
#include "layer/cluster_solver/assembly.hpp"

#include <limits>
#include <numeric>
#include <tuple>

#include "common/instances.hpp"
#include "core/solver/problem.hpp"

namespace vok::cluster {
namespace {

using solver::Range;

// Gives the buffer or throws, so callers need no test of their own for missing memory.
template <class X> Buffer<X> obtain(i64 count)
{
    Buffer<X> buffer(count, result_alignment);
    return buffer ? std::move(buffer) : throw std::bad_alloc();
}

// The limit itself is refused because a one-based matrix ends its row starts with entries + 1.
// With 32-bit indices, 2147483647 entries would need 2147483648 there.
template <class I> void require_countable(i64 entries)
{
    if (entries >= std::numeric_limits<I>::max()) throw std::bad_alloc();
}

// Rows in arrays of their own.
template <class T, class I> struct Chunk {
    Range rows;
    Array<I> start, column;
    Array<T> values;

    // The view points into this chunk's arrays, so it holds only while they live and keep their
    // size.
    SomeRows<T, I> like(const SomeRows<T, I>& other) const
    {
        return {rows, start.data(), column.data(), values.data(), other.base, other.entry_size};
    }
};

// The sum of terms that lie within `rows`, laid out like `model`. Its columns ascend.
template <class T, class I> Chunk<T, I> sum_of(const Array<Chunk<T, I>>& terms, Range rows, const SomeRows<T, I>& model)
{
    const i64 size = model.entry_size;
    // An upper bound for the reservation, reached when no two terms share an entry.
    i64 most = 0;
    for (const Chunk<T, I>& term : terms) most += std::ssize(term.column);
    require_countable<I>(most);
    Chunk<T, I> sum{rows, Array<I>(1, I(model.base)), {}, {}};
    sum.column.reserve(most);
    sum.values.reserve(most * size);
    Array<std::tuple<I, i32, i64>> entries;  // column, term, place
    for (i64 row = rows.first; row < rows.end; ++row) {
        entries.clear();
        for (i32 t = 0; t < std::ssize(terms); ++t)
            if (const SomeRows<T, I> term = terms[t].like(model); term.rows.contains(row))
                for (i64 p = term.first(row); p < term.first(row + 1); ++p) entries.emplace_back(term.column[p], t, p);
        // Sorting by column, then term, then place puts equal columns side by side and adds their
        // values in a fixed order. Column 3 in terms 0 and 1 becomes one entry.
        std::ranges::sort(entries);
        for (size_t e = 0; e < entries.size(); ++e) {
            const auto [column, term, place] = entries[e];
            // At e == 0 the last column in the sum belongs to an earlier row, or there is none
            // yet, so it must not be compared.
            if (e == 0 || column != sum.column.back()) {
                sum.column.push_back(column);
                sum.values.insert(sum.values.end(), size, T(0));
            }
            const T* const values = terms[term].values.data() + place * size;
            std::transform(values, values + size, sum.values.end() - size, sum.values.end() - size, std::plus());
        }
        // A row without entries repeats the start before it.
        sum.start.push_back(I(model.base + std::ssize(sum.column)));
    }
    return sum;
}

// All ranks have to call run, since its steps communicate. It settles bounds_ first: sum_own_chunk
// and gather both read them. The caller's rows are held by reference and must outlive the object.
template <class T, class I> class Assembly {
public:
    Assembly(const Communicator& ranks, i64 n, i64 block, const SomeRows<T, I>& own)
        : ranks_(ranks), n_(n), block_(block), own_(own)
    {
    }

    AssembledMatrix<T, I> run()
    {
        ranks_.together([&] {
            ranges_.resize(ranks_.size());
            bounds_.resize(ranks_.size() + 1);
            entry_bounds_.resize(ranks_.size() + 1);
        });
        ranks_.all_gather(own_.rows, ranges_.data());
        if (are_in_order(ranges_)) {
            bound_as_given();
            return gather(own_);
        }
        const bool copies = are_copies();
        copies ? bound_by_entries() : bound_evenly();
        return gather(sum_own_chunk(copies).like(own_));
    }

private:
    // The answer decides both how the rows are cut and whether terms are merged at each stage.
    bool are_copies() const
    {
        return block_ == 1 && std::ranges::all_of(ranges_, [&](Range range) { return range.size() == n_; });
    }

    void bound_as_given()
    {
        bounds_[0] = 0;
        for (i32 r = 0; r < ranks_.size(); ++r) bounds_[r + 1] = bounds_[r] + ranges_[r].size();
        // Ranges may follow each other and still miss rows at the end. All ranks hold the same
        // ranges, so they all throw here.
        if (bounds_.back() != n_) throw Failure{solver::status::bad_argument, 0, false};
    }
    void bound_evenly()
    {
        // For 10 rows and 4 ranks the bounds are 0, 2, 5, 7 and 10.
        for (i32 r = 0; r <= ranks_.size(); ++r) bounds_[r] = n_ * r / ranks_.size();
    }
    // As the matrix with the fewest entries suggests.
    void bound_by_entries()
    {
        // Only for copies, as the cut reads row starts for all n rows.
        const i64 entries = own_.entries_in(own_.rows), fewest = ranks_.minimum(entries);
        for (i32 r = 0; r <= ranks_.size(); ++r) bounds_[r] = first_row_of_share(n_, own_.start, r, ranks_.size());
        // Ranks may have cut differently, so one cut must win: that of the lowest rank with the
        // fewest entries. The others offer the number of ranks, which loses. Entries of 50, 40 and
        // 40 offer 3, 1 and 2, so rank 1 broadcasts.
        ranks_.broadcast(bounds_.data(), ranks_.size() + 1,
                         ranks_.minimum(entries == fewest ? ranks_.rank() : ranks_.size()));
    }

    Range chunk_of(i32 rank) const { return {bounds_[rank], bounds_[rank + 1]}; }

    // In each stage, a rank gets its chunk from one other.
    Chunk<T, I> sum_own_chunk(bool in_each_stage) const
    {
        const Range rows = chunk_of(ranks_.rank());
        Array<Chunk<T, I>> terms;
        i32 stages_left = ranks_.size();
        ranks_.for_partners([&](i32 to, i32 from) {
            Chunk<T, I> term = exchange(own_.rows.within(chunk_of(to)), to, ranges_[from].within(rows), from);
            // Copies are merged once a second term is there, so no more than two are held. The
            // last stage always sums, even a single term or none, so that terms[0] exists, covers
            // the whole chunk and has ascending columns.
            const bool sums = --stages_left == 0 || (in_each_stage && !terms.empty());
            ranks_.together([&] {
                if (!term.rows.empty()) terms.push_back(std::move(term));
                if (!sums) return;
                Chunk<T, I> sum = sum_of(terms, rows, own_);
                terms.clear();
                terms.push_back(std::move(sum));
            });
        });
        return std::move(terms[0]);
    }

    Chunk<T, I> exchange(Range out, i32 to, Range in, i32 from) const
    {
        const i64 size = own_.entry_size, sent = own_.entries_in(out), skipped = sent ? own_.first(out.first) : 0;
        i64 received;
        // The count travels first, because the receiver sizes its arrays by it.
        ranks_.exchange(&sent, 1, to, &received, 1, from);
        Chunk<T, I> term{in, {}, {}, {}};
        ranks_.together([&] {
            term.start.resize(in.size() + 1, 0);
            term.column.resize(received);
            term.values.resize(received * size);
        });
        ranks_.exchange(out.empty() ? nullptr : own_.start + (out.first - own_.rows.first), out.size(), to,
                        term.start.data(), in.size(), from);
        ranks_.exchange(own_.column + skipped, sent, to, term.column.data(), received, from);
        ranks_.exchange(own_.values + skipped * size, sent * size, to, term.values.data(), received * size, from);
        // The starts still count from the sender's first entry. With base 1, starts 41 and 44 and
        // 9 entries, the shift is 40, giving 1 and 4. The end isn't sent and is set to 10 below.
        // This takes the base to be the same on all ranks.
        const I shift = term.start[0] - I(own_.base);
        for (I& start : term.start) start -= shift;
        term.start.back() = I(own_.base + received);
        return term;
    }

    AssembledMatrix<T, I> gather(const SomeRows<T, I>& part)
    {
        const i64 entries = part.entries_in(part.rows), size = part.entry_size;
        entry_bounds_[0] = 0;
        ranks_.all_gather(entries, entry_bounds_.data() + 1);
        // Counts become offsets: 5 and 3 entries give 0, 5 and 8.
        std::partial_sum(entry_bounds_.begin(), entry_bounds_.end(), entry_bounds_.begin());
        const i64 total = entry_bounds_.back();
        AssembledMatrix<T, I> whole;
        ranks_.together([&] {
            require_countable<I>(total);
            if (ranks_.is_root()) whole = {obtain<I>(n_ + 1), obtain<I>(total), obtain<T>(total * size)};
        });
        // Each rank leaves out its closing start, so n arrive; count_from_one fills in the last.
        ranks_.gather(part.start, part.rows.size(), whole.start.data());
        ranks_.gather(part.column, entries, whole.column.data());
        if (ranks_.is_root()) count_from_one(whole);
        ranks_.gather(part.values, entries * size, whole.values.data());
        // Blocks of one-based input stay as they are, and single values have nothing to turn.
        if (ranks_.is_root() && part.base == 0 && size > 1) transpose_blocks(whole.values.data(), total);
        return whole;
    }

    // Needs starts and columns already gathered. Each rank's starts begin at the base, so they
    // move by the entries of the ranks before it. With base 0 and 5 entries before, 0 and 2 become
    // 6 and 8.
    void count_from_one(AssembledMatrix<T, I>& whole) const
    {
        const I shift = I(1 - own_.base);
        for (i32 r = 0; r < ranks_.size(); ++r)
            for (i64 row = bounds_[r]; row < bounds_[r + 1]; ++row) whole.start[row] += I(entry_bounds_[r] + shift);
        whole.start[n_] = I(entry_bounds_.back() + 1);
        for (i64 p = 0; shift != 0 && p < entry_bounds_.back(); ++p) whole.column[p] += shift;
    }

    void transpose_blocks(T* values, i64 count) const
    {
        // Only pairs with i < j are swapped, as visiting both halves would undo the change. A 2 x
        // 2 block 1 2 3 4 becomes 1 3 2 4.
        for (; count > 0; --count, values += block_ * block_)
            for (i64 j = 0; j < block_; ++j)
                for (i64 i = 0; i < j; ++i) std::swap(values[i + j * block_], values[j + i * block_]);
    }

    const Communicator& ranks_;
    const i64 n_, block_;
    const SomeRows<T, I>& own_;
    Array<Range> ranges_;               // of all ranks
    Array<i64> bounds_, entry_bounds_;  // of the rows that the ranks send to the root, and of their entries
};

}  // namespace

// Only the root gets a filled matrix; on other ranks the buffers stay empty.
template <class T, class I>
AssembledMatrix<T, I> assemble_matrix(const Communicator& ranks, i64 n, i64 block, const SomeRows<T, I>& own)
{
    return Assembly<T, I>(ranks, n, block, own).run();
}

#define VOK_INSTANCE(T, I) \
    template AssembledMatrix<T, I> assemble_matrix(const Communicator&, i64, i64, const SomeRows<T, I>&);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::cluster
