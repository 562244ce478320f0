// The rules for a drive's own write cache and queue depth, and two small steps of a device's set-up.
#include "firmware/drives/drive/drive_cache.h"

#include <algorithm>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/hooks.h"
#include "firmware/board/hw/board/controller_mode.h"
#include "firmware/drives/drive/cache_epoch.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/host_direct.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/protocol/devices/scsi_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/pdd.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/requests/logical_request.h"
#include "firmware/records/volumes/erase_progress.h"
#include "firmware/records/volumes/expand_progress.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/records/volumes/rebuild_progress.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/runtime/tasks/wait.h"
#include "firmware/volumes/hooks.h"

namespace tarvo {

shared<u32> last_hba_wce_status_check_time;

shared<u16> max_drive_queue_depth;
shared<u8> monitor_tamvex_queue_depth_usage;

namespace {

constexpr u16 UNLIMITED_DEPTH = 0xFFFB;
constexpr u16 SHALLOW_DEPTH = 8;   // a queue no deeper than this is used whole
constexpr u16 RESERVED_DEPTH = 4;  // of a deeper one, left free for the drive's own purposes
constexpr u16 MAX_ROTATING_DEPTH = 32;

constexpr unsigned MAX_SENSE_REQUESTS = 10;

shared<bool> configure_drive_cache_has_been_run[MAX_DRIVES];
shared<u32> cache_epochs[MAX_DRIVES];
shared<u32> cache_losses[MAX_DRIVES];
shared<bool> caches_kept_off;

// The drive itself, or every drive for MAX_DRIVES.
template <typename Action>
void for_drive_or_all(unsigned drive, Action action)
{
    for (unsigned each = 0; each < MAX_DRIVES; each++)
        if (drive == each || drive == MAX_DRIVES)
            action(each);
}

bool serves_unit(unsigned drive, unsigned unit)
{
    return drive_in_unit(drive, unit) || drive_in_old_unit(drive, unit);
}

bool only_serves_units_to_be_erased(unsigned drive)
{
    bool any = false;
    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (!serves_unit(drive, unit))
            continue;
        if (!erase_pending(unit))
            return false;
        any = true;
    }
    return any;
}

// What the drive would lose is written again when the rebuild starts over.
bool holds_only_rebuild_data(unsigned drive)
{
    interrupts_off lock;
    if (!drive_being_rebuilt(drive))
        return false;

    for (unsigned unit = 0; unit < MAX_UNITS; unit++) {
        if (drive_in_unit(drive, unit) && unit_cfg(unit)->drive_state[drive] == MEMBER_OK)
            return false;
        if (drive_in_old_unit(drive, unit) && unit_old_cfg(unit)->drive_state[drive] == MEMBER_OK)
            return false;
    }
    return true;
}

bool write_cache_wanted(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    return params.write_cache_changeable && !(params.bad_drive_fw_flags & BAD_FW_NO_WRITE_CACHE) && !caches_kept_off &&
           safe_to_enable_drive_cache(drive);
}

void apply_cache_rules(unsigned drive, void *buffer)
{
    drive_parms &params = drive_params[drive];
    const drive_commands commands(drive, get_thread_logical(), buffer);
    if (!status_succeeded(commands.mode_sense(MODE_PAGE_CACHING)))
        return;

    u8 &switches = commands.mode().switches();
    const u8 found = switches;
    const bool was_on = found & CACHING_WRITE_CACHE_ENABLE;
    if (!is_device_raid_mode(drive)) {
        params.write_cache_is_enabled = was_on;
        return;
    }

    const bool wanted = write_cache_wanted(drive);
    switches &= ~(CACHING_WRITE_CACHE_ENABLE | CACHING_READ_CACHE_DISABLE);
    switches |= bit_if(wanted, CACHING_WRITE_CACHE_ENABLE);
    switches |= bit_if(params.disable_read_ahead, CACHING_READ_CACHE_DISABLE);

    // Flushes skip a drive whose cache counts as off, so it counts as on until the drive has agreed.
    params.write_cache_is_enabled = wanted || was_on;
    if (switches == found || !status_failed(commands.mode_select(false)))
        params.write_cache_is_enabled = wanted;
    configure_queue_depth(drive);
}

// A drive that is being pulled stops answering before its port has told that it is gone. One whose link has only
// stumbled answers again soon.
void await_news_of_silent_drive(unsigned drive)
{
    constexpr u32 LIMIT_TICKS = TICKS_PER_SECOND;
    (void)wait_until([=] { return !drive_params[drive].drive_present || (pal_device(drive).DevState & DEV_REMOVED); },
                     LIMIT_TICKS);
}

[[nodiscard]] request_status flush_drive(unsigned drive, u64 block, u32 count)
{
    constexpr u32 MAX_SHORT_COUNT = 0xFFFF;
    const drive_commands commands(drive, get_thread_logical());

    // A range too long for the command is flushed with all that follows it.
    internal_cmd flush = commands.describe(block >> 32 ? SCSI_SYNCHRONIZE_CACHE_16 : SCSI_SYNCHRONIZE_CACHE_10);
    flush.block = block;
    flush.length = count <= MAX_SHORT_COUNT ? count * BLOCK_BYTES : 0;

    const u32 losses = cache_losses[drive];
    const request_status status = internal_command_wait(flush);
    if (status_succeeded(status) || commands.refused() || cache_losses[drive] != losses)
        return status;
    if (commands.iop_error() == IOP_SELECTION_TIMEOUT)
        await_news_of_silent_drive(drive);
    return internal_command_wait(flush);
}

bool serves_offloaded_unit(unsigned drive)
{
    for (unsigned unit = 0; unit < MAX_UNITS; unit++)
        if (serves_unit(drive, unit) && is_raid_offload_configured(unit))
            return true;
    return false;
}

}  // namespace

void configure_drive_cache(unsigned drive, void *buffer)
{
    assert_may_wait_for_drives();
    if (drive < MAX_DRIVES && !drive_params[drive].drive_present) {
        pdd[drive].reset_seen = false;
        return;
    }

    const sector_buffer own = buffer ? sector_buffer() : XRRAM_buffer(1);
    for_drive_or_all(drive, [&](unsigned each) {
        ++cache_epochs[each];
        if (is_certification_mode() && configure_drive_cache_has_been_run[each].exchange(true))
            return;
        pdd[each].reset_seen = false;
        if (drive_params[each].drive_present && (global_ris || !is_device_raid_mode(each)))
            apply_cache_rules(each, buffer ? buffer : own.data());
    });
}

u32 drive_cache_epoch(unsigned drive)
{
    if (pdd[drive].reset_seen.exchange(false))
        configure_drive_cache(drive, nullptr);
    return cache_epochs[drive];
}

void note_drive_cache_loss(unsigned drive)
{
    assert_interrupts_off();
    rebuild_forget_progress(drive, nullptr);  // as if it had been away when it was sent these writes
    ++cache_losses[drive];
    ++cache_epochs[drive];
    note_lost_writes(drive);
}

u32 drive_cache_losses(unsigned drive)
{
    return cache_losses[drive];
}

bool safe_to_enable_drive_cache(unsigned drive)
{
    if (IoPathVars.diags_options & DIAGS_TOGGLE_DRIVE_CACHE)
        return !drive_params[drive].write_cache_is_enabled;
    if (!global_ris || drive_is_in_expanding_unit(drive))
        return false;

    const drive_cfg_bits flags = global_ris->ctlr.drive_cfg_flags;
    if (flags & DRIVE_CFG_WRITE_CACHE_ON)
        return true;
    if (flags & DRIVE_CFG_WRITE_CACHE_OFF)
        return false;

    return drive_is_being_overwritten(drive) || only_serves_units_to_be_erased(drive) ||
           (IoPathVars.rebuild_running && holds_only_rebuild_data(drive));
}

bool keep_drive_caches_off()
{
    assert_task_context();
    caches_kept_off = true;
    bool safe = true;
    for_drive_or_all(MAX_DRIVES, [&](unsigned drive) {
        const drive_parms &params = drive_params[drive];
        if (!params.write_cache_is_enabled)
            return;
        const bool flushed = !status_failed(synchronize_drive_cache(drive, 0, 0));
        configure_drive_cache(drive, nullptr);

        // A drive that was failed for its error no longer counts.
        if (params.drive_present && configured(drive))
            safe &= flushed && !params.write_cache_is_enabled;
    });
    return safe;
}

void allow_drive_caches()
{
    assert_task_context();
    if (caches_kept_off.exchange(false))
        configure_drive_cache(MAX_DRIVES, nullptr);
}

bool unit_has_drive_caches_on(unsigned unit)
{
    return drives_where([=](unsigned drive) {
               return drive_params[drive].write_cache_is_enabled && serves_unit(drive, unit);
           }) != 0;
}

request_status synchronize_drive_cache(unsigned drive, u64 block, u32 count)
{
    assert_may_wait_for_drives();
    request_status worst = STATUS_GOOD;
    for_drive_or_all(drive, [&](unsigned each) {
        if (drive_params[each].drive_present && drive_params[each].write_cache_is_enabled)
            worst = worse_status(worst, flush_drive(each, block, count));
    });
    return worst;
}

void configure_queue_depth(unsigned drive)
{
    if (drive >= MAX_DRIVES)
        return;
    drive_parms &params = drive_params[drive];

    u16 reported = params.write_cache_is_enabled ? params.wce_queue_depth_limit : params.wcd_queue_depth_limit;
    if (reported == 0)
        reported = UNLIMITED_DEPTH;
    else if (reported > SHALLOW_DEPTH)
        reported -= RESERVED_DEPTH;

    const bool rotates = params.drive_present && params.rpm != RPM_SOLID_STATE;
    u16 used = rotates ? std::min(reported, MAX_ROTATING_DEPTH) : reported;
    if (monitor_tamvex_queue_depth_usage && used > SHALLOW_DEPTH && serves_offloaded_unit(drive)) {
        reported -= SHALLOW_DEPTH;
        used = SHALLOW_DEPTH;
    }

    const u16 limit = max_drive_queue_depth;
    if (limit != 0 && (IoPathVars.diags_options & DIAGS_QUEUE_DEPTH))
        params.qdepth_limit = reported = limit;
    else
        params.qdepth_limit = limit != 0 && limit < reported ? limit : used;

    const bool changed = params.bmic_qdepth_limit.exchange(reported) != reported;
    if (monitor_tamvex_queue_depth_usage && device_is_present(drive))
        UART_Print(0, "D%03u QD: reported_to_host=%u, used_by_FW=%u, actual=%u\n", drive, reported, used, reported);
    if (changed)
        set_accel_host_event_notification(ACCEL_CONFIGURATION_CHANGED);
}

void configure_queue_depth_for_all_drives()
{
    for_drive_or_all(MAX_DRIVES, configure_queue_depth);
}

void enable_TLR(unsigned drive)
{
    assert_may_wait_for_drives();
    // From SHRAM, because host writes that wait for a hot plug or a scan may hold all of XRRAM.
    const owned_buffer buffer = SHRAM_buffer(BLOCK_BYTES);
    // If the condition stays, the commands below fail.
    (void)clear_ua_condition(drive, buffer);

    const pooled_logical logical;
    const drive_commands commands(drive, logical, buffer);
    if (!status_succeeded(commands.mode_sense(MODE_PAGE_PROTOCOL_UNIT, retry::unless_refused)))
        return;

    // Without a protocol in the page there is no transport layer to speak of.
    u8 &switches = commands.mode().switches();
    if (switches == 0 || (switches & UNIT_TRANSPORT_LAYER_RETRIES))
        return;
    if (drive_params[drive].orvexa_drive && status_succeeded(commands.send(op::vendor_tlr(true), 0, retry::once)))
        return;

    switches |= UNIT_TRANSPORT_LAYER_RETRIES;
    // A drive that refuses works without these retries.
    (void)commands.mode_select(false);
}

request_status clear_ua_condition(unsigned drive, void *buffer)
{
    assert_may_wait_for_drives();
    const drive_commands commands(drive, get_thread_logical(), buffer);
    request_status status = STATUS_GOOD;
    u8 last_key = SENSE_NO_SENSE;

    // A device that has had one condition pending may have more behind it.
    for (unsigned request = 0; request < MAX_SENSE_REQUESTS; request++) {
        status = commands.fetch(SCSI_REQUEST_SENSE, sizeof(fixed_sense));
        if (!status_succeeded(status))
            last_key = commands.sense().key;
        else if (last_key == SENSE_NO_SENSE)
            break;
    }
    return status_succeeded(status) ? STATUS_GOOD : status;
}

}  // namespace tarvo
