// Fourier transforms: one dimension after the other, many lines at once.
#include <vok/core_dft.h>

#include <algorithm>
#include <new>

#include "core/transforms/axes.hpp"
#include "core/transforms/copies.hpp"
#include "core/transforms/engine.hpp"
#include "core/transforms/lanes.hpp"
#include "core/transforms/short_lines.hpp"

namespace vok::core::fft {

namespace {

// From this many points on, a line of adjoining points goes by itself: no cache would hold several of them.
constexpr i64 alone_from = 1 << 15;

// From this many points on, the threads share each single line rather than hold one each.
constexpr i64 shared_from = 1 << 16;

// Each dimension has its own scale. transform_axes applies them one pass at a time, while
// transform_blocks has to multiply them together because its engines do all dimensions in one run.
template <class R> R scale_of(const vok_dft_node& node, Direction direction)
{
    return R(direction == Direction::forward ? node.forward_scale : node.backward_scale);
}

// As this direction reads and writes them.
Axes axes_of(const vok_dft_node& top, i64 count, Direction direction)
{
    // The descriptor's strides are named for the forward direction. On the way back the same two
    // trade places, so callers can treat `in` as the side that is read.
    const auto axis = [&](i64 length, i64 in, i64 out) {
        return direction == Direction::forward ? Axis{length, in, out} : Axis{length, out, in};
    };
    Axes axes;
    for (const vok_dft_node* node = &top; node; node = next_dimension(*node))
        axes.push_back(axis(node->length, node->in_stride, node->out_stride));
    // The batch is simply the last axis, with the distances between lines as its strides. Its
    // index is therefore the number of dimensions that next_dimension visits.
    axes.push_back(axis(count, top.in_distance, top.out_distance));
    return axes;
}

// The same for data that is replaced by values of its own type.
Axes replaced_axes_of(const vok_dft_node& top, i64 count)
{
    // The output strides are dropped and the input's used for both sides, so the direction makes
    // no difference here.
    Axes axes = axes_of(top, count, Direction::forward);
    for (Axis& axis : axes) axis.out = axis.in;
    return axes;
}

// Whether the spectra of real lines fit into the place of their values, and these into the place of the spectra: each
// line has the same start in both, and none reaches into another.
bool can_replace(const vok_dft_node& top, i64 count, Direction direction)
{
    // Taken forward whatever the direction, so that below `in` counts real values and `out`
    // complex ones.
    const Axes axes = axes_of(top, count, Direction::forward);
    const Axis& line = axes[0];
    // Both extents are in real values, from a line's first to its last. With n = 8 and both
    // strides 1, the values take 8 and the spectrum of 5 complex numbers takes 2 * (4 + 1) = 10.
    const i64 n = line.length, reals = (n - 1) * line.in + 1, spectrum = 2 * (n / 2 * line.out + 1);

    // Counted in complex values: a line takes places that lie apart, or all from its first to its last.
    Axes places;
    // With `in` twice `out`, value k starts at complex place k * out, so the line takes n separate
    // places and others may lie between them. Otherwise it takes one solid block: 10 reals in the
    // example above make 5 places with stride 1.
    places.push_back(n > 1 && line.in == 2 * line.out ? Axis{n, 0, line.out}
                                                      : Axis{ceil_div(std::max(reals, spectrum), 2), 0, 1});
    // Dimension 0 is already in `places`; the rest are the other dimensions and the batch. An axis
    // of length 1 has no second line, so its strides can't clash with anything.
    for (size_t i = 1; i < axes.size(); ++i) {
        if (axes[i].length == 1) continue;
        // Strides count reals on one side and complex values on the other, so line k starts at the
        // same address in both only if the real stride is exactly double.
        if (axes[i].in != 2 * axes[i].out) return false;
        places.insert(axes[i]);
    }
    // A single line that wasn't meant to be replaced has the room up to where a second one would start.
    if (places.size() == 1 && direction == Direction::forward && top.placement != VOK_DFT_IN_PLACE)
        return spectrum <= std::max(reals, top.in_distance);
    // Each axis has to step over all that the one before it covers. A block of 5 places allows a
    // next stride of 5, but with 4 the last place of one line would be the first of the next.
    for (size_t i = 1; i < places.size(); ++i)
        if (places[i].out < places[i - 1].out * places[i - 1].length) return false;
    return true;
}

// Whether a descriptor was made for one array, whose lines have room for their spectra, so that two arrays without that
// would be read behind their end. A single line lies the same in both.
bool lies_in_one_array(const vok_dft_node& top, i64 count)
{
    // Axis 0 is left out of the test below, as only a second line, from another dimension or the
    // batch, can make the layout differ between one array and two.
    Axes axes = axes_of(top, count, Direction::forward);
    return top.placement == VOK_DFT_IN_PLACE &&
           std::any_of(axes.begin() + 1, axes.end(), [](const Axis& axis) { return axis.length != 1; }) &&
           can_replace(top, count, Direction::forward);
}

// Calls run(team, from, to, workspace) for each line of a set.
template <class R, class From, class To, class Run>
void each_single_line(const vok_dft_node& node, TransformTeam team, const LineSet& set, i64 room, From* x, To* y,
                      const Run& run)
{
    // The team is used at one level only: either it divides the work inside a line and the lines
    // go in turn, or it divides the lines and each is run with an empty team. With one line there
    // is nothing else to divide.
    const bool shared = node.length >= shared_from || set.lines() == 1;
    // Groups are one line wide. The workspace comes from LineWorkspace, which takes the buffer
    // kept in the engine if it is free and allocates its own otherwise.
    set.each_group(
        shared ? TransformTeam{} : team, x, y, 1, [&] { return LineWorkspace<R>(engine_of<R>(node), room); },
        [&](SpacedLines<From> from, SpacedLines<To> to, i64, Complex<R>* workspace) {
            run(shared ? team : TransformTeam{}, from, to, workspace);
        });
}

// Transforms complex lines along the node's dimension.
template <class R>
void transform_axis(const vok_dft_node& node, TransformTeam team, Direction direction, const LineSet& set,
                    Complex<R>* x, Complex<R>* y)
{
    const EngineOf<R>& engine = engine_of<R>(node);
    const R scale = scale_of<R>(node, direction);
    // install_engine gives a complex node either `single` or `plan`, so when this test fails the
    // plan is there to be used.
    if (engine.single)
        return each_single_line<R>(node, team, set, engine.single->room(), x, y, [&](TransformTeam own, auto... lines) {
            engine.single->run(own, direction, scale, lines...);
        });
    const LineSweep<R> sweep{*engine.plan, direction, scale};
    // The width is the number of lines that one sweep takes together. The workspace is sized from
    // the same number, so the two must not be changed apart.
    const i64 width = sweep.width(set.input(x), set.output(y), set.lines(), team);
    set.each_group(
        team, x, y, width, [&] { return TransformWorkspace<R>(sweep.room(width)); },
        [&](auto from, auto to, i64 count, R* workspace) { sweep.run(from, to, 0, count, workspace); });
}

// Along all dimensions from this node's on, which is number `index` of the axes. The first of them goes from x to y,
// the others stay there.
template <class R>
void transform_axes(const vok_dft_node* node, size_t index, TransformTeam team, Direction direction, Axes& axes,
                    Complex<R>* x, Complex<R>* y)
{
    // A null node does nothing, which the backward real transform relies on when there is only one
    // dimension. After the first pass x becomes y, so the later ones run in place.
    for (; node; node = next_dimension(*node), ++index, x = y) {
        transform_axis(*node, team, direction, LineSet(axes, index), x, y);
        // The data now lies in the output's layout, so every axis, not just the one transformed,
        // has to be read with its output stride from here on.
        for (Axis& axis : axes) axis.in = axis.out;
    }
}

// Real lines side by side, and the first halves of their spectra. A spectrum of real values is packed.
template <class R, class From, class To>
void transform_real_groups(const vok_dft_node& top, const LineSet& set, Direction direction, From* x, To* y)
{
    // Equal types on both sides mean real to real, in either direction. Then a line has n reals on
    // both sides, where otherwise the spectrum has n / 2 + 1 complex values: 8 reals against 5
    // complex ones for n = 8.
    constexpr bool packed = std::is_same_v<From, To>;
    const bool forward = direction == Direction::forward;
    const RealPlan<R>& plan = *engine_of<R>(top).real_plan;
    const R scale = scale_of<R>(top, direction);
    const i64 lanes = plan.lanes(), room = plan.room(), n = top.length, spectrum = packed ? n : n / 2 + 1;
    // Several groups of `lanes` lines may be loaded before any is transformed. Each group has its
    // own `room` in the workspace, hence groups * room values below.
    const i64 groups = groups_at_once<R>(n, lanes, room, set.input(x), set.output(y), set.lines(), {top.hooks});
    set.each_group(
        {top.hooks}, x, y, groups * lanes, [&] { return TransformWorkspace<R>(groups * room); },
        [&](SpacedLines<From> from, SpacedLines<To> to, i64 count, R* workspace) {
            // The short routines report whether they took the lines. If so, the result is already
            // in place and the workspace isn't needed. The type test keeps them from being
            // compiled for a side they can't read.
            if constexpr (!is_complex<From>)
                if (forward && run_short_forward(plan, scale, from, to, count)) return;
            if constexpr (!is_complex<To>)
                if (!forward && run_short_backward(plan, scale, from, to, count)) return;
            // One Vector on, all values of a packed spectrum but the first stand where their points have them.
            const i64 shift = packed && !forward ? lanes : 0;
            // For n = 4 a packed line Re 0, Re 1, Im 1, Re 2 goes to slots 1 to 4. That puts Re k
            // at slot 2k and Im k at 2k + 1 for all k but 0, whose real part is then copied down
            // from slot 1 to slot 0.
            LaneGroups<R>{workspace + shift, lanes, room}.load(forward ? n : spectrum, from, count);
            for (i64 line = 0; line < count; line += lanes) {
                R* const points = workspace + line / lanes * room;
                if (shift) std::copy_n(points + shift, lanes, points);
                forward ? plan.forward(points) : plan.backward(points);
            }
            // The plan leaves its results in an order of its own, so the store goes through a
            // table: one for packed spectra, one for complex ones, and value_order for real values
            // on the way back.
            const i64* const order = packed ? plan.packed_order() : plan.point_order();
            LaneGroups<R>{workspace, lanes, room}.store(forward ? spectrum : n, forward ? order : plan.value_order(),
                                                        scale, to, count);
        });
}

// Dimension 0, from real values to complex ones or back.
template <class R, class From, class To>
void transform_real_lines(const vok_dft_node& top, const Axes& axes, From* x, To* y)
{
    // The direction follows from the types alone, so this must not be called with real values on
    // both sides; transform_packed does that case.
    constexpr bool forward = std::is_same_v<From, R>;
    const EngineOf<R>& engine = engine_of<R>(top);
    const R scale = scale_of<R>(top, forward ? Direction::forward : Direction::backward);
    const LineSet set(axes, 0);
    if (engine.real_single)
        return each_single_line<R>(
            top, {top.hooks}, set, engine.real_single->room(), x, y,
            [&](TransformTeam own, auto... lines) { engine.real_single->run(own, scale, lines...); });
    transform_real_groups<R>(top, set, forward ? Direction::forward : Direction::backward, x, y);
}

// Real to complex. The real dimension has to go first, since only after it are the values complex
// and the remaining dimensions ordinary complex transforms.
template <class R> void transform_real(const vok_dft_node& top, R* x, Complex<R>* y, i64 count)
{
    Axes axes = axes_of(top, count, Direction::forward);
    transform_real_lines<R>(top, axes, x, y);
    const vok_dft_node* const next = next_dimension(top);
    if (!next) return;
    // The other dimensions run once for each point kept of the first one, so its length shrinks to
    // that of the half spectrum: 8 becomes 5.
    axes[0].length = top.length / 2 + 1;
    // The first pass has written y, so the others read and write it there with the output strides.
    // They start at index 1, the place axes_of gave to the next dimension.
    for (Axis& axis : axes) axis.in = axis.out;
    transform_axes(next, 1, {top.hooks}, Direction::forward, axes, y, y);
}

// Complex to real, in the opposite order: the complex dimensions first, and the real one last,
// when the half spectra of its lines are complete.
template <class R> void transform_real(const vok_dft_node& top, Complex<R>* x, R* y, i64 count)
{
    // `inner` describes the complex passes over half spectra, `axes` the last pass, which has the
    // full real length and the caller's output strides.
    Axes axes = axes_of(top, count, Direction::backward), inner = axes;
    inner[0].length = top.length / 2 + 1;

    // The input stays as it is, so that all dimensions but one work on a copy.
    const vok_dft_node* const next = next_dimension(top);
    // With a single dimension the input is only read, and in place it may be overwritten, so
    // neither case needs a copy.
    const bool copied = next && static_cast<const void*>(x) != y;
    i64 size = 1;
    // The copy is packed without gaps, its strides being running products. For 8 x 4 points and 2
    // transforms, the lengths 5, 4, 2 get the strides 1, 5, 20 and a size of 40. Without a copy
    // the input's strides are kept.
    for (Axis& axis : inner) {
        axis.out = copied ? size : axis.in;
        size *= axis.length;
    }
    Array<Complex<R>> copy(copied ? size : 0);
    Complex<R>* const spectrum = copied ? copy.data() : x;
    // The first complex pass does the copying itself by going from x to `spectrum`. With no
    // further dimension the call does nothing and `spectrum` is x.
    transform_axes(next, 1, {top.hooks}, Direction::backward, inner, x, spectrum);
    // transform_axes has set `in` to where its passes left the data, be it the copy or the input's
    // own place. The real pass must read from there but keep its own output strides.
    for (size_t i = 0; i < axes.size(); ++i) axes[i].in = inner[i].in;
    transform_real_lines<R>(top, axes, spectrum, y);
}

// Whether a node's single block is the quickest. On the way back to real values, a line needs its whole spectrum first,
// so that more than a few lines are quicker side by side.
template <class R> bool goes_singly(const vok_dft_node& top, Direction direction, i64 count)
{
    // Backward in one dimension with a real_plan, 3 lines still go singly and 4 go side by side.
    // Without a real_plan, or with further dimensions, the count doesn't matter.
    constexpr i64 few = 3;
    const EngineOf<R>& engine = engine_of<R>(top);
    return engine.single_block &&
           (direction == Direction::forward || !engine.real_plan || next_dimension(top) || count <= few);
}

// Real values to real values, one dimension: a line of n holds Re 0, Re 1, Im 1, Re 2 ... of its spectrum.
template <class R> void transform_packed(const vok_dft_node& top, Direction direction, R* x, R* y, i64 count)
{
    const EngineOf<R>& engine = engine_of<R>(top);
    const R scale = scale_of<R>(top, direction);
    if (goes_singly<R>(top, direction, count)) return engine.single_block->run(direction, scale, x, y, count);
    const TransformTeam team{top.hooks};
    // A packed line has n reals before and after, so the input's strides serve for both sides,
    // even when x and y are different arrays.
    const LineSet set(replaced_axes_of(top, count), 0);
    if (engine.real_single)
        return each_single_line<R>(
            top, team, set, engine.real_single->packed_room(), x, y,
            [&](TransformTeam own, auto... lines) { engine.real_single->run_packed(own, direction, scale, lines...); });
    transform_real_groups<R>(top, set, direction, x, y);
}

template <class R, class From, class To>
void transform_blocks(const vok_dft_node& top, Direction direction, From* x, To* y, i64 count)
{
    const EngineOf<R>& engine = engine_of<R>(top);
    R scale = 1;
    // One run covers all dimensions, so it gets the product of their scales. Scales of 0.5 and
    // 0.25 go in as 0.125.
    for (const vok_dft_node* node = &top; node; node = node->next) scale *= scale_of<R>(*node, direction);
    // Callers come here only if `blocks` is set or goes_singly has found a single_block, so the
    // second pointer isn't tested.
    if (engine.blocks)
        engine.blocks->run({top.hooks}, direction, scale, x, y, count);
    else
        engine.single_block->run(direction, scale, x, y, count);
}

// No exception leaves an exported function.
template <class Work> i32 status_of(const Work& work)
try {
    work();
    return 0;
} catch (const NoMemory&) {
    return VOK_DFT_NO_MEMORY;
}

// The types choose the path: real to real is packed, one real side is a real transform, and two
// complex sides a complex one. Calls that don't fit the committed node are refused before any data
// is touched.
template <Direction direction, class From, class To> i32 compute(const vok_dft_node& top, From* x, To* y, i64 count)
{
    using R = Real<From>;
    constexpr bool from_real = std::is_same_v<From, R>, to_real = std::is_same_v<To, R>;
    // committed_for has to come first, as engine_of casts to this precision without a test and
    // needs an engine to be there. Packed spectra exist for one dimension only, so a second node
    // is refused.
    if (!committed_for<R>(top) || engine_of<R>(top).is_real() != (from_real || to_real) ||
        (from_real && to_real && top.next))
        return VOK_DFT_NOT_SUPPORTED;
    if constexpr (from_real != to_real) {
        // In one array, spectra and values must share their places. With two arrays, a descriptor
        // laid out for one is refused instead.
        if (static_cast<const void*>(x) == y ? !can_replace(top, count, direction) : lies_in_one_array(top, count))
            return VOK_DFT_NOT_SUPPORTED;
    }
    return status_of([&] {
        // Commit puts the block engines into this same node, found with the same arguments, so
        // both places have to agree on which dimension is first.
        const vok_dft_node& first = first_dimension(top, from_real || to_real);
        if constexpr (from_real && to_real) {
            transform_packed(top, direction, x, y, count);
        } else if (engine_of<R>(first).blocks || goes_singly<R>(first, direction, count)) {
            transform_blocks<R>(first, direction, x, y, count);
        } else if constexpr (from_real || to_real) {
            transform_real(top, x, y, count);
        } else {
            // When the values are replaced, the input strides count for both sides and the output
            // strides are ignored, in both directions.
            Axes axes = x == y ? replaced_axes_of(first, count) : axes_of(first, count, direction);
            transform_axes(&first, 0, {top.hooks}, direction, axes, x, y);
        }
    });
}

// One line of adjoining points, in the caller's workspace.
template <class R, Direction direction>
i32 transform_line(void* input, void* output, vok_dft_node* node, void* workspace)
{
    // The node holds these functions for both precisions, whichever it was committed for, so the
    // wrong one has to turn the call down here.
    if (!committed_for<R>(*node) || engine_of<R>(*node).is_real()) return VOK_DFT_NOT_SUPPORTED;
    const EngineOf<R>& engine = engine_of<R>(*node);
    // Points adjoin on both sides; the node's own strides aren't used. The workspace must have the
    // node's work_bytes, which install_engine set for the same engine.
    const SpacedLines<Complex<R>> from{static_cast<Complex<R>*>(input), 1}, to{static_cast<Complex<R>*>(output), 1};
    return status_of([&] {
        if (engine.single)
            engine.single->run({}, direction, 1, from, to, static_cast<Complex<R>*>(workspace));
        else
            LineSweep<R>{*engine.plan, direction}.run(from, to, 0, 1, static_cast<R*>(workspace));
    });
}

// Whether so many lines of so many complex points go one at a time rather than side by side.
bool go_alone(i64 points, i64 lines, bool adjoining, i64 lanes)
{
    // With 8 lanes, fewer than 4 lines go alone. Above longest_convolved_in_lanes points, so do
    // fewer than 64 lines, or any number if the length has a large factor. Lengths up to
    // largest_factor never do.
    constexpr i64 groups_for_all_threads = 8;
    if (points <= largest_factor) return false;
    if (lines < lanes / 2 || (adjoining && points >= alone_from)) return true;
    return points > longest_convolved_in_lanes && (has_large_factor(points) || lines < groups_for_all_threads * lanes);
}

// The pointer is cleared as it is taken, so a second call deletes nothing. Engine's virtual
// destructor lets this work without knowing the precision.
void free_engine(vok_dft_node& node) { delete static_cast<Engine*>(std::exchange(node.engine, nullptr)); }

// Builds the tables for one node and fills exactly one of four members, by domain and by whether
// lines go alone. The node owns the engine, and the returned reference lasts until free_engine.
template <class R> EngineOf<R>& install_engine(vok_dft_node& node, i64 lines, bool real)
{
    const i64 n = node.length, lanes = lanes_of_processor<R>();
    // A real line of even length counts as half as many points: 65536 adjoining reals count as
    // 32768, which just reaches alone_from.
    const bool alone =
        go_alone(real && n % 2 == 0 ? n / 2 : n, lines, node.in_stride == 1 && node.out_stride == 1, lanes);
    // The new engine is built in full before the old one is freed, so that running out of memory
    // here leaves the node with the engine it had.
    auto engine = std::make_unique<EngineOf<R>>();
    if (real && alone)
        engine->real_single.emplace(n, lanes);
    else if (real)
        engine->real_plan.emplace(n, lanes);
    else if (alone)
        node.work_bytes = engine->single.emplace(n, lanes).room() * i64(sizeof(Complex<R>));
    else
        node.work_bytes = engine->plan.emplace(n, lanes).room() * i64(sizeof(R));
    free_engine(node);
    // The pointer is stored as the base type because engine_of and free_engine read it back as an
    // Engine.
    node.engine = static_cast<Engine*>(engine.get());
    node.forward_c = transform_line<float, Direction::forward>;
    node.backward_c = transform_line<float, Direction::backward>;
    node.forward_z = transform_line<double, Direction::forward>;
    node.backward_z = transform_line<double, Direction::backward>;
    return *engine.release();
}

// Needed up here because nodes and four-step records free each other: a node owns a record, and a
// record owns two nodes.
void free_four_step(vok_dft_node& node);

void free_node(vok_dft_node* node)
{
    // Null is allowed, since a four-step plan that failed halfway may not have its second node
    // yet. The nodes behind this one are left to free_children.
    if (!node) return;
    free_four_step(*node);
    free_engine(*node);
    delete node;
}

void free_children(vok_dft_node& top)
{
    // The next pointer is read before its node is freed. The top node stays and only loses its
    // chain.
    for (vok_dft_node* node = std::exchange(top.next, nullptr); node;) free_node(std::exchange(node, node->next));
}

void free_four_step(vok_dft_node& node)
{
    vok_dft_four_step* const record = std::exchange(node.four_step, nullptr);
    if (!record) return;
    free_node(record->first_node);
    free_node(record->second_node);
    vok_serv_free(record->work_cache);
    delete record;
}

template <class R> i32 commit(vok_dft_node* top, bool real)
{
    // Only a node made for the opposite domain is refused. One whose made_for names neither domain
    // passes.
    const i32 others = real ? VOK_DFT_COMPLEX_VALUES : VOK_DFT_REAL_VALUES;
    if (top->dims > most_dimensions || top->made_for == others) return VOK_DFT_NOT_SUPPORTED;
    // The layer's products wrap where they overflow; here is where that is noticed.
    i64 points = 1;
    // Lengths of 3 and 4 thousand million would each fit, but their product of 1.2e19 is beyond an
    // i64 and ends here.
    for (vok_dft_node* node = top; node; node = node->next)
        if (node->length < 1 || __builtin_mul_overflow(points, node->length, &points)) return VOK_DFT_WRONG_LENGTH;
    i64 bytes;
    // A count of 0 is taken as 1, so that it can't hide lengths whose bytes overflow. The bytes
    // are those of complex values for real transforms too.
    if (top->count < 0 || __builtin_mul_overflow(points, i64(sizeof(Complex<R>)), &bytes) ||
        __builtin_mul_overflow(bytes, std::max<i64>(top->count, 1), &bytes))
        return VOK_DFT_WRONG_LENGTH;
    return status_of([&] {
        for (vok_dft_node* node = top; node; node = node->next) {
            // The number of lines along this dimension decides whether they go alone. For 8 x 4
            // points and 2 transforms, that is 8 lines along the first and 16 along the second.
            const i64 lines = points / node->length * std::max<i64>(top->count, 1), lanes = lanes_of_processor<R>();
            // Only the top node is real; the others work on spectra, which are complex already.
            EngineOf<R>& engine = install_engine<R>(*node, lines, real && node == top);
            node->hooks = top->hooks;
            // The block engines span all dimensions and so are held once, by the node where
            // compute looks for them. BlockBatch is asked first, and SingleBlock only if that
            // doesn't suit.
            if (node != &first_dimension(*top, real)) continue;
            if (BlockBatch<R>::suits(*node, real, lanes))
                engine.blocks.emplace(*node, real, lanes);
            else if (SingleBlock<R>::suits(*node, real, lanes))
                engine.single_block.emplace(*node, real);
        }
    });
}

// Puts a child for one of the two sweeps of a long transform into `slot`. It takes its lines together or one by one.
template <class R> EngineOf<R>& add_half(vok_dft_node*& slot, const vok_dft_node& parent, i64 length)
{
    // The node goes straight into the record's field, so that free_four_step finds it if a later
    // step throws.
    slot = new vok_dft_node{};
    slot->length = length;
    slot->hooks = parent.hooks;
    EngineOf<R>& engine = install_engine<R>(*slot, 1, false);
    // Asked for one line, install_engine may have chosen `single`, but the sweeps read `plan`. It
    // is then added beside it, with the same number of lanes.
    if (!engine.plan) engine.plan.emplace(length, engine.single->lanes());
    return engine;
}

template <class R> i32 plan_four_step(vok_dft_node& node, i64 len1, i64 len2, i32 mode)
{
    free_four_step(node);
    const i32 status = status_of([&] {
        // The record hangs on the node from the start, so whatever has been built by the time of a
        // failure is freed by the call at the end.
        node.four_step = new vok_dft_four_step{};
        vok_dft_four_step& record = *node.four_step;
        record.len1 = len1;
        record.len2 = record.ld = len2;
        record.mode = mode;
        EngineOf<R>& first = add_half<R>(record.first_node, node, len1);
        first.turns.emplace(*first.plan, len2);
        add_half<R>(record.second_node, node, len2);
        if (mode != 0) return;
        // The product can't overflow: it equals the node's length, whose bytes the commit has
        // checked. Other modes return above without this memory.
        record.work_cache = vok_serv_malloc(size_t(len1 * len2) * sizeof(Complex<R>), 64);
        if (!record.work_cache) throw std::bad_alloc();
    });
    if (status) free_four_step(node);
    return status;
}

// The first sweep: len2 lines of len1 points, then the turn between the sweeps. With a target the source
// stands as the program stores it, else it has been transposed, so that its lines adjoin.
template <class R>
i32 first_sweep(const vok_dft_node& node, i64 len1, i64 len2, Complex<R>* source, Complex<R>* target,
                const vok_dft_four_step* plan, i64 direction)
{
    // A missing plan is refused here as well as one of the other precision.
    if (!planned_for<R>(plan)) return VOK_DFT_NOT_SUPPORTED;
    const vok_dft_four_step& record = *plan;
    const EngineOf<R>& engine = engine_of<R>(*record.first_node);
    // The scale is 1 because second_sweep applies the whole of it; scaling here too would count it
    // twice. The turns are passed along, so they are done in the same sweep.
    const LineSweep<R> sweep{*engine.plan, direction > 0 ? Direction::forward : Direction::backward, 1, &*engine.turns};
    const SpacedLines<Complex<R>> adjoining{target ? target : source, 1, len1}, stored{source, len2, 1},
        columns{target, record.ld, 1};
    return status_of(
        [&] { sweep.run({node.hooks}, target ? stored : adjoining, record.mode == 0 ? columns : adjoining, len2); });
}

template <class R> i32 second_sweep(Complex<R>* data, i64 len1, const vok_dft_node& node, Direction direction, R scale)
{
    // An ordinary committed node may hold only `single`, which can't run a sweep. Nodes from
    // add_half have a plan in any case.
    if (!committed_for<R>(node) || !engine_of<R>(node).plan) return VOK_DFT_NOT_SUPPORTED;
    // len1 lines, transformed in place: neighbouring lines start one value apart and a line's
    // points are len1 apart.
    const SpacedLines<Complex<R>> lines{data, len1, 1};
    return status_of([&] {
        LineSweep<R>{*engine_of<R>(node).plan, direction, scale}.run({node.hooks}, lines, lines, len1);
    });
}

// Runs before each commit: what an earlier one left is given back first.
void prepare_node(vok_dft_node* node)
{
    // Once the engine is gone, committed_for refuses the node until a commit succeeds. The hooks
    // are filled in last, and only if the descriptor was given a function for that.
    free_children(*node);
    free_four_step(*node);
    free_engine(*node);
    if (node->fill_hooks) node->fill_hooks(node);
}

}  // namespace

}  // namespace vok::core::fft

using namespace vok;
using namespace vok::core::fft;

extern "C" {

vok_dft_descriptor* vok_dft_create_descriptor(i32 dims, const i64* lengths, i32 real, i32 placement,
                                              void (*fill_hooks)(vok_dft_node*))
{
    auto descriptor = std::unique_ptr<vok_dft_descriptor>(new (std::nothrow) vok_dft_descriptor{});
    // Returning early frees the descriptor through its unique_ptr, which gives it up only at the
    // very end.
    if (!descriptor || dims > i32(std::size(descriptor->dimension))) return nullptr;
    descriptor->node = new (std::nothrow) vok_dft_node{};
    if (!descriptor->node) return nullptr;
    // Running strides, in values of each side's own type. For real lengths 8 and 4 in place, half
    // is 5 and the input is widened to 10, so the second dimension gets 10 and 5: the factor of
    // two that can_replace asks for. Out of place it gets 8 and 5.
    i64 in = 1, out = 1;
    for (i32 k = 0; k < dims; ++k) {
        const i64 length = lengths[k], half = real && k == 0 ? length / 2 + 1 : length;
        const bool widened = real && k == 0 && placement == VOK_DFT_IN_PLACE;
        descriptor->dimension[k] = {length, in, out, {}};
        // Too many points are refused by the commit.
        if (__builtin_mul_overflow(in, widened ? 2 * half : length, &in)) in = 0;
        if (__builtin_mul_overflow(out, half, &out)) out = 0;
    }
    // One transform by default. The distances are where the strides ended up, which is right
    // behind the first transform's data.
    descriptor->batch = {1, in, out};
    vok_dft_node& node = *descriptor->node;
    node.dims = dims;
    // The node points into the descriptor here and in the next two lines, so the descriptor must
    // neither move nor go before its node.
    node.dimension = descriptor->dimension;
    node.batch = &descriptor->batch;
    node.hooks = &descriptor->hooks;
    node.prepare = prepare_node;
    node.fill_hooks = fill_hooks;
    node.user_forward_scale = node.user_backward_scale = 1;
    node.placement = placement;
    node.made_for = real ? VOK_DFT_REAL_VALUES : VOK_DFT_COMPLEX_VALUES;
    return descriptor.release();
}

void vok_dft_free_descriptor(vok_dft_descriptor* descriptor)
{
    if (!descriptor) return;
    // The chain goes first, since free_node frees a node without the ones behind it. The
    // descriptor comes last because the nodes point into it.
    free_children(*descriptor->node);
    free_node(descriptor->node);
    delete descriptor;
}

i32 vok_dft_create_node(vok_dft_node** slot, i32 config_b8, i32 config_b4, i32 dims, const vok_dft_dimension* dimension,
                        i64 memory_mode)
{
    *slot = new (std::nothrow) vok_dft_node{};
    // All fields not set here are zero, so the node has no engine and transforms refuse it until
    // it is committed. The dimensions stay the caller's and have to outlive the node.
    if (!*slot) return VOK_DFT_NO_MEMORY;
    (*slot)->config_b8 = config_b8;
    (*slot)->config_b4 = config_b4;
    (*slot)->dims = dims;
    (*slot)->dimension = dimension;
    (*slot)->memory_mode = memory_mode;
    return 0;
}

i32 vok_dft_plan_four_step(vok_dft_node* node, i64 len1, i64 len2, i32 mode)
{
    // Dividing rather than multiplying keeps large factors from overflowing. For a length of 12, 3
    // and 4 pass, while 3 and 5 or 5 and 2 don't.
    if (len1 < 1 || len2 < 1 || node->length % len1 || node->length / len1 != len2) return VOK_DFT_WRONG_LENGTH;
    // The precision isn't passed in; it is that of the engines the commit left. A node without
    // them fails both tests.
    if (committed_for<float>(*node)) return plan_four_step<float>(*node, len1, len2, mode);
    if (committed_for<double>(*node)) return plan_four_step<double>(*node, len1, len2, mode);
    return VOK_DFT_NOT_SUPPORTED;
}

// The first letter of the form is the precision, the third the domain.
#define COMMIT(form)                                                                                           \
    i32 vok_dft_commit_descriptor_core_##form(vok_dft_node* node)                                              \
    {                                                                                                          \
        return #form[0] == 'd' ? commit<double>(node, #form[2] == 'r') : commit<float>(node, #form[2] == 'r'); \
    }
#include <vok/rows/dft_commit.inc>

// The in-place form passes the same pointer twice, which is how compute recognises it. The last
// parameter is ignored.
#define IN_PLACE_AND_OUT(direction, letters, type)                                                           \
    i32 vok_dft_x##letters##direction(vok_dft_node* node, type* data, i64 count, void*)                      \
    {                                                                                                        \
        return compute<Direction::direction>(*node, data, data, count);                                      \
    }                                                                                                        \
    i32 vok_dft_x##letters##direction##_out(vok_dft_node* node, type* input, type* output, i64 count, void*) \
    {                                                                                                        \
        return compute<Direction::direction>(*node, input, output, count);                                   \
    }
// In place, the result goes to the address of the input seen as the other type, and the separate
// output parameter is ignored. can_replace then decides whether the layout allows it.
#define BETWEEN_TYPES(direction, letters, from, to)                                                        \
    i32 vok_dft_x##letters##direction(vok_dft_node* node, from* data, to*, i64 count, void*)               \
    {                                                                                                      \
        return compute<Direction::direction>(*node, data, reinterpret_cast<to*>(data), count);             \
    }                                                                                                      \
    i32 vok_dft_x##letters##direction##_out(vok_dft_node* node, from* input, to* output, i64 count, void*) \
    {                                                                                                      \
        return compute<Direction::direction>(*node, input, output, count);                                 \
    }
#include <vok/rows/dft.inc>

// Step 3 isn't told its direction: it compares the line function it was given with the node's
// backward one, and takes anything else as forward. The scaling loop does nothing for n of 0 or
// less.
#define FOUR_STEP(letter, T, R, scal)                                                                                  \
    i32 vok_dft_x##letter##_4step_1_2(vok_dft_node* node, i64 len1, i64 len2, T* source, T* target, vok_dft_line, i64, \
                                      void*, vok_dft_four_step* record, i64, i64 direction)                            \
    {                                                                                                                  \
        return first_sweep<R>(*node, len1, len2, source, target, record, direction);                                   \
    }                                                                                                                  \
    i32 vok_dft_x##letter##_4step_3(T* data, i64 len1, i64, i64, vok_dft_line line, i64, vok_dft_node* node, void*,    \
                                    R scale)                                                                           \
    {                                                                                                                  \
        const bool backward = line == node->backward_##letter;                                                         \
        return second_sweep<R>(data, len1, *node, backward ? Direction::backward : Direction::forward, scale);         \
    }                                                                                                                  \
    void vok_dft_dft_##scal(const i64* n, const R* scale, T* x, const i64* incx)                                       \
    {                                                                                                                  \
        for (i64 i = 0; i < *n; ++i) x[i * *incx] *= *scale;                                                           \
    }                                                                                                                  \
    void vok_dft_scatter_##letter##_##letter(i64 rows, i64 columns, const T* x, i64 ldx, T* target, i64 stride, i64)   \
    {                                                                                                                  \
        core::trans::transpose(rows, columns, x, ldx, target, stride);                                                 \
    }
// The letter goes into the function names and also picks the node's member, backward_c or
// backward_z, so it has to match the precision.
FOUR_STEP(c, vok_complex8, float, csscal)
FOUR_STEP(z, vok_complex16, double, zdscal)

}  // extern "C"
