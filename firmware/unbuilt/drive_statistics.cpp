// The drives' counters are kept in memory, since recovery decides by them. Nothing is saved on the drives yet, so they
// start from 0 at every load, and no spin-up is timed.
#include "firmware/records/drives/drive_statistics.h"

#include "firmware/commands/bmic/maintenance/statistics_commands.h"
#include "firmware/commands/scsi_targets/scsi_target.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/requests/request_status.h"
#include "firmware/runtime/rtos_lin/rtos.h"

#include <cstring>
#include <initializer_list>

namespace tarvo {

shared<u16> mp_status;
shared<u8> mp_command_pending;

namespace {

// Calls `action` with the counter, whatever its width.
template <typename Action>
void with_counter(monitor_data &data, mp_field field, Action action)
{
    switch (field) {
    case MP_SERVICE_MINUTES:
        return action(data.service_minutes);
    case MP_SECTORS_READ:
        return action(data.sectors_read);
    case MP_SECTORS_WRITTEN:
        return action(data.sectors_written);
    case MP_READ_ERRORS_HARD:
        return action(data.rd_errs_hard);
    case MP_READ_ERRORS_RETRIED:
        return action(data.rd_errs_retry_rec);
    case MP_READ_ERRORS_CORRECTED:
        return action(data.rd_errs_ecc_rec);
    case MP_WRITE_ERRORS_HARD:
        return action(data.wr_errs_hard);
    case MP_WRITE_ERRORS_RECOVERED:
        return action(data.wr_errs_rec);
    case MP_SPIN_UP_CYCLES:
        return action(data.spin_up_cycles);
    case MP_REALLOCATED_SECTORS:
        return action(data.reallocated_sects);
    case MP_TIMEOUTS:
        return action(data.timeouts);
    case MP_REBUILDS:
        return action(data.rebuilds);
    case MP_REBUILD_READ_ERRORS:
        return action(data.rebuild_read_errs);
    case MP_REBUILD_WRITE_ERRORS:
        return action(data.rebuild_write_errs);
    case MP_REMAP_FAILURES:
        return action(data.remap_failures);
    case MP_MEDIA_FAILURES:
        return action(data.media_failures);
    case MP_NOT_READY_FAILURES:
        return action(data.not_ready_failures);
    case MP_BUS_FAULTS:
        return action(data.bus_faults);
    case MP_HOT_PLUGS:
        return action(data.hot_plugs);
    case MP_REMAP_WRITE_ERRORS:
        return action(data.remap_write_errs);
    case MP_HARDWARE_ERRORS:
        return action(data.hardware_errors);
    case MP_BAD_TARGETS:
        return action(data.bad_target_count);
    case MP_ABORT_FAILURES:
        return action(data.abort_cmd_failures);
    case MP_SPIN_UP_FAILURES:
        return action(data.spin_up_failures);
    case MP_SMART_ERRORS:
        return action(data.smart_errors);
    case MP_MARKED_BAD_BLOCKS:
        return action(data.marked_bad_blocks);
    }
}

// All ones would tell the host that the counter is not supported.
template <typename T>
void limited_add(shared<T> &counter, u32 amount)
{
    constexpr T most = static_cast<T>(~T{0} - 1);
    T old;
    do
        old = counter;
    while (!counter.replace(old, amount < static_cast<T>(most - old) ? static_cast<T>(old + amount) : most));
}

void note_owner(drive_parms &params)
{
    memcpy(params.mp_saved.serial_number, params.serial_number, sizeof(params.mp_saved.serial_number));
}

}  // namespace

void mon_perf_init() {}

void mp_add(unsigned drive, mp_field field, u32 amount)
{
    for (monitor_data *copy : {&drive_params[drive].mp_live, &drive_params[drive].mp_saved})
        with_counter(*copy, field, [&](auto &counter) { limited_add(counter, amount); });
}

u64 mp_get(unsigned drive, mp_field field, bool live)
{
    u64 value = 0;
    with_counter(live ? drive_params[drive].mp_live : drive_params[drive].mp_saved, field,
                 [&](auto &counter) { value = counter; });
    return value;
}

void read_performance_counter(unsigned) {}
void update_start_unit_time(preq_struct *) {}

void read_monitor_data_for_all_drives()
{
    assert_task_context();
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drive_params[drive].drive_present)
            read_hot_plugged_mp_data(drive, nullptr, nullptr);
}

void read_hot_plugged_mp_data(unsigned drive, preq_struct *, logical_request *)
{
    assert_task_context();
    drive_parms &params = drive_params[drive];
    interrupts_off lock;
    if (memcmp(params.mp_saved.serial_number, params.serial_number, sizeof(params.mp_saved.serial_number)) == 0)
        return;

    for (u8 field = MP_SERVICE_MINUTES; field <= MP_MARKED_BAD_BLOCKS; field++)
        for (monitor_data *copy : {&params.mp_live, &params.mp_saved})
            with_counter(*copy, mp_field{field}, [](auto &counter) { counter = 0; });
    params.error_log = {};
    note_owner(params);
}

void save_performance_data(unsigned) {}
void save_performance_data_locked(unsigned) {}
void save_mp_data_during_cache_flush_command() {}

request_status save_failed_drive_acl_data(unsigned, failure_reason)
{
    assert_task_context();
    return STATUS_GOOD;
}

handler_result bmic_get_error_log(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_monitor_and_performance(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_mp_parameter_control(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_sense_mp_status(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_sense_threshold_status(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_set_mp_values(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

handler_result bmic_set_performance_delay(logical_request *lreq)
{
    return scsi_invalid_command(lreq);
}

}  // namespace tarvo
