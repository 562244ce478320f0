// What the record on a drive that is plugged in tells of its past in the volumes.
#include "firmware/bkgnd/discovery/returning_drive.h"

#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/drives/drive/metadata.h"
#include "firmware/ports/pal/pal_events.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "firmware/volumes/ris/last_copies.h"
#include "firmware/volumes/ris/lineage.h"
#include "firmware/volumes/ris/ris_format.h"

namespace tarvo {
namespace {

// After a restart only the drives themselves know which of them were there when the unit failed.
bool has_served_to_the_end(unsigned unit, unsigned drive, const logical_data &own)
{
    interrupts_off lock;
    const logical_data &live = *unit_cfg(unit);
    return live.volume_state == VOL_FAILED && drive_in_unit(drive, unit) &&
           memcmp(own.page_83_data, live.page_83_data, sizeof own.page_83_data) == 0 &&
           own.drive_state[drive] == MEMBER_OK && !own.replaced_marked_ok_map.has(drive) &&
           compare_ages(own, live) == descent::same;
}

}  // namespace

returning_drive examine_record(unsigned drive, preq_struct *preq, logical_request *lreq, void *buffer)
{
    const auto read = [&](size_t first, u32 count) {
        const u32 block = METADATA_RIS + static_cast<u32>(first);
        return status_succeeded(metadata_read_wait(drive, block, count * BLOCK_BYTES, buffer, preq, lreq));
    };
    returning_drive it{.drive = drive};
    if (!read(0, 1))
        return it;
    it.as_it_left = holds_last_copy(drive, buffer);
    if (static_cast<const u8 *>(buffer)[offsetof(ris_header, drive_id)] != drive)
        return it;

    constexpr u32 LAYOUT_BLOCKS = div_round_up(sizeof(logical_data), BLOCK_BYTES) + 1;
    static_assert(LAYOUT_BLOCKS <= HOT_PLUG_BUFFER_SECTORS);
    for (unsigned unit : units_in_use()) {
        const size_t offset = offsetof(ris, array_config.logical) + unit * sizeof(logical) + offsetof(logical, cfg);
        if (unit_cfg(unit)->volume_state != VOL_FAILED || !read(offset / BLOCK_BYTES, LAYOUT_BLOCKS))
            continue;
        logical_data own;
        memcpy(static_cast<void *>(&own), static_cast<const u8 *>(buffer) + offset % BLOCK_BYTES, sizeof own);
        layout_to_memory_form(&own);
        if (has_served_to_the_end(unit, drive, own))
            it.served_to_the_end |= unit_bit(unit);
    }
    return it;
}

}  // namespace tarvo
