// The lines of verbose mode. The core decides which calls are reported; the lines are composed here.
#include <vok/core_service.h>
#include <vok/service.h>

#include <algorithm>
#include <atomic>
#include <cstdarg>
#include <cstdio>
#include <memory>
#include <mutex>

using vok::i32;

namespace {

// A line of text that is cut where the room ends.
class Line {
public:
    // The attribute counts `this` as argument 1, so the format is 2 and its values start at 3.
    [[gnu::format(printf, 2, 3)]] void add(const char* format, ...)
    {
        va_list arguments;
        va_start(arguments, format);
        const int length = std::vsnprintf(text_ + length_, sizeof text_ - length_, format, arguments);
        va_end(arguments);
        // vsnprintf returns the length that the whole text would have had, so the sum is held at
        // 399, the place of the final zero. With 390 characters in the line, 30 more leave room
        // for 9; later additions then write nothing but the zero. An error, which is negative,
        // adds nothing.
        length_ = std::min(length_ + std::max(length, 0), int(sizeof text_) - 1);
    }
    const char* text() const { return text_; }

private:
    char text_[400] = "";
    int length_ = 0;
};

void add_interface(Line& line, i32 interface)
{
    switch (interface) {
        case -1:
            return line.add(" cdecl");
        case 1:
            return line.add(" lp64");
        case 2:
            return line.add(" ilp64");
        default:
            return line.add(" iface%x", unsigned(interface));
    }
}

// Codes without a name, whether outside the table or in one of its gaps, are shown in hexadecimal:
// 10 gives AVX2, 5 gives ?5 and 13 gives ?d.
void add_branch(Line& line, i32 code)
{
    constexpr const char* names[] = {nullptr,  "OFF",    "AUTO", "COMPATIBLE", "SSE2",  nullptr, "SSSE3",
                                     "SSE4_1", "SSE4_2", "AVX",  "AVX2",       nullptr, "AVX512"};
    if (code >= 0 && code < i32(std::size(names)) && names[code])
        line.add("%s", names[code]);
    else
        line.add("?%x", unsigned(code));
}

// In the largest unit that shows more than 1.
void add_time(Line& line, double seconds)
{
    if (seconds <= 0) return line.add("%.2fs", 0.0);
    // The comparisons are strict, so exactly one second is shown as 1000.00ms, while 0.0025 gives
    // 2.50ms.
    if (seconds > 1) return line.add("%.2fs", seconds);
    if (seconds * 1e3 > 1) return line.add("%.2fms", seconds * 1e3);
    if (seconds * 1e3 * 1e3 > 1) return line.add("%.2fus", seconds * 1e3 * 1e3);
    line.add("%.0fns", seconds * 1e3 * 1e3 * 1e3);
}

// Runs print(file) on the verbose file, opened for this one line, or on standard output, where the lock
// keeps lines apart.
template <class Print> void write(std::mutex& output, Print print)
{
    const char* const name = vok_serv_verbose_output_file_mode();
    if (*name) {
        // The file is closed on return, after print has run. If it can't be opened, the line isn't
        // lost: it goes to standard output below, after a warning.
        if (const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(name, "a"), std::fclose); file)
            return print(file.get());
    }
    const std::scoped_lock lock(output);
    if (*name) std::printf("VOK_VERBOSE WARNING: %s\n", "unable to open output file. Print to STDOUT");
    print(stdout);
}

}  // namespace

extern "C" {

// Prints the version line once in the life of the process. The flag is read first without the
// lock, which keeps later calls cheap, and again under it, since another thread may have printed
// in between.
void vok_serv_print_verbose_header(i32 interface)
{
    static constinit std::atomic<bool> printed = false;
    static constinit std::mutex banner, output;
    if (printed.load(std::memory_order_acquire)) return;

    vok_version version;
    vok_serv_get_version(&version);
    Line line;
    line.add("VOK_VERBOSE Xanlib %d", version.major);
    if (version.update > 0) line.add(" Update %d", version.update);
    if (version.patch > 0) line.add(" Patch %d", version.patch);
    line.add(" %s build %s for %s %s", version.status, version.build, version.platform, version.processor);
    line.add(", Linux %.2fGHz", vok_serv_get_max_cpu_frequency());
    if (interface != 0) add_interface(line, interface);
    line.add(" tbb_thread");

    const std::scoped_lock lock(banner);
    if (printed.load(std::memory_order_relaxed)) return;
    write(output, [&](std::FILE* file) { std::fprintf(file, "%s\n", line.text()); });
    // Set only after the line is written: a thread that sees the flag can count on the header
    // being out, and one that comes earlier waits at the lock.
    printed.store(true, std::memory_order_release);
}

void vok_serv_print_verbose_info(i32 interface, const char* call, double seconds)
{
    // Keeps the lines of calls that end at the same time on different threads apart on standard
    // output.
    static constinit std::mutex output;
    Line timing;
    add_time(timing, seconds);
    timing.add(" CNR:");
    add_branch(timing, vok_serv_cbwr_get(1));
    if (vok_serv_cbwr_get(-1) & VOK_CBWR_STRICT) timing.add(",STRICT");
    // FastMM is 1 when the status is 0, and 0 for every other status.
    timing.add(" Dyn:%d FastMM:%d", vok_serv_get_dynamic(), vok_serv_get_fast_mm_status() == 0);

    // Comes before the call's own line, so that the header precedes the first report.
    vok_serv_print_verbose_header(interface);
    write(output, [&](std::FILE* file) { std::fprintf(file, "VOK_VERBOSE %s %s\n", call, timing.text()); });
}

}  // extern "C"
