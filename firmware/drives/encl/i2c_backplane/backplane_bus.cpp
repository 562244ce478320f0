#include "firmware/drives/encl/i2c_backplane/backplane_bus.h"

#include "firmware/base/bit_set.h"
#include "firmware/board/hal_varkel/i2c.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

u8 i2c_backplane_i2c_bus[MAX_I2C_SIGNAL_GROUPS] = {I2C_BUS_NONE, I2C_BUS_NONE, I2C_BUS_NONE, I2C_BUS_NONE};

namespace {

constexpr u32 RESET_PULSE_MS = 500;
constexpr u32 RESTART_TICKS = 400;

const nv_device *device_of(u32 handle)
{
    if (validate_i2c_backplane_handle(handle))
        return &i2c_backplane_devices.devices[handle];
    sob_alert("VRWP, caller provided invalid device handle (%u)\n", handle);
    return nullptr;
}

void reset_groups(u32 groups)
{
    interrupts_on unlocked;
    for (const unsigned group : bits_in(groups))
        HAL_API_I2C_Reset_Bus(i2c_backplane_i2c_bus[group], RESET_PULSE_MS);
    OS_sleep(RESTART_TICKS);
    for (const unsigned group : bits_in(groups))
        rewrite_lost_leds(group);
}

}  // namespace

bool signal_group_is_present(u32 group)
{
    return group < MAX_I2C_SIGNAL_GROUPS && (board_get_int_bp_presence_map() >> group & 1);
}

void i2c_backplane_init_i2c()
{
    u32 buses = MAX_I2C_SIGNAL_GROUPS;
    board_set_i2c_backplane_bus_nums(i2c_backplane_i2c_bus, &buses);
    for (nv_device &device : i2c_backplane_devices.devices)
        device.bus = device.signal_group < buses ? i2c_backplane_i2c_bus[device.signal_group] : u8{I2C_BUS_NONE};
    i2c_reset_all_da_devices();
}

void i2c_reset_all_da_devices()
{
    u32 groups = 0;
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS && i2c_backplane_i2c_bus[group] != I2C_BUS_NONE; group++) {
        if (signal_group_is_present(group)) {
            UART_Print(0, "   Resetting I2C bus %u\n", i2c_backplane_i2c_bus[group]);
            groups |= 1u << group;
        }
    }
    if (groups)
        reset_groups(groups);
}

void i2c_reset_signal_group(u32 group)
{
    if (signal_group_is_present(group))
        reset_groups(1u << group);
}

void backplane_bus_was_reset(u8 bus)
{
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        if (i2c_backplane_i2c_bus[group] == bus && sas_enclosure[group].is_backplane())
            sas_enclosure[group].leds_lost = true;
}

u32 i2c_backplane_read_device(u32 handle, u32 offset, u32 length, void *buffer)
{
    const nv_device *device = device_of(handle);
    if (!device)
        return BAD_BACKPLANE_HANDLE;
    interrupts_on unlocked;
    return device->bus == I2C_BUS_NONE ? 0 : HAL_API_I2C_Direct_Read(device, offset, length, buffer);
}

u32 i2c_backplane_write_device(u32 handle, u32 offset, u32 length, const void *buffer)
{
    const nv_device *device = device_of(handle);
    if (!device)
        return BAD_BACKPLANE_HANDLE;
    interrupts_on unlocked;
    return device->bus == I2C_BUS_NONE ? 0 : HAL_API_I2C_Direct_Write(device, offset, length, buffer);
}

std::optional<u8> read_backplane_register(u32 handle, u32 offset)
{
    u8 value;
    if (i2c_backplane_read_device(handle, offset, 1, &value) != 1)
        return std::nullopt;
    return value;
}

bool write_backplane_register(u32 handle, u32 offset, u8 value)
{
    return i2c_backplane_write_device(handle, offset, 1, &value) == 1;
}

int get_i2c_backplane_addr_from_handle(u32 handle)
{
    return validate_i2c_backplane_handle(handle) ? i2c_backplane_devices.devices[handle].address : -1;
}

u8 get_i2c_handle_bp_nvram_by_group(u32 group)
{
    if (group >= MAX_I2C_SIGNAL_GROUPS)
        return NO_BACKPLANE_HANDLE;
    const u8 primary = i2c_backplane_primary_nvram_handle[group];
    return read_backplane_register(primary, 0) ? primary : i2c_backplane_alternate_nvram_handle[group];
}

u8 find_backplane_on_group(u32 group)
{
    const u8 handle = get_i2c_handle_bp_nvram_by_group(group);
    if (handle == NO_BACKPLANE_HANDLE || handle == i2c_backplane_primary_nvram_handle[group])
        return handle;
    return read_backplane_register(handle, 0) ? handle : NO_BACKPLANE_HANDLE;
}

}  // namespace tarvo
