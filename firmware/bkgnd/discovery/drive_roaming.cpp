// The record knows a drive by its index, so when drives have moved, everything that it says about them moves too.
// All moves are made at once, as one permutation of the indexes: done one by one they would overwrite each other.
//
// Tests: tests/outside/configuration/configuration_roaming_test.cpp.
#include "firmware/bkgnd/discovery/drive_roaming.h"

#include <algorithm>

#include "firmware/bkgnd/discovery/box_roaming.h"
#include "firmware/bkgnd/discovery/load_config.h"
#include "firmware/bkgnd/discovery/volume_history.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/membership.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {
namespace {

struct drive_moves {
    u8 to[MAX_DRIVES];
    u8 from[MAX_DRIVES];
    u32 sources;  // the old indexes whose new one is settled
    u32 targets;  // the new indexes that are taken
    bool any;
};

void settle(drive_moves &moves, unsigned from, unsigned to)
{
    moves.to[from] = static_cast<u8>(to);
    moves.from[to] = static_cast<u8>(from);
    moves.sources |= drive_bit(from);
    moves.targets |= drive_bit(to);
}

void MoveDrive(drive_moves &moves, unsigned from, unsigned to)
{
    settle(moves, from, to);
    if (from != to) {
        UART_Print(0, "MoveDrive: D%03u was previously in position D%03u\n", to, from);
        moves.any = true;
    }
}

// A member that has missed saves is known by its serial number. If no volume needs it any more, it is only moved out of
// another member's place: in a bay of its own, somebody may be keeping it.
void follow_serial_numbers(drive_moves &moves, const ris *chosen, const drive_ris_entry *drives)
{
    u32 needed = 0;
    for (unsigned unit : units_in_use(chosen)) {
        const volume_account account{chosen, unit};
        const u32 good = good_indexes(account);
        needed |= serves(account, good) ? good : good | member_mask(&account.layout());
    }

    for (unsigned drive : bits_in(~moves.targets)) {
        const unsigned index = drives[drive].copy ? index_in_copy(chosen, drive, drives) : NO_DRIVE;
        if (index != NO_DRIVE && !(moves.sources & drive_bit(index)) &&
            ((needed & drive_bit(index)) || configured(drive)))
            MoveDrive(moves, index, drive);
    }
}

// A bay whose drive can't say where it was is known to have moved when its box has.
void follow_boxes(drive_moves &moves, drive_ris_entry *drives)
{
    GetDriveMoveMapFromBoxMvmnt(drives);
    for (unsigned to : bits_in(~moves.targets)) {
        const unsigned from = drives[to].box_move_source;
        if (from == to || !configured(from) || (moves.sources & drive_bit(from)))
            continue;

        if (drive_params[from].drive_present)
            UART_Print(0, "Box move based RIS inconsistent(or spare) drive position change from %u to %u\n", from, to);
        else
            UART_Print(0, "Box move based RIS missing drive position change from %u to %u\n", from, to);
        MoveDrive(moves, from, to);
    }
}

// Every other index stays, unless a drive has taken it. It then gets the index which that chain of moves has left
// free, so a member that is missing or out of date still has a place of its own.
void settle_the_rest(drive_moves &moves)
{
    for (unsigned from : bits_in(~moves.sources)) {
        unsigned to = from;
        while (moves.targets & drive_bit(to))
            to = moves.from[to];
        settle(moves, from, to);
    }
}

template <typename T>
void move_entries(const drive_moves &moves, T *table)
{
    T before[MAX_DRIVES];
    std::copy_n(table, MAX_DRIVES, before);
    for (unsigned from = 0; from < MAX_DRIVES; from++)
        table[moves.to[from]] = before[from];
}

void renumber(const drive_moves &moves, shared<u8> *indexes, unsigned count)
{
    for (unsigned i = 0; i < count; i++)
        if (indexes[i] < MAX_DRIVES)
            indexes[i] = moves.to[indexes[i]];
}

template <unsigned Drives>
void renumber(const drive_moves &moves, ris_bitmap<u16, Drives> &set)
{
    u32 moved = 0;
    for (unsigned from : bits_in(set.mask()))
        moved |= drive_bit(moves.to[from]);
    set.assign(moved);
}

void move_states(const drive_moves &moves, logical_data &layout)
{
    member_state_code before[MAX_DRIVES];
    std::copy_n(layout.drive_state, MAX_DRIVES, before);
    for (unsigned from = 0; from < MAX_DRIVES; from++)
        layout.set_member_state(moves.to[from], before[from]);
}

void move_layout(const drive_moves &moves, logical_data &layout)
{
    renumber(moves, layout.drive_map, layout.physical_drive_count);
    move_states(moves, layout);
    move_entries(moves, layout.spare_map);
    renumber(moves, layout.spare_map, MAX_DRIVES);
    renumber(moves, layout.spare_assignment_map);
    renumber(moves, layout.replaced_marked_ok_map);
    renumber(moves, layout.catching_up_map);
    renumber(moves, layout.old_image_map);
}

void move_record(const drive_moves &moves)
{
    ris_array &array = global_ris->array_config;
    for (unsigned unit : units_in_use())
        for_each_layout(global_ris.get(), unit, [&](logical_data &layout) { move_layout(moves, layout); });

    move_entries(moves, global_ris->disk.device);
    move_entries(moves, global_ris->disk.erase);
    move_entries(moves, array.drive_status);
    move_entries(moves, array.drive_failure_reason);
    move_entries(moves, array.remap_data.remapped_blocks);
    move_entries(moves, array.spare_replaces);
    renumber(moves, array.spare_replaces, MAX_DRIVES);
    renumber(moves, &array.remap_data.drive, 1);

    for (rebuild_progress_record &progress : array.rebuild_progress)
        progress = {};
}

}  // namespace

bool MoveDrives(const ris *chosen, drive_ris_entry *drives)
{
    drive_moves moves{};
    for (unsigned drive = 0; drive < MAX_DRIVES; drive++)
        if (drives[drive].selected)
            MoveDrive(moves, drives[drive].drive_id, drive);
    follow_serial_numbers(moves, chosen, drives);
    follow_boxes(moves, drives);
    if (!moves.any)
        return false;

    settle_the_rest(moves);
    move_record(moves);
    swapped_cables |= IMPORT_DRIVES_MOVED;
    return true;
}

void exchange_indexes(unsigned one, unsigned other)
{
    drive_moves moves{};
    settle(moves, one, other);
    settle_the_rest(moves);
    move_record(moves);
}

}  // namespace tarvo
