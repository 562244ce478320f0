// Saving tray records. A carrier may hang, and a failing disk can't wait for it: so whoever has something to record
// only leaves a note, and the background task writes it.
#pragma once
#include "firmware/protocol/devices/tray_record.h"

namespace tarvo {

// ---- Any context, with or without the global lock.

// Notes the record as things stand now, if the drive's carrier is authentic.
void save_vexal_carrier_tray_data(u32 drive, failure_reason reason, tray_save_reason why);

// The server has changed its serial number: notes an inventory record for every drive.
void save_smtd_all_drives();

// The carrier has left, and the next will answer in its place.
void forget_tray_note(u32 drive);

// ---- Background task.

void write_noted_tray_records();

// Writes at once, to a bay in which a disk is seated that has no link, and so no drive index.
void save_vc_tray_data_inst_not_found(u32 box, u32 bay);

}  // namespace tarvo
