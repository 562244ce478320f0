// Memory that is freed when its owner goes out of scope.
#include "firmware/runtime/resource/buffers.h"

#include <utility>

namespace tarvo {

owned_buffer::~owned_buffer()
{
    if (descriptor_)
        XRRAM_Free(descriptor_);
    else
        __mem_free(pool_, start_);
}

void owned_buffer::swap(owned_buffer &other)
{
    std::swap(start_, other.start_);
    std::swap(bytes_, other.bytes_);
    std::swap(descriptor_, other.descriptor_);
    std::swap(pool_, other.pool_);
}

sector_buffer XRRAM_buffer(u32 sectors, bool wait)
{
    xrram_desc *descriptor;
    u8 *start = wait ? XRRAM_Alloc(sectors, &descriptor) : XRRAM_Alloc_No_Wait(sectors, &descriptor);
    return start ? sector_buffer{MEM_XRRAM, start, size_t{sectors} * BLOCK_BYTES, descriptor} : sector_buffer{};
}

owned_buffer SHRAM_buffer(size_t bytes, bool wait)
{
    return {MEM_SHRAM, mem_alloc_zeroed<u8>(MEM_SHRAM, wait, bytes), bytes};
}

owned_buffer heap_buffer(size_t bytes, bool wait)
{
    return {MEM_LPRAM, mem_alloc_zeroed<u8>(MEM_LPRAM, wait, bytes), bytes};
}

}  // namespace tarvo
