// What the port layer asks of the firmware while it starts an adapter.
#include "firmware/ports/pal/pal_callouts.h"

#include <cstring>

#include "driver/entry_points.h"
#include "firmware/board/hal_varkel/hal.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/ports/pal_ahci/ahci_binding.h"
#include "firmware/ports/pal_vm/pal_vm.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/start_flags.h"
#include "firmware/runtime/lockup.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// Chooses the port driver for the board and sets up the shared state that it works on.
// PAL_API_Init calls PAL_CO_Init first, which creates the device table, and then get_swr_pal_init,
// whose result it runs. The chip's parameters from the HAL supply the board id, the vector count
// and the register window.
constexpr u8 DEFAULT_HOST_SW_TYPE = 3;

pal_init_routine get_pal_init(u32 board_id)
{
    pal_root &root = PALRoot[0];
    root.vBoardID = board_id;

    if (board_arch_is_physical_ahci()) {
        root.Protocol = PAL_PROTOCOL_AHCI;
        return PALInit_AHCI_Single;
    }
    if (board_arch_is_virtual()) {
        UART_Print(0, "Using virtual architecture. Board=0x%x\n\n", board_id);
        root.Protocol = PAL_PROTOCOL_VIRTUAL;
        return PALInit_VM;
    }

    // A board of neither kind has no port driver. Should LOCKUP return, the null makes
    // PAL_API_Init fail.
    DBGBREAKPOINT();
    LOCKUP(LU_NULL_PAL_PTR, 0, nullptr);
    return nullptr;
}

// The HAL finds one chip.
const pal_chip_params &params_of(u32 chip)
{
    DEBUG_ASSERT(chip == 0);
    return g_PAL_params;
}

}  // namespace

pal_init_routine get_swr_pal_init(u32 chip)
{
    return get_pal_init(params_of(chip).board_id);
}

void PAL_CO_Init(pal_root *root)
{
    UART_Print(0, "PAL_CO_Init: tbl_entries = %d size = %zu\n", MAX_DRIVES, MAX_DRIVES * sizeof(PALDeviceInfo));
    auto *table = mem_alloc_zeroed<PALDeviceInfo>(MEM_LPRAM, MEM_NO_WAIT, MAX_DRIVES);
    if (!table) {
        UART_Print(0, "\n Cannot allocate enough memory for PALDeviceInfo !!!\n");
        LOCKUP(LU_NULL_PAL_PTR, 0, nullptr);
        return;
    }

    // The table is allocated and zeroed before the lock is taken, so others see it only when it is
    // complete.
    interrupts_off lock;
    PALMGR.data = table;
    const u8 host_type = drvr_raid_resource_inf.host_sw_type;
    // A type of 0 becomes 3, and others up to the limit are taken as they are. Above the limit
    // HostSWType keeps its value.
    if (host_type <= HOST_SW_WITHOUT_PAL)
        PALMGR.HostSWType = host_type != 0 ? host_type : DEFAULT_HOST_SW_TYPE;
    root->NumMsixVectors = params_of(root->RootIndex).msix_vector_count;
}

void *PAL_CO_GetMemBARVirtAddr(u32 chip, u32)
{
    return params_of(chip).bar_virtual[0];
}

void PAL_CO_GetOCSDControlInfo(void *out)
{
    // The size comes from the source, so the caller's buffer must hold the whole structure.
    memcpy(out, &optrom_passed_info->ocsd, sizeof optrom_passed_info->ocsd);
}

}  // namespace tarvo
