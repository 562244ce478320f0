// The memory of a program that has called the kernel.
#include "platform/user_memory.h"

#include <cstring>

#include "platform/log.h"
#include "platform/memory.h"
#include "platform/scheduler.h"
#include "platform/system_calls.h"

namespace tarvo {
namespace {

// Above machine memory, so that a driver which takes such an address for a pointer doesn't get away with it.
constexpr u64 USER_SPACE_START = 0x80000000;
constexpr u64 USER_SPACE_END = 0x100000000;

}  // namespace

u64 user_space::map(void *memory, size_t bytes)
{
    const u64 address = regions_.empty()
                            ? USER_SPACE_START
                            : round_up(regions_.back().address + regions_.back().bytes, PAGE_SIZE) + PAGE_SIZE;
    if (address + bytes > USER_SPACE_END)
        panic("a program's address space is full");
    regions_.push_back({address, bytes, static_cast<u8 *>(memory), true});
    return address;
}

u64 user_space::map_read_only(const void *memory, size_t bytes)
{
    const u64 address = map(const_cast<void *>(memory), bytes);
    regions_.back().writable = false;
    return address;
}

void *user_space::translate(u64 address, size_t bytes, bool for_writing) const
{
    for (const region &it : regions_) {
        const u64 offset = address - it.address;
        if (offset < it.bytes && bytes <= it.bytes - offset && (it.writable || !for_writing))
            return it.memory + offset;
    }
    return nullptr;
}

size_t copy_from_user(void *to, user_ptr from, size_t bytes)
{
    might_sleep("a program's memory");
    const void *source = from.space->translate(from.address, bytes, false);
    if (!source)
        return bytes;
    memcpy(to, source, bytes);
    return 0;
}

size_t copy_to_user(user_ptr to, const void *from, size_t bytes)
{
    might_sleep("a program's memory");
    void *target = to.space->translate(to.address, bytes, true);
    if (!target)
        return bytes;
    memcpy(target, from, bytes);
    return 0;
}

}  // namespace tarvo
