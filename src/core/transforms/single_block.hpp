// Transforms of one short line or small block at a time, wherever its values lie.
#pragma once

#include "core/transforms/block_batch.hpp"
#include "core/transforms/point_matrix.hpp"

namespace vok::core::fft {

template <class R> class SingleBlock {
public:
    // Whether they are so short and few that other ways would leave most lanes empty.
    static bool suits(const vok_dft_node& top, bool real, i64 lanes);

    SingleBlock(const vok_dft_node& top, bool real);

    // One after the other; for the types see BlockBatch. From real to real values, the spectrum is packed.
    template <class From, class To> void run(Direction direction, R scale, const From* x, To* y, i64 count) const;

private:
    using C = std::complex<R>;

    // To real values, from a spectrum that adjoins.
    void transform_back(R scale, const C* x, R* y) const;

    // The same for a line, from its first point and the parts of the others.
    void transform_line_back(R scale, R first, const R* others, R* y) const;

    // Between adjoining values and a packed spectrum.
    void transform_packed(Direction direction, R scale, const R* x, R* y) const;

    i64 length_, kept_;  // of a row, and of its spectrum
    PointMatrix<R> matrix_;
    BlockRows in_, out_;
    std::vector<i64> mirrored_;  // the row of the opposite frequencies, for each row
};

}  // namespace vok::core::fft
