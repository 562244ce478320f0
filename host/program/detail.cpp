// `detail`: all about one device, and what to do about a state that needs a person.
#include "host/program/detail.h"

#include <sstream>

#include "firmware/base/bit_set.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/surface_status_reply.h"
#include "host/expansion.h"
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

// Nothing is wrong with the disk but that its image could not grow.
bool lacks_room(installation &machine, unsigned drive)
{
    return machine.has_disk_in(drive) && disk_state(drive, list_volumes()) == "failed" &&
           machine.disk_in(drive).image().found_no_room();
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
    const reply answer = bmic_read(BMIC_SENSE_SURFACE, sizeof(surface_status_reply));
    require(answer);
    const auto scan = answer.as<surface_status_reply>();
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
    if (status & SURFACE_UNREADABLE_BLOCKS.bits)
        report.advise("A check has met blocks that can be read from no disk. 'read' the whole volume: it names those "
                      "that still can't. Write them again from a backup.");
}

// Members that no spare stands in for.
std::vector<unsigned> lost_members(const volume_info &volume)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    std::vector<unsigned> lost = to_list(to_mask(volume.members) & to_mask(volume.failed_drives));
    for (const unsigned spare : volume.active_spares)
        std::erase(lost, status.spare_replaces[spare]);
    return lost;
}

// A disk that has come with a configuration of its own is left alone until a person has plugged it in.
std::vector<unsigned> disks_left_alone(std::vector<unsigned> failed_members)
{
    std::erase_if(failed_members, [](unsigned drive) { return !identify_drive(drive); });
    return failed_members;
}

// A disk of the volume is in the lost member's bay again, though the controller leaves it alone.
bool is_back(unsigned lost_member, const volume_info &volume)
{
    return identify_drive(lost_member) && carries_volume(lost_member, volume);
}

void advise_on_missing_data(device_report &report, const volume_info &volume)
{
    const std::string name = volume_name(volume.unit);
    const std::vector<unsigned> left_alone = disks_left_alone(volume.failed_drives);
    if (!left_alone.empty())
        report.advise("If the disk in " + drive_list(left_alone) + " belongs to another volume, 'unload', move it to " +
                      "a bay that none needs, and 'load'. If it is this volume's own, 'unload' and 'load'.");

    const unit_status_reply status = sense_unit_status(volume.unit);
    std::vector<unsigned> missing = members_to_bring_back(volume);
    if (missing.empty() && (sense_configuration(volume.unit).configuration_flags & CONFIG_EXPANSION_QUEUED))
        missing = to_list(to_mask(lost_members(volume)) & ~to_mask(left_alone));  // a move waits for all of them
    std::string last_resort = "the data is lost: 'delete " + name + "'.";
    const u32 others = to_mask(lost_members(volume)) & ~to_mask(missing) & ~to_mask(left_alone);
    if (others != 0 && volume.level != raid_level::raid5)  // old parity fits no new data
        last_resort = "older data may be on " + drive_list(to_list(others)) +
                      ": plug it in if it still works. Otherwise " + last_resort;
    if (status.media_exchanged)  // the controller would take the older data that is left
        last_resort = "'accept " + name + " force' serves what is there, with old or no data from " +
                      drive_list(outdated_members(volume)) + ": check it, or restore a backup.";
    else if (status.replaced_marked_ok_map != 0 || !left_alone.empty())  // the start may not have seen the latest data
        last_resort =
            "'unload' and 'load': only a start can compare what all disks hold. If that doesn't help, " + last_resort;
    if (missing.empty() && !status.media_exchanged) {
        const u32 newcomers = to_mask(volume.members) & status.rebuilding_map & ~status.outdated_map;
        if (newcomers != 0)
            last_resort = "If the disk in " + drive_list(to_list(newcomers)) +
                          " has replaced one that still works, put that back. Otherwise " + last_resort;
        last_resort[0] = toupper(last_resort[0]);
        return report.advise(last_resort);
    }

    // Those that were only absent when the controller started it takes back as if nothing had happened.
    const std::string disks = missing.empty() ? "the disks with its latest data" : drive_list(missing);
    const auto is_only_absent = [](unsigned drive) { return last_failure_of(drive) == FAIL_NONE; };
    report.advise((!missing.empty() && std::ranges::all_of(missing, is_only_absent)
                       ? "'unload', put " + disks + " back, and 'load': nothing is lost."
                       : "Put " + disks + " back (first pull what is still in the bay), then 'accept " + name + "'.") +
                  " If none can be put back, " + last_resort);
}

void advise_on_broken_move(device_report &report, const std::string &name, u8 end)
{
    if (end == EXPAND_NO_MODULE || end == EXPAND_PROGRESS_LOST)
        report.advise(
            "It was being moved, and a part of it was in the cache module. If that has been taken out or exchanged "
            "since, end the program, put its files cache-module.* back, and the move goes on. Otherwise the data is "
            "lost: 'delete " +
            name + "', and restore a backup.");
    else
        report.advise("Its move was broken off, and neither layout has all of its data: 'delete " + name +
                      "', and restore a backup.");
}

void advise_on_failed_volume(device_report &report, const volume_info &volume)
{
    const std::string name = volume_name(volume.unit);
    const unit_status_reply status = sense_unit_status(volume.unit);
    if (status.expand_failure & unit_status_reply::EXPAND_FAILED)
        return advise_on_broken_move(report, name, status.expand_failure & ~unit_status_reply::EXPAND_FAILED);
    const std::vector<unsigned> missing = members_to_bring_back(volume);
    if (!missing.empty() && std::ranges::all_of(missing, [&](unsigned it) { return lacks_room(report.machine, it); }))
        return report.advise("Make room for the image of " + drive_list(missing) + ", then 'unload' and 'load'. If " +
                             name + " is still FAILED then, 'accept " + name + "'.");
    const auto is_away = [&](unsigned drive) { return !is_back(drive, volume); };
    if (volume.level == raid_level::raid5 && std::ranges::any_of(lost_members(volume), is_away))
        report.advise("First put back all disks that left together: without one of them, a block that was being "
                      "written then may be regenerated wrongly.");
    if (!can_be_accepted(volume))
        advise_on_missing_data(report, volume);
    else if (status.cache_data_lost)
        report.advise("Writes that were only in the cache module are lost. 'accept " + name +
                      "' serves the rest: check it, or restore a backup.");
    else
        report.advise("If the disks that are back are the volume's own, 'accept " + name + "' serves what they hold.");
}

std::string advice_on_unavailable_volume()
{
    if (const std::optional<unsigned> other = unit_that_stops_the_others())
        return "It waits until " + volume_name(*other) + " is right again: see 'detail " + volume_name(*other) + "'.";
    return "Wait: another volume still has data in its place, and is being moved.";
}

std::string advice_on_full_image(unsigned drive)
{
    const std::string name = drive_name(drive);
    return "Make room for the image of " + name + ", then 'pull " + name + "' and 'plug " + name + "'.";
}

void advise_on_lost_members(device_report &report, const volume_info &volume, const std::vector<unsigned> &lost)
{
    const std::vector<unsigned> left_alone = disks_left_alone(lost);
    const auto full = std::ranges::find_if(lost, [&](unsigned drive) { return lacks_room(report.machine, drive); });
    if (full != lost.end())
        report.advise(advice_on_full_image(*full));
    else if (is_being_moved(volume))
        report.advise("Plug a working disk into " + drive_list(lost) + ": it is rebuilt when the move has ended.");
    else if (left_alone.empty())
        report.advise("Plug a working disk into " + drive_list(lost) + ", or name one with 'spare " +
                      volume_name(volume.unit) + " DRIVE': the rebuild starts by itself.");
    else
        report.advise("If nothing on the disk in " + drive_list(left_alone) +
                      " is needed any more, pull it, and plug it in again with 'force': then it is rebuilt.");
}

// Half of a mirror that was used apart may have come back in a free bay.
std::vector<unsigned> rivals_in_free_bays(const volume_info &volume)
{
    const std::vector<volume_info> volumes = list_volumes();
    std::vector<unsigned> drives = identify_controller().drives;
    std::erase_if(drives, [&](unsigned drive) { return role_in(drive, volumes) || !carries_volume(drive, volume); });
    return drives;
}

void advise_on_wrong_members(device_report &report, const volume_info &volume)
{
    const std::vector<unsigned> wrong = wrong_members(volume), rivals = rivals_in_free_bays(volume);
    const std::string disks = drive_list(wrong);
    if (!wrong.empty())
        report.advise(
            "If " + disks + " was replaced instead of the failed disk, put the old one back. If two halves " +
            "of a mirror have been used apart, pull the one that you don't want, and plug it in with 'force' " +
            "once the volume is back. If the volume had been deleted, pull " + disks +
            ", and delete it once more after the next step.");
    const u32 others = to_mask(volume.members) & ~to_mask(volume.failed_drives);
    if (wrong.empty() && !rivals.empty() && others != 0)
        report.advise("It was used apart on " + drive_list(rivals) + " and on " + drive_list(to_list(others)) +
                      ": pull the side that you don't want.");
    report.advise("'unload' and 'load': the controller looks at the disks again only when it starts.");
}

void advise_on_state(device_report &report, const volume_info &volume)
{
    if (volume.state == VOL_FAILED)
        advise_on_failed_volume(report, volume);
    else if (volume.state == VOL_WRONG_REPLACE)
        advise_on_wrong_members(report, volume);
    else if (volume.state == VOL_NOT_AVAILABLE)
        report.advise(advice_on_unavailable_volume());
    else if (const std::vector<unsigned> lost = lost_members(volume); !lost.empty())
        advise_on_lost_members(report, volume, lost);
    else if (waits_for_cache_module(volume))
        report.advise(unit_that_stops_the_others()
                          ? advice_on_unavailable_volume()
                          : "Its move waits for a cache module: bring the old one back, or start with --cache-module.");
    else if (waits_for_set_cache(volume))
        report.advise("Its move waits for the cache, which stays off until 'cache on'.");
    else if (waits_for_failed_volume(volume))
        report.advise("Its move waits until the cache module has written what it holds for a FAILED volume: bring that "
                      "back, or delete it.");
    else if (sense_unit_status(volume.unit).unit_flags.has(UNIT_REBUILD_READ_ERROR) && volume.state != VOL_OK)
        report.advise("A rebuild met blocks that no disk could supply: copy the data off, and make the volume anew.");
    else if (const u32 replaced = to_mask(volume.members) & to_mask(volume.failed_drives))
        report.advise("A spare stands in for " + drive_list(to_list(replaced)) +
                      ": plug in a working disk there, and the spare is free again.");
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

std::optional<unsigned> unit_that_stops_the_others()
{
    for (const volume_info &volume : list_volumes())
        if (volume.state == VOL_WRONG_REPLACE ||
            (sense_unit_status(volume.unit).expand_failure & unit_status_reply::EXPAND_FAILED))
            return volume.unit;
    return std::nullopt;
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
