// What the AHCI port driver answers to the operations that it has no means for. Most of them are for SAS.
#include "firmware/ports/pal_ahci/ahci_unsupported.h"

#include "firmware/ports/pal/pal_services.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// The command goes on, so this must not pass for a success.
pal_status PAL_AHCI_AbortTask(u8, pal_handle, u16, pal_phy_req *)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_AbortTask not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_FAILURE;
}

pal_status PAL_AHCI_AbortTaskSet(u8 root_index, pal_handle handle, u16)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_AbortTaskSet not applicable to SATA devices.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    PAL_API_SetDeviceState(root_index, handle, TM_TASK_SET_ABORTED);
    return PAL_SUCCESS;
}

pal_status PAL_AHCI_ResetLU(u8, pal_handle, u16)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_ResetLU not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_FAILURE;
}

pal_status PAL_AHCI_ResetAllPorts(u8)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_ResetAllPorts not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_FAILURE;
}

pal_status PAL_AHCI_SoftResetChip(u8)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_SoftResetChip not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_FAILURE;
}

pal_status PAL_AHCI_ScanPort(pal_root *, u8, const void *)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_ScanPort not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_FAILURE;
}

pal_status PAL_AHCI_ScanUpdateSGPIO(pal_root *, pal_handle)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_ScanUpdateSGPIO not implemented.\n", PAL_DRIVER_NAME);
    return PAL_SUCCESS;
}

u32 PAL_AHCI_AllocRequest()
{
    UART_Print(0, "PAL_AHCI_AllocRequest Function deprecated!");
    DBGBREAKPOINT();
    return 0;
}

u8 PAL_AHCI_DumpAdapterInfo(u8)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_DumpAdapterInfo not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_FAILURE;
}

void PAL_AHCI_OneSecTimer(u8)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_OneSecTimer not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
}

void PAL_AHCI_PLEventHandler(u8)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_PLEventHandler not implemented.\n", PAL_DRIVER_NAME);
}

void PAL_AHCI_CSMIGetPhyInfo()
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_CSMIGetPhyInfo not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
}

void PAL_AHCI_CSMIGetLinkErrors(pal_phy_req *, pal_link_errors *errors)
{
    *errors = {};
}

pal_status PAL_AHCI_PALSetAdapterPhy(u8, pal_phy_setting *)
{
    PAL_API_DebugPrint("%s:  PAL_AHCI_PALSetAdapterPhy not implemented.\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    return PAL_SUCCESS;
}

}  // namespace

void add_unsupported_ahci_call_ins(pal_call_ins &calls)
{
    calls.AbortTask = PAL_AHCI_AbortTask;
    calls.AbortTaskSet = PAL_AHCI_AbortTaskSet;
    calls.ResetLU = PAL_AHCI_ResetLU;
    calls.ResetAllPorts = PAL_AHCI_ResetAllPorts;
    calls.SoftResetChip = PAL_AHCI_SoftResetChip;
    calls.ScanPort = PAL_AHCI_ScanPort;
    calls.ScanUpdateSGPIO = PAL_AHCI_ScanUpdateSGPIO;
    calls.AllocRequest = PAL_AHCI_AllocRequest;
    calls.DumpAdapterInfo = PAL_AHCI_DumpAdapterInfo;
    calls.OneSecTimer = PAL_AHCI_OneSecTimer;
    calls.PLEventHandler = PAL_AHCI_PLEventHandler;
    calls.CSMIGetPhyInfo = PAL_AHCI_CSMIGetPhyInfo;
    calls.CSMIGetLinkErrors = PAL_AHCI_CSMIGetLinkErrors;
    calls.PALSetAdapterPhy = PAL_AHCI_PALSetAdapterPhy;
}

}  // namespace tarvo
