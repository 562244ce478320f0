// The volumes that the local NVRAM names for booting.
#include "firmware/board/nvram/boot_volumes.h"

#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/records/volumes/ris.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {

namespace {

// Matches the two boot unit ids kept in the local NVRAM against the identifiers of the configured
// volumes. An id of all zeros means that no boot volume is named, and is_set tests for that before
// any comparison.
bool is_set(const u8 *boot_unit_id)
{
    interrupts_off lock;
    return !is_buffer_zero(boot_unit_id, BOOT_UNIT_ID_BYTES);
}

bool names_volume(const u8 *boot_unit_id, const logical_data *volume)
{
    // Without the first test, an unset id would match a volume whose identifier is all zeros.
    return is_set(boot_unit_id) && memcmp(boot_unit_id, volume->page_83_data, BOOT_UNIT_ID_BYTES) == 0;
}

}  // namespace

bool valid_primary_boot_vol()
{
    return is_set(local_nvram_contents.primary_boot_unit_id);
}

bool valid_secondary_boot_vol()
{
    return is_set(local_nvram_contents.secondary_boot_unit_id);
}

void find_internal_boot_vols(u16 *primary, u16 *secondary)
{
    *primary = *secondary = NO_BOOT_VOLUME;

    // Held over the whole scan, so that the configuration and the ids can't change between two
    // units.
    interrupts_off lock;
    if (!global_ris || global_ris->array_config.unit_count == 0)
        return;

    for (u16 unit = 0; unit < MAX_UNITS; unit++) {
        const logical_data *volume = unit_cfg(unit);
        if (!volume->in_use() || (volume->bios_disable & BIOS_HIDDEN_LUN))
            continue;
        // The scan doesn't stop at a match: if units 2 and 5 both carry the primary id, 5 is
        // returned. A volume that matches both ids counts as primary only.
        if (names_volume(local_nvram_contents.primary_boot_unit_id, volume))
            *primary = unit;
        else if (names_volume(local_nvram_contents.secondary_boot_unit_id, volume))
            *secondary = unit;
    }
}

}  // namespace tarvo
