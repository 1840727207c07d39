// The stored factor of the direct sparse solver: the one description that analysis, factorization, disk and solve
// follow. These are views; whoever made the arrays owns them.
//
// Numbers *stored in the arrays* count from 1, since callers of the exported drivers hand them over so. Arguments
// and results of the functions here count from 0.
//
// The structure counts nodes; a node stands for one row, for `block` rows, or for a number of its own. A supernode
// is a run of nodes with one list of rows: its own nodes first, then those below, ascending. Its values are a panel:
//
//            width                       width
//          +-------+
//          | A11   |  diagonal block
//   height +-------+                   +-------+
//          | L21   |                   | U12^T |  height - width; unsymmetric kinds only
//          +-------+                   +-------+
//          lower, by columns           upper, by columns
#pragma once

#include <cstdlib>
#include <span>

#include "common/scalar.hpp"
#include "core/solver/matrix_type.hpp"

namespace vok::solver {

// How a diagonal block is factored. Pivots never leave their block. piv[j] = e > 0 says that row j was swapped with
// row e of the block (from 1). ^H is the conjugate transpose if the kind is Hermitian, else the transpose. Above
// the diagonal, the blocks of symmetric kinds hold garbage: nobody may read it.
enum class Method {
    // A11 = L11 L11^H, L21 = A21 L11^-H. piv is neither written nor read.
    cholesky,
    // A11 = M D M^H exactly as LAPACK's lower ?sytf2 and ?hetf2 leave it: M is the product of the swaps and unit
    // columns in turn, so a swap doesn't touch earlier columns. A 2x2 block of D at j has piv[j] = piv[j + 1] = -p,
    // swaps row j + 1 with row p, and keeps its lower corner at (j + 1, j). L21 = A21 M^-H D^-1.
    bunch_kaufman,
    // P A11 P^T = L11 D L11^H with unit L11 and D on the diagonal; whole rows are swapped. L21 = A21 P^T L11^-H D^-1.
    diagonal_pivots,
    // P A11 = L11 U11 as ?getrf leaves it. L21 = A21 U11^-1, U12 = L11^-1 P A12. piv2, if given, is the identity.
    lu,
    // P A11 Q = L11 U11; piv2[j] is the column swapped with column j. L21 = A21 Q U11^-1, U12 = L11^-1 P A12.
    complete_pivots,
};

struct Kind {
    Method method = Method::cholesky;
    bool hermitian = false;  // mirrored values are conjugated; means nothing for real values and for LU

    bool has_upper() const { return method == Method::lu || method == Method::complete_pivots; }
    bool conjugates() const { return method == Method::cholesky || (hermitian && has_d()); }
    bool has_d() const { return method == Method::bunch_kaufman || method == Method::diagonal_pivots; }
};

// two_by_two matters for the indefinite and the complex symmetric types.
inline Kind kind_of_type(i64 type, bool two_by_two = true)
{
    const bool hermitian = is_hermitian_type(type);
    if (is_definite_type(type)) return {Method::cholesky, hermitian};
    if (is_triangle_type(type)) return {two_by_two ? Method::bunch_kaufman : Method::diagonal_pivots, hermitian};
    const bool general = type == VOK_PDS_REAL_GENERAL || type == VOK_PDS_COMPLEX_GENERAL;
    return {general ? Method::complete_pivots : Method::lu};
}

// A supernode in scalar rows.
struct Shape {
    i64 first;    // its first row in the system, and in piv and piv2
    i64 width;    // the order of its diagonal block
    i64 height;   // its own rows and those below: the leading dimension of the lower panel
    i64 l_start;  // where its panels start in l_val and u_val
    i64 u_start;

    i64 below() const { return height - width; }
};

// The pattern of a factor, in any of the three storage forms: single rows (block = 1), fixed blocks (block > 1),
// variable blocks (vb_row set; `block` is not read).
template <class I> struct Structure {
    i64 nodes = 0;
    i64 supernodes = 0;
    const I* sn_first = nullptr;   // supernodes + 1: the first node of each
    const i64* row_ptr = nullptr;  // supernodes + 1: where its list starts in `rows`
    const I* rows = nullptr;       // node numbers
    const i64* l_ptr = nullptr;    // nodes + 1: where a node's column starts in L, counted in blocks
    const i64* u_ptr = nullptr;    // the same for U, but in scalars with variable blocks; null without U
    i64 block = 1;
    const i64* vb_row = nullptr;  // nodes + 1: the first scalar row of a node
    const i64* vb_val = nullptr;  // nodes + 1: where a node's columns start in l_val

    bool variable() const { return vb_row != nullptr; }
    bool single_rows() const { return !variable() && block == 1; }

    // The first scalar row of a node; of node `nodes`, the order of the system.
    i64 row_of(i64 node) const { return variable() ? vb_row[node] - 1 : node * block; }
    i64 rows_in(i64 node) const { return variable() ? vb_row[node + 1] - vb_row[node] : block; }
    i64 order() const { return nodes > 0 ? row_of(nodes) : 0; }

    i64 first_node(i64 s) const { return sn_first[s] - 1; }
    i64 own_nodes(i64 s) const { return sn_first[s + 1] - sn_first[s]; }

    // The list of a supernode as it is stored, so from 1; and its part below the diagonal block.
    std::span<const I> list(i64 s) const
    {
        const i64 f = first_node(s);
        return {rows + row_ptr[s] - 1, size_t(l_ptr[f + 1] - l_ptr[f])};
    }
    std::span<const I> list_below(i64 s) const { return list(s).subspan(own_nodes(s)); }

    Shape shape(i64 s) const
    {
        const i64 f = first_node(s), first = row_of(f), width = row_of(first_node(s + 1)) - first;
        const i64 u = u_ptr ? u_ptr[f] - 1 : 0;
        if (variable()) return {first, width, (vb_val[f + 1] - vb_val[f]) / rows_in(f), vb_val[f] - 1, u};
        return {first, width, (l_ptr[f + 1] - l_ptr[f]) * block, (l_ptr[f] - 1) * block * block, u * block * block};
    }

    // The values of l_val and u_val.
    i64 l_size() const { return nodes < 1 ? 0 : variable() ? vb_val[nodes] - 1 : (l_ptr[nodes] - 1) * block * block; }
    i64 u_size() const { return nodes < 1 || !u_ptr ? 0 : (u_ptr[nodes] - 1) * (variable() ? 1 : block * block); }

    // Calls visit(i, row) for the i-th scalar row of a piece of a list.
    template <class Visit> void for_rows(std::span<const I> piece, const Visit& visit) const
    {
        if (single_rows()) {
            for (size_t i = 0; i < piece.size(); ++i) visit(i64(i), i64(piece[i]) - 1);
            return;
        }
        i64 i = 0;
        for (const I node : piece)
            for (i64 row = row_of(node - 1), end = row_of(node); row < end; ++row) visit(i++, row);
    }
};

// The values of one supernode, wherever they lie: in the factor, or in a buffer of the store on disk.
template <class T, class I> struct Panel {
    i64 width = 0;
    i64 height = 0;
    T* lower = nullptr;  // height x width
    T* upper = nullptr;  // below() x width, column j holding row j of U12
    I* piv = nullptr;    // `width` pivots each
    I* piv2 = nullptr;

    i64 below() const { return height - width; }
    T& diagonal(i64 j) const { return lower[j * (height + 1)]; }
};

// A factor in memory. piv and piv2 have order() entries. Arrays that the kind doesn't use may be null.
template <class T, class I> struct Factor {
    Kind kind;
    Structure<I> structure;
    T* l_val = nullptr;
    T* u_val = nullptr;
    I* piv = nullptr;
    I* piv2 = nullptr;

    Panel<T, I> panel(const Shape& at) const
    {
        return {at.width,
                at.height,
                l_val + at.l_start,
                kind.has_upper() ? u_val + at.u_start : nullptr,
                piv ? piv + at.first : nullptr,
                piv2 ? piv2 + at.first : nullptr};
    }
    Panel<T, I> panel(i64 s) const { return panel(structure.shape(s)); }
};

// Who updates whom: the sources of supernode s stand in the slots start[s] to start[s + 1] - 1, which count from 0.
// They are applied in this order. Ascending is best: the panels that one wide supernode was cut into then meet.
template <class I> struct Links {
    const i64* start = nullptr;  // supernodes + 1
    const I* source = nullptr;   // a supernode
    const I* rows = nullptr;     // how many nodes of the source's list, up to its end, lie in the target's list
    const I* count = nullptr;    // if set, a supernode with a count of 0 has no sources, whatever its slots hold

    i64 end(i64 s) const { return count && count[s] == 0 ? start[s] : start[s + 1]; }
};

// Where the entries of A go. Those of the column of node j are the records l_start[j] to l_start[j + 1] - 1. A
// record's position is l_ptr[j] plus the entry's place in the list. It is negative if A holds the mirror image of
// that place, which is then transposed, and conjugated if the kind is Hermitian. For U, the position is u_ptr of the
// supernode's first node, plus the length of the list below for each node before j, plus the place in that list.
//
// With fixed blocks, and with variable ones if MatrixValues::block_start is set, an entry is a whole block; of a
// diagonal block of a symmetric kind the upper triangle is read. Else entries are single values, and a position is that
// of the value in l_val or u_val, also with variable blocks.
template <class I> struct EntryMaps {
    const I* l_start = nullptr;  // nodes + 1
    const i64* l_pos = nullptr;
    const I* u_start = nullptr;  // nodes + 1; null without U
    const i64* u_pos = nullptr;
    const I* source = nullptr;  // the number of the entry in A: first for all records of L, then for those of U
    const I* row = nullptr;     // likewise, the number in A of the row that it stands in, in the factor; for scaling
};

// The values of A. With `scaling`, an entry is multiplied by scaling[its column] and by scaling[its row], or by
// scaling[nodes + its row] if the kind is unsymmetric.
template <class T, class I> struct MatrixValues {
    const T* values = nullptr;
    bool blocks_by_rows = false;       // fixed blocks only; variable ones lie by columns
    const i64* block_start = nullptr;  // variable blocks: where each entry starts in `values`, from 0
    const Real<T>* scaling = nullptr;
    const I* column = nullptr;  // for scaling: the column of each entry of A
    const I* perm = nullptr;    // for scaling: the column of A that each node stands for
};

// The order in which workers take the supernodes is a list of all their numbers, each behind its sources. A negative
// number stays with the worker that took the entry before it, so a whole subtree can be one item of the queue.
template <class I> i64 scheduled_supernode(I entry) { return std::abs(i64(entry)) - 1; }

// Pivots up to the threshold, but for Cholesky's method, get the size of the substitute and keep their sign.
template <class R> struct SmallPivots {
    R threshold = 0, substitute = 0;

    SmallPivots() = default;
    SmallPivots(R threshold) : SmallPivots(threshold, threshold) {}
    SmallPivots(R threshold, R substitute) : threshold(threshold), substitute(substitute) {}

    bool operator==(const SmallPivots&) const = default;
};

// Pivots of a factorization. Replaced ones count as neither positive nor negative; the signs are counted for real
// symmetric and Hermitian kinds only.
struct PivotCounts {
    i64 replaced = 0;
    i64 positive = 0;
    i64 negative = 0;

    PivotCounts& operator+=(const PivotCounts& other)
    {
        replaced += other.replaced;
        positive += other.positive;
        negative += other.negative;
        return *this;
    }
};

}  // namespace vok::solver
