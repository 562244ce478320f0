#include "firmware/board/nvram/local_nvram_copies.h"

#include <algorithm>

#include "firmware/board/hw/board/board.h"
#include "firmware/board/nvram/shadow_copy.h"
#include "firmware/protocol/nvram/nvram_layout.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 IMAGE_BYTES = sizeof(local_nvram_image);
constexpr u32 FIRST_OWN_BYTE = sizeof(local_nvram_image::device_header);
constexpr u32 OWN_BYTES = IMAGE_BYTES - FIRST_OWN_BYTE;
constexpr u32 HAL_CHECKSUM = offsetof(local_nvram_image, hal_checksum);
constexpr u32 CHECKSUM = offsetof(local_nvram_image, checksum);

shadow_copy<IMAGE_BYTES> local_nvram = {I2C_DEV_LOCAL_NVRAM};

// Under the image mutex.
bool primary_copy_is_whole = true;
bool local_nvram_was_silent;  // when it was last to be read, so that the image in memory began empty

bool primary_copy_is_valid(const u8 *image)
{
    if (sums_to_zero(image, FIRST_OWN_BYTE, HAL_CHECKSUM + 1))
        return sums_to_zero(image, FIRST_OWN_BYTE, IMAGE_BYTES);
    sob_error("local nvram HAL area checksum is bad\n");
    return false;
}

// Zeros are a copy that has never been written.
bool read_redundant_copy(u8 *image)
{
    u8 *own = image + FIRST_OWN_BYTE;
    return board_has_redundant_copy_of_local_nvram() &&
           board_get_local_nv_data(own, IMAGE_BYTES + FIRST_OWN_BYTE, OWN_BYTES) == OWN_BYTES &&
           sums_to_zero(image, FIRST_OWN_BYTE, IMAGE_BYTES) && !is_buffer_zero(own, OWN_BYTES);
}

// Into the shadow copy. False when it stays empty.
bool load_local_nvram()
{
    local_nvram.distrust();
    const bool complete = board_get_local_nv_data(local_nvram.bytes, 0, IMAGE_BYTES) == IMAGE_BYTES;
    local_nvram_was_silent = !complete;
    local_nvram.trusted = complete && primary_copy_is_valid(local_nvram.bytes);
    primary_copy_is_whole = local_nvram.trusted;

    const bool valid = local_nvram.trusted || (complete && read_redundant_copy(local_nvram.bytes));
    if (!valid)
        memset(local_nvram.bytes + FIRST_OWN_BYTE, 0, OWN_BYTES);
    return valid;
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
    memcpy(image, stored, IMAGE_BYTES);
}

// The reader's sum takes in the last byte and the checksum doesn't, so that byte must be 0.
void seal_local_image(u8 *image)
{
    image[IMAGE_BYTES - 1] = 0;
    set_checksum(image, FIRST_OWN_BYTE, HAL_CHECKSUM);
    set_checksum(image, FIRST_OWN_BYTE, CHECKSUM);
}

bool write_primary_copy(const u8 *image)
{
    primary_copy_is_whole = board_write_local_nv_data(image + FIRST_OWN_BYTE, FIRST_OWN_BYTE, OWN_BYTES) == OWN_BYTES;
    return primary_copy_is_whole;
}

bool write_redundant_copy(const u8 *image)
{
    return board_write_local_nv_data(image, IMAGE_BYTES, IMAGE_BYTES) == IMAGE_BYTES;
}

// The copy that is known to be whole comes last.
u32 write_local_copies(const u8 *image)
{
    if (!board_has_redundant_copy_of_local_nvram())
        return write_primary_copy(image) ? OWN_BYTES : 0;
    const bool written = primary_copy_is_whole ? write_redundant_copy(image) && write_primary_copy(image)
                                               : write_primary_copy(image) && write_redundant_copy(image);
    return written ? OWN_BYTES + IMAGE_BYTES : 0;
}

}  // namespace

u32 read_local_nvram(void *image)
{
    // The I2C layer refuses the read, and says why. The image stays as it is.
    if (!OS_interrupt_status_get())
        return board_get_local_nv_data(image, 0, IMAGE_BYTES);

    i2c_mutex_guard guard(I2C_IMAGE_MUTEX);
    const bool valid = load_local_nvram();
    local_nvram.publish(image);
    return valid ? IMAGE_BYTES : 0;
}

u32 write_local_nvram(u8 *image)
{
    // The I2C layer notes the write for later.
    if (!OS_interrupt_status_get()) {
        seal_local_image(image);
        if (local_nvram.equals(image, IMAGE_BYTES))
            return IMAGE_BYTES;
        return board_write_local_nv_data(image + FIRST_OWN_BYTE, FIRST_OWN_BYTE, OWN_BYTES);
    }

    i2c_mutex_guard guard(I2C_IMAGE_MUTEX);
    if (local_nvram_was_silent) {
        const bool has_settings = load_local_nvram();
        if (has_settings)
            recover_settings(image);
        if (has_settings || local_nvram_was_silent) {
            local_nvram.finish(false);
            return 0;
        }
    }
    if (!local_nvram.stage(image, IMAGE_BYTES, seal_local_image))
        return IMAGE_BYTES;
    const u32 written = write_local_copies(local_nvram.bytes);
    local_nvram.finish(written != 0);
    return written;
}

}  // namespace tarvo
