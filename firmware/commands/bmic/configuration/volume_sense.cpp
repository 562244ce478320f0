// The commands that tell the host's tools about a volume.
#include <cstring>

#include "firmware/base/arithmetic.h"
#include "firmware/bkgnd/erase/erase.h"
#include "firmware/bkgnd/expand/expand.h"
#include "firmware/bkgnd/rebuild/rebuild.h"
#include "firmware/bkgnd/surface/rapid_parity_init.h"
#include "firmware/board/nvram/boot_volumes.h"
#include "firmware/commands/bmic/configuration/volume_commands.h"
#include "firmware/commands/bmic/handler.h"
#include "firmware/commands/bmic/management_processor/host_wellness.h"
#include "firmware/protocol/bmic/volume_replies.h"
#include "firmware/protocol/ciss.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/geometry.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/volumes/raid/common/raid_api.h"
#include "firmware/volumes/raid/state/member_data.h"
#include "firmware/volumes/raid/state/spares.h"
#include "firmware/volumes/ris/ris_update.h"

namespace tarvo {
namespace {

constexpr u8 NOT_A_BIOS_DRIVE = 255;
constexpr u16 COMPATIBILITY_PORT = 2;

// ---- ID_UNIT

u8 bios_number_of(u8 unit)
{
    if (!bios_drive_map_valid)
        return 0;

    const ciss_lun address = ciss_volume_lun(unit);
    for (const bios_drive &entry : bios_drive_map)
        if (unit_in_use(unit) && (entry.flags & BIOS_DRIVE_IN_USE) &&
            memcmp(entry.lun_address, &address, sizeof address) == 0)
            return entry.bios_unit;
    return NOT_A_BIOS_DRIVE;
}

bool hidden_from_bios(unsigned unit)
{
    if (volume_state_attributes(encryption_pseudo_unit_state(unit_cfg(unit))) & VOL_ATTR_HIDDEN_FROM_BIOS)
        return true;
    if (!valid_primary_boot_vol() && !valid_secondary_boot_vol())
        return false;

    u16 primary, secondary;
    find_internal_boot_vols(&primary, &secondary);
    return unit != primary && unit != secondary;
}

u64 host_block_count(const logical_data *layout)
{
    return layout->blocks_on_volume >> layout->blk_size_shift_factor;
}

u16 host_block_bytes(const logical_data *layout)
{
    return static_cast<u16>(BLOCK_BYTES << layout->blk_size_shift_factor);
}

// ---- SENSE_UNIT_STATUS

void describe_layout(unit_status_reply &reply)
{
    reply.offset_to_failed_map = offsetof(unit_status_reply, failed_map);
    reply.offset_to_rebuilding_map = offsetof(unit_status_reply, rebuilding_map);
    reply.offset_to_active_spare_map = offsetof(unit_status_reply, active_spare_map);
    reply.offset_to_replaced_marked_ok_map = offsetof(unit_status_reply, replaced_marked_ok_map);
    reply.offset_to_spare_replaces = offsetof(unit_status_reply, spare_replaces);
    reply.offset_to_remapped_blocks = offsetof(unit_status_reply, remapped_blocks);
    reply.offset_to_rebuild_percentage = offsetof(unit_status_reply, drive_rebuild_percentage);
    reply.offset_to_single_path_map = offsetof(unit_status_reply, single_path_map);
    reply.offset_to_offline_map = offsetof(unit_status_reply, offline_map);
    reply.drives_covered = MAX_DRIVES;
    reply.total_length = offsetof(unit_status_reply, latest_map);
    reply.fixed_length = offsetof(unit_status_reply, failed_map);
}

void report_progress(unit_status_reply &reply, unsigned unit, const logical_data *layout, bool current)
{
    const unsigned target = rp.drive_rebuilding;
    const bool rebuilding =
        layout->volume_state == VOL_REBUILDING || get_logical_data(unit)->volume_state == VOL_REBUILDING;

    if (IoPathVars.rebuild_running && rebuilding && target < MAX_DRIVES) {
        const u64 blocks = get_logical_data(unit)->blocks_per_drive;
        const u64 left = rp.big_blocks_left_to_rebuild;
        reply.drive_rebuilding = static_cast<u16>(target);
        reply.drive_rebuild_percentage[target] = left < blocks ? static_cast<u8>((blocks - left) * 100 / blocks) : 0;
        reply.blocks_left_to_recover = left;
    } else if (current && reply.raw_state == VOL_EXPANDING) {
        reply.blocks_left_to_recover = xp.blocks_left_to_expand >> layout->blk_size_shift_factor;
    } else if (current && (reply.raw_state == VOL_RPI_ONGOING || reply.raw_state == VOL_RPI_PENDING)) {
        reply.blocks_left_to_recover =
            layout->offset_to_data + layout->blocks_per_drive - RPI_find_least_drive_progress(unit);
    }
}

void report_paths_and_offline(unit_status_reply &reply, const logical_data *layout, unsigned drive)
{
    if (!drive_params[drive].drive_present)
        return;
    if (drive_params[drive].offline)
        reply.offline_map |= drive_bit(drive);
    if ((layout->redundant_path_flags & PATHS_REDUNDANCY_LOST) && pal_device(drive).PathsPresent < 2)
        reply.single_path_map |= drive_bit(drive);
}

void report_drive_state(unit_status_reply &reply, const logical_data *layout, unsigned drive)
{
    const member_state_code state = layout->drive_state[drive];
    if (state == MEMBER_FAILED || state == MEMBER_WRONG)
        reply.failed_map |= drive_bit(drive);
    if (state == MEMBER_REBUILD || state == MEMBER_WRONG)
        reply.rebuilding_map |= drive_bit(drive);
    report_paths_and_offline(reply, layout, drive);
}

void report_drives(unit_status_reply &reply, const logical_data *layout)
{
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++) {
        const u8 member = layout->drive_map[slot];
        report_drive_state(reply, layout, member);
        if (layout->drive_state[member] == MEMBER_OK)
            reply.drive_rebuild_percentage[member] = 100;
        reply.remapped_blocks[slot] = global_ris->array_config.remap_data.remapped_blocks[slot].get();

        if (const unsigned spare = layout->occupant(slot); spare != member) {
            report_drive_state(reply, layout, spare);
            reply.active_spare_map |= drive_bit(spare);
            reply.spare_replaces[spare] = member;
        }
    }

    for (unsigned spare : bits_in(layout->spare_assignment_map.mask())) {
        if (!drive_params[spare].drive_present)
            reply.failed_map |= drive_bit(spare);
        report_paths_and_offline(reply, layout, spare);
    }
    reply.replaced_marked_ok_map = layout->replaced_marked_ok_map.mask();
}

void report_past(unit_status_reply &reply, const logical_data &volume)
{
    for (unsigned i = 0; i < std::size(reply.age); i++)
        reply.age[i] = volume.ages_given_up >> i & 1 ? 0 : volume.age[i].get();
    reply.writing[0] = volume.writing.get();
    std::ranges::copy(volume.written_until, &reply.writing[1]);
}

void report_flags(unit_status_reply &reply, unsigned unit, const logical_data *layout)
{
    reply.spare_status = layout->spare_status;
    reply.media_exchanged = sldd[unit].media_exchanged && can_be_accepted(unit);
    if (layout->volume_state == VOL_FAILED) {
        reply.latest_map = drives_holding_latest(unit);
        reply.outdated_map = drives_with_older_data(unit);
    }
    report_past(reply, *unit_cfg(unit));
    reply.cache_data_lost = global_ris->ctlr.lost_cache_volume_map.has(unit);
    if (global_ris->array_config.expand_stuff.failed_expand_volume_map.has(unit))
        reply.expand_failure = unit_status_reply::EXPAND_FAILED | unit_entry(unit)->expand.abort_reason;
    else if (lacks_progress(unit))
        reply.expand_failure = unit_status_reply::EXPAND_FAILED | EXPAND_NO_MODULE;
    reply.unit_flags = layout->unit_flags | bit_if(erase_pending(unit), UNIT_ERASE_PENDING);
    reply.no_access_yet_zones = layout->no_access_yet_zones.get();
    reply.no_write_yet_zones = layout->no_write_yet_zones.get();
    reply.unit_encryption_flags = layout->unit_encryption_flags;
    reply.additional_unit_encryption_flags = layout->additional_unit_encryption_flags;
    reply.redundant_path_flags = layout->redundant_path_flags;
}

void repeat_for_older_tools(unit_status_reply &reply)
{
    reply.narrow_blocks_left_to_recover = narrow_field(reply.blocks_left_to_recover);
    reply.oldest_drive_rebuilding = reply.old_drive_rebuilding = static_cast<u8>(reply.drive_rebuilding);
    reply.old_failed_map = reply.failed_map;
    reply.old_rebuilding_map = reply.rebuilding_map;
    reply.old_active_spare_map = reply.active_spare_map;
    reply.old_replaced_marked_ok_map = reply.replaced_marked_ok_map;
    reply.old_single_path_map = reply.single_path_map;
    for (unsigned i = 0; i < MAX_DRIVES; i++) {
        reply.old_spare_replaces[i] = static_cast<u8>(reply.spare_replaces[i]);
        reply.old_remapped_blocks[i] = reply.remapped_blocks[i];
    }
}

// ---- SENSE_CONFIG

void report_parameters(config_buffer &reply, const logical_data *layout)
{
    reply.configuration_signature = layout->configuration_signature;
    reply.split_config_sig = layout->split_config_sig;
    reply.compatibility_port_address = COMPATIBILITY_PORT;
    reply.surface_analysis_control = layout->surface.control;
    reply.more_unit_flags = layout->more_unit_flags;
    reply.operating_system = layout->operating_system;
    reply.controller_order = layout->controller_order;
    reply.additional_information = layout->additional_information;
    reply.bios_disable = layout->bios_disable;
    reply.drive_type_mix_flags = layout->drive_type_mix_allowance;
    reply.drive_parameter_table = layout->drive_parameter_table;
    memcpy(reply.scratch_pad, layout->scratch_pad, sizeof reply.scratch_pad);
}

void report_geometry(config_buffer &reply, const logical_data *layout)
{
    reply.data_distribution_mode = layout->data_distribution_mode;
    reply.fault_tolerance_mode = layout->fault_tolerance_mode;
    reply.distribution_factor = layout->distribution_factor;
    reply.num_parity_groups = layout->num_parity_groups;
    reply.backed_out_write_drives = layout->backed_out_write_drives;
    reply.parity_distribution_mode = layout->parity_distribution_mode;
    reply.parity_shift_factor = layout->parity_shift_factor;

    reply.block_size_in_bytes = host_block_bytes(layout);
    reply.big_blocks_on_volume = host_block_count(layout);
    reply.blocks_on_volume = narrow_field(host_block_count(layout));
    reply.extended_offset_to_data = layout->offset_to_data;
    reply.offset_to_data = narrow_field(layout->offset_to_data);
    reply.extended_blocks_per_drive = layout->blocks_per_drive;
    reply.blocks_per_drive = narrow_field(layout->blocks_per_drive);

    if (parity_stripe_blocks(layout->fault_tolerance_mode, layout->blocks_per_row, layout->drives_per_parity_group,
                             layout->primary_drive_count,
                             layout->distribution_factor) > get_max_safe_parity_stripe_blocks())
        reply.configuration_flags |= CONFIG_STRIPE_TOO_LARGE;
}

void report_members(config_buffer &reply, const logical_data *layout)
{
    reply.controller_physical_drive_count = global_ris->array_config.configured_drive_count.get();
    reply.logical_unit_physical_drive_count = layout->physical_drive_count;
    reply.logical_unit_parity_drive_count =
        static_cast<u16>(layout->physical_drive_count - layout->primary_drive_count * group_count(layout));
    for (unsigned slot = 0; slot < layout->physical_drive_count; slot++)
        reply.extended_physical_drive_list[slot] = layout->drive_map[slot].get();

    reply.big_drive_assignment_map[0] = reply.extended_drive_assignment_map = member_mask(layout);
    reply.big_spare_assignment_map[0] = reply.extended_spare_assignment_map = layout->spare_assignment_map.mask();
}

}  // namespace

handler_result bmic_identify_logical_drive(logical_request *lreq)
{
    const u8 unit = lreq->unit;
    identify_unit_reply reply{.bios_unit = bios_number_of(unit), .volume_identifier = NO_VOLUME_IDENTIFIER};
    if (!unit_in_use(unit))
        return finish_with_reply(lreq, reply);

    const logical_data *layout = unit_cfg(unit);
    reply.block_size = host_block_bytes(layout);
    reply.block_count = host_block_count(get_logical_data(unit));
    reply.narrow_block_count = narrow_field(reply.block_count);
    reply.drive_parameter_table = layout->drive_parameter_table;
    reply.fault_tolerance_mode = layout->fault_tolerance_mode;
    reply.bios_disable = layout->bios_disable | bit_if(hidden_from_bios(unit), BIOS_DISABLED);
    reply.volume_identifier = unit_entry(unit)->volume_identifier;
    memcpy(reply.volume_label, unit_entry(unit)->volume_label, sizeof reply.volume_label);
    memcpy(reply.inquiry_vpd_page_83_id, layout->page_83_data, sizeof reply.inquiry_vpd_page_83_id);
    return finish_with_reply(lreq, reply);
}

handler_result bmic_sense_logical_drive_status(logical_request *lreq)
{
    const unsigned unit = lreq->unit;
    unit_status_reply reply{.unit_status = VOL_UNUSED};
    describe_layout(reply);

    if (interrupts_off lock; unit_in_use(unit)) {
        const bool current = lreq->command != BMIC_SENSE_ORIG_UNIT_STATUS;
        const logical_data *layout = current ? unit_cfg(unit) : get_logical_data(unit);
        (void)update_logical_unit_redundant_path_flags(true, unit);  // a question saves nothing: the next save does

        get_unit_status(unit, &reply.unit_status, &reply.raw_state, nullptr, layout);
        report_progress(reply, unit, layout, current);
        report_drives(reply, layout);
        report_flags(reply, unit, layout);
        repeat_for_older_tools(reply);
    }
    return finish_with_reply(lreq, reply);
}

handler_result bmic_sense_configuration(logical_request *lreq)
{
    const unsigned unit = lreq->unit;
    config_buffer reply{};
    reply.describe_layout();

    if (unit_in_use(unit)) {
        const logical_data *layout = lreq->command == BMIC_SENSE_ORIG_CONFIG ? get_logical_data(unit) : unit_cfg(unit);
        report_parameters(reply, layout);
        report_geometry(reply, layout);
        report_members(reply, layout);
        if (expand_pending(unit))
            reply.configuration_flags |= CONFIG_EXPANSION_QUEUED;
    }
    return finish_with_reply(lreq, reply);
}

handler_result bmic_sense_mirror_drive_pair_info(logical_request *lreq)
{
    if (!unit_in_use(lreq->unit))
        return finish_command(lreq, STATUS_INVALID);

    const logical_data *layout = unit_cfg(lreq->unit);
    const fault_tolerance_code level = layout->fault_tolerance_mode;
    if (level != FT_RAID1 && level != FT_RAID51 && level != FT_NWAY_MIRROR)
        return finish_command(lreq, STATUS_INVALID);

    constexpr u16 FIXED_LENGTH = offsetof(mirror_pairs_reply, partner);
    mirror_pairs_reply reply{.offset_to_partner = FIXED_LENGTH,
                             .drives_covered = MAX_DRIVES,
                             .total_length = sizeof reply,
                             .fixed_length = FIXED_LENGTH};
    for (u16 drive = 0; drive < MAX_DRIVES; drive++)
        reply.partner[drive] = drive;

    const unsigned drives = layout->physical_drive_count;
    for (unsigned slot = 0; slot < drives; slot++) {
        const unsigned entry = level == FT_NWAY_MIRROR ? slot % layout->primary_drive_count
                                                       : layout->drive_map[(slot + drives / 2) % drives].get();
        reply.partner[layout->drive_map[slot]] = static_cast<u16>(entry);
    }
    memcpy(reply.old_partner, reply.partner, sizeof reply.partner);
    return finish_with_reply(lreq, reply);
}

}  // namespace tarvo
