// Whole solves of random problems: the discrete operator is applied to a known solution entry by entry,
// and the passes have to find the solution again.
#include <vok/poisson.h>

#include <dlfcn.h>

#include <array>
#include <string>

#include "core/testing.h"
#include "support.hpp"

namespace {

// What the core's transforms were called with, while a test listens.
struct CoreCall {
    // The pointer found where the pass's handle argument points, not the argument itself, so it
    // can be compared with what a test stored in the record.
    void* handle;
    const int64_t* parameters;
    const double* reals;

    // Compares three addresses. What the parameters or the reals hold plays no part, so a pass
    // that handed over a copy of them would be noticed.
    bool operator==(const CoreCall&) const = default;
};
// Null while nobody listens. It points to a vector owned by the listening test, which must set it
// back to null before that vector goes.
std::vector<CoreCall>* core_calls = nullptr;

}  // namespace

// Defined under the name of the core's own function, so that calls from the passes arrive here
// first. The call is noted if a test listens and then forwarded unchanged, which leaves the
// results of all other tests as they are.
void vok_pdett_d_forward_trig_transform_lines(double* f, int64_t count, int64_t length, int64_t step, void* handle,
                                              const int64_t* parameters, const double* reals, int64_t* status)
{
    // RTLD_NEXT looks for the next definition of this name after the object that holds this one. A
    // plain lookup could find this function again and recurse without end. The static is set once,
    // on the first call, and its initialisation is safe between threads.
    static const auto of_core =
        reinterpret_cast<decltype(&vok_pdett_d_forward_trig_transform_lines)>(dlsym(RTLD_NEXT, __func__));
    if (core_calls) core_calls->push_back({*static_cast<void**>(handle), parameters, reals});
    of_core(f, count, length, step, handle, parameters, reals, status);
}

namespace vok::test {
namespace {

using Pass = void (*)(vok_pdepl_thread_params*);

// The passes of one precision by their ends.
template <class R> struct Passes;
// The order must be that of the enum DD to PP, because the tests pick a pass with these constants
// as the index.
#define ENDS(stem)                                            \
    {                                                         \
        stem##_dd, stem##_dn, stem##_nd, stem##_nn, stem##_pp \
    }
// Specialises Passes for one precision, with `p` as the letter in the function names. Unlike the
// other arrays, solve_sphere has two entries and is indexed by whether the poles are in the grid:
// 0 takes the dd pass, 1 the pp pass.
#define PASSES(R, p)                                                                                                   \
    template <> struct Passes<R> {                                                                                     \
        static constexpr Pass forward_2d[] = ENDS(vok_pdepl_##p##_ft_2d), back_2d[] = ENDS(vok_pdepl_##p##_inv_ft_2d), \
                              solve_2d[] = ENDS(vok_pdepl_##p##_lu_2d), forward_x[] = ENDS(vok_pdepl_##p##_ft_3d_x),   \
                              back_x[] = ENDS(vok_pdepl_##p##_inv_ft_3d_x),                                            \
                              forward_y[] = ENDS(vok_pdepl_##p##_ft_3d_y),                                             \
                              back_y[] = ENDS(vok_pdepl_##p##_inv_ft_3d_y), solve_3d[] = ENDS(vok_pdepl_##p##_lu_3d),  \
                              solve_sphere[] = {vok_pdepl_##p##_lu_sph_2d_dd, vok_pdepl_##p##_lu_sph_2d_pp};           \
    };
PASSES(float, s)
PASSES(double, d)
constexpr Pass forward_z[] = ENDS(vok_pdepl_s_ft_3d_z), back_z[] = ENDS(vok_pdepl_s_inv_ft_3d_z),
               solve_nonuniform[] = ENDS(vok_pdepl_s_lu_nonuniform_3d);

// Indexed by the enum below, for messages alone.
constexpr const char* end_names[] = {"dd", "dn", "nd", "nn", "pp"};
// The first letter stands for the end at place 0, the second for the one at place n: D for
// Dirichlet, N for Neumann, and PP for periodic.
enum { DD, DN, ND, NN, PP };

// One direction of a grid: which of its points are solved, and the neighbours that a row refers to.
struct Axis {
    // The number of the last place: a direction has n + 1 places, 0 to n, whether they are solved
    // or not. With 0 it is a direction that isn't there.
    i64 n;
    int ends;
    i64 edge = 0;                  // 1: Dirichlet ends are solved too, with zeros beyond them
    const float* steps = nullptr;  // the inverse distances between neighbours where they differ
    double inverse_step = 1;       // where they don't

    bool neumann(i64 i) const
    {
        // The test for n > 0 keeps a missing direction from counting as a Neumann end, which would
        // halve the right side in Problem::fill.
        return n > 0 && ((i == 0 && (ends == ND || ends == NN)) || (i == n && (ends == DN || ends == NN)));
    }
    // Together with last(), for n = 8: DD solves 1 to 7, or 0 to 8 with an edge; DN solves 1 to 8;
    // PP solves 0 to 7, since place 8 repeats place 0 unless there is an edge.
    i64 first() const { return ends == DD || ends == DN ? 1 - edge : 0; }
    i64 last() const { return ends == DN || ends == NN ? n : n - 1 + edge; }
    bool solved(i64 i) const { return i >= first() && i <= last(); }

    // The inverse distance between points i and i + 1.
    double step(i64 i) const
    {
        // With `steps` null all distances are alike. Otherwise the index depends on the ends, as
        // the next lines show.
        if (!steps) return inverse_step;
        // A periodic direction has n + edge distances. Adding that period first keeps the index
        // from going negative: i = -1 gives the last one, which leads from the last point back to
        // the first.
        if (ends == PP) return steps[(i + n + edge) % (n + edge)];
        // When a Dirichlet start is solved too, its left neighbour lies at -1, so the array begins
        // with the distance from there: i = -1 reads steps[0]. In the other cases i = 0 reads it.
        return steps[i + (ends == DD || ends == DN ? edge : 0)];
    }

    // The second difference, negated; a Neumann end sees its neighbour twice.
    template <class Get> double difference(i64 i, const Get& u) const
    {
        // Reads a neighbour: periodic indices wrap around, and places that aren't solved count as
        // zero. `u` is therefore not asked for places beyond the grid, and the random values that
        // fill() leaves at Dirichlet ends have no influence.
        const auto value = [&](i64 k) {
            if (ends == PP) k = (k + n + edge) % (n + edge);
            return solved(k) ? u(k) : 0.0;
        };
        // The missing neighbour mirrors the one inside, so both sides of the difference are equal
        // and their sum is twice one of them.
        if (neumann(i)) {
            const double beside = step(i == 0 ? 0 : n - 1);
            return 2 * beside * beside * (u(i) - value(i == 0 ? 1 : n - 1));
        }
        // `mean` is the harmonic mean of the inverse distances, or 2 divided by the sum of both
        // distances. With left = 1 and right = 2 it is 4/3, and the neighbours weigh 4/3 and 8/3.
        // With equal steps s the row becomes s * s * (2u(i) - u(i - 1) - u(i + 1)).
        const double left = step(i - 1), right = step(i), mean = 2 * left * right / (left + right);
        return mean * (left * (u(i) - value(i - 1)) + right * (u(i) - value(i + 1)));
    }

    // The factor of mode i under this difference. Places without a mode hold the one of a constant.
    double mode(i64 i) const
    {
        // The factors hold for steps of 1. `steps` and `inverse_step` don't enter, so a caller
        // with other steps has to multiply by the squared inverse step.
        const double period = double(n + edge);
        // NN has n + 1 modes, one for each place. The other ends have at most n without an edge,
        // which leaves nothing for the last place.
        if (i == n && !edge && ends != NN) return 0;
        // An edge puts the zeros at -1 and n + 1, which are n + 2 steps apart, and moves the count
        // by one: place 0 then holds the first sine.
        if (ends == DD) return 2 - 2 * std::cos(M_PI * double(i + edge) / double(n + 2 * edge));
        if (ends == NN) return 2 - 2 * std::cos(M_PI * double(i) / double(n));
        // Places i and period - i share a frequency and so a factor: with a period of 8, place 6
        // has the factor of place 2.
        if (ends == PP) return 2 - 2 * std::cos(2 * M_PI * double(std::min(i, i64(period) - i)) / period);
        return 2 - 2 * std::cos(M_PI * double(2 * i + 1) / (2 * period));
    }

    // Writes length and kind of the transforms that belong to these ends. `even` is touched for PP
    // alone, so it may be null for other ends.
    void describe(i64* own, i64* even) const
    {
        const i64 period = n + edge;
        const auto write = [](i64* place, i64 length, i64 kind) {
            place[0] = length;
            place[1] = kind;
        };
        if (ends == DD) write(own, n + 2 * edge, VOK_TRIG_SINE);
        if (ends == NN) write(own, n, VOK_TRIG_COSINE);
        if (ends == DN || ends == ND) write(own, period, VOK_TRIG_STAGGERED);
        if (ends == PP) {
            // A periodic line takes two transforms of half its length: a period of 14 is described
            // by 7 twice, a sine in `own` and a cosine in `even`. The period has to be even;
            // FailedLinesShowInTheStatus expects an odd one to be refused.
            write(own, period / 2, VOK_TRIG_SINE);
            write(even, period / 2, VOK_TRIG_COSINE);
        }
    }
};

template <class R> class Poisson : public testing::Test {
protected:
    // Both switches act on the core and outlive the fixture. They are put back here, and not at
    // the end of a test, because a failed ASSERT leaves the test early.
    void TearDown() override
    {
        vok_core_test_fail_allocations_after(-1);
        vok_core_test_use_narrow_vectors(0);
    }

    // A record of this precision for the grid in `f`.
    vok_pdepl_thread_params record()
    {
        // Starts as zeros, so status, edge_pad, zero_mode_pin and the handles need to be set just
        // where a test wants something else.
        vok_pdepl_thread_params g{};
        // The record points into the fixture's vectors and owns nothing. Fill f, first, second and
        // weights before calling record(): growing one afterwards may leave the record with a
        // dangling pointer. Another call clears the parameters again.
        parameters.assign(128, 0);
        g.param_int = parameters.data();
        if constexpr (std::is_same_v<R, double>) {
            // `first` serves as the diagonal of the plane and as the first diagonal in space, so
            // one test body can run either kind of pass.
            g.f_d = f.data();
            g.diag_2d_d = g.diag_3d_a_d = first.data();
            g.diag_3d_b_d = second.data();
            g.sph_weights_d = weights.data();
        } else {
            g.f_s = f.data();
            g.diag_2d_s = g.diag_3d_a_s = first.data();
            g.diag_3d_b_s = second.data();
            g.sph_weights_s = weights.data();
        }
        return g;
    }

    // The solved points must hold u again. A singular problem leaves a constant open.
    template <class Solved> void check(const std::vector<double>& u, bool singular, const Solved& solved) const
    {
        // The constant is estimated as the mean of u - f over the solved points, which spreads the
        // rounding errors better than fitting a single point would.
        double shift = 0;
        i64 count = 0;
        for (size_t i = 0; i < u.size(); ++i)
            if (solved(i64(i))) {
                shift += u[i] - double(f[i]);
                ++count;
            }
        shift = singular ? shift / double(count) : 0;
        // An absolute bound, about 3.6e-4 for float and 6.7e-13 for double. It fits because the
        // solutions are of the order of 1.
        const double tolerance = 3e3 * std::numeric_limits<R>::epsilon();
        for (size_t i = 0; i < u.size(); ++i) {
            if (!solved(i64(i))) continue;
            ASSERT_NEAR(double(f[i]) + shift, u[i], tolerance) << "point " << i;
        }
    }

    const NoTrap no_trap;
    std::vector<R> f, first, second, weights;
    std::vector<i64> parameters;
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Poisson, RealTypes);

// The discrete problem in up to three directions.
struct Problem {
    // The first axis runs fastest in memory, then the second, then the third.
    std::array<Axis, 3> axes;
    // The operator is the sum of the negated differences plus q times u. A negative q can make it
    // indefinite.
    double q;

    i64 points() const { return (axes[0].n + 1) * (axes[1].n + 1) * (axes[2].n + 1); }
    std::array<i64, 3> place(i64 at) const
    {
        // For last places 20, 0 and 14, point 45 is {3, 0, 2}: 45 % 21 = 3, 45 / 21 % 1 = 0 and 45
        // / 21 / 1 = 2.
        return {at % (axes[0].n + 1), at / (axes[0].n + 1) % (axes[1].n + 1), at / (axes[0].n + 1) / (axes[1].n + 1)};
    }
    bool solved(i64 at) const
    {
        const auto p = place(at);
        return axes[0].solved(p[0]) && axes[1].solved(p[1]) && axes[2].solved(p[2]);
    }
    bool singular() const
    {
        // One Dirichlet end in any direction fixes the constant. A missing direction is written as
        // NN and so doesn't stand in the way.
        for (const Axis& axis : axes)
            if (axis.ends != NN && axis.ends != PP) return false;
        return q == 0;
    }

    // A random solution and the right side that belongs to it, halved at Neumann ends as the passes want it.
    template <class R> std::vector<double> fill(std::vector<R>& f) const
    {
        // The fixed seed gives the same solution in every run. Values are drawn for unsolved
        // places too, but the differences take those as zero.
        const auto u = random_values<double>(points(), 7);
        f.assign(u.size(), R(0));
        for (i64 at = 0; at < points(); ++at) {
            if (!solved(at)) continue;
            const auto p = place(at);
            // `factor` gathers one half for each Neumann end that the point lies on: 1/4 on an
            // edge between two of them, 1/8 in a corner of three.
            double side = q * u[size_t(at)], factor = 1;
            i64 stride = 1;
            for (int k = 0; k < 3; ++k) {
                // A direction with n = 0 has no neighbours and adds nothing. In the others the
                // lambda turns an index along axis k into a point of the whole grid, moving from
                // `at` by the stride of that axis.
                if (axes[size_t(k)].n > 0)
                    side += axes[size_t(k)].difference(
                        p[size_t(k)], [&](i64 i) { return u[size_t(at + (i - p[size_t(k)]) * stride)]; });
                if (axes[size_t(k)].neumann(p[size_t(k)])) factor /= 2;
                stride *= axes[size_t(k)].n + 1;
            }
            // Computed in double and rounded once at the end, so that the float tests start from
            // the best right side their precision can hold.
            f[size_t(at)] = R(side * factor);
        }
        // Periodic ends repeat the first point.
        for (int k = 0; k < 3; ++k)
            for (i64 at = 0; at < points(); ++at) {
                auto p = place(at);
                // With an edge all places are points of their own and nothing repeats. Going axis
                // by axis fills the corners as well: the point at the end of both x and y is last
                // copied along y, from a place that the round along x has already filled.
                if (axes[size_t(k)].ends != PP || axes[size_t(k)].edge || p[size_t(k)] != axes[size_t(k)].n) continue;
                p[size_t(k)] = 0;
                f[size_t(at)] = f[size_t(p[0] + (axes[0].n + 1) * (p[1] + (axes[1].n + 1) * p[2]))];
            }
        return u;
    }
};

// A direction that isn't there: its one place counts as solved, yet it adds no difference, halves
// nothing and leaves a problem singular if the others are.
constexpr Axis no_axis{0, NN};

// The passes transform along x, solve one tridiagonal system along y for each mode, and transform
// back, all in the same f. The last y end of the loop is thus tested against each kind of
// transform.
TYPED_TEST(Poisson, SolvesEveryPairOfEndsInThePlane)
{
    using R = TypeParam;
    using P = Passes<R>;
    for (const i32 threads : thread_counts)
        for (int x = DD; x <= PP; ++x)
            for (int y = DD; y <= PP; ++y)
                for (const double q : {0.0, 3.0, -1.0}) {
                    SCOPED_TRACE(std::string(end_names[x]) + end_names[y] + (q ? " shifted" : ""));
                    const ThreadCap cap(threads);
                    // y stands in the third place, where points() and place() keep their meaning.
                    const Problem problem{{Axis{20, x}, no_axis, Axis{14, y}}, q};
                    const auto u = problem.fill(this->f);
                    this->first.clear();
                    // The diagonal of the system along y: 2 from the second difference there, the
                    // factor of the x mode, and the shift. For DD, i = 10 and q = 3 it is 2 + 2 +
                    // 3 = 7, as cos(pi / 2) is 0.
                    for (i64 i = 0; i <= 20; ++i) this->first.push_back(R(2 + problem.axes[0].mode(i) + q));
                    auto g = this->record();
                    g.nx = 20;
                    g.ny = 14;
                    // A singular problem would otherwise be left to the rounding errors of its
                    // right side, which may or may not balance.
                    g.zero_mode_pin = problem.singular();
                    // y is solved directly, so it needs no transform and isn't described.
                    problem.axes[0].describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
                    for (const Pass pass : {P::forward_2d[x], P::solve_2d[y], P::back_2d[x]}) pass(&g);
                    ASSERT_EQ(g.status, 0);
                    this->check(u, problem.singular(), [&](i64 at) { return problem.solved(at); });
                }
}

// The transforms nest: x, then y, the solve along z, and back in reverse order. All 125 triples
// run in one test, so SCOPED_TRACE has to tell which one failed.
TYPED_TEST(Poisson, SolvesEveryTripleOfEndsInSpace)
{
    using R = TypeParam;
    using P = Passes<R>;
    const ThreadCap cap(8);
    for (const i64 edge : {0, 1}) {
        // Padded grids are tested in single precision alone.
        if (edge && std::is_same_v<R, double>) continue;
        for (int ends = 0; ends < 125; ++ends)
            for (const double q : {0.0, 3.0, -1.0}) {
                // Three digits in base 5: 67 gives x = 2 (ND), y = 3 (NN) and z = 2 (ND).
                const int x = ends % 5, y = ends / 5 % 5, z = ends / 25;
                SCOPED_TRACE(std::string(end_names[x]) + end_names[y] + end_names[z] + (q ? " shifted" : "") +
                             (edge ? " padded" : ""));
                const auto axis = [&](i64 n, int kind, bool pads) {
                    // The ends of NN are solved anyway, so an edge would change nothing there and
                    // its length must stay n.
                    const i64 own_edge = kind == NN || !pads ? 0 : edge;
                    // A padded periodic direction loses one from n, so that its period n + edge
                    // stays what it was: 14 becomes n = 13 with a period of 14, still even as the
                    // transforms need it.
                    return Axis{kind == PP && own_edge ? n - 1 : n, kind, own_edge};
                };
                // The solved direction has no room for an edge when it is periodic.
                const Problem problem{{axis(14, x, true), axis(8, y, true), axis(11, z, z != PP)}, q};
                const auto u = problem.fill(this->f);
                this->first.clear();
                this->second.clear();
                // The solve adds both diagonals: first[i] + second[j] is 2 plus the factors of
                // both modes plus q. The 2 and the shift must therefore be in one of them and not
                // in both.
                for (i64 i = 0; i <= problem.axes[0].n; ++i) this->first.push_back(R(2 + problem.axes[0].mode(i) + q));
                for (i64 j = 0; j <= problem.axes[1].n; ++j) this->second.push_back(R(problem.axes[1].mode(j)));
                auto g = this->record();
                g.nx = problem.axes[0].n;
                g.ny = problem.axes[1].n;
                g.nz = problem.axes[2].n;
                // Set for the whole record, even when some of its directions have no edge of their
                // own.
                g.edge_pad = edge;
                g.zero_mode_pin = problem.singular();
                problem.axes[0].describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
                problem.axes[1].describe(g.param_int + VOK_PDEPL_SECOND, g.param_int + VOK_PDEPL_SECOND_EVEN);
                for (const Pass pass : {P::forward_x[x], P::forward_y[y], P::solve_3d[z], P::back_y[y], P::back_x[x]})
                    pass(&g);
                ASSERT_EQ(g.status, 0);
                this->check(u, problem.singular(), [&](i64 at) { return problem.solved(at); });
            }
    }
}

// Diagonals as textbooks write them: the zero mode's terms cancel, and a periodic direction's last place repeats the
// first.
TYPED_TEST(Poisson, ReportsSingularProblemsUnlessTheyArePinned)
{
    using R = TypeParam;
    using P = Passes<R>;
    for (const bool plane : {false, true})
        for (const auto& [x, y, z] :
             std::vector<std::array<int, 3>>{{NN, NN, NN}, {PP, PP, PP}, {PP, NN, NN}, {NN, PP, PP}}) {
            SCOPED_TRACE(std::string(end_names[x]) + (plane ? "" : end_names[y]) + end_names[z]);
            // Steps of 0.1 and 0.6 make the terms along x and y large against the 2 of the solved
            // direction, whose step is 1.
            const Problem problem{
                {Axis{10, x, 0, nullptr, 1 / 0.1}, plane ? no_axis : Axis{8, y, 0, nullptr, 1 / 0.6}, Axis{7, z}}, 0};
            const auto [ax, ay, az] = problem.axes;
            const auto u = problem.fill(this->f);
            const auto given = this->f;
            const double rx = ax.step(0) * ax.step(0), ry = plane ? 0 : ay.step(0) * ay.step(0);
            // Gets the cosine back from mode(), which is 2 - 2 * cosine.
            const auto cosine = [](const Axis& axis, i64 i) {
                return 1 - axis.mode(axis.ends == PP ? i % axis.n : i) / 2;
            };
            this->first.clear();
            this->second.clear();
            // For the zero mode this is 2 + 200 + 2 * ry - 200, and second[0] takes the 2 * ry
            // away again. The sum is 2 up to the rounding errors of terms near 200, so the solve
            // can't count on meeting an exact 2.
            for (i64 i = 0; i <= ax.n; ++i) this->first.push_back(R(2 + 2 * rx + 2 * ry - 2 * rx * cosine(ax, i)));
            for (i64 j = 0; j <= ay.n; ++j) this->second.push_back(plane ? R(0) : R(-2 * ry * cosine(ay, j)));
            const auto solve = [&](bool pinned, R excess) {
                // The passes overwrite f with their result, so each call starts again from the
                // given right side.
                this->f = given;
                // Point x = 1, z = 1, with y = 0 in space. It isn't at an end of x or z, and
                // adding there upsets the balance that a singular problem needs.
                this->f[size_t((ax.n + 1) * (ay.n + 1) + 1)] += excess;
                auto g = this->record();
                g.nx = ax.n;
                // In the plane the solved direction is the record's y, although it stands third in
                // the problem.
                g.ny = plane ? az.n : ay.n;
                g.nz = az.n;
                g.zero_mode_pin = pinned;
                ax.describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
                ay.describe(g.param_int + VOK_PDEPL_SECOND, g.param_int + VOK_PDEPL_SECOND_EVEN);
                if (plane)
                    for (const Pass pass : {P::forward_2d[x], P::solve_2d[z], P::back_2d[x]}) pass(&g);
                else
                    for (const Pass pass :
                         {P::forward_x[x], P::forward_y[y], P::solve_3d[z], P::back_y[y], P::back_x[x]})
                        pass(&g);
                return g.status;
            };
            // Without a pin an unbalanced right side has no solution and must be reported. With
            // one the same right side is accepted.
            EXPECT_LT(solve(false, R(0.1)), 0);
            ASSERT_EQ(solve(true, R(0.1)), 0);
            // Dividing by a pivot of mere rounding errors would give huge values, and this bound
            // would catch them.
            for (const R value : this->f) ASSERT_LT(std::abs(value), 10) << "a free constant that isn't 0";
            // Periodic problems with a mean of 0 need no pin.
            for (const bool pinned : {true, z != PP}) {
                ASSERT_EQ(solve(pinned, 0), 0);
                this->check(u, true, [&](i64 at) { return problem.solved(at); });
            }
        }
}

// The third wave along y needs no right side where it meets the middle one along x, so that most right sides have no
// solution. With short steps along x, it is what is left of far larger terms.
TYPED_TEST(Poisson, ReportsWavesThatResonate)
{
    using R = TypeParam;
    const Axis x{9, NN};
    for (int ends = DD; ends <= PP; ++ends)
        for (const i64 n : {8, 9, 200})
            for (const double ratio : {0.0, 1 / 0.7, 1e4 / 0.7}) {
                // Chosen so that the diagonal at i = 4 becomes 2 minus the factor of y's mode 3.
                // For DD and n = 9 that factor is 2 - 2 * cos(pi / 3) = 1, and the system with 1
                // on the diagonal and -1 beside it is singular.
                const double q = -ratio * x.mode(x.n / 2) - Axis{n, ends}.mode(3);
                this->f = random_values<R>((x.n + 1) * (n + 1));
                this->first.clear();
                // The brackets form q plus the x term first, so that the large terms cancel before
                // the 2 is added and loses digits to them.
                for (i64 i = 0; i <= x.n; ++i) this->first.push_back(R(2 + (q + ratio * x.mode(i))));
                auto g = this->record();
                g.nx = x.n;
                g.ny = n;
                // A pin is meant for the free constant and must not hide a resonance in another
                // mode.
                g.zero_mode_pin = 1;
                // Null will do for the second place, because NN has a single transform.
                x.describe(g.param_int + VOK_PDEPL_FIRST, nullptr);
                Passes<R>::solve_2d[ends](&g);
                EXPECT_LT(g.status, 0) << end_names[ends] << ' ' << n << ' ' << ratio;
            }
}

// On a sphere: longitudes along x, latitudes along y, with the poles in the grid or a part without them.
TYPED_TEST(Poisson, SolvesOnTheSphere)
{
    using R = TypeParam;
    using P = Passes<R>;
    const i64 nx = 12, ny = 9, row = nx + 1;
    for (const bool poles : {false, true})
        for (const int x : {int(DD), int(PP)})
            for (const double q : {0.0, 2.0, -1.0}) {
                // A circle around a pole closes on itself, so a grid with poles makes sense for
                // periodic longitudes alone.
                if (poles && x != PP) continue;
                SCOPED_TRACE(testing::Message() << (poles ? "poles " : "part ") << end_names[x] << ' ' << q);
                const Axis axis{nx, x};
                auto u = random_values<double>(row * (ny + 1), 3);
                this->weights.clear();
                for (i64 j = 0; j <= ny; ++j) {
                    // The sine of the angle from the pole. With poles it runs over j / 9 of pi and
                    // vanishes at both ends; without them over (j + 1) / 11, so that no weight is
                    // zero.
                    this->weights.push_back(
                        R(std::sin(M_PI * (poles ? double(j) : j + 1.0) / (poles ? double(ny) : ny + 2.0))));
                    double* const circle = &u[size_t(j * row)];
                    // A pole is a single point of the sphere, so its whole row has to hold one
                    // value.
                    if (poles && (j == 0 || j == ny)) std::fill_n(circle, row, circle[0]);
                    if (x == PP) circle[nx] = circle[0];
                }
                // Without poles the first and last latitudes are Dirichlet ends and not solved.
                const auto solved = [&](i64 at) {
                    const i64 j = at / row;
                    return axis.solved(at % row) && (poles || (j > 0 && j < ny));
                };
                this->f.assign(u.size(), R(0));
                for (i64 at = 0; at < i64(u.size()); ++at) {
                    const i64 i = at % row, j = at / row;
                    if (!solved(at)) continue;
                    const auto value = [&](i64 k, i64 l) {
                        return poles || (l > 0 && l < ny) ? u[size_t(k + l * row)] : 0.0;
                    };
                    double side;
                    // Reached with poles alone, since solved() skips these rows otherwise. The
                    // neighbours of a pole are the whole circle next to it, and their mean takes
                    // the place of single neighbours. The repeated longitude is left out so as not
                    // to count twice.
                    if (j == 0 || j == ny) {
                        double mean = 0;
                        for (i64 k = 0; k < nx; ++k) mean += u[size_t(k + (j ? ny - 1 : 1) * row)] / double(nx);
                        side = (q + 4) * u[size_t(at)] - 4 * mean;
                    } else {
                        // Rows between the poles are multiplied by their weight: the latitude
                        // terms use the weights halfway to the neighbours, q is multiplied by the
                        // weight, and the longitude term is divided by it. The pole rows aren't
                        // scaled like this.
                        const double weight = this->weights[size_t(j)],
                                     above = (weight + this->weights[size_t(j - 1)]) / 2,
                                     below = (weight + this->weights[size_t(j + 1)]) / 2;
                        side = above * (value(i, j) - value(i, j - 1)) + below * (value(i, j) - value(i, j + 1)) +
                               q * weight * value(i, j) +
                               axis.difference(i, [&](i64 k) { return value(k, j); }) / weight;
                    }
                    this->f[size_t(at)] = R(side);
                }
                this->first.clear();
                // Just the factor of the longitude mode. Unlike the plane, the shift goes into the
                // record's own fields, because it is weighted by latitude.
                for (i64 i = 0; i <= nx; ++i) this->first.push_back(R(axis.mode(i)));
                for (i64 j = 0; x == PP && j <= ny; ++j) this->f[size_t(nx + j * row)] = this->f[size_t(j * row)];
                auto g = this->record();
                g.nx = nx;
                g.ny = ny;
                // Without poles the Dirichlet latitudes fix the constant, even when q is 0.
                g.zero_mode_pin = poles && q == 0;
                g.sph_shift_d = q;
                g.sph_shift_s = float(q);
                axis.describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
                for (const Pass pass : {P::forward_2d[x], P::solve_sphere[poles], P::back_2d[x]}) pass(&g);
                ASSERT_EQ(g.status, 0);
                this->check(u, poles && q == 0, solved);
            }
}

using PoissonSteps = Poisson<float>;

// Here x is solved directly, with distances that differ, while y and z are transformed. x runs
// through all five ends with a few pairs for the others.
TEST_F(PoissonSteps, SolvesWithStepsOfAnyLength)
{
    for (const i64 edge : {0, 1})
        for (int x = DD; x <= PP; ++x)
            for (const auto& [y, z] : {std::pair<int, int>{DD, NN}, {PP, ND}, {NN, PP}, {ND, DD}, {DN, DN}})
                for (const double q : {0.0, 3.0, -1.0}) {
                    SCOPED_TRACE(std::string(end_names[x]) + end_names[y] + end_names[z] + (q ? " shifted" : "") +
                                 (edge ? " padded" : ""));
                    std::vector<float> parameters_s(40);
                    // The steps lie inside the real parameters, at the offset that the record is
                    // told under VOK_PDEPL_STEPS.
                    float* const steps = &parameters_s[10];
                    // Inverse distances of 1, 1.3, 1.6 and 1.9 in turn. The array is longer than
                    // any of the ends needs, edges included.
                    for (int i = 0; i < 20; ++i) steps[i] = 1 + 0.3f * float(i % 4);
                    const auto axis = [&](i64 n, int kind) {
                        return Axis{kind == PP && edge ? n - 1 : n, kind, kind == NN ? 0 : edge};
                    };
                    Problem problem{{axis(9, x), axis(8, y), axis(14, z)}, q};
                    problem.axes[0].steps = steps;
                    const auto u = problem.fill(f);
                    first.clear();
                    second.clear();
                    // `first` belongs to z here and `second` to y. Neither contains the 2 or the
                    // shift: the diagonal along x depends on the steps, and q is handed over in
                    // param_s.
                    for (i64 k = 0; k <= problem.axes[2].n; ++k) first.push_back(float(problem.axes[2].mode(k)));
                    for (i64 j = 0; j <= problem.axes[1].n; ++j) second.push_back(float(problem.axes[1].mode(j)));
                    // With a shift the right side is given with the opposite sign and
                    // VOK_PDEPL_NEGATE says so. The solution stays the same, so both settings of
                    // the flag are covered.
                    if (q)
                        for (float& value : f) value = -value;
                    auto g = record();
                    g.param_s = parameters_s.data();
                    g.param_s[3] = float(q);
                    g.param_int[VOK_PDEPL_STEPS] = 10;
                    g.param_int[VOK_PDEPL_NEGATE] = q != 0;
                    g.nx = problem.axes[0].n;
                    g.ny = problem.axes[1].n;
                    g.nz = problem.axes[2].n;
                    g.edge_pad = edge;
                    g.zero_mode_pin = problem.singular();
                    problem.axes[2].describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
                    problem.axes[1].describe(g.param_int + VOK_PDEPL_SECOND, g.param_int + VOK_PDEPL_SECOND_EVEN);
                    using P = Passes<float>;
                    // The transforms nest around the solve, so z, transformed last, is the first
                    // to be transformed back.
                    for (const Pass pass :
                         {P::forward_y[y], forward_z[z], solve_nonuniform[x], back_z[z], P::back_y[y]})
                        pass(&g);
                    ASSERT_EQ(g.status, 0);
                    check(u, problem.singular(), [&](i64 at) { return problem.solved(at); });
                }
}

// The right side is that of a bump in the middle. The line of the zero mode must come out as that bump, not with
// a constant that the rounding errors of its largest coefficients have chosen.
TEST_F(PoissonSteps, PinsTheZeroModeWhateverTheSteps)
{
    for (const int ends : {NN, PP})
        for (const i64 n : {10, 100, 1000})
            for (const double ratio : {1.7, 30.0, 1 / 30.0}) {
                SCOPED_TRACE(testing::Message() << end_names[ends] << ' ' << n << ' ' << ratio);
                std::vector<float> steps(4);
                // A geometric series from 1 towards `ratio`, behind four unused places. Towards 30
                // the inverse distances grow, towards 1/30 they shrink, so the largest
                // coefficients lie at either end of the line.
                for (i64 i = 0; i < n; ++i) steps.push_back(float(std::pow(ratio, double(i) / double(n))));
                // Taken after the last push_back, which may have moved the vector.
                const Axis axis{n, ends, 0, &steps[4]};
                // Zero at both ends and 2 in the middle: for n = 10, i = 5 gives 1 - cos(pi).
                const auto bump = [n = double(n)](i64 i) { return 1 - std::cos(2 * M_PI * double(i) / n); };
                std::vector<double> u;
                f.clear();
                for (i64 i = 0; i <= n; ++i) {
                    u.push_back(bump(i));
                    f.push_back(float(axis.difference(i, bump) / (axis.neumann(i) ? 2 : 1)));
                }
                // A single line with both factors 0, which is the zero mode itself, so no
                // transforms are needed.
                first = second = {0};
                auto g = record();
                g.param_s = steps.data();
                g.param_int[VOK_PDEPL_STEPS] = 4;
                g.nx = n;
                g.zero_mode_pin = 1;
                solve_nonuniform[ends](&g);
                ASSERT_EQ(g.status, 0);
                // The pin sets the last unknown to exactly 0: place n for NN, n - 1 for PP. The
                // bump isn't 0 at n - 1, which is why the check below allows for a constant.
                EXPECT_EQ(f[size_t(axis.last())], 0);
                check(u, true, [&](i64 i) { return axis.solved(i); });
                // f holds the solution by now and serves as the next right side. It isn't
                // balanced, so without a pin it must be reported.
                f[1] += 0.1f;
                g.zero_mode_pin = 0;
                solve_nonuniform[ends](&g);
                EXPECT_LT(g.status, 0);
            }
}

// A whole sphere without shift is pinned anyway, and never reported.
TYPED_TEST(Poisson, PinsTheZeroModeOnTheSphere)
{
    using R = TypeParam;
    for (const i64 ny : {2, 9, 50, 333, 1000})
        for (const i64 pin : {0, 1}) {
            this->weights.clear();
            for (i64 j = 0; j <= ny; ++j) this->weights.push_back(R(std::sin(M_PI * double(j) / double(ny))));
            // Random values aren't balanced, so a solve that treated this like the plane would
            // report them when pin is 0.
            this->f = random_values<R>(2 * (ny + 1));
            auto g = this->record();
            g.nx = 1;
            g.ny = ny;
            g.zero_mode_pin = pin;
            Passes<R>::solve_sphere[1](&g);
            EXPECT_EQ(g.status, 0);
            EXPECT_EQ(this->f.back(), 0) << ny;
        }
}

// All other lines come out with the same bits, whatever one of them holds.
TYPED_TEST(Poisson, EachLineStandsByItself)
{
    using R = TypeParam;
    using P = Passes<R>;
    const i64 n = 18, row = n + 1;
    const auto given = random_values<R>(row * row);
    for (const i32 narrow : {0, 1})
        for (int ends = DD; ends <= PP; ++ends)
            for (const Pass pass : {P::forward_x[ends], P::back_x[ends], P::forward_y[ends], P::back_y[ends]})
                for (const R hostile : {R(1e30), nan_value<R>()}) {
                    vok_core_test_use_narrow_vectors(narrow);
                    const auto result_with = [&](R value) {
                        this->f = given;
                        this->f[size_t(row + 1)] = value;
                        auto g = this->record();
                        g.nx = g.ny = n;
                        Axis{n, ends}.describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
                        Axis{n, ends}.describe(g.param_int + VOK_PDEPL_SECOND, g.param_int + VOK_PDEPL_SECOND_EVEN);
                        pass(&g);
                        EXPECT_EQ(g.status, 0);
                        const bool along_x = pass == P::forward_x[ends] || pass == P::back_x[ends];
                        // Clears the line that held the value, where a difference is expected.
                        // Along x it is a row of neighbouring places, along y one place in each
                        // row.
                        for (i64 k = 0; k <= n; ++k) this->f[size_t(along_x ? row + k : k * row + 1)] = 0;
                        return this->f;
                    };
                    // Compared for equality without a tolerance. A NaN that had spread would fail
                    // as well, because it isn't equal to itself.
                    ASSERT_TRUE(result_with(hostile) == result_with(0)) << end_names[ends] << ' ' << hostile;
                }
}

using PoissonCore = Poisson<double>;

// The values don't matter here, just which handle and which parts of the parameters reach the
// core. `reals` lends its addresses, so each expected pointer can be told from the others.
TEST_F(PoissonCore, PassesHandTheRecordsParametersToTheCore)
{
    using P = Passes<double>;
    f.assign(25, 1);
    double reals[10];
    auto g = record();
    g.nx = g.ny = 4;
    g.param_d = reals;
    g.tt_handle_2d = &reals[0];
    g.tt_handle_3d_a = &reals[1];
    g.tt_handle_3d_b = &reals[2];
    i64* const p = g.param_int;
    Axis{4, PP}.describe(p + 40, p + 80);
    Axis{4, PP}.describe(p + 60, p + 100);
    // Offsets into the real parameters, counted from 1: the 4 is expected as reals + 3, the 5 as
    // reals + 4.
    p[19] = 4;
    p[25] = 5;
    p[21] = 6;
    p[27] = 7;
    std::vector<CoreCall> calls;
    core_calls = &calls;
    for (const Pass pass : {P::forward_2d[PP], P::forward_x[PP], P::forward_y[PP]}) pass(&g);
    // From here on the core's calls go unrecorded again, before `calls` is compared and destroyed.
    core_calls = nullptr;
    // Each pass makes two calls, the cosine transform from the even place before the sine
    // transform, and each pass uses a handle of its own.
    EXPECT_TRUE((calls == std::vector<CoreCall>{{reals, p + 80, reals + 4},
                                                {reals, p + 40, reals + 3},
                                                {reals + 1, p + 80, reals + 4},
                                                {reals + 1, p + 40, reals + 3},
                                                {reals + 2, p + 100, reals + 6},
                                                {reals + 2, p + 60, reals + 5}}));
}

TEST(PoissonMemory, IsAskedForOneThread)
{
    // Starting values that aren't expected, so a function that wrote nothing would fail.
    i64 threads = 9, more = 9;
    vok_pdepl_pl_get_max_thread(&threads, &more);
    EXPECT_EQ(threads, 1);
    EXPECT_EQ(more, 0);
}

// Overloaded by precision, so the typed test below needs no branch. The handle and the real
// parameters are null: length and kind suffice for a single line.
void trig(bool forward, std::vector<float>& f, const i64* parameters, i64* status)
{
    (forward ? vok_pdett_s_forward_trig_transform : vok_pdett_s_backward_trig_transform)(f.data(), nullptr, parameters,
                                                                                         nullptr, status);
}
void trig(bool forward, std::vector<double>& f, const i64* parameters, i64* status)
{
    (forward ? vok_pdett_d_forward_trig_transform : vok_pdett_d_backward_trig_transform)(f.data(), nullptr, parameters,
                                                                                         nullptr, status);
}

TYPED_TEST(Poisson, SingleLinesAreSumsOfSinesOrCosines)
{
    using R = TypeParam;
    for (const i64 n : {1, 2, 9, 16, 37, 74})
        for (const i64 kind : {VOK_TRIG_SINE, VOK_TRIG_COSINE, VOK_TRIG_STAGGERED}) {
            // The places that take part: 1 to n - 1 for sines, 0 to n for cosines, 0 to n - 1 for
            // staggered ones. With n = 1 a sine has none.
            const i64 parameters[] = {n, kind}, first = kind == VOK_TRIG_SINE,
                      last = kind == VOK_TRIG_COSINE ? n : n - 1;
            const auto f = random_values<R>(n + 1);
            // `expected` starts as a copy, so the places outside first to last must come back
            // untouched.
            auto expected = f, values = f;
            for (i64 k = first; k <= last; ++k) {
                double sum = 0;
                for (i64 j = first; j <= last; ++j) {
                    // Both ends of a cosine line count half. For n = 2 and k = 1 the sum is f[0] /
                    // 2 + 0 - f[2] / 2.
                    const double angle = M_PI * double(k) / double(n),
                                 half = kind == VOK_TRIG_COSINE && (j == 0 || j == n) ? 0.5 : 1;
                    sum += f[size_t(j)] * half *
                           (kind == VOK_TRIG_SINE
                                ? std::sin(angle * double(j))
                                : std::cos(angle * (double(j) + (kind == VOK_TRIG_STAGGERED ? 0.5 : 0))));
                }
                expected[size_t(k)] = R(sum);
            }
            // Not 0, so that success has to be written.
            i64 status = -1;
            trig(false, values, parameters, &status);
            EXPECT_EQ(status, 0);
            expect_near(values, expected, tolerance<R>(4 * n));
            // Forward undoes backward including the scale, so the given values must return without
            // a factor.
            trig(true, values, parameters, &status);
            expect_near(values, f, tolerance<R>(4 * n));
        }
    std::vector<R> f(4);
    const i64 unknown[] = {3, 9};
    i64 status = 0;
    trig(true, f, unknown, &status);
    EXPECT_NE(status, 0);
}

TYPED_TEST(Poisson, FailedLinesShowInTheStatus)
{
    using R = TypeParam;
    // Three rows with Dirichlet ends leave one unknown in each column, whose equation is first[i]
    // * u = 1: solvable with 3, not with 0.
    this->f.assign(21 * 3, R(1));
    this->first.assign(21, R(3));
    this->first[2] = this->first[20] = 0;  // -u[0] - u[2] = 1 has no solution in the middle row
    auto g = this->record();
    g.nx = 20;
    g.ny = 2;
    // A positive status left from before must neither stop the pass nor survive it.
    g.status = 5;
    Passes<R>::solve_2d[DD](&g);
    EXPECT_EQ(g.status, -2);
    const auto before = this->f;
    // A negative status stops the next pass: it stays as it is and f isn't touched. That is why
    // the other tests can look at the status once, after the last pass.
    Passes<R>::solve_2d[DD](&g);
    EXPECT_EQ(g.status, -2);
    EXPECT_EQ(this->f, before);

    // Starts each check from 0, because a negative status left by the one before would stop the
    // pass.
    const auto status_of = [&](Pass pass) {
        g.status = 0;
        pass(&g);
        return g.status;
    };
    // record() has left the parameters at zero, so no transform is described yet.
    EXPECT_LT(status_of(Passes<R>::forward_2d[DD]), 0) << "no kind of transform";
    Axis{20, PP}.describe(g.param_int + VOK_PDEPL_FIRST, g.param_int + VOK_PDEPL_FIRST_EVEN);
    EXPECT_EQ(status_of(Passes<R>::forward_2d[PP]), 0);
    g.param_int[VOK_PDEPL_FIRST] = 100;
    EXPECT_LT(status_of(Passes<R>::forward_2d[DD]), 0) << "a transform longer than the line";
    // Puts back the length that fitted, so that the odd nx is the one thing wrong.
    g.param_int[VOK_PDEPL_FIRST] = 10;
    g.nx = 19;
    EXPECT_LT(status_of(Passes<R>::forward_2d[PP]), 0) << "odd period";
    // From now on allocations fail, until TearDown lifts it. The solve has to answer with a status
    // and not with an exception or a crash.
    vok_core_test_fail_allocations_after(0);
    EXPECT_LT(status_of(Passes<R>::solve_2d[NN]), 0) << "no memory";
}

}  // namespace
}  // namespace vok::test
