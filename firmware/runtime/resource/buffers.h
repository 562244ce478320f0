// Memory that is freed when its owner goes out of scope.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/resource/xrram.h"

namespace tarvo {

// Passes wherever a pointer to its bytes is wanted. Freeing may drop the global lock for a moment.
class owned_buffer {
public:
    owned_buffer() = default;
    owned_buffer(u8 pool, void *start, size_t bytes, xrram_desc *descriptor = nullptr)
        : start_(static_cast<u8 *>(start)), bytes_(start ? bytes : 0), descriptor_(descriptor), pool_(pool)
    {}
    owned_buffer(owned_buffer &&other) { swap(other); }
    owned_buffer &operator=(owned_buffer &&other)
    {
        swap(other);
        return *this;
    }
    ~owned_buffer();

    operator u8 *() const { return start_; }
    u8 *data() const { return start_; }
    size_t size() const { return bytes_; }
    u64 address() const { return reinterpret_cast<uintptr_t>(start_); }
    void clear() const { __builtin_memset(start_, 0, bytes_); }

    template <typename T>
    T &as() const
    {
        return *reinterpret_cast<T *>(start_);
    }

private:
    void swap(owned_buffer &other);

    u8 *start_ = nullptr;
    size_t bytes_ = 0;
    xrram_desc *descriptor_ = nullptr;
    u8 pool_ = MEM_LPRAM;
};

using sector_buffer = owned_buffer;

// MEM_WAIT is for tasks. With MEM_NO_WAIT the buffer is null when there is no room.

// Not cleared.
sector_buffer XRRAM_buffer(u32 sectors, bool wait = MEM_WAIT);

// Cleared. No device can reach the heap.
owned_buffer SHRAM_buffer(size_t bytes, bool wait = MEM_WAIT);
owned_buffer heap_buffer(size_t bytes, bool wait = MEM_WAIT);

}  // namespace tarvo
