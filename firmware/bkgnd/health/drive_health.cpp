// What a drive says about its health, and the messages and events that follow. A question that gets no answer leaves
// the hours and the wear as they were.
#include "firmware/bkgnd/health/drive_health.h"

#include <optional>

#include "firmware/drives/drive/drive_commands.h"
#include "firmware/drives/drive/sanitize.h"
#include "firmware/protocol/devices/health_pages.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/discovery_state.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/drives/drive_statistics.h"
#include "firmware/records/events/event_notifier.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/runtime/resource/buffers.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/raid/state/fail_drive.h"

namespace tarvo {

shared<u32> ssd_usage_check_time = DEFAULT_WEAR_CHECK_MINUTES * TICKS_PER_MINUTE;

namespace {

constexpr u8 FORM_FACTOR_M2 = 7;
constexpr u8 M2_TEMPERATURE_LIMIT = 70;
constexpr u8 SATA_TEMPERATURE_LIMIT = 65;

// Wear is in hundredths of a percent.
constexpr u32 WORN_OUT = 10000;
constexpr u16 WEAR_UNKNOWN = 0x8000;
constexpr u32 HOURS_BEFORE_ESTIMATE = 24;
constexpr u32 WARNING_DAYS = 56;
constexpr u32 WARNING_HOURS = (WARNING_DAYS + 1) * 24 - 1;

bool is_sata(unsigned drive)
{
    return pal_device(drive).DeviceType == PAL_DEV_SATA;
}

template <typename Questions>
void ask(unsigned drive, Questions questions)
{
    if (const sector_buffer buffer = XRRAM_buffer(1, MEM_NO_WAIT))
        questions(drive_commands(drive, get_thread_logical(), buffer));
}

std::optional<smart_table::entry> read_attribute(const drive_commands &commands, task_file_filler table, u8 id)
{
    const smart_table::entry *entry =
        status_failed(commands.read_ata_sector(table)) ? nullptr : commands.as<smart_table>().find(id);
    return entry ? std::optional(*entry) : std::nullopt;
}

// ---- The informational exceptions page

struct exceptions {
    exceptions_page page;
    size_t bytes;  // that came, and that the parameter covers

    bool has(const auto &field) const
    {
        return reinterpret_cast<const u8 *>(&field + 1) <= reinterpret_cast<const u8 *>(&page) + bytes;
    }
};

exceptions read_exceptions(const drive_commands &commands)
{
    if (!drive_params[commands.drive].supported_log_page_flags.has(HAS_LOG_INFORMATIONAL_EXCEPTIONS))
        return {};
    const size_t received = commands.fetch_log(LOG_PAGE_INFORMATIONAL_EXCEPTIONS, sizeof(exceptions_page));
    const exceptions_page &page = commands.as<exceptions_page>();
    if (received <= offsetof(exceptions_page, asc) || page.parameter.code != 0)
        return {};

    // The page of a SATA drive is made up by the port driver, which knows no more than the two codes.
    const size_t covered = is_sata(commands.drive) ? offsetof(exceptions_page, temperature)
                                                   : offsetof(exceptions_page, asc) + page.parameter.length;
    return {page, std::min(received, covered)};
}

void take_hours(unsigned drive, const exceptions &answer)
{
    if (answer.has(answer.page.power_on_minutes))
        drive_params[drive].power_on_hours =
            static_cast<u16>(std::min<u32>(answer.page.power_on_minutes / 60, UINT16_MAX));
}

// The wear attribute counts upward, so the drive is used up once it has reached its threshold.
bool smart_says_worn_out(const drive_commands &commands)
{
    if (!drive_params[commands.drive].drive_present || !is_sata(commands.drive))
        return false;
    const auto limit = read_attribute(commands, fill_ata_smart_read_attribute, SMART_WEAR);
    const auto wear = read_attribute(commands, fill_ata_smart_read_data, SMART_WEAR);
    return limit && wear && wear->value >= limit->threshold;
}

void judge_prediction(const drive_commands &commands, const exceptions_page &page)
{
    const unsigned drive = commands.drive;
    drive_parms &params = drive_params[drive];
    const bool predicted = page.asc == ASC_FAILURE_PREDICTED;
    if (predicted) {
        mp_add(drive, MP_SMART_ERRORS, 1);
        if ((params.ssd_gas_gauge_flags & (GAS_GAUGE_PRESENT | GAS_GAUGE_WORN_OUT)) == GAS_GAUGE_PRESENT &&
            (page.ascq == ASCQ_ENDURANCE_LIMIT_MET || smart_says_worn_out(commands))) {
            params.ssd_gas_gauge_flags |= GAS_GAUGE_WORN_OUT;
            log_drive_event(EVENT_DRIVE_WORN_OUT, drive, FAIL_PREDICTED);
        }
    }

    // A disk that has just been plugged in still has the count of the one before it.
    if (mp_failure_predictions(drive, false) != 0 && (predicted || mp_data_is_drives_own(drive))) {
        params.predictive_failure_ascq = predicted ? page.ascq : 0;
        flag_predicted_failure(drive);
    }
}

// ---- Heat

enum class heat { normal, once_too_hot, too_hot };

// Says so only at the beginning of an episode.
heat report_heat(unsigned drive, heat found, unsigned temperature, unsigned limit)
{
    const drive_parms &params = drive_params[drive];
    interrupts_off lock;
    if (found == heat::too_hot && !params.overheated)
        UART_Print(0, "D%03u (SN=%20.20s) is overheated (temp=%02uC, limit=%02uC)\n", drive, params.serial_number,
                   temperature, limit);
    else if (found == heat::once_too_hot && !params.previously_overheated)
        UART_Print(0, "D%03u (SN=%20.20s) temperature once reached %02uC (limit=%02uC)\n", drive, params.serial_number,
                   temperature, limit);
    return found;
}

heat heat_by_page(unsigned drive, const exceptions &answer)
{
    drive_parms &params = drive_params[drive];
    const exceptions_page &page = answer.page;
    if (answer.has(page.temperature))
        params.current_temp = page.temperature;
    if (answer.has(page.highest_temperature)) {
        params.threshold_temp = page.temperature_limit;
        params.max_temp = page.highest_temperature;
    }

    const u8 limit = answer.has(page.temperature_limit) ? page.temperature_limit : 0;
    if ((page.asc == ASC_WARNING && page.ascq == ASCQ_TEMPERATURE_EXCEEDED) ||
        (page.asc == ASC_FAILURE_PREDICTED && limit != 0 && page.temperature > limit))
        return report_heat(drive, heat::too_hot, page.temperature, limit);
    if (answer.has(page.highest_temperature) && limit != 0 && page.highest_temperature > limit)
        return report_heat(drive, heat::once_too_hot, page.highest_temperature, limit);
    return heat::normal;
}

heat heat_by_sct(const drive_commands &commands)
{
    const unsigned drive = commands.drive;
    drive_parms &params = drive_params[drive];
    if (!is_sata(drive) || !params.support_flags.has(SUPPORTS_SCT) || status_failed(commands.read_sct_status()))
        return heat::normal;

    const sct_status &status = commands.as<sct_status>();
    params.current_temp = status.temperature < 0 ? TEMPERATURE_UNKNOWN : static_cast<u8>(status.temperature);
    params.max_temp = status.highest_temperature < 0 ? 0 : static_cast<u8>(status.highest_temperature);
    const u8 limit = params.threshold_temp =
        params.form_factor == FORM_FACTOR_M2 ? M2_TEMPERATURE_LIMIT : SATA_TEMPERATURE_LIMIT;

    if (status.temperature > limit)
        return report_heat(drive, heat::too_hot, params.current_temp, limit);
    if (status.temperature >= 0 && status.highest_temperature > limit)
        return report_heat(drive, heat::once_too_hot, params.max_temp, limit);
    return heat::normal;
}

// ---- Wear

bool read_workload(const drive_commands &commands)
{
    const workload_page &page = commands.as<workload_page>();
    const bool answered =
        is_sata(commands.drive)
            ? !status_failed(commands.read_ata_log(ATA_LOG_WORKLOAD, 0)) && page.header.first == ATA_LOG_WORKLOAD
            : commands.fetch_log(LOG_PAGE_WORKLOAD, WORKLOAD_PAGE_BYTES) >= sizeof(page);
    return answered && page.parameter.code == 0;
}

// One event at each check, the gravest first, and each of them once.
void warn_of_wear(unsigned drive, u32 hours, u32 used)
{
    shared_flags<gas_gauge_flags> &logged = drive_params[drive].ssd_gas_gauge_flags;
    const auto warn = [&](gas_gauge_flags mark, u32 left, bool in_percent) {
        logged |= mark;
        _log_event(EVENT_DRIVE_WEAR_THRESHOLD, drive, left, in_percent, drive_bay_word(drive));
    };

    if (used >= WORN_OUT * 98 / 100 && !logged.has(GAS_GAUGE_LOGGED_98_PERCENT))
        warn(GAS_GAUGE_LOGGED_98_PERCENT | GAS_GAUGE_LOGGED_95_PERCENT, 2, true);
    else if (used >= WORN_OUT * 95 / 100 && !logged.has(GAS_GAUGE_LOGGED_95_PERCENT))
        warn(GAS_GAUGE_LOGGED_95_PERCENT, 5, true);
    else if (hours >= HOURS_BEFORE_ESTIMATE && used != 0 && hours * WORN_OUT / used <= hours + WARNING_HOURS &&
             !logged.has(GAS_GAUGE_LOGGED_WEEKS_LEFT))
        warn(GAS_GAUGE_LOGGED_WEEKS_LEFT, WARNING_DAYS, false);
}

}  // namespace

void set_gas_gauge_timer(u32 minutes)
{
    ssd_usage_check_time = minutes * TICKS_PER_MINUTE;
    UART_Print(0, "SSD usage check time: %u minutes%s\n", minutes,
               minutes == DEFAULT_WEAR_CHECK_MINUTES ? " (Default)" : "");
}

void check_for_drive_overheated(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    if (!params.drive_present && !is_drive_sanitizing(drive))
        return;
    if (!is_sata(drive) && !params.supported_log_page_flags.has(HAS_LOG_INFORMATIONAL_EXCEPTIONS))
        return;

    ask(drive, [&](const drive_commands &commands) {
        params.last_overheated_check_time = OS_time_get();
        const exceptions answer = read_exceptions(commands);
        judge_prediction(commands, answer.page);
        take_hours(drive, answer);

        const heat by_page = heat_by_page(drive, answer);
        const heat found = std::max(by_page, heat_by_sct(commands));
        params.overheated = found == heat::too_hot;
        params.previously_overheated = found != heat::normal;
    });
}

void check_drive_workload_page(unsigned drive)
{
    drive_parms &params = drive_params[drive];
    if (!params.drive_present)
        return;

    ask(drive, [&](const drive_commands &commands) {
        if (!read_workload(commands))
            return;
        const workload_page &page = commands.as<workload_page>();
        const bool known = page.estimate != WORKLOAD_NO_ESTIMATE;
        params.power_on_hours = page.power_on_hours.get();
        params.ssd_percentage_used = known ? page.used.get() : static_cast<u16>(page.used | WEAR_UNKNOWN);
        if (!known)
            params.ssd_gas_gauge_flags |= GAS_GAUGE_NO_DATA;
        if (!(params.ssd_gas_gauge_flags & (GAS_GAUGE_WORN_OUT | GAS_GAUGE_NO_DATA)) && is_device_discovery_complete())
            warn_of_wear(drive, page.power_on_hours, page.used);
    });
}

void check_sata_drive_power_on_hours(unsigned drive)
{
    if (!drive_params[drive].drive_present)
        return;
    ask(drive, [&](const drive_commands &commands) {
        if (const auto hours = read_attribute(commands, fill_ata_smart_read_data, SMART_POWER_ON_HOURS))
            drive_params[drive].power_on_hours = hours->raw.get();
    });
}

void check_initial_drive_power_on_hours(unsigned drive)
{
    if (is_sata(drive))
        check_sata_drive_power_on_hours(drive);
    else if (drive_params[drive].drive_present)
        ask(drive, [&](const drive_commands &commands) { take_hours(drive, read_exceptions(commands)); });
}

}  // namespace tarvo
