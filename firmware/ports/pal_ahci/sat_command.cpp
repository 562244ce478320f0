// Building an ATA command in a slot: its FIS, and the table of the memory that its data moves from or to.
#include "firmware/ports/pal_ahci/sat_command.h"

#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

command_fis &begin_ata_command(AhciCmdSlot &slot, u8 command)
{
    slot.header_flags = HEADER_FIS_DWORDS;
    slot.prd_count = 0;
    slot.queued = false;
    slot.fetching_sense = false;

    command_fis &fis = slot.pAhciCmd->CFIS;
    fis = {};
    fis.type = FIS_TYPE_REGISTER_H2D;
    fis.flags = FIS_IS_COMMAND;
    fis.command = command;
    return fis;
}

bool SetPRDT(AhciCmdSlot &slot, preq_struct *preq, bool to_device)
{
    const transfer_description &transfer = preq->physical_transfer;
    if (transfer.sg_count == 0 || transfer.sg_count > AHCI_MAX_PRDS) {
        UART_Print(0, "%s:  Number of SG Elements provided by StorPort exceeds AHCI limit.\n", PAL_DRIVER_NAME);
        DBGBREAKPOINT();
        return false;
    }

    for (unsigned i = 0; i < transfer.sg_count; i++) {
        const sg_element &element = transfer.sg[i];
        const u64 address =
            transfer.host_sg_flags ? element.address : PAL_API_GetPhysicalAddress(bytes_at(element.address));
        if ((address | element.length) & 1) {
            UART_Print(0, "%s:  SG Element not word aligned or Byte count not even.\n", PAL_DRIVER_NAME);
            return false;
        }
        if (address == 0 || element.length == 0 || element.length > AHCI_MAX_PRD_BYTES)
            return false;
        slot.pAhciCmd->PRDT[i] = {address, 0, element.length - 1};
    }

    slot.prd_count = static_cast<u16>(transfer.sg_count);
    if (to_device)
        slot.header_flags |= HEADER_WRITE;
    return true;
}

void receive_into_table(AhciCmdSlot &slot)
{
    slot.pAhciCmd->PRDT[0] = {slot.AhciCmdPhysicalAddress + offsetof(ahci_command_table, buffer), 0,
                              sizeof(slot.pAhciCmd->buffer) - 1};
    slot.prd_count = 1;
}

}  // namespace tarvo
