// Gives a volume more room or another layout, and never empties it. To a controller that can't transform, a buffer with
// another layout asks for a new, empty volume, and so it does to any controller when the volume has failed. No such
// buffer is sent from here.
#include "host/expansion.h"

#include "firmware/base/bit_set.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "host/cache.h"
#include "host/transport.h"

namespace tarvo::host {
namespace {

// The buffer for the new layout, with the parameters that the volume has.
config_buffer describe_change(const volume_info &volume, const volume_request &request)
{
    const config_buffer wanted = describe_volume(request);
    config_buffer buffer = sense_configuration(volume.unit);
    if (request.level != volume.level) {
        buffer.parity_distribution_mode = wanted.parity_distribution_mode;
        buffer.parity_shift_factor = wanted.parity_shift_factor;
    }
    if (request.level != volume.level || request.drives != volume.members) {
        buffer.data_distribution_mode = wanted.data_distribution_mode;
        buffer.backed_out_write_drives = 0;
    }
    buffer.configuration_signature = wanted.configuration_signature;
    buffer.configuration_flags = wanted.configuration_flags;
    buffer.fault_tolerance_mode = wanted.fault_tolerance_mode;
    buffer.distribution_factor = wanted.distribution_factor;
    buffer.drive_parameter_table = {};

    buffer.controller_physical_drive_count = wanted.controller_physical_drive_count;
    buffer.logical_unit_physical_drive_count = wanted.logical_unit_physical_drive_count;
    buffer.logical_unit_parity_drive_count = wanted.logical_unit_parity_drive_count;
    buffer.big_drive_assignment_map[0] = buffer.extended_drive_assignment_map = to_mask(request.drives);
    buffer.big_spare_assignment_map[0] = buffer.extended_spare_assignment_map = to_mask(request.spares);
    std::ranges::copy(wanted.extended_physical_drive_list, buffer.extended_physical_drive_list);

    buffer.offset_to_data = wanted.offset_to_data;
    buffer.extended_offset_to_data = wanted.extended_offset_to_data;
    buffer.big_blocks_on_volume = wanted.big_blocks_on_volume;
    return buffer;
}

}  // namespace

expand_ability_reply sense_expand_ability()
{
    const reply answer = bmic_read(BMIC_SENSE_EXP_ABILITY, sizeof(expand_ability_reply));
    if (!answer)
        throw management_error("the controller doesn't tell whether it can transform volumes: " + answer.error);
    return answer.as<expand_ability_reply>();
}

bool waits_for_cache_module(const volume_info &volume)
{
    return volume.state == VOL_NEEDS_EXPAND && sense_expand_ability().abilities == 0;
}

bool waits_for_set_cache(const volume_info &volume)
{
    return volume.state == VOL_NEEDS_EXPAND && waits_for_set_cache(sense_cache());
}

bool waits_for_failed_volume(const volume_info &volume)
{
    return volume.state == VOL_NEEDS_EXPAND && status_of(sense_cache()).has(CACHE_STATUS_LINES_STUCK) &&
           std::ranges::any_of(list_volumes(), [](const volume_info &it) { return it.state == VOL_FAILED; });
}

void change_volume(unsigned unit, const volume_change &change)
{
    const std::optional<volume_info> volume = find_volume(unit);
    if (!volume)
        throw management_error("there is no such volume");
    if (is_down(*volume))
        throw management_error(std::string("the volume is ") + volume->state_name());

    volume_request request{.level = change.level.value_or(volume->level),
                           .drives = change.drives.value_or(volume->members),
                           .strip_blocks = change.strip_blocks.value_or(volume->strip_blocks),
                           .blocks = change.blocks,
                           .spares = volume->spares,
                           .unit = unit,
                           .offset = change.offset.value_or(volume->offset)};

    // A RAID 0 keeps its spares, too: one may have taken over from a member that predicted its failure.
    const bool loses_redundancy = request.level == raid_level::raid0 && volume->level != raid_level::raid0;
    std::erase_if(request.spares,
                  [&](unsigned spare) { return loses_redundancy || (to_mask(request.drives) & drive_bit(spare)); });

    const bool in_place = request.level == volume->level && request.drives == volume->members &&
                          request.strip_blocks == volume->strip_blocks && request.offset == volume->offset;
    if (!in_place && sense_expand_ability().abilities == 0)
        throw management_error("without a cache module a volume can only grow on the drives that it has");

    // Another layout may have less room up to the next volume. The controller refuses that.
    config_buffer buffer = describe_change(*volume, request);
    if (buffer.big_blocks_on_volume != 0 && buffer.big_blocks_on_volume < volume->blocks) {
        if (change.blocks != 0)
            throw management_error("a volume can't shrink");
        buffer.big_blocks_on_volume = volume->blocks;
    }

    // An absent spare stays one, and is in nobody's way. An absent member is, and the controller's refusal names it.
    if (!(to_mask(request.drives) & ~to_mask(identify_controller().drives)))
        buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;

    // The answers may have taken seconds.
    if (const auto now = find_volume(unit); !now || is_down(*now))
        throw management_error("the volume has failed meanwhile");
    set_configuration(unit, buffer);
}

}  // namespace tarvo::host
