// The index of a device behind an expander belongs to its bay, whatever comes and goes there, and however fast.
#include "tests/inside/enclosures/shelf_rig.h"

namespace tarvo::test {
namespace {

using host::raid_level;

// The links of a shelf's two modules go down one after the other.
TEST(BayIndexes, ADiskThatReplacesAnotherIsNotTakenForASecondPathToIt)
{
    in_own_process([] {
        test_shelf shelf;
        second_module other(shelf);
        sas_disk &pulled = shelf.disks[0], stranger;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            shelf.plug_into(port, 0, 0b0011);
            port.attach(other.expander, 4);
            port.attach(pulled, other.expander, 1);
        });
        const u32 member = r.index_of(pulled);
        const filled_volume volume({.level = raid_level::raid1, .drives = {member, r.index_of(shelf.disks[1])}});

        locked([&] {
            r.detach(pulled, 0);
            r.attach(stranger, shelf.expander, 1);
        });
        EXPECT_NE(r.index_of(stranger), member);
        EXPECT_EQ(r.index_of(pulled), member);
        wait_for_hot_plug();
        EXPECT_TRUE(volume.is_whole());

        // The last path to the one and the first to the other change at the same time.
        locked([&] {
            r.detach(stranger);
            r.detach(pulled, 1);
            r.attach(stranger, shelf.expander, 1);
        });
        EXPECT_NE(r.index_of(stranger), member);
        wait_for_hot_plug();
        r.detach(stranger);
        wait_for_hot_plug();
        r.attach(pulled, other.expander, 1);
        EXPECT_EQ(r.index_of(pulled), member);
        EXPECT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(volume.is_whole());
    });
}

TEST(BayIndexes, AShelfWhosePlugBouncesKeepsItsNumberAndItsDrivesTheirs)
{
    in_own_process([] {
        test_shelf shelf, next;
        sas_disk other_half;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            shelf.plug_into(port, 0);
            port.attach(other_half, 9);
        });
        const u32 box = r.box_of(shelf), first = r.index_of(shelf.disks[0]);
        const filled_volume volume({.level = raid_level::raid1, .drives = {first, r.index_of(other_half)}});

        for (const unsigned bounces : {1, 2, 3}) {
            locked([&] {
                for (unsigned i = 0; i < bounces; i++) {
                    r.detach(shelf.expander);
                    shelf.plug_into(r, 0);
                }
            });
            wait_for_hot_plug();
            EXPECT_EQ(r.box_of(shelf), box);
            for (unsigned bay = 0; bay < 4; bay++)
                EXPECT_EQ(r.index_of(shelf.disks[bay]), first + bay);
            EXPECT_TRUE(reaches_state(0, VOL_OK));
        }

        // It also comes without being seen before it has left again.
        r.detach(shelf.expander);
        wait_for_hot_plug();
        locked([&] {
            shelf.plug_into(r, 0);
            r.detach(shelf.expander);
        });
        next.plug_into(r, 4, 0b0001);
        wait_for_hot_plug();
        shelf.plug_into(r, 0);
        wait_for_hot_plug();
        EXPECT_EQ(r.box_of(shelf), box);
        EXPECT_EQ(r.index_of(shelf.disks[0]), first);
        EXPECT_EQ(r.box_of(next), box + 1);
        EXPECT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(volume.is_whole());
    });
}

TEST(BayIndexes, AnEnclosureProcessorWithoutASerialNumberTakesNoBay)
{
    in_own_process([] {
        test_shelf shelf;
        shelf.processor.serial_number.clear();
        shelf_rig r(arrival::plugged, [&](sas_port &port) { shelf.plug_into(port, 0); });
        EXPECT_GT(r.index_of(shelf.processor), r.index_of(shelf.disks[3]));
        EXPECT_TRUE(shelf.comes_to_show({SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE}));
    });
}

TEST(BayIndexes, ASwitchGivesBackNoIndexThatAShelfHas)
{
    in_own_process([] {
        sas_expander sas_switch{4}, first{4}, second{4};
        sas_switch.product = "SWITCH 6G";
        sas_disk disks[3];
        sas_port port;
        rig r(NO_SATA_DISKS);

        // Both are there before the switch is known to be one.
        locked([&] {
            port.attach(sas_switch, 8);
            port.attach(first, 0);
        });
        port.attach(disks[0], first, 1);
        wait_for_hot_plug();
        port.attach(second, 4);
        port.attach(disks[1], second, 1);
        wait_for_hot_plug();
        port.attach(disks[2], first, 3);
        wait_for_hot_plug();
        EXPECT_EQ(port.index_of(disks[2]), port.index_of(disks[0]) + 2);
        EXPECT_GT(port.index_of(disks[1]), port.index_of(disks[2]));
    });
}

}  // namespace
}  // namespace tarvo::test
