// Integers of known size and byte order, for every layout that leaves the program.
#pragma once
#include "platform/types.h"

namespace tarvo {

enum class byte_order { little, big };

// An unsigned integer stored in a fixed byte order. It has no alignment, so a record made of these has no padding.
template <typename T, byte_order Order, size_t Bytes = sizeof(T)>
struct wire_integer {
    u8 bytes[Bytes];

    wire_integer() = default;
    constexpr wire_integer(T value)
    {
#pragma GCC unroll 8
        for (size_t i = 0; i < Bytes; i++)
            bytes[i] = static_cast<u8>(value >> shift_of(i));
    }

    constexpr T get() const
    {
        T value = 0;
#pragma GCC unroll 8
        for (size_t i = 0; i < Bytes; i++)
            value |= static_cast<T>(static_cast<T>(bytes[i]) << shift_of(i));
        return value;
    }

    constexpr operator T() const
    {
        return get();
    }
    constexpr wire_integer &operator+=(T value)
    {
        return *this = static_cast<T>(get() + value);
    }
    constexpr wire_integer &operator-=(T value)
    {
        return *this = static_cast<T>(get() - value);
    }
    constexpr wire_integer &operator|=(T value)
    {
        return *this = static_cast<T>(get() | value);
    }
    constexpr wire_integer &operator&=(T value)
    {
        return *this = static_cast<T>(get() & value);
    }

    static constexpr size_t shift_of(size_t byte)
    {
        return 8 * (Order == byte_order::little ? byte : Bytes - 1 - byte);
    }
};

using le16 = wire_integer<u16, byte_order::little>;
using le32 = wire_integer<u32, byte_order::little>;
using le64 = wire_integer<u64, byte_order::little>;
using be16 = wire_integer<u16, byte_order::big>;
using be24 = wire_integer<u32, byte_order::big, 3>;
using be32 = wire_integer<u32, byte_order::big>;
using be64 = wire_integer<u64, byte_order::big>;

// The same for loose bytes, such as the fields of a CDB.
inline u16 load_le16(const void *at)
{
    return *static_cast<const le16 *>(at);
}

inline void store_le16(void *at, u16 value)
{
    *static_cast<le16 *>(at) = value;
}

inline u32 load_le32(const void *at)
{
    return *static_cast<const le32 *>(at);
}

inline void store_le32(void *at, u32 value)
{
    *static_cast<le32 *>(at) = value;
}

inline u64 load_le64(const void *at)
{
    return *static_cast<const le64 *>(at);
}

inline void store_le64(void *at, u64 value)
{
    *static_cast<le64 *>(at) = value;
}

inline u16 load_be16(const void *at)
{
    return *static_cast<const be16 *>(at);
}

inline void store_be16(void *at, u16 value)
{
    *static_cast<be16 *>(at) = value;
}

inline u32 load_be24(const void *at)
{
    return *static_cast<const be24 *>(at);
}

inline void store_be24(void *at, u32 value)
{
    *static_cast<be24 *>(at) = value;
}

inline u32 load_be32(const void *at)
{
    return *static_cast<const be32 *>(at);
}

inline void store_be32(void *at, u32 value)
{
    *static_cast<be32 *>(at) = value;
}

inline u64 load_be64(const void *at)
{
    return *static_cast<const be64 *>(at);
}

inline void store_be64(void *at, u64 value)
{
    *static_cast<be64 *>(at) = value;
}

}  // namespace tarvo
