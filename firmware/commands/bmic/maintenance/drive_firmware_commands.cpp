// WRITE_DRIVE_FW_UPDATE, READ_DRIVE_FW_UPDATE, SET_DRIVE_FW_STATUS and SENSE_DRIVE_FW_STATUS. A change is on its drive
// when it is answered. The package of a drive that is being flashed can be looked at, and nothing else.
#include "firmware/commands/bmic/maintenance/drive_firmware_commands.h"

#include <algorithm>
#include <optional>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/drive_firmware/package.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/drives/pal_root.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"

namespace tarvo {
namespace {

bool is_there(unsigned drive)
{
    return drive < PALMGR.MaxDrivesOnCtlr && drive_params[drive].drive_present;
}

// Drive 0 also stands for no drive in particular.
bool may_be_named(unsigned drive)
{
    return drive == 0 || is_there(drive);
}

handler_result no_such_drive(logical_request *lreq)
{
    return scsi_fail(lreq, STATUS_INVALID, SENSE_ILLEGAL_REQUEST, ASC_MEDIUM_NOT_PRESENT);
}

handler_result no_package(logical_request *lreq)
{
    return scsi_fail(lreq, STATUS_FAILED, SENSE_ILLEGAL_REQUEST, ASC_DATA_ADDRESS_MARK_NOT_FOUND);
}

handler_result not_now(logical_request *lreq, u8 sense_key = SENSE_NOT_READY)
{
    return scsi_fail(lreq, STATUS_FAILED, sense_key, ASC_NOT_READY);
}

u32 whole_blocks_of(const logical_request *lreq)
{
    return round_up(std::max(lreq->block_count, 1u), BLOCK_BYTES);
}

// ---- Segments

// By drive: the blocks in each segment of the transfer under way, which the shorter last one doesn't show. With the
// turn.
u32 write_segment_blocks[MAX_DRIVES];
u32 read_segment_blocks[MAX_DRIVES];

// std::nullopt when the segment's place can't be told, or lies outside the package area.
std::optional<u32> first_block_of_segment(const logical_request *lreq, u32 &remembered_blocks)
{
    const u32 segment = static_cast<u8>(lreq->block >> 8), last = static_cast<u8>(lreq->block >> 16);
    const u32 blocks = whole_blocks_of(lreq) / BLOCK_BYTES;
    const u32 stride = segment == last ? remembered_blocks : blocks;
    if (segment == 0 || (segment > 1 && stride == 0) || stride * (segment - 1) + blocks > PACKAGE_AREA_BLOCKS)
        return std::nullopt;
    remembered_blocks = segment == last ? 0 : blocks;
    return stride * (segment - 1);
}

// ---- States

// The first of the operations on all packages that applies to this one. Tells whether there was any.
bool apply_to(const package &each, u32 request)
{
    const auto applies = [&](u32 operation, u32 states) {
        return (request & operation) && std::has_single_bit(u32{each.state()}) && (each.state() & states);
    };
    constexpr u32 WAITING = PACKAGE_STAGED | PACKAGE_SCHEDULED | PACKAGE_HELD;

    if (applies(PACKAGE_HOLD_ALL, PACKAGE_STAGED | PACKAGE_SCHEDULED)) {
        ddff_state |= DDFF_STOP;
        return each.change_state(PACKAGE_SCHEDULED) && each.change_state(PACKAGE_HELD);
    }
    if (applies(PACKAGE_RELEASE_ALL, PACKAGE_STAGED | PACKAGE_HELD))
        return each.change_state(PACKAGE_SCHEDULED);
    if (applies(PACKAGE_CANCEL_ALL, WAITING)) {
        ddff_state |= DDFF_STOP;
        return each.change_state(PACKAGE_CANCELLED);
    }
    if (!applies(PACKAGE_ALLOW_TOGETHER, WAITING))
        return false;
    each.front().descriptor.flags |= PACKAGE_TOGETHER;
    ddff_state |= DDFF_TOGETHER;
    return true;
}

bool change_all_packages(u32 request)
{
    constexpr u32 OPERATIONS = PACKAGE_HOLD_ALL | PACKAGE_RELEASE_ALL | PACKAGE_CANCEL_ALL | PACKAGE_ALLOW_TOGETHER;
    for (unsigned drive = 0; drive < MAX_DRIVES && (request & OPERATIONS); drive++) {
        package each(drive);
        if (!package_being_flashed(drive) && each.read(package::revision::must_match) && apply_to(each, request) &&
            !each.write())
            return false;
    }
    return true;
}

handler_result ddff_set_status(logical_request *lreq, unsigned drive, package_state to)
{
    if (package_being_flashed(drive))
        return not_now(lreq, SENSE_ABORTED_COMMAND);
    package named(drive);
    if (!named.read(to == PACKAGE_FAILED ? package::revision::ignored : package::revision::must_match))
        return no_package(lreq);
    if (!named.change_state(to))
        return not_now(lreq, SENSE_ABORTED_COMMAND);
    return finish_command(lreq, named.write() ? STATUS_GOOD : STATUS_FAILED);
}

// A package that is stored as PACKAGE_FLASHING, although no flash is running, was interrupted: it becomes
// PACKAGE_FAILED.
std::optional<package_front> look_at_package(unsigned drive)
{
    if (const package *active = package_being_flashed(drive))
        return active->front();
    package found(drive);
    if (!found.read(package::revision::ignored))
        return std::nullopt;
    if (found.state() == PACKAGE_FLASHING)
        (void)(found.change_state(PACKAGE_FAILED) && found.write());  // it is reported as failed either way
    return found.front();
}

u32 summary_of_progress()
{
    const u32 pending = ddff_num_drives_pending, done = ddff_num_drives_done;
    return (done < pending ? done * 100 / pending : 100) << PACKAGES_PERCENT_SHIFT |
           bit_if<u32>(ddff_state.has(DDFF_FAILED), PACKAGES_HAD_FAILURE) |
           bit_if<u32>(ddff_state.has(DDFF_FLASHING), PACKAGES_FLASHING_NOW);
}

// False when the drive has no package. The summary is filled in all the same.
bool describe_packages(package_status_reply &reply, unsigned named)
{
    const turn_guard turn(package_turn);
    bool found = false, together = true;
    u32 states = 0;
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
        const std::optional<package_front> front = look_at_package(drive);
        if (!front)
            continue;
        states |= front->status.state & PACKAGE_STATE_MASK;
        together &= front->status.state != PACKAGE_SCHEDULED || (front->descriptor.flags & PACKAGE_TOGETHER);
        if (drive == named) {
            reply = {front->status, front->descriptor};
            found = true;
        }
    }
    if (ddff_state.has(DDFF_FLASHING))
        together = ddff_state.has(DDFF_TOGETHER);
    reply.status.summary = states | summary_of_progress() | bit_if<u32>(together, PACKAGES_TOGETHER);
    return found;
}

}  // namespace

handler_result bmic_write_deferred_update(logical_request *lreq)
{
    const unsigned drive = extract_drive_from_block(lreq);
    if (!is_there(drive))
        return no_such_drive(lreq);
    if (!is_device_raid_mode(drive))
        return finish_command(lreq, STATUS_INVALID);

    const turn_guard turn(package_turn);
    if (expansion_forbids_flashing() || !keeps_packages(drive) || package_being_flashed(drive))
        return not_now(lreq);
    const u32 bytes = whole_blocks_of(lreq);
    const std::optional<u32> block = first_block_of_segment(lreq, write_segment_blocks[drive]);
    if (!block)
        return finish_command(lreq, STATUS_INVALID);
    const sector_buffer segment = XRRAM_buffer(bytes / BLOCK_BYTES, MEM_NO_WAIT);
    if (!segment)
        return finish_command(lreq, STATUS_FAILED);

    bmic_fetch_parse_data(lreq, segment, bytes);
    if (*block == 0 && (segment.as<package_front>().descriptor.flags & PACKAGE_IMMEDIATE)) {
        UART_Print(0, "Immediate Ferrow requests are not supported.\n");
        return finish_command(lreq, STATUS_INVALID);
    }
    forget_package_time(drive);
    return finish_command(lreq, status_failed(ddff_write(segment, drive, *block, bytes)) ? STATUS_FAILED : STATUS_GOOD);
}

handler_result bmic_read_deferred_update(logical_request *lreq)
{
    const unsigned drive = extract_drive_from_block(lreq);
    if (!is_there(drive))
        return no_such_drive(lreq);

    const turn_guard turn(package_turn);
    if (package_being_flashed(drive))
        return not_now(lreq);
    if (!package(drive).read(package::revision::ignored))
        return no_package(lreq);
    const u32 bytes = whole_blocks_of(lreq);
    const std::optional<u32> block = first_block_of_segment(lreq, read_segment_blocks[drive]);
    if (!block)
        return finish_command(lreq, STATUS_INVALID);

    const sector_buffer segment = XRRAM_buffer(bytes / BLOCK_BYTES, MEM_NO_WAIT);
    if (!segment || status_failed(ddff_read(segment, drive, *block, bytes)))
        return finish_command(lreq, STATUS_FAILED);
    return finish_with_bytes(lreq, segment, bytes);
}

handler_result bmic_set_deferred_update_status(logical_request *lreq)
{
    const unsigned drive = extract_drive_from_block(lreq);
    const u32 request = fetch_command_data<le32>(lreq);
    if (!may_be_named(drive))
        return no_such_drive(lreq);
    if (command_data_bytes(lreq) < sizeof(request))
        return finish_command(lreq, STATUS_INVALID);

    const turn_guard turn(package_turn);
    if (request & PACKAGE_REFRESH_REVISION) {
        if (is_there(drive) && !package_being_flashed(drive) && update_drive_firmware_version(drive))
            return HANDLER_FINISHED;
        sob_error("Unable to update drive firmware version\n");
        return finish_command(lreq, STATUS_FAILED);
    }
    if (drive_is_exposed_to_host(drive) || expansion_forbids_flashing() || !change_all_packages(request))
        return finish_command(lreq, STATUS_FAILED);
    const u32 state = request & PACKAGE_STATE_MASK;
    return state != 0 ? ddff_set_status(lreq, drive, static_cast<package_state>(state)) : HANDLER_FINISHED;
}

handler_result bmic_sense_deferred_update_status(logical_request *lreq)
{
    const unsigned drive = extract_drive_from_block(lreq);
    if (PALMGR.PALRootPtr->PhyEnable == 0 || !may_be_named(drive) ||
        (is_there(drive) && drive_is_exposed_to_host(drive)))
        return no_such_drive(lreq);

    // The background task looks for packages before anything else.
    wait_without_limit([] { return ddff_state.has(DDFF_SCANNED) || threads_should_stop; });
    const owned_buffer reply = heap_buffer(whole_blocks_of(lreq));
    if (!describe_packages(reply.as<package_status_reply>(), drive) && drive != 0)
        return finish_command(lreq, STATUS_FAILED);
    return finish_with_buffer(lreq, reply, whole_blocks_of(lreq));
}

}  // namespace tarvo
