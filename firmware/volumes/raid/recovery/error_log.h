// Every failed drive request is written into the drive's error log and counted in its statistics.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

struct drive_error_entry;

// A block of the request's drive has been moved, by the drive itself or by a remap.
void count_reallocation(const preq_struct *preq);

// Discovery, once the monitor data has been read: errors until then have waited in a list of their own.
void retrieve_startup_errors();

void set_smart_trip_detected(unsigned drive, u8 ascq);

// Drives of one make report a bad track as a positioning or hardware error; their log tells the two apart.
bool remappable_track_error(unsigned drive, u8 key, u8 asc, u8 ascq);

// A medium error with this code names an unreadable block.
bool remappable_media_error(u8 asc);

}  // namespace tarvo
