// Whole NVRAM images: their checksums, the second copy, and leaving out writes that would change nothing.
#include "firmware/board/nvram/nvram_access.h"

#include "firmware/base/checksum.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {
namespace {

constexpr u32 SMALL_IMAGE_BYTES = 256;
constexpr u32 SPD_BYTES = 80;

constexpr u32 LOCAL_BYTES = sizeof(local_nvram_image);
constexpr u32 LOCAL_FIRST_OWN_BYTE = sizeof(local_nvram_image::device_header);
constexpr u32 LOCAL_OWN_BYTES = LOCAL_BYTES - LOCAL_FIRST_OWN_BYTE;
constexpr u32 LOCAL_HAL_CHECKSUM = offsetof(local_nvram_image, hal_checksum);
constexpr u32 LOCAL_CHECKSUM = offsetof(local_nvram_image, checksum);

constexpr u32 CACHE_BYTES = sizeof(cache_nvram_image);
constexpr u32 CACHE_WRITTEN_BYTES = offsetof(cache_nvram_image, write_protected);

// What a device holds, as last read or written. A write goes out from it, since the image may change meanwhile.
// The holder of the image mutex changes it: under the global lock, or while it isn't trusted.
template <u32 Bytes>
struct shadow_copy {
    u8 bytes[Bytes];
    shared<bool> trusted;  // false during a transfer, and after one that failed

    bool equals(const u8 *image, u32 length) const { return trusted && memcmp(bytes, image, length) == 0; }

    void distrust()
    {
        interrupts_off lock;
        trusted = false;
    }
};

shadow_copy<LOCAL_BYTES> local_nvram;
shadow_copy<CACHE_BYTES> cache_nvram;

// Of the bytes [first, end).
bool sums_to_zero(const u8 *image, u32 first, u32 end)
{
    return calculate_byte_checksum(image + first, end - first) == 0;
}

void set_checksum(u8 *image, u32 first, u32 checksum)
{
    image[checksum] = -calculate_byte_checksum(image + first, checksum - first);
}

// Under the global lock, so that no task sees half of it.
void publish(void *image, const u8 *bytes, u32 length)
{
    interrupts_off lock;
    memcpy(image, bytes, length);
}

// Makes the image the next to be written. False when the device has it already.
template <u32 Bytes>
bool stage(shadow_copy<Bytes> &shadow, u32 handle, u8 *image, u32 length, void (*seal)(u8 *image))
{
    interrupts_off lock;
    seal(image);
    const bool was_deferred = locked_decrement_deferred_i2c(&i2c_params2[handle]);
    if (!was_deferred && shadow.equals(image, length))
        return false;
    shadow.distrust();
    memcpy(shadow.bytes, image, length);
    return true;
}

// Many who change an image don't wait to hear of its write, and the next one may be far off. So a failed write is
// deferred, unless the board has no I2C at all.
template <u32 Bytes>
void finish(shadow_copy<Bytes> &shadow, u32 handle, bool written)
{
    interrupts_off lock;
    shadow.trusted = written;
    if (written || !i2c_initialized)
        return;
    locked_increment_deferred_i2c(&i2c_params2[handle]);
    i2c_writes_pending.last_failure = OS_time_get();
}

u32 read_small_image(u32 handle, void *buffer, u32 length)
{
    if (board_read_i2c_device(handle, buffer, 0, length) == length)
        return length;
    memset(buffer, 0, length);
    return 0;
}

// ---- The local NVRAM. Its image spans many pages, so a loss of power may leave a copy half written. The other one is
// whole then, if the board has two.

// Under the image mutex.
bool primary_copy_is_whole = true;
bool local_nvram_was_silent;  // when it was last to be read, so that the image in memory began empty

bool primary_copy_is_valid(const u8 *image)
{
    if (sums_to_zero(image, LOCAL_FIRST_OWN_BYTE, LOCAL_HAL_CHECKSUM + 1))
        return sums_to_zero(image, LOCAL_FIRST_OWN_BYTE, LOCAL_BYTES);
    sob_error("local nvram HAL area checksum is bad\n");
    return false;
}

// Zeros are a copy that has never been written.
bool read_redundant_copy(u8 *image)
{
    u8 *own = image + LOCAL_FIRST_OWN_BYTE;
    return board_has_redundant_copy_of_local_nvram() &&
           board_get_local_nv_data(own, LOCAL_BYTES + LOCAL_FIRST_OWN_BYTE, LOCAL_OWN_BYTES) == LOCAL_OWN_BYTES &&
           sums_to_zero(image, LOCAL_FIRST_OWN_BYTE, LOCAL_BYTES) && !is_buffer_zero(own, LOCAL_OWN_BYTES);
}

// Into the shadow copy. False when it stays empty.
bool load_local_nvram()
{
    local_nvram.distrust();
    const bool complete = board_get_local_nv_data(local_nvram.bytes, 0, LOCAL_BYTES) == LOCAL_BYTES;
    local_nvram_was_silent = !complete;
    local_nvram.trusted = complete && primary_copy_is_valid(local_nvram.bytes);
    primary_copy_is_whole = local_nvram.trusted;

    const bool valid = local_nvram.trusted || (complete && read_redundant_copy(local_nvram.bytes));
    if (!valid)
        memset(local_nvram.bytes + LOCAL_FIRST_OWN_BYTE, 0, LOCAL_OWN_BYTES);
    return valid;
}

u32 read_local_nvram(void *image)
{
    // The I2C layer refuses the read, and says why. The image stays as it is.
    if (!OS_interrupt_status_get())
        return board_get_local_nv_data(image, 0, LOCAL_BYTES);

    i2c_mutex_guard guard(I2C_IMAGE_MUTEX);
    const bool valid = load_local_nvram();
    publish(image, local_nvram.bytes, LOCAL_BYTES);
    return valid ? LOCAL_BYTES : 0;
}

// What an image that began empty can have been given since. Each ends where the next field begins.
constexpr struct {
    u32 first, end;
} SETTINGS[] = {
    {offsetof(local_nvram_image, more_nvram_flags), offsetof(local_nvram_image, reserved_16)},
    {offsetof(local_nvram_image, tdp_level), offsetof(local_nvram_image, reserved_31)},
    {offsetof(local_nvram_image, global_config_sig), offsetof(local_nvram_image, incarnation_number)},
    {offsetof(local_nvram_image, primary_boot_unit_id), offsetof(local_nvram_image, secondary_boot_unit_id)},
    {offsetof(local_nvram_image, secondary_boot_unit_id), offsetof(local_nvram_image, ram_drive_mb_bak)},
    {offsetof(local_nvram_image, service_flags), offsetof(local_nvram_image, bridge_revision)},
    {offsetof(local_nvram_image, access_id), offsetof(local_nvram_image, host_serial_number)},
    {offsetof(local_nvram_image, host_serial_number), offsetof(local_nvram_image, pci)},
    {offsetof(local_nvram_image, ctrlr_mode), offsetof(local_nvram_image, reserved_1581)},
    {offsetof(local_nvram_image, io_logging_flags), offsetof(local_nvram_image, factory_mark)},
};

// The device's settings take the place of those that an image which began empty still lacks. Its flags for one start
// have had theirs.
void recover_settings(u8 *image)
{
    sob_alert("The local NVRAM answers again, and its settings hold\n");
    interrupts_off lock;
    u8 *stored = local_nvram.bytes;
    stored[offsetof(local_nvram_image, nvram_flags)] = image[offsetof(local_nvram_image, nvram_flags)];
    for (const auto &it : SETTINGS)
        if (!is_buffer_zero(image + it.first, it.end - it.first))
            std::copy(image + it.first, image + it.end, stored + it.first);
    memcpy(image, stored, LOCAL_BYTES);
}

// The reader's sum takes in the last byte and the checksum doesn't, so that byte must be 0.
void seal_local_image(u8 *image)
{
    image[LOCAL_BYTES - 1] = 0;
    set_checksum(image, LOCAL_FIRST_OWN_BYTE, LOCAL_HAL_CHECKSUM);
    set_checksum(image, LOCAL_FIRST_OWN_BYTE, LOCAL_CHECKSUM);
}

bool write_primary_copy(const u8 *image)
{
    primary_copy_is_whole = board_write_local_nv_data(image + LOCAL_FIRST_OWN_BYTE, LOCAL_FIRST_OWN_BYTE,
                                                      LOCAL_OWN_BYTES) == LOCAL_OWN_BYTES;
    return primary_copy_is_whole;
}

bool write_redundant_copy(const u8 *image)
{
    return board_write_local_nv_data(image, LOCAL_BYTES, LOCAL_BYTES) == LOCAL_BYTES;
}

// The copy that is known to be whole comes last.
u32 write_local_copies(const u8 *image)
{
    if (!board_has_redundant_copy_of_local_nvram())
        return write_primary_copy(image) ? LOCAL_OWN_BYTES : 0;
    const bool written = primary_copy_is_whole ? write_redundant_copy(image) && write_primary_copy(image)
                                               : write_primary_copy(image) && write_redundant_copy(image);
    return written ? LOCAL_OWN_BYTES + LOCAL_BYTES : 0;
}

u32 write_local_nvram(u8 *image)
{
    // The I2C layer notes the write for later.
    if (!OS_interrupt_status_get()) {
        seal_local_image(image);
        if (local_nvram.equals(image, LOCAL_BYTES))
            return LOCAL_BYTES;
        return board_write_local_nv_data(image + LOCAL_FIRST_OWN_BYTE, LOCAL_FIRST_OWN_BYTE, LOCAL_OWN_BYTES);
    }

    i2c_mutex_guard guard(I2C_IMAGE_MUTEX);
    if (local_nvram_was_silent) {
        const bool has_settings = load_local_nvram();
        if (has_settings)
            recover_settings(image);
        if (has_settings || local_nvram_was_silent) {
            finish(local_nvram, I2C_DEV_LOCAL_NVRAM, false);
            return 0;
        }
    }
    if (!stage(local_nvram, I2C_DEV_LOCAL_NVRAM, image, LOCAL_BYTES, seal_local_image))
        return LOCAL_BYTES;
    const u32 written = write_local_copies(local_nvram.bytes);
    finish(local_nvram, I2C_DEV_LOCAL_NVRAM, written != 0);
    return written;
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
    publish(image, cache_nvram.bytes, CACHE_BYTES);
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
    if (!stage(cache_nvram, I2C_DEV_CACHE_NVRAM, image, CACHE_WRITTEN_BYTES, seal_cache_image))
        return CACHE_WRITTEN_BYTES;
    const u32 written = board_write_i2c_device(I2C_DEV_CACHE_NVRAM, cache_nvram.bytes, 0, CACHE_WRITTEN_BYTES);
    finish(cache_nvram, I2C_DEV_CACHE_NVRAM, written == CACHE_WRITTEN_BYTES);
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
