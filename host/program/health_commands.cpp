// What `detail` and `devices` say of a disk's health, and `events`.
#include <cstring>

#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/event_fields.h"
#include "host/drive_firmware.h"
#include "host/health.h"
#include "host/program/commands.h"
#include "host/program/detail.h"
#include "host/program/wording.h"

namespace tarvo::host {
namespace {

constexpr u8 NO_TEMPERATURE = 0xFF;
constexpr u16 NO_WEAR_ESTIMATE = 0x8000;

identify_physical_drive_reply identity_of(unsigned drive)
{
    const reply answer = bmic_read(BMIC_ID_PHYS_DRIVE, sizeof(identify_physical_drive_reply), {.drive = u16(drive)});
    require(answer);
    return answer.as<identify_physical_drive_reply>();
}

bool predicts_failure(unsigned drive, const identify_physical_drive_reply &identity)
{
    return (identity.more_flags & IDP_SMART_ERRORS_EVER) ||
           (!disks_are_being_flashed() && disk_predicts_failure(drive));
}

std::string temperature_text(const identify_physical_drive_reply &identity)
{
    const auto degrees = [](u8 value) { return std::to_string(value) + " C"; };
    if (identity.temperature_threshold == 0)
        return "not read yet: the controller asks every three minutes";
    if (identity.temperature_current == NO_TEMPERATURE)
        return "the disk doesn't tell";
    return degrees(identity.temperature_current) + (identity.even_more_flags & IDP_OVERHEATED ? ", too hot" : "") +
           " (highest " + degrees(identity.temperature_max) + ", limit " + degrees(identity.temperature_threshold) +
           ")";
}

std::string wear_text(const identify_physical_drive_reply &identity)
{
    if (identity.extra_flags & IDP_WORN_OUT)
        return "worn out";
    if (identity.ssd_percentage_used & NO_WEAR_ESTIMATE)
        return "the disk doesn't tell";
    return std::to_string(identity.ssd_percentage_used / 100) + "% of its life used";
}

std::string errors_text(const monitor_reply &life)
{
    const std::pair<u64, const char *> counts[] = {
        {life.rd_errs_hard, "failed reads"},
        {life.wr_errs_hard, "failed writes"},
        {life.rd_errs_retry_rec + life.rd_errs_ecc_rec + life.wr_errs_rec, "recovered"},
        {life.timeouts, "timed out"},
        {life.bus_faults, "on the link"},
        {u64{life.hardware_errors} + life.media_failures + life.not_ready_failures, "of the disk itself"},
    };
    std::string text;
    for (const auto &[count, kind] : counts)
        text += count ? (text.empty() ? "" : ", ") + std::to_string(count) + " " + kind : "";
    return text.empty() ? "none" : text;
}

bool serves(const volume_info &volume, unsigned drive)
{
    return has(volume.members, drive) || has(volume.active_spares, drive);
}

// What the volume would lose with the disk is nowhere else.
bool depends_on(const volume_info &volume, unsigned drive)
{
    return serves(volume, drive) && !has(volume.drives_to_rebuild, drive) &&
           (volume.level == raid_level::raid0 || volume.state != VOL_OK);
}

void advise_on_replacement(device_report &report, unsigned drive)
{
    const std::vector<volume_info> volumes = list_volumes();
    if (std::ranges::none_of(volumes, [=](const volume_info &it) { return serves(it, drive); }))
        return report.advise("It should not be used: 'pull " + drive_name(drive) + "', and plug in another disk.");

    std::string dependents;
    for (const volume_info &volume : volumes)
        if (depends_on(volume, drive))
            dependents += (dependents.empty() ? "" : ",") + volume_name(volume.unit);
    if (!dependents.empty())
        return report.advise("Copy the data of " + dependents +
                             " off before you replace it: without this disk, the data may be lost.");

    // The rebuild reads all that the other disks have of the volumes, and is the first to find what they can't read.
    report.advise("Replace it while its volumes are still redundant: 'pull " + drive_name(drive) +
                  "', and plug in another disk.");
    report.advise(
        "Keep the old one until all is rebuilt and 'detail VOLUME' tells of no unreadable blocks: it may have them.");
}

// The controller has the clock that the program gives it at every start, in UTC.
std::string time_text(const event_notify_record &event)
{
    constexpr u32 MINUTE = 60, HOUR = 60 * MINUTE;
    const u32 date = event.rtc_ymd, time = event.rtc_hms;
    char text[40] = "during a start         ";
    if (date == 0)
        return text;
    snprintf(text, sizeof(text), "%04u-%02u-%02u %02u:%02u:%02u UTC", date >> 16, date >> 8 & 0xFF, date & 0xFF,
             time / HOUR, time % HOUR / MINUTE, time % MINUTE);
    return text;
}

const fatal_error_fields &failed_command(const event_notify_record &event)
{
    return *reinterpret_cast<const fatal_error_fields *>(event.fields);
}

// A read that fails is tried again in parts, down to the blocks that are at fault, and each part that fails is logged.
bool is_narrowed_down(const event_notify_record &event, std::span<const event_notify_record> later)
{
    const fatal_error_fields &whole = failed_command(event);
    return event.id() == EVENT_FATAL_DRIVE_ERROR && std::ranges::any_of(later, [&](const event_notify_record &it) {
               const fatal_error_fields &part = failed_command(it);
               return it.id() == event.id() && part.opcode == whole.opcode && part.unit == whole.unit &&
                      part.block_count < whole.block_count && part.block >= whole.block &&
                      part.block + part.block_count <= whole.block + whole.block_count;
           });
}

std::string failed_command_text(const fatal_error_fields &command)
{
    const u64 first = command.block, count = command.block_count;
    return volume_name(command.unit) + " block " + std::to_string(first) +
           (count > 1 ? " to " + std::to_string(first + count - 1) : "") + ", " + drive_name(command.drive);
}

// The controller's text names a disk by its bay, a volume by its bare number and a reason by its code.
std::string device_text(const event_notify_record &event)
{
    const u16 index = load_le16(event.fields);
    if (event.id() == EVENT_FATAL_DRIVE_ERROR)
        return " (" + failed_command_text(failed_command(event)) + ")";
    if (event.event_class == EVENT_CLASS_VOLUME)
        return " (" + volume_name(index) + ")";
    if (event.id() == EVENT_DRIVE_FAILED)
        return " (" + drive_name(index) + ": " +
               failure_text(failure_reason{reinterpret_cast<const drive_state_fields *>(event.fields)->reason}) + ")";
    const bool names_drive = event.event_class == EVENT_CLASS_DRIVE && event.id() != EVENT_DRIVE_FIRMWARE_TOO_OLD;
    return names_drive || event.id() == EVENT_DRIVE_INSERTED || event.id() == EVENT_DRIVE_REMOVED
               ? " (" + drive_name(index) + ")"
               : "";
}

}  // namespace

void describe_health(device_report &report, unsigned drive)
{
    if (!identify_drive(drive))
        return;
    const identify_physical_drive_reply identity = identity_of(drive);
    const bool failing = predicts_failure(drive, identity);

    report.add("temperature", temperature_text(identity));
    report.add("hours", std::to_string(identity.power_on_hours));
    if (identity.extra_flags & IDP_HAS_WEAR_GAUGE)
        report.add("wear", wear_text(identity));
    report.add("prediction", failing ? "it expects to fail" : "no failure expected");
    if (const std::optional<monitor_reply> life = drive_counters(drive))
        report.add("errors", errors_text(*life));
    if (failing)
        advise_on_replacement(report, drive);
}

std::string health_remark(unsigned drive)
{
    return predicts_failure(drive, identity_of(drive)) ? "failing" : "";
}

void events_command(call &it)
{
    it.arguments.expect_end();
    const std::vector<event_notify_record> events = kept_events();
    for (size_t i = 0; i < events.size(); i++) {
        const event_notify_record &event = events[i];
        if (!is_narrowed_down(event, std::span(events).subspan(i + 1)))
            it.answer += time_text(event) + "  " + std::string(event.text, strnlen(event.text, sizeof(event.text))) +
                         device_text(event) + "\n";
    }
}

}  // namespace tarvo::host
