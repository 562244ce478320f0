// NVRAM images by the device's handle, and that of the cache module with its checksum.
#include "firmware/board/nvram/nvram_access.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/local_nvram_copies.h"
#include "firmware/board/nvram/shadow_copy.h"
#include "firmware/runtime/resource/console_output.h"

#include <cstring>

namespace tarvo {
namespace {

constexpr u32 SMALL_IMAGE_BYTES = 256;
constexpr u32 SPD_BYTES = 80;

constexpr u32 CACHE_BYTES = sizeof(cache_nvram_image);
constexpr u32 CACHE_WRITTEN_BYTES = offsetof(cache_nvram_image, write_protected);

shadow_copy<CACHE_BYTES> cache_nvram = {I2C_DEV_CACHE_NVRAM};

u32 read_small_image(u32 handle, void *buffer, u32 length)
{
    if (board_read_i2c_device(handle, buffer, 0, length) == length)
        return length;
    memset(buffer, 0, length);
    return 0;
}

// ---- The cache module's NVRAM.

u32 cache_nvram_I2C_ReadDevice(void *image)
{
    if (!OS_interrupt_status_get()) {
        UART_Print(0, "Recovering cached cache i2c\n");
        memcpy(image, cache_nvram.bytes, CACHE_BYTES);
        DBGBREAKPOINT();
        return 0;
    }

    i2c_mutex_guard guard(I2C_IMAGE_MUTEX);
    cache_nvram.distrust();
    const bool complete = read_small_image(I2C_DEV_CACHE_NVRAM, cache_nvram.bytes, CACHE_BYTES) != 0;
    cache_nvram.trusted = complete && sums_to_zero(cache_nvram.bytes, 0, CACHE_WRITTEN_BYTES);
    if (complete && !cache_nvram.trusted) {
        memset(cache_nvram.bytes, 0, CACHE_WRITTEN_BYTES);
        cache_nvram_load_status |= CACHE_NVRAM_CHECKSUM_ERROR;
    }
    cache_nvram.publish(image);
    return cache_nvram.trusted ? CACHE_BYTES : 0;
}

void seal_cache_image(u8 *image)
{
    set_checksum(image, 0, CACHE_WRITTEN_BYTES - 1);
}

u32 cache_nvram_I2C_WriteDevice(u8 *image)
{
    if (!OS_interrupt_status_get()) {
        seal_cache_image(image);
        if (cache_nvram.equals(image, CACHE_WRITTEN_BYTES))
            return CACHE_WRITTEN_BYTES;
        return board_write_i2c_device(I2C_DEV_CACHE_NVRAM, image, 0, CACHE_WRITTEN_BYTES);
    }

    i2c_mutex_guard guard(I2C_IMAGE_MUTEX);
    if (!cache_nvram.stage(image, CACHE_WRITTEN_BYTES, seal_cache_image))
        return CACHE_WRITTEN_BYTES;
    const u32 written = board_write_i2c_device(I2C_DEV_CACHE_NVRAM, cache_nvram.bytes, 0, CACHE_WRITTEN_BYTES);
    cache_nvram.finish(written == CACHE_WRITTEN_BYTES);
    return written;
}

}  // namespace

u32 I2C_ReadDevice(u32 handle, void *buffer)
{
    assert_task_context();
    switch (handle) {
    case I2C_DEV_NONE:
        sob_alert("Detected an attempt to read from I2C index 0\n");
        return 0;
    case I2C_DEV_HOST_NVRAM:
        return read_small_image(handle, buffer, SMALL_IMAGE_BYTES);
    case I2C_DEV_CACHE_NVRAM:
        return cache_nvram_I2C_ReadDevice(buffer);
    case I2C_DEV_SPD_INFO:
        return read_small_image(handle, buffer, SPD_BYTES);
    case I2C_DEV_LOCAL_NVRAM:
        return read_local_nvram(buffer);
    default:
        return 0;
    }
}

u32 I2C_WriteDevice(u32 handle, void *image)
{
    switch (handle) {
    case I2C_DEV_NONE:
        sob_alert("Detected an attempt to write to I2C index 0\n");
        return 0;
    case I2C_DEV_CACHE_NVRAM:
        return cache_nvram_I2C_WriteDevice(static_cast<u8 *>(image));
    case I2C_DEV_LOCAL_NVRAM:
        return write_local_nvram(static_cast<u8 *>(image));
    default:
        return board_write_i2c_device(handle, image, 0, SMALL_IMAGE_BYTES);
    }
}

}  // namespace tarvo
