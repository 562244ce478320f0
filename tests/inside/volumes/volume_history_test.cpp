// What the start concludes from records that disagree, where it takes many starts and losses to get such ones.
#include "firmware/bkgnd/discovery/volume_history.h"

#include <memory>

#include "firmware/records/drives/drive_parms.h"
#include "tests/support/rig.h"

namespace tarvo::test {
namespace {

constexpr unsigned DISKS = 4;  // they are named by their indexes

// What a record says of volume 0. Volume 1 has all disks, so that any may be in service.
struct account {
    u32 save;
    u32 writing;  // 0: other firmware has saved it, and left no history
    std::vector<unsigned> holders, good, in_service;
};

std::unique_ptr<ris> record_of(const account &it, unsigned members, unsigned copies)
{
    auto record = std::make_unique<ris>();
    record->array_config.save_count = it.save;
    for (const unsigned unit : {0, 1}) {
        logical_data &volume = record->array_config.logical[unit].cfg;
        volume.set_volume_state(VOL_OK);
        volume.physical_drive_count = volume.drives_per_parity_group = u8(unit == 0 ? members : DISKS);
        volume.primary_drive_count = u8(volume.physical_drive_count / copies);
        volume.num_parity_groups = 1;
        volume.writing = it.writing;
        volume.age[0] = it.writing != 0;
        for (unsigned drive = 0; drive < MAX_DRIVES; drive++) {
            volume.spare_map[drive] = volume.drive_map[drive] = u8(drive);
            volume.set_member_state(drive, MEMBER_FAILED);
        }
    }
    for (const unsigned drive : it.good)
        record->array_config.logical[0].cfg.set_member_state(drive, MEMBER_OK);
    for (unsigned drive = 0; drive < DISKS; drive++) {
        record->disk.device[drive].identity[0] = drive_params[drive].serial_number[0] = u8(1 + drive);
        record->array_config.drive_status[drive] = DRIVE_STATUS_MISSING;
    }
    for (const unsigned drive : it.in_service)
        record->array_config.drive_status[drive] = DRIVE_STATUS_NORMAL;
    return record;
}

// Of each three accounts one is later than the next, and the last is later than the first.
TEST(VolumeHistory, ThatGoesRoundInACircleServesNothing)
{
    constexpr u32 WRITING = 0x80010001, LATER_WRITING = 0x80020001;
    const struct {
        unsigned members, copies;
        account accounts[3];
        u32 judged, rivals;
    } cases[] = {
        // Only save 28 has all it needs, and the others were made since.
        {2,
         1,
         {{28, WRITING, {1}, {0, 1}, {0, 1, 2}}, {52, WRITING, {3}, {0}, {3}}, {50, WRITING, {0}, {0}, {0, 2, 3}}},
         50,
         0},
        // Each has all that it needs.
        {3,
         3,
         {{30, WRITING, {0}, {0}, {0}}, {20, 0, {1}, {1}, {0, 1}}, {10, LATER_WRITING, {2}, {2}, {1, 2}}},
         30,
         0b110},
    };
    for (const auto &it : cases)
        in_own_process([&] {
            const rig module({.disks = 0});
            std::vector<std::unique_ptr<ris>> records;
            drive_ris_entry entries[MAX_DRIVES]{};
            for (const account &each : it.accounts) {
                records.push_back(record_of(each, it.members, it.copies));
                for (const unsigned drive : each.holders)
                    entries[drive] = {.drive_id = u8(drive), .copy = records.back().get()};
            }
            const volume_verdict verdict = judge_volume({records[0].get(), 0}, entries);
            EXPECT_EQ(verdict.latest.copy->array_config.save_count, it.judged);
            EXPECT_EQ(verdict.rivals, it.rivals);
        });
}

// As when it has replaced another member since it was pulled. It stands in another bay now.
TEST(VolumeHistory, KnowsADiskThatARecordListsTwice)
{
    const struct {
        std::vector<unsigned> good, in_service;
        unsigned index;
    } cases[] = {{{0}, {1}, 1}, {{0}, {}, 0}, {{}, {}, NO_DRIVE}};
    for (const auto &it : cases)
        in_own_process([&] {
            const rig module({.disks = 0});
            const auto record = record_of({.good = it.good, .in_service = it.in_service}, 2, 1);
            record->disk.device[1] = record->disk.device[0];
            drive_params[DISKS].serial_number[0] = record->disk.device[0].identity[0];
            const drive_ris_entry entries[MAX_DRIVES]{};
            EXPECT_EQ(index_in_copy(record.get(), DISKS, entries), it.index);
        });
}

}  // namespace
}  // namespace tarvo::test
