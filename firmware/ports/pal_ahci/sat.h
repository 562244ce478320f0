// SCSI-to-ATA translation (SAT): the firmware speaks SCSI to every drive, and each CDB becomes one ATA command.
// The caller holds the adapter lock.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"

namespace tarvo {

// True when the slot holds a command to issue. False when the request has its outcome already, good or bad.
bool AhciTranslateRequest(AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot);

// Makes the SCSI answer of a command that the device has completed without an error.
void AhciCompleteRequest(AhciPortInfo &port, AhciCmdSlot &slot);

// Turns the slot of a failed packet command into the REQUEST SENSE that says why.
void SubmitATAPISense(AhciCmdSlot &slot);

void SubmitATAReadErrorLog(const AhciPortInfo &port, AhciCmdSlot &slot);

}  // namespace tarvo
