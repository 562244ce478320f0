// Small sets of drives or units, held as the bits of one word.
#pragma once
#include "platform/types.h"

namespace tarvo {

constexpr u32 drive_bit(unsigned drive)
{
    return u32{1} << drive;
}

constexpr u64 ALL_UNITS = ~u64{0};

constexpr u64 unit_bit(unsigned unit)
{
    return u64{1} << unit;
}

constexpr unsigned count_bits(u64 bits)
{
    return static_cast<unsigned>(__builtin_popcountll(bits));
}

// The numbers of the set bits, lowest first: for (unsigned drive : bits_in(mask)).
struct bits_in {
    u64 left;

    constexpr explicit bits_in(u64 bits) : left(bits) {}
    constexpr bits_in begin() const { return *this; }
    constexpr bits_in end() const { return bits_in(0); }
    constexpr bool operator==(const bits_in &) const = default;
    constexpr unsigned operator*() const { return static_cast<unsigned>(__builtin_ctzll(left)); }
    constexpr void operator++() { left &= left - 1; }
};

// The drives of which `holds(drive)` is true.
template <typename Predicate>
u32 drives_where(Predicate holds)
{
    u32 drives = 0;
    for (unsigned drive = 0; drive < 32; drive++)
        if (holds(drive))
            drives |= drive_bit(drive);
    return drives;
}

}  // namespace tarvo
