// What a person has to do about a volume that needs one.
#include "host/program/advice.h"

#include "firmware/base/bit_set.h"
#include "host/expansion.h"
#include "host/program/outside.h"
#include "host/program/wording.h"
#include "host/program/words.h"
#include "host/repair.h"

namespace tarvo::host {
namespace {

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

// Of a FAILED volume that can't be accepted yet: where its data may be.
struct missing_data {
    std::vector<outside_disk> outside;
    u32 latest;     // bays of the disks that the controller misses
    u32 older;      // bays that have had a disk with data which isn't served, as far as is known
    u32 newcomers;  // they have replaced something, and hold nothing yet
};

missing_data find_missing_data(const installation &machine, const volume_info &volume, u32 left_alone)
{
    const unit_status_reply status = sense_unit_status(volume.unit);
    const u32 good = drives_with_data(volume), lost = to_mask(lost_members(volume)) & ~left_alone;
    missing_data data{.outside = disks_with_unserved_data(machine, volume),
                      .latest = to_mask(members_to_bring_back(volume)),
                      .older = lost,
                      .newcomers = to_mask(volume.members) & ~good & ~status.failed_map & ~status.outdated_map};
    if (data.latest == 0 && (sense_configuration(volume.unit).configuration_flags & CONFIG_EXPANSION_QUEUED))
        data.latest = lost;  // a move waits for all of them
    for (const outside_disk &disk : data.outside)
        data.older |= drive_bit(disk.service.drive) & ~good;
    data.older &= ~data.latest;
    return data;
}

std::vector<std::string> ways_to_bring_back(const missing_data &data, const installation &machine,
                                            const volume_info &volume)
{
    const auto names = [&](u32 drives) { return names_of(to_list(drives), data.outside, machine); };
    const auto is_only_absent = [](unsigned drive) { return last_failure_of(drive) == FAIL_NONE; };
    const bool is_known = data.latest != 0 || (data.older != 0 && !data.outside.empty());
    std::vector<std::string> steps;
    if (data.latest != 0 && std::ranges::all_of(to_list(data.latest), is_only_absent))
        steps.push_back("'unload', put " + names(data.latest) + " back, and 'load'.");
    else if (is_known)
        steps.push_back("put " + names(data.latest != 0 ? data.latest : data.older) +
                        " back (first pull what is still in the bay), then 'accept " + volume_name(volume.unit) + "'.");
    if (data.older != 0 && (data.latest != 0 || !is_known))
        steps.push_back("older data may be on " + names(data.older) + ": plug it in if it still works.");
    if (const u32 replaced = data.newcomers & ~data.older)
        steps.push_back("if the disk in " + drive_list(to_list(replaced)) +
                        " has replaced one that still works, put that back.");
    const u32 empty = (to_mask(volume.members) | to_mask(volume.active_spares)) & to_mask(volume.failed_drives);
    if (volume.level == raid_level::raid5 && empty != 0 && !outdated_members(volume).empty())
        steps.push_back("plug a working disk into " + drive_list(to_list(empty)) +
                        ": older data can be accepted only when no bay is empty.");
    return steps;
}

std::string last_resort(const volume_info &volume, bool needs_start)
{
    const std::string name = volume_name(volume.unit);
    const unit_status_reply status = sense_unit_status(volume.unit);
    if (status.media_exchanged)  // the controller would take the older data that is left
        return "'accept " + name + " force' serves what is there, with old or no data from " +
               drive_list(outdated_members(volume)) + ": check it, or restore a backup.";

    std::string text = "the data is lost: 'delete " + name + "'.";
    if (const u32 present = to_mask(volume.members) & ~drives_with_data(volume) & ~status.failed_map)
        text += " What " + drive_list(to_list(present)) + " has can't be served: the data up to some point, if its " +
                "rebuild had begun, and behind that what was there before.";
    if (status.replaced_marked_ok_map != 0 || needs_start)  // the start may not have seen the latest data
        return "'unload' and 'load': only a start can compare what all disks hold. If that doesn't help, " + text;
    return text;
}

// Each step is for when those before it don't help: as long as a disk may have data that isn't served, nobody is told
// to give that up.
void advise_on_missing_data(device_report &report, const volume_info &volume)
{
    const std::vector<unsigned> left_alone = disks_left_alone(volume.failed_drives);
    if (!left_alone.empty())
        report.advise("If the disk in " + drive_list(left_alone) + " belongs to another volume, 'unload', move it to " +
                      "a bay that none needs, and 'load'. If it is this volume's own, 'unload' and 'load'.");

    const missing_data data = find_missing_data(report.machine, volume, to_mask(left_alone));
    std::vector<std::string> steps = ways_to_bring_back(data, report.machine, volume);
    steps.push_back(last_resort(volume, !left_alone.empty()));
    std::string text;
    for (const std::string &step : steps)
        text += (&step == &steps[0] ? "" : &step == &steps[1] ? " If none can be put back, " : " Otherwise ") + step;
    text[0] = toupper(text[0]);
    report.advise(text);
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

bool one_disk_has_all(const volume_info &volume)
{
    return volume.members.size() > 1 && mirrors_of(volume.members.front(), volume).size() + 1 == volume.members.size();
}

std::string way_to_start_alone(const std::string &image)
{
    return "To look at it, end the program: '--dir NEW --disk " + image + "' starts it with this disk alone.";
}

void advise_to_replace(device_report &report, const volume_info &volume, const std::vector<unsigned> &lost)
{
    const std::string name = volume_name(volume.unit);
    for (const outside_disk &disk : disks_with_unserved_data(report.machine, volume))
        report.advise(disk.image + " may have data that " + name + " now lacks: keep it until you are sure." +
                      (one_disk_has_all(volume) ? " " + way_to_start_alone(disk.image) : ""));

    // The command names all spares that the volume is to have. A mirror that lives on spares alone takes no more.
    std::string spares;
    for (const unsigned spare : volume.spares)
        spares += " " + std::to_string(spare);
    const bool takes_spare = (to_mask(volume.members) & ~to_mask(volume.failed_drives)) != 0;
    report.advise("Plug a working disk into " + drive_list(lost) +
                  (takes_spare ? ", or name one with 'spare " + name + spares + " DRIVE'" : "") +
                  ": the rebuild starts by itself.");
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
        advise_to_replace(report, volume, lost);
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
            "If " + disks +
            " was replaced instead of the failed disk, put the old one back. If that no longer works, 'pull " +
            drive_name(wrong.front()) + "'. If two halves of a mirror have been used apart, pull the one that you " +
            "don't want, and plug it in with 'force' " +
            "once the volume is back. If the volume had been deleted, pull " + disks +
            ", and delete it once more after the next step.");
    const u32 others = to_mask(volume.members) & ~to_mask(volume.failed_drives);
    if (wrong.empty() && !rivals.empty() && others != 0)
        report.advise("It was used apart on " + drive_list(rivals) + " and on " + drive_list(to_list(others)) +
                      ": pull the side that you don't want.");
    report.advise("'unload' and 'load': the controller looks at the disks again only when it starts.");
}

}  // namespace

bool is_back(unsigned lost_member, const volume_info &volume)
{
    return identify_drive(lost_member) && carries_volume(lost_member, volume);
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

std::string advice_on_older_copies(const installation &machine, const volume_info &volume)
{
    std::string text;
    if (!one_disk_has_all(volume))
        return text;
    for (const outside_disk &disk : disks_outside(machine, volume))
        if (disk.service.had_data)
            text += disk.image + " may have them, as they were when it left. " + way_to_start_alone(disk.image) + " ";
    return text;
}

void advise_on_state(device_report &report, const volume_info &volume)
{
    std::vector<unsigned> without_bay = lost_members(volume);
    std::erase_if(without_bay, [&](unsigned drive) { return drive < report.machine.server().bays(); });
    if (!without_bay.empty())
        report.advise("This board has no " + drive_list(without_bay) + ": end the program, and start it with the " +
                      "--board that has.");
    else if (volume.state == VOL_FAILED)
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
        report.advise("A rebuild met blocks that no disk could supply. " +
                      advice_on_older_copies(report.machine, volume) + "Copy the data off, and make the volume anew.");
    else if (const u32 replaced = to_mask(volume.members) & to_mask(volume.failed_drives))
        report.advise("A spare stands in for " + drive_list(to_list(replaced)) +
                      ": plug in a working disk there, and the spare is free again.");
}

bool lacks_room(installation &machine, unsigned drive)
{
    return machine.has_disk_in(drive) && disk_state(drive, list_volumes()) == "failed" &&
           machine.disk_in(drive).image().found_no_room();
}

std::optional<unsigned> unit_that_stops_the_others()
{
    for (const volume_info &volume : list_volumes())
        if (volume.state == VOL_WRONG_REPLACE ||
            (sense_unit_status(volume.unit).expand_failure & unit_status_reply::EXPAND_FAILED))
            return volume.unit;
    return std::nullopt;
}

}  // namespace tarvo::host
