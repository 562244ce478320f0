// The HAL's start, its interrupt entries and its memory regions.
#include "firmware/board/hal_varkel/hal.h"

#include "firmware/board/hal_varkel/backed_memory.h"
#include "firmware/board/hal_varkel/companion.h"
#include "firmware/board/hal_varkel/hal_resources.h"
#include "firmware/board/halapi/hal_callouts.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/entry_points.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"

#include <algorithm>
#include <cstring>

namespace tarvo {

struct raid_resource_inf raid_resource_inf;
hal_device_params hal_dev_params;
pal_chip_params g_PAL_params;
u32 asic_version;
u8 memory_selftest_error;
u8 hal_functions_initialized;

namespace {

constexpr char DRIVER_NAME[] = "tarvo";
constexpr u16 REGION_WIDTH_BITS = 64;

hal_callouts HAL_CO;

void copy_chip_params(const adapter_resource &adapter)
{
    const u32 bars = std::min(adapter.bar_count, HAL_MAX_BARS);
    std::copy_n(adapter.bar_virtual, bars, g_PAL_params.bar_virtual);
    std::copy_n(adapter.bar_physical, bars, g_PAL_params.bar_physical);
    g_PAL_params.bar_count = adapter.bar_count;
    g_PAL_params.board_id = adapter.board_id;
    g_PAL_params.msix_vector_count = adapter.msix_vectors;
}

// Beyond the shared RAM and the read cache, only the two windows are of use to the firmware.
hal_memory_region describe_segment(unsigned index)
{
    const memory_segment &segment = raid_resource_inf.segments[index];
    hal_memory_region region = {.base = static_cast<u8 *>(segment.virt),
                                .size_KiB = static_cast<u32>(segment.size / KiB),
                                .width = REGION_WIDTH_BITS,
                                .region_word = segment.region_word};
    if (index == 0)
        return region;

    if (segment.type == SEGMENT_OBEL_WINDOW)
        region.kind = HAL_MEMORY_OBEL_WINDOW;
    else if (segment.type == SEGMENT_OCSD)
        region.kind = HAL_MEMORY_OCSD_WINDOW;
    else if (index == 1 && segment.type < SEGMENT_OBEL_WINDOW)
        region.physical_base = segment.phys;
    else
        return {};
    return region;
}

hal_memory_region describe_cache_module()
{
    constexpr u16 MODULE_WIDTH_BITS = 32;
    constexpr u16 MODULE_TRANSFER_RATE = 800;

    if (hal_backed_memory_bytes() == 0)
        return {};
    const cache_adapter_resource &module = raid_resource_inf.cache_adapter;
    return {.base = static_cast<u8 *>(module.virt),
            .size_KiB = static_cast<u32>(module.mem_size / KiB),
            .kind = HAL_MEMORY_BACKED | HAL_MEMORY_CACHE_MODULE,
            .width = MODULE_WIDTH_BITS,
            .speed = MODULE_TRANSFER_RATE,
            .physical_base = module.phys,
            .metadata_size = module.metadata_size,
            .cache_word = module.cache_word};
}

}  // namespace

hal_status init_hal()
{
    const adapter_resource &adapter = raid_resource_inf.primary_adapter[0];
    hal_device_clear();
    if (!this_board_is_kzt(adapter.board_id)) {
        UART_Print(0, "Error! Unknown HAL device!\n");
        DBGBREAKPOINT();
        return HAL_FAILED;
    }

    UART_Print(0, "Init KZT KzR device\n");
    hal_device *pHal = &gen_hal_reg;
    pHal->pMemBar = static_cast<u8 *>(adapter.registers);
    DEBUG_ASSERT(pHal->pMemBar);
    if (!pHal->pMemBar)
        return HAL_FAILED;
    pHal->kind = HAL_DEVICE_KZT;
    pHal->init = init_kzt_kzr;
    if (raid_resource_inf.flags & RESOURCE_HAL_DEVICE_OPTION)
        pHal->flags = HAL_FLAG_NO_INTERRUPTS;
    init_kzt_kzr(pHal);
    hal_functions_initialized = 1;
    return HAL_OK;
}

hal_status HAL_API_Init(hal_device_params *params, u32 *chip_count, pal_chip_params **chips)
{
    HAL_CO_Init(&HAL_CO);
    *chips = &g_PAL_params;
    drvr_get_raid_resource_info(&raid_resource_inf);
    // A board without the companion function starts all the same. That it has no I2C, the start of I2C finds out.
    (void)init_hal();

    *chip_count = raid_resource_inf.primary_adapter_count;
    if (*chip_count != 0)
        copy_chip_params(raid_resource_inf.primary_adapter[0]);
    if (*chip_count > 1)
        LOCKUP(HAL_SHIM_ASSERT_ERROR, 0, nullptr);
    if (raid_resource_inf.flags & RESOURCE_WRITE_CACHE)
        sw_raid_feature_flags |= FEATURE_WRITE_CACHE_SUPPORTED;
    return HAL_OK;
}

bool HAL_LISR_MSIX(int irq, u32 vector)
{
    DEBUG_ASSERT(gen_hal_reg.host_int_status);
    if (const auto isr = gen_hal_reg.isr_msix.get())
        return isr(&gen_hal_reg, vector);

    UART_Print(0, "%s:  Unknown adapter for MSI-X! \n", DRIVER_NAME);
    DBGBREAKPOINT();
    return false;
}

bool HAL_LISR_LEGACY(int irq, u32 data)
{
    // The line may be shared with a device that interrupts all the time.
    constexpr u32 MAX_REPORTS = 10;
    static shared<u32> reports;

    DEBUG_ASSERT(gen_hal_reg.host_int_status);
    if (const auto isr = gen_hal_reg.isr_legacy.get())
        return isr(&gen_hal_reg, OS_ReadRegisterUlong(gen_hal_reg.host_int_status));

    if (reports < MAX_REPORTS) {
        UART_Print(0, "%s:  Uknown adapter! cnt=%d/10\n", DRIVER_NAME, ++reports);
        DBGBREAKPOINT();
    }
    return false;
}

void HAL_API_ResetController(u8 type)
{
    UART_Print(0, "\nHAL_API_ResetController! Type=0x%x\n", type);
    DBGBREAKPOINT();
}

hal_status HAL_API_RAM_GetMemInfo(u8 index, u8 *count, hal_memory_region *region)
{
    const u8 segments = raid_resource_inf.segment_count;
    *count = raid_resource_inf.cache_adapter.mem_size != 0 ? segments + 1 : segments;
    *region = {};
    if (index >= *count)
        return HAL_FAILED;
    *region = index < segments ? describe_segment(index) : describe_cache_module();
    return HAL_OK;
}

hal_ram_status HAL_API_RAM_Init()
{
    return hal_backed_memory_bytes() != 0 ? HAL_RAM_READY : HAL_RAM_NO_BACKED_MEMORY;
}

u32 dump_hw_specific_ecc_error_info(u32 status)
{
    UART_Print(0, "dump_hw_specific_ecc_error_info not supported!\n");
    return status;
}

hal_status HAL_API_Bridge_HostXfer(u32 type, void *destination, const void *source, u32 length)
{
    memcpy(destination, source, length);
    return HAL_OK;
}

u32 HAL_API_Timer_ReadLPTimer()
{
    return OS_LP_Timer();
}

hal_status HAL_API_Timer_Init()
{
    return HAL_OK;
}

hal_status HAL_API_Timer_Delay(u32 microseconds)
{
    if (OS_interrupt_status_get())
        OS_StallExecution(microseconds);
    return HAL_OK;
}

void Timer_Init()
{
    if (const int result = HAL_API_Timer_Init())
        UART_Print(0, "Timer_Init failed ret=%u, tb_timer_freq=0x%llX\n", result, 1ULL * LP_TIMER_PER_SECOND);
}

int HAL_API_UART_KBHit()
{
    return 0;
}

int HAL_API_UART_GetChar()
{
    return 0;
}

}  // namespace tarvo
