// The commands by which the host overrules the controller: it labels a volume, forces one back into service, accepts
// its new disks, or fails a drive.
#include <cstring>

#include "firmware/bkgnd/discovery/returning_drive.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/cache/data_owners.h"
#include "firmware/cache/drain.h"
#include "firmware/commands/bmic/configuration/set_config.h"
#include "firmware/commands/bmic/configuration/volume_commands.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/protocol/failure_reason.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/fail_drive.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/raid/state/volume_state.h"
#include "firmware/volumes/ris/ris_update.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

// The drives that serve the volume from now on have newer data than the cache, or had left before it got its data.
bool leaves_cached_data_behind(unsigned unit)
{
    const u32 good = drives_with_data(unit_cfg(unit));
    // A drive that had left gets the present record when it is back, and after a restart that would seem to fit.
    const u32 older = drives_with_fit(unit, data_fit::left_before) | drives_with_older_data(unit);
    const volume_account account{global_ris, unit};
    return serves(account, good & drives_with_fit(unit, data_fit::written_elsewhere)) ||
           (serves(account, good & older) && !serves(account, good & ~older));
}

// Whatever the drives hold is the volume's data from now on, unless that is less than the host may accept.
void take_drives_as_they_are(unsigned unit)
{
    if (!can_be_accepted(unit))
        return;
    logical_data *layout = unit_cfg(unit);
    keep_outdated_drives_out(unit);
    layout->replaced_marked_ok_map.clear();
    unit_old_cfg(unit)->replaced_marked_ok_map.clear();
    if (leaves_cached_data_behind(unit))
        drop_outdated_lines(unit);
    recompute_state_accepting_replacements(unit);
    if (layout->volume_state == VOL_FAILED)
        return;

    // A member that had left earlier was loaded as failed, lest its old data be believed. Now it can be rebuilt.
    for (unsigned drive : bits_in(member_mask(layout) & ~drives_left_alone))
        if (drive_params[drive].drive_present && !drive_params[drive].offline &&
            layout->drive_state[drive] == MEMBER_FAILED)
            layout->set_member_state(drive, MEMBER_REBUILD);
    recompute_state_accepting_replacements(unit);
}

void accept_lost_path_redundancy(unsigned unit)
{
    logical_data *layout = unit_cfg(unit);
    if (is_down(layout->volume_state))
        return;

    if (layout->redundant_path_flags & PATHS_REDUNDANCY_LOST)
        layout->redundant_path_flags = (layout->redundant_path_flags & ~PATHS_REDUNDANCY_LOST) | PATHS_LOSS_ACCEPTED;
    else
        (void)update_logical_unit_redundant_path_flags(true, unit);  // the command ends with a save in any case
}

// Nothing here does it, whoever has asked for it: the surface scan builds the parity instead.
void end_rapid_parity_initialisation(unsigned unit)
{
    logical_data *layout = unit_cfg(unit);
    layout->surface.flags &= ~SURFACE_RPI_REQUESTED;
    if (layout->volume_state == VOL_RPI_ONGOING || layout->volume_state == VOL_RPI_PENDING) {
        surface_reinitialize(layout);
        change_volume_state(unit, VOL_NOT_AVAILABLE);
    }
}

void acknowledge_every_unit()
{
    for (unsigned unit : units_in_use()) {
        end_rapid_parity_initialisation(unit);
        if (sldd[unit].media_exchanged) {
            take_drives_as_they_are(unit);
        } else {
            update_logical_unit_state(unit);
            if (unit_cfg(unit)->volume_state == VOL_NEEDS_REBUILD)
                rebuild_needed = true;
        }
        accept_lost_path_redundancy(unit);
        activate_spare_needed(unit);
    }
    RPI_init();
}

void show_and_save()
{
    update_drive_leds(ALL_DRIVE_LEDS);
    save_ris_and_wait();
}

}  // namespace

handler_result bmic_label_logical_volume(logical_request *lreq)
{
    if (!get_current_logical_data(lreq->unit))
        return finish_command(lreq, STATUS_INVALID);
    if (IoPathVars.abnormal_volume_state)  // the label could not be saved
        return finish_command(lreq, STATUS_FAILED);

    const auto label = fetch_command_data<label_unit_request>(lreq);
    {
        interrupts_off lock;
        logical *entry = unit_entry(lreq->unit);
        entry->volume_identifier = label.volume_identifier;
        memcpy(entry->volume_label, label.volume_label, sizeof entry->volume_label);
    }
    save_ris_and_wait();
    return HANDLER_FINISHED;
}

handler_result bmic_bypass_volume_state(logical_request *lreq)
{
    const unsigned unit = lreq->unit;
    if (!get_current_logical_data(unit))
        return finish_command(lreq, STATUS_INVALID);

    {
        interrupts_off lock;
        const bool has_failed = unit_cfg(unit)->volume_state == VOL_FAILED;
        if (has_failed && !can_be_accepted(unit))
            return finish_command(lreq, STATUS_FAILED);
        volume_is_disputed = false;
        end_refusal_to_serve();
        if (has_failed) {
            clear_forced_failure(unit);
            take_drives_as_they_are(unit);
            (void)update_logical_unit_redundant_path_flags(true, unit);  // the command ends with a save in any case
        } else {
            acknowledge_every_unit();
        }
    }
    show_and_save();
    return HANDLER_FINISHED;
}

handler_result bmic_accept_media_exchange(logical_request *lreq)
{
    const unsigned unit = lreq->unit;
    if (unit >= MAX_UNITS)
        return finish_command(lreq, STATUS_INVALID);
    if (!unit_in_use(unit) || !sldd[unit].media_exchanged)
        return finish_command(lreq, STATUS_FAILED);

    logical_data *layout = unit_cfg(unit);
    const u32 misplaced = members_in_other_bays(unit);
    {
        interrupts_off lock;
        if (misplaced != 0 && !drives_are_known_to_suffice(unit)) {
            UART_Print(0, "U%02u is not accepted without the data on D%03u\n", unit, *bits_in(misplaced));
            return finish_command(lreq, STATUS_FAILED);
        }
        end_refusal_to_serve();

        // Members that a move has yet to reach hold nothing that could be rebuilt.
        for (unsigned slot = 0; expand_pending(unit) && slot < layout->physical_drive_count; slot++)
            if (const unsigned drive = layout->occupant(slot); layout->drive_state[drive] == MEMBER_REBUILD)
                layout->set_member_state(drive, MEMBER_OK);
        take_drives_as_they_are(unit);
        activate_spare_needed(unit);
        (void)update_logical_unit_redundant_path_flags(true, unit);  // the command ends with a save in any case
    }
    show_and_save();
    return finish_command(lreq, layout->volume_state == VOL_FAILED ? STATUS_FAILED : STATUS_GOOD);
}

handler_result bmic_fail_physical_drive(logical_request *lreq)
{
    // The console names the drive in the parameter, and sends zeros as data with every command.
    const bool in_data = lreq->request_type.has(RT_HOST) && command_data_bytes(lreq) != 0;
    const unsigned drive = in_data ? fetch_command_data<u8>(lreq) : extract_drive_from_block(lreq);
    if (drive >= MAX_DRIVES || !drive_params[drive].drive_present)
        return finish_command(lreq, STATUS_INVALID);

    if (!volume_is_disputed)
        end_refusal_to_serve();
    fail_drive(drive, nullptr, FAIL_HOST_REQUEST);
    return HANDLER_FINISHED;
}

}  // namespace tarvo
