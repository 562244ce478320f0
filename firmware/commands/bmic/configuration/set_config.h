// The parts of SET_CONFIG that other commands need too.
#pragma once
#include "firmware/base/records.h"
#include "firmware/protocol/volume_codes.h"

namespace tarvo {

// A volume goes in three steps: it is condemned, the record is saved, and it is deleted. After a loss of power the next
// start takes the last one. None of its requests may be outstanding, and background work is suspended.
void condemn(unsigned unit);
void delete_condemned_volumes();

// With the global lock held: only the changes to the record, and to what the firmware remembers of the volume.
void delete_unit(unsigned unit);

// Sets the level, the drive counts and all that follows from them, for a volume of one group.
void set_level_and_drive_counts(logical_data *layout, fault_tolerance_code fault_tolerance, u8 drives, u8 data_drives);

// A spare that stands in for a member goes on doing so if it is among the new ones.
void assign_spares(logical_data *layout, u32 spares);

// Whether a volume that has not failed could be served from these of its drives alone.
[[nodiscard]] bool have_all_data(u32 drives, const logical_data &volume);

// What the load had to report is about a configuration that is now gone.
void clear_import_errors();

// Whatever made a volume fail apart from its drives is forgotten.
void clear_forced_failure(unsigned unit);

// Task context. For when the host overrules the load, which has refused to serve any volume.
void end_refusal_to_serve();

// With the global lock held. Recomputes the state, taking replacements that can't be rebuilt as good.
void recompute_state_accepting_replacements(unsigned unit);

// Task context. Brings what is derived from the volumes up to date after they have changed.
void finish_configuration_change();

}  // namespace tarvo
