// The addresses and sizes of the backplanes' I2C devices.
#include "firmware/board/hw/backplane_devices.h"

#include "firmware/board/hw/board/board.h"

namespace tarvo {

namespace {

// Builds the table of possible backplane I2C devices at compile time, each entry with its signal
// group but no bus yet. The order is by kind of device and then by group, so a handle can be
// computed: NVRAMs take 0 to 7, carriers 8 to 39 and microcontrollers 40 to 43.
constexpr unsigned CARRIERS_PER_GROUP = 8;

constexpr nv_device backplane_device(u32 group, unsigned address, bool is_nvram)
{
    return {.kind = is_nvram ? NV_KIND_MEMORY : NV_KIND_MICROCONTROLLER,
            .bus = I2C_BUS_NONE,
            .address = static_cast<u8>(address),
            .offset_bytes = 1,
            .size = is_nvram ? 256u : 32u,
            .page_size = is_nvram ? 8u : 32u,
            .signal_group = group};
}

constexpr backplane_device_table all_backplane_devices()
{
    backplane_device_table table = {};
    // The loops must write exactly BACKPLANE_DEVICE_COUNT entries, here 8 + 32 + 4 = 44.
    nv_device *next = table.devices;
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++) {
        *next++ = backplane_device(group, I2C_ADDRESS_BACKPLANE_NVRAM, true);
        *next++ = backplane_device(group, I2C_ADDRESS_BACKPLANE_NVRAM_ALTERNATE, true);
    }
    // Addresses step by 2 because the lowest bit of the 8-bit form is the read/write bit: position
    // 7 gives 0xDE.
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        for (unsigned position = 0; position < CARRIERS_PER_GROUP; position++)
            *next++ = backplane_device(group, I2C_ADDRESS_FIRST_CARRIER + 2 * position, false);
    for (u32 group = 0; group < MAX_I2C_SIGNAL_GROUPS; group++)
        *next++ = backplane_device(group, I2C_ADDRESS_BACKPLANE_CONTROLLER, false);
    return table;
}

}  // namespace

// Built at compile time but still writable.
constinit backplane_device_table i2c_backplane_devices = all_backplane_devices();

}  // namespace tarvo
