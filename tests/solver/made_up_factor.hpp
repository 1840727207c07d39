// A factor that no factorization made: random panels and pivots, stored as the solver stores them, and beside them
// the matrices F, D and G that they stand for by definition, with A = F D G.
#pragma once

#include <vok/solver.h>

#include <array>
#include <numeric>
#include <span>

#include "solve_calls.hpp"

namespace vok::test {

// Names one kind of factor to make. The predicates derive from `type` whether G has values of its
// own and whether D is more than the identity; `two_by_two` has a meaning only where has_d()
// holds.
struct FactorForm {
    i64 type;         // of the matrix; tells whether values are complex
    bool two_by_two;  // for indefinite and complex symmetric types
    i64 block;        // 0 for variable blocks

    bool is_complex() const
    {
        return type == VOK_PDS_COMPLEX_SYMMETRIC_PATTERN || type == VOK_PDS_HERMITIAN_DEFINITE ||
               type == VOK_PDS_HERMITIAN_INDEFINITE || type == VOK_PDS_COMPLEX_SYMMETRIC ||
               type == VOK_PDS_COMPLEX_GENERAL;
    }
    // An odd type number gives G values of its own, kept in `u_val`; with an even one G mirrors F
    // and `u_val` stays empty.
    bool unsymmetric() const { return type % 2; }
    // Relies on the indefinite Hermitian type being the negative of the definite one.
    bool hermitian() const { return std::abs(type) == VOK_PDS_HERMITIAN_DEFINITE; }
    bool cholesky() const { return type == VOK_PDS_REAL_DEFINITE || type == VOK_PDS_HERMITIAN_DEFINITE; }
    bool has_d() const { return !unsymmetric() && !cholesky(); }

    // Combines block sizes, types and pivot kinds, and keeps the forms whose values are complex
    // exactly when T is. A type with a D comes twice per block size, without and with 2x2 pivots;
    // the others come once.
    template <class T> static std::vector<FactorForm> all(std::vector<i64> blocks = {1, 3, 0})
    {
        std::vector<FactorForm> forms;
        for (const i64 block : blocks)
            for (const i64 type :
                 {VOK_PDS_REAL_DEFINITE, VOK_PDS_REAL_INDEFINITE, VOK_PDS_REAL_SYMMETRIC_PATTERN, VOK_PDS_REAL_GENERAL,
                  VOK_PDS_HERMITIAN_DEFINITE, VOK_PDS_HERMITIAN_INDEFINITE, VOK_PDS_COMPLEX_SYMMETRIC,
                  VOK_PDS_COMPLEX_SYMMETRIC_PATTERN, VOK_PDS_COMPLEX_GENERAL})
                for (const bool two_by_two : {false, true})
                    if (const FactorForm form{type, two_by_two, block};
                        form.is_complex() == test::is_complex<T> && (form.has_d() || !two_by_two))
                        forms.push_back(form);
        return forms;
    }

    friend std::ostream& operator<<(std::ostream& out, const FactorForm& form)
    {
        return out << "type " << form.type << (form.two_by_two ? " with 2x2 pivots" : "") << ", block " << form.block;
    }
};

// The supernodes follow a binary tree with four leaves, in postorder. `widths` has, for the leaves, the middle and the
// root, those of a node's supernodes.
class MadeUpFactor {
public:
    using Widths = std::array<std::vector<i64>, 3>;

    FactorForm form;
    i64 nodes = 0, supernodes = 0, order = 0, most_below = 0;
    // The pointer arrays count from 1 and end one past the last entry, so the difference of two
    // neighbours is a length. `sn_first` and `row_ptr` go by supernode, `vb_row`, `l_ptr`, `u_ptr`
    // and `vb_val` by node, `piv` and `piv2` by row.
    std::vector<i64> sn_first{1}, row_ptr{1}, rows, l_ptr{1}, u_ptr{1}, vb_row{1}, vb_val{1}, node_supernode, piv, piv2;
    Numbers l_val, u_val;
    Triplets f, d, g;

    // Makes the nodes of the whole tree before the first panel, because a panel lists nodes of its
    // ancestors and scales its values by `order`. The default widths give 23 supernodes with 4 x 8
    // + 2 x 10 + 12 = 64 nodes. `bits_` keeps its default seed, so the same form and widths make
    // the same factor again.
    explicit MadeUpFactor(FactorForm form, const Widths& widths = {{{1, 2, 4, 1}, {3, 7}, {5, 1, 6}}}) : form(form)
    {
        for (int place = 0; place < 7; ++place) {
            tree_first_[place] = supernodes;
            for (const i64 width : widths[level_[place]]) add_nodes(width);
        }
        tree_first_[7] = supernodes;
        f.order = d.order = g.order = order = vb_row.back() - 1;
        for (int place = 0; place < 7; ++place)
            for (i64 s = tree_first_[place]; s < tree_first_[place + 1]; ++s) add_panel(s, place);
    }

    i64 block() const { return std::max<i64>(form.block, 1); }
    // Counts rows from 0. The argument may be `supernodes` itself, which gives the order;
    // add_panel needs that for the width of the last supernode.
    i64 first_row(i64 supernode) const { return vb_row[sn_first[supernode] - 1] - 1; }

    // Transposing a product reverses it, so with an operation F is applied first and G last.
    Numbers times(const Numbers& x, i64 operation = 0) const
    {
        if (operation) return g.times(d.times(f.times(x, operation), operation), operation);
        return f.times(d.times(g.times(x)));
    }

    // With fewer than four leaves, a leaf is a whole subtree.
    std::vector<i64> tree_table(i64 leaves) const
    {
        using Pair = std::array<int, 2>;
        const std::vector<Pair> pairs =
            leaves == 1   ? std::vector<Pair>{{0, 5}, {6, 6}}
            : leaves == 2 ? std::vector<Pair>{{0, 2}, {3, 5}, {6, 6}, {6, 6}}
                          : std::vector<Pair>{{0, 0}, {1, 1}, {3, 3}, {4, 4}, {2, 6}, {6, 6}, {2, 2}, {5, 5}};
        const i64 levels = leaves == 4 ? 3 : leaves;
        std::vector<i64> table(16383 + 2 * leaves * levels);
        // Both ends of a range count from 1 and belong to it; the start of the next place, counted
        // from 0, is also the number of the last supernode. With the default widths, {2, 6}
        // becomes 9 and 23.
        for (size_t k = 0; k < pairs.size(); ++k) {
            table[2 * k] = tree_first_[pairs[k][0]] + 1;
            table[2 * k + 1] = tree_first_[pairs[k][1] + 1];
        }
        // Each leaf has room for `levels` ranges here, but only its own is filled in; the others
        // stay zero.
        for (i64 leaf = 0; leaf < leaves; ++leaf) std::copy_n(&table[2 * leaf], 2, &table[16383 + 2 * leaf * levels]);
        return table;
    }

private:
    static constexpr int level_[7] = {0, 0, 1, 0, 0, 1, 2}, parent_[7] = {2, 2, 6, 5, 5, 6, 7};
    i64 tree_first_[8];
    std::mt19937 bits_;

    // Single precision holds it exactly.
    Number small(double size)
    {
        const auto part = [&] { return double(float(size * (double(bits_() % 2001) / 1000 - 1))); };
        const double re = part();
        return {re, form.is_complex() ? part() : 0};
    }
    // The real part is at least 1 and below 2 in magnitude, so dividing by a pivot cannot blow up.
    // Cholesky pivots are positive.
    Number pivot(bool is_real)
    {
        const double sign = form.cholesky() || bits_() % 2 ? 1 : -1;
        return {sign * (1 + double(bits_() % 64) / 64), is_real ? 0 : small(1).imag()};
    }
    Number mirrored(Number value) const { return form.hermitian() ? std::conj(value) : value; }

    void add_nodes(i64 width)
    {
        ++supernodes;
        for (i64 k = 0; k < width; ++k, ++nodes) {
            vb_row.push_back(vb_row.back() + (form.block ? form.block : 1 + bits_() % 3));
            node_supernode.push_back(supernodes);
        }
        sn_first.push_back(nodes + 1);
    }

    // Lists the supernode's own nodes and most of those that may stand below them; returns their rows.
    std::vector<i64> add_list(i64 s, int place)
    {
        std::vector<i64> list;
        // Climbs from the supernode's place to the root. In its own place the list starts at `s`,
        // in an ancestor at the first supernode. Ancestors come later in postorder, so the nodes
        // ascend.
        for (; place < 7; place = parent_[place])
            for (i64 node = sn_first[std::max(s, tree_first_[place])]; node < sn_first[tree_first_[place + 1]];
                 ++node) {
                // The supernode's own nodes are never dropped, since they form the diagonal block.
                if (node >= sn_first[s + 1] && bits_() % 4 == 0) continue;
                rows.push_back(node);
                for (i64 row = vb_row[node - 1]; row < vb_row[node]; ++row) list.push_back(row - 1);
            }
        row_ptr.push_back(std::ssize(rows) + 1);
        return list;
    }

    void add_panel(i64 s, int place)
    {
        const std::vector<i64> list = add_list(s, place);
        const i64 first = list[0], width = first_row(s + 1) - first, height = std::ssize(list), below = height - width;
        const i64 length = row_ptr[s + 1] - row_ptr[s], own = sn_first[s + 1] - sn_first[s];
        for (i64 node = sn_first[s]; node < sn_first[s + 1]; ++node) {
            const i64 columns = vb_row[node] - vb_row[node - 1];
            l_ptr.push_back(l_ptr.back() + length);
            // With a fixed block the pointers count blocks: two own nodes above five others add 5
            // each. With variable blocks `u_ptr` counts values: 2 columns over 10 rows below add
            // 20.
            u_ptr.push_back(u_ptr.back() + (form.block ? length - own : columns * below));
            vb_val.push_back(vb_val.back() + columns * height);
        }
        most_below = std::max(most_below, form.block ? length - own : below);

        // Keeps a full row of such entries at a norm near 1 or less, so that products with F and G
        // do not grow with the order; for order 64 the bound is 0.125.
        const double size = 1 / std::sqrt(double(order));
        Numbers block(width * width);
        for (Number& entry : block) entry = small(size);
        // Must precede the copy into `l_val`, as it puts the pivots into the block and may
        // overwrite its upper triangle.
        add_diagonal_block(first, width, block);
        for (i64 j = 0; j < width; ++j) {
            l_val.insert(l_val.end(), &block[j * width], &block[j * width] + width);
            for (i64 i = width; i < height; ++i) {
                l_val.push_back(small(size));
                f.entries.push_back({list[i], first + j, l_val.back()});
                if (form.unsymmetric()) u_val.push_back(small(size));
                g.entries.push_back({first + j, list[i], form.unsymmetric() ? u_val.back() : mirrored(l_val.back())});
            }
        }
    }

    // The blocks of F and G are built by columns of F and rows of G, from the last pivot to the first.
    void add_diagonal_block(i64 first, i64 n, Numbers& a)
    {
        std::vector<i64> starts;
        for (i64 j = 0; j < n; ++j) {
            starts.push_back(j);
            const bool pair = form.two_by_two && j + 1 < n && bits_() % 2;
            const i64 last = j + pair, other = form.cholesky() ? j : last + bits_() % (n - last);
            // Both entries of a 2x2 pivot hold the negated row, counted from 1, that its second
            // row was swapped with. A pair at 1 and 2 swapped with row 3 stores -4 twice.
            piv.insert(piv.end(), 1 + pair, pair ? -other - 1 : other + 1);
            piv2.insert(piv2.end(), 1 + pair, 1 + (form.type >= VOK_PDS_REAL_GENERAL ? j + bits_() % (n - j) : j));
            for (i64 k = j; k <= last; ++k) {
                // In a pair the diagonal's real parts stay below 0.5 while the entry beside them
                // is at least 1, so the 2x2 block is never singular.
                a[k + k * n] = pivot(form.hermitian()) / (pair ? 4.0 : 1.0);
                d.entries.push_back({first + k, first + k, form.has_d() ? a[k + k * n] : 1});
            }
            if (pair) {
                a[last + j * n] = pivot(false);
                d.entries.push_back({first + last, first + j, a[last + j * n]});
                d.entries.push_back({first + j, first + last, mirrored(a[last + j * n])});
            }
            j = last;
        }
        starts.push_back(n);

        Numbers lower(n * n), upper(n * n);  // the second is transposed
        const auto swap_rows = [&](Numbers& m, i64 from_column, i64 row, i64 other) {
            for (i64 c = from_column; c < n; ++c) std::swap(m[row + c * n], m[other + c * n]);
        };
        for (size_t p = 0; p + 1 < starts.size(); ++p)
            for (i64 j = starts[p]; j < starts[p + 1]; ++j) {
                lower[j + j * n] = form.cholesky() ? a[j + j * n] : 1;
                // Starts below the whole pivot: the entry that couples a pair belongs to D, and F
                // keeps a zero there.
                for (i64 i = starts[p + 1]; i < n; ++i) lower[i + j * n] = a[i + j * n];
                // Includes the diagonal, so in an unsymmetric form G carries the pivots and F has
                // ones.
                for (i64 i = j; i < n; ++i) upper[i + j * n] = a[j + i * n];
            }
        for (size_t p = starts.size() - 1; p-- > 0;) {
            const i64 j = starts[p];
            // Undoes the interchanges from the last to the first. With 2x2 pivots a swap leaves
            // the earlier columns alone, since these are stored as they were when eliminated;
            // otherwise it moves whole rows. For rows 0 to 2 and `piv` 3, 3, 3, rows 1 and 2 are
            // swapped first, then 0 and 2.
            swap_rows(lower, form.two_by_two ? j : 0, starts[p + 1] - 1, std::abs(piv[first + j]) - 1);
            // A row of the transposed matrix is a column of G, so this is G's column interchange.
            swap_rows(upper, 0, j, piv2[first + j] - 1);
        }
        for (i64 j = 0; j < n; ++j)
            for (i64 i = 0; i < n; ++i) {
                f.entries.push_back({first + i, first + j, lower[i + j * n]});
                g.entries.push_back(
                    {first + j, first + i, form.unsymmetric() ? upper[i + j * n] : mirrored(lower[i + j * n])});
                // A solve that reads the unused triangle of a symmetric form gets NaN and fails
                // visibly.
                if (i < j && !form.unsymmetric()) a[i + j * n] = nan_value<Number>();
            }
    }
};

// The same in the arrays of a value type and an index width.
template <class T, class I> struct StoredFactor {
    // Only a reference, so the factor must outlive this object. It has to stay the first member,
    // because the initializers below read it.
    const MadeUpFactor& made;
    std::vector<I> sn_first = converted<I>(made.sn_first), rows = converted<I>(made.rows);
    std::vector<I> piv = converted<I>(made.piv), piv2 = converted<I>(made.piv2);
    std::vector<I> node_supernode = converted<I>(made.node_supernode);
    std::vector<T> l_val = converted<T>(made.l_val), u_val = converted<T>(made.u_val);
};

}  // namespace vok::test
