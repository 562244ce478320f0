// How a request's end is put into words: the port layer's error code, the SCSI status and the sense data.
#pragma once
#include "firmware/ports/pal_ahci/ahci_records.h"
#include "firmware/records/requests/physical_request.h"

namespace tarvo {

// Good, with nothing left from the request's last use.
void clear_outcome(preq_struct *preq);

// Failed, with an IOP_* code.
void set_port_error(preq_struct *preq, iop_code iop_error);

// Failed with CHECK CONDITION; the caller supplies the sense data.
void set_check_condition(preq_struct *preq);

// ILLEGAL REQUEST, INVALID FIELD IN CDB. Returns false, which is what a translation that refuses returns.
bool set_invalid_request(preq_struct *preq);

// CHECK CONDITION, with the sense and the block that a device's registers or its NCQ error log stand for.
void AhciSatHandleError(const ahci_device &device, const ata_outcome &outcome, preq_struct *preq);

}  // namespace tarvo
