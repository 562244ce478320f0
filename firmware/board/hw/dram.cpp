// What the SPD EEPROM says of the cache module's memory.
#include "firmware/board/hw/dram.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

constexpr u32 SPD_DRAM_TYPE = 2;
constexpr u32 SPD_DENSITY = 4;
constexpr u8 DDR3_SIGNATURE_OFFSET = 96;
constexpr u8 DDR3_MFG_INFO_OFFSET = 180;

enum dram_kind : u8 { DRAM_DDR3 = 11, DRAM_DDR4 = 12 };

struct {
    u32 dimm_size_MiB;
    u8 dram_type;
    bool mfg_info_available;
    bool signature_available;
    u8 signature_offset;
    u8 mfg_info_offset;
} ddr_info;

// A few bits of an SPD byte; negative when it can't be read.
int spd_code(u32 offset, unsigned shift, u8 mask)
{
    u8 byte;
    return dram_spd_read(offset, {&byte, 1}) ? byte >> shift & mask : -1;
}

// These four give 0 for a byte that can't be read and for a code that they don't know.

u32 density_megabits()
{
    const int code = spd_code(SPD_DENSITY, 0, 0x0F);
    if (code > 7)
        UART_Print(0, "Unknown DDR module size in SPD density=0x%x\n", code);
    return code >= 0 && code <= 7 ? 256u << code : 0;
}

u32 bus_width_bits(u32 offset)
{
    const int code = spd_code(offset, 0, 0x07);
    if (code > 3)
        UART_Print(0, "Unknown DDR module memory Bus width in SPD 0x%x\n", code);
    return code >= 0 && code <= 3 ? 8u << code : 0;
}

u32 device_width_bits(u32 offset)
{
    const int code = spd_code(offset, 0, 0x07);
    if (code > 3)
        UART_Print(0, "Unknown DDR module device width in SPD 0x%x\n", code);
    return code >= 0 && code <= 3 ? 4u << code : 0;
}

u32 rank_count(u32 offset)
{
    const int code = spd_code(offset, 3, 0x07);
    if (code > 3)
        UART_Print(0, "Unknown DDR module number of ranks in SPD 0x%x\n", code);
    return code >= 0 && code <= 3 ? 1u + code : 0;
}

u32 dimm_size_MiB(const char *generation, u32 bus_width_offset, u32 organisation_offset)
{
    const u32 density = density_megabits();
    const u32 bus_width = bus_width_bits(bus_width_offset);
    const u32 device_width = device_width_bits(organisation_offset);
    const u32 ranks = rank_count(organisation_offset);

    u32 size = 0;
    if (density && bus_width && device_width && ranks)
        size = ranks * (bus_width * (density / 8) / device_width);
    else
        sob_alert("Failed retrieving SPD over i2C\n");
    UART_Print(0, "%s SPD: %u MiB (bus width=0x%x, density=0x%x, dev_width=0x%x, ranks=0x%x)\n", generation, size,
               bus_width, density, device_width, ranks);
    return size;
}

u32 ddr3_dimm_size_MiB()
{
    constexpr u32 BUS_WIDTH = 8, ORGANISATION = 7;
    return dimm_size_MiB("DDR3", BUS_WIDTH, ORGANISATION);
}

u32 ddr4_dimm_size_MiB()
{
    constexpr u32 BUS_WIDTH = 13, ORGANISATION = 12;
    return dimm_size_MiB("DDR4", BUS_WIDTH, ORGANISATION);
}

}  // namespace

hal_status dram_init()
{
    u8 type;
    if (!dram_spd_read(SPD_DRAM_TYPE, {&type, 1}))
        return HAL_UNAVAILABLE;

    ddr_info = {.dimm_size_MiB = type == DRAM_DDR4 ? ddr4_dimm_size_MiB() : ddr3_dimm_size_MiB(),
                .dram_type = type,
                .mfg_info_available = type == DRAM_DDR3,
                .signature_available = type == DRAM_DDR3,
                .signature_offset = DDR3_SIGNATURE_OFFSET,
                .mfg_info_offset = DDR3_MFG_INFO_OFFSET};
    if (type == DRAM_DDR3 || type == DRAM_DDR4)
        return HAL_OK;
    sob_alert("Unsupported DRAM type 0x%x\n", type);
    return HAL_UNAVAILABLE;
}

u32 dram_dimm_size_MiB()
{
    return ddr_info.dimm_size_MiB;
}

bool dram_spd_read(u32 offset, std::span<u8> buffer)
{
    return board_get_spd_data(buffer.data(), offset, static_cast<u32>(buffer.size())) == buffer.size();
}

bool dram_signature(std::span<u8> buffer)
{
    return ddr_info.signature_available && dram_spd_read(ddr_info.signature_offset, buffer);
}

bool dram_mfg_info(std::span<u8> buffer)
{
    return ddr_info.mfg_info_available && dram_spd_read(ddr_info.mfg_info_offset, buffer);
}

}  // namespace tarvo
