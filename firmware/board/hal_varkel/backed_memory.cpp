// What the HAL reaches through the cache module's PCI function.
#include "firmware/board/hal_varkel/backed_memory.h"

#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/board/halapi/ecc.h"
#include "firmware/entry_points.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/resource/console_output.h"
#include "platform/memory.h"

namespace tarvo {
namespace {

const cache_adapter_resource &module = raid_resource_inf.cache_adapter;

u32 read_register(cache_module_register which)
{
    return OS_ReadRegisterUlong(module.registers + which);
}

void write_register(cache_module_register which, u32 value)
{
    OS_WriteRegisterUlong(module.registers + which, value);
}

}  // namespace

u32 hal_backed_memory_bytes()
{
    const bool agreed = optrom_passed_info && optrom_passed_info->cache_mem_size == module.mem_size;
    return agreed && module.mem_size % MiB == 0 ? module.mem_size : 0;
}

// The module's two severities have the numbers of a single corrected and a single uncorrectable error.
void HAL_LISR_MemoryError(u32 severity, u32 offset)
{
    HAL_CO_RAM_ECC_Error(severity, offset, 0);
}

void HAL_API_RAM_CheckRead(u64 address, u32 bytes)
{
    if (address - module.phys >= module.mem_size)
        return;
    const memory_error error = check_memory_read(address, bytes);
    if (error.kind != memory_error::none)
        HAL_LISR_MemoryError(error.kind == memory_error::corrected ? MODULE_CORRECTED_ERROR
                                                                   : MODULE_UNCORRECTABLE_ERROR,
                             static_cast<u32>(error.address - module.phys));
}

void hal_set_preservation_pin(bool on)
{
    write_register(MODULE_PRESERVATION_PIN, on);
}

u32 hal_flash_absent_pin()
{
    return read_register(MODULE_FLASH_ABSENT_PIN);
}

hal_status HAL_API_FBWC_Flash_GetStatus(fbwc_flash_status *status)
{
    *status = {};
    if (!module.registers)
        return HAL_OK;

    status->fbwc_status = read_register(MODULE_FLASH_FLAGS);
    status->restore_time = read_register(MODULE_RESTORE_TIME);
    status->erase_status = static_cast<flash_erase_status>(read_register(MODULE_ERASE_STATUS));
    status->backup_status = static_cast<flash_backup_status>(read_register(MODULE_BACKUP_STATUS));
    status->restore_status = static_cast<flash_restore_status>(read_register(MODULE_RESTORE_STATUS));
    status->valid_status = FLASH_ERASE_INFORMATION_VALID;
    return HAL_OK;
}

hal_status HAL_API_FBWC_Flash_StartErase()
{
    if (module.registers)
        write_register(MODULE_COMMAND, MODULE_ERASE_FLASH);
    return HAL_OK;
}

hal_status HAL_API_FBWC_Flash_SetCacheRegionForBackup(u32 size_MiB)
{
    if (!module.registers)
        return HAL_FAILED;
    write_register(MODULE_BACKUP_MIB, size_MiB);
    return read_register(MODULE_BACKUP_MIB) == size_MiB ? HAL_OK : HAL_FAILED;
}

hal_status HAL_API_FBWC_Flash_Format()
{
    UART_Print(0, "HAL_API_FBWC_Flash_Format: Unsupported function.\n");
    return HAL_OK;
}

hal_status HAL_API_FBWC_Flash_EnablePreservation()
{
    return HAL_OK;
}

void HAL_API_FBWC_Flash_PIC_InterruptControl() {}

}  // namespace tarvo
