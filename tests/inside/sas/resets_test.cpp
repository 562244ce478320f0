// Resets of SAS disks that end otherwise than they should.
#include "tests/inside/sas_rig.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using enum sas_port::reset_end;

TEST(Resets, ADiskThatNoResetBringsBackIsFailedAndOneThatComesBackLateServesOn)
{
    const struct {
        std::deque<sas_port::reset_end> ends;
        bool stays;
    } cases[] = {
        {{failed, done}, true},
        {{unanswered, unanswered, done}, true},
        {{failed, unanswered, done}, true},
        {{failed, failed, failed}, false},
    };
    for (const auto &each : cases) {
        in_own_process([&] {
            SCOPED_TRACE(&each - cases);
            sas_disk disk, mirror;
            sas_port port;
            port.attach(disk, 2);
            port.attach(mirror, 3);
            rig r(NO_SATA_DISKS);
            filled_volume volume({.level = raid_level::raid1, .drives = {2, 3}});

            const unsigned resets_before = disk.resets;
            locked([&] {
                port.next_resets = each.ends;
                disk.script = [&, resets_before](const sas_command &command) {
                    const bool hangs = disk.resets == resets_before && command.opcode() != SCSI_INQUIRY;
                    return hangs ? std::optional(sas_answer{.lost = true}) : std::nullopt;
                };
            });
            volume.refill(1);
            EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data));
            EXPECT_TRUE(locked([&] { return port.next_resets.empty(); }));
            EXPECT_TRUE(reaches_state(volume.unit, each.stays ? VOL_OK : VOL_DEGRADED));
            volume.refill(2);
            EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data));
        });
    }
}

}  // namespace
}  // namespace tarvo::test
