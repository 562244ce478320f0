// Identification of a device: first what it tells while its medium stands still, then the rest.
// A disk that can't be used is left with drive_present 0 and the cause in init_failure_reason.
#pragma once
#include "firmware/base/records.h"
#include "firmware/drives/hooks.h"
#include "firmware/records/requests/request_status.h"

namespace tarvo {

// Enough for every reply that identification asks for.
constexpr unsigned IDENTIFY_BUFFER_SECTORS = 8;

// Task context. The buffer is IDENTIFY_BUFFER_SECTORS of SHRAM or XRRAM.
void get_drive_params_pre_spinup(unsigned drive, logical_request *lreq, void *buffer);
void get_drive_params_post_spinup(unsigned drive, logical_request *lreq, void *buffer);

// Flags a device whose firmware is older than its model needs.
void check_device_fw_update_needed(unsigned drive);

// Notes whether an enclosure processor offers its log text.
void check_sep_sob_support(unsigned device, const void *inquiry_data);

// No drive's capacity can be adjusted: the status is always that of a failed command.
[[nodiscard]] request_status set_drive_capacity(unsigned drive, u64 blocks, preq_struct *preq, void *buffer);

void build_drive_key_name(unsigned drive);

// Whether an NAA designator carries the company identifier 00-0C-50.
bool get_device_vendor(const u8 *designator, unsigned length);

}  // namespace tarvo
