// The kernel's basic types.
#pragma once
#include <cstddef>
#include <cstdint>

namespace tarvo {

using u8 = uint8_t;
using u16 = uint16_t;
using u32 = uint32_t;
using u64 = uint64_t;  // prints as %lu
using s8 = int8_t;
using s16 = int16_t;
using s32 = int32_t;
using s64 = int64_t;

// An address as a device sees it. In machine memory it is the same number as the processor's pointer.
using dma_addr_t = u64;

constexpr size_t KiB = 1024;
constexpr size_t MiB = 1024 * KiB;
constexpr size_t GiB = 1024 * MiB;

template <typename T>
constexpr T div_round_up(T value, decltype(+value) unit)
{
    return static_cast<T>(value / unit + (value % unit != 0));
}

template <typename T>
constexpr T round_up(T value, decltype(+value) unit)
{
    return static_cast<T>(div_round_up(value, unit) * unit);
}

template <typename T, unsigned Count>
constexpr unsigned count_of(const T (&)[Count])
{
    return Count;
}

}  // namespace tarvo

// Has the compiler check a routine's arguments against its format.
#define PRINTF_LIKE(format_index, first_argument) __attribute__((format(printf, format_index, first_argument)))
