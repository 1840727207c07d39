// Many short lines side by side, such as those along the time in a short series of maps. They are transformed on the
// way from place to place, without a workspace. Each of their points has instructions of its own, by which the
// processor foresees its way.
#pragma once

#include "core/transforms/lines.hpp"

namespace vok::core::fft {

// Return whether they took the lines: not where these are too long or lie otherwise.
template <class R>
bool run_short_lines(const Plan<R>& plan, Direction direction, R scale, const SpacedLines<std::complex<R>>& from,
                     const SpacedLines<std::complex<R>>& to, i64 count);

// Real lines and their spectra: the complex first halves, or packed real values.
template <class R, class Spectrum>
bool run_short_forward(const RealPlan<R>& plan, R scale, const SpacedLines<R>& from, const SpacedLines<Spectrum>& to,
                       i64 count);
template <class R, class Spectrum>
bool run_short_backward(const RealPlan<R>& plan, R scale, const SpacedLines<Spectrum>& from, const SpacedLines<R>& to,
                        i64 count);

}  // namespace vok::core::fft
