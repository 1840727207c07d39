// Chebyshev polynomials of a mapped operator, times a block of vectors, by their recurrence.
#pragma once

#include "core/sparse/eigen/series.hpp"
#include "layer/sparse/eigen/blocks.hpp"
#include "layer/sparse/eigen/problem.hpp"

namespace vok::sparse::eigen {

using core::sparse::Mapping;

template <class T> class Chebyshev {
public:
    Chebyshev(Operator<T>& op, Mapping mapping, i64 vectors)
        : op_(op),
          mapping_(mapping),
          vectors_(vectors),
          strips_(op.order() * vectors, blocks_in_a_step),
          latest_(size_t(op.order() * vectors)),
          before_(latest_.size()),
          image_(latest_.size())
    {
    }

    // The block is the term of degree 0.
    void start(const T* block)
    {
        std::copy_n(block, latest_.size(), latest_.begin());
        std::ranges::fill(before_, T(0));
        degree_ = 0;
    }

    // Forms the next term. use(places, term) sees each part of it while it is in the cache; returns their sum.
    template <class Use> double advance(const Use& use)
    {
        op_.apply(latest_.data(), image_.data(), vectors_);
        const T centre = T(mapping_.centre), factor = T((degree_++ == 0 ? 1 : 2) / mapping_.radius);
        std::swap(latest_, before_);
        return strips_.reduce([&, centre, factor](Slice places) {
            const T *const image = image_.data(), *const last = before_.data();
            T* const term = latest_.data();
#pragma omp simd
            for (i64 i = places.first; i < places.first + places.size; ++i)
                term[i] = (image[i] - centre * last[i]) * factor - term[i];
            return use(places, term + places.first);
        });
    }

private:
    static constexpr i64 blocks_in_a_step = 4;

    Operator<T>& op_;
    const Mapping mapping_;
    const i64 vectors_;
    const Strips strips_;
    Array<T> latest_, before_, image_;
    i64 degree_ = 0;
};

}  // namespace vok::sparse::eigen
