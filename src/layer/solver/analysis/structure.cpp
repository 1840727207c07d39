// Supernodes are found and numbered, cut into panels, and given their lists and places.
#include "layer/solver/analysis/structure.hpp"

#include <ranges>

#include "core/solver/analysis/row_lists.hpp"
#include "core/solver/analysis/tree_split.hpp"
#include "core/solver/partners.hpp"
#include "layer/solver/analysis/slices.hpp"

namespace vok::solver {

namespace {

// The widest supernodes hold most of the work, and their panels must keep all cores busy.
constexpr i64 widest_panel = 128, panel_unit = 8;

// The order of the columns in narrower supernodes makes no difference.
constexpr i64 sorted_from = 32;

// Up to this order, the tree and the counts come from a walk over the whole factor.
constexpr i64 counted_on_a_walk = 4000;

// The leaves of the tree table follow the size of the factor, not the threads: they decide the order of the sums.
constexpr double entries_per_leaf = 25'000;
constexpr i64 most_leaves = 32;

// Fills handle.symbolic in one build(). Its own arrays count from 0, while sn_first, row_ptr,
// rows, l_ptr and sn_of_col hold numbers from 1, so a line that uses such a number as an index
// takes 1 off.
template <class I> class StructureBuilder {
public:
    StructureBuilder(Analysis<I>& handle, const StructureOptions& options)
        : h_(handle), to_(handle.symbolic), options_(options)
    {
    }

    void build()
    {
        to_.nodes = h_.n;
        to_.block = options_.block;
        to_.marked = options_.marked;
        // The order of the steps matters from here down: partition() reads the order that came
        // with the handle, and renumber() replaces it. The cuts then give the list lengths, and
        // list_rows() needs these as well as sn_of_col from place_values().
        renumber(partition());
        expand_order();
        cut_panels();
        place_values();
        list_rows();
        measure();
    }

private:
    OrderedGraph<I> graph() const
    {
        return {pattern_of(h_.xadj, h_.adjncy), {h_.new_to_old.data(), h_.old_to_new.data()}};
    }
    i64 rank_count() const { return h_.partners ? h_.partners->rank_count() : options_.ranks; }
    bool variable() const { return !h_.block_start.empty(); }
    // Takes a vertex of the graph, not a position in the order. With blocks of 3, vertex 4 starts
    // at row 12.
    i64 first_row(i64 vertex) const { return variable() ? h_.block_start[vertex] : vertex * options_.block; }
    i64 width_at(i64 position) const
    {
        return first_row(h_.new_to_old[position] + 1) - first_row(h_.new_to_old[position]);
    }

    Array<I> elimination_tree() const
    {
        Array<I> parent(h_.n), ancestor(h_.n);
        const TreeGrower<I> grower(graph(), parent.data(), ancestor.data());
        // Slices work on the same two arrays at once, and finish() completes the tree, so it must
        // come after all of them.
        for_slices(h_.n, 2 * i64(h_.adjncy.size()), [&](i64 first, i64 end) { grower.start_range(first, end); });
        grower.finish();
        return parent;
    }

    Array<I> column_counts(const Array<I>& parent) const
    {
        if (h_.partners) return h_.partners->column_counts(graph(), parent);
        ColumnCounter<I> counter(graph(), parent);
        for_slices(h_.n, 4 * i64(h_.adjncy.size()), [&](i64 first, i64 end) { counter.add_rows(first, end); });
        return std::move(counter).sum_up();
    }

    std::pair<Array<I>, Array<I>> tree_and_counts() const
    {
        if (options_.counted) return {h_.etree_parent, h_.col_counts};
        if (h_.n <= counted_on_a_walk && !h_.partners) {
            std::pair result{Array<I>(h_.n), Array<I>(h_.n)};
            grow_and_count(graph(), result.first.data(), result.second.data());
            return result;
        }
        Array<I> parent = elimination_tree(), counts = column_counts(parent);
        return {std::move(parent), std::move(counts)};
    }

    Partition<I> partition() const
    {
        const auto [parent, counts] = tree_and_counts();
        Array<I> widths(h_.n);
        for_items(h_.n, h_.n, [&](i64 j) { widths[j] = I(width_at(j)); });
        return find_supernodes<I>({parent, counts, h_.n - options_.marked, widths, options_.glued});
    }

    i64 leaves_for(const Partition<I>& partition) const
    {
        if (rank_count() > 0) return leaves_for_ranks(rank_count());
        // Entries are counted in nodes, so each supernode's are scaled by its columns per node,
        // squared: 4 nodes with 12 columns count 9-fold.
        double entries = 0;
        for (const Supernode<I>& s : partition.supernodes)
            entries += s.entries() * std::pow(double(s.columns) / double(s.nodes), 2);
        // Rounded down to a power of two afterwards: 300,000 entries ask for 12 leaves and get 8.
        // A tiny factor still gets one.
        const double wanted = options_.postorder ? 1 : std::clamp(entries / entries_per_leaf, 1.0, double(most_leaves));
        return i64(std::bit_floor(uint64_t(wanted)));
    }

    // Supernodes get the order of the tree table, and their columns come together.
    void renumber(const Partition<I>& partition)
    {
        const i64 n = i64(partition.supernodes.size());
        to_.leaves = leaves_for(partition);
        TreeSplit<I> split(partition.supernodes, first_marked_supernode(partition, h_.n - options_.marked), to_.leaves,
                           rank_count());
        node_start_ = std::move(split.node_start);
        Array<I> number(n), positions;
        for (i64 s = 0; s < n; ++s) number[split.sequence[s]] = I(s);
        whole_.resize(n);
        for_items(n, 4 * n, [&](i64 s) {
            whole_[s] = partition.supernodes[split.sequence[s]];
            if (whole_[s].parent >= 0) whole_[s].parent = number[whole_[s].parent];
        });
        list_by_key(
            h_.n, n, [&](i64 j) { return number[partition.of_node[j]]; }, whole_first_, positions);

        // Must run while `positions` holds old positions and the handle's order is unchanged,
        // since graph() and the glued flags are read by old position.
        sort_columns(positions);
        glued_.resize(options_.glued.size());
        for_items(h_.n, 2 * h_.n, [&](i64 j) {
            // The flag is looked up by old position, so this comes before positions[j] turns into
            // a vertex.
            if (!glued_.empty()) glued_[j] = options_.glued[positions[j]];
            positions[j] = h_.new_to_old[positions[j]];
            h_.old_to_new[positions[j]] = I(j);
        });
        h_.new_to_old.swap(positions);
    }

    // Columns of a supernode that touch the same subtree come together: the rows that a subtree updates then lie in
    // fewer panels, and in longer runs.
    void sort_columns(Array<I>& positions) const
    {
        const OrderedGraph<I> before = graph();
        for_slices(i64(whole_.size()), 4 * h_.n, [&](i64 first, i64 end) {
            Array<std::pair<I, I>> keyed;
            for (i64 s = first; s < end; ++s) {
                const std::span<I> own(positions.data() + whole_first_[s], whole_[s].nodes);
                if (whole_[s].nodes < sorted_from || own[0] >= h_.n - options_.marked) continue;
                keyed.clear();
                for (const I j : own) {
                    // The key is the lowest position that j or a neighbour has: a node at 50 with
                    // neighbours 7 and 61 gets 7.
                    I key = j;
                    before.for_neighbours(j, [&](i64 i) { key = std::min(key, I(i)); });
                    // A node glued to the one before takes over its key. Equal keys sort by j, and
                    // nothing lies between j - 1 and j, so the two stay side by side in their
                    // order.
                    const bool follows = !keyed.empty() && !options_.glued.empty() && options_.glued[j - 1];
                    keyed.emplace_back(follows ? keyed.back().first : key, j);
                }
                std::ranges::sort(keyed);
                std::ranges::copy(std::views::values(keyed), own.begin());
            }
        });
    }

    void expand_order()
    {
        if (variable()) {
            to_.vb_row.resize(h_.n + 1);
            // Lengths go one place up, and the sum turns them into starts from 1: widths 2, 3, 1
            // become 1, 3, 6, 7.
            for (i64 j = 0; j < h_.n; ++j) to_.vb_row[j + 1] = width_at(j);
            lengths_to_starts(to_.vb_row.data(), h_.n, 1);
        }
        to_.perm.resize(first_row(h_.n));
        to_.iperm.resize(first_row(h_.n));
        const Structure<I> structure = to_.structure();
        for_items(h_.n, 2 * to_.order(), [&](i64 j) {
            // perm maps a row of the factor to a row of the matrix, iperm the other way. With
            // blocks of 2 and vertex 5 at position 0, perm[0] = 10 and perm[1] = 11.
            for (i64 k = structure.row_of(j), row = first_row(h_.new_to_old[j]); k < structure.row_of(j + 1);
                 ++k, ++row) {
                to_.perm[k] = I(row);
                to_.iperm[row] = I(k);
            }
        });
    }

    // From here on the panels are the supernodes.
    void cut_panels()
    {
        const Structure<I> structure = to_.structure();
        const i64 n = i64(whole_.size());
        first_panel_.resize(n + 1);
        to_.row_ptr.assign(1, 1);
        for (i64 s = 0; s < n; ++s) {
            first_panel_[s] = I(to_.sn_first.size());
            const i64 end = whole_first_[s + 1];
            for (i64 j = whole_first_[s]; j < end;) {
                to_.sn_first.push_back(I(j + 1));
                // A panel's list has the nodes left in its supernode and those below. Nodes 10 to
                // 15 with 4 below, cut at 13, give lengths 10 and 7.
                to_.row_ptr.push_back(to_.row_ptr.back() + end - j + whole_[s].below);
                j = panel_end(structure, j, end);
            }
        }
        // The entry past the end lets bounds equal to n be translated below, and gives the last
        // supernode an end.
        to_.supernodes = first_panel_[n] = I(to_.sn_first.size());
        to_.sn_first.push_back(I(h_.n + 1));
        Array<I> panel_start(node_start_);
        for (I& s : panel_start) s = first_panel_[s];
        to_.tree_table = tree_table(panel_start, to_.leaves);
    }

    // Where the first panel ends if the nodes first to end - 1 are cut into panels of about equal width.
    i64 panel_end(const Structure<I>& structure, i64 first, i64 end) const
    {
        const i64 top = structure.row_of(first), columns = structure.row_of(end) - top;
        if (columns <= widest_panel) return end;
        // Divides evenly instead of leaving a thin rest, in multiples of 8. For 300 columns: 3
        // panels, width 8 * ceil(300 / 24) = 104. The next call has 196 left and gives 104 again,
        // then 92 fit at once.
        const i64 width = panel_unit * ceil_div(columns, panel_unit * ceil_div(columns, widest_panel));
        // Starting past the first node makes each panel hold at least one, however wide, so
        // cut_panels() always advances. A glued pair isn't parted, even if the panel gets wider
        // than planned.
        i64 j = first + 1;
        while (j < end && (structure.row_of(j + 1) - top <= width || (!glued_.empty() && glued_[j - 1]))) ++j;
        return j;
    }

    void place_values()
    {
        const bool has_upper = h_.unsym;
        to_.sn_of_col.resize(h_.n);
        to_.l_ptr.resize(h_.n + 1);
        to_.u_ptr.resize(has_upper ? h_.n + 1 : 0);
        for_items(to_.supernodes, 2 * h_.n, [&](i64 s) {
            const i64 first = to_.sn_first[s] - 1, end = to_.sn_first[s + 1] - 1,
                      length = to_.row_ptr[s + 1] - to_.row_ptr[s];
            for (i64 j = first; j < end; ++j) {
                to_.sn_of_col[j] = I(s + 1);
                to_.l_ptr[j + 1] = length;
                // The upper part leaves out the diagonal block: a panel of 3 nodes with a list of
                // 7 has 7 per node in L and 4 in U.
                if (has_upper) to_.u_ptr[j + 1] = length - (end - first);
            }
        });
        lengths_to_starts(to_.l_ptr.data(), h_.n, 1);
        if (has_upper) lengths_to_starts(to_.u_ptr.data(), h_.n, 1);
    }

    // With variable blocks, the places of the values follow from the lists.
    void place_variable_blocks()
    {
        const Structure<I> structure = to_.structure();
        to_.vb_val.resize(h_.n + 1);
        for_items(to_.supernodes, i64(to_.rows.size()), [&](i64 s) {
            const i64 first = structure.first_node(s), end = structure.first_node(s + 1);
            i64 height = 0;
            for (const I node : structure.list(s)) height += structure.rows_in(node - 1);
            // `height` covers the panel's own rows too. Own widths 2 and 3 with widths 1 and 2
            // below: height 8, below 3, so L takes 16 and 24 values, U 6 and 9.
            const i64 below = height - (structure.row_of(end) - structure.row_of(first));
            for (i64 j = first; j < end; ++j) {
                to_.vb_val[j + 1] = height * structure.rows_in(j);
                if (h_.unsym) to_.u_ptr[j + 1] = below * structure.rows_in(j);
            }
        });
        lengths_to_starts(to_.vb_val.data(), h_.n, 1);
        if (h_.unsym) lengths_to_starts(to_.u_ptr.data(), h_.n, 1);
    }

    // The nodes of a level of the tree table need only those below them.
    void list_rows()
    {
        const i64 n = i64(whole_.size());
        Array<I> child_start, children;
        list_by_key(
            n, n, [&](i64 s) { return whole_[s].parent; }, child_start, children);
        to_.rows.resize(to_.row_ptr.back() - 1);
        to_.parent.resize(to_.supernodes);
        // With 8 leaves the levels have 8, 4, 2 and 1 nodes. A level has to be done before the
        // next one starts, as lists are merged from those of the children.
        for (i64 level = 0; to_.leaves >> level > 0; ++level)
            run_parallel(to_.leaves >> level, [&](i64 in_level) {
                const i64 node = tree_node(to_.leaves, level, in_level);
                ListMerger<I> merger;
                for (i64 s = node_start_[node]; s < node_start_[node + 1]; ++s)
                    list_rows_of(s, pattern_of(child_start, children).row(s), merger);
            });
        if (variable()) place_variable_blocks();
    }

    void list_rows_of(i64 s, std::span<const I> children, ListMerger<I>& merger)
    {
        const Structure<I> structure = to_.structure();
        const I first = whole_first_[s], end = whole_first_[s + 1];
        // Nodes count from 1 in the lists, so `end` is the last own node. The own ones are written
        // by iota below; the merger is to give only later ones.
        merger.clear(end);
        for (i64 j = first; j < end; ++j) graph().for_neighbours(j, [&](i64 i) { merger.add(I(i + 1)); });
        // The child's last panel has nothing of the child itself in its list below, unlike its
        // earlier panels.
        for (const I child : children) merger.add(structure.list_below(first_panel_[child + 1] - 1));
        I* const list = to_.rows.data() + to_.row_ptr[first_panel_[s]] - 1;
        std::iota(list, list + (end - first), I(first + 1));
        I* const list_end = merger.write(list + (end - first));
        for (i64 panel = first_panel_[s]; panel < first_panel_[s + 1]; ++panel) {
            const i64 skipped = structure.first_node(panel) - first;
            // Later panels get the tail of the first one's list: 11 to 16, 20, 25 becomes 14, 15,
            // 16, 20, 25 for a panel that starts 3 nodes later.
            if (skipped > 0) std::copy(list + skipped, list_end, to_.rows.data() + to_.row_ptr[panel] - 1);
            const std::span<const I> below = structure.list_below(panel);
            // The parent is the panel that holds the first node below, counted from 1, and 0 for a
            // root. Within a supernode this links each panel to the next.
            to_.parent[panel] = below.empty() ? 0 : to_.sn_of_col[below[0] - 1];
        }
    }

    void measure()
    {
        const Structure<I> structure = to_.structure();
        for (i64 s = 0; s < to_.supernodes; ++s) {
            const Shape shape = structure.shape(s);
            // These fields are added to and not reset here, so they must be zero in the handle's
            // symbolic part on entry.
            to_.widest = std::max(to_.widest, shape.width);
            to_.tallest = std::max(to_.tallest, shape.height);
            to_.total_work += shape.width * shape.height;
            const double width = double(shape.width), height = double(shape.height), below = height - width;
            // Width 3 and height 5 give 3 * (3 + 2 * 5) = 39, and 78 with an upper part.
            to_.operations += (h_.unsym ? 2 : 1) * width * (width * width / 3 + below * height);
        }
    }

    Analysis<I>& h_;
    Symbolic<I>& to_;
    const StructureOptions& options_;

    // The supernodes before they are cut, in the factor's order.
    Array<Supernode<I>> whole_;
    Array<I> whole_first_, first_panel_;
    Array<I> node_start_;  // of the tree table's nodes among them
    Array<char> glued_;
};

}  // namespace

template <class I> void build_structure(Analysis<I>& handle, const StructureOptions& options)
{
    StructureBuilder<I>(handle, options).build();
}

template void build_structure(Analysis<i32>&, const StructureOptions&);
template void build_structure(Analysis<i64>&, const StructureOptions&);

}  // namespace vok::solver
