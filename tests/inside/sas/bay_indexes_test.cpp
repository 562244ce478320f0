// The index of a device behind an expander belongs to its bay, whatever comes and goes there, and however fast.
#include <random>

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

TEST(BayIndexes, ADiskIsServedAlthoughThePathByWhichItCameHasGoneBeforeAnybodyLooked)
{
    in_own_process([] {
        test_shelf shelf;
        second_module other(shelf);
        sas_disk &disk = shelf.disks[0];
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            shelf.plug_into(port, 0, 0);
            port.attach(other.expander, 4);
        });
        locked([&] {
            r.attach(disk, shelf.expander, 1);
            r.attach(disk, other.expander, 1);
            r.detach(disk, 0);
        });
        wait_for_hot_plug();
        EXPECT_TRUE(controller_identity().drive_present_map >> r.index_of(disk) & 1);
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

        // The shelf also comes and leaves again before the controller has seen it.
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

// A shelf with two I/O modules, whose plugs and disks somebody keeps pulling and pushing in. The table has no room for
// both modules while those that they replace are still leaving. Into the first bay goes now its own disk, now another.
class restless_shelf {
public:
    explicit restless_shelf(u64 seed) : dice_(seed)
    {
        first.expander.zoning = second.expander.zoning = seed / 2 % 2;
        if (seed % 2)
            for (sas_disk *disk : {&other_disk_, &first.disks[0], &first.disks[1], &first.disks[2], &first.disks[3]})
                disk->become_sata();
    }

    test_shelf first;
    second_module second{first};

    void plug_all_into(sas_port &port)
    {
        for (unsigned module = 0; module < 2; module++)
            if (!plugged_[module])
                toggle_module(port, module);
        for (unsigned module = 0; module < 2; module++)
            for (unsigned bay = 0; bay < 4; bay++)
                if (!linked_[module][bay])
                    toggle_link(port, module, bay);
    }

    void change_something(sas_port &port)
    {
        if (!linked_[0][0] && !linked_[1][0])
            in_first_bay_ = pick(2) ? &other_disk_ : &first.disks[0];
        const unsigned module = dice_() % 2, bay = dice_() % 4;
        if (dice_() % 8 == 0)
            return port.reconfigure(module_at(module).expander, dice_() % (3 * NS_PER_SECOND));
        if (!plugged_[module] || dice_() % 4 == 0)
            return toggle_module(port, module);
        toggle_link(port, module, bay);
        if (dice_() % 2 && plugged_[!module])
            toggle_link(port, !module, bay);
    }

    void put_own_disk_back(sas_port &port)
    {
        port.detach(*in_first_bay_);
        wait_for_hot_plug();
        in_first_bay_ = &first.disks[0];
        std::ranges::for_each(linked_, [](auto &links) { links[0] = false; });
        plug_all_into(port);
        wait_for_hot_plug();
    }

    u64 pick(u64 count) { return dice_() % count; }

private:
    io_module &module_at(unsigned number) { return number ? static_cast<io_module &>(second) : first; }

    void toggle_module(sas_port &port, unsigned number)
    {
        io_module &module = module_at(number);
        if (plugged_[number]) {
            port.detach(module.expander);
            std::ranges::fill(linked_[number], false);
        } else {
            port.attach(module.expander, 4 * number);
            port.attach(module.processor, module.expander, io_module::PROCESSOR_PHY);
        }
        plugged_[number] = !plugged_[number];
    }

    void toggle_link(sas_port &port, unsigned number, unsigned bay)
    {
        sas_expander &expander = module_at(number).expander;
        bool &linked = linked_[number][bay];
        sas_disk &disk = bay == 0 ? *in_first_bay_ : first.disks[bay];

        // With zoning a bay may be given to another controller, and then back.
        expander.phys[bay + 1].vacant = expander.zoning && linked;
        linked ? port.detach(disk, expander) : port.attach(disk, expander, bay + 1);
        linked = !linked;
    }

    std::mt19937_64 dice_;
    sas_disk other_disk_;
    sas_disk *in_first_bay_ = &first.disks[0];
    bool plugged_[2] = {};
    bool linked_[2][4] = {};
};

// The table has room for neither the shelves nor their disks while the same ones are still leaving.
TEST(BayIndexes, AllThatHangsOnOneCableIsBackInItsPlaceAfterThatBounces)
{
    in_own_process([] {
        test_shelf shelf, next;
        sas_disk other_half;
        shelf_rig r(arrival::plugged, [&](sas_port &port) {
            shelf.plug_into(port, 0);
            next.plug_behind(port, shelf);
            port.attach(other_half, 9);
        });
        const u32 first = r.index_of(shelf.disks[0]), second = r.index_of(next.disks[0]);
        const filled_volume volume({.level = raid_level::raid1, .drives = {second, r.index_of(other_half)}});

        for (const unsigned bounces : {1, 2}) {
            locked([&] {
                for (unsigned i = 0; i < bounces; i++) {
                    r.detach(shelf.expander);
                    shelf.plug_into(r, 0);
                    next.plug_behind(r, shelf);
                }
            });
            wait_for_hot_plug();
            for (unsigned bay = 0; bay < 4; bay++) {
                EXPECT_EQ(r.index_of(shelf.disks[bay]), first + bay);
                EXPECT_EQ(r.index_of(next.disks[bay]), second + bay);
            }
            EXPECT_TRUE(reaches_state(0, VOL_OK));
            EXPECT_TRUE(volume.is_whole());
            locked([&] { next.processor.control.clear(); });
            host::locate_drive(second, 1);
            EXPECT_TRUE(next.comes_to_show({SHOWS_OK | SHOWS_IDENT, SHOWS_IDLE, SHOWS_IDLE, SHOWS_IDLE}));
        }
    });
}

// Writes and reads back parts of the volume until it is told to stop.
void keep_busy(filled_volume &volume, u64 seed, const std::atomic<bool> &stop)
{
    std::mt19937_64 dice(seed);
    const u64 blocks = volume.data.size() / machine::SECTOR_BYTES;
    while (!stop) {
        const u64 first = dice() % blocks, count = 1 + dice() % std::min<u64>(blocks - first, 64);
        const bytes written = random_blocks(count, dice());
        ASSERT_TRUE(ok(host::write_blocks(volume.unit, first, written)));
        std::ranges::copy(written, volume.data.begin() + static_cast<ptrdiff_t>(first * machine::SECTOR_BYTES));
        ASSERT_TRUE(volume_holds(volume.unit, 0, volume.data));
        msleep(static_cast<unsigned>(dice() % 300));
    }
}

TEST(BayIndexes, InWhateverOrderModulesAndDisksComeAndGoEachDiskIsBackInItsPlaceWithItsData)
{
    for (const u64 seed : seeds(5)) {
        in_own_process([&] {
            restless_shelf shelf(seed);
            sas_disk other_half;
            if (seed % 2)
                other_half.become_sata();
            rig_options options = NO_SATA_DISKS;
            options.seed = seed;
            shelf_rig r(
                arrival::plugged,
                [&](sas_port &port) {
                    shelf.plug_all_into(port);
                    port.attach(other_half, 9);
                },
                options);
            const u32 first = r.index_of(shelf.first.disks[0]);
            filled_volume volume({.level = raid_level::raid1, .drives = {first, r.index_of(other_half)}});

            std::atomic<bool> stop{false};
            const thread host("host", [&] { keep_busy(volume, seed, stop); });
            for (unsigned round = 0; round < 8; round++) {
                const auto change = [&] {
                    locked([&] {
                        for (u64 changes = shelf.pick(6); changes != 0; changes--)
                            shelf.change_something(r);
                    });
                };
                shelf.pick(3) ? change() : rescan_after(change);
                msleep(static_cast<unsigned>(shelf.pick(2) * shelf.pick(15'000)));
            }
            shelf.put_own_disk_back(r);
            stop = true;
            EXPECT_TRUE(eventually([&] { return host.finished(); }, 600));
            for (unsigned bay = 0; bay < 4; bay++) {
                EXPECT_EQ(r.index_of(shelf.first.disks[bay]), first + bay);
                EXPECT_TRUE(controller_identity().drive_present_map >> (first + bay) & 1) << bay;
            }
            EXPECT_TRUE(reaches_state(0, VOL_OK));
            EXPECT_TRUE(volume.is_whole());
        });
    }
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

        // The switch and the first shelf are there before the switch is known to be one.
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
