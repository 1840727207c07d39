#include "layer/solver/disk/disk_solve.hpp"

#include <atomic>

#include "common/split.hpp"
#include "layer/parallel/runner.hpp"
#include "layer/parallel/wait.hpp"

namespace vok::solver {
namespace {

// A window of this size is still in the cache of the thread that read it when its turn comes.
constexpr i64 window_bytes = 1 << 19;

// Right-hand sides go through a window in chunks of about so many, or of more if the threads are too few for that.
constexpr i64 least_columns_of_a_chunk = 4;

// Each runner reads a window into its own part of the buffers, and takes the chunks of right-hand sides through it,
// each as soon as it has left the window before. So reading overlaps with the sweep, and the chunks with each other.
void pass_windows(i64 windows, i64 runners, i64 chunks, FunctionRef<void(i64 window, i64 runner)> read,
                  FunctionRef<void(i64 window, i64 chunk)> sweep)
{
    struct alignas(64) Turn {
        std::atomic<i64> window = 0;
    };
    Array<Turn> turns(chunks);
    std::atomic<bool> failed = false;
    run_in_order(windows, runners, [&](i64 window, i64 runner) {
        try {
            if (!failed) read(window, runner);
        } catch (...) {
            failed = true;
            throw;
        }
        for (i64 chunk = 0; chunk < chunks; ++chunk) {
            wait_until([&] { return turns[chunk].window == window || failed; });
            if (failed) return;
            sweep(window, chunk);
            turns[chunk].window = window + 1;
        }
    });
}

template <class T> Room window_for(Room largest)
{
    const i64 values = std::max<i64>(largest.lower, window_bytes / sizeof(T));
    return {largest.rows > 0 ? values : 0, values, largest.upper > 0 ? values : 0};
}

template <class T, class I> class WindowRunner {
public:
    WindowRunner(const StoredFactor<T, I>& stored, bool transposed, Vectors<T> x)
        : stored_(stored),
          buffers_(stored),
          transposed_(transposed),
          x_(x),
          most_below_(stored.most_below()),
          work_(most_below_ * x.columns)
    {
        const Room largest = stored.largest();
        while (runners_ > 1 && !stored.capacity.holds(largest * runners_)) --runners_;
        window_ = window_for<T>(largest).at_most(stored.capacity / runners_);
    }

    void forward(Range range)
    {
        pass(stored_.runs(range, window_), transposed_, [&](const Sweep<T, I>& sweep, Range window) {
            for (i64 s = window.first; s < window.end; ++s) sweep.forward_step(s, buffers_.panel(s));
        });
    }

    // Reads nothing.
    void diagonal(Range range) const
    {
        const Factor<T, I>& factor = stored_.factor;
        const i64 stride = stored_.diagonal_stride();
        for (i64 s = range.first; s < range.end; ++s) {
            const Shape shape = factor.structure.shape(s);
            diagonal_block(factor.kind, shape.width, stored_.diagonal + stride * shape.first, stride,
                           factor.piv + shape.first, x_.from_row(shape.first));
        }
    }

    void backward(Range range)
    {
        Array<Range> windows = stored_.runs(range, window_);
        std::ranges::reverse(windows);
        pass(windows, !transposed_, [&](const Sweep<T, I>& sweep, Range window) {
            for (i64 s = window.end - 1; s >= window.first; --s) sweep.backward_step(s, buffers_.panel(s));
        });
    }

private:
    void pass(const Array<Range>& windows, bool with_upper, FunctionRef<void(const Sweep<T, I>&, Range)> steps)
    {
        const i64 chunks = std::min(ceil_div(x_.columns, least_columns_of_a_chunk), runners_);
        const auto read = [&](i64 window, i64 runner) {
            buffers_.place(windows[window], window_ * runner);
            buffers_.read(windows[window], with_upper);
        };
        pass_windows(i64(windows.size()), runners_, chunks, read, [&](i64 window, i64 chunk) {
            const Slice columns = slice_even(x_.columns, chunks, chunk);
            const Vectors<T> x{x_.column(columns.first), columns.size, x_.ld};
            steps({buffers_.view(), transposed_, x, work_.data() + columns.first * most_below_}, windows[window]);
        });
    }

    const StoredFactor<T, I>& stored_;
    PanelBuffers<T, I> buffers_;
    bool transposed_;
    Vectors<T> x_;
    i64 most_below_;
    Array<T> work_;
    i64 runners_ = most_runners();
    Room window_;
};

}  // namespace

template <class T, class I> void solve_from_disk(const StoredFactor<T, I>& stored, const Plan& plan, Vectors<T> x)
{
    if (x.columns > 0) run_plan(plan, stored.factor, x, WindowRunner<T, I>(stored, plan.transposed, x));
}

template <class T, class I> Room room_for_solves(const StoredFactor<T, I>& stored)
{
    return (window_for<T>(stored.largest()) * most_runners()).at_most(stored.capacity);
}

#define VOK_INSTANCE(T, I)                                                             \
    template void solve_from_disk(const StoredFactor<T, I>&, const Plan&, Vectors<T>); \
    template Room room_for_solves(const StoredFactor<T, I>&);
VOK_EACH_VALUE_AND_INDEX(VOK_INSTANCE)

}  // namespace vok::solver
