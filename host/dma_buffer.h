// Memory that the program can hand to a device.
#pragma once
#include <memory>
#include <new>
#include <span>

#include "platform/kernel.h"

namespace tarvo::host {

// Page-aligned, and not cleared.
class dma_buffer {
public:
    dma_buffer() = default;
    explicit dma_buffer(size_t size) : memory_(static_cast<u8 *>(alloc_host_memory(size))), size_(size)
    {
        if (!memory_)
            throw std::bad_alloc();
    }

    u8 *data() const { return memory_.get(); }
    size_t size() const { return size_; }
    std::span<u8> span() const { return {data(), size_}; }

    // For memory that a device may still reach: it is never used again.
    void abandon() { static_cast<void>(memory_.release()); }

private:
    struct freer {
        void operator()(u8 *memory) const { free_host_memory(memory); }
    };

    std::unique_ptr<u8, freer> memory_;
    size_t size_ = 0;
};

}  // namespace tarvo::host
