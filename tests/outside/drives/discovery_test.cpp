// What the controller makes of the disks that it finds when it starts.
#include "machine/atapi_drive.h"
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

using machine::ata_command;
using machine::fault;
namespace ata = machine::ata;

TEST(Discovery, EveryDiskOfEachBoardIsIdentifiedAndListedInItsBay)
{
    for (const machine::board board :
         {machine::board::split_6_4, machine::board::eight_port, machine::board::lone_ahci6}) {
        rig r({.disks = 0, .server = {.kind = board}, .load = false});
        const unsigned bays = r.server().bays();
        for (unsigned bay = 0; bay < bays; bay++)
            r.plug(bay, r.new_disk(1000 * (bay + 1), {.model = "MODEL " + std::to_string(bay)}));
        r.load();

        EXPECT_EQ(controller_identity().drive_present_map, (1u << bays) - 1);
        const std::string report = r.console("show devices");
        EXPECT_PRED2(contains, report, (bays < 10 ? "SATA Devices =    " : "SATA Devices =   ") + std::to_string(bays));

        for (unsigned bay = 0; bay < bays; bay++) {
            const machine::disk &disk = r.disk(bay);
            const bool in_box = r.server().controller_function();
            const std::string connector = std::to_string(1 + bay / 4);
            const unsigned bay_number = (in_box ? bay % 4 : bay) + 1;
            char line[256];
            snprintf(line, sizeof(line),
                     "D%03u p0|0x1 [%s]P%sI:%02u:%02u,HDD  ATA     ,MODEL %-10u,TV01    ,%-20s,RAID ,SFF,NCQ,07K%s\n",
                     bay, in_box ? ("0" + std::to_string(bay / 4)).c_str() : "??", connector.c_str(),
                     in_box ? 1 + bay / 4 : 0, bay_number, bay, disk.serial_number().c_str(),
                     bays == 8 ? ",VCFW=16,VCTYPE=3" : "");
            EXPECT_PRED2(contains, report, line);

            const identify_physical_drive_reply drive = drive_identity(bay);
            EXPECT_EQ(text_of(drive.model), "MODEL " + std::to_string(bay));
            EXPECT_EQ(text_of(drive.serial_number), disk.serial_number());
            EXPECT_EQ(drive.total_blocks, disk.blocks());
            EXPECT_EQ(drive.record_block, disk.blocks() - RESERVED_BLOCKS + 2048);
            EXPECT_EQ(text_of(drive.phys_connector), connector + "I");
            EXPECT_EQ(drive.phys_bay_in_box, bay_number);
            EXPECT_EQ(drive.far_side_phys[0], bay);
        }
    }
}

TEST(Discovery, WhatADiskSaysOfItselfReachesTheHost)
{
    constexpr u64 THREE_TERABYTES = 5'860'533'168;
    rig r({.disks = 0, .load = false});
    r.plug(0, r.new_disk(THREE_TERABYTES - RESERVED_BLOCKS,
                         {.firmware_revision = "LONGREV8", .physical_sector_exponent = 3}));
    r.plug(1, r.new_disk(1000, {.model = "FLASH", .rotation_rate = 1, .queues_commands = false}));
    machine::atapi_drive optical;
    r.plug(2, optical);
    r.load();

    const identify_physical_drive_reply large = drive_identity(0);
    EXPECT_EQ(large.total_blocks, THREE_TERABYTES);
    EXPECT_EQ(large.blocks_32, 0xFFFFFFFF);
    EXPECT_EQ(large.phys_block_size_shift_factor, 3);
    EXPECT_EQ(large.current_qdepth_limit, 27);
    EXPECT_EQ(large.even_more_flags, 0xD0);
    EXPECT_EQ(text_of(large.firmware_revision), "LONGREV8");
    EXPECT_EQ(text_of(large.drive_key_name), "QV_HDD_SATA___3000GB_07K_TARVO_IMAGE_DISK_SERIAL1000__________");

    const identify_physical_drive_reply flash = drive_identity(1);
    EXPECT_TRUE(flash.extra_flags & IDP_SOLID_STATE);
    EXPECT_EQ(flash.current_qdepth_limit, 2);
    EXPECT_EQ(flash.even_more_flags, 0x10);

    EXPECT_EQ(drive_identity(2).physical_drive_flags, IDP_NON_DISK);
    const identify_controller_reply controller = controller_identity();
    EXPECT_EQ(controller.maps.present, 0b011u);
    EXPECT_EQ(controller.maps.non_disk, 0b100u);

    const std::string report = r.console("show devices");
    for (const char *part : {",NCQ,07K,PBS=4KiB\n", ",SSD  ATA     ,FLASH ", "P1I:01:03,CDVD "})
        EXPECT_PRED2(contains, report, part);
    r.unload();
    r.pull(2);
}

TEST(Discovery, ADiskThatCannotBeIdentifiedStaysWithItsReasonAndHoldsNobodyUp)
{
    struct bad_disk {
        const char *name;
        unsigned good_identifies;  // every inquiry and capacity is answered from an IDENTIFY DEVICE
        fault::kind_type then;
        u8 reason;
        std::string serial_number;
    };
    const bad_disk cases[] = {
        {"refuses to identify itself", 0, fault::abort, 23, "INQUIRY FAILED"},
        {"has no serial number", 2, fault::abort, 34, ""},
        {"has no ATA information", 4, fault::abort, 34, "SERIAL1001"},
        {"tells no capacity", 6, fault::abort, 25, "READ_CAPACITY FAILED"},
        {"stops answering", 6, fault::lost, 25, "READ_CAPACITY FAILED"},
    };

    for (const bad_disk &bad : cases) {
        SCOPED_TRACE(bad.name);
        rig r({.disks = 4, .data_blocks = 1024});
        const filled_volume volume({.level = host::raid_level::raid5, .drives = {0, 2, 3}});
        r.unload();

        r.disk(1).on_command([&bad, seen = 0u](const ata_command &command) mutable {
            return command.opcode == ata::IDENTIFY_DEVICE && seen++ >= bad.good_identifies ? fault{bad.then} : fault{};
        });
        r.load();

        EXPECT_TRUE(volume.is_whole());
        EXPECT_EQ(controller_identity().drive_present_map, 0b1101u);
        const identify_physical_drive_reply drive = drive_identity(1);
        EXPECT_EQ(drive.physical_drive_flags, 0);
        EXPECT_EQ(drive.path_present_map, 1);
        EXPECT_EQ(drive.last_failure_reason, bad.reason);
        EXPECT_EQ(text_of(drive.serial_number), bad.serial_number);
    }
}

TEST(Discovery, ADiskSmallerThanTheMetadataIsListedButNeverWrittenTo)
{
    // For the second, the place of the configuration record wraps round to block 0.
    for (const u64 blocks : {u64{1000}, RESERVED_BLOCKS - 2048}) {
        SCOPED_TRACE(blocks);
        rig r({.disks = 1, .data_blocks = 1024, .load = false});
        machine::disk &tiny = r.new_disk(blocks - RESERVED_BLOCKS);
        tiny.on_command([](const ata_command &command) {
            EXPECT_FALSE(command.is_write());
            return fault{};
        });
        r.plug(1, tiny);
        r.load();

        EXPECT_EQ(drive_identity(1).total_blocks, blocks);
        EXPECT_ANY_THROW(host::create_volume({.drives = {1}, .strip_blocks = 16, .blocks = 64}));
        EXPECT_TRUE(filled_volume({.drives = {0}}).is_whole());
    }
}

TEST(Discovery, AMemberThatLosesACommandOfTheStartIsThereAllTheSame)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const filled_volume volume({.drives = {0, 1}});
    for (unsigned lost = 0; lost < 6; lost++) {
        r.unload();
        r.disk(0).on_command([left = std::make_shared<std::atomic<int>>(lost)](const ata_command &) {
            return fault{.kind = (*left)-- == 0 ? fault::lost : fault::none};
        });
        r.load();
        EXPECT_TRUE(volume.is_whole()) << lost;
    }
}

TEST(Discovery, ADiskThatNeverAnswersDoesNotKeepTheVolumesFromTheHost)
{
    rig r({.disks = 4, .data_blocks = 1024});
    const filled_volume volume({.level = host::raid_level::raid5, .drives = {0, 2, 3}});
    r.unload();

    r.disk(1).go_silent(machine::sata_device::silence::for_good);
    r.load();

    EXPECT_TRUE(volume.is_whole());
    EXPECT_EQ(controller_identity().drive_present_map, 0b1101u);
    EXPECT_NE(drive_identity(1).last_failure_reason, 0);
}

TEST(Discovery, AWriteCacheIsSwitchedOffAndOneThatStaysOnIsFlushedWithTheVolume)
{
    rig r({.disks = 2, .data_blocks = 1024, .load = false});
    r.disk(1).on_command(
        [](const ata_command &command) { return command.opcode == ata::SET_FEATURES ? fault{fault::abort} : fault{}; });
    r.load();
    const filled_volume volume({.level = host::raid_level::raid0, .drives = {0, 1}});

    EXPECT_FALSE(r.disk(0).write_cache_enabled());
    EXPECT_TRUE(r.disk(1).write_cache_enabled());
    EXPECT_FALSE(drive_identity(0).yet_more_flags & IDP_WRITE_CACHE_ON);
    EXPECT_TRUE(drive_identity(1).yet_more_flags & IDP_WRITE_CACHE_ON);

    r.restart();
    EXPECT_TRUE(volume.is_whole());
}

// By offsets, as a tool that has no header of ours reads it.
TEST(Discovery, TheControllerDescribesItselfAndItsConfiguration)
{
    rig r({.disks = 3, .data_blocks = 1024});
    host::create_volume({.level = host::raid_level::raid1, .drives = {0, 2}});
    r.pull(2);
    ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));

    const bytes reply = host::bmic_read(BMIC_ID_CTLR, 341).data;
    ASSERT_EQ(reply.size(), 341u);
    const struct {
        unsigned offset;
        u32 value;
        unsigned width = 4;
    } fields[] = {
        {0x00, 1, 1},       {0x1A, 0x3381F1A7}, {0x29, 0x8C, 1},     {0x2D, 0xFFFF},     {0x36, 0b011},
        {0x91, 0xE8, 1},    {0x98, 0x0001000A}, {0x9C, 0x00200020},  {0xA2, 0x145, 2},   {0xA4, 0x014D0149},
        {0xC4, 341},        {0xE4, 0x0400FFFF}, {0xEC, 4, 1},        {0xF0, 0x145},      {0x11E, 0xC768},
        {0x122, 0x0402, 2}, {0x145, 0b011},     {0x10C, 0x6244F630}, {0xB8, 0x3E51A204},
    };
    for (const auto &field : fields)
        EXPECT_EQ(load_le32(&reply[field.offset]) & ~u64{0} >> (64 - 8 * field.width), field.value) << field.offset;
    EXPECT_EQ(std::string(&reply[5], &reply[9]), "3.02");
    EXPECT_EQ(load_le32(&reply[1]), host::sense_configuration(0).configuration_signature);

    // A missing member still has a place, so that whoever replaces it finds the bay.
    const identify_physical_drive_reply missing = drive_identity(2);
    EXPECT_EQ(missing.last_failure_reason, 20);
    EXPECT_EQ(text_of(missing.phys_connector), "1I");
    EXPECT_EQ(missing.phys_bay_in_box, 3);
    EXPECT_TRUE(missing.more_flags & IDP_CONFIGURED);

    for (unsigned index = 0; index < 32; index++)
        drive_identity(index);
    for (const u16 forged : {32, 256, 0xFFFF})
        EXPECT_FALSE(host::bmic_read(BMIC_ID_PHYS_DRIVE, 2048, {.drive = forged})) << forged;
}

}  // namespace
}  // namespace tarvo::test
