// `detail`: all about one device, and what to do about a state that needs a person.
#include "host/program/detail.h"

#include <sstream>

#include "firmware/base/bit_set.h"
#include "host/expansion.h"
#include "host/program/advice.h"
#include "host/program/cache_report.h"
#include "host/program/commands.h"
#include "host/program/wording.h"
#include "host/repair.h"

namespace tarvo::host {
namespace {

std::string labelled(const std::string &label, const std::string &text)
{
    constexpr size_t TEXT_COLUMN = 14;
    return label + std::string(TEXT_COLUMN - std::min(label.size(), TEXT_COLUMN - 1), ' ') + text + "\n";
}

std::string blocks_text(u64 blocks)
{
    return std::to_string(blocks) + " blocks, " + size_text(blocks);
}

// ---- The controller.

void describe_controller(device_report &report)
{
    const controller_info controller = identify_controller();
    report.add("firmware", controller.firmware_revision);
    report.add("volumes", std::to_string(controller.volume_count));
    report.add("disks", std::to_string(controller.drives.size()) + " in service");

    const std::pair<const char *, std::string> notes[] = {{"found", import_note()}, {"cache", cache_note()}};
    for (const auto &[label, text] : notes) {
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line);)
            report.add(label, line);
    }
}

// ---- A volume.

void describe_layout(device_report &report, const volume_info &volume)
{
    const std::string progress = progress_remark(volume);
    report.add("state", volume.state_name() + (progress.empty() ? "" : " " + progress));
    report.add("level", level_name(volume.level));
    report.add("size", blocks_text(volume.blocks));
    report.add("strip", std::to_string(volume.strip_blocks * BLOCK_BYTES / KiB) + " KiB");
}

std::string member_state(installation &machine, const volume_info &volume, const unit_status_reply &status,
                         unsigned drive)
{
    const bool failed = has(volume.failed_drives, drive), stale = has(volume.drives_to_rebuild, drive);
    if (has(wrong_members(volume), drive))
        return "wrong: its disk doesn't belong with the others";
    if (failed && !machine.has_disk_in(drive))
        return "missing";
    if (failed) {
        const std::string state = disk_state(drive, {volume});
        if (state == "foreign" && is_back(drive, volume))
            return "back, but left alone";
        return state == "settling" || state == "foreign" ? state : state + ": " + reason_of_failure(machine, drive);
    }
    if (stale)
        return "stale: to be rebuilt";
    return volume.state == VOL_FAILED && (status.replaced_marked_ok_map & drive_bit(drive)) ? "back, not accepted"
                                                                                            : "OK";
}

// Of a spare that does nothing for this volume: it may be doing so for another.
std::string idle_spare_state(unsigned drive)
{
    for (const volume_info &volume : list_volumes())
        if (has(volume.active_spares, drive))
            return "in use by " + volume_name(volume.unit);
    return "ready";
}

std::string failing_remark(unsigned drive)
{
    return identify_drive(drive) && !health_remark(drive).empty()
               ? "; it expects to fail: see 'detail " + drive_name(drive) + "'"
               : "";
}

void describe_members(device_report &report, const volume_info &volume)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    for (const unsigned drive : volume.members) {
        const std::vector<unsigned> mirrors = mirrors_of(drive, volume);
        report.add("member", drive_name(drive) + " " + member_state(report.machine, volume, status, drive) +
                                 (mirrors.empty() ? "" : ", mirrored by " + drive_list(mirrors)) +
                                 failing_remark(drive));
    }

    for (const unsigned drive : volume.spares) {
        const bool active = status.active_spare_map & drive_bit(drive);
        const bool idle = !active && !has(volume.failed_drives, drive);
        report.add("spare", drive_name(drive) + " " +
                                (idle ? idle_spare_state(drive) : member_state(report.machine, volume, status, drive)) +
                                (active ? ", in place of " + drive_name(status.spare_replaces[drive]) : "") +
                                failing_remark(drive));
    }
    if (volume.spares.empty() && volume.level != raid_level::raid0)
        report.add("spare", "none");
}

std::string scan_progress(const volume_info &volume, const surface_status_reply &scan)
{
    const u16 status = scan.status[volume.unit];
    if (status & SURFACE_STATUS_WAITS_FOR_WRITE)
        return "not checked: that begins with the next write";
    if (!(status & SURFACE_INIT_COMPLETE.bits))
        return std::to_string(scan.percent_initialised[volume.unit]) + "% through the first pass, which builds it";

    const u32 passes = scan.pass_count[volume.unit];
    std::string text = passes == 0   ? "never checked to the end"
                       : passes == 1 ? "checked once"
                                     : "checked " + std::to_string(passes) + " times";
    if (status & SURFACE_STATUS_SCANNING) {
        const u64 position = std::clamp<u64>(scan.current_block[volume.members.front()], volume.offset,
                                             volume.offset + volume.blocks_per_drive);
        text += "; " + std::to_string((position - volume.offset) * 100 / volume.blocks_per_drive) + "% through a pass";
    }
    return text;
}

void describe_scan(device_report &report, const volume_info &volume)
{
    if (volume.level == raid_level::raid0)
        return;
    const surface_status_reply scan = sense_surface();
    const u16 status = scan.status[volume.unit];
    const u32 repaired = scan.volume_inconsistencies_repaired[volume.unit];

    report.add(status & SURFACE_STATUS_PARITY ? "parity" : "mirror", scan_progress(volume, scan));
    if (status & SURFACE_INCONSISTENT.bits) {
        report.add("differences", "found");
        report.advise("The disks disagree, and the controller can't tell which is right: check the data, and write "
                      "again what is wrong.");
    } else {
        report.add("differences", repaired ? std::to_string(repaired) + " found and mended" : "none found");
    }
    if (status & SURFACE_UNREADABLE_BLOCKS.bits) {
        const std::string older = advice_on_older_copies(report.machine, volume);
        report.advise("There are unreadable blocks: a check has met some that no disk could supply. 'read' the whole " +
                      std::string("volume: it names those that still can't be read. ") + older +
                      "Write them again from " + (older.empty() ? "" : "there, or from ") + "a backup.");
    }
}

// ---- A disk.

void describe_disk(device_report &report, unsigned drive)
{
    const std::vector<volume_info> volumes = list_volumes();
    const std::optional<drive_info> served = identify_drive(drive);
    const machine::disk &disk = report.machine.disk_in(drive);

    report.add("state", disk_state(drive, volumes));
    report.add("image", report.machine.image_in(drive));
    report.add("size", blocks_text(disk.blocks()));
    report.add("serial number", disk.serial_number());
    if (served)
        report.add("model", served->model + ", firmware " + served->firmware_revision);
    for (const volume_info &volume : volumes) {
        if (const char *role = role_in(drive, {volume}))
            report.add("volume", volume_name(volume.unit) + " " + role);
    }
}

void describe_trouble(device_report &report, unsigned drive)
{
    const std::vector<volume_info> volumes = list_volumes();
    const std::string state = disk_state(drive, volumes);
    const bool is_broken = state == "failed" || state == "refused";
    if (is_broken) {
        if (const std::string reason = report.machine.disk_in(drive).image().write_error(); !reason.empty())
            report.add("image error", reason);
        report.add("why", reason_of_failure(report.machine, drive));
    }

    const auto failed = std::ranges::find_if(volumes, [&](const volume_info &it) {
        return it.state == VOL_FAILED && has(it.failed_drives, drive) && (state == "failed" || is_back(drive, it));
    });
    if (failed != volumes.end()) {
        report.advise(volume_name(failed->unit) + " is FAILED: first see 'detail " + volume_name(failed->unit) + "'.");
    } else if (is_broken) {
        const std::string pull = "'pull " + drive_name(drive) + "'";
        report.advise(lacks_room(report.machine, drive)
                          ? advice_on_full_image(drive)
                          : pull + ", and plug in another disk, or a mended copy of this one.");
    } else if (state == "foreign" && unit_that_stops_the_others()) {
        report.advise(advice_on_unavailable_volume());
    } else if (state == "foreign") {
        report.advise("It holds a configuration that the controller has not taken. 'unload', put all disks of its "
                      "volumes into bays that no other volume needs, and 'load'. If they aren't at hand, end the "
                      "program: '--dir NEW --disk " +
                      report.machine.image_in(drive) + "' starts it with this disk alone. Or give it up: " +
                      (role_in(drive, volumes) ? "pull it, and plug it in again with 'force'."
                                               : std::string("'create ... force'.")));
    }
}

// ---- The sections, in the order in which they are shown.

const controller_section CONTROLLER_SECTIONS[] = {
    describe_controller,
};

const volume_section VOLUME_SECTIONS[] = {
    describe_layout,
    describe_members,
    describe_scan,
    advise_on_state,
};

const drive_section DRIVE_SECTIONS[] = {
    describe_disk, describe_place, describe_health, describe_erase, describe_new_firmware, describe_trouble,
};

}  // namespace

std::string reason_of_failure(installation &machine, unsigned drive)
{
    return lacks_room(machine, drive) ? "there was no room for its image" : failure_text(last_failure_of(drive));
}

void device_report::add(const std::string &label, const std::string &text)
{
    facts_ += labelled(label, text);
}

void device_report::advise(const std::string &text)
{
    advice_ += labelled("to do", text);
}

void detail_command(call &it)
{
    const std::string device = it.arguments.take("DEVICE");
    it.arguments.expect_end();

    device_report report(it.machine);
    if (device == "controller") {
        for (const controller_section section : CONTROLLER_SECTIONS)
            section(report);
    } else if (device.starts_with('U') || device.starts_with('u')) {
        const volume_info volume = existing_volume(parse_volume(device));
        for (const volume_section section : VOLUME_SECTIONS)
            section(report, volume);
    } else {
        const unsigned drive = parse_drive(device);
        for (const drive_section section : DRIVE_SECTIONS)
            section(report, drive);
    }
    it.answer = report.text();
}

}  // namespace tarvo::host
