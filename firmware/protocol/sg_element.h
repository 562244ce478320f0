// One piece of a scatter-gather list.
#pragma once
#include "platform/types.h"

namespace tarvo {

// Laid out like a CISS descriptor, and packed, so that a request can use the host's own list where it lies.
struct [[gnu::packed]] sg_element {
    u64 address;
    u32 length;  // in bytes
    u32 flags;
};
static_assert(sizeof(sg_element) == 16);

// The host is told to send no more than this with a command.
constexpr unsigned HOST_SG_ELEMENTS = 32;

// Requests carry this many elements in themselves. Longer lists come from the heap.
constexpr unsigned INLINE_SG_ELEMENTS = 64;

// The address of bytes that the host doesn't want (a read) or doesn't supply (a write).
constexpr u64 BIT_BUCKET_ADDRESS = ~u64{0};

// Lists and the DMA engine hold addresses as numbers.
inline u64 address_of(const void *pointer)
{
    return reinterpret_cast<uintptr_t>(pointer);
}

inline u8 *bytes_at(u64 address)
{
    return reinterpret_cast<u8 *>(address);
}

}  // namespace tarvo
