// Long one-dimensional transforms as two sweeps of short ones. An input of len1 * len2 points is a matrix of
// len2 rows stored by columns; the first sweep transforms its rows, the second the columns of the result. With
// w(n) = exp(-2 pi i / n), point k + len1 * q of the spectrum is the sum over j < len2 of
//
//   w(len2)^(jq) * w(len1 len2)^(jk) * (sum of x(j + len2 * i) w(len1)^(ik) over i < len1).
#include <vok/core_service.h>
#include <vok/core_trans.h>

#include <algorithm>
#include <atomic>
#include <optional>

#include "core/transforms/engine.hpp"
#include "layer/transforms/dft_memory.hpp"

namespace vok::dft {

namespace {

constexpr i64 line_alignment = 4096;

// The core's routines of one precision.
template <class T> struct Kernels;
#define KERNELS(T, real, letter, scaling, factors)                             \
    template <> struct Kernels<T> {                                            \
        using R = real;                                                        \
        static constexpr auto first_sweep = vok_dft_x##letter##_4step_1_2;     \
        static constexpr auto second_sweep = vok_dft_x##letter##_4step_3;      \
        static constexpr auto scale = vok_dft_dft_##scaling;                   \
        static constexpr auto scatter = vok_dft_scatter_##letter##_##letter;   \
        static vok_dft_line line(const vok_dft_node& node, bool forward)       \
        {                                                                      \
            return forward ? node.forward_##letter : node.backward_##letter;   \
        }                                                                      \
        static R factor(const vok_dft_node& node, bool forward)                \
        {                                                                      \
            return forward ? node.forward_##factors : node.backward_##factors; \
        }                                                                      \
    };
KERNELS(vok_complex8, float, c, csscal, scale_s)
KERNELS(vok_complex16, double, z, zdscal, scale)
#undef KERNELS

// The matrix between the sweeps: the record's own for the first transform that asks, else a private one.
class WorkMatrix {
public:
    WorkMatrix(vok_dft_four_step& record, size_t bytes)
    {
        if (claim(record)) {
            record_ = &record;
            data_ = record.work_cache;
        } else {
            own_.emplace(memory_hooks(nullptr), bytes, 64);
            data_ = own_->get();
        }
    }
    ~WorkMatrix()
    {
        if (record_) std::atomic_ref(record_->work_busy) = 0;
    }
    WorkMatrix(const WorkMatrix&) = delete;
    WorkMatrix& operator=(const WorkMatrix&) = delete;

    void* data() const { return data_; }

private:
    static bool claim(vok_dft_four_step& record)
    {
        const std::atomic_ref busy(record.work_busy);
        return !busy.load(std::memory_order_relaxed) && busy.exchange(1) == 0;
    }

    vok_dft_four_step* record_ = nullptr;
    std::optional<HookedBlock> own_;
    void* data_;
};

template <class T> struct Transform {
    using Core = Kernels<T>;
    using R = typename Core::R;

    vok_dft_node& top;
    bool forward;
    vok_dft_four_step& record = *top.four_step;
    i64 len1 = record.len1, len2 = record.len2, ld = record.ld;

    i32 first_sweep(T* source, T* target, void* workspace) const
    {
        return Core::first_sweep(&top, len1, len2, source, target, Core::line(*record.first_node, forward), len2,
                                 workspace, &record, 0, forward ? 1 : -1);
    }

    // Each column is transformed and scaled; a full block of them is written to its place while it is warm.
    i32 columns(T* work, T* target, void* workspace) const
    {
        constexpr i64 block = 128 / sizeof(T), one = 1;
        const vok_dft_line line = Core::line(*record.second_node, forward);
        const R factor = Core::factor(top, forward);
        for (i64 first = 0; first < len1; first += block) {
            const i64 end = std::min(first + block, len1);
            for (i64 c = first; c < end; ++c) {
                T* const column = work + c * ld;
                if (const i32 status = line(column, column, record.second_node, workspace)) return status;
                if (factor != R(1)) Core::scale(&len2, &factor, column, &one);
            }
            Core::scatter(len2, end - first, work + first * ld, ld, target + first, len1, 1);
        }
        return 0;
    }

    i32 run(T* input, T* output) const
    {
        const bool in_place = top.placement == VOK_DFT_IN_PLACE;
        T* const target = in_place ? input : output;
        // The driver's own memory first. In place, a sweep that finds none for itself can still leave the data changed.
        std::optional<WorkMatrix> work;
        if (record.mode == 0 && !work.emplace(record, size_t(ld * len1) * sizeof(T)).data()) return VOK_DFT_NO_MEMORY;
        const i64 bytes = std::max(record.first_node->work_bytes, record.second_node->work_bytes);
        std::optional<HookedBlock> lines;
        if (bytes && !lines.emplace(memory_hooks(nullptr), size_t(bytes), line_alignment).get())
            return VOK_DFT_NO_MEMORY;
        void* const workspace = lines ? lines->get() : nullptr;

        if (record.mode == 0) {
            T* const matrix = static_cast<T*>(work->data());
            const i32 status = first_sweep(input, matrix, workspace);
            return status ? status : columns(matrix, target, workspace);
        }
        const bool direct = record.mode == 1 && !in_place;
        if (in_place)
            core::imatcopy('C', 'T', len2, len1, T(1), input, len2, len1);
        else if (!direct)
            core::omatcopy('C', 'T', len2, len1, T(1), input, len2, output, len1);
        const i32 status = first_sweep(direct ? input : target, direct ? output : nullptr, workspace);
        if (status) return status;
        return Core::second_sweep(target, len1, len2, ld, Core::line(*record.second_node, forward), len1,
                                  record.second_node, workspace, Core::factor(top, forward));
    }
};

template <class T> i32 transform(vok_dft_node& node, bool forward, T* input, T* output)
{
    if (!core::fft::planned_for<typename Kernels<T>::R>(node.four_step)) return VOK_DFT_NOT_SUPPORTED;
    return Transform<T>{node, forward}.run(input, output);
}

}  // namespace

}  // namespace vok::dft

using namespace vok;

extern "C" {

#define VIA_2D(letter, T)                                                         \
    i32 vok_dft_##letter##1d_via_2d_f(T * input, T * output, vok_dft_node * node) \
    {                                                                             \
        return dft::transform(*node, true, input, output);                        \
    }                                                                             \
    i32 vok_dft_##letter##1d_via_2d_b(T * input, T * output, vok_dft_node * node) \
    {                                                                             \
        return dft::transform(*node, false, input, output);                       \
    }
VIA_2D(c, vok_complex8)
VIA_2D(z, vok_complex16)

}  // extern "C"
