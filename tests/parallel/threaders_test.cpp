// The loops that the core hands to the layer.
#include <vok/core_vector_math.h>
#include <vok/threaders.h>

#include <dlfcn.h>
#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/task_arena.h>

#include <atomic>
#include <chrono>
#include <mutex>
#include <set>
#include <thread>

#include "support.hpp"

namespace vok::test {
namespace {

using namespace std::chrono_literals;

// The handle stands for the program itself together with the libraries loaded with it, so the
// threaders can look up the core's functions there.
void* core_module() { return dlopen(nullptr, RTLD_NOW); }

// Raised by the test kernels once for each part they are given. A direct call of a kernel counts
// as well, so a test clears it right before the call that it measures.
std::atomic<int> parts;
std::atomic<bool> shared;
// Taken while the program starts, so it is the main thread, which also runs the tests.
const std::thread::id caller = std::this_thread::get_id();

// Doubles a strided vector; reports 7 when it meets a negative number, and records foreign settings. The caller's first
// part waits until another thread has one, too.
void twice(i32 n, const float* a, i32 inca, vok_complex8* r, i32 incr)
{
    ++parts;
    if (std::this_thread::get_id() != caller) shared = true;
    // Gives up after about ten seconds, so that a missing second thread fails the check in the
    // test and doesn't hang it. Once shared is true, later calls don't wait here.
    for (int i = 0; i < 10'000 && !shared; ++i) std::this_thread::sleep_for(1ms);
    // The mode belongs to the thread that runs the part. If the caller's mode hasn't been carried
    // over, the 99 goes back with the status and the test sees it.
    if (vok_vml_kernel_GetMode() != 0x10005) vok_vml_kernel_SetErrStatus(99);
    for (i64 i = 0; i < n; ++i) {
        if (a[i * inca] < 0) vok_vml_kernel_SetErrStatus(7);
        r[i * incr] = 2 * a[i * inca];
    }
}

TEST(VectorMath, PartsSeeTheCallersSettingsAndGiveBackOneStatus)
{
    constexpr i32 n = 50'000;
    std::vector<float> a(2 * n);
    std::vector<vok_complex8> r(n);
    for (i32 i = 0; i < n; ++i) a[size_t(2 * i)] = float(i);
    vok_vml_kernel_SetMode(0x10005);
    // An old status that must not show through: after a call without trouble the caller finds 0,
    // not 3.
    vok_vml_kernel_SetErrStatus(3);
    shared = false;
    const ThreadCap cap(8);
    const tbb::global_control threads(tbb::global_control::max_allowed_parallelism, 8);
    tbb::task_arena(8).execute(
        [&] { vok_vml_serv_threader_s_1iI_c_1oI(twice, n, a.data(), 2, &r[n - 1], -1, 10, core_module()); });
    EXPECT_TRUE(shared);
    EXPECT_EQ(vok_vml_kernel_GetErrStatus(), 0);
    for (i32 i = 0; i < n; ++i) ASSERT_EQ(r[size_t(n - 1 - i)], vok_complex8(float(2 * i)));

    // Element 31000 of the vector, as the increment is 2. It lies in the middle, so the status of
    // whichever part holds it has to reach the caller.
    a[2 * 31'000] = -1;
    vok_vml_serv_threader_s_1iI_c_1oI(twice, n, a.data(), 2, r.data(), 1, 10, nullptr);  // known by now
    EXPECT_EQ(vok_vml_kernel_GetErrStatus(), 7);

    // Short vectors never leave this thread, and costs without a sensible part length still work.
    parts = 0;
    // Even an enormous cost for each element doesn't cut a vector of 99.
    vok_vml_serv_threader_s_1iI_c_1oI(twice, 99, a.data(), 2, r.data(), 1, 1e9f, nullptr);
    EXPECT_EQ(parts, 1);
    // A part length derived from these costs could be infinite, negative, not a number or zero.
    // The last element, 2 * 999, shows that the vector was still worked through to its end.
    for (const float cost : {0.f, -3.f, std::nanf(""), 1e9f}) {
        std::ranges::fill(r, 0);
        vok_vml_serv_threader_s_1iI_c_1oI(twice, 1000, a.data(), 2, r.data(), 1, cost, nullptr);
        EXPECT_EQ(r[999], vok_complex8(1998));
    }
}

// Every shape of kernel has to get its own arguments for each part: in parts and in one go it writes the same.
TEST(VectorMath, KernelsOfEveryShapeAreShared)
{
    constexpr i32 n = 5000;
    // The largest input increment is 3, so the last element read is 3 * 4999 = 14997 of 15000. The
    // outputs have room for an increment of 2.
    const auto a = random_values<double>(3 * n, 1), b = random_values<double>(3 * n, 2);
    const auto z = random_values<vok_complex16>(n, 3);
    std::vector<double> first(2 * n), second(2 * n);
    const double *const x = a.data(), *const y = b.data();
    double *const r = first.data(), *const q = second.data();
    vok_vml_kernel_SetMode(0x20000);  // many parts, also on one thread
    // The kernel first runs directly over the whole vector, and its output is the reference. Then
    // the threader gets the same arguments with a cost and the module behind them. Both outputs
    // are compared in full, so a write into the gaps between strided elements, or into the vector
    // that a shape doesn't use, is noticed as well.
    const auto check = [&](const char* shape, auto threader, auto kernel, auto... arguments) {
        std::ranges::fill(first, 0);
        std::ranges::fill(second, 0);
        kernel(n, arguments...);
        const auto expected_first = first, expected_second = second;
        std::ranges::fill(first, 0);
        std::ranges::fill(second, 0);
        parts = 0;
        threader(kernel, n, arguments..., 100, core_module());
        EXPECT_GT(parts, 1) << shape;
        EXPECT_EQ(first, expected_first) << shape;
        EXPECT_EQ(second, expected_second) << shape;
    };
    using D = double;
    check(
        "1i_1o", vok_vml_serv_threader_d_1i_1o,
        [](i32 n, const D* a, D* r) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i] = -a[i];
        },
        x, r);
    // Input elements are twice as large as output elements, so each pointer has to advance by its
    // own type.
    check(
        "complex to real", vok_vml_serv_threader_z_1i_d_1o,
        [](i32 n, const vok_complex16* a, D* r) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i] = a[i].imag();
        },
        z.data(), r);
    // A difference, not a sum, so that swapped inputs are noticed. The other kernels follow the
    // same idea with different factors for their outputs and different increments for their
    // vectors.
    check(
        "2i_1o", vok_vml_serv_threader_d_2i_1o,
        [](i32 n, const D* a, const D* b, D* r) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i] = a[i] - b[i];
        },
        x, y, r);
    check(
        "2iI_1oI", vok_vml_serv_threader_d_2iI_1oI,
        [](i32 n, const D* a, i32 inca, const D* b, i32 incb, D* r, i32 incr) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i * incr] = a[i * inca] - b[i * incb];
        },
        x, 3, y, 1, r, 2);
    check(
        "1i_2o", vok_vml_serv_threader_d_1i_2o,
        [](i32 n, const D* a, D* r, D* q) {
            ++parts;
            for (i32 i = 0; i < n; ++i) {
                r[i] = 2 * a[i];
                q[i] = 3 * a[i];
            }
        },
        x, r, q);
    check(
        "1iI_2oI", vok_vml_serv_threader_d_1iI_2oI,
        [](i32 n, const D* a, i32 inca, D* r, i32 incr, D* q, i32 incq) {
            ++parts;
            for (i32 i = 0; i < n; ++i) {
                r[i * incr] = 2 * a[i * inca];
                q[i * incq] = 3 * a[i * inca];
            }
        },
        x, 3, r, 2, q, 1);
    // Here b is one number and not a vector, so it has to reach each part unchanged while a and r
    // move on.
    check(
        "one b for all", vok_vml_serv_threader_d_cd_2i_d_1o,
        [](i32 n, const D* a, D b, D* r) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i] = a[i] - b;
        },
        x, 7., r);
    check(
        "one b for all, with increments", vok_vml_serv_threader_d_cd_2iI_d_1oI,
        [](i32 n, const D* a, i32 inca, D b, D* r, i32 incr) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i * incr] = a[i * inca] - b;
        },
        x, 3, 7., r, 2);
    // The four numbers differ and each has its own place in the fraction, so an exchange of two of
    // them changes the result.
    check(
        "6i_1o", vok_vml_serv_threader_d_6i_1o,
        [](i32 n, const D* a, const D* b, D s, D t, D u, D v, D* r) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i] = (s * a[i] + t) / (u * b[i] + v);
        },
        x, y, 2., 3., 4., 5., r);
    check(
        "6iI_1oI", vok_vml_serv_threader_d_6iI_1oI,
        [](i32 n, const D* a, i32 inca, const D* b, i32 incb, D s, D t, D u, D v, D* r, i32 incr) {
            ++parts;
            for (i32 i = 0; i < n; ++i) r[i * incr] = (s * a[i * inca] + t) / (u * b[i * incb] + v);
        },
        x, 3, y, 1, 2., 3., 4., 5., r, 2);
    i32 shortest = 0;
    EXPECT_EQ(vok_vml_serv_GetMinN(&shortest), 1);
    EXPECT_EQ(shortest, 1);
}

TEST(VectorMath, MissingFunctionsEndTheProcess)
{
    // In a fresh process: a copy of this one would lack the scheduler's threads, but not the locks they hold.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    void* slot;
    i32 loaded;
    const auto load = [&](void* module) {
        vok_vml_serv_LoadFunctions(module, &slot, &slot, &slot, &slot, &slot, &slot, &slot, &loaded);
    };
    // Without a module the process ends with code 2 and message 771. With a module that lacks the
    // functions, the message is 772 and names the missing one. The slots can all be the same
    // variable, as nothing is called through them.
    EXPECT_EXIT(load(nullptr), testing::ExitedWithCode(2), "771");
    EXPECT_EXIT(load(dlopen("libm.so.6", RTLD_NOW)), testing::ExitedWithCode(2), "772.*_vokGetErrorCallBack");
}

struct Visit {
    i64 index, thread, threads;
    // The set of visits needs the order, and the comparison of two sets needs the equality that
    // comes with it.
    auto operator<=>(const Visit&) const = default;
};

struct Record {
    std::mutex lock;
    std::set<Visit> visits;
    // Kept beside the set because a set swallows duplicates: an index that is run twice by the
    // same thread shows only here.
    i64 calls = 0;
};

void visit(i64 index, i64 thread, i64 threads, void* context)
{
    auto& record = *static_cast<Record*>(context);
    const std::scoped_lock hold(record.lock);
    record.visits.insert({index, thread, threads});
    ++record.calls;
}

TEST(IndexLoops, CutTheIndicesAsEachFamilyDoes)
{
    tbb::task_arena arena(8);
    arena.execute([] {
        const auto run = [](auto loop, i64 n, i64 threads) {
            // A fresh record for each loop. The loop must have ended when it returns, since the
            // record is read right after and then goes away.
            Record record;
            loop(n, threads, &record, visit);
            EXPECT_EQ(record.calls, std::max<i64>(n, 0));
            return record.visits;
        };
        // Ten indices for three threads: chunks of 4, 4 and 2.
        std::set<Visit> chunks, single;
        for (i64 i = 0; i < 10; ++i) chunks.insert({i, i / 4, 3});
        // This family gives each index a thread number of its own and reports ten threads,
        // although three were asked for.
        for (i64 i = 0; i < 10; ++i) single.insert({i, i, 10});
        EXPECT_EQ(run(vok_vsl_serv_threader_for, 10, 3), chunks);
        EXPECT_EQ(run(vok_df_serv_threader_for, 10, 3), single);
        for (const auto loop : {vok_vsl_serv_threader_for, vok_df_serv_threader_for})
            for (const i64 threads : {0, 8, 100})
                for (const Visit& v : run(loop, 1000, threads)) ASSERT_TRUE(v.threads == 8 && v.thread < 8);
        // Rounding a negative count to chunks must not produce a piece of work.
        for (const i64 n : {0, -1, -3, -7}) EXPECT_TRUE(run(vok_vsl_serv_threader_for, n, 3).empty());

        Record sections;
        vok_df_serv_threader_sections(100, &sections, visit);
        // A hundred sections are asked for, but the body runs once for each of the eight threads.
        EXPECT_EQ(sections.calls, 8);
        EXPECT_EQ(vok_vsl_serv_threader_get_num_threads_limit(), 8);

        // The ordered loop reports a single thread, number 0 of 1, although eight were asked for.
        const std::set<Visit> in_order{{0, 0, 1}, {1, 0, 1}, {2, 0, 1}};
        EXPECT_EQ(run(vok_vsl_serv_threader_for_ordered, 3, 8), in_order);
    });
}

// The placement that one kind of loop remembers serves a single loop at a time.
TEST(IndexLoops, RunFromSeveralThreadsAtOnce)
{
    std::vector<std::thread> callers;
    for (int caller = 0; caller < 6; ++caller)
        callers.emplace_back([] {
            // Six threads start such loops over and over, so they often meet at the shared
            // placement. A loop that can't have it still has to run each of its 200 indices once.
            // Each round has its own record, so the callers meet only in the library.
            for (int round = 0; round < 30; ++round) {
                Record record;
                vok_vsl_serv_threader_for(200, 0, &record, visit);
                ASSERT_EQ(record.calls, 200);
            }
        });
    for (auto& caller : callers) caller.join();
}

TEST(SingleCalls, HandOnTheirArgumentsAndTheAnswer)
{
    i64 factor = 100;
    const vok_ordered_body digits = [](i64 a, i64 b, i64 c, void* factor) {
        // Each argument has its own decimal place: 1 + 20 + 100 * 3 = 321. Exchanged arguments or
        // a lost context would give another number.
        return a + 10 * b + *static_cast<i64*>(factor) * c;
    };
    EXPECT_EQ(vok_df_serv_threader_ordered(1, 2, 3, &factor, digits), 321);
    const vok_part_body whole = [](i64 part, i64 parts, void* factor) {
        // The factor comes back only if the body is called as part 0 of 1, that is, with the whole
        // work in one piece.
        return part == 0 && parts == 1 ? *static_cast<i64*>(factor) : 0;
    };
    EXPECT_EQ(vok_conv_do_parallel(whole, &factor), 100);
}

TEST(Transforms, LeadToTheDescriptorsOwnFunction)
{
    // Only the places matter: the function pointer lies 32 bytes into this struct, and the pointer
    // to the struct lies 152 bytes into the descriptor. The library reads both there, so the sizes
    // of the heads must stay.
    struct Implementation {
        char head[32];
        i64 (*compute)(void*, void*, void*, void*, void*, void*);
    } implementation{{}, [](void*, void* a, void*, void*, void*, void* e) { return i64(a) + i64(e); }};
    struct {
        char head[152];
        Implementation* implementation;
    } descriptor{{}, &implementation};
    const auto number = [](i64 n) { return reinterpret_cast<void*>(n); };
    // Small numbers travel as pointers that nobody follows. The function adds its second and its
    // last argument, 30 + 12 = 42, so arguments that are shifted by one place are noticed.
    EXPECT_EQ(vok_cfft_compute_1d_c2c_9step_single(&descriptor, number(30), nullptr, nullptr, nullptr, number(12)), 42);
    EXPECT_EQ(vok_cfft_dsoi_compute_par(), 1001);
}

}  // namespace
}  // namespace vok::test
