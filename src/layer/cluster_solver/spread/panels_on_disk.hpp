// A rank's share of a factor in files. Its supernodes are cut into batches; one batch is in memory to be changed, and
// of another as much as has been asked for.
#pragma once

#include "common/split.hpp"
#include "layer/cluster_solver/local_factor.hpp"
#include "layer/cluster_solver/spread/rank_team.hpp"

namespace vok::cluster {

template <class T, class I> class PanelsOnDisk final : public OwnPanels<T, I> {
public:
    // All ranks make theirs together. `factor` has the pivots. A `fresh` store holds nothing yet, and is written.
    PanelsOnDisk(const RankTeam& team, const PanelsInMemory<T, I>& layout, std::span<const Level> levels,
                 const solver::Store& store, bool fresh)
        : layout_(layout), structure_(layout.factor.structure), store_(store), stored_end_(fresh ? 0 : INT64_MAX)
    {
        team.ranks.together([&] { cut_batches(levels); });
        read_.values = team.obtain<T>(capacity_);
        changed_.values = team.obtain<T>(fresh ? capacity_ : 0);
        present_ = team.obtain<char>(2 * (capacity_ / page_values + 1));
    }

    i64 capacity() const { return capacity_; }
    // Writes what is left, and tells whether all went well.
    i32 finish()
    {
        write_back();
        return status_;
    }

    const I* pivots() const override { return layout_.pivots(); }
    Range batch_of(i64 s) const override { return *std::ranges::upper_bound(batches_, s, {}, &Range::end); }

    Panel<T, I> to_read(i64 s) override
    {
        if (changed_.batch.contains(s)) return panel_in(changed_, s);
        if (!read_.batch.contains(s)) {
            place(read_, s);
            std::ranges::fill(present_, false);
        }
        const Panel<T, I> panel = panel_in(read_, s);
        read_pages(false, panel.lower - read_.part(false), panel.height * panel.width);
        if (panel.upper) read_pages(true, panel.upper - read_.part(true), panel.below() * panel.width);
        return panel;
    }

    Panel<T, I> to_change(i64 s) override
    {
        if (!changed_.batch.contains(s)) {
            write_back();
            place(changed_, s);
            if (read_.batch.contains(s)) read_.batch = {};
            for (const bool upper : {false, true})
                if (s < stored_end_) read(changed_, upper, 0, changed_.size[upper]);
        }
        return panel_in(changed_, s);
    }

private:
    // A batch has so much of the rank's values, and more if it is one panel or a part of a shared node: that is updated
    // as a whole with each supernode that arrives.
    static constexpr i64 batches_of_a_share = 16, most_batch_bytes = 1 << 28;
    static constexpr i64 page_values = 32768 / sizeof(T);

    // Index 0 is for L, and 1 for U.
    struct Window {
        Range batch;
        i64 start[2] = {}, size[2] = {};  // in the files
        Tracked<T> values;

        T* part(bool upper) { return values.data() + (upper ? size[0] : 0); }
    };

    static solver::Stream stream(bool upper) { return upper ? solver::Stream::upper : solver::Stream::lower; }
    i64 start_of(bool upper, i64 s) const { return upper ? u_start_of(structure_, s) : l_start_of(structure_, s); }
    i64 values_in(bool upper, Range range) const { return start_of(upper, range.end) - start_of(upper, range.first); }
    i64 values_in(Range range) const { return values_in(false, range) + values_in(true, range); }

    void cut_batches(std::span<const Level> levels)
    {
        const i64 limit = std::min<i64>((layout_.lower.size() + layout_.upper.size()) / batches_of_a_share,
                                        most_batch_bytes / sizeof(T));
        for (const Level& level : levels)
            for (Range rest = level.own(); !rest.empty(); rest.first = batches_.back().end) {
                Range batch{rest.first, rest.first + 1};
                while (batch.end < rest.end && (level.shared() || values_in({batch.first, batch.end + 1}) <= limit))
                    ++batch.end;
                batches_.push_back(batch);
                capacity_ = std::max(capacity_, values_in(batch));
            }
    }

    void place(Window& window, i64 s) const
    {
        window.batch = batch_of(s);
        for (const bool upper : {false, true}) {
            window.start[upper] =
                start_of(upper, window.batch.first) - (upper ? layout_.upper : layout_.lower).skipped(s);
            window.size[upper] = values_in(upper, window.batch);
        }
    }

    Panel<T, I> panel_in(Window& window, i64 s) const
    {
        solver::Factor<T, I> factor = layout_.factor;
        factor.l_val = window.part(false);
        factor.u_val = window.part(true);
        Shape shape = structure_.shape(s);
        shape.l_start -= start_of(false, window.batch.first);
        shape.u_start -= start_of(true, window.batch.first);
        return factor.panel(shape);
    }

    void read_pages(bool upper, i64 first, i64 count)
    {
        char* const present = present_.data() + (upper ? present_.size() / 2 : 0);
        char* const end = present + ceil_div(first + count, page_values);
        for (char* page = present + first / page_values; (page = std::find(page, end, false)) != end;) {
            const i64 from = (page - present) * page_values;
            while (page != end && !*page) *page++ = true;
            read(read_, upper, from, std::min((page - present) * page_values, read_.size[upper]) - from);
        }
    }

    void read(Window& window, bool upper, i64 first, i64 count)
    {
        attempt([&] { store_.read(stream(upper), window.start[upper] + first, count, window.part(upper) + first); });
    }
    void write_back()
    {
        for (const bool upper : {false, true})
            attempt([&] {
                store_.write(stream(upper), changed_.start[upper], changed_.size[upper], changed_.part(upper));
            });
        stored_end_ = std::max(stored_end_, changed_.batch.end);
    }
    void attempt(FunctionRef<void()> transfer)
    {
        if (status_ == 0) status_ = status_of_failures(transfer);
    }

    const PanelsInMemory<T, I>& layout_;
    const Structure<I>& structure_;
    const solver::Store& store_;

    Array<Range> batches_;
    i64 capacity_ = 0;
    Window read_, changed_;
    Tracked<char> present_;  // the pages of read_
    i64 stored_end_;         // batches are changed for the first time in their order
    i32 status_ = 0;
};

}  // namespace vok::cluster
