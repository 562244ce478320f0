// Changing a volume's state, and keeping what is derived from the configuration in step with it. Nothing here saves
// the record.
#pragma once
#include "firmware/records/volumes/ris.h"

namespace tarvo {

// Units with the same members form an array. These exist in memory only.
constexpr u16 NO_ARRAY = 0xFFFF;
extern shared<u16> unit_to_array[MAX_UNITS];  // the console reads it without the global lock
extern u16 drive_to_array[MAX_DRIVES];        // under the global lock

extern shared<bool> disable_vol_state_change_log;

// The volume serves nothing until drives come back or the host steps in.
constexpr bool is_down(volume_state_code state)
{
    return state == VOL_FAILED || state == VOL_WRONG_REPLACE || state == VOL_LOOSE_CABLE || state == VOL_NOT_AVAILABLE;
}

// Logs and prints a change, and returns the previous state. Takes the global lock when the caller hasn't; the event
// may give it up for a moment.
volume_state_code change_volume_state(unsigned unit, volume_state_code state);

// The event alone, for a change that was made under `disable_vol_state_change_log`.
void log_volume_state_change(unsigned unit, volume_state_code from, volume_state_code to);

void set_media_exchanged(unsigned unit, bool exchanged);
void set_unsupported_configs();
void update_last_unit_in_use();  // and their count
void update_unit_to_array();
void update_configured_drive_count();

// Refreshes a drive's entry in the device table, or with ANY_DRIVE all of them. An absent member keeps its entry.
void update_dev_tbl_in_ris(unsigned drive);

// The record knows the disk that is at `drive` now under this index.
bool is_same_disk(const ris *record, unsigned index, unsigned drive);

// Where another record's device table has the disk that the live one has at `drive`, or NO_DRIVE.
unsigned index_of_same_disk(const ris_disk &other, unsigned drive);

// Notes in the device table that nothing is present at this index.
void clear_dev_entry_in_ris(unsigned drive);

// Takes ANY_UNIT too. Unless forced it acts only when a path came or went. True when the record should be saved.
[[nodiscard]] bool update_logical_unit_redundant_path_flags(bool forced, unsigned unit);
void ris_clear_redundant_path_fields();
bool all_have_redundant_path(const logical_data *layout);

// Works out whether pulling the drive would fail a volume, for its LED.
void update_do_not_remove_status(unsigned drive);

// Stamps the record as changed now. A signature of 0 keeps the present one.
void ris_track_configuration_change(u32 signature);

// Lays the cache out anew for the volumes that there are now, if it is configured at all.
void rebuild_cache_tables();

}  // namespace tarvo
