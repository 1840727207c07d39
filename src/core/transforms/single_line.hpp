// Transforms of one line at a time, which has no neighbours to fill the lanes with or is too long to be held beside
// them.
#pragma once

#include <optional>

#include "core/transforms/lines.hpp"

namespace vok::core::fft {

// Beside others, a line with a large prime factor takes four to five times its own room in each lane of each
// thread. Longer ones than this go one at a time.
constexpr i64 longest_convolved_in_lanes = 4096;

// The line is a matrix of r rows and c columns, which is transformed down its columns, turned, and then transformed
// across. With w(n) = exp(-2 pi i / n), point p + r * q of the spectrum is the sum over j < c of
//
//   w(c)^(jq) * w(rc)^(jp) * (sum of x(j + c * i) w(r)^(ip) over i < r).
//
// A length without the factors for that goes through a convolution, which is such a matrix. The arrays' sizes count
// complex values.
template <class R> class SingleLine {
public:
    using Complexes = SpacedLines<std::complex<R>>;

    SingleLine(i64 length, i64 lanes);

    i64 length() const { return length_; }
    i64 lanes() const { return down_.lanes(); }
    i64 room() const { return turns_back_ ? i64(kernel_.size()) : across_.length() * column_; }

    // The lines start at the same place, or lie apart.
    void run(TransformTeam team, Direction direction, R scale, const Complexes& from, const Complexes& to,
             std::complex<R>* workspace) const;

private:
    SingleLine(i64 length, i64 size, i64 lanes);
    void run_in_place(TransformTeam team, Direction direction, R scale, std::complex<R>* x) const;
    void convolve(TransformTeam team, Direction direction, R scale, const Complexes& from, const Complexes& to,
                  std::complex<R>* workspace) const;

    i64 length_;
    Plan<R> down_, across_;
    Turns<R> turns_;
    i64 column_;  // from one to the next in the workspace

    // For the convolution only.
    std::optional<Turns<R>> turns_back_;
    Array<std::complex<R>> chirp_, kernel_;
};

// A real line and the length / 2 + 1 points of its spectrum. An even length costs half as much as a complex line.
template <class R> class SingleRealLine {
public:
    using Complexes = SpacedLines<std::complex<R>>;

    SingleRealLine(i64 length, i64 lanes);

    i64 room() const { return line_.room() + line_.length(); }

    // Forward; `to` may lie where `from` does.
    void run(TransformTeam team, R scale, const SpacedLines<R>& from, const Complexes& to,
             std::complex<R>* workspace) const;

    // Backward. The points that are their own mirror image count as real.
    void run(TransformTeam team, R scale, const Complexes& from, const SpacedLines<R>& to,
             std::complex<R>* workspace) const;

    // Between values and a packed spectrum, in a workspace of packed_room().
    void run_packed(TransformTeam team, Direction direction, R scale, const SpacedLines<R>& from,
                    const SpacedLines<R>& to, std::complex<R>* workspace) const;
    i64 packed_room() const { return room() + length_ / 2 + 1; }

private:
    void untangle_line(TransformTeam team, Direction direction, const Complexes& from, const Complexes& to) const;

    i64 length_;
    SingleLine<R> line_;
    Array<std::complex<R>> turns_;
};

}  // namespace vok::core::fft
