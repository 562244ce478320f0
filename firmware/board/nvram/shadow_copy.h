// What an NVRAM holds, as last read or written: a write that would change nothing is left out, and one that fails is
// made up for later.
#pragma once
#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

// Of the bytes [first, end).
inline bool sums_to_zero(const u8 *image, u32 first, u32 end)
{
    return calculate_byte_checksum(image + first, end - first) == 0;
}

inline void set_checksum(u8 *image, u32 first, u32 checksum)
{
    image[checksum] = -calculate_byte_checksum(image + first, checksum - first);
}

// A write goes out from `bytes`, since the image may change meanwhile. The holder of the image mutex changes them:
// under the global lock, or while they aren't trusted.
template <u32 Bytes>
struct shadow_copy {
    const u32 handle;
    u8 bytes[Bytes];
    shared<bool> trusted;  // false during a transfer, and after one that failed

    bool equals(const u8 *image, u32 length) const { return trusted && memcmp(bytes, image, length) == 0; }

    void distrust()
    {
        interrupts_off lock;
        trusted = false;
    }

    // Under the global lock, so that no task sees half of it.
    void publish(void *image) const
    {
        interrupts_off lock;
        memcpy(image, bytes, Bytes);
    }

    // Makes the image the next to be written. False when the device has it already.
    bool stage(u8 *image, u32 length, void (*seal)(u8 *image))
    {
        interrupts_off lock;
        seal(image);
        const bool was_deferred = locked_decrement_deferred_i2c(&i2c_params2[handle]);
        if (!was_deferred && equals(image, length))
            return false;
        trusted = false;
        memcpy(bytes, image, length);
        return true;
    }

    // Many who change an image don't wait to hear of its write, and the next one may be far off. So a failed write is
    // deferred, unless the board has no I2C at all.
    void finish(bool written)
    {
        interrupts_off lock;
        trusted = written;
        if (written || !i2c_initialized)
            return;
        locked_increment_deferred_i2c(&i2c_params2[handle]);
        i2c_writes_pending.last_failure = OS_time_get();
    }
};

}  // namespace tarvo
