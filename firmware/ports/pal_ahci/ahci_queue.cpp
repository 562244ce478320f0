// A port's commands, from the request that arrives to the request that is handed back.
#include "firmware/ports/pal_ahci/ahci_queue.h"

#include <algorithm>
#include <bit>

#include "driver/entry_points.h"
#include "firmware/ports/pal_ahci/ahci_link.h"
#include "firmware/ports/pal_ahci/ahci_recovery.h"
#include "firmware/ports/pal_ahci/sat.h"
#include "firmware/ports/pal_ahci/sat_outcome.h"
#include "firmware/ports/pal_ahci/sat_pages.h"
#include "firmware/protocol/devices/scsi.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// For requests whose buffers the driver maps for the device itself. False when they can't be mapped now.
bool AHCI_OS_BuildScatterGatherList(pal_root *root, preq_struct *preq)
{
    transfer_description &transfer = preq->physical_transfer;
    const int error =
        tarvo_map_sg_list(static_cast<ctlr_info *>(root->pPsaContext), transfer.sg,
                          std::min(transfer.sg_count, INLINE_SG_ELEMENTS), transfer.flags.has(XFER_WRITE));
    if (error)
        UART_Print(0, "Failed to map scatter/gather list (error %d)\n", error);
    return error == 0;
}

void AHCI_OS_FreeScatterGatherList(pal_root *root, preq_struct *preq)
{
    transfer_description &transfer = preq->physical_transfer;
    tarvo_unmap_sg_list(static_cast<ctlr_info *>(root->pPsaContext), transfer.sg,
                        std::min(transfer.sg_count, INLINE_SG_ELEMENTS), transfer.flags.has(XFER_WRITE));
}

bool driver_maps_buffers(const pal_root *root, const preq_struct *preq)
{
    return root->bVirtualRootFlag && preq->host_direct_flag;
}

void finish(AhciPortInfo &port, preq_struct *preq)
{
    preq->PALPhyReq.NextFinished = nullptr;
    (port.first_finished ? port.last_finished->PALPhyReq.NextFinished : port.first_finished) = preq;
    port.last_finished = preq;
    port.adapter->outstanding--;
}

// Finishes the slot's request. The slot must be neither waiting nor issued.
void AhciReleaseSlot(AhciPortInfo &port, AhciCmdSlot &slot)
{
    finish(port, slot.pOriginalCmd);
    slot.pOriginalCmd = nullptr;
    port.free_slots.push_front(&slot);
}

// The request is sent again when another has ended.
void set_task_set_full(preq_struct *preq)
{
    set_port_error(preq, IOP_SCSI_STATUS);
    preq->iop_scsi_status = SCSI_STATUS_TASK_SET_FULL;
}

// Null when the request can't be sent. It has been given its outcome then.
AhciCmdSlot *AhciGetNextAvailableCommandSlot(AhciPortInfo &port, preq_struct *preq)
{
    // A request for a disk that has left must not reach the one that has taken its place.
    if (!port.bDevicePresent || preq->PALPhyReq.Handle != port.local_handle) {
        set_port_error(preq, IOP_SELECTION_TIMEOUT);
        return nullptr;
    }
    if (!port.link_settling && !link_is_established(port.registers->SSTS.read())) {
        UART_Print(0, "Device just disappeared.\n");
        set_port_error(preq, IOP_SELECTION_TIMEOUT);
        return nullptr;
    }

    AhciCmdSlot *slot = port.free_slots.pop_front();
    if (!slot) {
        UART_Print(0, "Ran out of AHCI command slots.\n");
        set_task_set_full(preq);
        return nullptr;
    }
    slot->pOriginalCmd = preq;
    return slot;
}

// The header is written anew at every issue, because the HBA counts the transferred bytes in it.
void fill_header(AhciPortInfo &port, const AhciCmdSlot &slot, unsigned tag)
{
    port.command_list->header[tag] = {slot.header_flags, slot.prd_count, 0, slot.AhciCmdPhysicalAddress, {}};
}

// Takes the first waiting command into the command list, and returns the bit of its tag.
u32 place_first_waiting(AhciPortInfo &port, unsigned tag)
{
    AhciCmdSlot &slot = *port.waiting.pop_front();
    if (slot.queued)
        slot.pAhciCmd->CFIS.count = static_cast<u16>(tag << FIS_TAG_SHIFT);
    fill_header(port, slot, tag);
    port.issued[tag] = &slot;
    port.issued_are_queued = slot.queued;
    port.PendingCompletion |= 1u << tag;
    return 1u << tag;
}

void issue_queued_commands(AhciPortInfo &port)
{
    u32 tags = 0;
    while (!port.waiting.empty() && port.waiting.front()->queued) {
        const unsigned tag = std::countr_one(port.PendingCompletion);
        if (tag >= std::max<unsigned>(port.device.queue_depth, 1))
            break;
        tags |= place_first_waiting(port, tag);
    }
    if (tags) {
        port.registers->SACT.write(tags);
        port.registers->CI.write(tags);
    }
}

void NCQ_ErrSubmitReadLog(AhciPortInfo &port)
{
    SubmitATAReadErrorLog(port, port.log_slot);
    fill_header(port, port.log_slot, ERROR_RECOVERY_SLOT);
    port.own_command = READING_NCQ_LOG;
    port.registers->CI.write(1u << ERROR_RECOVERY_SLOT);
}

void submit_reset_check(AhciPortInfo &port)
{
    if (port.device.identity_in_doubt)
        SubmitATAIdentify(port.log_slot);
    else
        SubmitATASetFeatures(port.log_slot, false);
    fill_header(port, port.log_slot, ERROR_RECOVERY_SLOT);
    port.own_command = CHECKING_DEVICE;
    port.registers->CI.write(1u << ERROR_RECOVERY_SLOT);
}

// A disk forgets the pieces of its microcode when another command comes between them, so it is asked after the last.
bool needs_check(AhciPortInfo &port)
{
    ahci_device &device = port.device;
    if (device.has_new_microcode && !port.waiting.empty() &&
        !is_microcode_download(port.waiting.front()->pAhciCmd->CFIS.command))
        device.identity_in_doubt = true;
    return device.identity_in_doubt || device.write_cache_is_back;
}

void report_refusal(const AhciPortInfo &port, const preq_struct *preq)
{
    if (preq->driver_status || preq->iop_error || preq->iop_scsi_status)
        PAL_API_DebugPrint("%s:  Failing Ahci request. physical=%p. local drive=%d, Port %s. CDB=0x%x\n",
                           PAL_DRIVER_NAME, static_cast<const void *>(preq), preq->actual_drive, port.name,
                           preq->cdb[0]);
}

void finish_unsent(pal_root *root, preq_struct *preq)
{
    preq->PALPhyReq.NextFinished = nullptr;
    AhciQueueCompletion(root, preq);
}

}  // namespace

pal_status PAL_AHCI_SendRequest(pal_root *root, pal_phy_req *pal_request)
{
    preq_struct *preq = pal_request->UserCmdPtr;
    clear_outcome(preq);

    AhciPortInfo *found = AhciPortOfHandle(adapter_of(root), pal_request->Handle);
    if (!found) {
        set_port_error(preq, IOP_SELECTION_TIMEOUT);
        finish_unsent(root, preq);
        return PAL_SUCCESS;
    }

    AhciPortInfo &port = *found;
    AhciPalInfo &adapter = *port.adapter;
    ahci_critical_section section(port);
    adapter.outstanding_high_water = std::max(adapter.outstanding_high_water, ++adapter.outstanding);

    AhciCmdSlot *slot = AhciGetNextAvailableCommandSlot(port, preq);
    if (slot && AhciTranslateRequest(port, preq, *slot)) {
        port.waiting.push_back(slot);
        StartCommandListProcessing(port);
        return PAL_SUCCESS;
    }

    report_refusal(port, preq);
    if (slot)
        AhciReleaseSlot(port, *slot);
    else
        finish(port, preq);
    return PAL_SUCCESS;
}

pal_status PAL_AHCI_SendRequest_VPAL(pal_root *root, pal_phy_req *pal_request)
{
    preq_struct *preq = pal_request->UserCmdPtr;
    if (!driver_maps_buffers(root, preq) || AHCI_OS_BuildScatterGatherList(root, preq))
        return PAL_AHCI_SendRequest(root, pal_request);

    preq->host_direct_flag = 0;  // there is nothing to unmap
    clear_outcome(preq);
    set_task_set_full(preq);
    finish_unsent(root, preq);
    return PAL_SUCCESS;
}

void SubmitPendingRequests(AhciPortInfo &port)
{
    if (port.running && port.own_command == NCQ_LOG_WANTED)
        return NCQ_ErrSubmitReadLog(port);
    if (!port.running || port.own_command)
        return;

    const bool idle = port.PendingCompletion == 0;
    if (needs_check(port)) {
        if (idle)
            submit_reset_check(port);
    } else if (port.waiting.empty()) {
        return;
    } else if (port.waiting.front()->queued) {
        if (idle || port.issued_are_queued)
            issue_queued_commands(port);
    } else if (idle) {
        port.registers->CI.write(place_first_waiting(port, 0));
    }
}

u32 AhciFinishedTags(AhciPortInfo &port)
{
    if (!port.PendingCompletion)
        return 0;
    ahci_register &busy = port.issued_are_queued ? port.registers->SACT : port.registers->CI;
    return port.PendingCompletion & ~busy.read();
}

void AhciCompleteCommands(AhciPortInfo &port, u32 tags)
{
    port.PendingCompletion &= ~tags;
    for (; tags; tags &= tags - 1) {
        AhciCmdSlot &slot = *port.issued[std::countr_zero(tags)];
        AhciCompleteRequest(port, slot);
        AhciReleaseSlot(port, slot);
    }
}

void AhciRequeueIssued(AhciPortInfo &port)
{
    while (port.PendingCompletion) {
        const unsigned tag = std::bit_width(port.PendingCompletion) - 1;
        port.PendingCompletion &= ~(1u << tag);

        port.waiting.push_front(port.issued[tag]);
    }
}

void AhciFinishWaiting(AhciPortInfo &port, AhciCmdSlot &slot)
{
    port.waiting.remove(&slot);
    AhciReleaseSlot(port, slot);
}

void AhciResetPortData(AhciPortInfo &port)
{
    port.own_command = NO_OWN_COMMAND;
    port.force_com_reset = false;
    port.waits_for = nullptr;
}

void AhciFailAllRequests(AhciPortInfo &port, iop_code iop_error)
{
    DEBUG_ASSERT(!port.running && !port.PendingCompletion);
    const u32 total = port.adapter->outstanding;
    PAL_API_DebugPrint("%s:  AhciFailAllRequests(Err=0x%x) on Port %s. Total Outstanding Cmds Before=%d...\n",
                       PAL_DRIVER_NAME, iop_error, port.name, total);
    AhciResetPortData(port);

    u32 count = 0;
    for (; !port.waiting.empty(); count++) {
        set_port_error(port.waiting.front()->pOriginalCmd, iop_error);
        AhciFinishWaiting(port, *port.waiting.front());
    }

    PAL_API_DebugPrint("%s:  ...Done on Port %s: CountOnPort=%d. Total Outstanding Cmds After=%d\n", PAL_DRIVER_NAME,
                       port.name, count, total - count);
    if (count)
        UART_Print(0, "Failing %d cmds on Port %s. Total Cmds=%d\n", count, port.name, total);
}

preq_struct *AhciTakeFinished(AhciPortInfo &port)
{
    preq_struct *finished = port.first_finished;
    port.first_finished = nullptr;
    return finished;
}

void AhciQueueCompletion(pal_root *root, preq_struct *finished)
{
    while (finished) {
        preq_struct *preq = finished;
        finished = preq->PALPhyReq.NextFinished;
        if (driver_maps_buffers(root, preq))
            AHCI_OS_FreeScatterGatherList(root, preq);
        // A completion is always accepted.
        (void)root->vcallout.pal_hisr(root, &preq->PALPhyReq);
    }
}

ahci_critical_section::ahci_critical_section(AhciPortInfo &of) : port(of)
{
    OS_AcquireSpinLock(&port.adapter->lock);
}

ahci_critical_section::~ahci_critical_section()
{
    preq_struct *finished = AhciTakeFinished(port);
    pal_root *root = port.adapter->PalRootPtr;
    OS_ReleaseSpinLock(&port.adapter->lock);
    AhciQueueCompletion(root, finished);
}

}  // namespace tarvo
