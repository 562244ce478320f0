// What the HAL reaches through the cache module's PCI function: the memory, the two pins and the backup flash.
// Without a module the answers are those of a board that has none of it. Any context.
#pragma once
#include "firmware/board/halapi/hal_status.h"
#include "firmware/protocol/devices/cache_module.h"

namespace tarvo {

// 0 unless the option ROM and the PCI function agree on a size of whole MiB.
u32 hal_backed_memory_bytes();

// Call it before reading memory that may be the module's; the DMA engine does. An error is reported as by
// HAL_CO_RAM_ECC_Error, so after start-up an uncorrectable one doesn't return. No lock but the global one may be held.
void HAL_API_RAM_CheckRead(u64 address, u32 bytes);

// For gpio.cpp. They need a module.
void hal_set_preservation_pin(bool on);
u32 hal_flash_absent_pin();

struct fbwc_flash_status {
    u32 fbwc_status;  // FLASH_STATUS_VALID and its like
    u32 restore_time;
    flash_erase_status erase_status;
    flash_backup_status backup_status;
    flash_restore_status restore_status;
    u32 valid_status;
    u8 reserved[24];
};
static_assert(sizeof(fbwc_flash_status) == 40 && offsetof(fbwc_flash_status, valid_status) == 12);

constexpr u32 FLASH_ERASE_INFORMATION_VALID = 0x1;  // in `valid_status`

hal_status HAL_API_FBWC_Flash_GetStatus(fbwc_flash_status *status);
hal_status HAL_API_FBWC_Flash_StartErase();
hal_status HAL_API_FBWC_Flash_SetCacheRegionForBackup(u32 size_MiB);
hal_status HAL_API_FBWC_Flash_Format();

// The pin alone arms this module's backup, and its microcontroller has no interrupt.
hal_status HAL_API_FBWC_Flash_EnablePreservation();
void HAL_API_FBWC_Flash_PIC_InterruptControl();  // nothing calls it

}  // namespace tarvo
