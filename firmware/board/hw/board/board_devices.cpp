// The board's NVRAMs and register devices, by handle.
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Moves bytes between callers and the board's NVRAMs and register devices. The named wrappers each
// fix one handle and go through board_read_i2c_device or board_write_i2c_device, which look the
// device up through the family's info.get_nv_params, warn about a range beyond its size and report
// a short transfer. Until that callback is installed, lookups give null and nothing is moved. Two
// devices stand apart from the handles: csp_nvram and crypto_rtcc_sram start without a bus or
// address and count as absent until a register call places them.
constinit nv_device csp_nvram = {.kind = NV_KIND_MEMORY,
                                 .bus = I2C_BUS_NONE,
                                 .address = I2C_ADDRESS_NONE,
                                 .offset_bytes = 2,
                                 .attr = 1,
                                 .param = 1,
                                 .size = 64 * KiB,
                                 .page_size = 128};

constinit nv_device crypto_rtcc_sram = {.kind = NV_KIND_REGISTERS,
                                        .bus = I2C_BUS_NONE,
                                        .address = I2C_ADDRESS_NONE,
                                        .offset_bytes = 1,
                                        .attr = 1,
                                        .param = 1,
                                        .size = 96};

// The result means something only once the complete flag is set; both start as false.
bool csp_nvram_test_complete;
bool csp_nvram_test_result;

void place(nv_device *device, u8 bus, u8 address, u32 param)
{
    // The remembered test result isn't reset here, so a device has to be placed before it is first
    // tested.
    device->bus = bus;
    device->address = address;
    device->param = param;
}

bool is_placed(const nv_device &device)
{
    // Either value missing is enough to make the device absent.
    return device.bus != I2C_BUS_NONE && device.address != I2C_ADDRESS_NONE;
}

const nv_device *device_of(u32 handle)
{
    // Null stands both for a handle that the family doesn't know and for a family that isn't
    // installed yet.
    return info.get_nv_params ? info.get_nv_params(handle) : nullptr;
}

// Only warns: the transfer is made all the same.
const nv_device *check_nvram_params(u32 handle, u32 offset, u32 length)
{
    const nv_device *device = device_of(handle);
    // The sum is made in 64 bits so that it can't wrap: offset 0xFFFFFFF0 with length 0x20 would
    // otherwise come out as 0x10 and pass. On a device of 8192 bytes, offset 8190 with length 4
    // ends at 8194 and warns.
    if (device && u64{offset} + length > device->size)
        sob_alert("%s handle=%u offset=%u len=%u > addressable_size=%u\n", __func__, handle, offset, length,
                  device->size);
    return device;
}

u32 report_if_short(const char *function, const char *what, u32 handle, u32 offset, u32 length, u32 moved)
{
    // Hands `moved` back unchanged so that callers can return it directly. The device is looked up
    // again only for the message.
    if (moved != length)
        UART_Print(0, "%s handle=%u nv_params=%p offset=%u len=%u %s=%u return_address=0x%08X\n", function, handle,
                   static_cast<const void *>(device_of(handle)), offset, length, what, moved, 0);
    return moved;
}

}  // namespace

u32 board_read_i2c_device(u32 handle, void *buffer, u32 offset, u32 length)
{
    if (!buffer)
        return 0;
    const nv_device *device = check_nvram_params(handle, offset, length);
    // A missing device counts as 0 bytes moved, so it is reported as a short transfer unless the
    // length was 0 too.
    const u32 moved = device ? HAL_API_I2C_Direct_Read(device, offset, length, buffer) : 0;
    return report_if_short(__func__, "bytes_read", handle, offset, length, moved);
}

u32 board_write_i2c_device(u32 handle, const void *buffer, u32 offset, u32 length)
{
    // Returns before the lookup, so a null buffer gives 0 without a message.
    if (!buffer)
        return 0;
    const nv_device *device = check_nvram_params(handle, offset, length);
    const u32 moved = device ? HAL_API_I2C_Direct_Write(device, offset, length, buffer) : 0;
    return report_if_short(__func__, "bytes_written", handle, offset, length, moved);
}

u32 board_get_bootstrap_nv_data(void *buffer, u32 offset, u32 length)
{
    return board_read_i2c_device(I2C_DEV_BOOTSTRAP, buffer, offset, length);
}

u32 board_write_bootstrap_nv_data(const void *buffer, u32 offset, u32 length)
{
    return board_write_i2c_device(I2C_DEV_BOOTSTRAP, buffer, offset, length);
}

u32 board_get_manufacture_nv_data(void *buffer, u32 offset, u32 length)
{
    return board_read_i2c_device(I2C_DEV_HOST_NVRAM, buffer, offset, length);
}

u32 board_write_manufacture_nv_data(const void *buffer, u32 offset, u32 length)
{
    return board_write_i2c_device(I2C_DEV_HOST_NVRAM, buffer, offset, length);
}

u32 board_get_cache_nv_data(void *buffer, u32 offset, u32 length)
{
    return board_read_i2c_device(I2C_DEV_CACHE_NVRAM, buffer, offset, length);
}

u32 board_get_spd_data(void *buffer, u32 offset, u32 length)
{
    return board_read_i2c_device(I2C_DEV_SPD_INFO, buffer, offset, length);
}

u32 board_get_local_nv_data(void *buffer, u32 offset, u32 length)
{
    return board_read_i2c_device(I2C_DEV_LOCAL_NVRAM, buffer, offset, length);
}

u32 board_write_local_nv_data(const void *buffer, u32 offset, u32 length)
{
    return board_write_i2c_device(I2C_DEV_LOCAL_NVRAM, buffer, offset, length);
}

u32 board_get_cache_pic_nv_data(void *buffer, u32 offset, u32 length)
{
    return board_read_i2c_device(I2C_DEV_FBWC_REGISTERS, buffer, offset, length);
}

u32 board_write_cache_pic_nv_data(const void *buffer, u32 offset, u32 length)
{
    return board_write_i2c_device(I2C_DEV_FBWC_REGISTERS, buffer, offset, length);
}

u32 board_get_i2c_device_size(u32 handle)
{
    const nv_device *device = device_of(handle);
    // An unknown handle gives 0, like a device without room.
    return device ? device->size : 0;
}

u32 get_bootstrap_nvram_size()
{
    return board_get_i2c_device_size(I2C_DEV_BOOTSTRAP);
}

void board_register_csp_nvram(u8 bus, u8 address, u32 param)
{
    place(&csp_nvram, bus, address, param);
}

void board_register_crypto_rtcc_sram(u8 bus, u8 address, u32 param)
{
    place(&crypto_rtcc_sram, bus, address, param);
}

// The device is asked once.
bool board_has_csp_nvram()
{
    // This answer isn't remembered, so asking too early does no harm: the test still runs once the
    // device is placed.
    if (!is_placed(csp_nvram))
        return false;
    if (!csp_nvram_test_complete) {
        u32 word;
        // Presence is proved by reading the first 4 bytes; anything short of all 4 means absent.
        // The bytes themselves are dropped.
        csp_nvram_test_result = HAL_API_I2C_Direct_Read(&csp_nvram, 0, sizeof(word), &word) == sizeof(word);
        csp_nvram_test_complete = true;
    }
    return csp_nvram_test_result;
}

bool board_has_crypto_rtcc_sram()
{
    // Nothing is read here: being placed is enough, unlike for the CSP NVRAM.
    return is_placed(crypto_rtcc_sram);
}

}  // namespace tarvo
