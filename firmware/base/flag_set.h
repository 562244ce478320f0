// A word of flags that takes only its own bits.
#pragma once
#include "platform/types.h"

namespace tarvo {

// It has the size and the layout of `Word`. `Tag` only tells one kind of word from another:
//
//     using spare_flags = flag_set<struct spare_flags_tag, u8>;
//     constexpr spare_flags SPARE_ASSIGNED{0x01};
//
// `{}` is the empty set. `bits` is for the places where the word is printed, stored or sent.
template <typename Tag, typename Word>
struct flag_set {
    Word bits;

    constexpr explicit operator bool() const { return bits != 0; }
    constexpr bool operator==(const flag_set &) const = default;

    constexpr bool has(flag_set any) const { return (bits & any.bits) != 0; }
    constexpr bool has_all(flag_set all) const { return (bits & all.bits) == all.bits; }
    constexpr void set(flag_set flags, bool on) { *this = on ? *this | flags : *this & ~flags; }

    friend constexpr flag_set operator|(flag_set a, flag_set b) { return {static_cast<Word>(a.bits | b.bits)}; }
    friend constexpr flag_set operator&(flag_set a, flag_set b) { return {static_cast<Word>(a.bits & b.bits)}; }
    friend constexpr flag_set operator~(flag_set a) { return {static_cast<Word>(~a.bits)}; }
    constexpr flag_set &operator|=(flag_set other) { return *this = *this | other; }
    constexpr flag_set &operator&=(flag_set other) { return *this = *this & other; }
};

// The same for a word that several contexts use without a common lock. Each operation is atomic, as in `shared`.
template <typename Flags>
struct shared_flags {
    using word = decltype(Flags::bits);
    word bits;

    shared_flags() = default;
    constexpr shared_flags(Flags initial) : bits(initial.bits) {}
    shared_flags(const shared_flags &other) : bits(other.get().bits) {}
    void operator=(const shared_flags &other) { *this = other.get(); }

    Flags get() const { return {__atomic_load_n(&bits, __ATOMIC_SEQ_CST)}; }
    operator Flags() const { return get(); }
    bool has(Flags any) const { return get().has(any); }
    bool has_all(Flags all) const { return get().has_all(all); }

    void operator=(Flags to) { __atomic_store_n(&bits, to.bits, __ATOMIC_SEQ_CST); }
    void operator|=(Flags flags) { __atomic_or_fetch(&bits, flags.bits, __ATOMIC_SEQ_CST); }
    void operator&=(Flags flags) { __atomic_and_fetch(&bits, flags.bits, __ATOMIC_SEQ_CST); }
    void clear() { *this = Flags{}; }
    void set(Flags flags, bool on) { on ? *this |= flags : *this &= ~flags; }

    // Orders nothing: for a record that nobody else is using at the moment.
    void reset(Flags to = {}) { __atomic_store_n(&bits, to.bits, __ATOMIC_RELAXED); }
};

}  // namespace tarvo
