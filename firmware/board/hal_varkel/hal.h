// The hardware abstraction layer: its start, its interrupt entries, the memory regions and the timers.
#pragma once
#include "firmware/base/records.h"
#include "firmware/board/halapi/hal_status.h"
#include "firmware/board/hooks.h"

namespace tarvo {

// What the HAL would learn from a boot block. There is none here, and both stay zero.
struct hal_device_params {
    char bootblock_version[4];
    u32 board_param;  // for board_api_init
};
extern hal_device_params hal_dev_params;

constexpr unsigned HAL_MAX_BARS = 6;

// What the port layer needs to know of one chip.
struct pal_chip_params {
    void *bar_virtual[HAL_MAX_BARS];
    u64 bar_physical[HAL_MAX_BARS];
    u32 bar_count;
    u32 board_id;
    u8 msix_vector_count;
};
extern pal_chip_params g_PAL_params;

extern u32 asic_version;  // shown as 'A' plus its value
extern u8 memory_selftest_error;
extern u8 hal_functions_initialized;

// Takes the host driver's resource record and sets the companion function up.
hal_status HAL_API_Init(hal_device_params *params, u32 *chip_count, pal_chip_params **chips);

// 0 done, 1 the board has no companion function.
hal_status init_hal();

// Only prints: the board has no hardware reset.
void HAL_API_ResetController(u8 type);

enum hal_memory_kind : u32 {
    HAL_MEMORY_PLAIN = 0x00,
    HAL_MEMORY_BACKED = 0x01,
    HAL_MEMORY_CACHE_MODULE = 0x02,
    HAL_MEMORY_OBEL_WINDOW = 0x10,
    HAL_MEMORY_OCSD_WINDOW = 0x20,
};

struct hal_memory_region {
    u8 *base;
    u32 size_KiB;
    u32 kind;  // bits of hal_memory_kind
    u16 width;
    u16 speed;
    u8 speed_reason;    // for decode_hal_bad_mem_reason
    u64 physical_base;  // only of region 1 and of the cache module's memory
    u32 metadata_size;
    u32 cache_word;
    u32 region_word;
};

// Region 0 is the shared RAM. HAL_FAILED when `index` is not below `*count`, which is always set.
hal_status HAL_API_RAM_GetMemInfo(u8 index, u8 *count, hal_memory_region *region);

enum [[nodiscard]] hal_ram_status : int;
enum hal_ram_status : int { HAL_RAM_READY = 0, HAL_RAM_NO_BACKED_MEMORY = 2, HAL_RAM_UNSUPPORTED_MODULE = 3 };
hal_ram_status HAL_API_RAM_Init();
u32 dump_hw_specific_ecc_error_info(u32 status);

// Host memory is directly addressable: the transfer is a copy.
hal_status HAL_API_Bridge_HostXfer(u32 type, void *destination, const void *source, u32 length);

// Counts LP_TIMER_PER_SECOND.
u32 HAL_API_Timer_ReadLPTimer();
hal_status HAL_API_Timer_Init();
void Timer_Init();  // the same, with a message when it fails

// Spins, but returns at once when the caller holds the global lock.
hal_status HAL_API_Timer_Delay(u32 microseconds);  // nothing calls it

// These boards have no managed connectors.
inline void HAL_API_SetConnectorMgmtProtocol(u32 connector_id, u32 protocol) {}

}  // namespace tarvo
