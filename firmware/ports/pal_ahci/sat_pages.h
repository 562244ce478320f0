// The SCSI commands that a SATA disk has no counterpart of, answered from its IDENTIFY data and its SMART verdict.
//
// The first group begins a request as AhciTranslateRequest does; the second answers it from what the disk has said.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"

namespace tarvo {

bool SubmitATAIdentify(AhciCmdSlot &slot);
bool AhciHandleReadCapacity10(preq_struct *preq, AhciCmdSlot &slot);
bool AhciHandleReadCapacity16(preq_struct *preq, AhciCmdSlot &slot);
bool AhciHandleModeSense(const AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot);
bool AhciHandleModeSelect(AhciPortInfo &port, preq_struct *preq, AhciCmdSlot &slot);
bool AhciHandleLogSense(preq_struct *preq, AhciCmdSlot &slot);
bool SubmitATASetFeatures(AhciCmdSlot &slot, bool write_cache);

// A standard INQUIRY also teaches the port what its disk can do. Until then nothing is queued.
void CompleteATAInquiry(AhciPortInfo &port, const identify_data &identify, preq_struct *preq);
void CompleteATAReadCapacity(const identify_data &identify, preq_struct *preq);
void CompleteATAReadCapacity16(const identify_data &identify, preq_struct *preq);
void CompleteATAModeSense(const identify_data &identify, preq_struct *preq);
void CompleteATASetFeatures(AhciPortInfo &port, const AhciCmdSlot &slot);
void CompleteLogSense(const ata_outcome &smart_status, preq_struct *preq);

}  // namespace tarvo
