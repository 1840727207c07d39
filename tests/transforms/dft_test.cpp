// Fourier transforms against sums over all points, and the layer's side of the descriptor.
#include <vok/transforms.h>

#include <malloc.h>

#include <limits>
#include <memory>
#include <numeric>
#include <thread>

#include "core/testing.h"
#include "layer/transforms/dft_memory.hpp"
#include "support.hpp"

namespace vok::test {
namespace {

using Lengths = std::vector<i64>;

// The lengths multiplied, so {8, 4, 16} gives 512 and an empty list gives 1.
i64 points_of(const Lengths& lengths)
{
    // The type of the start value is the type of the running product. A plain 1 would make it an
    // int and cut off large products.
    return std::accumulate(lengths.begin(), lengths.end(), i64(1), std::multiplies<>());
}

// Lets a unique_ptr own a descriptor. The nodes are reached through the descriptor, so a node
// pointer taken from it is good only while the Descriptor lives.
struct Free {
    void operator()(vok_dft_descriptor* descriptor) const { vok_dft_free_descriptor(descriptor); }
};
using Descriptor = std::unique_ptr<vok_dft_descriptor, Free>;

// Makes a descriptor that isn't committed yet. Callers first set strides, batch and scales, then
// commit its node, because computing without a commit is refused. The first length is that of the
// dimension whose values lie closest together.
Descriptor create(const Lengths& lengths, bool real, i32 placement)
{
    return Descriptor(
        vok_dft_create_descriptor(i32(lengths.size()), lengths.data(), real, placement, vok_dft_bless_node_thr));
}

// The routines of one precision under one name.
template <class R> struct Routines;
// Pastes the letters of a precision into the C names and lets the pointer types choose among them.
// Complex pointers mean complex transforms, a real and a complex one the transforms between the
// two, and real pointers alone the packed form. The mixed overloads compare addresses: the same
// array twice goes to the routine for one array, anything else to the one for two. The sweeps are
// fixed to 4 times 3 points, and the second takes the node itself where there is no plan yet.
#define ROUTINES(R, C, real, complex, forward_mixed, backward_mixed)                                                  \
    template <> struct Routines<R> {                                                                                  \
        static i32 commit(vok_dft_node* node, bool from_real)                                                         \
        {                                                                                                             \
            return from_real ? vok_dft_commit_node_##real##_r2c_md_omp(node)                                          \
                             : vok_dft_commit_node_##real##_c2c_md_omp(node);                                         \
        }                                                                                                             \
        static i32 forward(const Descriptor& d, C* x)                                                                 \
        {                                                                                                             \
            return vok_dft_compute_forward_##complex##_par(d.get(), x, nullptr);                                      \
        }                                                                                                             \
        static i32 forward(const Descriptor& d, C* x, C* y)                                                           \
        {                                                                                                             \
            return vok_dft_compute_forward_##complex##_out_par(d.get(), x, y, nullptr);                               \
        }                                                                                                             \
        static i32 backward(const Descriptor& d, C* x)                                                                \
        {                                                                                                             \
            return vok_dft_compute_backward_##complex##_par(d.get(), x, nullptr);                                     \
        }                                                                                                             \
        static i32 backward(const Descriptor& d, C* x, C* y)                                                          \
        {                                                                                                             \
            return vok_dft_compute_backward_##complex##_out_par(d.get(), x, y, nullptr);                              \
        }                                                                                                             \
        static i32 forward(const Descriptor& d, R* x, C* y)                                                           \
        {                                                                                                             \
            if (static_cast<void*>(x) == y)                                                                           \
                return vok_dft_compute_forward_##forward_mixed##_par(d.get(), x, nullptr, nullptr);                   \
            return vok_dft_compute_forward_##forward_mixed##_out_par(d.get(), x, y, nullptr);                         \
        }                                                                                                             \
        static i32 backward(const Descriptor& d, C* x, R* y)                                                          \
        {                                                                                                             \
            if (static_cast<void*>(x) == y)                                                                           \
                return vok_dft_compute_backward_##backward_mixed##_par(d.get(), x, nullptr, nullptr);                 \
            return vok_dft_compute_backward_##backward_mixed##_out_par(d.get(), x, y, nullptr);                       \
        }                                                                                                             \
        static i32 commit_line(vok_dft_node* node) { return vok_dft_commit_node_##real##_r2c_1d_omp(node); }          \
        static i32 forward(const Descriptor& d, R* x)                                                                 \
        {                                                                                                             \
            return vok_dft_compute_forward_##real##_par(d.get(), x, nullptr);                                         \
        }                                                                                                             \
        static i32 forward(const Descriptor& d, R* x, R* y)                                                           \
        {                                                                                                             \
            return vok_dft_compute_forward_##real##_out_par(d.get(), x, y, nullptr);                                  \
        }                                                                                                             \
        static i32 backward(const Descriptor& d, R* x, R* y)                                                          \
        {                                                                                                             \
            return vok_dft_compute_backward_##real##_out_par(d.get(), x, y, nullptr);                                 \
        }                                                                                                             \
        static i32 backward(const Descriptor& d, R* x)                                                                \
        {                                                                                                             \
            return vok_dft_compute_backward_##real##_par(d.get(), x, nullptr);                                        \
        }                                                                                                             \
        static i32 forward_2d(C* x, C* y, vok_dft_node* node) { return vok_dft_##complex##1d_via_2d_f(x, y, node); }  \
        static i32 backward_2d(C* x, C* y, vok_dft_node* node) { return vok_dft_##complex##1d_via_2d_b(x, y, node); } \
        static i32 first_sweep(C* x, vok_dft_node* top)                                                               \
        {                                                                                                             \
            return vok_dft_x##complex##_4step_1_2(top, 4, 3, x, nullptr, nullptr, 3, nullptr, top->four_step, 0, 1);  \
        }                                                                                                             \
        static i32 second_sweep(C* x, vok_dft_node* node)                                                             \
        {                                                                                                             \
            vok_dft_node* const second = node->four_step ? node->four_step->second_node : node;                       \
            return vok_dft_x##complex##_4step_3(x, 4, 3, 3, second->forward_##complex, 4, second, nullptr, 1);        \
        }                                                                                                             \
    };
// With these letters, forward from float* to another array of complex values becomes
// vok_dft_compute_forward_sc_out_par, and forward on a single complex array
// vok_dft_compute_forward_c_par.
ROUTINES(float, vok_complex8, s, c, sc, cs)
ROUTINES(double, vok_complex16, d, z, dz, zd)

template <class R> class Dft : public testing::Test {
protected:
    using C = std::complex<R>;

    // A failed ASSERT leaves a test at once and skips the resets further down in it. Both settings
    // outlive the test that made them, so they are put back here, or the next test would start
    // with them.
    void TearDown() override
    {
        // -1 lifts the limit, while 0 and up is the number of allocations that still succeed.
        vok_core_test_fail_allocations_after(-1);
        vok_core_test_use_narrow_vectors(0);
    }

    // One dimension after the other, each value a sum over its line.
    static std::vector<C> expected(const Lengths& lengths, const std::vector<C>& x)
    {
        // The sums are made in double for float as well, so that the reference adds next to
        // nothing to the error that float tests measure.
        std::vector<std::complex<double>> values(x.begin(), x.end());
        // The distance between neighbours along the current dimension: 1, 8 and 32 for lengths {8,
        // 4, 16}.
        i64 stride = 1;
        for (const i64 n : lengths) {
            // Each new value needs the whole old line, so the sums read a copy while the results
            // replace the originals.
            const auto before = values;
            std::vector<std::complex<double>> roots;
            // The negative angle makes this the forward direction, without any scale.
            for (i64 j = 0; j < n; ++j) roots.push_back(std::polar(1.0, -2 * M_PI * double(j) / double(n)));
            for (i64 at = 0; at < i64(values.size()); ++at) {
                // The place of this value within its line. With lengths {8, 4, 16} and stride 8,
                // value 21 has k = 21 / 8 % 4 = 2, and its line consists of the values 5, 13, 21
                // and 29.
                const i64 k = at / stride % n;
                std::complex<double> sum = 0;
                // (j - k) * stride steps from the value to the j-th of its line. The roots repeat
                // after n, so j * k % n finds the right one in a table of n: for n = 4 and j = k =
                // 3 it is root 1.
                for (i64 j = 0; j < n; ++j) sum += before[size_t(at + (j - k) * stride)] * roots[size_t(j * k % n)];
                values[size_t(at)] = sum;
            }
            // The next dimension's neighbours lie a whole line of this one apart.
            stride *= n;
        }
        // Rounds to the tested precision only once, at the very end.
        return {values.begin(), values.end()};
    }
    static i64 points(const Lengths& lengths) { return points_of(lengths); }
    // An absolute bound that grows with the root of the number of points. For 1000 points it is
    // about 3.8e-4 in float and 7e-13 in double. It suits values around 1 and their unscaled
    // spectra; larger input would need a larger bound.
    static R near(const Lengths& lengths)
    {
        return 100 * std::numeric_limits<R>::epsilon() * std::sqrt(R(points(lengths)));
    }
};
using RealTypes = testing::Types<float, double>;
TYPED_TEST_SUITE(Dft, RealTypes);

// Primes on both sides of what has its own step, dimensions of length 1 at each place, and a size for several threads.
const Lengths shapes[] = {{1},    {2},      {15},    {64},       {49},     {31},          {37},
                          {101},  {1000},   {2310},  {8, 4, 16}, {37, 10}, {12, 9, 5, 2}, {300, 210},
                          {1, 1}, {256, 1}, {1, 21}, {1, 1, 64}, {1, 700}, {6, 1, 3},     {1, 16, 1, 16}};

// Checks the forward direction against the sums, then goes back and expects the input again, for
// each shape with several thread counts, in one array and in two.
TYPED_TEST(Dft, ComplexAgreesWithSumsAndComesBack)
{
    using R = TypeParam;
    using C = std::complex<R>;
    for (const Lengths& lengths : shapes) {
        const i64 n = this->points(lengths);
        const auto x = random_values<C>(n);
        // The sums take time in proportion to the points times the lengths, so they are made once
        // per shape and serve all thread counts and placements.
        const auto spectrum = this->expected(lengths, x);
        for (const i32 threads : thread_counts)
            for (const i32 placement : {VOK_DFT_IN_PLACE, VOK_DFT_OUT_OF_PLACE}) {
                SCOPED_TRACE(testing::Message() << testing::PrintToString(lengths) << ' ' << threads);
                const ThreadCap cap(threads);
                const auto descriptor = create(lengths, false, placement);
                // Neither direction scales by itself, so a round trip over 64 points would return
                // 64 times the input. The commit carries the scales into the nodes, so they have
                // to be set before it.
                descriptor->node->user_backward_scale = 1 / double(n);
                ASSERT_EQ(Routines<R>::commit(descriptor->node, false), 0);
                auto y = x, back = x;
                if (placement == VOK_DFT_IN_PLACE) {
                    ASSERT_EQ(Routines<R>::forward(descriptor, y.data()), 0);
                    expect_near(y, spectrum, this->near(lengths));
                    // The backward transform works on a copy, and y still shows the spectrum.
                    back = y;
                    ASSERT_EQ(Routines<R>::backward(descriptor, back.data()), 0);
                } else {
                    // A NaN fails each comparison, so a point that the transform forgets to write
                    // can't pass by chance.
                    y.assign(y.size(), nan_value<C>());
                    ASSERT_EQ(Routines<R>::forward(descriptor, back.data(), y.data()), 0);
                    expect_near(y, spectrum, this->near(lengths));
                    // Here back was the input. With two arrays the input must stay as it was, to
                    // the bit.
                    ASSERT_EQ(back, x);
                    ASSERT_EQ(Routines<R>::backward(descriptor, y.data(), back.data()), 0);
                }
                expect_near(back, x, this->near(lengths));
            }
    }
}

// The spectrum of real values repeats itself as conjugates, so only n0 / 2 + 1 points of each line
// along the first dimension are kept. The test first uses two arrays, then one in which the rows
// are padded to hold their spectra.
TYPED_TEST(Dft, RealKeepsHalfTheSpectrum)
{
    using R = TypeParam;
    using C = std::complex<R>;
    for (const Lengths& lengths : shapes) {
        // For {8, 4, 16}: n = 512, half = 5 and lines = 64, so 320 of the 512 points are kept. For
        // {37, 10}, half is 19.
        const i64 n = this->points(lengths), n0 = lengths[0], half = n0 / 2 + 1, lines = n / n0;
        const auto x = random_values<R>(n);
        // The reference treats the values as complex and computes all points; the loop below then
        // drops the second part of each line.
        const auto whole = this->expected(lengths, std::vector<C>(x.begin(), x.end()));
        std::vector<C> spectrum;
        for (i64 line = 0; line < lines; ++line)
            spectrum.insert(spectrum.end(), whole.begin() + line * n0, whole.begin() + line * n0 + half);

        for (const i32 threads : thread_counts) {
            SCOPED_TRACE(testing::Message() << testing::PrintToString(lengths) << ' ' << threads);
            const ThreadCap cap(threads);
            auto descriptor = create(lengths, true, VOK_DFT_OUT_OF_PLACE);
            descriptor->node->user_backward_scale = 1 / double(n);
            ASSERT_EQ(Routines<R>::commit(descriptor->node, true), 0);
            std::vector<C> y(spectrum.size(), nan_value<C>());
            auto back = x;
            ASSERT_EQ(Routines<R>::forward(descriptor, back.data(), y.data()), 0);
            expect_near(y, spectrum, this->near(lengths));
            // back still holds the input of the forward call. Wiping it makes sure that the
            // comparison sees what the backward call wrote.
            back.assign(back.size(), nan_value<R>());
            // For the check that the way back leaves its input alone, in more than one dimension
            // too, where an algorithm might like to use it as scratch space.
            const auto kept = y;
            ASSERT_EQ(Routines<R>::backward(descriptor, y.data(), back.data()), 0);
            expect_near(back, x, this->near(lengths));
            ASSERT_EQ(y, kept);

            // The assignment frees the first descriptor. Placement is chosen at creation, since it
            // also decides how far apart the rows lie by default.
            descriptor = create(lengths, true, VOK_DFT_IN_PLACE);
            descriptor->node->user_backward_scale = 1 / double(n);
            ASSERT_EQ(Routines<R>::commit(descriptor->node, true), 0);
            // The same memory seen as reals. A row takes 2 * half of them: 10 for n0 = 8, of which
            // 2 are padding, and 16 for n0 = 15, of which 1 is.
            R* const values = reinterpret_cast<R*>(y.data());
            // The padding keeps what the earlier spectrum left there, so a transform that read it
            // would give wrong results.
            for (i64 line = 0; line < lines; ++line) std::copy_n(&x[size_t(line * n0)], n0, values + line * 2 * half);
            ASSERT_EQ(Routines<R>::forward(descriptor, values, y.data()), 0);
            expect_near(y, spectrum, this->near(lengths));
            ASSERT_EQ(Routines<R>::backward(descriptor, y.data(), values), 0);
            // Takes the values out from between the padding, which has no defined content after
            // the way back.
            for (i64 line = 0; line < lines; ++line)
                std::copy_n(values + line * 2 * half, n0, &back[size_t(line * n0)]);
            expect_near(back, x, this->near(lengths));
        }
    }
}

// A line of n reals becomes n reals: the real part of point 0, then real and imaginary part of
// each further point in turn. The parts that are zero for real input are left out, so the spectrum
// fits into the room of the values.
TYPED_TEST(Dft, PackedRealsAndBatchesOfLines)
{
    using R = TypeParam;
    using C = std::complex<R>;
    const ThreadCap cap(3);
    // Pairs of length and number of lines: odd and even lengths, lengths 1 and 2 where little or
    // nothing is left to pack, single lines, and one batch with far more lines than the others.
    for (const auto& [n, count] : {std::pair<i64, i64>{1, 11},
                                   {2, 11},
                                   {9, 11},
                                   {7, 40},
                                   {12, 40},
                                   {16, 5000},
                                   {5, 1},
                                   {12, 1},
                                   {66, 1},
                                   {75, 1}}) {
        const auto descriptor = create({n}, true, VOK_DFT_IN_PLACE);
        // The number of lines, then the distance from one to the next in the input and in the
        // output. The lines lie back to back.
        descriptor->batch = {count, n, n};
        descriptor->node->user_backward_scale = 1 / double(n);
        ASSERT_EQ(Routines<R>::commit_line(descriptor->node), 0);
        auto x = random_values<R>(n * count);
        std::vector<R> y(x.size(), nan_value<R>()), packed;
        for (i64 line = 0; line < count; ++line) {
            const auto first = x.begin() + line * n;
            const auto spectrum = this->expected({n}, std::vector<C>(first, first + n));
            // For n = 4 the packed line is r0, r1, i1, r2. k = 1 is odd and takes the real part of
            // point 2 / 2 = 1, k = 2 the imaginary part of point 1, and k = 3 the real part of
            // point 4 / 2 = 2. An odd n ends with an imaginary part.
            packed.push_back(spectrum[0].real());
            for (i64 k = 1; k < n; ++k)
                packed.push_back(k % 2 ? spectrum[size_t(k + 1) / 2].real() : spectrum[size_t(k) / 2].imag());
        }
        // The descriptor was made for one array, yet two are accepted: a line has the same layout
        // either way.
        ASSERT_EQ(Routines<R>::forward(descriptor, x.data(), y.data()), 0);
        expect_near(y, packed, this->near({n}));
        std::vector<R> back(x.size(), nan_value<R>());
        ASSERT_EQ(Routines<R>::backward(descriptor, y.data(), back.data()), 0);
        expect_near(back, x, this->near({n}));
        // y goes on from here in one array, back to the values and then forward again, so the last
        // comparison covers the errors of three transforms in a row.
        ASSERT_EQ(Routines<R>::backward(descriptor, y.data()), 0);
        expect_near(y, x, this->near({n}));
        ASSERT_EQ(Routines<R>::forward(descriptor, y.data()), 0);
        expect_near(y, packed, this->near({n}));

        // The same value by value in turns.
        const auto interleaved = [n = n, count = count](const std::vector<R>& lines) {
            // Two values each of lines a, b and c go from a0 a1 b0 b1 c0 c1 to a0 b0 c0 a1 b1 c1.
            std::vector<R> result;
            for (i64 k = 0; k < n; ++k)
                for (i64 line = 0; line < count; ++line) result.push_back(lines[size_t(line * n + k)]);
            return result;
        };
        // Now the values of a line lie count apart and the lines start next to each other. Only
        // the input's side is changed, because a transform in one array takes its layout from
        // there: the result is expected in turns as well, although the output distance is still n.
        descriptor->dimension[0].in_stride = count;
        descriptor->batch.in_distance = 1;
        // Changed strides need a new commit.
        ASSERT_EQ(Routines<R>::commit_line(descriptor->node), 0);
        y = interleaved(x);
        ASSERT_EQ(Routines<R>::forward(descriptor, y.data()), 0);
        expect_near(y, interleaved(packed), this->near({n}));
        ASSERT_EQ(Routines<R>::backward(descriptor, y.data()), 0);
        expect_near(y, interleaved(x), this->near({n}));
    }
    const auto plane = create({4, 4}, true, VOK_DFT_IN_PLACE);
    ASSERT_EQ(Routines<R>::commit(plane->node, true), 0);
    std::vector<R> x(64);
    // The packed form exists for lines only. A plane of reals has to go through the overloads with
    // a complex spectrum.
    EXPECT_EQ(Routines<R>::backward(plane, x.data()), VOK_DFT_NOT_SUPPORTED);
}

// With close, blocks follow each other without a gap. With with_gaps, one unused value follows the
// end of each dimension. With interleaved, the first values of all blocks come first, then one
// unused value, then the second values, and so on.
enum class Layout { close, with_gaps, interleaved };

// Lines or blocks, one behind the other or value by value in turns, with gaps that nothing may touch.
struct Batch {
    // The first is the dimension whose values lie closest together.
    Lengths lengths;
    i64 count;
    Layout layout;

    // Along each dimension, and at the end from one block to the next.
    Lengths strides() const
    {
        const bool interleaved = layout == Layout::interleaved;
        // Lengths {4, 4} and count 3 give {1, 4, 16} for close, {1, 5, 21} for with_gaps and {4,
        // 16, 1} for interleaved. There 4 is the three blocks and the unused value.
        Lengths result{interleaved ? count + 1 : 1};
        // Each stride spans the whole dimension before it, plus one value if there are gaps. The
        // last entry is the distance between blocks.
        for (const i64 n : lengths) result.push_back(result.back() * n + (layout == Layout::with_gaps));
        // Blocks that take turns start right next to each other, so the span computed for the last
        // entry doesn't apply.
        if (interleaved) result.back() = 1;
        return result;
    }
    // Puts the blocks in their places and a 7 in each gap. Input, output and wanted result are all
    // built this way, so a transform that writes into a gap no longer matches the 7 there.
    template <class T> std::vector<T> lay_out(const std::vector<std::vector<T>>& blocks) const
    {
        std::vector<T> all;
        each_place([&](i64 block, i64 value, size_t place) {
            // The array grows as far as the furthest place used and ends there, without a gap
            // behind the last value. Reading or writing past it leaves the allocation, which
            // memory checkers can notice.
            all.resize(std::max(all.size(), place + 1), T(7));
            all[place] = blocks[size_t(block)][size_t(value)];
        });
        return all;
    }
    // Calls body with block, value and place for each value of each block. All that knows about
    // layouts goes through here, so filling and checking agree on them.
    template <class Body> void each_place(const Body& body) const
    {
        const Lengths stride = strides();
        const i64 values = points_of(lengths);
        for (i64 block = 0; block < count; ++block)
            for (i64 value = 0; value < values; ++value) {
                // Splits the value's number into an index per dimension, the first one fastest.
                // With gaps and lengths {4, 4}, value 6 of block 1 starts at 21, adds 6 % 4 * 1 =
                // 2, then 1 % 4 * 5 = 5, and lands on 28.
                i64 place = block * stride.back(), left = value;
                // The increment divides by the length of the dimension just used and only then
                // moves on, so the body and the division see the same i.
                for (size_t i = 0; i < lengths.size(); left /= lengths[i++]) place += left % lengths[i] * stride[i];
                body(block, value, size_t(place));
            }
    }
};

// Block 1 of each batch is hostile, and so are the imaginary parts that a real line's spectrum can't have.
template <class T> void expect_each_block_by_itself(const Batch& batch, const auto& spectrum_of, Real<T> tolerance)
{
    using R = Real<T>;
    using C = std::complex<R>;
    constexpr bool real = std::is_same_v<T, R>;
    const i64 n = batch.lengths[0], columns = real ? n / 2 + 1 : n;
    // The spectra have the same layout with fewer values along the first dimension if the input is
    // real. Their strides count complex values, those of the real side real ones.
    Batch spectral = batch;
    spectral.lengths[0] = columns;
    const Lengths in = batch.strides(), out = spectral.strides();
    const auto descriptor = create(batch.lengths, real, VOK_DFT_OUT_OF_PLACE);
    // Length, input stride, output stride. The descriptor gets both layouts from here, so nothing
    // depends on the defaults of its creation.
    for (size_t i = 0; i < batch.lengths.size(); ++i) descriptor->dimension[i] = {batch.lengths[i], in[i], out[i], {}};
    descriptor->batch = {batch.count, in.back(), out.back()};

    const std::vector<T> block =
        random_values<T>(std::accumulate(batch.lengths.begin(), batch.lengths.end(), i64(1), std::multiplies<>()));
    // One reference serves the whole batch, since the blocks are multiples of one block.
    const std::vector<C> whole = spectrum_of(std::vector<C>(block.begin(), block.end()));
    std::vector<C> spectrum;
    // Keeps the first columns of each row: with n = 8 and 5 columns, point 12 stays (12 % 8 = 4)
    // and point 13 goes.
    for (size_t k = 0; k < whole.size(); ++k)
        if (i64(k) % n < columns) spectrum.push_back(whole[k]);
    // Both scales differ from 1, so one that is ignored or applied twice shows up. Their product
    // is 1 / points, so the way back still returns the input.
    descriptor->node->user_forward_scale = 0.5;
    descriptor->node->user_backward_scale = 2 / double(whole.size());
    ASSERT_EQ(Routines<R>::commit(descriptor->node, real), 0);

    std::vector<std::vector<T>> blocks(size_t(batch.count), block);
    std::vector<std::vector<C>> spectra(blocks.size(), spectrum);
    for (size_t i = 0; i < blocks.size(); ++i) {
        // For three blocks the factors are 1, 2/3 and 1/3. Blocks that were swapped or computed
        // twice would therefore differ from what is wanted.
        const R factor = 1 - R(i) / R(batch.count);
        for (T& value : blocks[i]) value *= factor;
        // The transform is linear, so the spectrum has the block's factor, times the forward scale
        // of a half.
        for (C& point : spectra[i]) point *= factor / 2;
    }
    // Nothing can be said about the result of the hostile block, so its places are overwritten
    // with the wanted values in a copy of the result. The other blocks and the gaps are compared
    // as they are.
    const auto expect_all_but_block_1 = [&](const Batch& as, auto result, const auto& wanted) {
        as.each_place([&](i64 i, i64 value, size_t place) {
            if (i == 1) result[place] = wanted[1][size_t(value)];
        });
        expect_near(result, as.lay_out(wanted), tolerance);
    };
    // 1e30 still fits into a float, but its rounding errors, around 1e23, would drown a neighbour
    // that shared any sum with it. A NaN would spread through any such sum.
    for (const R hostile : {R(1e30), nan_value<R>()}) {
        auto given_blocks = blocks;
        auto given_spectra = spectra;
        if (batch.count > 1) {
            given_blocks[1][0] = hostile;
            given_spectra[1][0] = hostile;
        }
        for (auto& given : given_spectra) {
            // Only a real line has points that must be real by themselves. With more dimensions
            // the first column is complex like the others, and so these parts count.
            if (!real || batch.lengths.size() > 1) break;
            // Point 0 is the sum of real values and so is real. The way back must ignore an
            // imaginary part there, and this goes for the blocks that are checked, too.
            given[0].imag(hostile);
            // For an even n the last kept point, n / 2, is real as well. For an odd n it has a
            // true imaginary part, which must not be replaced.
            if (n % 2 == 0) given.back().imag(hostile);
        }
        auto x = batch.lay_out(given_blocks);
        // The blocks start as NaN and the gaps as 7, so a point left out and a gap written to both
        // show up.
        auto y = spectral.lay_out(std::vector(blocks.size(), std::vector(spectrum.size(), nan_value<C>())));
        ASSERT_EQ(Routines<R>::forward(descriptor, x.data(), y.data()), 0);
        expect_all_but_block_1(spectral, y, spectra);
        x = batch.lay_out(std::vector(blocks.size(), std::vector(block.size(), nan_value<T>())));
        y = spectral.lay_out(given_spectra);
        ASSERT_EQ(Routines<R>::backward(descriptor, y.data(), x.data()), 0);
        expect_all_but_block_1(batch, x, blocks);
    }
}

// Lengths for each way: side by side or alone, even or odd, with a step for each factor or a convolution of the
// line or of its rows; and small blocks.
TYPED_TEST(Dft, EachBlockOfABatchStandsByItself)
{
    using R = TypeParam;
    const ThreadCap cap(3);
    for (const Lengths& lengths : {Lengths{1}, {2},    {6},         {15},      {26},      {37},        {74},   {128},
                                   {250},      {1000}, {1024},      {1031},    {1155},    {2062},      {1184}, {4099},
                                   {4, 4},     {1, 7}, {1, 1, 600}, {5, 3, 2}, {6, 1, 8}, {16, 12, 10}}) {
        std::vector<std::complex<R>> given, spectrum;
        const auto spectrum_of = [&](const std::vector<std::complex<R>>& block) {
            // Keeps the last block and its spectrum and repeats the slow sums only for a block
            // that differs. The list starts out empty and a block has at least one value, so the
            // first call always computes.
            return block == given ? spectrum : spectrum = this->expected(lengths, given = block);
        };
        for (const bool real : {true, false})
            for (const i32 narrow : {0, 1})
                for (const i64 count : {1, 3, 37})
                    for (const Layout layout : {Layout::close, Layout::with_gaps, Layout::interleaved}) {
                        SCOPED_TRACE(testing::Message() << count << " of " << testing::PrintToString(lengths)
                                                        << (real ? " real" : " complex") << (narrow ? " narrow" : "")
                                                        << " layout " << int(layout));
                        // Set anew in each round, and reset by TearDown, so that a round never
                        // depends on the one before.
                        vok_core_test_use_narrow_vectors(narrow);
                        if (real)
                            expect_each_block_by_itself<R>({lengths, count, layout}, spectrum_of, this->near(lengths));
                        else
                            expect_each_block_by_itself<std::complex<R>>({lengths, count, layout}, spectrum_of,
                                                                         this->near(lengths));
                    }
    }
}

// The lengths that fit into the registers have code of their own, alone and side by side. These lines' values lie so
// far apart that the first cache holds none until its neighbour's turn.
TYPED_TEST(Dft, ShortLines)
{
    using R = TypeParam;
    // 17 takes the loop past 16, so both sides of that length are covered.
    for (i64 n = 1; n <= 17; ++n) {
        const Lengths lengths{n};
        const auto spectrum_of = [&](const std::vector<std::complex<R>>& line) {
            return this->expected(lengths, line);
        };
        for (const i32 narrow : {0, 1})
            for (const i64 count : {1, 2500}) {
                SCOPED_TRACE(testing::Message() << count << " of " << n << (narrow ? " narrow" : ""));
                vok_core_test_use_narrow_vectors(narrow);
                // With 2500 lines in turns, the values of a line lie 2501 apart, about 10 kB for
                // floats and 40 kB for complex doubles.
                const Batch batch{lengths, count, Layout::interleaved};
                expect_each_block_by_itself<R>(batch, spectrum_of, this->near(lengths));
                expect_each_block_by_itself<std::complex<R>>(batch, spectrum_of, this->near(lengths));
            }
    }
}

// 1, 2, 3 becomes 6, -1.5 + 0.866 i, -1.5 - 0.866 i.
TYPED_TEST(Dft, WhatCanBeExactIs)
{
    using R = TypeParam;
    for (const i64 n : {3, 6}) {
        std::vector<std::complex<R>> x;
        while (i64(x.size()) < n) x.emplace_back(R(x.size() + 1));
        const auto descriptor = create({n}, false, VOK_DFT_IN_PLACE);
        ASSERT_EQ(Routines<R>::commit(descriptor->node, false), 0);
        ASSERT_EQ(Routines<R>::forward(descriptor, x.data()), 0);
        // For the input 1 to n, every point but the first has the real part -n / 2: -1.5 for n = 3
        // and -3 for n = 6. The comparison allows no tolerance.
        for (i64 k = 1; k < n; ++k) EXPECT_EQ(x[size_t(k)].real(), R(n) / -2) << k << " of " << n;
    }
}

// No cache holds lines of values that lie so far apart until their neighbours' turn.
TYPED_TEST(Dft, FarLinesAreTransformedLikeNearOnes)
{
    using R = TypeParam;
    using C = std::complex<R>;
    // A single thread has to cope with all lines, so none of the work is hidden by shares that are
    // small enough by themselves.
    const ThreadCap cap(1);
    const i64 n = 20, lines = 150;
    const auto given = random_values<R>(n * lines);
    // The vector that comes in is empty and only tells the type. Value j of line l goes to j *
    // apart + l, the batch is transformed there and back, and the spectra are returned close
    // together so that calls with different distances can be compared.
    const auto transform = [&]<class T>(std::vector<T> x, i64 apart) {
        constexpr bool real = std::is_same_v<T, R>;
        const auto descriptor = create({n}, real, VOK_DFT_OUT_OF_PLACE);
        descriptor->dimension[0] = {n, apart, apart, {}};
        descriptor->batch = {lines, 1, 1};
        descriptor->node->user_backward_scale = 1 / double(n);
        EXPECT_EQ(Routines<R>::commit(descriptor->node, real), 0);
        // For 1 << 16 that is 20 * 65536 values, of which 150 in each 65536 are used. The rest is
        // 0 and has to stay so, as the whole array is compared below.
        x.resize(size_t(n * apart));
        for (i64 i = 0; i < n * lines; ++i) x[size_t(i / lines * apart + i % lines)] = given[size_t(i)];
        std::vector<T> back(x.size());
        std::vector<C> y(x.size()), spectra;
        EXPECT_EQ(Routines<R>::forward(descriptor, x.data(), y.data()), 0);
        EXPECT_EQ(Routines<R>::backward(descriptor, y.data(), back.data()), 0);
        expect_near(back, x, this->near({n}));
        for (i64 i = 0; i < n * lines; ++i) spectra.push_back(y[size_t(i / lines * apart + i % lines)]);
        return spectra;
    };
    // With a distance of 150, as many as there are lines, the values lie without gaps. This is the
    // near case that the far one has to match.
    expect_near(transform(std::vector<R>(), 1 << 16), transform(std::vector<R>(), lines), this->near({n}));
    expect_near(transform(std::vector<C>(), 1 << 16), transform(std::vector<C>(), lines), this->near({n}));
}

// Rows that are replaced have room for their spectra, and so lie further apart than others.
TYPED_TEST(Dft, RealBatchesInPlace)
{
    using R = TypeParam;
    using C = std::complex<R>;
    const i64 count = 9;
    for (const Lengths& lengths : {Lengths{16}, {6, 5}, {5, 4, 3}}) {
        SCOPED_TRACE(testing::PrintToString(lengths));
        // The reals that a row takes when its spectrum replaces it: 18 for n = 16, 8 for n = 6 and
        // 6 for n = 5. {5, 4, 3} has 12 rows per block and so 108 in all.
        const i64 n = lengths[0], rows = this->points(lengths) / n * count, room = 2 * (n / 2 + 1);
        const auto one = create(lengths, true, VOK_DFT_IN_PLACE), two = create(lengths, true, VOK_DFT_OUT_OF_PLACE);
        // Only the number of blocks is set. The distances come from the creation and differ: close
        // rows of n for two arrays, rows of room for one.
        for (const auto& descriptor : {one.get(), two.get()}) {
            descriptor->batch.count = count;
            descriptor->node->user_backward_scale = 1 / double(this->points(lengths));
            ASSERT_EQ(Routines<R>::commit(descriptor->node, true), 0);
        }
        auto x = random_values<R>(rows * n);
        std::vector<C> spectra(size_t(rows * room / 2)), y(spectra.size());
        R* const values = reinterpret_cast<R*>(y.data());
        // Spreads the close rows out to where the descriptor for one array expects them.
        for (i64 row = 0; row < rows; ++row) std::copy_n(&x[size_t(row * n)], n, values + row * room);
        ASSERT_EQ(Routines<R>::forward(two, x.data(), spectra.data()), 0);
        ASSERT_EQ(Routines<R>::forward(one, values, y.data()), 0);
        expect_near(y, spectra, this->near(lengths));
        ASSERT_EQ(Routines<R>::backward(one, y.data(), values), 0);
        // Compares the values and skips the padding, which may hold anything now.
        for (i64 row = 0; row < rows; ++row)
            for (i64 k = 0; k < n; ++k)
                ASSERT_NEAR(values[row * room + k], x[size_t(row * n + k)], this->near(lengths));
    }
}

// Too long for sums over all points: a few waves, whose spectrum is known. The threads share each line.
TYPED_TEST(Dft, LongLinesKeepTheirWaves)
{
    using R = TypeParam;
    using C = std::complex<R>;
    for (const i64 n : {3 << 16, 2 * 65537, 81 * 25 * 49}) {
        // With size_t(n) in place of the cast, this would declare a function named x that takes a
        // size_t.
        std::vector<R> x(static_cast<size_t>(n)), back(x.size());
        std::vector<C> spectrum(size_t(n / 2 + 1)), first_result;
        for (const i64 k : {i64(1), i64(4321), n / 2 - 7}) {
            // cos(a + 1) is half of e^(i(a + 1)) plus its conjugate. With a forward scale of 1 /
            // n, point k is therefore 0.5 e^i, and the other half falls on the point that isn't
            // kept.
            spectrum[size_t(k)] = std::polar(R(0.5), R(1));
            // j * k reaches about 1.9e10, more than 32 bits hold. Taking it modulo n keeps the
            // angle within one turn, where the cosine loses no digits to a large argument.
            for (i64 j = 0; j < n; ++j) x[size_t(j)] += R(std::cos(2 * M_PI * double(j * k % n) / double(n) + 1));
        }
        const auto descriptor = create({n}, true, VOK_DFT_OUT_OF_PLACE);
        // Here the forward direction has the scale and the backward one none, so a round trip
        // still returns the input.
        descriptor->node->user_forward_scale = 1 / double(n);
        ASSERT_EQ(Routines<R>::commit(descriptor->node, true), 0);
        for (const i32 threads : thread_counts) {
            SCOPED_TRACE(testing::Message() << n << ' ' << threads);
            const ThreadCap cap(threads);
            std::vector<C> y(spectrum.size(), nan_value<C>());
            ASSERT_EQ(Routines<R>::forward(descriptor, x.data(), y.data()), 0);
            // The scale keeps the points at 0.5 or below whatever the length, so the bound doesn't
            // grow with n.
            expect_near(y, spectrum, 10 * std::numeric_limits<R>::epsilon());
            ASSERT_EQ(Routines<R>::backward(descriptor, y.data(), back.data()), 0);
            expect_near(back, x, 50 * std::numeric_limits<R>::epsilon());
            // The first thread count is 1, so the runs with 3 and 8 threads are measured against
            // the run with one.
            if (first_result.empty()) first_result = y;
            // Equality, not closeness: how the work is divided must not change the order in which
            // numbers are added.
            ASSERT_TRUE(y == first_result) << "the bits depend on the threads";
        }
    }
}

// The parts that a packed spectrum leaves out count as 0, whatever fresh memory holds.
TYPED_TEST(Dft, PackedLinesReadNoUnwrittenMemory)
{
    using R = TypeParam;
    for (const i64 n : {256, 225, 8}) {
        const auto descriptor = create({n}, true, VOK_DFT_IN_PLACE);
        ASSERT_EQ(Routines<R>::commit(descriptor->node, true), 0);
        // The cast keeps this from being read as the declaration of a function.
        std::vector<R> x(static_cast<size_t>(n));
        // Only point 0 of the packed line is set. Without a scale, its way back is 1 everywhere.
        x[0] = 1;
        // All bits set is a NaN in either precision, so scratch memory that is read before it is
        // written spoils the result visibly.
        mallopt(M_PERTURB, 0x100);  // all bits set in what malloc returns
        // An EXPECT goes on after a failure, so the next line switches the filling off in any
        // case. The setting holds for the whole process.
        EXPECT_EQ(Routines<R>::backward(descriptor, x.data()), 0);
        mallopt(M_PERTURB, 0);
        expect_near(x, std::vector<R>(x.size(), 1), this->near({n}));
    }
}

// Lets the allocations of a commit and a transform fail at the first, then the second and so on,
// until both succeed. Each failure must be reported as VOK_DFT_NO_MEMORY and leave the node fit
// for another commit.
TYPED_TEST(Dft, SaysWhenMemoryRunsOut)
{
    using R = TypeParam;
    const ThreadCap cap(3);
    for (const Lengths& lengths : {Lengths{5003}, {200, 300}}) {
        const auto x = random_values<std::complex<R>>(this->points(lengths));
        const auto descriptor = create(lengths, false, VOK_DFT_IN_PLACE);
        auto y = x, spectrum = x;
        // Starts the loop. Any status but this one ends it, and if it isn't 0 either, the check
        // after the loop fails.
        i32 status = VOK_DFT_NO_MEMORY;
        for (i64 granted = 0; status == VOK_DFT_NO_MEMORY; ++granted) {
            // A transform that ran out of memory may have changed y halfway.
            y = x;
            vok_core_test_fail_allocations_after(granted);
            status = Routines<R>::commit(descriptor->node, false);
            // The limit isn't renewed between the two calls, so the transform gets what the commit
            // left of it.
            if (status == 0) status = Routines<R>::forward(descriptor, y.data());
        }
        vok_core_test_fail_allocations_after(-1);
        ASSERT_EQ(status, 0);
        // The same transform without a limit. The run that just got by must give the same bits.
        ASSERT_EQ(Routines<R>::forward(descriptor, spectrum.data()), 0);
        EXPECT_TRUE(y == spectrum);
    }
}

// Against the ordinary transform, which the tests above compare with sums.
TYPED_TEST(Dft, LongLinesInTwoSweeps)
{
    using R = TypeParam;
    using C = std::complex<R>;
    for (const auto& [len1, len2] : {std::pair<i64, i64>{17, 12}, {16, 9}, {1, 5}, {160, 250}})
        for (const i32 mode : {0, 1, -1})
            for (const i32 placement : {VOK_DFT_IN_PLACE, VOK_DFT_OUT_OF_PLACE}) {
                SCOPED_TRACE(testing::Message() << len1 << 'x' << len2 << " mode " << mode << ' ' << placement);
                const i64 n = len1 * len2;
                const auto descriptor = create({n}, false, placement);
                vok_dft_node* const node = descriptor->node;
                node->user_forward_scale = 0.5;
                node->user_backward_scale = 2 / double(n);
                // The commit comes before the plan, because a later commit would make the plan
                // invalid.
                ASSERT_EQ(Routines<R>::commit(node, false), 0);
                ASSERT_EQ(vok_dft_plan_four_step(node, len1, len2, mode), 0);
                const auto x = random_values<C>(n);
                auto spectrum = x;
                // The reference uses one array even if the descriptor was made for two. Between
                // complex values both have the same layout, so this is allowed.
                ASSERT_EQ(Routines<R>::forward(descriptor, spectrum.data()), 0);
                // Runs in two threads at once on the same node. Its arrays are its own, so the
                // threads share only the node, its plan and the inputs they read.
                const auto there_and_back = [&, mode = mode] {
                    auto input = x, output = x;
                    ASSERT_EQ(Routines<R>::forward(descriptor, input.data()), 0);
                    ASSERT_EQ(input, spectrum);
                    input = x;
                    // With VOK_DFT_IN_PLACE the result replaces the input and the second array
                    // goes unused, although it is passed.
                    auto& result = placement == VOK_DFT_IN_PLACE ? input : output;
                    ASSERT_EQ(Routines<R>::forward_2d(input.data(), output.data(), node), 0);
                    expect_near(result, spectrum, this->near({n}));
                    if (placement != VOK_DFT_IN_PLACE) {
                        ASSERT_EQ(input, x);
                    }
                    // The spectrum becomes the input of the way back. In one array it is there
                    // already.
                    input = result;
                    ASSERT_EQ(Routines<R>::backward_2d(input.data(), output.data(), node), 0);
                    expect_near(result, x, this->near({n}));
                };
                std::thread other(there_and_back);
                there_and_back();
                // An ASSERT in the lambda leaves only the lambda, so this line is reached in any
                // case. A thread destroyed before its join would end the program.
                other.join();
                // Checked after the join, since until then the other thread might still hold the
                // plan's shared memory.
                EXPECT_EQ(node->four_step->work_busy, 0);

                auto input = x;
                // Not a single allocation succeeds. The call has to notice this before it touches
                // the data, which is compared below.
                vok_core_test_fail_allocations_after(0);
                EXPECT_EQ(Routines<R>::forward_2d(input.data(), input.data(), node), VOK_DFT_NO_MEMORY);
                vok_core_test_fail_allocations_after(-1);
                EXPECT_EQ(input, x);
            }
}

TYPED_TEST(Dft, TwoSweepsNeedAPlanOfTheirPrecision)
{
    using R = TypeParam;
    using Other = std::conditional_t<std::is_same_v<R, float>, double, float>;
    const auto x = random_values<std::complex<R>>(12);
    for (const i32 mode : {0, 1, -1}) {
        const auto descriptor = create({12}, false, VOK_DFT_IN_PLACE);
        vok_dft_node* const node = descriptor->node;
        auto y = x;
        // Tries both directions and both sweeps. A refusal has to come before the first write, so
        // y must still be x.
        const auto expect_refusal = [&](const char* why) {
            EXPECT_EQ(Routines<R>::forward_2d(y.data(), y.data(), node), VOK_DFT_NOT_SUPPORTED) << why;
            EXPECT_EQ(Routines<R>::backward_2d(y.data(), y.data(), node), VOK_DFT_NOT_SUPPORTED) << why;
            EXPECT_EQ(Routines<R>::first_sweep(y.data(), node), VOK_DFT_NOT_SUPPORTED) << why;
            EXPECT_EQ(Routines<R>::second_sweep(y.data(), node), VOK_DFT_NOT_SUPPORTED) << why;
            EXPECT_EQ(y, x) << why;
        };
        expect_refusal("no commit");
        // Commit and plan both succeed here, so only the precision is left as a reason to refuse.
        ASSERT_EQ(Routines<Other>::commit(node, false), 0);
        ASSERT_EQ(vok_dft_plan_four_step(node, 4, 3, mode), 0);
        expect_refusal("a plan of the other precision");
        ASSERT_EQ(Routines<R>::commit(node, false), 0);
        // The commit now has the right precision, but the plan belonged to the commit before it
        // and no longer counts.
        EXPECT_EQ(Routines<R>::forward_2d(y.data(), y.data(), node), VOK_DFT_NOT_SUPPORTED) << "a new commit";
    }
}

// Looks at the fields that a commit fills in along the chain of nodes, one node per dimension.
TEST(DftCommit, DescribesTheChainAndScalesItsShortestLine)
{
    const auto descriptor = create({8, 4, 16}, false, VOK_DFT_IN_PLACE);
    vok_dft_node* const top = descriptor->node;
    top->user_forward_scale = 3;
    // All low bits are set to show that a commit clears 0x10 and keeps the others: 0xff becomes
    // 0xef.
    top->flags = 0xff;
    // The second commit must neither lengthen the chain nor apply the scale again, which would
    // give 9 for 3.
    for (int repeat = 0; repeat < 2; ++repeat) ASSERT_EQ(vok_dft_commit_node_d_c2c_md_omp(top), 0);
    EXPECT_EQ(top->flags, 0xef);
    const vok_dft_node *second = top->next, *third = second->next;
    EXPECT_EQ(third->next, nullptr);
    EXPECT_EQ(third->previous, second);
    // 8 * 4 * 16 points, or 5 * 4 * 16 = 320 if only 8 / 2 + 1 = 5 of the first dimension are
    // kept. The second node counts just 8 * 4 = 32 and 5 * 4 = 20.
    EXPECT_EQ(top->product, 512);
    EXPECT_EQ(top->half_product, 320);
    EXPECT_EQ(second->product, 32);
    EXPECT_EQ(second->half_product, 20);
    EXPECT_EQ(top->forward_scale, 1);
    // The scale is applied once, in the dimension with the shortest length, here the 4. The first
    // node therefore has 1.
    EXPECT_EQ(second->forward_scale, 3);
    EXPECT_EQ(second->forward_scale_s, 3);
    EXPECT_EQ(third->max_length, 16);
    EXPECT_EQ(third->log2, 4);
    EXPECT_EQ(third->not_power_of_two, 0);
}

TEST(DftCommit, RefusesWhatItCantTransform)
{
    // The bad length is in the second dimension, so checking the first alone isn't enough. The
    // temporary descriptor lives until the end of the statement and so outlasts the commit.
    for (const i64 length : {i64(0), std::numeric_limits<i64>::min()})
        EXPECT_EQ(vok_dft_commit_node_d_c2c_md_omp(create({4, length}, false, VOK_DFT_IN_PLACE)->node),
                  VOK_DFT_WRONG_LENGTH);
    // Each length is fine by itself, and two of them give 2^62, which still fits. The third takes
    // the product to 2^93, past what an i64 holds.
    const i64 huge = i64(1) << 31;
    EXPECT_EQ(vok_dft_commit_node_s_c2c_md_omp(create({huge, huge, huge}, false, VOK_DFT_IN_PLACE)->node),
              VOK_DFT_WRONG_LENGTH);
    const auto linked = create({4, 4}, false, VOK_DFT_IN_PLACE);
    vok_dft_node* const top = linked->node;
    // A node with a prepare function can be committed once only. Without one, commits may be
    // repeated, as the test above does.
    top->prepare = [](vok_dft_node*) {};
    ASSERT_EQ(vok_dft_commit_node_d_c2c_md_omp(top), 0);
    EXPECT_EQ(vok_dft_commit_node_d_c2c_md_omp(top), VOK_DFT_ALREADY_COMMITTED);
    EXPECT_EQ(vok_dft_compute_forward_z_par(linked.get(), nullptr, nullptr), VOK_DFT_NO_DATA);
    std::vector<double> reals(32);
    EXPECT_EQ(vok_dft_compute_forward_dz_par(linked.get(), reals.data(), nullptr, nullptr), VOK_DFT_NOT_SUPPORTED);
}

// Between real and complex values, one array or two make a difference to where the rows lie, but for a single line.
TEST(DftCommit, RefusesWhatContradictsTheDescriptor)
{
    // 6 rows of 10 / 2 + 1 = 6 points, enough for the spectrum of {10, 6}.
    const auto data = random_values<vok_complex16>(6 * 6);
    using D = Routines<double>;
    for (const Lengths& lengths : {Lengths{10}, {10, 6}})
        for (const i32 placement : {VOK_DFT_IN_PLACE, VOK_DFT_OUT_OF_PLACE}) {
            SCOPED_TRACE(testing::Message() << lengths.size() << "-D " << placement);
            const bool in_place = placement == VOK_DFT_IN_PLACE, line = lengths.size() == 1;
            // A descriptor for real values refuses the complex commit, and the other way round.
            for (const bool real : {false, true})
                EXPECT_EQ(D::commit(create(lengths, real, placement)->node, !real), VOK_DFT_NOT_SUPPORTED);
            const auto made = create(lengths, true, placement);
            ASSERT_EQ(D::commit(made->node, true), 0);
            // The expected status for one array and for two. Two are refused only for in-place
            // rows in more than one dimension, because those are padded on the real side. One
            // array is refused if the descriptor was made for two.
            const i32 one_array = in_place ? 0 : VOK_DFT_NOT_SUPPORTED,
                      two = in_place && !line ? VOK_DFT_NOT_SUPPORTED : 0;
            auto x = data, y = data;
            double* const reals = reinterpret_cast<double*>(x.data());
            EXPECT_EQ(D::forward(made, reals, y.data()), two);
            EXPECT_EQ(D::backward(made, y.data(), reals), two);
            // y keeps its content exactly if the calls were refused. Otherwise it holds a
            // spectrum.
            EXPECT_EQ(y == data, two != 0);
            x = data;
            EXPECT_EQ(D::forward(made, reals, x.data()), one_array);
            EXPECT_EQ(x == data, !in_place);
            // 10 reals fit where 6 complex points were, so the way back along a line works in one
            // array for either placement. Rows of a plane would have to lie further apart.
            EXPECT_EQ(D::backward(made, x.data(), reals), line ? 0 : one_array) << "the values of a line have room";
        }
}

// The program's own strides decide whether a descriptor for two arrays serves one, too.
TEST(DftCommit, RowsWithRoomForTheirSpectraCanBeReplaced)
{
    // Distances between the values of a row, between rows and between the two blocks. The first
    // number counts reals, the second complex points, which are twice as large.
    struct Strides {
        i64 point[2], row[2], picture[2];  // of the real values, of the spectrum
        // Whether the spectrum can replace the values. This needs row and block distances that
        // mean the same place on both sides, such as 12 reals and 6 points, and room for the
        // points of a row.
        bool fit;
        Lengths lengths = {10, 4};
    };
    // The widest layout, with strides 8, 2 and 80, ends at real 80 + 9 * 8 + 3 * 2 = 158.
    const auto data = random_values<double>(200);
    // The refused ones are at the end. With {10, 5} the 6 points of a row don't fit into a
    // distance of 5. With {12, 6} the rows agree, but 40 reals aren't 24 points. With {1, 1} the
    // rows themselves don't agree.
    for (const auto& [point, row, picture, fit, lengths] : {Strides{{1, 1}, {12, 6}, {72, 36}, true},
                                                            {{1, 1}, {16, 8}, {64, 32}, true},
                                                            {{1, 1}, {36, 18}, {12, 6}, true},
                                                            {{8, 4}, {2, 1}, {80, 40}, true},
                                                            {{4, 2}, {2, 1}, {8, 4}, true, {1, 4}},
                                                            {{1, 1}, {10, 5}, {40, 20}, false},
                                                            {{1, 1}, {12, 6}, {40, 24}, false},
                                                            {{4, 4}, {1, 1}, {40, 24}, false}}) {
        SCOPED_TRACE(testing::Message() << point[0] << ' ' << row[0] << ' ' << picture[0]);
        const auto descriptor = create(lengths, true, VOK_DFT_OUT_OF_PLACE);
        descriptor->dimension[0] = {lengths[0], point[0], point[1], {}};
        descriptor->dimension[1] = {lengths[1], row[0], row[1], {}};
        descriptor->batch = {2, picture[0], picture[1]};
        ASSERT_EQ(vok_dft_commit_node_d_r2c_md_omp(descriptor->node), 0);
        // y starts with the same content as x, so the gaps are equal in both and the final
        // comparison can cover the whole arrays.
        auto x = data, y = data, given = data;
        vok_complex16* const spectrum = reinterpret_cast<vok_complex16*>(y.data());
        vok_complex16* const replaced = reinterpret_cast<vok_complex16*>(x.data());
        ASSERT_EQ(Routines<double>::forward(descriptor, given.data(), spectrum), 0);
        ASSERT_EQ(Routines<double>::forward(descriptor, x.data(), replaced), fit ? 0 : VOK_DFT_NOT_SUPPORTED);
        // One array must give what two give, down to the untouched gaps. A refusal must leave the
        // values as they were.
        EXPECT_EQ(x, fit ? y : data);
    }
}

TEST(DftCommit, OnlyWhatWasCommittedIsComputed)
{
    const auto line = create({16}, false, VOK_DFT_IN_PLACE);
    // Long enough for both lengths used here, 16 and later 32.
    std::vector<vok_complex16> x(32);
    const auto compute = [&] { return vok_dft_compute_forward_z_par(line.get(), x.data(), nullptr); };
    EXPECT_EQ(compute(), VOK_DFT_NOT_SUPPORTED) << "no commit";
    ASSERT_EQ(vok_dft_commit_node_s_c2c_1d_omp(line->node), 0);
    EXPECT_EQ(compute(), VOK_DFT_NOT_SUPPORTED) << "the other precision";
    ASSERT_EQ(vok_dft_commit_node_d_c2c_1d_omp(line->node), 0);
    EXPECT_EQ(compute(), 0);

    // The node's tables are still those for 16 points. The commit that should replace them is made
    // to fail.
    line->dimension[0].length = 32;
    vok_core_test_fail_allocations_after(0);
    EXPECT_EQ(vok_dft_commit_node_d_c2c_1d_omp(line->node), VOK_DFT_NO_MEMORY);
    vok_core_test_fail_allocations_after(-1);
    // The failed commit leaves the node uncommitted. Going on with the old tables would transform
    // 32 points with what was made for 16.
    EXPECT_EQ(compute(), VOK_DFT_NOT_SUPPORTED) << "the tables of the old length";
}

// Not the memory of as many lines as a register has lanes.
TEST(DftCommit, LargePrimeFactorsTakeTheMemoryOfOneLine)
{
    // 100003 and 10007 are primes, so one length is prime as a whole and the other has a large
    // prime factor beside 16.
    for (const i64 n : {100003, 16 * 10007})
        for (const i64 count : {1, 100}) {
            const auto descriptor = create({n}, false, VOK_DFT_IN_PLACE);
            // The lines lie side by side, which invites working on several at once.
            descriptor->dimension[0].in_stride = count;
            descriptor->batch = {count, 1, 1};
            ASSERT_EQ(vok_dft_commit_node_s_c2c_1d_omp(descriptor->node), 0);
            // For 100003 points the limit is 3 * 100003 * 8 = 2400072 bytes, whether there is 1
            // line or 100. Memory for eight lines at a time would take more than twice that.
            EXPECT_LT(descriptor->node->work_bytes, 3 * n * i64(sizeof(vok_complex8))) << count << " of " << n;
        }
}

// The hooks hand a job to threads in numbered parts and combine what the parts return.
TEST(DftHooks, RunEveryPartAndReturnTheLargestStatus)
{
    const auto descriptor = create({4}, false, VOK_DFT_IN_PLACE);
    vok_dft_bless_node_thr(descriptor->node);
    const vok_dft_thread_hooks& hooks = descriptor->hooks;
    struct Run {
        std::vector<i64> results;
        std::vector<i64> calls;
    };
    // Each part writes only to its own slot, so the parts can run at once without a lock. Adding
    // the number of parts checks two things: that the part ran once and that it was told the right
    // number.
    const auto part = [](i64 number, i64 parts, void* context) -> i64 {
        Run& run = *static_cast<Run*>(context);
        run.calls[size_t(number)] += parts;
        return run.results[size_t(number)];
    };
    // The largest result wins. The last case shows that the search doesn't start from 0, or a lone
    // -3 would come back as 0.
    for (const auto& [results, status] :
         {std::pair<std::vector<i64>, i64>{{4, 7, 2}, 7}, {{-3, 0, 0, 0}, 0}, {{-3}, -3}}) {
        Run run{results, std::vector<i64>(results.size())};
        EXPECT_EQ(hooks.run(i64(results.size()), part, &run), status);
        // With three parts each slot must hold 3. A part that ran twice would leave 6, one left
        // out 0.
        EXPECT_EQ(run.calls, std::vector<i64>(results.size(), i64(results.size())));
    }
    // There is a slot for part 0 alone, so the 5 below can only come from that part.
    Run none{{5}, {0}};
    // A count below 1 still runs one part.
    EXPECT_EQ(hooks.run_domains(-2, part, &none), 5);
    EXPECT_EQ(hooks.run_once3(7, 8, part, &none), 5);
    EXPECT_EQ(vok_trans_vok_cimatcopy_square_t_par(), 0);
    vok_cfft_dsoi_free_par();
}

// An arena hands out pieces of a given buffer one after the other. When it isn't active it hands
// out nothing but goes on counting, which tells how much room would be needed.
TEST(DftMemory, ArenasCountWhatTheyHandOut)
{
    // The buffer starts on a multiple of 64, so the offsets below are exact.
    alignas(64) char room[512];
    dft::Arena arena{room, 1};
    const dft::MemoryHooks& hooks = dft::memory_hooks(&arena);
    EXPECT_EQ(hooks.malloc(100, 64, &arena), room);
    // The 100 bytes before were rounded up to 128, so this piece starts there. Its 3 * 10 = 30
    // bytes take 64 and move the next place to 192.
    EXPECT_EQ(hooks.calloc(3, 10, 64, &arena), room + 128);
    arena.active = 0;
    EXPECT_EQ(hooks.malloc(1, 64, &arena), nullptr);
    // The refused request for 1 byte counted as 64 all the same: 192 + 64 = 256.
    EXPECT_EQ(arena.next, room + 256);
}

}  // namespace
}  // namespace vok::test
