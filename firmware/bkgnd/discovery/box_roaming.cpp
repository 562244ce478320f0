// A scan gives out box numbers and drive indexes in the order in which it meets the shelves. With one missing, the next
// would get its drives' indexes, and those disks would be taken for the replacements of members that are only away. So
// the shelves that are there are moved out of its way, and it finds its indexes free when it is plugged in.
//
// Tests: tests/inside/enclosures/shelf_roaming_test.cpp.
#include "firmware/bkgnd/discovery/box_roaming.h"

#include <algorithm>
#include <bit>

#include "firmware/bkgnd/discovery/box_table.h"
#include "firmware/drives/drive/identify/device_info.h"
#include "firmware/drives/encl/carrier/tray_save.h"
#include "firmware/drives/encl/drive_leds.h"
#include "firmware/drives/encl/ses/shelf_bays.h"
#include "firmware/ports/pal/links/expander_identity.h"
#include "firmware/ports/pal/pal_manager.h"
#include "firmware/records/drives/drive.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

// Sets of boxes and of drive indexes have a bit for each.
struct box_moves {
    u32 missing;
    u32 boxes_taken;
    u32 drives_taken;

    // What each box that is there is to get.
    u8 number[MAX_BOXES];
    u8 first_drive[MAX_BOXES];
};

const ris_box &entry_of(unsigned box)
{
    return global_ris->disk.box[box];
}

bool is_recorded_shelf(const ris_box &entry)
{
    return (entry.flags & RIS_BOX_REGISTERED) && entry.protocol == BOX_SES;
}

bool is_shelf(u32 box)
{
    return present_box(box) && !sas_enclosure[box].is_backplane();
}

// Only the indexes that a drive behind an expander can have.
u32 range(u32 first, u32 count)
{
    return drives_where(
        [=](u32 it) { return it >= std::max(first, PALMGR.MaxDirectAttachDevices) && it < first + count; });
}

u32 recorded_range(const ris_box &entry)
{
    return range(entry.first_bay_index, entry.num_drive_entries);
}

u32 drives_of(const box_record &box)
{
    u32 drives = 0;
    for (const u32 expander : box.exp_dev_index)
        drives |= drives_behind_expander(expander);
    return drives;
}

// The entry that the record has for a box that is there, or null.
const ris_box *recorded_as(u32 box)
{
    for (const ris_box &entry : global_ris->disk.box)
        if (is_recorded_shelf(entry) && regd_box_in_current_tbl(entry) == box)
            return &entry;
    return nullptr;
}

// ---- Which shelves are missing

// A new shelf stands where the recorded one stood, and no disk of either has been moved between shelves.
bool is_replaced(u32 index, const drive_ris_entry *drives)
{
    if (!is_shelf(index) || is_enclosure_behind_hba_connector(index) || recorded_as(index))
        return false;
    const u32 recorded = recorded_range(entry_of(index));
    const u32 present = range(sas_enclosure[index].first_bay_index, sas_enclosure[index].num_drive_entries);
    if (!(recorded & present) || (recorded & ~present & drives_where(configured)))
        return false;

    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        const drive_ris_entry &disk = drives[drive];
        const bool is_inside = recorded & drive_bit(drive);
        const bool was_inside = disk.copy && disk.drive_id < MAX_DRIVES && (recorded & drive_bit(disk.drive_id));
        if (is_inside ? disk.copy && !was_inside : disk.selected && was_inside && configured(disk.drive_id))
            return false;
    }
    return true;
}

u32 find_missing_boxes(const drive_ris_entry *drives)
{
    u32 missing = 0;
    replaced_box_map = 0;
    for (u32 index = 0; index < RIS_BOXES; index++) {
        const ris_box &entry = entry_of(index);
        if (!is_recorded_shelf(entry) || regd_box_in_current_tbl(entry) != MAX_BOXES)
            continue;
        if (is_replaced(index, drives)) {
            UART_Print(0, "Box %u replacement detected!\n", index);
            replaced_box_map |= 1u << index;
        } else if (recorded_range(entry) & drives_where(configured)) {
            missing |= 1u << index;
        }
    }
    return missing;
}

// ---- Where the others go

// The shelves stay in their order, and so one that stood behind a missing one gets its old number back.
bool choose_numbers(box_moves &moves)
{
    for (u32 index = 0; index < MAX_BOXES; index++) {
        if (!is_shelf(index))
            continue;
        u32 number = index;
        while (number < MAX_BOXES && (moves.boxes_taken >> number & 1))
            number = std::max<u32>(number + 1, PALReservedIntBoxIndices);
        if (number == MAX_BOXES)
            return false;
        moves.number[index] = static_cast<u8>(number);
        moves.boxes_taken |= 1u << number;
    }
    return true;
}

// Takes the range for the shelf, if it is free.
bool try_range(box_moves &moves, u32 index, u32 first)
{
    const box_record &box = sas_enclosure[index];
    const u32 wanted = range(first, box.num_drive_entries);
    const u64 bays = u64{drives_of(box)} >> box.first_bay_index << first;
    if (first < PALMGR.MaxDirectAttachDevices || bays >> PALMGR.MgmtDevEndIndex ||
        ((wanted | bays) & moves.drives_taken))
        return false;
    moves.first_drive[index] = static_cast<u8>(first);
    moves.drives_taken |= wanted | static_cast<u32>(bays);
    return true;
}

// The shelves that the record knows go back to where they were: all of them fitted then.
bool choose_ranges(box_moves &moves)
{
    u32 left = 0;
    u32 in_shelves = 0;
    for (u32 index = 0; index < MAX_BOXES; index++) {
        if (is_shelf(index) && drives_of(sas_enclosure[index]) != 0)
            left |= 1u << index;
        in_shelves |= drives_of(sas_enclosure[index]);
    }
    moves.drives_taken |= drives_where(disk_has_link) & ~in_shelves;

    for (const u32 index : bits_in(left))
        if (const ris_box *entry = recorded_as(index);
            entry && entry->first_bay_index < MAX_DRIVES && try_range(moves, index, entry->first_bay_index))
            left &= ~(1u << index);
    for (const u32 index : bits_in(left))
        if (try_range(moves, index, sas_enclosure[index].first_bay_index))
            left &= ~(1u << index);
    for (const u32 index : bits_in(left))
        for (u32 first = 0; first < MAX_DRIVES && (left >> index & 1); first++)
            if (try_range(moves, index, first))
                left &= ~(1u << index);
    return left == 0;
}

// ---- Moving

void move_drives(const box_moves &moves, drive_ris_entry *drives)
{
    // For each index, where what is now at it has to go.
    u8 destination[MAX_DRIVES];
    std::ranges::fill(destination, MAX_DRIVES);
    for (u32 index = 0; index < MAX_BOXES; index++) {
        box_record &box = sas_enclosure[index];
        for (const u32 drive : bits_in(drives_of(box)))
            destination[drive] = static_cast<u8>(drive - box.first_bay_index + moves.first_drive[index]);
        box.first_bay_index = moves.first_drive[index];
    }

    // Each exchange brings one drive to where it stays.
    for (u32 drive = 0; drive < MAX_DRIVES; drive++) {
        for (u32 to; (to = destination[drive]) != MAX_DRIVES && to != drive;) {
            PAL_MGR_ExchangeDrives(drive, to);
            std::swap(drives[drive], drives[to]);
            std::swap(destination[drive], destination[to]);
        }
    }

    const auto end_of_ranges = static_cast<u16>(std::bit_width(moves.drives_taken));
    PALMGR.PersistentEntries = std::max(PALMGR.PersistentEntries, end_of_ranges);
}

void move_box(u32 from, u8 to)
{
    std::swap(sas_enclosure[from], sas_enclosure[to]);
    for (const u32 expander : sas_enclosure[to].exp_dev_index)
        if (expander != 0)
            pal_expander(expander).BoxIndex = to;
    for (u32 device = PALMGR.MaxDirectAttachDevices; device <= PAL_TOP_MGMT_INDEX; device++)
        if (drive_params[device].box_index == from)
            drive_params[device].box_index = to;
}

// What was left for the background task to write names the drives by their old indexes.
void renew_notes_for_background()
{
    for (u32 index = 0; index < MAX_BOXES; index++)
        rewrite_box_leds(index);
    for (u32 drive = PALMGR.MaxDirectAttachDevices; drive < MAX_DRIVES; drive++) {
        forget_tray_note(drive);
        save_vexal_carrier_tray_data(drive, FAIL_NONE, TRAY_SAVE_INSTALLED);
    }
}

// The port layer will take the missing shelf for one that has been unplugged.
void keep_place(u32 index)
{
    const ris_box &entry = entry_of(index);
    pal_persistent_expander &record = PAL_API_NewPersistentExpInfo();
    std::ranges::copy(entry.identifier, record.WWN);
    record.BoxIndex = static_cast<u8>(index);
    record.Flags |= entry.flags & RIS_BOX_EXPANDER_ID ? FEI_DIRECT_PHYS_ONLY | FEI_WWN_IS_BOX_ID : FEI_DIRECT_PHYS_ONLY;

    std::ranges::fill(record.PhyToIndex, PAL_ATTACHED_NOTHING);
    for (const u32 drive : bits_in(recorded_range(entry)))
        record.PhyToIndex[drive - entry.first_bay_index] = static_cast<u16>(drive);

    UART_Print(0, "  Box %02u: %.*s[%02u] D%03u - D%03u\n", index, int{sizeof entry.connector_name},
               reinterpret_cast<const char *>(&entry.connector_name), entry.box_on_port, entry.first_bay_index,
               entry.first_bay_index + entry.num_drive_entries - 1);
}

}  // namespace

void HandleMissingBox(drive_ris_entry *drives)
{
    interrupts_off lock;
    box_moves moves = {.missing = find_missing_boxes(drives)};
    if (moves.missing == 0)
        return;
    moves.boxes_taken = moves.missing;
    for (const u32 index : bits_in(moves.missing))
        moves.drives_taken |= recorded_range(entry_of(index));
    for (u8 index = 0; index < MAX_BOXES; index++) {
        moves.number[index] = index;
        moves.first_drive[index] = sas_enclosure[index].first_bay_index;
    }

    if (!choose_numbers(moves))
        return UART_Print(0, "No room for missing configured boxes in box table!\n");
    if (!choose_ranges(moves))
        return UART_Print(0, "No room for drives of missing boxes in device table!\n");

    move_drives(moves, drives);
    for (u32 index = MAX_BOXES; index-- > 0;)  // from the top, as all move up
        if (moves.number[index] != index)
            move_box(index, moves.number[index]);
    renew_notes_for_background();

    UART_Print(0, "\nFollowing boxes with configured drives missing:\n");
    for (const u32 index : bits_in(moves.missing))
        keep_place(index);
    UART_Print(0, " (present boxes and drives moved to accommodate the above!)\n\n");
}

void GetDriveMoveMapFromBoxMvmnt(drive_ris_entry *drives)
{
    for (u8 drive = 0; drive < MAX_DRIVES; drive++)
        drives[drive].box_move_source = drive;

    interrupts_off lock;
    for (const ris_box &entry : global_ris->disk.box) {
        const box_record *box = is_recorded_shelf(entry) ? present_box(regd_box_in_current_tbl(entry)) : nullptr;
        if (!box || box->num_drive_entries == 0)
            continue;
        for (const u32 was : bits_in(recorded_range(entry)))
            if (const u32 now = was - entry.first_bay_index + box->first_bay_index; now < MAX_DRIVES)
                drives[now].box_move_source = static_cast<u8>(was);
    }
}

}  // namespace tarvo
