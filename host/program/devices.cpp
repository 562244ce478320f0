// `devices`: one row for each thing that the controller has, and below the table what doesn't fit into a row.
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/protocol/bmic/import_reports.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "host/erase.h"
#include "host/program/cache_report.h"
#include "host/program/commands.h"
#include "host/program/detail.h"
#include "host/program/wording.h"
#include "host/repair.h"

namespace tarvo::host {
namespace {

using table_row = std::array<std::string, 7>;

std::string format_table(const std::vector<table_row> &rows)
{
    std::array<size_t, std::tuple_size_v<table_row>> widths{};
    for (const table_row &row : rows) {
        for (size_t column = 0; column < row.size(); column++)
            widths[column] = std::max(widths[column], row[column].size());
    }

    std::string text;
    for (const table_row &row : rows) {
        for (size_t column = 0; column + 1 < row.size(); column++)
            text += row[column] + std::string(widths[column] - row[column].size() + 2, ' ');
        text += row.back() + "\n";
    }
    return text;
}

std::string spare_remark(const volume_info &volume)
{
    return volume.spares.empty() ? "" : "spare=" + drive_list(volume.spares);
}

std::string failed_remark(const volume_info &volume)
{
    return volume.failed_drives.empty() ? "" : "failed=" + drive_list(volume.failed_drives);
}

std::string attention_note()
{
    std::string text;
    for (const volume_info &volume : list_volumes()) {
        if (is_down(volume))
            text += volume_name(volume.unit) + " serves no data: 'detail " + volume_name(volume.unit) +
                    "' says what to do.\n";
    }
    return text;
}

// ---- The sections.

const std::vector<volume_remark> VOLUME_REMARKS = {
    spare_remark,
    failed_remark,
    progress_remark,
};

const std::vector<drive_remark> DRIVE_REMARKS = {
    health_remark,
    erase_remark,
};

const std::vector<table_note> NOTES = {
    cache_note,
    import_note,
    attention_note,
};

// ---- The rows.

template <typename Remark, typename Subject>
std::string with_remarks(std::string text, const std::vector<Remark> &remarks, const Subject &subject)
{
    for (const Remark remark : remarks) {
        if (const std::string words = remark(subject); !words.empty())
            text += " " + words;
    }
    return text;
}

table_row row_of(const volume_info &volume)
{
    return {volume_name(volume.unit),
            "volume",
            std::to_string(volume.blocks),
            size_text(volume.blocks),
            level_name(volume.level),
            volume.state_name(),
            with_remarks(drive_list(volume.members), VOLUME_REMARKS, volume)};
}

table_row disk_row(unsigned drive, u64 blocks, const std::string &state, const std::string &identity)
{
    return {drive_name(drive), "disk", std::to_string(blocks), size_text(blocks), "-", state, identity};
}

// The controller says little of a disk that it doesn't serve, so that one is described from its bay.
void add_disk_row(std::vector<table_row> &rows, installation &machine, unsigned drive,
                  const std::vector<volume_info> &volumes)
{
    if (const std::optional<drive_info> served = identify_drive(drive)) {
        rows.push_back(disk_row(drive, served->blocks, disk_state(drive, volumes),
                                with_remarks(served->model + " " + served->serial_number, DRIVE_REMARKS, drive)));
    } else if (machine.has_disk_in(drive)) {
        const machine::disk &disk = machine.disk_in(drive);
        const std::string state = disk_state(drive, volumes);
        const std::string why = state == "settling" ? "" : ": " + reason_of_failure(machine, drive);
        rows.push_back(disk_row(drive, disk.blocks(), state, disk.serial_number() + why));
    }
}

}  // namespace

std::string progress_remark(const volume_info &volume)
{
    if (volume.expand_percent)
        return "moved=" + std::to_string(*volume.expand_percent) + "%";
    if (volume.state == VOL_NEEDS_EXPAND) {
        for (const unsigned drive : identify_controller().drives) {
            if (sense_erase(drive).is_under_way())
                return "until " + drive_name(drive) + " is erased";
        }
    }
    return volume.rebuild_percent ? "rebuilt=" + std::to_string(*volume.rebuild_percent) + "%" : "";
}

std::string import_note()
{
    const reply answer = bmic_read(BMIC_ID_CTLR, sizeof(identify_controller_reply));
    require(answer);
    const auto identity = answer.as<identify_controller_reply>();
    const u32 first = identity.swapped_cables, more = identity.more_swapped_cables;
    const u32 yet_more = identity.yet_more_swapped_cables;

    const std::pair<u32, const char *> reports[] = {
        {first & IMPORT_INVALID_CABLING, "The cabling is invalid, and the controller uses no disk."},
        {first & IMPORT_CONFIG_REJECTED, "The controller rejected the configuration that it found on the disks."},
        {first & IMPORT_BAD_DRIVE_INDEX, "A configuration names a drive that this controller can't have."},
        {first & IMPORT_UNSUPPORTED_RECORD,
         "A configuration is too new, or has volumes that this controller can't serve."},
        {first & IMPORT_TOO_MANY_VOLUMES,
         "Some volumes on the disks were left out: the controller has no room for more."},
        {more & IMPORT_SPARE_UNRESOLVED, "A spare has moved to where its volume can't use it."},
        {more & IDC_DEVICE_DROPPED, "A device was left out: the controller has no room for more."},
        {more & (IDC_DUAL_DOMAIN_REFUSED | IDC_TOO_MANY_PATHS), "A device has more paths than the controller takes."},
        {yet_more & IMPORT_RECORD_HAS_TOO_MANY_UNITS, "A configuration has more volumes than the controller takes."},
        {yet_more & IMPORT_RECORD_HAS_TOO_MANY_DRIVES, "A configuration has more drives than the controller takes."},
        {yet_more & IMPORT_OUT_OF_MEMORY, "The controller had no memory for loading the configuration."},
        {yet_more & IDC_UNSUPPORTED_UNIT, "A volume has a layout that this controller can't serve."},
        {yet_more & IDC_EXPANDER_FOUND, "There is an expander, which this controller doesn't take: it uses no disk."},
        {yet_more & (IDC_MIXED_BOXES | IDC_PORT_LOOP), "The enclosures are cabled in a way that is not supported."},
    };
    std::string text;
    for (const auto &[reported, sentence] : reports)
        text += reported ? sentence + std::string("\n") : "";
    return text;
}

void devices_command(call &it)
{
    it.arguments.expect_end();
    const controller_info controller = identify_controller();
    const std::vector<volume_info> volumes = list_volumes();

    std::vector<table_row> rows = {
        {"name", "type", "blocks", "size", "level", "state", "members or model"},
        {"controller", "controller", "-", "-", "-", "OK", "firmware " + controller.firmware_revision},
    };
    for (const volume_info &volume : volumes)
        rows.push_back(row_of(volume));
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        add_disk_row(rows, it.machine, drive, volumes);

    it.answer = format_table(rows);
    for (const table_note note : NOTES)
        it.answer += note();
}

}  // namespace tarvo::host
