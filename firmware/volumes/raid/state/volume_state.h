// A volume's state follows from those of its members. The level decides the core of it; here are the rules that are
// the same for every level.
#pragma once

namespace tarvo {

// Both take the global lock when the caller hasn't, and leave saving the record to the caller.
// Does nothing while abnormal_volume_state is set. Gives the lock up when it logs a new state or fails a drive.
void update_logical_unit_state(unsigned unit);
void update_global_drive_states();

}  // namespace tarvo
