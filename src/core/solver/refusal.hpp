// Why a call is refused, in a sentence for the caller. Checks throw it, and the entries turn it into error -1.
#pragma once

#include <algorithm>
#include <cstdio>

#include "common/scalar.hpp"

namespace vok::solver {

// Holds its text itself: so it takes no memory, and ranks can send it to each other.
class Refusal {
public:
    Refusal() = default;
    template <class... Parts> explicit Refusal(const char* start, const Parts&... rest)
    {
        add(start), (add(rest), ...);
    }

    // In the columns of PhaseTimer.
    void print(i32 rank = 0) const
    {
        if (rank == 0)
            std::printf("%-25s : %s\n", "Error -1", text_);
        else
            std::printf("Error -1 on rank %-8d : %s\n", rank, text_);
    }

private:
    void add(const char* part) { took(std::snprintf(text_ + length_, sizeof text_ - length_, "%s", part)); }
    void add(i64 number) { took(std::snprintf(text_ + length_, sizeof text_ - length_, "%lld", (long long)number)); }
    void took(int characters) { length_ = std::min<i32>(length_ + characters, sizeof text_ - 1); }

    char text_[252] = "";
    i32 length_ = 0;
};

inline void require_pointer(const void* pointer, const char* name)
{
    if (!pointer) throw Refusal(name, " is a null pointer");
}

// A scalar argument or an entry of iparm, under the name that the caller knows.
struct NamedNumber {
    const char* name;
    i64 number;
};
#define VOK_NAMED(number) \
    vok::solver::NamedNumber { #number, i64(number) }

inline void require_up_to(i64 most, NamedNumber argument)
{
    if (argument.number < 0 || argument.number > most)
        throw Refusal(argument.name, " is ", argument.number, ", but must lie between 0 and ", most);
}

inline void require_not_negative(NamedNumber argument)
{
    if (argument.number < 0) throw Refusal(argument.name, " is ", argument.number, ", but must not be negative");
}

}  // namespace vok::solver
