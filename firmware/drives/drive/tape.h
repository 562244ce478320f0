// The inquiry data of tapes, which is kept so that a busy tape need not be disturbed for it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

handler_result bmic_tape_special_inquiry(logical_request *lreq);

// Task context. Reads the device's record anew, through one sector of SHRAM or XRRAM, and takes the serial number.
void get_tape_drive_params(unsigned device, preq_struct *preq, void *buffer);

// Frees the record and clears non_disk_device_present.
void clear_tape_drive_params(unsigned device);

bool tape_drive_present(unsigned device);

}  // namespace tarvo
