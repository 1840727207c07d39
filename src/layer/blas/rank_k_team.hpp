// Updates of a triangle for callers that bring their own team of threads: its members share one update. Only the tests
// do so. All routines here take the scheduler's threads, and call rank_k.hpp.
#pragma once

#include "layer/blas/rank_k.hpp"
#include "layer/parallel/barrier.hpp"

namespace vok::blas {

template <class T> struct UpdateTeam : Barrier {
    using Barrier::Barrier;
    Buffer<T> partial;  // from the first member, for all
};

// Columns of the triangle with all of k: a rectangle and the triangle beside it.
template <class Update> void update_band(const Update& u, i64 members, i64 member)
{
    const bool upper = is(u.uplo, 'U');
    const Slice band = triangle_band(upper, u.n, members, member);
    if (band.size < 1) return;
    const i64 end = band.first + band.size;
    const Slice beside = upper ? Slice{0, band.first} : Slice{end, u.n - end};
    if (beside.size > 0) u.rectangle(beside, band, u.c + beside.first + band.first * u.ldc);
    u.triangle(band, {0, u.k}, u.beta, u.c + band.first * (u.ldc + 1), u.ldc);
}

// Called by every member, with the same update. Each does a chunk of k, the first into C and the others into
// workspace, which they add to C together.
template <class Update, class T>
void update_in_team(const Update& u, UpdateTeam<T>& team, i64 member, const char* routine)
{
    const i64 members = team.size();
    if (members == 1) return u.triangle({0, u.n}, {0, u.k}, u.beta, u.c, u.ldc);

    if (member == 0) team.partial = Buffer<T>((members - 1) * u.n * u.n);
    team.wait(member);
    if (team.partial.or_warn(routine_name<T>(routine).c_str())) {
        update_chunk(u, team.partial.data(), members, member);
        team.wait(member);
        add_chunks(u, team.partial.data(), members, member);
    } else {
        update_band(u, members, member);
    }
    team.wait(member);  // before the workspace goes, or another update starts
    if (member == 0) team.partial = Buffer<T>();
}

}  // namespace vok::blas
