// A value that several contexts use without a common lock.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Reads, writes and updates are atomic and sequentially consistent, and so is each half of a copy. A record that holds
// such fields is copied field by field, so the copy as a whole is no snapshot. It has the size and the layout of `T`.
template <typename T>
struct shared {
    T value;

    shared() = default;
    constexpr shared(T initial) : value(initial) {}
    shared(const shared &other) : value(other.get()) {}

    T get() const
    {
        T now;
        __atomic_load(&value, &now, __ATOMIC_SEQ_CST);
        return now;
    }
    operator T() const { return get(); }
    T operator->() const { return get(); }

    T operator=(T to)
    {
        __atomic_store(&value, &to, __ATOMIC_SEQ_CST);
        return to;
    }
    T operator=(const shared &other) { return *this = other.get(); }

    // Orders nothing, and so costs no more than a plain store: for a record that nobody else is using at the moment, or
    // a number that others only look at.
    void reset(T to = T{}) { __atomic_store(&value, &to, __ATOMIC_RELAXED); }

    T exchange(T to)
    {
        T before;
        __atomic_exchange(&value, &to, &before, __ATOMIC_SEQ_CST);
        return before;
    }

    // Stores `to` only if the value is `expected`, and tells whether it did.
    bool replace(T expected, T to)
    {
        return __atomic_compare_exchange(&value, &expected, &to, false, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST);
    }

    // These return the new value. A mask may be wider than `T`, because `~` widens it.
    T operator+=(T amount) { return __atomic_add_fetch(&value, amount, __ATOMIC_SEQ_CST); }
    T operator-=(T amount) { return __atomic_sub_fetch(&value, amount, __ATOMIC_SEQ_CST); }
    T operator|=(T bits) { return __atomic_or_fetch(&value, bits, __ATOMIC_SEQ_CST); }
    T operator&=(u64 bits) { return __atomic_and_fetch(&value, static_cast<T>(bits), __ATOMIC_SEQ_CST); }
    T operator++() { return *this += 1; }
    T operator--() { return *this -= 1; }

    // These return the old one.
    T operator++(int) { return __atomic_fetch_add(&value, 1, __ATOMIC_SEQ_CST); }
    T operator--(int) { return __atomic_fetch_sub(&value, 1, __ATOMIC_SEQ_CST); }
};

}  // namespace tarvo
