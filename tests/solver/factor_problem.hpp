// A small matrix with all that the factorization drivers want to know of it, worked out the slow way from a dense
// copy: no part of the solver's analysis is used.
#pragma once

#include <numeric>
#include <set>

#include "core/solver/factor.hpp"
#include "support.hpp"

namespace vok::test {

// The order counts: variable() compares with variable_blocks, so the two variable storages have to
// stay last.
enum class Storage { single_rows, blocks_by_columns, blocks_by_rows, variable_blocks, variable_with_single_values };

// Tests fill this by position as well as by name, so a new field in the middle would shift their
// values.
struct Recipe {
    i64 type;  // as the entry takes it
    Storage storage = Storage::single_rows;
    bool two_by_two = true;
    bool scaled = false;
    // 17 supernodes with 86 nodes together. The last three have 27 + 3 + 5 = 35, which the Schur
    // complement test relies on.
    std::vector<i64> supernodes = {1, 1, 2, 5, 1, 3, 9, 1, 1, 4, 2, 14, 1, 6, 27, 3, 5};  // their numbers of nodes
    i64 single_rows_at_end = 0;                                                           // among variable blocks
    // The chance that two nodes of different supernodes have entries with each other: 0.05 lets 50
    // of 1000 draws through.
    double density = 0.05;
};

// The constructor builds in a fixed order: nodes, matrix, structure, entries. Each step reads what
// the ones before it made, and they share one random generator, so a draw more or less in one step
// changes all that follow.
template <class T, class I> struct FactorProblem {
    using R = Real<T>;

    Recipe recipe;
    solver::Kind kind;
    I nodes = 0, supernodes, block = 1;
    i64 order;
    std::vector<T> dense;  // the matrix that is to be factored, by columns; change it and call make_entries()

    // Node and supernode numbers in these lists count from 1, and parent is 0 for a root.
    // link_start counts from 0, unlike the pointers beside it that start with 1.
    std::vector<I> sn_first{1}, sn_of_node, rows, parent, link_count, link_source, link_rows, perm;
    std::vector<i64> row_ptr{1}, l_ptr{1}, u_ptr{1}, vb_row{1}, vb_val{1}, link_start{0};

    std::vector<T> a;
    // Indexed by the original numbers that perm gives. The first half scales columns; for
    // unsymmetric kinds the second half scales rows, otherwise the first half does both.
    std::vector<R> scale;
    std::vector<I> a_column, l_entry_start, u_entry_start, entry_source, entry_row;
    // A negative position in l_entry_pos marks an entry that is given as its mirror image.
    std::vector<i64> l_entry_pos, u_entry_pos, a_block_start;

    explicit FactorProblem(Recipe r)
        : recipe(r), kind(solver::kind_of_type(r.type, r.two_by_two)), supernodes(I(r.supernodes.size()))
    {
        make_nodes();
        make_matrix();
        make_structure();
        make_entries();
    }

    bool variable() const { return recipe.storage >= Storage::variable_blocks; }
    // With a block of 1 the entries are recorded value by value, otherwise one record stands for a
    // whole block.
    bool single_values() const { return block == 1; }
    i64 row_of(i64 node) const { return vb_row[node] - 1; }
    i64 size_of(i64 node) const { return vb_row[node + 1] - vb_row[node]; }
    T& at(i64 i, i64 j) { return dense[i + j * order]; }
    T at(i64 i, i64 j) const { return dense[i + j * order]; }
    T mirror(T x) const { return kind.hermitian ? conjugate(x) : x; }

    // Keeps the matrix as its kind demands: a Hermitian diagonal stays real, and without an upper
    // factor the mirrored place follows. A change through at() has to see to both places itself.
    void set(i64 i, i64 j, T x)
    {
        at(i, j) = i == j && kind.hermitian ? T(std::real(x)) : x;
        if (!kind.has_upper()) at(j, i) = mirror(at(i, j));
    }

    // The result points into the vectors of this object, so it holds only while the object lives
    // and they don't grow.
    solver::Structure<I> structure() const
    {
        return {nodes,
                supernodes,
                sn_first.data(),
                row_ptr.data(),
                rows.data(),
                l_ptr.data(),
                kind.has_upper() ? u_ptr.data() : nullptr,
                block,
                variable() ? vb_row.data() : nullptr,
                vb_val.data()};
    }

    // Lists all entries of L, node by node, and then those of U, into shared lists of values and
    // records. It draws from bits_ again, so a second call may mirror other entries than the
    // first.
    void make_entries()
    {
        a = {};
        a_column = entry_source = entry_row = {};
        l_entry_pos = u_entry_pos = a_block_start = {};
        l_entry_start = u_entry_start = {1};
        for (const bool upper : {false, true}) {
            for (i64 node = 0; node < nodes; ++node) {
                const i64 s = sn_of_node[node] - 1, own = sn_first[s + 1] - sn_first[s];
                // The whole diagonal block belongs to L, so U starts behind the supernode's own
                // nodes. Symmetric kinds take only rows from the diagonal down; as rows count from
                // 1 and node from 0, "greater" includes the diagonal.
                for (i64 place = upper ? own : 0; place < row_ptr[s + 1] - row_ptr[s]; ++place)
                    if (kind.has_upper() || (!upper && rows[row_ptr[s] - 1 + place] > node))
                        add_block(s, node, place, upper);
                (upper ? u_entry_start : l_entry_start).push_back(I((upper ? u_entry_pos : l_entry_pos).size() + 1));
            }
        }
    }

private:
    // A fixed seed: the same recipe gives the same problem in each run.
    std::mt19937 bits_{7};
    std::vector<std::set<i64>> linked_;  // the nodes below each node that it has entries with

    void make_nodes()
    {
        for (const i64 width : recipe.supernodes) {
            // Before the push, the size of sn_first is the number of this supernode counted from
            // 1. Widths 1, 1, 2 give sn_of_node 1, 2, 3, 3 and sn_first 1, 2, 3, 5.
            sn_of_node.insert(sn_of_node.end(), width, I(sn_first.size()));
            sn_first.push_back((nodes += I(width)) + 1);
        }
        const bool fixed = recipe.storage == Storage::blocks_by_columns || recipe.storage == Storage::blocks_by_rows;
        // For variable blocks the 3 only tells single_values() that blocks are kept whole; their
        // sizes, 1 to 3, come from vb_row.
        block = fixed || recipe.storage == Storage::variable_blocks ? 3 : 1;
        for (i64 node = 0; node < nodes; ++node) {
            const bool varies = variable() && node < nodes - recipe.single_rows_at_end;
            vb_row.push_back(vb_row.back() + (fixed ? 3 : varies ? 1 + bits_() % 3 : 1));
            // The numbering is simply reversed: of 86 nodes, the first is number 86 in the
            // original matrix. A driver that mixes up the two numberings goes wrong at once.
            perm.push_back(I(nodes - node));
        }
        order = row_of(nodes);
        // Powers of two: scaling loses nothing.
        for (i64 k = 0; k < 2 * nodes; ++k) scale.push_back(recipe.scaled ? std::ldexp(R(1), int(bits_() % 9) - 4) : 1);
    }

    // Small entries all over, and a large one in each row, which lies where only the method's pivoting finds it.
    void make_matrix()
    {
        const std::vector<T> noise = random_values<T>(order * order);
        dense.assign(order * order, T(0));
        linked_.resize(nodes);
        for (i64 j = 0; j < nodes; ++j)
            for (i64 i = j; i < nodes; ++i) {
                // Nodes of one supernode are always linked, so its diagonal block is full. For
                // them the draw is skipped.
                if (sn_of_node[i] != sn_of_node[j] && bits_() % 1000 >= 1000 * recipe.density) continue;
                linked_[j].insert(i);
                // Both a place and its mirror are set. Unsymmetric kinds get two different values
                // in a symmetric pattern; for the others the second set overwrites the pair.
                for (i64 c = row_of(j); c < row_of(j + 1); ++c)
                    for (i64 r = row_of(i); r < row_of(i + 1); ++r)
                        for (const auto& [p, q] : {std::pair(r, c), std::pair(c, r)})
                            set(p, q, noise[p + q * order] / R(4 * std::sqrt(order)));
            }
        // The large entries stay within the diagonal block of a supernode, where exchanges among
        // its own rows can reach them.
        for (i64 s = 0; s < supernodes; ++s) add_large_entries(row_of(sn_first[s] - 1), row_of(sn_first[s + 1] - 1));
    }

    void add_large_entries(i64 first, i64 end)
    {
        std::vector<i64> shuffled(end - first);
        std::iota(shuffled.begin(), shuffled.end(), first);
        std::shuffle(shuffled.begin(), shuffled.end(), bits_);
        const bool definite = kind.method == solver::Method::cholesky;
        for (size_t k = 0; k < shuffled.size(); ++k) {
            // The real part lies from 2 to 3.98, and it is negative in about half of the cases
            // unless the kind is definite.
            const T large = value<T>(2 + bits_() % 100 / 50.0, 1) * R(definite || bits_() % 2 ? 1 : -1);
            const i64 i = shuffled[k];
            // The shuffle gives each row and each column of the block exactly one large entry.
            // Half of the rows whose entry lies off the diagonal also lose their diagonal value.
            if (kind.has_upper()) {
                set(i, first + k, large);
                if (i != first + i64(k) && k % 2) at(i, i) = shuffled[i - first] == i ? at(i, i) : 0;
            } else if (kind.method == solver::Method::bunch_kaufman && k + 1 < shuffled.size() && bits_() % 3) {
                set(i, i, 0);
                set(i, shuffled[k + 1], large);
                // Of the pairs with a zero in front, a quarter get a large second diagonal entry,
                // where an exchange alone can yield a single pivot. The others call for a two by
                // two pivot. The extra step of k skips the partner, which is settled already.
                if (bits_() % 4 == 0) set(shuffled[k + 1], shuffled[k + 1], large);
                ++k;
            } else {
                set(i, i, large);
            }
        }
    }

    // Finds the fill by merging sets. Parents come after their children, so a supernode's list is
    // complete when the loop reaches it.
    void make_structure()
    {
        std::vector<std::set<i64>> lists(supernodes);
        std::vector<std::vector<std::pair<I, I>>> sources(supernodes);
        for (i64 s = 0; s < supernodes; ++s) {
            const i64 first = sn_first[s] - 1, end = sn_first[s + 1] - 1;
            for (i64 node = first; node < end; ++node) lists[s].insert(linked_[node].begin(), linked_[node].end());
            // The first node below the supernode decides its parent, which inherits the rest of
            // the list. If node 0 has the list 0, 4, 9, the parent is the supernode of node 4 and
            // takes over 4 and 9.
            const auto below = lists[s].lower_bound(end);
            parent.push_back(below == lists[s].end() ? 0 : sn_of_node[*below]);
            if (parent[s]) lists[parent[s] - 1].insert(below, lists[s].end());

            i64 height = 0, left = i64(lists[s].size());
            for (const i64 node : lists[s]) {
                auto& of_target = sources[sn_of_node[node] - 1];
                // A source is noted once for each supernode it updates, with the nodes left in its
                // list from there on. In the list 0, 4, 5, 9 with 4 and 5 together, their
                // supernode gets the tail 3 and that of 9 gets 1.
                if (node >= end && (of_target.empty() || of_target.back().first != s + 1))
                    of_target.emplace_back(I(s + 1), I(left));
                rows.push_back(I(node + 1));
                height += size_of(node);
                --left;
            }
            row_ptr.push_back(i64(rows.size()) + 1);
            const i64 count = i64(lists[s].size()), rows_below = height - (row_of(end) - row_of(first));
            for (i64 node = first; node < end; ++node) {
                l_ptr.push_back(l_ptr.back() + count);
                // u_ptr counts single values for variable storages and nodes otherwise, while
                // l_ptr counts nodes in both cases.
                u_ptr.push_back(u_ptr.back() + (variable() ? rows_below * size_of(node) : count - (end - first)));
                vb_val.push_back(vb_val.back() + height * size_of(node));
            }
            for (const auto& [source, tail] : sources[s]) {
                link_source.push_back(source);
                link_rows.push_back(tail);
            }
            link_count.push_back(I(sources[s].size()));
            link_start.push_back(i64(link_source.size()));
        }
    }

    // The entries at one place of a node's column. Every other one of a symmetric matrix is given as its mirror image.
    void add_block(i64 s, i64 node, i64 place, bool upper)
    {
        const i64 first = sn_first[s] - 1, own = sn_first[s + 1] - 1 - first, count = row_ptr[s + 1] - row_ptr[s];
        const i64 other = rows[row_ptr[s] - 1 + place] - 1;
        // The place is fill: the factor has it, the matrix doesn't.
        if (!linked_[std::min(node, other)].contains(std::max(node, other))) return;
        const bool mirrored = !kind.has_upper() && other != node && bits_() % 2, turned = upper || mirrored;
        const i64 row_node = turned ? node : other, column_node = turned ? other : node;
        // The values are divided by the scales that the driver multiplies in, so the scaled matrix
        // is the dense one again, bit for bit.
        const R factor = scale[perm[row_node] - 1 + (kind.has_upper() ? nodes : 0)] * scale[perm[column_node] - 1];
        const auto add_record = [&](i64 position) {
            (upper ? u_entry_pos : l_entry_pos).push_back(mirrored ? -position : position);
            entry_source.push_back(I(entry_source.size() + 1));
            entry_row.push_back(perm[upper ? node : other]);
            a_column.push_back(perm[column_node]);
            a_block_start.push_back(i64(a.size()));
        };
        if (!single_values())
            add_record(upper ? u_ptr[first] + (node - first) * (count - own) + place - own : l_ptr[node] + place);

        i64 offset = 0;
        for (i64 before = upper ? own : 0; before < place; ++before)
            offset += size_of(rows[row_ptr[s] - 1 + before] - 1);
        const std::vector<i64>& start = upper ? u_ptr : vb_val;
        const i64 height = size_of(row_node), width = size_of(column_node);
        const bool by_rows = recipe.storage == Storage::blocks_by_rows;
        for (i64 k = 0; k < height * width; ++k) {
            // In a block of 3 by 3, value 5 is row 1, column 2 when stored by rows, and row 2,
            // column 1 by columns.
            const i64 i = by_rows ? k / width : k % height, j = by_rows ? k % width : k / height;
            // Of a symmetric diagonal block, single values give the lower triangle and whole
            // blocks the upper one.
            const bool in_triangle = kind.has_upper() || other != node || (single_values() ? i >= j : i <= j);
            if (single_values() && !in_triangle) continue;
            // Finds the value's place in the panel by the length of one column there, with row and
            // column exchanged for a turned block.
            if (single_values())
                add_record(start[node] + offset + (turned ? j : i) +
                           (turned ? i : j) * (start[node + 1] - start[node]) / size_of(node));
            // Whole blocks have to fill the other triangle too. The 99 spoils the factor if a
            // driver reads it.
            a.push_back(in_triangle ? at(row_of(row_node) + i, row_of(column_node) + j) / factor : T(99));
        }
    }
};

}  // namespace vok::test
