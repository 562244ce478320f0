// The virtual root: it shows the firmware one PAL chip where the host has several AHCI functions.
#include "firmware/ports/pal_vm/pal_vm.h"

#include <new>

#include "driver/entry_points.h"
#include "firmware/board/hw/board/board_families.h"
#include "firmware/drives/hooks.h"
#include "firmware/entry_points.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/ports/pal/pal_services.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/ports/pal_ahci/ahci_binding.h"
#include "firmware/ports/pal_vm/vm_unsupported.h"
#include "firmware/records/requests/physical_request.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/resource/memory.h"

namespace tarvo {
namespace {

// Lets several adapters, each with a root of its own, appear to the firmware as one root. The
// child roots hang in a list from this root's ProtocolRootPtr, in the order of their numbers. A
// call from the firmware is either spread over the children or led to one of them by the number in
// its device handle; requests, completions and arrivals have their handle and root rewritten in
// passing. PALInit_VM must run first, because the other routines reach the list through this
// pointer. VmDriver_AddDevice then makes a child, and VmDriver_InitDevice gives it its board and
// port driver.
pal_root *gpVmPalRoot;

// The firmware knows a device by the child's own handle with the child's number on top. As that points to nothing,
// a request or a reset that outlives its device finds no freed memory, only a handle that the child no longer knows.
constexpr unsigned CHILD_NUMBER_SHIFT = 56;

pal_handle child_handle(pal_handle wrapped)
{
    // Clears the top eight bits: 0x0200000000001234 becomes 0x1234.
    return wrapped & ((pal_handle{1} << CHILD_NUMBER_SHIFT) - 1);
}

pal_root *first_child()
{
    return static_cast<pal_root *>(gpVmPalRoot->ProtocolRootPtr.get());
}

pal_root *owner_of(pal_handle wrapped)
{
    // Numbers begin at 1, so a handle without one finds no child and the result is null.
    pal_root *child = first_child();
    while (child && child->ChildNumber != wrapped >> CHILD_NUMBER_SHIFT)
        child = child->pNext;
    return child;
}

// Passes over a child whose board no port driver serves.
template <typename Action>
void for_each_child(Action action)
{
    // pNext is read after the action, so an action must not free its child.
    for (pal_root *child = first_child(); child; child = child->pNext)
        if (child->vBoardID)
            action(child);
}

// ---- From a child to the firmware

void wrap_description(pal_dev_base_info *description)
{
    // The handle comes first, because its number is read from the child's root, which the next
    // line replaces.
    description->Handle = handle_in_firmware(*description->PALRootPtr, description->Handle);
    description->PALRootPtr = gpVmPalRoot;
}

u32 PAL_VMCI_AddDevice(pal_dev_base_info *description)
{
    wrap_description(description);
    return PAL_MGR_AddDevice(description);
}

void PAL_VMCI_SetEvent(pal_evt *event)
{
    // An arrival carries its handle twice, and both places must hold the wrapped one.
    if (event->Type == PAL_EVT_ARRIVAL) {
        wrap_description(event->DevBaseInfo);
        event->Handle = event->DevBaseInfo->Handle;
    }
    PAL_MGR_SetEvent(event);
}

pal_status PAL_VMCI_HISR(pal_root *child, pal_phy_req *request)
{
    DEBUG_ASSERT(request->PALRootPtr == child);
    // Puts back what PAL_VM_SendRequest saved, so that the firmware finds the request under the
    // handle with which it sent it.
    request->Handle = request->WrappedHandle;
    request->PALRootPtr = child->pParentRoot;
    return PAL_HISR(child->pParentRoot, request);
}

// ---- From the firmware to the children

pal_status PAL_VM_SendRequest(pal_root *vm_root, pal_phy_req *request)
{
    pal_root *child = owner_of(request->Handle);
    if (!child) {
        preq_struct *preq = request->UserCmdPtr;
        preq->driver_status = STATUS_FAILED;
        preq->iop_error = IOP_SELECTION_TIMEOUT;
        preq->iop_scsi_status = 0;
        // Ends the request directly and not through PAL_VMCI_HISR: Handle is still the firmware's
        // own, and WrappedHandle has not been set.
        return PAL_HISR(vm_root, request);
    }

    request->WrappedHandle = request->Handle;
    request->Handle = child_handle(request->Handle);
    request->PALRootPtr = child;
    return child->CallIn.SendRequest(child, request);
}

bool PAL_VM_HwInterrupt(pal_root *, u32 vector)
{
    bool handled = false;
    // The |= evaluates each call, so every child with a board sees the interrupt, even after
    // another has claimed it.
    for_each_child([&](pal_root *child) { handled |= child->vCallIn.HwInterrupt(child, vector); });
    return handled;
}

// An adapter that failed to start costs its own drives, not the others'.
pal_status PAL_VM_ScanDevice(pal_root *)
{
    // An adapter that can't be scanned doesn't keep the drives of the others out.
    for_each_child([](pal_root *child) { (void)child->CallIn.ScanDevice(child); });
    return PAL_SUCCESS;
}

pal_status PAL_VM_ResetTarget(u8, pal_handle handle)
{
    PAL_API_DebugPrint("%s:  PAL_VM_ResetTarget.\n", PAL_DRIVER_NAME);
    pal_root *child = owner_of(handle);
    return child ? child->vCallIn.ResetTarget(child, child_handle(handle)) : PAL_NO_SUCH_DEVICE;
}

pal_status PAL_VM_RemoveDevHandle(pal_root *, pal_handle handle)
{
    pal_root *child = owner_of(handle);
    return child ? child->CallIn.RemoveDevHandle(child, child_handle(handle)) : PAL_NO_SUCH_DEVICE;
}

void PAL_VM_DisableAdapter(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_DisableAdapter\n", PAL_DRIVER_NAME);
    for_each_child([](pal_root *child) { child->vCallIn.DisableAdapter(child); });
}

void PAL_VM_EnableAdapter(u8)
{
    PAL_API_DebugPrint("%s:  PAL_VM_EnableAdapter implemented.\n", PAL_DRIVER_NAME);
    for_each_child([](pal_root *child) { child->vCallIn.EnableAdapter(child); });
}

void RemoveVirtualPal(pal_root *first)
{
    PAL_API_DebugPrint("%s:  RemoveVirtualPal: virtual root %p\n", PAL_DRIVER_NAME, static_cast<void *>(first));
    // Works only for the head of the list, since the head moves on to its successor. That must
    // happen before the memory goes, as the successor is read from it.
    gpVmPalRoot->ProtocolRootPtr = first->pNext.get();
    gpVmPalRoot->CallOut.free_memory(MEM_LPRAM, first);
}

// An interrupt of any adapter may walk the whole list, so none is freed before all have stopped.
void PAL_VM_ShutdownAdapter(u8)
{
    for_each_child([](pal_root *child) { child->vCallIn.ShutdownAdapter(child); });
    // Children without a board were passed over above, but are freed here too.
    while (pal_root *child = first_child())
        RemoveVirtualPal(child);
}

void append_child(pal_root *child)
{
    interrupts_off lock;
    pal_root *last = first_child();
    while (last && last->pNext)
        last = last->pNext;

    // Zero stays free for a root without a parent, whose handles remain unchanged. Later children
    // count on from the last one: 1, 2, 3.
    child->ChildNumber = last ? last->ChildNumber + 1 : 1;
    if (last)
        last->pNext = child;
    else
        gpVmPalRoot->ProtocolRootPtr = child;
}

}  // namespace

pal_handle handle_in_firmware(const pal_root &root, pal_handle handle)
{
    return handle | pal_handle{root.ChildNumber} << CHILD_NUMBER_SHIFT;
}

void PALInit_VM(pal_root *vm_root)
{
    PAL_API_DebugPrint("%s:  PALInit_VM for VX PALRootPtr=%p\n", PAL_DRIVER_NAME, static_cast<void *>(vm_root));
    pal_call_ins &calls = vm_root->CallIn;
    calls.SendRequest = PAL_VM_SendRequest;
    calls.HwInterrupt = PAL_VM_HwInterrupt;
    calls.ScanDevice = PAL_VM_ScanDevice;
    calls.ResetTarget = PAL_VM_ResetTarget;
    calls.RemoveDevHandle = PAL_VM_RemoveDevHandle;
    calls.ShutdownAdapter = PAL_VM_ShutdownAdapter;
    calls.DisableAdapter = PAL_VM_DisableAdapter;
    calls.EnableAdapter = PAL_VM_EnableAdapter;
    add_unsupported_vm_call_ins(calls);

    // Must be set before pal_init, which adds children to the list that hangs from it.
    gpVmPalRoot = vm_root;
    if (PALMGR.HostSWType != HOST_SW_WITHOUT_PAL)
        g_DrvrCallbackInterface.pal_init(vm_root);
}

pal_root *VmDriver_AddDevice(pal_root *vm_root)
{
    void *memory = vm_root->CallOut.alloc_memory(MEM_LPRAM, sizeof(pal_root));
    if (!memory) {
        UART_Print(0, "VmDriver_AddDevice: Insufficient resources while attempting to init virtual root.\n");
        return nullptr;
    }

    pal_root *child = new (memory) pal_root{};
    child->bVirtualRootFlag = 1;
    child->pParentRoot = vm_root;
    child->PALMGR = vm_root->PALMGR;
    child->CallOut.alloc_memory = PAL_CO_AllocMemory;
    child->CallOut.free_memory = PAL_CO_FreeMemory;
    // The child starts with the ordinary services. Those that must rewrite a handle or can't be
    // offered are replaced afterwards, so this copy has to come first.
    child->vcallout = pal_services();
    child->vcallout.add_device = PAL_VMCI_AddDevice;
    child->vcallout.pal_hisr = PAL_VMCI_HISR;
    child->vcallout.set_event = PAL_VMCI_SetEvent;
    child->vcallout.set_device_state = PAL_API_SetDeviceState;
    add_unsupported_vm_services(child->vcallout);
    // Comes last, since an interrupt may walk the list as soon as the child is in it.
    append_child(child);
    return child;
}

void VmDriver_InitDevice(pal_root *child, void *host_adapter, u32 board_id)
{
    PAL_API_DebugPrint("%s:  Enter VM_CallInitRoutine: Board=0x%x\n", PAL_DRIVER_NAME, board_id);
    if (!this_board_is_any_ahci(board_id)) {
        UART_Print(0, "VM_CallInitRoutine failed! BoardId=0x%x\n", board_id);
        DBGBREAKPOINT();
        return;
    }
    // The board number is what makes for_each_child notice the child. After a refusal it stays
    // zero, and the child is passed over.
    child->vBoardID = board_id;
    PALInit_AHCI_VPAL(child, host_adapter);
}

}  // namespace tarvo
