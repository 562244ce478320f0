// The management tool's side of the controller.
#include "host/management.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <random>

#include "firmware/base/bit_set.h"
#include "firmware/protocol/bmic/identify_controller_reply.h"
#include "firmware/protocol/bmic/identify_physical_drive_reply.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "firmware/protocol/bmic/wellness.h"
#include "host/transport.h"
#include "platform/kernel.h"
#include "platform/wait.h"

namespace tarvo::host {
namespace {

// Volumes that share drives start on a boundary that suits any physical block size.
constexpr u64 VOLUME_ALIGNMENT_BLOCKS = 8;

struct level_row {
    raid_level level;
    const char *name;
    fault_tolerance_code fault_tolerance;
};

constexpr level_row levels[] = {
    {raid_level::raid0, "0", FT_RAID0},
    {raid_level::raid1, "1", FT_RAID1},
    {raid_level::raid1_triple, "1-3", FT_NWAY_MIRROR},
    {raid_level::raid5, "5", FT_RAID5},
};

const level_row *row_of(raid_level level)
{
    const auto row = std::ranges::find(levels, level, &level_row::level);
    return row != std::end(levels) ? row : nullptr;
}

raid_level level_of(fault_tolerance_code fault_tolerance)
{
    const auto row = std::ranges::find(levels, fault_tolerance, &level_row::fault_tolerance);
    return row != std::end(levels) ? row->level : raid_level::other;
}

void expect(const outcome &result, const std::string &what)
{
    if (!result)
        throw management_error(what + ": " + result.error);
}

template <typename Layout>
Layout sense(u8 opcode, const char *what, bmic_address address = {})
{
    const reply answer = bmic_read(opcode, sizeof(Layout), address);
    expect(answer, std::string("can't read ") + what);
    return answer.as<Layout>();
}

bmic_address address_of_unit(unsigned unit)
{
    if (unit >= MAX_UNITS)
        throw management_error("there is no unit " + std::to_string(unit));
    return {.unit = static_cast<u8>(unit)};
}

template <size_t Size>
std::string trimmed(const char (&field)[Size])
{
    std::string text(field, strnlen(field, Size));
    text.erase(text.find_last_not_of(' ') + 1);
    return text.erase(0, text.find_first_not_of(' '));
}

unsigned first_free_unit(const std::vector<volume_info> &volumes)
{
    for (unsigned unit = 0; unit < MAX_CONFIGURED_UNITS; unit++)
        if (std::ranges::find(volumes, unit, &volume_info::unit) == volumes.end())
            return unit;
    throw management_error("the controller has its " + std::to_string(MAX_CONFIGURED_UNITS) + " volumes already");
}

// From `start` up to the next of the volumes, or to the end of the smallest drive.
u64 free_blocks(const std::vector<volume_info> &volumes, const std::vector<unsigned> &drives, u64 start)
{
    u64 end = UINT64_MAX;
    for (unsigned drive : drives)
        if (const auto info = identify_drive(drive))
            end = std::min(end, info->blocks - std::min<u64>(info->blocks, METADATA_BLOCKS));
    for (const volume_info &volume : volumes)
        if (start < volume.offset + volume.blocks_per_drive)
            end = std::min(end, volume.offset);
    return end - std::min(start, end);
}

u16 redundant_drives(raid_level level, size_t drives)
{
    switch (level) {
    case raid_level::raid1:
        return static_cast<u16>(drives / 2);
    case raid_level::raid1_triple:
        return static_cast<u16>(drives - drives / 3);
    case raid_level::raid5:
        return 1;
    default:
        return 0;
    }
}

// Where the request doesn't say, the volume gets the largest gap between those that its drives hold, and fills it.
// Where there is none it goes behind them, and the controller says that no room is left.
void place_beside(std::vector<volume_info> others, const volume_request &request, config_buffer &buffer)
{
    const u32 drives = to_mask(request.drives);
    std::erase_if(others, [=](const volume_info &volume) { return !(to_mask(volume.members) & drives); });
    const auto free_from = [&](u64 start) { return free_blocks(others, request.drives, start); };
    std::pair<u64, u64> largest(free_from(0), 0);
    for (const volume_info &volume : others) {
        const u64 next = round_up(volume.offset + volume.blocks_per_drive, VOLUME_ALIGNMENT_BLOCKS);
        if (const u64 free = free_from(next); free > largest.first || largest.first == 0)
            largest = {free, next};
    }
    const u64 start = request.offset.value_or(largest.second), free = free_from(start);

    // With 0 the controller takes all up to the drives' end. Of the last row only the first strip may be short.
    const u64 whole_strips = free - free % std::max(request.strip_blocks, 1u);
    const u64 data_drives = request.drives.size() - buffer.logical_unit_parity_drive_count;
    const bool one_follows = std::ranges::any_of(others, [=](const volume_info &it) { return it.offset > start; });
    buffer.big_blocks_on_volume =
        request.blocks == 0 && one_follows ? free + (data_drives - 1) * whole_strips : request.blocks;
    buffer.extended_offset_to_data = start;
    buffer.offset_to_data = narrow_field(start);
}

config_buffer describe_beside(const volume_request &request, const std::vector<volume_info> &others)
{
    const u32 members = to_mask(request.drives);
    const u32 spares = to_mask(request.spares);
    u32 configured = members | spares;
    for (const volume_info &volume : others)
        configured |= to_mask(volume.members) | to_mask(volume.spares);

    config_buffer buffer{};
    buffer.describe_layout();
    buffer.configuration_signature = new_signature();
    buffer.controller_physical_drive_count = static_cast<u16>(count_bits(configured));
    buffer.logical_unit_physical_drive_count = static_cast<u16>(request.drives.size());
    buffer.logical_unit_parity_drive_count = redundant_drives(request.level, request.drives.size());
    buffer.big_drive_assignment_map[0] = buffer.extended_drive_assignment_map = members;
    buffer.big_spare_assignment_map[0] = buffer.extended_spare_assignment_map = spares;
    std::ranges::transform(request.drives, buffer.extended_physical_drive_list,
                           [](unsigned drive) { return static_cast<u16>(drive); });
    buffer.configuration_flags = CONFIG_KEEP_DRIVE_ORDER;

    buffer.fault_tolerance_mode = row_of(request.level)->fault_tolerance;
    buffer.data_distribution_mode = request.direct ? DISTRIBUTION_DIRECT : DISTRIBUTION_STRIPED;
    buffer.distribution_factor = static_cast<u16>(request.strip_blocks);
    buffer.num_parity_groups = 1;
    buffer.parity_distribution_mode = request.parity_distribution_mode;
    buffer.parity_shift_factor = request.parity_shift_factor;

    buffer.block_size_in_bytes = BLOCK_BYTES;
    place_beside(others, request, buffer);
    return buffer;
}

}  // namespace

std::vector<unsigned> to_list(u32 drives)
{
    std::vector<unsigned> list;
    for (unsigned drive : bits_in(drives))
        list.push_back(drive);
    return list;
}

u32 to_mask(const std::vector<unsigned> &drives)
{
    u32 mask = 0;
    for (unsigned drive : drives) {
        if (drive >= MAX_DRIVES)
            throw management_error("there is no drive " + std::to_string(drive));
        if (mask & drive_bit(drive))
            throw management_error("drive " + std::to_string(drive) + " is named twice");
        mask |= drive_bit(drive);
    }
    return mask;
}

// Only a simulated run must repeat.
u32 new_signature()
{
    const u64 random = is_simulated() ? random_below(UINT32_MAX) : std::random_device()();
    return static_cast<u32>(1 + random % UINT32_MAX);
}

const char *level_name(raid_level level)
{
    return row_of(level) ? row_of(level)->name : "?";
}

std::optional<raid_level> parse_level(const std::string &name)
{
    for (const level_row &row : levels)
        if (name == row.name)
            return row.level;
    return std::nullopt;
}

std::optional<volume_state_code> parse_volume_state(const std::string &name)
{
    for (u8 state = 0; state < count_of(vol_state_ascii); state++)
        if (name == vol_state_ascii[state])
            return volume_state_code{state};
    return std::nullopt;
}

bool is_down(const volume_info &volume)
{
    return volume.state == VOL_FAILED || volume.state == VOL_WRONG_REPLACE || volume.state == VOL_LOOSE_CABLE ||
           volume.state == VOL_NOT_AVAILABLE;
}

bool is_being_moved(const volume_info &volume)
{
    return volume.state == VOL_EXPANDING || volume.state == VOL_NEEDS_EXPAND;
}

controller_info identify_controller()
{
    const auto answer = sense<identify_controller_reply>(BMIC_ID_CTLR, "the controller's identity");
    return {trimmed(answer.running_firmware_revision), answer.configured_logical_drive_count,
            to_list(answer.maps.present), answer.swapped_cables};
}

std::optional<drive_info> identify_drive(unsigned index)
{
    if (index >= MAX_DRIVES)
        return std::nullopt;

    const auto answer = sense<identify_physical_drive_reply>(BMIC_ID_PHYS_DRIVE, "a drive's identity",
                                                             {.drive = static_cast<u16>(index)});
    if (!(answer.physical_drive_flags & IDP_PRESENT))
        return std::nullopt;
    return drive_info{index,
                      answer.total_blocks,
                      trimmed(answer.model),
                      trimmed(answer.serial_number),
                      trimmed(answer.firmware_revision),
                      (answer.extra_flags & IDP_SOLID_STATE) != 0};
}

std::vector<drive_info> list_drives()
{
    std::vector<drive_info> drives;
    for (unsigned index : identify_controller().drives)
        if (const auto drive = identify_drive(index))
            drives.push_back(*drive);
    return drives;
}

std::optional<volume_info> find_volume(unsigned unit)
{
    if (unit >= MAX_UNITS)
        return std::nullopt;

    const unit_status_reply status = sense_unit_status(unit);
    if (status.unit_status == VOL_UNUSED)
        return std::nullopt;

    const config_buffer config = sense_configuration(unit);
    const auto *members = config.extended_physical_drive_list;
    volume_info volume{
        .unit = unit,
        .level = level_of(config.level()),
        .blocks = config.big_blocks_on_volume,
        .strip_blocks = config.distribution_factor,
        .offset = config.extended_offset_to_data,
        .blocks_per_drive = config.extended_blocks_per_drive,
        .members = {members, members + std::min<unsigned>(config.logical_unit_physical_drive_count, MAX_DRIVES)},
        .spares = to_list(config.extended_spare_assignment_map),
        .active_spares = to_list(status.active_spare_map),
        .failed_drives = to_list(status.failed_map),
        .drives_to_rebuild = to_list(status.rebuilding_map),
        .state = status.unit_status,
    };
    if (status.unit_status == VOL_REBUILDING && status.blocks_left_to_recover != 0 &&
        status.drive_rebuilding < MAX_DRIVES)
        volume.rebuild_percent = status.drive_rebuild_percentage[status.drive_rebuilding];

    // The configuration tells the new size already, and the volume has it only when its expansion has ended.
    if (config.configuration_flags & CONFIG_EXPANSION_QUEUED)
        volume.blocks = identify_unit(unit).block_count;
    if (status.unit_status == VOL_EXPANDING && status.blocks_left_to_recover <= volume.blocks)
        volume.expand_percent = unsigned((volume.blocks - status.blocks_left_to_recover) * 100 / volume.blocks);
    return volume;
}

std::vector<volume_info> list_volumes()
{
    const unsigned count = identify_controller().volume_count;
    std::vector<volume_info> volumes;
    for (unsigned unit = 0; unit < MAX_UNITS && volumes.size() < count; unit++)
        if (const auto volume = find_volume(unit))
            volumes.push_back(*volume);
    return volumes;
}

identify_unit_reply identify_unit(unsigned unit)
{
    return sense<identify_unit_reply>(BMIC_ID_UNIT, "a volume's identity", address_of_unit(unit));
}

unit_status_reply sense_unit_status(unsigned unit)
{
    return sense<unit_status_reply>(BMIC_SENSE_UNIT_STATUS, "a volume's status", address_of_unit(unit));
}

config_buffer sense_configuration(unsigned unit)
{
    return sense<config_buffer>(BMIC_SENSE_CONFIG, "a volume's configuration", address_of_unit(unit));
}

std::vector<unsigned> mirrors_of(unsigned drive, const volume_info &volume)
{
    const bool triple = volume.level == raid_level::raid1_triple;
    if (volume.level != raid_level::raid1 && !triple)
        return {};
    const auto pairs =
        sense<mirror_pairs_reply>(BMIC_SENSE_MIRROR_PAIRS, "who mirrors whom", {.unit = u8(volume.unit)});
    std::vector<unsigned> mirrors = volume.members;
    std::erase_if(mirrors, [&](unsigned other) {
        return other == drive || pairs.partner[other] != (triple ? pairs.partner[drive].get() : drive);
    });
    return mirrors;
}

config_buffer describe_volume(const volume_request &request)
{
    // To the controller, a volume without drives is one to delete.
    if (request.drives.empty())
        throw management_error("a volume needs at least one drive");
    if (!row_of(request.level))
        throw management_error("no such RAID level");
    if (request.strip_blocks > UINT16_MAX)
        throw management_error("the strip is too large");

    std::vector<volume_info> others = list_volumes();
    std::erase_if(others, [&](const volume_info &volume) { return volume.unit == request.unit; });
    return describe_beside(request, others);
}

unsigned create_volume(const volume_request &request)
{
    config_buffer buffer = describe_volume(request);
    const unsigned unit = request.unit ? *request.unit : first_free_unit(list_volumes());
    if (request.alter)
        request.alter(buffer);
    set_configuration(unit, buffer);
    return unit;
}

void delete_volume(unsigned unit)
{
    if (!find_volume(unit))
        throw management_error("there is no such volume");

    config_buffer buffer{.configuration_signature = new_signature()};
    buffer.describe_layout();
    set_configuration(unit, buffer);
}

void set_configuration(unsigned unit, const config_buffer &buffer)
{
    const reply answer =
        bmic_write(BMIC_SET_CONFIG, {reinterpret_cast<const u8 *>(&buffer), sizeof buffer}, address_of_unit(unit));
    if (!answer)
        throw configuration_refused("the controller refused the configuration: " + answer.error);
    expect(rescan(), "the configuration has changed, but the driver didn't follow");
}

void set_clock()
{
    wall_time now;
    do_gettimeofday(&now);
    const time_t seconds = now.tv_sec;
    tm utc;
    gmtime_r(&seconds, &utc);
    const int year = 1900 + utc.tm_year;
    const auto bcd = [](int number) { return static_cast<u8>(number / 10 << 4 | number % 10); };

    const struct {
        le32 signature = WELLNESS_SIGNATURE;
        wellness_record_head head = {WELLNESS_TIME, sizeof(wellness_time)};
        wellness_time time;
        wellness_record_head tail[2] = {{WELLNESS_DONT_WRITE, 0}, {WELLNESS_END, 0}};
    } data = {.time = {bcd(utc.tm_hour), bcd(utc.tm_min), bcd(utc.tm_sec), 0, bcd(utc.tm_mon + 1), bcd(utc.tm_mday),
                       bcd(year / 100), bcd(year % 100)}};
    expect(bmic_write(BMIC_WRITE_WELLNESS, {reinterpret_cast<const u8 *>(&data), sizeof(data)}), "can't set the clock");
}

void fail_drive(unsigned drive)
{
    const u8 index = static_cast<u8>(*bits_in(to_mask({drive})));
    expect(bmic_write(BMIC_FAIL_DRIVE, {&index, 1}), "the controller refused to fail the drive");
}

}  // namespace tarvo::host
