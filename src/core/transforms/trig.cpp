// Trigonometric transforms of single lines by their C names.
#include "core/transforms/trig.hpp"

#include "common/buffer.hpp"

namespace vok::core::fft {

template <class R> void transform_single(R* f, const i64* parameters, bool forward, i64* status)
try {
    *status = 1;
    const i64 n = parameters[0], kind = parameters[1];
    if (!Trig<R>::exists(n, kind)) return;
    const auto trig = trig_of<R>(n, kind);
    const Buffer<Point<R>> points(n + 1 + trig->workspace());
    if (!points) return;
    // Only the values that the kind transforms may be touched.
    const i64 first = kind == VOK_TRIG_SINE, last = kind == VOK_TRIG_COSINE ? n : n - 1;
    for (i64 i = 0; i <= n; ++i) points[i] = Point<R>{};
    for (i64 i = first; i <= last; ++i) points[i].re[0] = f[i];
    trig->run(forward, points.data(), &points[n + 1]);
    for (i64 i = first; i <= last; ++i) f[i] = points[i].re[0];
    *status = 0;
} catch (const std::bad_alloc&) {
}

}  // namespace vok::core::fft

extern "C" {

#define BOTH_WAYS(letter, R)                                                                            \
    void vok_pdett_##letter##_forward_trig_transform(R* f, void*, const int64_t* parameters, const R*,  \
                                                     int64_t* status)                                   \
    {                                                                                                   \
        vok::core::fft::transform_single(f, parameters, true, status);                                  \
    }                                                                                                   \
    void vok_pdett_##letter##_backward_trig_transform(R* f, void*, const int64_t* parameters, const R*, \
                                                      int64_t* status)                                  \
    {                                                                                                   \
        vok::core::fft::transform_single(f, parameters, false, status);                                 \
    }
BOTH_WAYS(d, double)
BOTH_WAYS(s, float)

}  // extern "C"
