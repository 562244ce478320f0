// The periodic sources of the health stream. A source stays due until all of its records have found room.
#include "firmware/commands/bmic/management_processor/stream_samples.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "firmware/board/halapi/ecc.h"
#include "firmware/board/hw/sensors/sensors.h"
#include "firmware/commands/bmic/management_processor/stream_inventory.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/rtos_lin/rtos.h"

namespace tarvo {
namespace {

// ---- The drives' error logs

// An entry has no number, only the drive's age in minutes when it was made. So that is what tells which are new, and of
// the errors of one minute only the first is sent.
struct drive_error_tracker {
    char serial_number[sizeof(drive_parms::serial_number)];  // a SATA disk has no address to know it by
    u32 service_minutes;
    u32 newest_time_sent;
};
drive_error_tracker drive_error_trackers[MAX_DRIVES];

health_drive_error describe_error(unsigned drive, const drive_error_entry &entry)
{
    const drive_parms &params = drive_params[drive];
    health_drive_error record = {.error_type = entry.error_type,
                                 .scsi_operation = entry.scsi_operation,
                                 .scsi_status = entry.scsi_status,
                                 .cam_status = entry.cam_status,
                                 .sense_key = entry.sense_key,
                                 .qualifier = entry.qualifier,
                                 .sense_code = entry.sense_code,
                                 .block_valid = entry.block_valid,
                                 .block = entry.block,
                                 .reference_time = entry.reference_time,
                                 .additional_info = entry.additional_info,
                                 .service_minutes = params.mp_saved.service_minutes.get(),
                                 .errors_logged = params.error_log.errors_logged};
    memcpy(record.wwid, active_path(pal_device(drive)).WWN, sizeof(record.wwid));
    return record;
}

// The tracker starts afresh when another disk has the index, or when the disk's service time has gone back.
drive_error_tracker &tracker_of(unsigned drive)
{
    drive_error_tracker &tracker = drive_error_trackers[drive];
    const drive_parms &params = drive_params[drive];
    const u32 minutes = params.mp_saved.service_minutes;
    if (memcmp(tracker.serial_number, params.serial_number, sizeof(tracker.serial_number)) != 0 ||
        minutes < tracker.service_minutes || minutes < tracker.newest_time_sent)
        tracker.newest_time_sent = 0;

    memcpy(tracker.serial_number, params.serial_number, sizeof(tracker.serial_number));
    tracker.service_minutes = minutes;
    return tracker;
}

bool send_new_errors(stream_section &section, unsigned drive)
{
    const drive_error_log &log = drive_params[drive].error_log;
    const u32 logged = log.errors_logged;
    if (logged == 0)
        return send_record(section, RECORD_DRIVE_ERROR, describe_error(drive, {}));

    drive_error_tracker &tracker = tracker_of(drive);
    for (u32 number = logged - std::min(logged, DRIVE_ERROR_LOG_ENTRIES); number < logged; number++) {
        const drive_error_entry &entry = log.log[number % DRIVE_ERROR_LOG_ENTRIES];
        if (entry.reference_time <= tracker.newest_time_sent)
            continue;
        if (!send_record(section, RECORD_DRIVE_ERROR, describe_error(drive, entry)))
            return false;
        tracker.newest_time_sent = entry.reference_time;
    }
    return true;
}

bool fill_drive_error_log_info(stream_section &section, u32 &progress)
{
    return send_each(progress, MAX_DRIVES, [&](u32 drive) {
        return !drive_params[drive].drive_present || !configured(drive) || send_new_errors(section, drive);
    });
}

// ---- Counters

polled_drive describe_drive(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    const monitor_data &life = params.mp_saved;
    const stream_drive_place place = stream_place_of(drive);
    return {.drive = static_cast<u16>(drive),
            .sectors_read = life.sectors_read.get(),
            .sectors_written = life.sectors_written.get(),
            .service_minutes = life.service_minutes.get(),
            .hot_plugs = life.hot_plugs.get(),
            .errors_logged = params.error_log.errors_logged,
            .temperature = params.current_temp.get(),
            .hard_read_errors = life.rd_errs_hard.get(),
            .hard_write_errors = life.wr_errs_hard.get(),
            .media_failures = life.media_failures.get(),
            .connector = place.connector,
            .box = place.box,
            .bay = place.bay,
            .power_on_hours = params.power_on_hours.get(),
            .percent_used = params.ssd_percentage_used.get()};
}

bool fill_drive_info(stream_section &section, u32 &progress)
{
    return send_each(progress, MAX_DRIVES, [&](u32 drive) {
        return !drive_params[drive].drive_present || send_record(section, POLLED_DRIVE, describe_drive(drive));
    });
}

polled_volume describe_volume(unsigned unit)
{
    const surface_state &surface = unit_cfg(unit)->surface;
    return {.unit = static_cast<u8>(unit),
            .surface_passes = surface.pass_count.get(),
            .last_pass_s = surface.last_pass_duration_s.get(),
            .reassigned_blocks = surface.reassigned_blocks.get(),
            .repaired_inconsistencies = surface.repaired_count.get()};
}

// Without a configuration this stays due, so that the first volume is reported as soon as it exists.
bool fill_unit_info(stream_section &section, u32 &progress)
{
    return global_ris && send_each(progress, MAX_UNITS, [&](u32 unit) {
               return !unit_in_use(unit) || send_record(section, POLLED_VOLUME, describe_volume(unit));
           });
}

bool fill_memory_errors(stream_section &section, u32 &)
{
    return send_record(section, POLLED_MEMORY_ERRORS, le32{corrected_ecc_messages + uncorrectable_ecc_messages});
}

bool fill_cpu_info(stream_section &section, u32 &)
{
    return send_record(section, POLLED_PROCESSOR, polled_processor{.percent_busy = pms_calculate_percent_busy()});
}

// ---- Temperatures

// 0 without a sensor that answers. I2C can't be read under the global lock.
u32 temperature_at(ocsd_location location)
{
    interrupts_on unlocked;
    u32 reading = 0;
    return sensor_preferred_read_ocsd(SENSOR_CLASS_TEMPERATURE, location, &reading) == HAL_OK ? reading & 0xFF : 0;
}

bool fill_cache_info(stream_section &section, u32 &)
{
    return send_record(
        section, POLLED_CACHE,
        polled_cache{temperature_at(OCSD_LOCATION_CACHE_MODULE), temperature_at(OCSD_LOCATION_CAP_PACK)});
}

bool fill_controller_temperature(stream_section &section, u32 &)
{
    return send_record(section, POLLED_TEMPERATURE, le32{temperature_at(OCSD_LOCATION_BOARD)});
}

// ---- The schedule

constexpr u32 TICKS_PER_HOUR = 60 * TICKS_PER_MINUTE;

struct periodic_source {
    // Sends what fits, from `progress` on, and tells whether that was all.
    bool (*fill)(stream_section &section, u32 &progress);
    u32 interval_ticks;
    std::optional<polled_record_code> announced_as;

    u32 last_cycle_time;
    u32 progress;
};

constinit periodic_source bb_periodic_entries[] = {
    {fill_drive_error_log_info, 8 * TICKS_PER_HOUR},
    {fill_drive_info, TICKS_PER_HOUR, POLLED_DRIVE},
    {fill_unit_info, TICKS_PER_HOUR, POLLED_VOLUME},
    {fill_cache_info, TICKS_PER_HOUR, POLLED_CACHE},
    {fill_controller_temperature, TICKS_PER_HOUR, POLLED_TEMPERATURE},
    {fill_memory_errors, TICKS_PER_HOUR, POLLED_MEMORY_ERRORS},
    {fill_cpu_info, 5 * TICKS_PER_MINUTE, POLLED_PROCESSOR},
};

u32 sources_announced;

bool announce_sources(stream_section &section, u32 now)
{
    return send_each(sources_announced, count_of(bb_periodic_entries), [&](u32 index) {
        periodic_source &source = bb_periodic_entries[index];
        if (!source.announced_as)
            return true;
        source.last_cycle_time = now - source.interval_ticks;
        return bb_com_set_sample_rate(section, *source.announced_as);
    });
}

}  // namespace

void send_due_samples(stream_section &section)
{
    assert_interrupts_off();
    const u32 now = OS_time_get();
    if (!announce_sources(section, now))
        return;

    for (periodic_source &source : bb_periodic_entries) {
        if (now - source.last_cycle_time >= source.interval_ticks && source.fill(section, source.progress)) {
            source.last_cycle_time = now;
            source.progress = 0;
        }
    }
}

}  // namespace tarvo
