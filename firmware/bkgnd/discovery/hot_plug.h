// The slow work behind a device that arrives or leaves while the controller runs. All of it runs in task context.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/bkgnd/hooks.h"

namespace tarvo {

// Belongs to the PAL_EVENT task, as hot_logical does.
extern preq_struct *hot_request;

// The drive that is being brought up, or MAX_DRIVES.
extern shared<u32> hot_plug_spinup_drive;

void hot_plug_init();

// Once a second. While hot-plug events are held, a drive that has left stays in service only as long as no request
// has to wait too long for it.
void fail_drives_missed_too_long();

// Starts and identifies a drive, and fails it when it doesn't come up. The buffer is HOT_PLUG_BUFFER_SECTORS of SHRAM
// or XRRAM.
void restart_drive(unsigned drive, void *buffer);

// Takes a drive at a configured index back into its volumes, to be rebuilt, or fails it when it doesn't fit them.
void insert_configured_drive_into_ris(unsigned drive, preq_struct *preq, void *buffer);

}  // namespace tarvo
