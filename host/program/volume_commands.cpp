// The commands for volumes and drives: devices, create, delete, wait, pull, plug and damage.
#include "firmware/base/limits.h"
#include "host/console.h"
#include "host/management.h"
#include "host/program/commands.h"
#include "host/program/terminal.h"
#include "platform/wait.h"

namespace tarvo::host {
namespace {

constexpr u64 DEFAULT_WAIT_SECONDS = 600;
constexpr u64 HOT_PLUG_SECONDS = 60;
constexpr u64 TAKE_BACK_SECONDS = 3;
constexpr unsigned POLL_MS = 20;

using table_row = std::array<std::string, 7>;

bool has(const std::vector<unsigned> &drives, unsigned drive)
{
    return std::ranges::find(drives, drive) != drives.end();
}

std::string drive_list(const std::vector<unsigned> &drives)
{
    std::string text;
    for (const unsigned drive : drives)
        text += (text.empty() ? "" : ",") + drive_name(drive);
    return text;
}

std::string size_text(u64 blocks)
{
    const char *const units[] = {"KiB", "MiB", "GiB", "TiB"};
    double size = double(blocks) * BLOCK_BYTES / KiB;
    size_t unit = 0;
    for (; size >= 1024 && unit + 1 < count_of(units); unit++)
        size /= 1024;

    char text[32];
    snprintf(text, sizeof(text), "%.1f%s", size, units[unit]);
    return text;
}

std::string rebuild_progress(const volume_info &volume)
{
    return volume.rebuild_percent ? " rebuilt=" + std::to_string(*volume.rebuild_percent) + "%" : "";
}

table_row row_of(const volume_info &volume)
{
    std::string details = drive_list(volume.members);
    if (!volume.spares.empty())
        details += " spare=" + drive_list(volume.spares);
    if (!volume.failed_drives.empty())
        details += " failed=" + drive_list(volume.failed_drives);
    return {volume_name(volume.unit),          "volume",
            std::to_string(volume.blocks),     size_text(volume.blocks),
            level_name(volume.level),          volume.state_name(),
            details + rebuild_progress(volume)};
}

const char *role_of(unsigned drive, const std::vector<volume_info> &volumes)
{
    const std::pair<std::vector<unsigned> volume_info::*, const char *> roles[] = {
        {&volume_info::failed_drives, "failed"}, {&volume_info::drives_to_rebuild, "stale"},
        {&volume_info::members, "member"},       {&volume_info::active_spares, "active-spare"},
        {&volume_info::spares, "spare"},
    };
    for (const auto &[list, role] : roles) {
        if (std::ranges::any_of(volumes, [&, list = list](const volume_info &it) { return has(it.*list, drive); }))
            return role;
    }
    return "free";
}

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

volume_info existing_volume(unsigned unit)
{
    if (const std::optional<volume_info> volume = find_volume(unit))
        return *volume;
    throw user_error("there is no volume " + volume_name(unit));
}

void apply_setting(volume_request &request, const std::string &name, const std::string &value)
{
    constexpr u64 LARGEST_STRIP_KIB = 16 * KiB;

    if (name == "spare")
        return request.spares.push_back(parse_drive(value));
    if (name != "strip" && name != "blocks")
        throw user_error("unknown setting '" + name + "': there are strip, blocks and spare");

    const u64 number = parse_number(value, name);
    if (number == 0 || (name == "strip" && number > LARGEST_STRIP_KIB))
        throw user_error(name + "=" + value + " is impossible");
    if (name == "strip")
        request.strip_blocks = number * KiB / BLOCK_BYTES;
    else
        request.blocks = number;
}

// The controller's answer only says that it refuses. The reason is the last thing it has said of the command in the
// log.
unsigned create_or_explain(const volume_request &request)
{
    constexpr std::string_view REMARK = "set_cfg: ";

    const log_listener listener;
    try {
        return create_volume(request);
    } catch (const configuration_refused &) {
        const std::string log = listener.heard();
        const size_t remark = log.rfind(REMARK);
        if (remark == log.npos)
            throw;
        const std::string rest = log.substr(remark + REMARK.size());
        throw user_error("the controller refused the volume: " + rest.substr(0, rest.find('\n')));
    }
}

// Polls until `pending` has nothing more to tell. When the time is up first, the outcome is what it told last.
outcome await(u64 seconds, const std::function<std::string()> &pending)
{
    const u64 start = clock_ns();
    progress_line progress;
    for (std::string state; !(state = pending()).empty(); msleep(POLL_MS)) {
        if ((clock_ns() - start) / NS_PER_SECOND >= seconds)
            return {"after " + std::to_string(seconds) + " s " + state};
        require(progress.show(state));
    }
    return {};
}

bool is_listed(unsigned drive)
{
    return has(identify_controller().drives, drive);
}

// Whether a volume that can still be served counts the drive among its failed ones, or doesn't, against `expected`.
bool some_volume_lags(unsigned drive, bool expected_failed)
{
    return std::ranges::any_of(list_volumes(), [=](const volume_info &it) {
        return it.state != VOL_FAILED && has(it.members, drive) && has(it.failed_drives, drive) != expected_failed;
    });
}

}  // namespace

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
    for (const drive_info &drive : list_drives())
        rows.push_back({drive_name(drive.index), "disk", std::to_string(drive.blocks), size_text(drive.blocks), "-",
                        role_of(drive.index, volumes), drive.model + " " + drive.serial_number});
    it.answer = format_table(rows);
}

void create_command(call &it)
{
    const std::string level = it.arguments.take("LEVEL");
    if (!parse_level(level))
        throw user_error("LEVEL is 0, 1, 1-3 or 5, not '" + level + "'");

    volume_request request{.level = *parse_level(level)};
    while (!it.arguments.empty()) {
        const std::string word = it.arguments.take("DRIVE");
        if (const size_t equals = word.find('='); equals != word.npos)
            apply_setting(request, word.substr(0, equals), word.substr(equals + 1));
        else
            request.drives.push_back(parse_drive(word));
    }
    if (request.drives.empty())
        throw user_error("DRIVE is missing");

    const unsigned unit = create_or_explain(request);
    it.answer = volume_name(unit) + "\n";
    if (!is_scsi_device(unit))
        throw user_error("the volume exists, but the driver has not made it a SCSI device");
}

void delete_command(call &it)
{
    const unsigned unit = it.arguments.take_volume();
    it.arguments.expect_end();
    delete_volume(existing_volume(unit).unit);
}

void wait_command(call &it)
{
    const unsigned unit = it.arguments.take_volume();
    const std::string state_name = it.arguments.take("STATE");
    const u64 seconds = it.arguments.empty() ? DEFAULT_WAIT_SECONDS : it.arguments.take_number("SECONDS");
    it.arguments.expect_end();
    const std::optional<volume_state_code> state = parse_volume_state(state_name);
    if (!state)
        throw user_error("'" + state_name + "' is not a state such as OK, DEGRADED, REBUILDING or FAILED");

    require(await(seconds, [&] {
        const volume_info volume = existing_volume(unit);
        return volume.state == *state ? ""
                                      : volume_name(unit) + " is " + volume.state_name() + rebuild_progress(volume);
    }));
}

void pull_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    it.arguments.expect_end();
    it.machine.pull(drive);
    if (module_loaded())
        require(await(HOT_PLUG_SECONDS, [=] {
            return is_listed(drive) || some_volume_lags(drive, true) ? "the controller has yet to miss the disk" : "";
        }));
}

void plug_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    const std::string path = it.arguments.empty() ? "" : it.arguments.take("FILE");
    it.arguments.expect_end();
    it.machine.plug(drive, path);
    if (!module_loaded())
        return;
    require(await(HOT_PLUG_SECONDS, [=] { return is_listed(drive) ? "" : "the controller has yet to find the disk"; }));

    // Its volumes take it back a moment later. One that they can't use stays failed, and is plugged in all the same.
    std::ignore = await(TAKE_BACK_SECONDS,
                        [=] { return some_volume_lags(drive, false) ? "its volumes have yet to take the disk" : ""; });
}

void damage_command(call &it)
{
    machine::disk &disk = it.machine.disk_in(it.arguments.take_drive());
    const u64 block = it.arguments.take_number("BLOCK");
    const u64 count = it.arguments.empty() ? 1 : it.arguments.take_number("COUNT");
    it.arguments.expect_end();
    if (count == 0 || block >= disk.blocks() || count > disk.blocks() - block)
        throw user_error("out of range: the disk has " + std::to_string(disk.blocks()) + " blocks");
    disk.damage(block, count);
}

}  // namespace tarvo::host
