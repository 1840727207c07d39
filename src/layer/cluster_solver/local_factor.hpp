// A rank's share of the factor, as the steps of a level see it.
#pragma once

#include <array>

#include "layer/cluster_solver/distribution.hpp"

namespace vok::cluster {

using solver::Kind;
using solver::Panel;
using solver::Shape;
using solver::Structure;

// The panels of a rank's own supernodes, with their pivots, wherever they are kept. Nothing here throws: other ranks
// are waiting. A store that fails hands out panels of any content, and its owner asks it afterwards.
template <class T, class I> class OwnPanels {
public:
    // A panel from either function can be used until the next call of the same function, or of to_change in another
    // batch.
    virtual Panel<T, I> to_read(i64 s) = 0;
    virtual Panel<T, I> to_change(i64 s) = 0;
    // Of all rows; they are always in memory.
    virtual const I* pivots() const = 0;
    // The panel of the last to_change has been changed.
    virtual void put_back(i64) {}
    // The supernodes that are in memory together with s. Going to another batch is what costs.
    virtual Range batch_of(i64) const { return {0, INT64_MAX}; }
    // Whether all panels can be used for as long as this object lasts.
    virtual bool in_memory() const { return false; }

protected:
    ~OwnPanels() = default;
};

// Where a rank keeps its share of an array of the whole factor: its parts one behind the other, from level 0 up.
//
//   the whole array   |......| part 0 |.........| part 1 |....|
//   the share         | part 0 | part 1 |
//
//   place in the share = place in the whole array - skipped(s)
class Packing {
public:
    Packing() = default;
    // start_of(s) tells where supernode s starts in the whole array, from 0, and is also asked for the end.
    Packing(const Distribution& distribution, i64 rank, FunctionRef<i64(i64 s)> start_of)
    {
        Piece* piece = pieces_.data();
        for (i64 level = 0; level < distribution.levels(); ++level)
            if (const Range part = distribution.part(rank, level); !part.empty()) {
                *piece++ = {part.end, start_of(part.first) - size_};
                size_ += start_of(part.end) - start_of(part.first);
            }
    }

    i64 size() const { return size_; }
    // How much of the whole array before the own supernode s belongs to other ranks.
    i64 skipped(i64 s) const
    {
        const Piece* piece = pieces_.data();
        while (s >= piece->end) ++piece;
        return piece->skipped;
    }

private:
    struct Piece {
        i64 end;  // of the part's supernodes
        i64 skipped;
    };
    // A part for each level. The number of leaves, a power of two, fits in an i64, so there are at most 63 levels. An
    // array of that many can't run out of memory, for which other ranks would have to be told.
    std::array<Piece, 63> pieces_{};
    i64 size_ = 0;
};

// Where the panels of supernode s start in the whole L and U; s may be the number of supernodes.
template <class I> i64 l_start_of(const Structure<I>& structure, i64 s)
{
    return s < structure.supernodes ? structure.shape(s).l_start : structure.l_size();
}
template <class I> i64 u_start_of(const Structure<I>& structure, i64 s)
{
    return s < structure.supernodes ? structure.shape(s).u_start : structure.u_size();
}

// Set the four arrays of `factor`: l_val of lower.size() values, u_val of upper.size(), pivots for all rows.
template <class T, class I> class PanelsInMemory final : public OwnPanels<T, I> {
public:
    solver::Factor<T, I> factor;
    Packing lower, upper;

    PanelsInMemory(Kind kind, const Structure<I>& structure, const Distribution& distribution, i64 rank)
        : factor{kind, structure},
          lower(distribution, rank, [&](i64 s) { return l_start_of(structure, s); }),
          upper(distribution, rank, [&](i64 s) { return u_start_of(structure, s); })
    {
    }

    Panel<T, I> to_read(i64 s) override
    {
        Shape shape = factor.structure.shape(s);
        shape.l_start -= lower.skipped(s);
        shape.u_start -= upper.skipped(s);
        return factor.panel(shape);
    }
    Panel<T, I> to_change(i64 s) override { return to_read(s); }
    const I* pivots() const override { return factor.piv; }
    bool in_memory() const override { return true; }
};

template <class T, class I> struct LocalFactor {
    Kind kind;
    Structure<I> structure;  // its lists are read only for the nodes of `levels`
    std::span<const Level> levels;
    OwnPanels<T, I>& panels;

    i64 first_row(i64 s) const { return structure.row_of(structure.first_node(s)); }
    // The scalar rows of some supernodes.
    Range rows_of(Range range) const
    {
        return range.empty() ? Range{} : Range{first_row(range.first), first_row(range.end)};
    }
};

}  // namespace vok::cluster
