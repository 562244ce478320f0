// A port's commands, from the request that arrives to the request that is handed back.
//
// Commands are issued in the order in which they came. Queued ones go out together, as many as the device takes; any
// other waits until the device is idle and has it to itself. Unless said otherwise the caller holds the adapter lock.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

// The SendRequest call-in, which takes the lock itself. A child of the virtual root may have to map the buffers first.
pal_status PAL_AHCI_SendRequest(pal_root *root, pal_phy_req *request);
pal_status PAL_AHCI_SendRequest_VPAL(pal_root *root, pal_phy_req *request);

// Issues what the state of a running port allows.
void SubmitPendingRequests(AhciPortInfo &port);

// The tags that the HBA has finished with since they were issued.
u32 AhciFinishedTags(AhciPortInfo &port);
void AhciCompleteCommands(AhciPortInfo &port, u32 tags);

// For a port that has stopped: what was issued waits again, ahead of the rest.
void AhciRequeueIssued(AhciPortInfo &port);

// Ends the request of a waiting slot with the outcome that it has been given.
void AhciFinishWaiting(AhciPortInfo &port, AhciCmdSlot &slot);

// Forgets the recovery that was under way.
void AhciResetPortData(AhciPortInfo &port);

// Fails every request of a port that has stopped, and ends the recovery that was under way.
void AhciFailAllRequests(AhciPortInfo &port, iop_code iop_error);

// Finished requests collect in the port, because their completion may send new ones and must not find the lock held.
preq_struct *AhciTakeFinished(AhciPortInfo &port);
void AhciQueueCompletion(pal_root *root, preq_struct *finished);

// Holds the adapter lock for work on a port, and then hands back the requests which that work has finished.
struct ahci_critical_section {
    AhciPortInfo &port;

    explicit ahci_critical_section(AhciPortInfo &of);
    ~ahci_critical_section();
    ahci_critical_section(const ahci_critical_section &) = delete;
};

}  // namespace tarvo
