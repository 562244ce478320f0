// The management commands that report on surface analysis and set its pace.
#include "firmware/commands/bmic/configuration/surface_status.h"

#include <algorithm>

#include "firmware/bkgnd/surface/surface.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

using reply_layout = surface_status_reply;

u32 clamped(u64 block)
{
    return static_cast<u32>(std::min<u64>(block, UINT32_MAX));
}

void describe_tables(surface_status_reply &reply)
{
    constexpr u32 OFFSETS[] = {offsetof(reply_layout, status),
                               offsetof(reply_layout, pass_time),
                               offsetof(reply_layout, pass_count),
                               offsetof(reply_layout, controller_resets),
                               offsetof(reply_layout, blocks_reassigned),
                               offsetof(reply_layout, inconsistent_sector),
                               offsetof(reply_layout, current_block)};
    constexpr u32 MORE_OFFSETS[] = {offsetof(reply_layout, volume_inconsistencies_repaired),
                                    offsetof(reply_layout, drive_inconsistencies_repaired),
                                    offsetof(reply_layout, percent_initialised)};
    std::copy_n(OFFSETS, count_of(OFFSETS), reply.table_offsets);
    std::copy_n(MORE_OFFSETS, count_of(MORE_OFFSETS), reply.more_table_offsets);
}

u16 status_word(const logical_data *volume, bool scanning)
{
    u16 status = volume->surface.flags.get().bits;
    if (volume->surface.wait_for_first_write)
        status |= SURFACE_STATUS_WAITS_FOR_WRITE;
    if (has_parity(volume))
        status |= SURFACE_STATUS_PARITY;
    if (scanning)
        status |= SURFACE_STATUS_SCANNING | (status & SURFACE_INIT_COMPLETE.bits ? 0 : SURFACE_STATUS_INITIALISING);
    return status;
}

void describe_unit(surface_status_reply &reply, unsigned unit)
{
    const logical_data *volume = unit_cfg(unit);
    const surface_state &surface = volume->surface;
    const bool scanning = is_volume_being_scanned(unit);
    const u16 status = status_word(volume, scanning);

    reply.status[unit] = status;
    reply.pass_time[unit] = surface.last_pass_duration_s.get();
    reply.pass_count[unit] = surface.pass_count.get();
    reply.controller_resets[unit] = static_cast<u16>(surface.starts_this_pass);
    reply.blocks_reassigned[unit] = surface.reassigned_blocks.get();
    reply.inconsistent_sector[unit] = sa.unit[unit].inconsistent_block.get();
    reply.volume_inconsistencies_repaired[unit] = surface.repaired_count.get();
    reply.percent_initialised[unit] = status & SURFACE_INIT_COMPLETE.bits ? 100
                                      : scanning                          ? scan_percent_done(volume)
                                                                          : 0;
    if (scanning) {
        reply.current_volume = static_cast<u16>(unit);
        reply.initialization_percent_complete = reply.percent_initialised[unit];
    }
}

void fill_old_tables(surface_status_reply &reply)
{
    for (unsigned unit = 0; unit < SURFACE_OLD_UNITS; unit++) {
        reply.old_status[unit] = static_cast<u8>(reply.status[unit]);
        reply.old_pass_time[unit] = reply.pass_time[unit];
        reply.old_pass_count[unit] = reply.pass_count[unit];
        reply.old_controller_resets[unit] = reply.controller_resets[unit];
        reply.old_blocks_reassigned[unit] = reply.blocks_reassigned[unit];
        reply.old_inconsistent_sector[unit] = clamped(reply.inconsistent_sector[unit]);
    }
    std::copy_n(reply.old_status, SURFACE_OLDEST_UNITS, reply.oldest_status);
    std::transform(reply.current_block, reply.current_block + MAX_DRIVES, reply.old_current_block, clamped);
}

void describe_scans(surface_status_reply &reply)
{
    interrupts_off lock;
    reply.timer_remaining = static_cast<u16>(surface_analysis_countdown_timer);
    reply.surface_delay = static_cast<u16>(global_ris->ctlr.surface_delay);
    reply.max_scan_limit = MAX_SCAN_LIMIT;
    reply.scan_limit = global_ris->ctlr.scan_limit;
    describe_tables(reply);

    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (unit_in_use(unit))
            describe_unit(reply, unit);
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        reply.current_block[drive] = sa.drive_block[drive].get();
        reply.drive_inconsistencies_repaired[drive] = sa.drive_repaired[drive];
    }
    fill_old_tables(reply);
}

}  // namespace

handler_result bmic_sense_surface_status(logical_request *lreq)
{
    const owned_buffer buffer = heap_buffer(sizeof(surface_status_reply));
    auto &reply = buffer.as<surface_status_reply>();
    reply.length = sizeof(reply);
    reply.fixed_length = offsetof(reply_layout, status);
    reply.unit_entries = MAX_UNITS;
    reply.drive_entries = MAX_DRIVES;
    reply.current_volume = SURFACE_NO_CURRENT_VOLUME;
    if (global_ris)
        describe_scans(reply);
    return finish_with_buffer(lreq, buffer, sizeof(reply));
}

handler_result bmic_set_surface_delay(logical_request *lreq)
{
    if (!global_ris || IoPathVars.abnormal_volume_state)  // there is nowhere to save it
        return finish_command(lreq, STATUS_FAILED);

    const auto wanted = fetch_command_data<surface_delay_request>(lreq);
    IoPathVars.host_io_seen = 1;
    {
        interrupts_off lock;
        const bool limit_valid = wanted.scan_limit != 0 && wanted.scan_limit <= MAX_SCAN_LIMIT;
        global_ris->ctlr.surface_delay = wanted.delay.get();
        global_ris->ctlr.scan_limit = limit_valid ? wanted.scan_limit : DEFAULT_SCAN_LIMIT;
    }
    save_ris_and_wait();
    return HANDLER_FINISHED;
}

}  // namespace tarvo
