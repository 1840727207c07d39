// Commits descriptors to the threads of this layer, and computes with them.
#include <vok/transforms.h>

#include <algorithm>
#include <bit>
#include <cstddef>

namespace vok::dft {

namespace {

// The core's code reads the nodes by these places.
static_assert(offsetof(vok_dft_node, flags) == 0x34 && offsetof(vok_dft_node, dims) == 0x68 &&
              offsetof(vok_dft_node, batch) == 0x80 && offsetof(vok_dft_node, config_b4) == 0xb4 &&
              offsetof(vok_dft_node, count) == 0xc0 && offsetof(vok_dft_node, placement) == 0xd4 &&
              offsetof(vok_dft_node, in_stride) == 0xe0 && offsetof(vok_dft_node, index) == 0x100 &&
              offsetof(vok_dft_node, forward_scale) == 0x128 && offsetof(vok_dft_node, log2) == 0x150 &&
              offsetof(vok_dft_node, in_distance) == 0x168 && offsetof(vok_dft_node, not_power_of_two) == 0x178 &&
              offsetof(vok_dft_node, previous) == 0x190 && offsetof(vok_dft_node, backward_c) == 0x1a0 &&
              offsetof(vok_dft_node, max_length) == 0x250 && offsetof(vok_dft_node, work_bytes) == 0x290 &&
              offsetof(vok_dft_node, shared_2a0) == 0x2a0 && offsetof(vok_dft_node, four_step) == 0x2b8 &&
              offsetof(vok_dft_node, one_2c8) == 0x2c8);

// A bit in the top node's flags. It is cleared only after the core has returned 0, so a commit
// that fails on the way leaves it as it was.
constexpr uint8_t uncommitted = 0x10;

// One more node for each further dimension.
i32 build_chain(vok_dft_node& top)
{
    // The top itself stands for dimension 0, so three dimensions add two nodes, for the entries 1
    // and 2, and one dimension adds none.
    vok_dft_node* last = &top;
    for (i32 k = 1; k < top.dims; ++k) {
        // A link that is already set is refused and not overwritten, as the nodes behind it would
        // be lost.
        if (last->next) return VOK_DFT_ALREADY_COMMITTED;
        // Each new node has a single dimension, its own entry of the top's array. The call fills
        // `last->next` and so links the node itself. After a failure the nodes made before it stay
        // linked to the top.
        const i32 status =
            vok_dft_create_node(&last->next, top.config_b8, top.config_b4, 1, &top.dimension[k], top.memory_mode);
        if (status) return status;
        last->next->previous = last;
        last = last->next;
    }
    return 0;
}

// Products wrap where they overflow; the core refuses such lengths.
i64 wrapping_product(i64 a, i64 b) { return i64(uint64_t(a) * uint64_t(b)); }

// Walks the chain and the array of dimensions in step, so build_chain must have completed the
// chain. The top gathers the running products, and each node keeps them up to and including its
// own dimension. Lengths 8, 6 and 5 leave 8, 48 and 240 as products in turn, and 5, 30 and 150 as
// half products; the top ends with 240 and 150.
void describe_dimensions(vok_dft_node& top)
{
    top.product = top.half_product = 1;
    i64 longest = 1, k = 0;
    if (top.dims > 0)
        for (vok_dft_node* node = &top; node; node = node->next, ++k) {
            const vok_dft_dimension& dimension = top.dimension[k];
            const i64 length = dimension.length;
            node->dims_copy = top.dims_copy;
            node->index = k;
            node->length = length;
            // A real transform of n points is determined by n / 2 + 1 points of its spectrum, the
            // others being their conjugates: 5 for n = 8, 4 for n = 7. Only the first dimension is
            // cut like that.
            node->half_length = k == 0 ? length / 2 + 1 : length;
            node->in_stride = dimension.in_stride;
            node->out_stride = dimension.out_stride;
            // A power of two has a single bit set: 16 has one, 12 = 8 + 4 has two.
            node->not_power_of_two = std::popcount(uint64_t(length)) > 1;
            // Rounded down: 3 for both 8 and 12. A length of 0 gives -1.
            node->log2 = i64(std::bit_width(uint64_t(length))) - 1;
            top.product = wrapping_product(top.product, length);
            top.half_product = wrapping_product(top.half_product, node->half_length);
            node->product = top.product;
            node->half_product = top.half_product;
            longest = std::max(longest, length);
        }
    // The longest length is known only after the first walk, so it takes a second one.
    for (vok_dft_node* node = &top; node; node = node->next) node->max_length = longest;
}

// The shortest dimension that isn't trivial applies the scale factors: its lines are the cheapest to scale.
void place_scale(vok_dft_node& top)
{
    // Needs the lengths from describe_dimensions. Every other node keeps factors of 1, so that the
    // scale is applied once and not once for each dimension.
    vok_dft_node* chosen = &top;
    for (vok_dft_node* node = &top; node; node = node->next) {
        node->forward_scale = node->backward_scale = 1;
        node->forward_scale_s = node->backward_scale_s = 1;
        // A chosen length of 1 gives way to any length from 2 on, later only to a shorter one. For
        // lengths 1, 16 and 4 the choice moves from the top to 16 and then to 4. Of equal lengths
        // the first stays, and if all are 1, the top does.
        if (node->length >= 2 && (chosen->length == 1 || node->length < chosen->length)) chosen = node;
    }
    chosen->forward_scale = top.user_forward_scale;
    chosen->backward_scale = top.user_backward_scale;
    // Single precision reads its own copies, as the sweeps in four_step.cpp do for vok_complex8.
    chosen->forward_scale_s = float(top.user_forward_scale);
    chosen->backward_scale_s = float(top.user_backward_scale);
}

// Copies to each node what holds for the whole transform, so that code which is handed one node
// needn't look for the top. The walk includes the top, which gets the batch's count and distances
// in this way too; the compute functions below read the count there.
void share_settings(vok_dft_node& top)
{
    for (vok_dft_node* node = &top; node; node = node->next) {
        node->count = top.batch->count;
        node->in_distance = top.batch->in_distance;
        node->out_distance = top.batch->out_distance;
        node->shared_c8 = top.shared_c8;
        node->shared_d0 = top.shared_d0;
        node->placement = top.placement;
        node->shared_d8 = top.shared_d8;
        node->shared_f0 = top.shared_f0;
        node->shared_2a0 = top.shared_2a0;
        node->shared_2ac = top.shared_2ac;
    }
    top.one_2a4 = top.one_2c8 = 1;
}

// The order matters: dims_copy is set before describe_dimensions hands it on, the chain must exist
// before anything walks it, and place_scale compares lengths that describe_dimensions has stored.
// The core comes last, since it reads the finished nodes.
i32 commit(vok_dft_node& top, i32 (*commit_core)(vok_dft_node*))
{
    top.prepare(&top);
    top.dims_copy = top.dims;
    if (const i32 status = build_chain(top)) return status;
    describe_dimensions(top);
    place_scale(top);
    share_settings(top);
    const i32 status = commit_core(&top);
    // The complement is an int after promotion, so it is cut back to the width of the flags; the
    // other bits stay.
    if (status == 0) top.flags &= uint8_t(~uncommitted);
    return status;
}

}  // namespace

}  // namespace vok::dft

using namespace vok;

extern "C" {

// One exported function for each form that the rows list, with the core's routine of the same form
// passed to commit.
#define COMMIT(form)                                                      \
    i32 vok_dft_commit_node_##form##_omp(vok_dft_node* node)              \
    {                                                                     \
        return dft::commit(*node, vok_dft_commit_descriptor_core_##form); \
    }
#include <vok/rows/dft_commit.inc>

// Makes two functions from one row: one that is given `data` alone, and through OUT_OF_PLACE one
// with separate input and output of the same type. OUT_OF_PLACE may be defined further down,
// because macros are expanded only where the rows use them.
#define IN_PLACE_AND_OUT(direction, letters, type)                                                               \
    i32 vok_dft_compute_##direction##_##letters##_par(const vok_dft_descriptor* handle, type* data, void* extra) \
    {                                                                                                            \
        if (!data) return VOK_DFT_NO_DATA;                                                                       \
        return vok_dft_x##letters##direction(handle->node, data, handle->node->count, extra);                    \
    }                                                                                                            \
    OUT_OF_PLACE(direction, letters, type, type)
// For transforms whose two sides differ in type. `data` alone decides about VOK_DFT_NO_DATA;
// `second` is handed on as given.
#define BETWEEN_TYPES(direction, letters, from, to)                                                             \
    i32 vok_dft_compute_##direction##_##letters##_par(const vok_dft_descriptor* handle, from* data, to* second, \
                                                      void* extra)                                              \
    {                                                                                                           \
        if (!data) return VOK_DFT_NO_DATA;                                                                      \
        return vok_dft_x##letters##direction(handle->node, data, second, handle->node->count, extra);           \
    }                                                                                                           \
    OUT_OF_PLACE(direction, letters, from, to)
// Both pointers must be set here. The count comes from the node, where share_settings put it, so
// the descriptor has to be committed first.
#define OUT_OF_PLACE(direction, letters, from, to)                                                                   \
    i32 vok_dft_compute_##direction##_##letters##_out_par(const vok_dft_descriptor* handle, from* input, to* output, \
                                                          void* extra)                                               \
    {                                                                                                                \
        if (!input || !output) return VOK_DFT_NO_DATA;                                                               \
        return vok_dft_x##letters##direction##_out(handle->node, input, output, handle->node->count, extra);         \
    }
#include <vok/rows/dft.inc>

}  // extern "C"
