// A disk that is pulled from a volume and replaced keeps the record which it had then. If the volume is deleted later,
// that record alone looks like one that brings a volume from another controller. The list tells them apart.
//
// Tests: tests/outside/configuration/deleted_volumes_test.cpp.
#include "firmware/volumes/ris/deleted_volumes.h"

#include <algorithm>
#include <cstring>

#include "firmware/base/checksum.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/records/volumes/load_state.h"
#include "firmware/records/volumes/membership.h"

namespace tarvo {
namespace {

void list_identifier(const u8 *identifier)
{
    auto &list = global_ris->ctlr.deleted_volumes;
    if (is_buffer_zero(identifier, sizeof *list))
        return;
    memmove(list[1], list[0], sizeof list - sizeof *list);
    memcpy(list[0], identifier, sizeof *list);
}

bool lists(const ris *record, const u8 *identifier)
{
    return std::ranges::any_of(record->ctlr.deleted_volumes,
                               [=](const auto &entry) { return memcmp(entry, identifier, sizeof entry) == 0; });
}

bool exists(const u8 *identifier)
{
    for (unsigned unit : units_in_use())
        if (memcmp(unit_cfg(unit)->page_83_data, identifier, sizeof(logical_data::page_83_data)) == 0)
            return true;
    return false;
}

// A failed volume may have other disks in its members' bays, which nobody has accepted.
bool is_at_hand(const logical_data &volume, unsigned drive)
{
    const bool is_another = volume.drive_state[drive] == MEMBER_REBUILD || volume.replaced_marked_ok_map.has(drive);
    return drive_params[drive].drive_present && !(drives_left_alone & drive_bit(drive)) &&
           !(volume.volume_state == VOL_FAILED && is_another);
}

}  // namespace

void list_deleted_volume(const logical_data &volume)
{
    // A member that is absent may have gone on with the volume elsewhere.
    if ((member_mask(&volume) & ~drives_where([&](unsigned drive) { return is_at_hand(volume, drive); })) == 0)
        list_identifier(volume.page_83_data);
}

void list_deleted_volumes_of(const ris *copy)
{
    for (unsigned place = count_of(copy->ctlr.deleted_volumes); place-- > 0;)
        if (const u8 *identifier = copy->ctlr.deleted_volumes[place];
            !lists(global_ris, identifier) && !exists(identifier))
            list_identifier(identifier);
}

bool lists_as_deleted(const ris *record, const logical_data &volume)
{
    return lists(record, volume.page_83_data);
}

}  // namespace tarvo
