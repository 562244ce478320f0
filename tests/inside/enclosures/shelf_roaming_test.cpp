// Shelves that are exchanged, missing or replaced between two starts.
#include <fstream>

#include "firmware/drives/drive/metadata.h"
#include "host/repair.h"
#include "tests/inside/enclosures/shelf_rig.h"
#include "tests/support/scratch_folder.h"

namespace tarvo::test {
namespace {

using host::raid_level;

// The module starts only once in a process, so each start has its own, and the disks live in files between them.
class machine_room {
public:
    test_shelf a, b, spare_chassis;
    redundant_shelf with_two_modules;
    sas_disk &own_disk = spare_chassis.disks[3];

    void start(const std::function<void(sas_port &)> &cable, const std::function<void(shelf_rig &)> &body)
    {
        in_own_process([&] {
            for_each_disk(restore);
            {
                rig_options options = NO_SATA_DISKS;
                options.server.nvram_folder = folder_.path();
                shelf_rig r(arrival::at_start, cable, options);
                for (unsigned box = 0; box < 3; box++)
                    EXPECT_EQ(host::sense_box(box).bay_map, (0xFu << 4 * box) & 0x3FF);
                body(r);
            }
            for_each_disk(store);
        });
    }

    // With a disk of the server's own, and no shelf yet.
    void start_without_shelves(const std::function<void(shelf_rig &)> &body)
    {
        in_own_process([&] {
            for_each_disk(restore);
            {
                rig_options options = NO_SATA_DISKS;
                options.server.nvram_folder = folder_.path();
                shelf_rig r(
                    arrival::at_start, [&](sas_port &port) { port.attach(own_disk, 7); }, options);
                body(r);
            }
            for_each_disk(store);
        });
    }

    // Unit 0 lies in shelf a, unit 1 in shelf b, and unit 2 is mirrored between them.
    void make_volumes()
    {
        start(both(a, b), [&](shelf_rig &r) {
            const auto of = [&](test_shelf &shelf, unsigned disk) { return r.index_of(shelf.disks[disk]); };
            filled_volume({.drives = {of(a, 0), of(a, 1)}});
            filled_volume({.drives = {of(b, 0), of(b, 1)}});
            filled_volume({.level = raid_level::raid1, .drives = {of(a, 3), of(b, 3)}});
        });
    }

    static std::function<void(sas_port &)> both(test_shelf &first, test_shelf &second)
    {
        return [&](sas_port &port) {
            first.plug_into(port, 0);
            second.plug_into(port, 4);
        };
    }

private:
    void for_each_disk(void (*move)(sas_disk &, const std::string &))
    {
        for (test_shelf *shelf : std::initializer_list<test_shelf *>{&a, &b, &spare_chassis, &with_two_modules})
            for (sas_disk &disk : shelf->disks)
                move(disk, folder_ / std::to_string(disk.address));
    }

    static void store(sas_disk &disk, const std::string &path)
    {
        std::ofstream file(path);
        for (const auto &[block, data] : disk.written)
            file.write(reinterpret_cast<const char *>(&block), sizeof block)
                .write(reinterpret_cast<const char *>(data.data()), disk.block_bytes);
    }

    static void restore(sas_disk &disk, const std::string &path)
    {
        std::ifstream file(path);
        bytes data(disk.block_bytes);
        for (u64 block; file.read(reinterpret_cast<char *>(&block), sizeof block)
                            .read(reinterpret_cast<char *>(data.data()), disk.block_bytes);)
            disk.written[block] = data;
    }

    scratch_folder folder_;
};

testing::AssertionResult is_whole(unsigned unit, volume_state_code state = VOL_OK)
{
    if (const auto volume = host::find_volume(unit); !volume || volume->state != state)
        return testing::AssertionFailure() << "unit " << unit << " is " << (volume ? volume->state_name() : "gone");
    return volume_holds(unit, 0, random_blocks(384, 100 + unit));
}

void expect_all_whole(shelf_rig &)
{
    EXPECT_TRUE(reaches_state(2, VOL_OK));
    for (unsigned unit = 0; unit < 3; unit++)
        EXPECT_TRUE(is_whole(unit));
}

TEST(ShelfRoaming, ExchangedShelvesKeepTheirVolumesAndAnAbsentMemberFollowsItsShelf)
{
    machine_room room;
    room.make_volumes();
    room.start(room.both(room.b, room.a), expect_all_whole);

    // Back again and chained, without a's half of the mirror.
    room.start(
        [&](sas_port &port) {
            room.a.plug_into(port, 0, 0b0111);
            room.b.plug_behind(port, room.a);
        },
        [&](shelf_rig &r) {
            EXPECT_TRUE(is_whole(2, VOL_DEGRADED));
            const unsigned absent = r.index_of(room.a.disks[0]) + 3;
            EXPECT_EQ(host::find_volume(2)->failed_drives, std::vector{absent});
            EXPECT_EQ(drive_identity(absent).box_index, r.box_of(room.a));

            r.attach(room.spare_chassis.disks[0], room.a.expander, 4);
            expect_all_whole(r);
            EXPECT_TRUE(room.a.comes_to_show({SHOWS_OK, SHOWS_OK, SHOWS_IDLE, SHOWS_OK}));
        });
}

TEST(ShelfRoaming, AMissingShelfsNumbersAreKeptForIt)
{
    for (const bool plugged_later : {false, true}) {
        machine_room room;
        room.make_volumes();

        // The start fails to read its record before it moves the shelf.
        sas_disk &worn = room.b.disks[2];
        const u64 bad = worn.blocks - RESERVED_BLOCKS + METADATA_RIS;
        worn.script = [bad](const sas_command &command) {
            const bool fails = command.opcode() == SCSI_READ_10 && load_be32(&command.cdb[2]) == bad;
            return fails ? std::optional(sas_answer::check(UNRECOVERED_READ, static_cast<u32>(bad))) : std::nullopt;
        };

        // Twice, as the first such start writes the record.
        for (const bool last : {false, true}) {
            room.start([&](sas_port &port) { room.b.plug_into(port, 4); },
                       [&](shelf_rig &r) {
                           EXPECT_TRUE(r.logged("  Box 03: 1I[01] D010 - D014\n"));
                           EXPECT_EQ(r.index_of(room.b.disks[0]), 15u);
                           EXPECT_NE(r.console("show chkblk").find("\n D017 "), std::string::npos);
                           EXPECT_EQ(r.box_of(room.b), 4u);
                           EXPECT_EQ(host::place_of(13).port, "1I");
                           EXPECT_EQ(host::find_volume(0)->state, VOL_FAILED);
                           EXPECT_TRUE(is_whole(1));
                           EXPECT_TRUE(is_whole(2, VOL_DEGRADED));
                           EXPECT_TRUE(room.b.comes_to_show({SHOWS_OK, SHOWS_OK, SHOWS_IDLE, SHOWS_OK}));
                           if (!last || !plugged_later)
                               return;

                           room.a.plug_into(r, 8);
                           wait_for_hot_plug();
                           EXPECT_EQ(r.index_of(room.a.disks[0]), 10u);
                           EXPECT_EQ(r.box_of(room.a), 3u);
                           EXPECT_TRUE(reaches_state(2, VOL_OK));
                           host::accept_media(0);
                           expect_all_whole(r);
                       });
        }
        room.start(room.both(room.a, room.b), expect_all_whole);
    }
}

TEST(ShelfRoaming, AShelfKeepsItsNumberBetweenAMissingAndANewOne)
{
    machine_room room;
    room.make_volumes();
    sas_expander newcomer(2);
    room.start(
        [&](sas_port &port) {
            room.b.plug_into(port, 4);
            port.attach(newcomer, 8);
            port.attach(room.own_disk, newcomer, 1);
        },
        [&](shelf_rig &r) {
            EXPECT_EQ(r.box_of(room.b), 4u);
            EXPECT_EQ(drive_params[r.index_of(newcomer)].box_index.get(), 5u);
            EXPECT_TRUE(is_whole(1));
        });
}

TEST(ShelfRoaming, ANewShelfWithTheOldDisksIsAReplacement)
{
    machine_room room;
    room.make_volumes();
    const auto cable = [&](sas_port &port) {
        room.spare_chassis.plug_into(port, 0, 0);
        for (unsigned bay = 1; bay <= 4; bay++)
            port.attach(room.a.disks[bay - 1], room.spare_chassis.expander, bay);
        room.b.plug_into(port, 4);
    };
    for (const bool first : {true, false}) {
        room.start(cable, [&](shelf_rig &r) {
            EXPECT_EQ(r.logged("Box 3 replacement detected!"), first);
            EXPECT_FALSE(r.logged("Following boxes with configured drives missing"));
            expect_all_whole(r);
        });
    }
}

// The strange shelf's disks come from elsewhere, so the missing shelf may still come back.
TEST(ShelfRoaming, AStrangerInTheMissingShelfsPlaceMakesWay)
{
    machine_room room;
    room.start([&](sas_port &port) { room.a.plug_into(port, 0); },
               [&](shelf_rig &r) {
                   const unsigned first = r.index_of(room.a.disks[0]);
                   filled_volume({.level = raid_level::raid1, .drives = {first, first + 1}});
               });
    room.start(
        [&](sas_port &port) {
            room.spare_chassis.plug_into(port, 0);
            port.attach(room.a.disks[1], 5);
        },
        [&](shelf_rig &r) {
            EXPECT_EQ(r.index_of(room.spare_chassis.disks[0]), 15u);
            EXPECT_EQ(r.box_of(room.spare_chassis), 4u);
            msleep(20'000);
            EXPECT_TRUE(is_whole(0, VOL_DEGRADED));
        });
}

// Shelves are plugged in one after the other, and not always in the same order.
TEST(ShelfRoaming, AShelfThatCameAfterTheFirstVolumeIsKnownAgainToo)
{
    machine_room room;
    room.start_without_shelves([&](shelf_rig &r) {
        host::create_volume({.level = raid_level::raid0, .drives = {r.index_of(room.own_disk)}});
        for (test_shelf *shelf : {&room.a, &room.b}) {
            shelf->plug_into(r, shelf == &room.a ? 0 : 4);
            wait_for_hot_plug();
            const unsigned first = r.index_of(shelf->disks[0]);
            filled_volume({.level = raid_level::raid1, .drives = {first, first + 1}});
        }
    });
    room.start_without_shelves([&](shelf_rig &r) {
        for (test_shelf *shelf : {&room.b, &room.a}) {
            shelf->plug_into(r, shelf == &room.a ? 0 : 4);
            wait_for_hot_plug();
        }
        for (unsigned unit : {1, 2}) {
            host::accept_media(unit);
            EXPECT_TRUE(is_whole(unit)) << unit;
        }
    });
}

TEST(ShelfRoaming, AChangeMadeWithoutTheShelfKeepsItsPlace)
{
    machine_room room;
    room.start_without_shelves([&](shelf_rig &r) {
        room.a.plug_into(r, 0);
        wait_for_hot_plug();
        room.b.plug_into(r, 4);
        wait_for_hot_plug();
        filled_volume({.level = raid_level::raid1, .drives = {r.index_of(room.own_disk), r.index_of(room.b.disks[0])}});
    });
    room.start_without_shelves([](shelf_rig &) { host::set_spares(0, {}); });
    room.start_without_shelves([&](shelf_rig &r) {
        room.b.plug_into(r, 4);
        wait_for_hot_plug();
        EXPECT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(is_whole(0));
    });
}

// A disk with one path would do for the size, and has the lower index.
TEST(ShelfRoaming, ASpareThatIsGoneIsReplacedByADiskThatHasTwoPathsToo)
{
    for (const bool says_so : {false, true}) {
        machine_room room;
        redundant_shelf &shelf = room.with_two_modules;
        for (io_module *module : std::initializer_list<io_module *>{&shelf, &shelf.other})
            module->processor.inquiry_tail[54 - 36] = says_so;
        const auto cable = [&](unsigned filled) {
            return [&, filled](sas_port &port) {
                shelf.both_modules(filled)(port);
                port.attach(room.own_disk, 8);
            };
        };
        room.start(cable(0b1111), [&](shelf_rig &r) {
            const unsigned first = r.index_of(shelf.disks[0]);
            filled_volume({.level = raid_level::raid1, .drives = {first, first + 1}, .spares = {first + 2}});
            EXPECT_EQ(host::sense_unit_status(0).redundant_path_flags, PATHS_REDUNDANT);
        });
        room.start(cable(0b1011), [&](shelf_rig &r) {
            EXPECT_LT(r.index_of(room.own_disk), r.index_of(shelf.disks[3]));
            EXPECT_EQ(host::find_volume(0)->spares, std::vector{r.index_of(shelf.disks[3])});
            EXPECT_TRUE(is_whole(0));
        });
    }
}

}  // namespace
}  // namespace tarvo::test
