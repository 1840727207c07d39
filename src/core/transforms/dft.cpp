// Fourier transforms: one dimension after the other, many lines at once.
#include <vok/core_dft.h>

#include <bit>
#include <new>

#include "core/transforms/engine.hpp"

namespace vok::core::fft {

namespace {

template <class R> using Complex = std::complex<R>;

template <class R> R scale_of(const vok_dft_node& node, Direction direction)
{
    return R(direction == Direction::forward ? node.forward_scale : node.backward_scale);
}

// The dimensions of a transform and the batch behind them, as this direction reads and writes them.
std::vector<Axis> axes_of(const vok_dft_node& top, i64 count, Direction direction)
{
    const auto axis = [&](i64 length, i64 in, i64 out) {
        return direction == Direction::forward ? Axis{length, in, out} : Axis{length, out, in};
    };
    std::vector<Axis> axes;
    for (const vok_dft_node* node = &top; node; node = node->next)
        axes.push_back(axis(node->length, node->in_stride, node->out_stride));
    axes.push_back(axis(count, top.in_distance, top.out_distance));
    return axes;
}

// The same for data that is replaced by values of its own type.
std::vector<Axis> replaced_axes_of(const vok_dft_node& top, i64 count)
{
    std::vector<Axis> axes = axes_of(top, count, Direction::forward);
    for (Axis& axis : axes) axis.out = axis.in;
    return axes;
}

std::vector<Axis> without(std::vector<Axis> axes, size_t index)
{
    axes.erase(axes.begin() + i64(index));
    return axes;
}

// A sweep over lines side by side, as the halves of a long transform have them.
template <class R>
i32 sweep_neighbours(const vok_dft_node& node, const Sweep<R>& sweep, Lines<R> from, Lines<R> to, i64 lines)
{
    const LineSet set({{lines, from.distance, to.distance}});
    return sweep_lines(node, sweep, {sweep.plan.length(), from.step, to.step}, set, from.x, to.x);
}

template <class R>
i32 transform_single(const vok_dft_node& top, const EngineOf<R>& engine, Direction direction, R scale, Lines<R> from,
                     Lines<R> to, Complex<R>* between)
{
    return engine.single->transform(direction, scale, from, to, between,
                                    [&](const auto&... arguments) { return sweep_neighbours<R>(top, arguments...); });
}

// Transforms complex lines along one dimension.
template <class R>
i32 transform_axis(const vok_dft_node& top, const vok_dft_node& node, Direction direction,
                   const std::vector<Axis>& axes, size_t index, Complex<R>* x, Complex<R>* y)
{
    const EngineOf<R>& engine = engine_of<R>(node);
    const R scale = scale_of<R>(node, direction);
    const LineSet set(without(axes, index));
    const Axis& along = axes[index];
    if (!engine.single) return sweep_lines(top, Sweep<R>{*engine.plan, direction, scale}, along, set, x, y);

    const Between<R> between(engine, along.length);
    if (!between) return VOK_DFT_NO_MEMORY;
    return set.each_line([&](i64 in, i64 out) {
        return transform_single<R>(top, engine, direction, scale, {x + in, along.in, 0}, {y + out, along.out, 0},
                                   between.data());
    });
}

template <class R> i32 transform(const vok_dft_node& top, Direction direction, Complex<R>* x, Complex<R>* y, i64 count)
{
    std::vector<Axis> axes = x == y ? replaced_axes_of(top, count) : axes_of(top, count, direction);
    size_t index = 0;
    for (const vok_dft_node* node = &top; node; node = node->next, ++index) {
        const i32 status = transform_axis(top, *node, direction, axes, index, index ? y : x, y);
        if (status) return status;
        if (!index)
            for (Axis& axis : axes) axis.in = axis.out;
    }
    return 0;
}

// Two real lines make one complex line: its spectrum holds both, told apart by their symmetry.
template <class R> void split_spectrum(i64 n, const Point<R>* mixed, Point<R>* a, Point<R>* b)
{
    for (i64 k = 0; k <= n / 2; ++k) {
        const Point<R> z = mixed[k], mirrored = mixed[k ? n - k : 0];
        a[k] = Point<R>{z.re + mirrored.re, z.im - mirrored.im} * R(0.5);
        b[k] = Point<R>{z.im + mirrored.im, mirrored.re - z.re} * R(0.5);
    }
}

template <class R> void mix_spectra(i64 n, const Point<R>* a, const Point<R>* b, Point<R>* mixed)
{
    for (i64 k = 1; k <= n / 2; ++k) {
        mixed[n - k] = {a[k].re + b[k].im, b[k].re - a[k].im};
        if (2 * k < n) mixed[k] = {a[k].re - b[k].im, a[k].im + b[k].re};
    }
    // The values that are their own mirror image are real.
    mixed[0] = {a[0].re, b[0].re};
    if (n % 2 == 0) mixed[n / 2] = {a[n / 2].re, b[n / 2].re};
}

// Dimension 0 between real and complex values, up to twice as many lines as there are lanes at once.
template <class R> struct RealSweep {
    const vok_dft_node& top;
    Direction direction;
    const Plan<R>& plan;
    R scale;

    template <class From, class To> i32 run(const std::vector<Axis>& axes, From* x, To* y) const
    {
        const LineSet set(without(axes, 0));
        const Axis along = axes[0], neighbours = set.neighbours();
        const i64 n = plan.length(), half = n / 2 + 1;
        return set.template each_group<R>(
            top, n, 2 * lanes<R>, 2 * plan.room() + 2 * half, [&](i64, i64 in, i64 out, i64 count, Point<R>* points) {
                Point<R>*const spare = points + plan.room(), *const a = spare + plan.room(), *const b = a + half;
                const i64 count_a = std::min(count, lanes<R>), count_b = count - count_a;
                if constexpr (std::is_same_v<From, R>) {
                    load_real(n, x + in, along.in, neighbours.in, count, points);
                    const Point<R>* result = plan.run(direction, points, spare);
                    split_spectrum(n, result, a, b);
                    for (i64 k = 0; k < 2 * half; ++k) a[k] = a[k] * scale;
                    const Lines<R> lines{y + out, along.out, neighbours.out};
                    store(half, a, lines, count_a);
                    store(half, b, lines.from(lanes<R>), count_b);
                } else {
                    const Lines<R> lines{x + in, along.in, neighbours.in};
                    load(half, lines, count_a, a);
                    load(half, lines.from(lanes<R>), count_b, b);
                    mix_spectra(n, a, b, points);
                    Point<R>* const result = plan.run(direction, points, spare);
                    for (i64 k = 0; k < n; ++k) result[k] = result[k] * scale;
                    store_real(n, result, y + out, along.out, neighbours.out, count);
                }
            });
    }
};

// A long real line alone goes the way of complex ones.
template <class R, class From, class To>
i32 transform_real_alone(const vok_dft_node& top, Direction direction, const std::vector<Axis>& axes, From* x, To* y)
{
    const i64 n = top.length, in_step = axes[0].in, out_step = axes[0].out;
    const Buffer<Complex<R>> whole(n);
    const Between<R> between(engine_of<R>(top), n);
    if (!whole || !between) return VOK_DFT_NO_MEMORY;
    const Lines<R> line{whole.data(), 1, 0};
    const auto each_point = [&](i64 points, const auto& body) {
        share(top, points, 1, [&](i64 first, i64 last) {
            for (i64 k = first; k < last; ++k) body(k);
            return 0;
        });
    };
    return LineSet(without(axes, 0)).each_line([&](i64 in, i64 out) {
        each_point(n, [&](i64 k) {
            if constexpr (std::is_same_v<From, R>)
                whole[k] = x[in + k * in_step];
            else
                whole[k] = k <= n / 2 ? x[in + k * in_step] : std::conj(x[in + (n - k) * in_step]);
        });
        const i32 status = transform_single<R>(top, engine_of<R>(top), direction, scale_of<R>(top, direction), line,
                                               line, between.data());
        each_point(std::is_same_v<To, R> ? n : n / 2 + 1, [&](i64 k) {
            if constexpr (std::is_same_v<To, R>)
                y[out + k * out_step] = whole[k].real();
            else
                y[out + k * out_step] = whole[k];
        });
        return status;
    });
}

template <class R, class From, class To>
i32 transform_real_lines(const vok_dft_node& top, Direction direction, const std::vector<Axis>& axes, From* x, To* y)
{
    const EngineOf<R>& engine = engine_of<R>(top);
    if (engine.single) return transform_real_alone<R>(top, direction, axes, x, y);
    return RealSweep<R>{top, direction, *engine.plan, scale_of<R>(top, direction)}.run(axes, x, y);
}

template <class R> i32 transform_real(const vok_dft_node& top, R* x, Complex<R>* y, i64 count)
{
    std::vector<Axis> axes = axes_of(top, count, Direction::forward);
    if (const i32 status = transform_real_lines<R>(top, Direction::forward, axes, x, y)) return status;
    axes[0].length = top.length / 2 + 1;
    for (Axis& axis : axes) axis.in = axis.out;
    size_t index = 1;
    for (const vok_dft_node* node = top.next; node; node = node->next, ++index)
        if (const i32 status = transform_axis(top, *node, Direction::forward, axes, index, y, y)) return status;
    return 0;
}

template <class R> i32 transform_real(const vok_dft_node& top, Complex<R>* x, R* y, i64 count)
{
    std::vector<Axis> axes = axes_of(top, count, Direction::backward);
    std::vector<Axis> inner = axes;
    inner[0].length = top.length / 2 + 1;

    // The input stays as it is, so that all dimensions but one work on a copy.
    Buffer<Complex<R>> copy;
    if (top.next && static_cast<const void*>(x) != y) {
        i64 size = 1;
        for (Axis& axis : inner) {
            axis.out = size;
            size *= axis.length;
        }
        copy = Buffer<Complex<R>>(size);
        if (!copy) return VOK_DFT_NO_MEMORY;
    } else {
        for (Axis& axis : inner) axis.out = axis.in;
    }
    Complex<R>* const spectrum = copy ? copy.data() : x;
    size_t index = 1;
    for (const vok_dft_node* node = top.next; node; node = node->next, ++index) {
        const i32 status =
            transform_axis(top, *node, Direction::backward, inner, index, index == 1 ? x : spectrum, spectrum);
        if (status) return status;
        for (Axis& axis : inner) axis.in = axis.out;
    }
    for (size_t i = 0; i < axes.size(); ++i) axes[i].in = inner[i].in;
    return transform_real_lines<R>(top, Direction::backward, axes, spectrum, y);
}

// Real values to real values, one dimension: a line of n holds Re 0, Re 1, Im 1, Re 2 ... of its spectrum.
template <class R> i32 transform_packed(const vok_dft_node& top, Direction direction, R* x, R* y, i64 count)
{
    if (top.next) return VOK_DFT_NOT_SUPPORTED;
    const i64 n = top.length, half = n / 2 + 1;
    const std::vector<Axis> axes = replaced_axes_of(top, count);
    const Buffer<Complex<R>> spectrum(half * count);
    if (!spectrum) return VOK_DFT_NO_MEMORY;
    const bool forward = direction == Direction::forward;
    const auto each_packed = [&](R* packed, const auto& body) {
        for (i64 line = 0; line < count; ++line)
            for (i64 k = 0; k < n; ++k) {
                R* const parts = reinterpret_cast<R*>(&spectrum[line * half + (k + 1) / 2]);
                body(packed[line * axes[1].in + k * axes[0].in], parts[k && k % 2 == 0]);
            }
    };
    if (forward) {
        const std::vector<Axis> halves{{n, axes[0].in, 1}, {count, axes[1].in, half}};
        const i32 status = transform_real_lines<R>(top, direction, halves, x, spectrum.data());
        if (!status) each_packed(y, [](R& packed, R part) { packed = part; });
        return status;
    }
    each_packed(x, [](R packed, R& part) { part = packed; });
    const std::vector<Axis> halves{{n, 1, axes[0].out}, {count, half, axes[1].out}};
    return transform_real_lines<R>(top, direction, halves, spectrum.data(), y);
}

template <Direction direction, class From, class To> i32 compute(const vok_dft_node* node, From* x, To* y, i64 count)
try {
    if constexpr (!std::is_same_v<From, To>)
        return transform_real(*node, x, y, count);
    else if constexpr (std::is_floating_point_v<From>)
        return transform_packed(*node, direction, x, y, count);
    else
        return transform(*node, direction, x, y, count);
} catch (const std::bad_alloc&) {
    return VOK_DFT_NO_MEMORY;
}

// One line of adjoining points, in the caller's workspace.
template <class R, Direction direction>
i32 transform_line(void* input, void* output, vok_dft_node* node, void* workspace)
{
    const EngineOf<R>& engine = engine_of<R>(*node);
    const Lines<R> from{static_cast<Complex<R>*>(input), 1, 0}, to{static_cast<Complex<R>*>(output), 1, 0};
    Point<R>* const points = static_cast<Point<R>*>(workspace);
    if (!engine.single) {
        Sweep<R>{*engine.plan, direction}.run(from, to, 0, 1, points);
        return 0;
    }
    const auto run = [&](const Sweep<R>& sweep, Lines<R> x, Lines<R> y, i64 lines) {
        for (i64 line = 0; line < lines; line += lanes<R>)
            sweep.run(x, y, line, std::min(lanes<R>, lines - line), points);
        return 0;
    };
    Complex<R>* const between = reinterpret_cast<Complex<R>*>(points + engine.single->workspace());
    return engine.single->transform(direction, R(1), from, to, between, run);
}

template <class R> void install(vok_dft_node& node, std::unique_ptr<EngineOf<R>> engine)
{
    const i64 points = engine->single ? engine->single->workspace() : 2 * engine->plan->room();
    node.work_bytes = points * i64(sizeof(Point<R>)) + node.length * i64(sizeof(Complex<R>));
    delete static_cast<Engine*>(node.engine);
    node.engine = static_cast<Engine*>(engine.release());
    node.forward_c = transform_line<float, Direction::forward>;
    node.backward_c = transform_line<float, Direction::backward>;
    node.forward_z = transform_line<double, Direction::forward>;
    node.backward_z = transform_line<double, Direction::backward>;
}

void free_four_step(vok_dft_node& node);

void free_node(vok_dft_node* node)
{
    if (!node) return;
    free_four_step(*node);
    delete static_cast<Engine*>(node->engine);
    delete node;
}

void free_children(vok_dft_node& top)
{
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

template <class R> i32 commit(vok_dft_node* top)
try {
    // The layer's products wrap where they overflow; here is where that is noticed.
    i64 points = 1;
    for (vok_dft_node* node = top; node; node = node->next)
        if (node->length < 1 || __builtin_mul_overflow(points, node->length, &points)) return VOK_DFT_WRONG_LENGTH;
    i64 bytes;
    if (top->count < 0 || __builtin_mul_overflow(points, i64(sizeof(Complex<R>)), &bytes) ||
        __builtin_mul_overflow(bytes, std::max<i64>(top->count, 1), &bytes))
        return VOK_DFT_WRONG_LENGTH;
    for (vok_dft_node* node = top; node; node = node->next) {
        const i64 lines = points / node->length * std::max<i64>(top->count, 1);
        install(*node, std::make_unique<EngineOf<R>>(node->length, lines));
    }
    return 0;
} catch (const std::bad_alloc&) {
    return VOK_DFT_NO_MEMORY;
}

// A child for one of the two sweeps of a long transform, which takes its lines together or one by one.
template <class R> vok_dft_node* half_node(const vok_dft_node& parent, i64 length)
{
    auto node = std::make_unique<vok_dft_node>();
    node->length = length;
    node->hooks = parent.hooks;
    auto engine = std::make_unique<EngineOf<R>>(length, 1);
    if (!engine->plan) engine->plan = std::make_unique<Plan<R>>(length);
    install(*node, std::move(engine));
    return node.release();
}

template <class R> i32 plan_four_step(vok_dft_node& node, i64 len1, i64 len2, i32 mode)
try {
    free_four_step(node);
    node.four_step = new vok_dft_four_step{};
    vok_dft_four_step& record = *node.four_step;
    record.len1 = len1;
    record.len2 = record.ld = len2;
    record.mode = mode;
    record.first_node = half_node<R>(node, len1);
    record.second_node = half_node<R>(node, len2);
    if (mode == 0 && !(record.work_cache = vok_serv_malloc(size_t(len1 * len2) * sizeof(Complex<R>), 64)))
        throw std::bad_alloc();
    return 0;
} catch (const std::bad_alloc&) {
    free_four_step(node);
    return VOK_DFT_NO_MEMORY;
}

// The first sweep: len2 lines of len1 points, then the turn between the sweeps. With a target the source
// stands as the program stores it, else it has been transposed, so that its lines adjoin.
template <class R>
i32 first_sweep(const vok_dft_node& node, i64 len1, i64 len2, Complex<R>* source, Complex<R>* target,
                const vok_dft_four_step& record, i64 direction)
try {
    const Roots<R> roots(len1 * len2);
    const Sweep<R> sweep{*engine_of<R>(*record.first_node).plan,
                         direction > 0 ? Direction::forward : Direction::backward, 1, &roots};
    const Lines<R> adjoining{target ? target : source, 1, len1}, stored{source, len2, 1}, columns{target, record.ld, 1};
    return sweep_neighbours(node, sweep, target ? stored : adjoining, record.mode == 0 ? columns : adjoining, len2);
} catch (const std::bad_alloc&) {
    return VOK_DFT_NO_MEMORY;
}

template <class R> i32 second_sweep(Complex<R>* data, i64 len1, const vok_dft_node& node, Direction direction, R scale)
{
    const Lines<R> lines{data, len1, 1};
    return sweep_neighbours(node, Sweep<R>{*engine_of<R>(node).plan, direction, scale}, lines, lines, len1);
}

// Runs before each commit: what an earlier one left is given back first.
void prepare_node(vok_dft_node* node)
{
    free_children(*node);
    free_four_step(*node);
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
    if (!descriptor || dims > i32(std::size(descriptor->dimension))) return nullptr;
    descriptor->node = new (std::nothrow) vok_dft_node{};
    if (!descriptor->node) return nullptr;
    i64 in = 1, out = 1;
    for (i32 k = 0; k < dims; ++k) {
        const i64 length = lengths[k], half = real && k == 0 ? length / 2 + 1 : length;
        const bool widened = real && k == 0 && placement == VOK_DFT_IN_PLACE;
        descriptor->dimension[k] = {length, in, out, {}};
        // Too many points are refused by the commit.
        if (__builtin_mul_overflow(in, widened ? 2 * half : length, &in)) in = 0;
        if (__builtin_mul_overflow(out, half, &out)) out = 0;
    }
    descriptor->batch = {1, in, out};
    vok_dft_node& node = *descriptor->node;
    node.dims = dims;
    node.dimension = descriptor->dimension;
    node.batch = &descriptor->batch;
    node.hooks = &descriptor->hooks;
    node.prepare = prepare_node;
    node.fill_hooks = fill_hooks;
    node.user_forward_scale = node.user_backward_scale = 1;
    node.placement = placement;
    return descriptor.release();
}

void vok_dft_free_descriptor(vok_dft_descriptor* descriptor)
{
    if (!descriptor) return;
    free_children(*descriptor->node);
    free_node(descriptor->node);
    delete descriptor;
}

i32 vok_dft_create_node(vok_dft_node** slot, i32 config_b8, i32 config_b4, i32 dims, const vok_dft_dimension* dimension,
                        i64 memory_mode)
{
    *slot = new (std::nothrow) vok_dft_node{};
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
    if (len1 < 1 || len2 < 1 || node->length % len1 || node->length / len1 != len2) return VOK_DFT_WRONG_LENGTH;
    const bool single = dynamic_cast<EngineOf<float>*>(static_cast<Engine*>(node->engine));
    return single ? plan_four_step<float>(*node, len1, len2, mode) : plan_four_step<double>(*node, len1, len2, mode);
}

// The precision is the first letter of the form.
#define COMMIT(form)                                                         \
    i32 vok_dft_commit_descriptor_core_##form(vok_dft_node* node)            \
    {                                                                        \
        return #form[0] == 'd' ? commit<double>(node) : commit<float>(node); \
    }
#include <vok/rows/dft_commit.inc>

#define IN_PLACE_AND_OUT(direction, letters, type)                                                           \
    i32 vok_dft_x##letters##direction(vok_dft_node* node, type* data, i64 count, void*)                      \
    {                                                                                                        \
        return compute<Direction::direction>(node, data, data, count);                                       \
    }                                                                                                        \
    i32 vok_dft_x##letters##direction##_out(vok_dft_node* node, type* input, type* output, i64 count, void*) \
    {                                                                                                        \
        return compute<Direction::direction>(node, input, output, count);                                    \
    }
#define BETWEEN_TYPES(direction, letters, from, to)                                                        \
    i32 vok_dft_x##letters##direction(vok_dft_node* node, from* data, to*, i64 count, void*)               \
    {                                                                                                      \
        return compute<Direction::direction>(node, data, reinterpret_cast<to*>(data), count);              \
    }                                                                                                      \
    i32 vok_dft_x##letters##direction##_out(vok_dft_node* node, from* input, to* output, i64 count, void*) \
    {                                                                                                      \
        return compute<Direction::direction>(node, input, output, count);                                  \
    }
#include <vok/rows/dft.inc>

#define FOUR_STEP(letter, T, R, scal)                                                                                  \
    i32 vok_dft_x##letter##_4step_1_2(vok_dft_node* node, i64 len1, i64 len2, T* source, T* target, vok_dft_line, i64, \
                                      void*, vok_dft_four_step* record, i64, i64 direction)                            \
    {                                                                                                                  \
        return first_sweep<R>(*node, len1, len2, source, target, *record, direction);                                  \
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
FOUR_STEP(c, vok_complex8, float, csscal)
FOUR_STEP(z, vok_complex16, double, zdscal)

}  // extern "C"
