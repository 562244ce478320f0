// What the virtual root answers to the operations and services that it does not pass on.
#include "firmware/ports/pal_vm/vm_unsupported.h"

#include "firmware/ports/pal/pal_services.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// The command goes on, so this must not pass for a success.
pal_status PAL_VM_AbortTask(u8, pal_handle, u16, pal_phy_req *)
{
    PAL_API_DebugPrint("%s:  PAL_VM_AbortTask not implemented.\n", PAL_DRIVER_NAME);
    return PAL_FAILURE;
}

// No child is called. The outcome goes into the device's state as well as to the caller, under the
// handle by which the firmware knows the device.
pal_status PAL_VM_AbortTaskSet(u8 root_index, pal_handle handle, u16)
{
    PAL_API_DebugPrint("%s:  PAL_VM_AbortTaskSet not implemented.\n", PAL_DRIVER_NAME);
    PAL_API_SetDeviceState(root_index, handle, TM_TASK_SET_ABORTED);
    return PAL_SUCCESS;
}

// The failure tells the caller that no reset took place.
pal_status PAL_VM_ResetLU(u8, pal_handle, u16)
{
    PAL_API_DebugPrint("%s:  PAL_VM_ResetLU not implemented.\n", PAL_DRIVER_NAME);
    return PAL_FAILURE;
}

// No port of any child is touched, and the result says so.
pal_status PAL_VM_ResetAllPorts(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_ResetAllPorts not implemented.\n", PAL_DRIVER_NAME);
    return PAL_FAILURE;
}

// The children aren't told of this either, so the caller must not take the chips for reset.
pal_status PAL_VM_SoftResetChip(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_SoftResetChip not implemented.\n", PAL_DRIVER_NAME);
    return PAL_FAILURE;
}

pal_status PAL_VM_ScanPort(pal_root *, u8, const void *)
{
    PAL_API_DebugPrint("%s:  PAL_VM_ScanPort not implemented.\n", PAL_DRIVER_NAME);
    return PAL_FAILURE;
}

// Succeeds without doing anything, and without a line on the console.
pal_status PAL_VM_ScanUpdateSGPIO(pal_root *, pal_handle)
{
    return PAL_SUCCESS;
}

// Allocates nothing. The fixed number only fills the place of a result and must not be used as a
// request.
u32 PAL_VM_AllocRequest()
{
    constexpr u32 NOT_A_REQUEST = 0x12345678;
    return NOT_A_REQUEST;
}

u8 PAL_VM_DumpAdapterInfo(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_DumpAdapterInfo not implemented.\n", PAL_DRIVER_NAME);
    return PAL_FAILURE;
}

// The children get no timer call through this entry.
void PAL_VM_OneSecTimer(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_OneSecTimer not implemented.\n", PAL_DRIVER_NAME);
}

void PAL_VM_PLEventHandler(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_PLEventHandler not implemented.\n", PAL_DRIVER_NAME);
}

void PAL_VM_CSMIGetPhyInfo()
{
    PAL_API_DebugPrint("%s:  PAL_VM_CSMIGetPhyInfo not implemented.\n", PAL_DRIVER_NAME);
}

// Resets the whole record, so that the caller doesn't read what its memory held before. The
// pointer must lead to a record, as it is written without a test.
void PAL_VM_CSMIGetLinkErrors(pal_phy_req *, pal_link_errors *errors)
{
    *errors = {};
}

// The setting is neither read nor handed to a child.
pal_status PAL_VM_PALSetAdapterPhy(u8, pal_phy_setting *)
{
    PAL_API_DebugPrint("%s:  PAL_VM_PALSetAdapterPhy not implemented.\n", PAL_DRIVER_NAME);
    return PAL_SUCCESS;
}

// A child's own handle doesn't say which child it is from.
u32 PAL_VMCI_DevHandleToIndex(pal_handle, u8)
{
    PAL_API_DebugPrint("%s:  Unable to provide VX index from local Handle!\n", PAL_DRIVER_NAME);
    DBGBREAKPOINT();
    // Keeps the caller from taking the result for the index of a device.
    return PAL_NO_DEVICE;
}

void PAL_VMCI_UpdateExpanderPhyStatus(u8, pal_handle, const pal_phy_status *)
{
    PAL_API_DebugPrint("%s:  PAL_VMCI_UpdateExpanderPhyStatus Not Implemented.\n", PAL_DRIVER_NAME);
}

void PAL_VMCI_CompleteDeviceTaskMgmt(u8, pal_handle, u32)
{
    PAL_API_DebugPrint("%s:  PAL_VMCI_CompleteDeviceTaskMgmt Not Implemented.\n", PAL_DRIVER_NAME);
}

}  // namespace

// Fills the entries that PALInit_VM doesn't set itself. It runs after those assignments, so an
// operation may stand in only one of the two lists, or the routine from here would replace the one
// that passes the call on.
void add_unsupported_vm_call_ins(pal_call_ins &calls)
{
    calls.AbortTask = PAL_VM_AbortTask;
    calls.AbortTaskSet = PAL_VM_AbortTaskSet;
    calls.ResetLU = PAL_VM_ResetLU;
    calls.ResetAllPorts = PAL_VM_ResetAllPorts;
    calls.SoftResetChip = PAL_VM_SoftResetChip;
    calls.ScanPort = PAL_VM_ScanPort;
    calls.ScanUpdateSGPIO = PAL_VM_ScanUpdateSGPIO;
    calls.AllocRequest = PAL_VM_AllocRequest;
    calls.DumpAdapterInfo = PAL_VM_DumpAdapterInfo;
    calls.OneSecTimer = PAL_VM_OneSecTimer;
    calls.PLEventHandler = PAL_VM_PLEventHandler;
    calls.CSMIGetPhyInfo = PAL_VM_CSMIGetPhyInfo;
    calls.CSMIGetLinkErrors = PAL_VM_CSMIGetLinkErrors;
    calls.PALSetAdapterPhy = PAL_VM_PALSetAdapterPhy;
}

// Replaces three entries of a table that VmDriver_AddDevice has already filled from pal_services,
// so it must run after that copy. The other services stay as they are.
void add_unsupported_vm_services(pal_virtual_call_outs &services)
{
    services.dev_handle_to_index = PAL_VMCI_DevHandleToIndex;
    services.update_expander_phy_status = PAL_VMCI_UpdateExpanderPhyStatus;
    services.complete_device_task_mgmt = PAL_VMCI_CompleteDeviceTaskMgmt;
}

}  // namespace tarvo
