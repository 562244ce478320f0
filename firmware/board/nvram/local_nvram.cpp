// The image of the local NVRAM, and the rules by which it is loaded.
#include "firmware/board/nvram/local_nvram.h"

#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/board/nvram/cache_nvram.h"
#include "firmware/board/nvram/manufacturing.h"
#include "firmware/runtime/resource/console_output.h"

#include <cstring>

namespace tarvo {

local_nvram_image local_nvram_contents;
shared<u8> nvram_init_complete;
nvram_flag_set powerup_nvram_flags;

namespace {

constexpr u16 FORMAT_INVALID = 0;
constexpr u16 FORMAT_WITHOUT_MODES = 1;
constexpr u16 CURRENT_FORMAT_MAJOR = 2;
constexpr u16 CURRENT_FORMAT_MINOR = 0;
constexpr u8 FACTORY_MARK = 0xDE;

constexpr nvram_pci_info EMBEDDED_SLOT = {.slot = 31, .bus = 1, .device = 0, .function = 7};

// Where the controller was before this start.
u8 old_host_serial_number[sizeof(local_nvram_image::host_serial_number)];
u8 old_pci;

// The image then holds bytes that the device hasn't, and storing them again must not count as done.
shared<bool> last_write_failed;

u8 *image_bytes(u32 offset)
{
    return reinterpret_cast<u8 *>(&local_nvram_contents) + offset;
}

bool lies_in_image(u32 offset, u32 length)
{
    return u64{offset} + length <= sizeof(local_nvram_contents);
}

// Byte by byte, because the flags are read without the lock. Tells whether anything changed.
bool change_image(const u8 *data, u32 offset, u32 length)
{
    interrupts_off lock;
    bool changed = false;
    for (u32 i = 0; i < length; i++)
        changed |= __atomic_exchange_n(image_bytes(offset + i), data[i], __ATOMIC_RELAXED) != data[i];
    return changed;
}

bool write_image()
{
    const bool written = I2C_WriteDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents) != 0;
    last_write_failed = !written;
    return written;
}

void apply_factory_default()
{
    {
        constexpr u32 first = sizeof(local_nvram_contents.device_header);
        interrupts_off lock;
        memset(image_bytes(first), 0, sizeof(local_nvram_contents) - first);
        local_nvram_contents.format_major = CURRENT_FORMAT_MAJOR;
        local_nvram_contents.format_minor = CURRENT_FORMAT_MINOR;
        local_nvram_contents.factory_mark = FACTORY_MARK;
    }
    ctrlr_mode_set_default(false);
    write_image();
}

// The format changes last, so that an upgrade which is cut short is made again.
void upgrade_from_format_1()
{
    local_nvram_contents.nvram_flags &= ~NVRAM_FLAGS_OF_FORMAT_1;
    ctrlr_mode_set_default(true);
    const le16 major = CURRENT_FORMAT_MAJOR;
    // After a failure the next start upgrades the image again.
    (void)local_nvram_write(&major, offsetof(local_nvram_image, format_major), sizeof(major));
}

void check_format()
{
    const u16 major = local_nvram_contents.format_major;
    if (major == FORMAT_INVALID) {
        sob_warning("Local NVRAM HAL data format is invalid.  returning to factory default state.\n");
        apply_factory_default();
    } else if (major == FORMAT_WITHOUT_MODES) {
        upgrade_from_format_1();
    } else if (major > CURRENT_FORMAT_MAJOR) {
        sob_warning("Local NVRAM HAL data format %u.%u is higher than the currently supported version (%u.%u)\n", major,
                    local_nvram_contents.format_minor.get(), CURRENT_FORMAT_MAJOR, CURRENT_FORMAT_MINOR);
    }
}

}  // namespace

nvram_status local_nvram_write(const void *data, u32 offset, u32 length)
{
    if (!lies_in_image(offset, length))
        return NVRAM_FAILED;
    if (!change_image(static_cast<const u8 *>(data), offset, length) && !last_write_failed)
        return NVRAM_OK;
    return write_image() ? NVRAM_OK : NVRAM_FAILED;
}

void local_nvram_read(void *destination, u32 offset, u32 length)
{
    interrupts_off lock;
    if (lies_in_image(offset, length))
        memcpy(destination, image_bytes(offset), length);
}

void local_nvram_pci_init()
{
    if (local_nvram_contents.pci.slot != EMBEDDED_SLOT.slot)
        UART_Print(0, "Updating slot.  Was %x\n", local_nvram_contents.pci.slot);
    // Every start writes the slot again.
    (void)local_nvram_write(&EMBEDDED_SLOT, offsetof(local_nvram_image, pci), sizeof(EMBEDDED_SLOT));
}

bool local_nvram_moved_pci_slot()
{
    interrupts_off lock;
    return local_nvram_contents.pci.slot != old_pci ||
           memcmp(local_nvram_contents.host_serial_number, old_host_serial_number, sizeof(old_host_serial_number)) != 0;
}

void local_nvram_init()
{
    if (I2C_ReadDevice(I2C_DEV_LOCAL_NVRAM, &local_nvram_contents) != sizeof(local_nvram_contents)) {
        sob_error("Unable to real Local NVRAM.  Returning to factory default state\n");
        apply_factory_default();
    }
    check_format();
    ctrlr_mode_load_from_nvram();

    local_nvram_read(old_host_serial_number, offsetof(local_nvram_image, host_serial_number),
                     sizeof(old_host_serial_number));
    old_pci = local_nvram_contents.pci.slot;
    local_nvram_pci_init();
}

}  // namespace tarvo
