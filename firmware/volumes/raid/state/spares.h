// Spares take the place of members that have failed or are about to. An ordinary spare stands in through spare_map
// until the member is replaced; a roaming spare takes the member's place in drive_map for good.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/volumes/ris/lineage.h"

namespace tarvo {

// What is kept in memory for each unit and moves with it when units are renumbered.
struct unit_requests {
    shared<u8> media_exchanged;  // the unit is held FAILED until the host accepts its new disks
    shared<u8> activate_spares;
    shared<u8> spin_up_spares;
    shared<u8> data_lost;  // by failed flushes, since the host was last told

    shared<u32> catching_up;  // drives, a bit each, that are rebuilt but lack no more than they have failed to flush

    shared<u32> awaits_start_with;  // drives that are left alone because the unit may need them, a bit each

    // By drive, also when it is absent: which data it has of the failed volume, as a `data_age`.
    shared<u8> held[MAX_DRIVES];

    shared<u32> writing_now;  // the number under which it is being written since this start, or since it has failed

    // Under the global lock: its past as all its drives have it on record, and as they are getting it. Where `writing`
    // is 0, that is the present one.
    volume_past recorded_past;
    volume_past stored_past;
};
extern unit_requests sldd[MAX_UNITS];

// Any context. The background task spins the unit's spares up, then the Parse task puts them in place between two
// commands.
void activate_spare_needed(unsigned unit);

// The same for every degraded volume: one may have waited for a drive that is free now.
void offer_free_spares();

// The two steps, for the background and the Parse task. They do nothing unless a unit waits for that step.
void service_spare_drives_spinup();
void service_activate_spare();

void activate_spare(unsigned unit);
void activate_roaming_spare(unsigned unit);

constexpr unsigned SPARE_EVEN_IF_FAILING = 1;
constexpr unsigned SPARE_IN_SAME_BOX = 2;

// `member` may be ANY_DRIVE. Returns NO_DRIVE when there is none.
unsigned __find_available_spare(const logical_data *volume, unsigned member, unsigned mode);

// With `copy` the member goes on serving until the spare has been written.
void swap_data_spare_drive(unsigned member, unsigned spare, bool copy);

// From now on `drive` serves `member`; the member itself ends a substitution.
void map_spare_drive(logical_data *volume, unsigned member, unsigned drive);

// MAX_UNITS: of every unit.
void update_spare_status(unsigned unit);

bool is_failed_without_substitute(const logical_data *volume, unsigned member);

// The member that the drive stands in for, or NO_DRIVE.
unsigned spare_to_replaced_drive(const logical_data *volume, unsigned drive);

// The drive is a spare, and nothing else.
bool inactive_spare(unsigned drive);

}  // namespace tarvo
