// What batch routines have in common: integers of either width, and operands that lie at pointers of
// their own or at a fixed distance from each other.
#pragma once

#include <vok/rows/signature.h>

#include <algorithm>
#include <cstdint>
#include <type_traits>
#include <utility>

namespace vok {

// Integers of the caller: 32 bits wide when the call's last argument, batch_lp64_flag, isn't 0.
class Integers {
public:
    Integers(const void* first, i32 lp64_flag) : first_(first), narrow_(lp64_flag != 0) {}

    explicit operator bool() const { return first_; }
    bool narrow() const { return narrow_; }
    i64 operator[](i64 i) const
    {
        return narrow_ ? static_cast<const i32*>(first_)[i] : static_cast<const i64*>(first_)[i];
    }
    const void* address(i64 i) const { return static_cast<const char*>(first_) + i * (narrow_ ? 4 : 8); }

private:
    const void* first_;
    bool narrow_;
};

// The same for an array that the routine fills.
class Results : public Integers {
public:
    Results(void* first, i32 lp64_flag) : Integers(first, lp64_flag), first_(first) {}

    void set(i64 i, i64 value) const
    {
        if (narrow())
            static_cast<i32*>(first_)[i] = i32(value);
        else
            static_cast<i64*>(first_)[i] = value;
    }
    void* address(i64 i) const { return static_cast<char*>(first_) + i * (narrow() ? 4 : 8); }

private:
    void* first_;
};

// One operand of every problem in a batch.
template <class T> class Operands {
public:
    explicit Operands(T* const* each) : each_(each) {}
    Operands(T* first, i64 stride) : first_(first), stride_(stride) {}
    operator Operands<const T>() const requires(!std::is_const_v<T>)
    {
        return each_ ? Operands<const T>(each_) : Operands<const T>(first_, stride_);
    }

    T* operator[](i64 i) const { return each_ ? each_[i] : first_ + i * stride_; }

    // The lowest and the highest of some in a row.
    std::pair<T*, T*> bounds(i64 first, i64 count) const
    {
        if (!each_) return std::minmax({(*this)[first], (*this)[first + count - 1]});
        // Processors compare vectors of numbers, but not of pointers.
        intptr_t low = INTPTR_MAX, high = 0;
        for (i64 i = first; i < first + count; ++i) {
            low = std::min(low, reinterpret_cast<intptr_t>(each_[i]));
            high = std::max(high, reinterpret_cast<intptr_t>(each_[i]));
        }
        return {reinterpret_cast<T*>(low), reinterpret_cast<T*>(high)};
    }

private:
    T* const* each_ = nullptr;
    T* first_ = nullptr;
    i64 stride_ = 0;
};

}  // namespace vok

// VOK_LIST(BATCH, parameters...) makes the arguments for a driver out of those of an exported function
// whose last one is batch_lp64_flag: letter and integer become values, integers and results the
// classes above, and arrays stay as they are.
#define VOK_BATCH_letter(x) , *x
#define VOK_BATCH_integer(x) , vok::Integers(x, batch_lp64_flag)[0]
#define VOK_BATCH_integers(x) , vok::Integers(x, batch_lp64_flag)
#define VOK_BATCH_results(x) , vok::Results(x, batch_lp64_flag)
#define VOK_BATCH_in(type, x) , x
#define VOK_BATCH_out(type, x) , x
