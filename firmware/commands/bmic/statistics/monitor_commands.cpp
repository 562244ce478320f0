// MON_PERF, SET_MP_VALUES, MP_PARAM_CTL, DRV_ERRLOG, and the commands for the schedule of the monitor pass.
#include "firmware/commands/bmic/statistics/monitor_commands.h"

#include <cstring>

#include "firmware/bkgnd/background.h"
#include "firmware/bkgnd/health/monitor_pass.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/scsi_targets/replies.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/records/drives/drive_address.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {
namespace {

constexpr u8 ASCQ_FOREIGN_DRIVE = 0x80;

struct monitor_command {
    explicit monitor_command(const logical_request *lreq)
        : drive(extract_drive_from_block(lreq)), copy(static_cast<u8>(lreq->block >> 16)),
          subfunction(static_cast<u8>(lreq->block >> 8)), operation(static_cast<u8>(lreq->block))
    {}

    unsigned drive;
    u8 copy;
    u8 subfunction;
    u8 operation;
};

// Keeps the background task from taking the turn again and again while a command waits for it.
struct command_pending {
    command_pending() { ++mp_command_pending; }
    ~command_pending() { --mp_command_pending; }
};

struct command_turn {
    command_pending pending;
    turn_guard turn{do_performance_analysis};
};

bool has_clearing_text(logical_request *lreq)
{
    char text[MONITOR_CLEARING_TEXT_BYTES];
    bmic_fetch_parse_data(lreq, text, sizeof(text));
    return memcmp(text, MONITOR_CLEARING_TEXT, sizeof(text)) == 0;
}

// What is known of a drive that has gone is still served, with a remark.
handler_result finish_for_drive(logical_request *lreq, unsigned drive, u8 ascq = ASCQ_NONE)
{
    if (drive_params[drive].drive_present)
        return HANDLER_FINISHED;
    return scsi_fail(lreq, STATUS_RECOVERED, SENSE_ILLEGAL_REQUEST, ASC_MEDIUM_NOT_PRESENT, ascq);
}

// Only the maker's own drives have statistics that the host may see.
bool is_own_make(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    if (params.orvexa_drive || params.drive_present)
        return params.orvexa_drive;
    interrupts_off lock;
    return strncmp(params.mp_saved.model, "QV", 2) == 0 || strncmp(params.mp_saved.model, "ATA", 3) == 0;
}

// A missing member that isn't known to be one of the maker's own.
bool is_foreign(unsigned drive)
{
    return !drive_params[drive].drive_present && !is_own_make(drive) && configured(drive);
}

bool is_acceptable(logical_request *lreq, const monitor_command &command)
{
    if (command.drive >= MAX_DRIVES || command.copy > MONITOR_LIVE || command.subfunction == 0)
        return false;
    if (command.subfunction & MONITOR_CLEAR)
        return has_clearing_text(lreq) &&
               (command.subfunction != MONITOR_CLEAR || drive_params[command.drive].drive_present);
    return (is_own_make(command.drive) || is_foreign(command.drive)) &&
           (command.copy == MONITOR_LIVE || !(command.subfunction & MONITOR_ZERO_COUNTERS));
}

void clear_everywhere(unsigned drive)
{
    interrupts_off lock;
    for (unsigned each = 0; each < MAX_DRIVES; each++) {
        const char *serial = drive_params[each].mp_saved.serial_number;
        if (each == drive ||
            memcmp(serial, drive_params[drive].serial_number, sizeof(monitor_data::serial_number)) == 0)
            clear_monitor_data(each, false);
    }
}

// Several drives store this history, and the copy with the most service time counts. So the sleeping spares get the
// cleared one too, or they would bring the old one back.
void save_cleared_history(unsigned drive)
{
    save_performance_data(drive);
    for (unsigned each = 0; each < MAX_DRIVES; each++)
        if (each != drive && configured(each) && drive_params[each].drive_spin_state != DRIVE_SPINNING)
            save_performance_data(each);
}

void start_history_again(unsigned drive)
{
    background_suspend();
    const command_turn turn;
    clear_everywhere(drive);
    recount_last_spin_up(drive);
    performance_task(drive, true);
    background_resume();
    mp_update_factory(drive);
    save_cleared_history(drive);
}

void run_subfunctions(logical_request *lreq, const monitor_command &command)
{
    const unsigned drive = command.drive;
    const command_turn turn;
    if (command.subfunction & MONITOR_REFRESH)
        performance_task(drive, false);
    mp_collect_sectors(drive);
    if (command.subfunction & MONITOR_REPLY)
        send_reply(lreq, mp_to_host(drive, command.copy == MONITOR_LIVE));
    if (command.subfunction & MONITOR_ZERO_COUNTERS)
        mp_zero_counters(drive, command.copy == MONITOR_LIVE);
    if (command.subfunction & MONITOR_ERASE)
        erase_mp_stamp(drive);
    if (command.subfunction & MONITOR_SAVE)
        save_performance_data(command.subfunction & MONITOR_CLEAR ? drive : MAX_DRIVES);
}

void save_in_turn(unsigned drive)
{
    const command_turn turn;
    save_performance_data(drive);
}

u16 minutes_until_pass(u16 delay_minutes)
{
    const u32 elapsed = (OS_time_get() - last_mp_time) / TICKS_PER_MINUTE;
    return mon_perf_needed || mon_perf_running || elapsed >= delay_minutes ? 0
                                                                           : static_cast<u16>(delay_minutes - elapsed);
}

}  // namespace

handler_result bmic_monitor_and_performance(logical_request *lreq)
{
    const monitor_command command(lreq);
    if (!is_acceptable(lreq, command))
        return finish_command(lreq, STATUS_INVALID);

    const bool foreign = !(command.subfunction & MONITOR_CLEAR) && is_foreign(command.drive);
    if (command.subfunction == MONITOR_CLEAR)
        start_history_again(command.drive);
    else
        run_subfunctions(lreq, command);
    return finish_for_drive(lreq, command.drive, foreign ? ASCQ_FOREIGN_DRIVE : u8{ASCQ_NONE});
}

handler_result bmic_set_mp_values(logical_request *lreq)
{
    const monitor_command command(lreq);
    if (command.drive >= MAX_DRIVES)
        return finish_command(lreq, STATUS_INVALID);
    mp_collect_sectors(command.drive);
    mp_from_host(command.drive, command.copy != MONITOR_SAVED, fetch_command_data<monitor_reply>(lreq));
    return HANDLER_FINISHED;
}

handler_result bmic_mp_parameter_control(logical_request *lreq)
{
    const monitor_command command(lreq);
    if (command.drive >= MAX_DRIVES || command.operation > MONITOR_CONTROL_WRITE)
        return finish_command(lreq, STATUS_INVALID);

    if (command.operation == MONITOR_CONTROL_READ) {
        send_reply(lreq, monitor_control_buffer{mp_controls_to_host(command.drive)});
    } else {
        mp_controls_from_host(command.drive, fetch_command_data<monitor_controls>(lreq));
        save_in_turn(command.drive);
    }
    return finish_for_drive(lreq, command.drive);
}

handler_result bmic_get_error_log(logical_request *lreq)
{
    const monitor_command command(lreq);
    const bool clearing = command.subfunction == MONITOR_CLEAR;
    if (command.drive >= MAX_DRIVES || (clearing && !has_clearing_text(lreq)))
        return finish_command(lreq, STATUS_INVALID);

    if (clearing) {
        mp_clear_error_log(command.drive);
        save_in_turn(command.drive);
    } else {
        send_reply(lreq, mp_error_log_to_host(command.drive));
    }
    return finish_for_drive(lreq, command.drive);
}

handler_result bmic_sense_mp_status(logical_request *lreq)
{
    monitor_status_reply reply{};
    if (global_ris) {
        reply.next_drive = static_cast<u16>(bmp_physical_drive);
        reply.delay_minutes = global_ris->ctlr.mp_delay.get();
        reply.minutes_left = minutes_until_pass(reply.delay_minutes);
    }
    reply.status = mp_status.get();
    if (reply.status & MP_STATUS_BROADCAST_EVENT) {
        mp_status &= ~u64{MP_STATUS_BROADCAST_EVENT};
        if (nvram_certification_flag() && IoPathVars.all_connectors_hba)
            UART_Print(0, "BAE cleared\n");
    }
    return finish_with_reply(lreq, reply);
}

handler_result bmic_set_performance_delay(logical_request *lreq)
{
    if (global_ris) {
        global_ris->ctlr.mp_delay = fetch_command_data<le16>(lreq).get();
        save_ris();
    }
    return HANDLER_FINISHED;
}

handler_result bmic_sense_threshold_status(logical_request *lreq)
{
    constexpr u16 FIXED_BYTES = offsetof(threshold_status_reply, extended_map);
    return finish_with_reply(lreq, threshold_status_reply{.offset_to_extended_map = FIXED_BYTES,
                                                          .extended_map_count = MAX_DRIVES,
                                                          .total_length = sizeof(threshold_status_reply),
                                                          .fixed_length = FIXED_BYTES});
}

}  // namespace tarvo
