// The inquiry data of tapes, which is kept so that a busy tape need not be disturbed for it.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/bmic/tape_inquiry_reply.h"

namespace tarvo {

// Task context. Asks the device, unless it is a busy tape whose data has been kept.
void get_tape_inquiry_reply(unsigned device, tape_inquiry_reply &reply);

// Task context. Reads the device's record anew, through one sector of SHRAM or XRRAM, and takes the serial number.
void get_tape_drive_params(unsigned device, preq_struct *preq, void *buffer);

// Frees the record and clears non_disk_device_present.
void clear_tape_drive_params(unsigned device);

bool tape_drive_present(unsigned device);

}  // namespace tarvo
