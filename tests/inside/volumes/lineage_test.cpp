// What a volume has on record of its past.
#include "firmware/volumes/ris/lineage.h"

#include "firmware/base/crc32.h"
#include "firmware/records/drives/drive_parms.h"
#include "firmware/runtime/rtos_lin/rtos.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

// The volume begins to be written (w) or fails (f), and a save begins (s) or has reached all drives (e).
TEST(PastOfAVolume, ThatFailsIsTheLastThatAllDrivesKnow)
{
    for (const auto &[story, has_been_written] :
         {std::pair{"wsef", true}, {"wf", false}, {"wsf", false}, {"wsfewf", false}})
        in_own_process([&] {
            const rig r({.disks = 1, .data_blocks = 1024});
            host::create_volume({.drives = {0}});
            interrupts_off lock;
            const u32 number = unit_cfg(0)->writing;
            EXPECT_FALSE(is_being_written(0));
            for (const char step : std::string_view(story)) {
                if (step == 'w')
                    begin_writing(0);
                else if (step == 's')
                    note_ages();
                else if (step == 'e')
                    note_ages_recorded();
                else
                    end_writing(0);
            }
            EXPECT_EQ(unit_cfg(0)->writing != number, has_been_written) << story;
        });
}

TEST(AgeOfAVolume, IsNeverTheZeroOfUnknownOnes)
{
    in_own_process([] {
        const rig r({.disks = 1, .data_blocks = 1024});
        host::create_volume({.drives = {0}});
        interrupts_off lock;
        const le32 age_and_drives[] = {0x560B0B61, crc32(drive_params[0].serial_number, sizeof(ris_device::identity))};
        ASSERT_EQ(crc32(age_and_drives, sizeof age_and_drives), 0u) << "with another disk it takes another age";
        unit_cfg(0)->age[0] = age_and_drives[0];
        note_ages();
        EXPECT_EQ(unit_cfg(0)->age[1], age_and_drives[0]);
        EXPECT_NE(unit_cfg(0)->age[0], 0u);
    });
}

}  // namespace
}  // namespace tarvo::test
