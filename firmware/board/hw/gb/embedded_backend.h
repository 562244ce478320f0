// The backend for a backup controller that is part of the RAID chip. No board has one, so nothing installs it.
#pragma once
#include "firmware/board/hw/gb/backup_api.h"

namespace tarvo {

// What the HAL of such a chip has to supply. Here it is empty: every call succeeds and does nothing.
struct embedded_backup_hal {
    bool (*CheckCachePreservationState)();  // true when preservation is found active
    hal_status (*SetRegionForBackup_NB)(u32 region, u32 size_MiB);
    hal_status (*CleanUp_NB)();
    hal_status (*SetPreserve)(bool on);
};
extern embedded_backup_hal HAL_API_GB;

constexpr u8 GBX_REGION_FAILED = 0x02;
constexpr u8 GBX_CLEANUP_FAILED = 0x08;
constexpr u8 GBX_PRESERVE_FAILED = 0x10;

struct embedded_backup_state {
    bool found_active;
    bool error;
    u8 error_bits;
    bool left_on;
    enum : u8 { NO_REGION, REGION_SET, CLEANED_UP } region;
    bool preservation_enabled;
};
extern embedded_backup_state gb_state;

hal_status gbx_init(u32 *type, bool *left_on, u8 *minimum_good);
hal_status gbx_get_status(u32 type, backup_status *status);
void gbx_set_cache_backup_region();
void gbx_enable_preservation();
void gbx_set_preservation(bool on);
hal_status gbx_perform_cleanup();

}  // namespace tarvo
