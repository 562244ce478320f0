// The I2C devices of the backplanes, by their handles, which are not those of the board's own devices. Task context.
// Whatever reaches a bus gives up the global lock meanwhile.
#pragma once
#include <optional>

#include "firmware/board/hw/backplane_devices.h"

namespace tarvo {

// A drive's `i2c_device_id` when it has no microcontroller to talk to.
constexpr u8 NO_BACKPLANE_HANDLE = 255;

constexpr unsigned CARRIER_HANDLES_PER_GROUP = 8;

constexpr u8 i2c_backplane_primary_nvram_handle[MAX_I2C_SIGNAL_GROUPS] = {0, 2, 4, 6};
constexpr u8 i2c_backplane_alternate_nvram_handle[MAX_I2C_SIGNAL_GROUPS] = {1, 3, 5, 7};
constexpr u8 tully_signal_group_to_handle_map[MAX_I2C_SIGNAL_GROUPS] = {40, 41, 42, 43};

// The first four of a group go with its primary NVRAM, the last four with the alternate one.
constexpr u8 signal_group_to_handle_map[MAX_I2C_SIGNAL_GROUPS][CARRIER_HANDLES_PER_GROUP] = {
    {8, 9, 10, 11, 12, 13, 14, 15},
    {16, 17, 18, 19, 20, 21, 22, 23},
    {24, 25, 26, 27, 28, 29, 30, 31},
    {32, 33, 34, 35, 36, 37, 38, 39},
};

constexpr bool validate_i2c_backplane_handle(u32 handle)
{
    return handle < BACKPLANE_DEVICE_COUNT;
}

constexpr bool is_carrier_handle(u32 handle)
{
    return handle >= signal_group_to_handle_map[0][0] && handle < tully_signal_group_to_handle_map[0];
}

constexpr bool is_tully_handle(u32 handle)
{
    return handle >= tully_signal_group_to_handle_map[0] && handle < BACKPLANE_DEVICE_COUNT;
}

// I2C_BUS_NONE for a group that has no bus.
extern u8 i2c_backplane_i2c_bus[MAX_I2C_SIGNAL_GROUPS];

// Whether the board has a connector for a backplane on the group.
bool signal_group_is_present(u32 group);

// At the start: gives each device its bus, and resets the buses.
void i2c_backplane_init_i2c();

// Both return when the devices answer again, and have the LEDs on them written anew.
void i2c_reset_all_da_devices();
void i2c_reset_signal_group(u32 group);

// The bytes moved, or BAD_BACKPLANE_HANDLE.
constexpr u32 BAD_BACKPLANE_HANDLE = ~0u;
[[nodiscard]] u32 i2c_backplane_read_device(u32 handle, u32 offset, u32 length, void *buffer);
[[nodiscard]] u32 i2c_backplane_write_device(u32 handle, u32 offset, u32 length, const void *buffer);

// The same for a single byte.
[[nodiscard]] std::optional<u8> read_backplane_register(u32 handle, u32 offset);
[[nodiscard]] bool write_backplane_register(u32 handle, u32 offset, u8 value);

// -1 for a handle that doesn't exist.
int get_i2c_backplane_addr_from_handle(u32 handle);

// The handle of the group's NVRAM. When the primary one is silent the first tries the alternate one and may give
// NO_BACKPLANE_HANDLE; the second takes it on trust.
u8 find_backplane_on_group(u32 group);
u8 get_i2c_handle_bp_nvram_by_group(u32 group);

}  // namespace tarvo
