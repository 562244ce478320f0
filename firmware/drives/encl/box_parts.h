// What a box record owns: its I/O modules with their pages, its counters and its alarms. Task context.
#pragma once
#include "firmware/records/drives/boxes.h"

namespace tarvo {

// Global lock held. Claims the module, or with NO_IO_MODULE the first free one. NO_IO_MODULE when it is taken.
u32 get_io_module(u32 box, u32 wanted);

// Global lock held. Does nothing for a module that isn't there.
void set_active_sep(u32 box, u32 module);

// The rest may give up the global lock, but never while the record points at memory that is gone.

// The caller has handed the box over to another module, if this was the active one.
void free_io_module(u32 box, u32 module);
void free_ses_config_pages(ses_config_pages &pages);
void free_backplane_inventory(box_record &box);

void alloc_bay_hotplug_count(box_record &box, unsigned bays);  // in place of the old ones
void alloc_local_alarm_data(box_record &box);                  // unless it has them

// Leaves an empty record.
void free_box(box_record &box);

}  // namespace tarvo
