// Locks, messages, time, and what the core knows of its own mode and of the machine.
#include <vok/core_service.h>

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <chrono>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <new>
#include <set>
#include <string>
#include <thread>

#include "common/system_file.hpp"
#include "core/testing.h"

using vok::i32;
using vok::i64;

namespace {

constexpr i32 branch_auto = 2;
constexpr i32 cpu_avx2 = 5;

// The atomic settings may be changed while other threads read them. The plain integers beside them
// have no such protection, and only the test setters below write them.
std::atomic<i32> cbwr_mode = 0;
i32 cbwr_branch = branch_auto;
i32 cpu_code = cpu_avx2;
i32 fast_mm_status = 0;
// Never null: the setter stores an empty text for a null or empty name.
std::atomic<const char*> verbose_file = "";
std::atomic<i32 (*)(i32, i32, const char*)> hear_progress = nullptr;

const char* message_text(i32 message)
{
    switch (message) {
        case 771:
            return "the vector math kernels are not loaded";
        case 772:
            return "the vector math kernels lack an entry point";
        case 1429:
            return "no eigenvalue is expected in the interval";
        case 1430:
            return "no kernel for this routine";
        default:
            return "message";
    }
}

}  // namespace

extern "C" {

void vok_core_test_set_cbwr_branch(i32 branch) { cbwr_branch = branch; }

void vok_core_test_set_cpu(i32 code) { cpu_code = code; }

void vok_core_test_set_fast_mm_status(i32 status) { fast_mm_status = status; }

void vok_serv_cbwr_set(i32 mode) { cbwr_mode = mode; }

void vok_serv_set_progress(i32 (*hear)(i32, i32, const char*)) { hear_progress = hear; }

void vok_serv_set_verbose_output_file(const char* name)
{
    // Every name is kept, also when the process ends: another thread may be about to open the one before.
    static std::mutex lock;
    // The nodes of a set stay where they are when others are added, so a pointer from c_str()
    // remains good after the lock is released. Setting a name again finds its old entry and takes
    // no new memory.
    static auto& names = *new std::set<std::string>;
    const std::scoped_lock hold(lock);
    try {
        verbose_file = name && *name ? names.emplace(name).first->c_str() : "";
    } catch (const std::bad_alloc&) {
        vok_serv_check_ptr_and_warn(nullptr, "vok_serv_set_verbose_output_file");  // the file stays the one before
    }
}

// The word is 0 when free and 1 when held; whoever gets 0 back from the exchange has the lock. It
// keeps no owner, so a thread that locks twice waits for itself forever. Acquire pairs with the
// release in vok_serv_unlock, which makes the writes of the last holder visible.
void vok_serv_lock(i32* word)
{
    while (std::atomic_ref(*word).exchange(1, std::memory_order_acquire) != 0) vok_serv_thread_yield();
}

void vok_serv_unlock(i32* word) { std::atomic_ref(*word).store(0, std::memory_order_release); }

void vok_serv_thread_yield(void) { std::this_thread::yield(); }

i32 vok_serv_lsame(const char* letter, const char* other)
{
    // Only the first characters count, so 'n' equals 'N'. Without the casts a negative char would
    // be undefined behaviour in toupper.
    return std::toupper(static_cast<unsigned char>(*letter)) == std::toupper(static_cast<unsigned char>(*other));
}

void vok_serv_xerbla(const char* routine, const i64* position, i32 length)
{
    // The name may come without a terminating zero, so its length bounds both the search and the
    // output; a negative length counts as 0.
    const int shown = int(vok_serv_strnlen_s(routine, size_t(std::max(length, 0))));
    std::fprintf(stderr, "vok error: argument %lld of %.*s is wrong\n", static_cast<long long>(*position), shown,
                 routine);
}

size_t vok_serv_strnlen_s(const char* text, size_t limit)
{
    // The limit is tested before the character is read, so nothing at or past it is touched. A
    // null text has length 0.
    size_t length = 0;
    while (text && length < limit && text[length]) ++length;
    return length;
}

// The one message that takes an argument takes a text.
void vok_serv_print(i32, i32 message, i32 count, ...)
{
    std::fprintf(stderr, "vok message %d: %s", message, message_text(message));
    va_list arguments;
    va_start(arguments, count);
    // va_arg can't check types: the caller must pass exactly `count` C strings.
    for (i32 i = 0; i < count; ++i) std::fprintf(stderr, " %s", va_arg(arguments, const char*));
    va_end(arguments);
    std::fputc('\n', stderr);
}

void vok_serv_exit(i32 code) { std::exit(code); }

double vok_serv_dsecnd(void)
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}

i32 vok_serv_progress(const i32* thread, const i32* percent, const char* text, i32 length)
{
    // Read once, so that a callback removed by another thread after the test can't turn the call
    // into one through null.
    const auto hear = hear_progress.load();
    if (!hear) return 0;
    char shown[400];  // a longer text is cut
    std::snprintf(shown, sizeof shown, "%.*s", int(vok_serv_strnlen_s(text, size_t(length))), text);
    return hear(*thread, *percent, shown);
}

i32 vok_serv_cbwr_get(i32 what) { return what == 1 ? cbwr_branch : cbwr_mode.load(std::memory_order_relaxed); }

i32 vok_serv_cpu_detect(void) { return cpu_code; }

i64 vok_serv_get_cache_size(i32 level)
{
    // Every level other than 1 and 2 is answered as level 3.
    const int name = level == 1 ? _SC_LEVEL1_DCACHE_SIZE : level == 2 ? _SC_LEVEL2_CACHE_SIZE : _SC_LEVEL3_CACHE_SIZE;
    // sysconf gives -1 for a size it doesn't know, which becomes 0.
    return std::max(sysconf(name), 0L);
}

// The answer is in GHz: 3600000 kHz from the first file or 3600 MHz from the second both give 3.6.
// It is 0 if neither yields a number.
double vok_serv_get_max_cpu_frequency(void)
{
    const vok::SystemFile kilohertz("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq");
    if (const double most = std::atof(kilohertz.text()); most > 0) return most / 1e6;
    const vok::SystemFile processors("/proc/cpuinfo");
    const char* const line = std::strstr(processors.text(), "\ncpu MHz");
    const char* const value = line ? std::strchr(line, ':') : nullptr;
    return value ? std::atof(value + 1) / 1e3 : 0;
}

void vok_serv_get_version(vok_version* version)
{
    *version = {1, 0, 0, 0, "Product", __DATE__, "x86-64 processors", "64-bit architecture"};
}

i32 vok_serv_get_fast_mm_status(void) { return fast_mm_status; }

const char* vok_serv_verbose_output_file_mode(void) { return verbose_file; }

i64 vok_serv_divbythreads(const i64* i, const i64* parts, const i64* n, i64* length)
{
    const i64 unit = 1;
    return vok_serv_divbythreadsnb(i, parts, n, &unit, length);
}

// Splits n items into parts of whole units, the first `longer` parts getting one unit more. With n
// = 22, unit = 4 and 4 parts there are 6 units, so share = 1 and longer = 2: the parts start at 0,
// 8, 16, 20 and have lengths 8, 8, 4, 2. Both parts and unit must be positive.
i64 vok_serv_divbythreadsnb(const i64* i, const i64* parts, const i64* n, const i64* unit, i64* length)
{
    const i64 units = (*n + *unit - 1) / *unit;
    const i64 share = units / *parts, longer = units % *parts;
    // The cut at n gives parts beyond the last unit the start n and length 0.
    const i64 first = std::min(*n, (*i * share + std::min(*i, longer)) * *unit);
    *length = std::min(*n - first, (share + (*i < longer)) * *unit);
    return first;
}

}  // extern "C"
