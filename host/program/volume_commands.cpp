// The commands for volumes and drives: create, delete, expand, spare, accept, wait, pull, plug and damage.
#include "firmware/base/limits.h"
#include "host/cache.h"
#include "host/console.h"
#include "host/erase.h"
#include "host/expansion.h"
#include "host/management.h"
#include "host/program/advice.h"
#include "host/program/cache_report.h"
#include "host/program/commands.h"
#include "host/program/consent.h"
#include "host/program/detail.h"
#include "host/program/outside.h"
#include "host/program/terminal.h"
#include "host/program/wording.h"
#include "host/repair.h"
#include "platform/wait.h"

namespace tarvo::host {
namespace {

constexpr u64 HOT_PLUG_SECONDS = 60;
constexpr u64 TAKE_BACK_SECONDS = 3;
constexpr u64 START_SECONDS = 5;
constexpr unsigned POLL_MS = 20;
constexpr char LEVELS[] = "0, 1 (1+0 on four disks or more), 1-3 or 5";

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

struct expansion {
    volume_request request;
    std::vector<unsigned> added;
    bool forced = false;
};

expansion read_expansion(words &arguments, const volume_info &volume)
{
    const std::string name = volume_name(volume.unit);
    expansion wanted{{.level = volume.level, .drives = volume.members, .strip_blocks = volume.strip_blocks}};
    volume_request &request = wanted.request;
    bool names_strip = false;
    while (!arguments.empty()) {
        const std::string word = arguments.take("a word");
        names_strip |= word.starts_with("strip=");
        if (word.starts_with("strip=") || word.starts_with("blocks="))
            apply_setting(request, word.substr(0, word.find('=')), word.substr(word.find('=') + 1));
        else if (word == "force")
            wanted.forced = true;
        else if (word.starts_with('+'))
            wanted.added.push_back(parse_drive(word.substr(1)));
        else if (const std::optional<raid_level> level = parse_level(word))
            request.level = *level;
        else
            throw user_error("'" + word + "' is no +DRIVE, strip=KIB, blocks=N or LEVEL, which is " + LEVELS);
    }
    for (const unsigned drive : wanted.added) {
        if (has(volume.members, drive))
            throw user_error(drive_name(drive) + " is a member of " + name + " already");
        request.drives.push_back(drive);
    }

    // Somebody may have left the room behind the volume for another one.
    if (names_strip && request.blocks == 0 && request.level == volume.level && wanted.added.empty()) {
        if (request.strip_blocks == volume.strip_blocks)
            throw user_error(name + " has strips of that size already");
        request.blocks = volume.blocks;
    }
    return wanted;
}

// The controller's answer only says that it refuses. The reason is in the log.
void configure_or_explain(const std::function<void()> &configure)
{
    const log_listener listener;
    try {
        configure();
    } catch (const configuration_refused &) {
        const std::string reason = refusal_text(listener.heard());
        if (reason.empty())
            throw;
        std::string see;
        for (const volume_info &volume : list_volumes())
            if (volume.state == VOL_WRONG_REPLACE)
                see = "; see 'detail " + volume_name(volume.unit) + "'";
        throw user_error("the controller refused: " + reason + see);
    }
}

// An erase writes the whole disk.
reach_by_bay reach_of_volumes_and_erases()
{
    reach_by_bay reach;
    for (const volume_info &volume : list_volumes())
        for (const unsigned drive : to_list(to_mask(volume.members) | to_mask(volume.spares)))
            reach[drive] = std::max(reach[drive], volume.offset + volume.blocks_per_drive);
    for (const unsigned drive : identify_controller().drives)
        if (sense_erase(drive).is_under_way())
            reach[drive] = WHOLE_DISK;
    return reach;
}

// The new layout has at most all of the volume's blocks on one disk.
reach_by_bay reach_during_move(const volume_info &volume, const volume_request &wanted)
{
    reach_by_bay reach = reach_of_volumes_and_erases();
    for (const unsigned drive : to_list(to_mask(wanted.drives) | to_mask(volume.active_spares)))
        reach[drive] = wanted.blocks == 0 ? WHOLE_DISK : std::max(reach[drive], volume.offset + wanted.blocks);
    return reach;
}

// A disk whose image finds no room is failed, and a volume that is being moved can be lost with it.
std::vector<std::string> lack_of_room(const installation &machine, const std::string &name, const reach_by_bay &reach)
{
    const u64 missing = machine.missing_room(reach, true);
    if (missing == 0)
        return {};
    return {"the machine's files may grow by " + size_text(missing / BLOCK_BYTES) +
            " more than there is room for, and " + "if they do so during the move, " + name + " can be lost"};
}

// A drive that doesn't take the record is failed, and the command that changed it succeeds all the same.
void require_saved(const std::vector<unsigned> &drives, const std::string &consequence)
{
    std::vector<unsigned> failed = drives;
    std::erase_if(failed, identify_drive);
    if (!failed.empty())
        throw user_error("the configuration could not be saved on " + drive_list(failed) + consequence);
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

// Whether a volume has yet to follow the drive's going or coming.
bool some_volume_lags(unsigned drive)
{
    const bool listed = is_listed(drive);
    return std::ranges::any_of(list_volumes(), [=](const volume_info &it) {
        return (has(it.members, drive) || has(it.spares, drive)) && has(it.failed_drives, drive) == listed;
    });
}

// Why a member of a DEGRADED volume stays out of service. Empty if a spare is at work or can be, or a disk settles.
std::string lasting_loss(installation &machine, const volume_info &volume)
{
    // Beside the older state of `volume`, a spare that has just taken over would look like one that can't help.
    std::vector<volume_info> volumes = list_volumes();
    std::ranges::replace(volumes, volume.unit, volume, &volume_info::unit);
    const auto overlaps = [&](const volume_info &it) {
        return it.offset < volume.offset + volume.blocks_per_drive && volume.offset < it.offset + it.blocks_per_drive;
    };
    const auto is_taken = [&](unsigned spare) {
        return std::ranges::any_of(volumes, [&](const volume_info &it) {
            return has(it.failed_drives, spare) || (has(it.active_spares, spare) && overlaps(it));
        });
    };
    if (volume.state != VOL_DEGRADED || !std::ranges::all_of(volume.spares, is_taken))
        return "";
    for (const unsigned drive : to_list(to_mask(volume.members) & to_mask(volume.failed_drives))) {
        if (!machine.has_disk_in(drive))
            return drive_name(drive) + " is missing";
        const std::string state = disk_state(drive, volumes);
        if (state == "refused" || state == "failed")
            return drive_name(drive) + " is " + state + ": " + reason_of_failure(machine, drive);
        if (state != "settling" &&
            !await(TAKE_BACK_SECONDS, [=] { return some_volume_lags(drive) ? "its volumes have yet to take it" : ""; }))
            return drive_name(drive) + " is " + state;
    }
    return "";
}

}  // namespace

// Images are sparse, and a volume is as large as its disks. The host's disk may be smaller. Said once is enough.
void warn_of_missing_room(const installation &machine)
{
    static bool has_warned;
    const u64 missing = has_warned ? 0 : machine.missing_room(reach_of_volumes_and_erases());
    has_warned |= missing != 0;
    if (missing != 0)
        print_above_line("The disks' images can grow by " + size_text(missing / BLOCK_BYTES) +
                         " more than there is room for. When none is left, volumes fail.");
}

volume_info existing_volume(unsigned unit)
{
    if (const std::optional<volume_info> volume = find_volume(unit))
        return *volume;
    const std::string text = "there is no volume " + volume_name(unit);
    const std::vector<volume_info> volumes = list_volumes();
    for (const unsigned drive : identify_controller().drives)
        if (disk_state(drive, volumes) == "foreign")
            throw user_error(text + "; there may be one on " + drive_name(drive) + ": see 'detail " +
                             drive_name(drive) + "'");
    throw user_error(text);
}

void create_command(call &it)
{
    const std::string level = it.arguments.take("LEVEL");
    if (!parse_level(level))
        throw user_error(std::string("LEVEL is ") + LEVELS + ", not '" + level + "'");

    volume_request request{.level = *parse_level(level)};
    bool forced = false;
    while (!it.arguments.empty()) {
        const std::string word = it.arguments.take("DRIVE");
        if (const size_t equals = word.find('='); equals != word.npos)
            apply_setting(request, word.substr(0, equals), word.substr(equals + 1));
        else if (word == "force")
            forced = true;
        else
            request.drives.push_back(parse_drive(word));
    }
    if (request.drives.empty())
        throw user_error("DRIVE is missing");

    const std::vector<unsigned> drives = to_list(to_mask(request.drives) | to_mask(request.spares));
    if (!forced)
        require_consent(costs_of_configuring(drives));

    unsigned unit = 0;
    configure_or_explain([&] { unit = create_volume(request); });
    require_saved(drives, ", so " + volume_name(unit) + " is " + existing_volume(unit).state_name());
    it.answer = volume_name(unit) + "\n";
    if (list_volumes().size() == 1) {
        configure_cache_for_first_volume();
        raise_initial_priorities();
    }
    warn_of_missing_room(it.machine);
    if (!is_scsi_device(unit))
        throw user_error("the volume exists, but the driver has not made it a SCSI device");
}

void delete_command(call &it)
{
    const unsigned unit = it.arguments.take_volume();
    it.arguments.expect_end();
    configure_or_explain([unit] { delete_volume(existing_volume(unit).unit); });
}

void expand_command(call &it)
{
    const volume_info volume = existing_volume(it.arguments.take_volume());
    const std::string name = volume_name(volume.unit);
    const auto [request, added, forced] = read_expansion(it.arguments, volume);
    const bool moves = request.level != volume.level || !added.empty() || request.strip_blocks != volume.strip_blocks;
    if (moves && !it.machine.server().controller_function())
        throw user_error(
            "this board has no write-back, and without it a volume can only grow on the disks that it has");
    if (moves && sense_expand_ability().abilities == 0)
        throw user_error("without a cache module a volume can only grow on the disks that it has");
    if (const cache_status_reply cache = sense_cache();
        moves && (waits_for_set_cache(cache) || holds_foreign_data(cache)))
        throw user_error("a move needs the cache, which stays off until 'cache on'");
    const reach_by_bay reach = moves ? reach_during_move(volume, request) : reach_by_bay();
    if (!forced) {
        std::vector<std::string> costs = costs_of_configuring(added);
        if (request.level == raid_level::raid0 && volume.level != raid_level::raid0)
            costs.push_back("at level 0 " + name + " is lost with any one of its disks (one is added as +DRIVE)");
        if (moves)
            std::ranges::copy(lack_of_room(it.machine, name, reach), std::back_inserter(costs));
        require_consent(costs);
    }
    for (const unsigned drive : moves ? added : std::vector<unsigned>())
        require(stop_or_clear_erase(drive));  // 'create' does so by itself
    configure_or_explain([&, &wanted = request] {
        change_volume(volume.unit, {wanted.level, wanted.drives, wanted.strip_blocks, {}, wanted.blocks});
    });
    require_saved(added, "");
    if (moves && it.machine.missing_room(reach) == 0)
        for (const unsigned drive : to_list(to_mask(request.drives) | to_mask(volume.active_spares)))
            it.machine.reserve_room(drive, reach.at(drive));
    if (!moves && request.blocks == 0 && existing_volume(volume.unit).blocks == volume.blocks)
        throw user_error(name + " has all the room behind it already");
}

void spare_command(call &it)
{
    const volume_info volume = existing_volume(it.arguments.take_volume());
    std::vector<unsigned> spares;
    bool forced = false;
    if (const std::string first = it.arguments.take("DRIVE or none"); first != "none")
        spares.push_back(parse_drive(first));
    while (!spares.empty() && !it.arguments.empty()) {
        if (const std::string word = it.arguments.take("DRIVE"); word == "force")
            forced = true;
        else
            spares.push_back(parse_drive(word));
    }
    it.arguments.expect_end();

    if (is_down(volume))
        throw user_error(volume_name(volume.unit) + " is " + volume.state_name() + ", and no spare can help it");
    for (const unsigned active : volume.active_spares) {
        if (!has(spares, active))
            throw user_error(drive_name(active) + " stands in for a member, and must stay a spare until that is back");
    }
    for (const unsigned spare : spares) {
        if (!identify_drive(spare))
            throw user_error("there is no disk in service in " + drive_name(spare));
    }
    if (!forced)
        require_consent(costs_of_configuring(spares));
    configure_or_explain([&] { set_spares(volume.unit, spares); });
    require_saved(spares, "");
}

void accept_command(call &it)
{
    const volume_info volume = existing_volume(it.arguments.take_volume());
    const std::string name = volume_name(volume.unit);
    const bool forced = it.arguments.take_if("force");
    it.arguments.expect_end();
    if (volume.state != VOL_FAILED)
        throw user_error(name + " is " + volume.state_name() + ", not FAILED");
    if (!forced && !can_be_accepted(volume))
        throw user_error("too few disks of " + name + " are known to have its latest data: see 'detail " + name + "'");
    accept_media(volume.unit);
}

void wait_command(call &it)
{
    const std::string device = it.arguments.take("DEVICE");
    std::string state_name = it.arguments.take("STATE");
    for (char &letter : state_name)
        letter = toupper(static_cast<u8>(letter));
    const u64 seconds = it.arguments.empty() ? USUAL_WAIT_SECONDS : it.arguments.take_number("SECONDS");
    it.arguments.expect_end();
    if (state_name == "ERASED")
        return require(await(seconds, [drive = parse_drive(device)] { return erase_pending(drive); }));
    if (state_name == "FLASHED") {
        // A controller that has just started has yet to look for the new firmware.
        const unsigned drive = parse_drive(device);
        std::ignore = await(START_SECONDS, [=] { return waits_for_load(drive) ? "the disks are looked at" : ""; });
        return require(await(seconds, [=] { return flash_pending(drive); }));
    }

    const unsigned unit = parse_volume(device);
    const std::optional<volume_state_code> state = parse_volume_state(state_name);
    if (!state)
        throw user_error("'" + state_name + "' is not a state such as OK, DEGRADED, REBUILDING or FAILED");

    require(await(seconds, [&] {
        const volume_info volume = existing_volume(unit);
        if (volume.state == *state)
            return std::string();
        const std::string progress = progress_remark(volume);
        const std::string now = volume_name(unit) + " is " + volume.state_name();
        const std::string see = "; see 'detail " + volume_name(unit) + "'";
        if (volume.state == VOL_FAILED || volume.state == VOL_WRONG_REPLACE ||
            (volume.state == VOL_NOT_AVAILABLE && unit_that_stops_the_others()))
            throw user_error(now + see);
        if (const std::string loss = *state == VOL_FAILED ? "" : lasting_loss(it.machine, volume); !loss.empty())
            throw user_error(now + " because " + loss + see);
        const bool waits_for_its_end = *state != VOL_DEGRADED && *state != VOL_FAILED;
        if (waits_for_its_end && waits_for_cache_module(volume))
            throw user_error(now + " until there is a cache module" + see);
        if (waits_for_its_end && waits_for_set_cache(volume))
            throw user_error(now + " until 'cache on'" + see);
        if (waits_for_its_end && waits_for_failed_volume(volume))
            throw user_error(now + " until the cache module has written what it holds for a failed volume" + see);
        return progress.empty() ? now : now + " " + progress;
    }));
}

void pull_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    it.arguments.expect_end();
    it.machine.pull(drive);
    if (module_loaded())
        require(await(HOT_PLUG_SECONDS, [=] {
            return is_listed(drive) || some_volume_lags(drive) ? "the controller has yet to miss the disk" : "";
        }));
}

// The controller would take the disk for a member's replacement, and rebuild onto it at once.
void protect_data_on_newcomer(installation &machine, unsigned drive, const std::string &path)
{
    const std::vector<volume_info> volumes = list_volumes();
    if (!role_in(drive, volumes))
        return;
    const machine::disk_image &image = machine.disk_to_plug(drive, path).image();
    const auto read = [&](u64 block, u64 count) {
        const bytes data = read_blocks_of(image, block, count);
        if (data.empty())
            throw user_error("the disk can't be read: add 'force' to give up what it holds");
        return data;
    };
    const bytes record = record_of_newcomer(image.blocks(), read);
    const bool is_ours = std::ranges::any_of(volumes, [&](const volume_info &it) { return has_volume(record, it); });
    if (!is_ours && (!record.empty() || std::ranges::any_of(read(0, MiB / BLOCK_BYTES), std::identity())))
        throw user_error("the disk isn't blank, and " + drive_name(drive) +
                         " is a volume's bay: it would be overwritten; add 'force' to give it up");

    const surface_status_reply scan = sense_surface();
    std::string names;
    for (const volume_info &volume : volumes) {
        const std::optional<past_service> was = service_of(record, volume);
        const bool has_unreadable_blocks = scan.status[volume.unit] & SURFACE_UNREADABLE_BLOCKS.bits;
        if (was && was->had_data && !is_down(volume) &&
            (was->has_gone_on || (was->left_earlier && has_unreadable_blocks && volume.level != raid_level::raid5)))
            names += (names.empty() ? "" : ",") + volume_name(volume.unit);
    }
    if (!names.empty())
        throw user_error("this disk may have data of " + names +
                         " that those which serve it now lack: add 'force' to " +
                         "give it up, or 'unload', pull those, plug this in, and 'load'");
}

void plug_command(call &it)
{
    const unsigned drive = it.arguments.take_drive();
    bool forced = it.arguments.take_if("force");
    const std::string path = it.arguments.empty() ? "" : it.arguments.take("FILE");
    forced |= it.arguments.take_if("force");
    it.arguments.expect_end();
    if (module_loaded() && !forced)
        protect_data_on_newcomer(it.machine, drive, path);

    const log_listener listener;
    it.machine.plug(drive, path);
    if (!module_loaded())
        return;

    // The reason that the controller reports for the bay may be that of an earlier disk, until the log tells of this
    // one.
    const auto check_not_refused = [&] {
        if (listener.heard().find("Fail device: " + drive_name(drive)) != std::string::npos && !is_listed(drive) &&
            last_failure_of(drive) != FAIL_NONE && last_failure_of(drive) != FAIL_HOT_REMOVED)
            throw user_error("the controller refuses the disk: " + failure_text(last_failure_of(drive)));
    };
    require(await(HOT_PLUG_SECONDS, [&] {
        check_not_refused();
        return is_listed(drive) ? "" : "the controller has yet to find the disk";
    }));

    // The disk's volumes look at it a moment later. Those that have no use for it leave it in service all the same. Ask
    // last whether it is still listed: when it is refused in between, no volume lags any more.
    std::ignore = await(TAKE_BACK_SECONDS, [&] {
        check_not_refused();
        return some_volume_lags(drive) || !is_listed(drive) ? "its volumes have yet to take the disk" : "";
    });
}

void damage_command(call &it)
{
    machine::disk &disk = it.machine.disk_in(it.arguments.take_drive());
    if (it.arguments.take_if("failing")) {
        it.arguments.expect_end();
        return disk.predict_failure(true);
    }

    const u64 block = it.arguments.take_number("BLOCK");
    const u64 count = it.arguments.empty() ? 1 : it.arguments.take_number("COUNT");
    it.arguments.expect_end();
    if (count == 0 || block >= disk.blocks() || count > disk.blocks() - block)
        throw user_error("out of range: the disk has " + std::to_string(disk.blocks()) + " blocks");
    disk.damage(block, count);
}

}  // namespace tarvo::host
