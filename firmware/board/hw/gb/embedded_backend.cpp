// The backend for a backup controller that is part of the RAID chip.
#include "firmware/board/hw/gb/embedded_backend.h"

#include "firmware/board/hw/board/board.h"
#include "firmware/board/hw/cache_module.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

constinit embedded_backup_hal HAL_API_GB = {
    .CheckCachePreservationState = [] { return false; },
    .SetRegionForBackup_NB = [](u32, u32) { return HAL_OK; },
    .CleanUp_NB = [] { return HAL_OK; },
    .SetPreserve = [](bool) { return HAL_OK; },
};

embedded_backup_state gb_state;

namespace {

void note_error(u8 bit)
{
    gb_state.error = true;
    gb_state.error_bits |= bit;
}

}  // namespace

hal_status gbx_init(u32 *type, bool *left_on, u8 *minimum_good)
{
    if (!module_can_be_backed_up(type, left_on, minimum_good))
        return HAL_OK;

    *type = BATTERY_TYPE_SUPERCAP;
    UART_Print(0, "\nCache module detected, type=0x%X\n", cache_module_type());
    gb_state.found_active = HAL_API_GB.CheckCachePreservationState();
    if (gb_state.found_active)
        *left_on = gb_state.left_on = true;
    else if (!gb_state.left_on && !gb_state.error)
        gbx_set_cache_backup_region();
    return HAL_OK;
}

hal_status gbx_get_status(u32 type, backup_status *status)
{
    if (!backup_status_can_be_asked(__func__))
        return HAL_OK;
    if (!OS_interrupt_status_get())
        return get_buffered_backup_status(status);
    if (!board_supports_data_preservation())
        return HAL_OK;

    buffer_backup_status(*status);
    return type == BATTERY_TYPE_SUPERCAP && cache_module_fbwc_solution() ? HAL_OK : HAL_FAILED;
}

void gbx_set_cache_backup_region()
{
    if (gb_state.region != gb_state.NO_REGION)
        return;
    if (HAL_API_GB.SetRegionForBackup_NB(0, get_backup_ram_size()) == HAL_OK)
        gb_state.region = gb_state.REGION_SET;
    else
        note_error(GBX_REGION_FAILED);
}

void gbx_enable_preservation()
{
    gb_state.preservation_enabled = true;
}

void gbx_set_preservation(bool on)
{
    if (HAL_API_GB.SetPreserve(on) != HAL_OK && gb_state.preservation_enabled)
        note_error(GBX_PRESERVE_FAILED);
}

hal_status gbx_perform_cleanup()
{
    gb_state.region = gb_state.CLEANED_UP;
    gb_state.found_active = false;
    const hal_status status = HAL_API_GB.CleanUp_NB();
    if (status != HAL_OK)
        note_error(GBX_CLEANUP_FAILED);
    return status;
}

}  // namespace tarvo
