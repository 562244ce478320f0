// The steps of the monitor pass, and the results of the scan that a SAS drive makes of its own medium.
#include "firmware/bkgnd/health/monitor_pass.h"

#include "firmware/bkgnd/health/drive_health.h"
#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/monitor_data.h"
#include "firmware/protocol/devices/health_pages.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/tasks/task_control.h"
#include "firmware/volumes/raid/recovery/chkblk.h"

namespace tarvo {

shared<u8> mon_perf_needed;
shared<u8> mon_perf_running;
shared<u8> mon_perf_after_hotplug;
shared<u32> last_mp_time;
shared<u32> bmp_physical_drive;

namespace {

// Asking a spare that is spun down spins it up, so that is done only once a day.
constexpr u32 SPARE_PASS_PERIOD_TICKS = 24 * 60 * TICKS_PER_MINUTE;
u32 last_spare_mp_time;

void take_scan_parameter(unsigned drive, const log_parameter &parameter)
{
    drive_parms &params = drive_params[drive];
    const size_t bytes = sizeof(parameter) + parameter.length;
    if (parameter.code == 0 && bytes >= sizeof(scan_status_parameter)) {
        params.bgms_service_time = reinterpret_cast<const scan_status_parameter &>(parameter).power_on_minutes.get();
    } else if (parameter.code != 0 && parameter.code <= LAST_SCAN_RESULT && bytes >= sizeof(scan_result_parameter)) {
        const auto &result = reinterpret_cast<const scan_result_parameter &>(parameter);
        if (result.needs_rewrite() && result.block < params.blocks)
            log_bad_block(drive, result.block, result.block, 1, MEF_FROM_DRIVE_SCAN | MEF_INFO_VALID);
    }
}

// Returns the bytes that came, or 0.
u32 fetch_scan_page(unsigned drive, const sector_buffer &page, u32 bytes)
{
    const pooled_logical lreq;
    const drive_commands commands(drive, lreq, page);
    const u32 received = commands.fetch_log(LOG_PAGE_BACKGROUND_SCAN, bytes);
    if (received == 0 && commands.iop_error() == IOP_SCSI_STATUS && commands.refused())
        drive_params[drive].supported_log_page_flags &= ~HAS_LOG_BACKGROUND_SCAN;
    return received;
}

void read_scan_results(unsigned drive)
{
    sector_buffer page = XRRAM_buffer(1);
    if (fetch_scan_page(drive, page, sizeof(page_header)) != sizeof(page_header))
        return;
    const u32 total = std::min<u32>(sizeof(page_header) + page.as<page_header>().length, UINT16_MAX);
    page = XRRAM_buffer(div_round_up(total, BLOCK_BYTES));
    const u32 received = fetch_scan_page(drive, page, total);

    for (size_t at = sizeof(page_header); at + sizeof(log_parameter) <= received;) {
        const auto &parameter = *reinterpret_cast<const log_parameter *>(page + at);
        const bool first = at == sizeof(page_header);
        at += sizeof(parameter) + parameter.length;
        if (at > received || (first && parameter.code != 0))
            return;
        take_scan_parameter(drive, parameter);
    }
}

void visit(unsigned drive)
{
    const drive_parms &params = drive_params[drive];
    check_for_drive_overheated(drive);
    if (configured(drive) && params.drive_present && params.supported_log_page_flags.has(HAS_LOG_BACKGROUND_SCAN))
        read_scan_results(drive);

    const turn_guard turn(do_performance_analysis);
    performance_task(drive, false);
}

unsigned next_drive(bool also_spun_down)
{
    unsigned drive = bmp_physical_drive;
    while (drive < MAX_DRIVES && !(drive_params[drive].drive_present &&
                                   (also_spun_down || drive_params[drive].drive_spin_state != DRIVE_SPUN_DOWN)))
        drive++;
    return drive;
}

}  // namespace

void mon_perf()
{
    assert_in_task(TASK_BKGND);
    const bool spares_due = last_spare_mp_time == 0 || OS_time_get() - last_spare_mp_time > SPARE_PASS_PERIOD_TICKS;
    const unsigned drive = next_drive(spares_due);
    if (!mon_perf_running) {
        mon_perf_running = drive < MAX_DRIVES;
        mon_perf_needed = mon_perf_after_hotplug = 0;
    }

    if (drive < MAX_DRIVES) {
        bmp_physical_drive = drive;
        visit(drive);
        bmp_physical_drive = drive + 1;
    } else if (mon_perf_running) {
        const turn_guard turn(do_performance_analysis);
        finish_monitor_pass();
        if (spares_due)
            last_spare_mp_time = last_mp_time;
        mon_perf_running = 0;
        bmp_physical_drive = 0;
    }
}

}  // namespace tarvo
