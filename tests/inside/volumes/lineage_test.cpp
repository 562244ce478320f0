// What a volume that fails has on record of its past.
#include "firmware/volumes/ris/lineage.h"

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

}  // namespace
}  // namespace tarvo::test
