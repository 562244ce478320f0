#include "host/health.h"

#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/devices/health_pages.h"
#include "host/management.h"
#include "host/transport.h"

namespace tarvo::host {

std::optional<monitor_reply> drive_counters(unsigned drive, monitor_copy copy)
{
    const reply answer =
        bmic_read(BMIC_MON_PERF, sizeof(monitor_reply), {.parameter = monitor_parameter(drive, copy, MONITOR_REPLY)});
    return answer ? std::optional(answer.as<monitor_reply>()) : std::nullopt;
}

drive_error_log drive_errors(unsigned drive)
{
    return bmic_read(BMIC_DRV_ERRLOG, sizeof(drive_error_log), {.drive = u16(drive)}).as<drive_error_log>();
}

bool disk_predicts_failure(unsigned drive)
{
    constexpr u8 PAGE = LOG_VALUES_CUMULATIVE | LOG_PAGE_INFORMATIONAL_EXCEPTIONS;
    constexpr u8 BYTES = sizeof(exceptions_page);
    const reply answer = ciss(drive_lun(drive), {{SCSI_LOG_SENSE, 0, PAGE, 0, 0, 0, 0, 0, BYTES, 0}, BYTES});
    return answer && answer.as<exceptions_page>().asc == ASC_FAILURE_PREDICTED;
}

std::vector<event_notify_record> kept_events()
{
    std::vector<event_notify_record> events;
    for (u32 options = NOTIFY_READ_LOG_FROM_OLDEST;; options = NOTIFY_READ_LOG) {
        const reply answer = bmic_read(BMIC_NOTIFY_ON_EVENT, sizeof(event_notify_record), {.parameter = options});
        if (!answer)
            throw management_error(answer.error);
        const auto event = answer.as<event_notify_record>();
        if (event.id() == EVENT_NONE)
            return events;
        events.push_back(event);
    }
}

}  // namespace tarvo::host
