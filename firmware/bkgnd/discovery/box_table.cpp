#include "firmware/bkgnd/discovery/box_table.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "firmware/base/arithmetic.h"
#include "firmware/board/hw/board/board.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"
#include "firmware/volumes/ris/save_ris.h"

namespace tarvo {

u32 replaced_box_map;

namespace {

// What has become of each box of the table. The sets have a bit for each recorded index.
struct box_fates {
    u8 index_now[RIS_BOXES];
    u32 outdated;    // the entry has to be written again
    u32 missing;     // it is nowhere
    u32 displaced;   // it is missing, and another has its index
    u32 referenced;  // an absent member or spare was in it
};

ris_box &entry_of(unsigned box)
{
    return global_ris->disk.box[box];
}

bool is_backplane(const ris_box &entry)
{
    return entry.protocol == BOX_I2C_CARRIERS || entry.protocol == BOX_I2C_BACKPLANE_CONTROLLER;
}

bool is_present_expander(u32 device)
{
    return device != 0 && pal_device(device).DevPresStatus && is_expander(pal_device(device));
}

bool ris_box_id_matches_exp_in_box(const ris_box &entry, const box_record &box)
{
    const u64 recorded = load_be64(entry.identifier);
    return box.num_expanders != 0 && std::ranges::any_of(box.exp_dev_index, [&](u32 expander) {
               if (!is_present_expander(expander))
                   return false;
               PALDeviceInfo &device = pal_device(expander);
               const u64 box_id = pal_expander(expander).BoxID;
               if (entry.flags & RIS_BOX_EXPANDER_ID)
                   return (device.Flags & DEV_FLAG_OWN_BOX_ID) && recorded == box_id;
               return recorded == load_be64(active_path(device).WWN) ||
                      (box_id != 0 && PAL_API_GenerateBoxID(entry.identifier, device.NumPhys) == box_id);
           });
}

ris_box entry_for(const box_record &box)
{
    ris_box entry = {.protocol = box.protocol,
                     .box_on_port = box.box_on_port,
                     .flags = RIS_BOX_REGISTERED | bit_if(box.external != 0, RIS_BOX_EXTERNAL),
                     .first_bay_index = box.first_bay_index,
                     .num_drive_entries = box.num_drive_entries};
    board_connector_name_to_qv_format(&entry.connector_name, box.connector_name);

    const u16 *expander = std::ranges::find_if(box.exp_dev_index, is_present_expander);
    if (expander == std::end(box.exp_dev_index))
        return entry;
    if (pal_device(*expander).Flags & DEV_FLAG_OWN_BOX_ID) {
        store_be64(entry.identifier, pal_expander(*expander).BoxID);
        entry.flags |= RIS_BOX_EXPANDER_ID;
    } else {
        std::ranges::copy(active_path(pal_device(*expander)).WWN, entry.identifier);
    }
    return entry;
}

void update_box_tbl_in_ris(unsigned index)
{
    entry_of(index) = sas_enclosure[index].present ? entry_for(sas_enclosure[index]) : ris_box{};
}

void follow_box(box_fates &fates, unsigned index)
{
    const ris_box &entry = entry_of(index);
    box_record &box = sas_enclosure[index];
    const u32 bit = 1u << index;
    const ris_box as_it_is = entry_for(box);

    if (box.present && is_backplane(entry) && !box.is_backplane()) {
        fates.missing |= bit;
        fates.displaced |= bit;
        fates.outdated |= bit;
    } else if (box.present && (is_backplane(entry) || ris_box_id_matches_exp_in_box(entry, box))) {
        if (entry.connector_name != as_it_is.connector_name || entry.first_bay_index != as_it_is.first_bay_index)
            fates.outdated |= bit;
    } else if (const u32 now = box.present || entry.protocol == BOX_SES ? regd_box_in_current_tbl(entry) : MAX_BOXES;
               now != MAX_BOXES) {
        fates.index_now[index] = static_cast<u8>(now);
        fates.outdated |= bit | 1u << now;
    } else if (box.present) {
        fates.missing |= bit & ~replaced_box_map;
        fates.displaced |= bit & ~replaced_box_map;
        fates.outdated |= bit;
    } else {
        // The host is told where the box of an absent drive used to be.
        board_convert_qv_connector_format(box.connector_name, &entry.connector_name);
        box.box_on_port = entry.box_on_port;
        fates.missing |= bit;
    }
}

pal_device_type type_wanted_by(const logical_data &volume)
{
    const drive_type_rule rule = volume.drive_type_mix_allowance;
    return rule == DRIVE_RULE_SATA || rule == DRIVE_RULE_SATA_SSD || rule == DRIVE_RULE_SATA_HDD ? PAL_DEV_SATA
                                                                                                 : PAL_DEV_SAS;
}

// An absent drive has no box to ask, so the record tells where it was. Returns whether the record has changed.
bool place_absent_drive(box_fates &fates, unsigned drive, const logical_data &volume)
{
    drive_parms &params = drive_params[drive];
    ris_device &recorded = global_ris->disk.device[drive];
    const ris_device before = recorded;

    if (possibly_kc_drive.has(drive) && params.phys_bay_in_box != 0) {
        recorded.box_index = params.box_index;
        recorded.bay = params.phys_bay_in_box;
    }
    const bool never_seen = !is_sas_or_sata(pal_device(drive)) || params.init_failure_reason == FAIL_NONE;
    if (never_seen)
        pal_device(drive).DeviceType = type_wanted_by(volume);

    const u8 box = recorded.box_index;
    if (box < RIS_BOXES && (fates.missing >> box & 1))
        fates.referenced |= 1u << box;
    else if (box < RIS_BOXES)
        recorded.box_index = fates.index_now[box];

    if (never_seen || params.phys_bay_in_box == 0) {
        params.box_index = box < RIS_BOXES && (fates.displaced >> box & 1) ? u8{MAX_BOXES} : recorded.box_index;
        params.phys_bay_in_box = recorded.bay;
    }
    return recorded.box_index != before.box_index || recorded.bay != before.bay;
}

// A directly attached drive is left alone: its index tells its backplane and its bay, whatever a record says that was
// written on another board.
bool place_absent_drives(box_fates &fates)
{
    bool changed = false;
    for (unsigned drive = PALMGR.MaxDirectAttachDevices; drive < MAX_DRIVES; drive++) {
        if (drive_params[drive].drive_present || drive_params[drive].non_disk_device_present)
            continue;
        for (const unsigned unit : units_in_use()) {
            if (drive_in_unit(drive, unit) || spare_for_unit(drive, unit)) {
                changed |= place_absent_drive(fates, drive, *unit_cfg(unit));
                break;
            }
        }
    }
    return changed;
}

// Returns whether the entry of a shelf has changed.
bool update_entry(const box_fates &fates, unsigned index)
{
    ris_box &entry = entry_of(index);
    const ris_box before = entry;

    if (!sas_enclosure[index].present && (fates.referenced >> index & 1))
        entry.flags |= RIS_BOX_MISSING;
    else if (!sas_enclosure[index].present || !(entry.flags & RIS_BOX_REGISTERED) || (entry.flags & RIS_BOX_MISSING) ||
             (fates.outdated >> index & 1))
        update_box_tbl_in_ris(index);

    const auto is_shelf = [](const ris_box &it) { return (it.flags & RIS_BOX_REGISTERED) && !is_backplane(it); };
    return (is_shelf(before) || is_shelf(entry)) && memcmp(&before, &entry, sizeof entry) != 0;
}

bool table_has_gap()
{
    bool free_entry_seen = false;
    bool gap = false;
    for (unsigned index = PALReservedIntBoxIndices; index < RIS_BOXES; index++) {
        const ris_box_bits flags = entry_of(index).flags;
        if (flags & RIS_BOX_MISSING)
            return false;
        gap |= free_entry_seen && (flags & RIS_BOX_REGISTERED);
        free_entry_seen |= !(flags & RIS_BOX_REGISTERED);
    }
    return gap;
}

}  // namespace

u32 regd_box_in_current_tbl(const ris_box &entry)
{
    interrupts_off lock;
    for (u32 index = 0; entry.identifier[0] != 0 && index < MAX_BOXES; index++) {
        const box_record *box = present_box(index);
        if (box && !is_enclosure_behind_hba_connector(index) &&
            (box->protocol == BOX_SES ||
             (box->protocol == BOX_UNMANAGED && box->num_drive_entries == entry.num_drive_entries)) &&
            ris_box_id_matches_exp_in_box(entry, *box))
            return index;
    }
    return MAX_BOXES;
}

// Nothing is ever looked up by the entry of a backplane, so a change there waits for the next save. A start that finds
// too few of a volume's disks must not write the record only because they sit in another server.
bool UpdateBoxMove()
{
    box_fates fates = {};
    std::iota(std::begin(fates.index_now), std::end(fates.index_now), 0);

    interrupts_off lock;
    u32 ours = 0;
    for (unsigned index = 0; index < RIS_BOXES; index++)
        if (!is_enclosure_behind_hba_connector(index))
            ours |= 1u << index;
    for (const unsigned index : bits_in(ours))
        if (entry_of(index).flags & RIS_BOX_REGISTERED)
            follow_box(fates, index);

    bool changed = place_absent_drives(fates);
    for (const unsigned index : bits_in(ours))
        changed |= update_entry(fates, index);

    if (table_has_gap()) {
        for (unsigned index = 0; index < RIS_BOXES; index++)
            update_box_tbl_in_ris(index);
        UART_Print(0, "Updated full box tbl in RIS\n");
        changed = true;
    }
    return changed;
}

void update_present_boxes_in_ris()
{
    interrupts_off lock;
    for (unsigned index = 0; index < RIS_BOXES; index++)
        if (sas_enclosure[index].present)
            update_box_tbl_in_ris(index);
}

}  // namespace tarvo
