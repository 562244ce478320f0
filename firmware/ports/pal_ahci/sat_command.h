// Building an ATA command in a slot: its FIS, and the table of the memory that its data moves from or to.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"

namespace tarvo {

// Makes the slot a non-queued command without data, and returns its FIS for the caller to complete.
command_fis &begin_ata_command(AhciCmdSlot &slot, u8 command);

// The command's data is the request's. False when the HBA can't follow the request's list.
bool SetPRDT(AhciCmdSlot &slot, preq_struct *preq, bool to_device);

// The command's data arrives in the buffer of the slot's own table.
void receive_into_table(AhciCmdSlot &slot);

}  // namespace tarvo
