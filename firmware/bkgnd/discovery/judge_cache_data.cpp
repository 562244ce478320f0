// Start-up: whether the data that the cache module has preserved goes with the drives that are here.
//
// Each drive's own record tells which `data_fit` it has for a volume. The preserved data belongs on a drive that
// `fits`. If every drive that serves the volume was `written_elsewhere`, the data is older than theirs and is
// discarded; when the load refuses the drives it stays, in case others come. A drive that had `left_before` is no good
// member: the data waits for those that the volume went on with.
//
// Tests: tests/outside/cache/restore_test.cpp.
#include "firmware/bkgnd/discovery/judge_cache_data.h"

#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/expand/checkpoint.h"
#include "firmware/cache/data_owners.h"
#include "firmware/records/cache_state.h"
#include "firmware/records/volumes/load_state.h"

namespace tarvo {
namespace {

// A volume takes no write elsewhere before all drives that serve it know of that.
u64 units_written_elsewhere(const roamed_volumes &roamed)
{
    u64 units = 0;
    for (unsigned unit : units_in_use()) {
        const volume_account account{global_ris, unit};
        const u32 current = good_indexes(account) & roamed.trusted[unit] & drives_where(is_at_hand);
        const u32 written = drives_with_fit(unit, data_fit::written_elsewhere);
        if (!(current & ~written) && serves(account, current))
            units |= unit_bit(unit);
    }
    return units;
}

}  // namespace

void compare_drives_with_cache(const drive_ris_entry *drives)
{
    for (unsigned drive : bits_in(drives_where(is_at_hand))) {
        const drive_ris_entry &entry = drives[drive];
        for (unsigned unit : units_in_use())
            if (const volume_account own =
                    find_volume(entry.older_copy ? entry.older_copy : entry.copy, *unit_cfg(unit)))
                note_fit(unit, drive, fit_with_cache(unit, own.layout(), own.copy->array_config.save_count));
    }
}

// The write cache holds data that was written after the drive had left the volume. With that the drive's old blocks
// would pass for the volume, and the drives that it belongs on would never get it.
void distrust_drives_older_than_cache(roamed_volumes *roamed)
{
    for (unsigned unit : units_in_use())
        roamed->trusted[unit] &= ~drives_with_fit(unit, data_fit::left_before);
}

bool judge_cache_data(const roamed_volumes &roamed, bool drives_are_refused)
{
    cache.preserved_for_other_drives = expand_began_without_these_drives();
    if (const u64 outdated = units_written_elsewhere(roamed); drives_are_refused)
        units_outdated_in_cache = outdated;
    else
        discard_outdated_lines(outdated);

    // The drives' counts then show that they have been written without the memory.
    return holds_data_of_others();
}

}  // namespace tarvo
