// Firmware packages: on their way to the disk, through their states, and into the disk at the next start.
#include "firmware/records/volumes/controller_flags.h"
#include "host/cache.h"
#include "host/drive_firmware.h"
#include "machine/microcode.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

using host::package_contents;
using host::set_package_state;
using machine::ata::DOWNLOAD_MICROCODE;
using machine::ata::DOWNLOAD_MICROCODE_DMA;

constexpr u64 PACKAGE_AREA = 16384;

// In three pieces.
package_contents update_for(unsigned drive)
{
    package_contents contents = host::download_in_pieces(drive, machine::make_microcode("TV02", 300), "TV02");
    contents.state = PACKAGE_SCHEDULED;
    return contents;
}

void schedule(unsigned drive, const package_contents &contents)
{
    ASSERT_TRUE(ok(host::write_package(drive, host::lay_out(contents))));
}

void schedule(std::initializer_list<unsigned> drives)
{
    for (const unsigned drive : drives)
        schedule(drive, update_for(drive));
}

u32 state_of(unsigned drive)
{
    const auto package = host::sense_package(drive);
    return package ? package->status.state.get() : 0;
}

u32 summary()
{
    return host::bmic_read(BMIC_SENSE_DRIVE_FW_STATUS, BLOCK_BYTES).as<package_status>().summary;
}

[[nodiscard]] bool flashing_ends()
{
    return eventually([] { return !(summary() & PACKAGES_FLASHING_NOW); }, 600);
}

std::string revision_of(unsigned drive)
{
    return host::identify_drive(drive).value().firmware_revision;
}

package_command wait_step(u16 ms)
{
    return {.kind = PACKAGE_CONTROLLER_STEP, .cdb = {PACKAGE_STEP_WAIT, u8(ms), u8(ms >> 8)}};
}

TEST(DriveFirmware, APackageReadsBackAndNoSegmentLandsOutsideItsArea)
{
    rig r({.disks = 2});
    const bytes package = host::lay_out(update_for(1));
    const auto segment = [](u8 opcode, u8 drive, u8 number, u8 last, const bytes &data) {
        const host::bmic_address address{.parameter = package_segment_parameter(drive, number, last)};
        return opcode == BMIC_READ_DRIVE_FW_UPDATE ? host::bmic_read(opcode, data.size(), address)
                                                   : host::bmic_write(opcode, data, address);
    };
    EXPECT_EQ(segment(BMIC_READ_DRIVE_FW_UPDATE, 1, 1, 1, bytes(512)).sense_code(), 0x051300u);
    ASSERT_TRUE(ok(host::write_package(1, package)));

    bytes read;
    for (u8 number = 1; number <= 3; number++) {
        const bytes part = segment(BMIC_READ_DRIVE_FW_UPDATE, 1, number, 3,
                                   bytes(std::min<size_t>(60 * KiB, package.size() - read.size())))
                               .data;
        read.insert(read.end(), part.begin(), part.end());
    }
    EXPECT_TRUE(same_blocks(read, package));

    const bytes ones(32 * KiB, 0x01);
    const bytes before = r.disk(1).peek(metadata_block(r.disk(1), PACKAGE_AREA - 64), 8704 + 128);
    EXPECT_FALSE(segment(BMIC_WRITE_DRIVE_FW_UPDATE, 1, 0, 9, ones));
    EXPECT_FALSE(segment(BMIC_WRITE_DRIVE_FW_UPDATE, 1, 137, 255, ones));
    EXPECT_FALSE(segment(BMIC_WRITE_DRIVE_FW_UPDATE, 1, 2, 2, ones)) << "a last segment without a first";
    EXPECT_FALSE(segment(BMIC_WRITE_DRIVE_FW_UPDATE, 1, 1, 1, bytes(512, PACKAGE_IMMEDIATE)));
    EXPECT_FALSE(segment(BMIC_READ_DRIVE_FW_UPDATE, 1, 137, 255, ones));
    EXPECT_EQ(segment(BMIC_WRITE_DRIVE_FW_UPDATE, 32, 1, 1, ones).sense_code(), 0x053A00u);
    EXPECT_TRUE(same_blocks(r.disk(1).peek(metadata_block(r.disk(1), PACKAGE_AREA - 64), 8704 + 128), before));
    EXPECT_TRUE(ok(segment(BMIC_WRITE_DRIVE_FW_UPDATE, 1, 136, 255, ones)));
}

TEST(DriveFirmware, APackageMovesOnlyThroughTheAllowedStates)
{
    const std::pair<package_state, u32> ways[] = {
        {PACKAGE_STAGED, 0x7B},    {PACKAGE_SCHEDULED, 0x43}, {PACKAGE_FLASHING, 0x06}, {PACKAGE_CANCELLED, 0x4B},
        {PACKAGE_COMPLETED, 0x14}, {PACKAGE_FAILED, 0x67},    {PACKAGE_HELD, 0x42},     {package_state(3), 0},
    };
    rig r({.disks = 2});
    package_contents contents = host::download_in_pieces(1, {}, "TV02");
    const auto stored_state = [&] { return load_le32(&r.disk(1).peek(metadata_block(r.disk(1), PACKAGE_AREA))[56]); };
    for (u32 from = 1; from <= PACKAGE_HELD; from <<= 1) {
        contents.state = package_state(from);
        for (const auto &[to, sources] : ways) {
            schedule(1, contents);
            EXPECT_EQ(set_package_state(1, to).sense_code(), from & sources ? 0 : 0x0B0400u) << from << " to " << to;
            EXPECT_EQ(stored_state(), from & sources ? to : from);
        }
    }

    contents.state = PACKAGE_STAGED;
    schedule(1, contents);
    for (const auto &[request, state] : {std::pair<u32, u32>{PACKAGE_HOLD_ALL, PACKAGE_HELD},
                                         {PACKAGE_RELEASE_ALL, PACKAGE_SCHEDULED},
                                         {PACKAGE_CANCEL_ALL, PACKAGE_CANCELLED},
                                         {PACKAGE_RELEASE_ALL, PACKAGE_CANCELLED},
                                         {0x200000 | PACKAGE_STAGED, PACKAGE_STAGED}}) {
        EXPECT_TRUE(ok(set_package_state(1, request)));
        EXPECT_EQ(state_of(1), state);
    }
    EXPECT_EQ(set_package_state(0, PACKAGE_STAGED).sense_code(), 0x051300u);
    EXPECT_EQ(set_package_state(5, PACKAGE_STAGED).sense_code(), 0x053A00u);
}

TEST(DriveFirmware, TheNextStartFlashesTheDisksButNeverTwoOfARedundantVolumeAtOnce)
{
    for (const machine::board board : ALL_BOARDS) {
        rig r({.disks = 6, .server = {.kind = board}});
        const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
        const filled_volume beside_it({.drives = {0, 1}});
        const filled_volume parity({.level = host::raid_level::raid5, .drives = {2, 3, 4}});
        for (unsigned drive = 0; drive < 6; drive++) {
            package_contents contents = update_for(drive);
            contents.commands.insert(contents.commands.begin() + 1, wait_step(9000));
            contents.commands.push_back({.kind = PACKAGE_CONTROLLER_STEP, .cdb = {PACKAGE_STEP_RESET}});
            contents.commands.push_back(
                {.kind = PACKAGE_DRIVE_COMMAND, .cdb_length = 6, .cdb = {SCSI_TEST_UNIT_READY}});
            schedule(drive, contents);
        }
        r.unload();

        // From a disk's first piece until its package is written for the last time.
        u32 busy = 0;
        int most_at_once = 0;
        for (unsigned drive = 0; drive < 6; drive++)
            r.disk(drive).on_command([&, drive](const machine::ata_command &command) {
                if (command.opcode == DOWNLOAD_MICROCODE)
                    busy |= 1u << drive;
                else if (command.is_write())
                    busy &= ~(1u << drive);
                EXPECT_LE(std::max(std::popcount(busy & 0b11), std::popcount(busy & 0b11100)), 1);
                most_at_once = std::max(most_at_once, std::popcount(busy));
                return machine::fault{};
            });
        r.load();
        ASSERT_TRUE(flashing_ends());
        EXPECT_EQ(most_at_once, 3);
        EXPECT_EQ(summary(), 100u << 24 | PACKAGES_TOGETHER | PACKAGE_COMPLETED);
        for (unsigned drive = 0; drive < 6; drive++) {
            EXPECT_EQ(revision_of(drive), "TV02");
            EXPECT_FALSE(r.disk(drive).write_cache_enabled()) << "new microcode has it on";
            r.disk(drive).on_command(nullptr);
        }
        EXPECT_TRUE(mirror.is_whole() && beside_it.is_whole() && parity.is_whole());
        r.restart();
        EXPECT_EQ(revision_of(5), "TV02");
        EXPECT_EQ(text_of(host::sense_package(5).value().status.revision_before), "TV01");
    }
}

TEST(DriveFirmware, PostedWritesForAnAbsentDiskDoNotKeepTheOthersFromIt)
{
    rig r({.disks = 2, .server = {.cache_module = {{8 * MiB}}}});
    filled_volume striped({.drives = {0, 1}});
    schedule({1});
    host::set_cache({.more_cache_cfg_flags = FLUSH_ONLY_ON_DEMAND.bits});
    striped.data = random_blocks(384, 9);
    ASSERT_TRUE(ok(host::write_blocks(striped.unit, 0, striped.data)));
    r.cut_power();
    r.pull(0);
    r.restart();
    EXPECT_TRUE(eventually([] { return revision_of(1) == "TV02"; }));
    ASSERT_TRUE(flashing_ends());

    r.unload();
    r.plug(0, r.disk(0));
    r.load();
    EXPECT_TRUE(striped.is_whole());
}

TEST(DriveFirmware, WhateverNeedsTheControllerStopsItBetweenTwoDisks)
{
    const std::pair<const char *, std::function<void(guarded_volume &)>> causes[] = {
        {"a read", [](guarded_volume &v) { EXPECT_TRUE(v.reads_back(0)); }},
        {"a hold", [](guarded_volume &) { EXPECT_TRUE(ok(set_package_state(0, PACKAGE_HOLD_ALL))); }},
        {"a pause", [](guarded_volume &) { EXPECT_TRUE(ok(host::bmic_read(BMIC_BKGND_DISABLE, 0))); }},
        {"a configuration", [](guarded_volume &) { host::set_configuration(0, host::sense_configuration(0)); }},
        {"an unload", [](guarded_volume &v) { v.reload(); }},
    };
    for (const auto &[name, cause] : causes) {
        SCOPED_TRACE(name);
        guarded_volume v(RAID1);
        package_contents slow = update_for(0);
        slow.commands.insert(slow.commands.begin() + 1, wait_step(30000));
        schedule(0, slow);
        schedule({1});
        v.reload();
        ASSERT_TRUE(eventually([] { return state_of(0) == PACKAGE_FLASHING; }));
        EXPECT_FALSE(host::write_package(0, bytes(BLOCK_BYTES)));
        EXPECT_FALSE(set_package_state(0, PACKAGE_COMPLETED));

        cause(v);
        if (name == std::string("an unload")) {
            EXPECT_TRUE(v.reads_back(0));
        }
        ASSERT_TRUE(flashing_ends());
        EXPECT_EQ(std::pair(state_of(0), revision_of(0)), std::pair(u32{PACKAGE_COMPLETED}, std::string("TV02")));
        EXPECT_EQ(state_of(1), name == std::string("a hold") ? PACKAGE_HELD : PACKAGE_SCHEDULED);
        EXPECT_EQ(revision_of(1), "TV01");
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(DriveFirmware, WhatGoesWrongLeavesThatPackageFailedAndTheControllerRunning)
{
    enum trouble { bad_image, short_image, refused, silent, pulled, power_cut };
    for (const trouble what : {bad_image, short_image, refused, silent, pulled, power_cut}) {
        SCOPED_TRACE(what);
        guarded_volume v(RAID1);
        package_contents contents = update_for(0);
        contents.commands[1].attempts = 300;
        if (what == bad_image)
            contents.image[1000]++;
        if (what == short_image)
            contents.commands.pop_back();
        if (what == silent)
            contents.commands[1].attempts = 1;
        schedule(0, contents);
        schedule({1});
        v.unload();

        unsigned second_pieces = 0;
        v.disk(0).on_command([&](const machine::ata_command &command) {
            if (command.opcode != DOWNLOAD_MICROCODE || command.lba >> 8 != 128)
                return machine::fault{};
            second_pieces++;
            if (what == pulled)
                v.pull(0);
            if (what == power_cut)
                v.cut_power();
            return machine::fault{what == refused  ? machine::fault::abort
                                  : what == silent ? machine::fault::lost
                                                   : machine::fault::none};
        });
        v.load();
        if (v.run_until_power_cut([] { EXPECT_TRUE(flashing_ends()); })) {
            v.boot();
            ASSERT_TRUE(flashing_ends());
        } else {
            EXPECT_TRUE(summary() & PACKAGES_HAD_FAILURE);
            EXPECT_EQ(revision_of(1), "TV01") << "its mirror is left alone";
        }
        v.disk(0).on_command(nullptr);
        if (what == pulled) {
            v.plug(0, v.disk(0));
            ASSERT_TRUE(eventually([] { return state_of(0) != 0; }));
        }
        EXPECT_EQ(second_pieces, what == refused ? 300u : 1u);
        EXPECT_EQ(state_of(0), PACKAGE_FAILED);
        EXPECT_EQ(revision_of(0), "TV01");
        if (what == refused) {
            EXPECT_EQ(host::sense_package(0)->status.failure.command_offset, 40u);
        }
        EXPECT_TRUE(v.reads_back());
    }
}

enum class transport { package, write_buffer, ata_command, ata_dma_command };

host::reply send_as_host(unsigned drive, u8 piece, transport way = transport::write_buffer)
{
    const bytes image = machine::make_microcode("TV02", 2);
    const u8 opcode = way == transport::ata_command ? DOWNLOAD_MICROCODE : DOWNLOAD_MICROCODE_DMA;
    const bytes cdb = way == transport::write_buffer
                          ? bytes{SCSI_WRITE_BUFFER, 7, 0, 0, u8(2 * piece), 0, 0, 2, 0, 0}
                          : bytes{SCSI_ATA_PASS_THROUGH_12, 0x0A, 0x06, 3, 1, 0, piece, 0, 0, opcode, 0, 0};
    const auto data = image.begin() + piece * BLOCK_BYTES;
    return host::ciss(host::drive_lun(drive), {.cdb = cdb, .out = {data, data + BLOCK_BYTES}});
}

void flash_as_host(unsigned drive, transport way = transport::write_buffer)
{
    for (const u8 piece : {0, 1})
        EXPECT_TRUE(ok(send_as_host(drive, piece, way)));
}

TEST(DriveFirmware, AHostReadWaitsForALongDownloadAndDoesNotHaveTheDiskReset)
{
    for (const transport way :
         {transport::package, transport::write_buffer, transport::ata_command, transport::ata_dma_command}) {
        SCOPED_TRACE(int(way));
        const bool by_package = way == transport::package;
        guarded_volume v(RAID0);
        if (by_package) {
            schedule({0});
            v.unload();
        }
        std::atomic<bool> begun = false;
        v.disk(0).on_command([&](const machine::ata_command &command) {
            const bool last = command.is_download() && command.lba >> 8 >= (by_package ? 256 : 1);
            begun = begun || last;
            return machine::fault{.delay_ns = last ? 60 * NS_PER_SECOND : 0};
        });
        if (by_package)
            v.load();
        thread flasher("flasher", [&] {
            if (!by_package)
                flash_as_host(0, way);
        });
        ASSERT_TRUE(eventually([&] { return begun.load(); }));
        EXPECT_TRUE(v.reads_back());
        flasher.join();
        ASSERT_TRUE(flashing_ends());
        if (by_package) {
            EXPECT_EQ(std::pair(state_of(0), revision_of(0)), std::pair(u32{PACKAGE_COMPLETED}, std::string("TV02")));
        }
        EXPECT_TRUE(v.reads_back());
    }
}

TEST(DriveFirmware, ADownloadThatTheDiskLosesHoldsItsVolumeUpForTenMinutesOnly)
{
    guarded_volume v(RAID0);
    v.disk(0).on_command([&](const machine::ata_command &command) {
        return machine::fault{command.opcode == DOWNLOAD_MICROCODE ? machine::fault::lost : machine::fault::none};
    });
    const u64 start = clock_ns();
    EXPECT_FALSE(send_as_host(0, 0));
    EXPECT_NEAR((clock_ns() - start) / NS_PER_SECOND, 600, 15);
    EXPECT_TRUE(v.reads_back());
}

TEST(DriveFirmware, AMemberThatRestartsItsLinkWithNewMicrocodeIsNotTakenForAnother)
{
    const std::pair<u64, unsigned> cases[] = {{0, 10}, {50 * NS_PER_MS, 10}, {0, 9000}, {2 * NS_PER_SECOND, 1000}};
    for (const auto &[pause_ns, after_ms] : cases) {
        SCOPED_TRACE(after_ms);
        rig r({.disks = 2,
               .server = {.adapters = {.link_silence_ns = pause_ns,
                                       .link_training_ns = pause_ns,
                                       .device_ready_ns = pause_ns ? 5 * NS_PER_SECOND : 0}}});
        const filled_volume striped({.drives = {0, 1}});
        flash_as_host(0);
        msleep(after_ms);
        r.server().restart_link(0);
        EXPECT_TRUE(striped.is_whole());
        msleep(60'000);
        EXPECT_TRUE(striped.is_whole());

        // From now on it is a disk like any other.
        r.server().restart_link(0);
        EXPECT_TRUE(reaches_state(striped.unit, VOL_FAILED));
    }
}

TEST(DriveFirmware, AMemberThatIsPulledWithNewMicrocodeIsMissed)
{
    rig r({.disks = 2});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    flash_as_host(0);
    msleep(1000);
    r.pull(0);
    EXPECT_TRUE(eventually([&] { return mirror.is_whole(VOL_DEGRADED); }, 15));
}

TEST(DriveFirmware, AMemberThatIsExchangedWithNewMicrocodeIsRebuiltThoughNobodyUsesTheVolume)
{
    rig r({.disks = 2});
    const filled_volume mirror({.level = host::raid_level::raid1, .drives = {0, 1}});
    flash_as_host(0);
    msleep(1000);
    r.pull(0);
    msleep(2000);
    r.plug(0, r.new_disk());
    msleep(60'000);
    r.pull(1);
    EXPECT_TRUE(eventually([&] { return mirror.is_whole(VOL_DEGRADED); }));
}

// The driver asks the disk who it is, switches its cache off, and reads why a command has failed.
TEST(DriveFirmware, ARestartInTheMidstOfTheDriversOwnCommandsHoldsNobodyUp)
{
    using namespace machine::ata;
    for (const u8 interrupted : {IDENTIFY_DEVICE, SET_FEATURES, READ_LOG_DMA_EXT}) {
        SCOPED_TRACE(int(interrupted));
        rig r({.disks = 2});
        const filled_volume striped({.drives = {0, 1}});
        flash_as_host(0);
        std::atomic<bool> failed = false, restarted = false;
        r.disk(0).on_command([&](const machine::ata_command &command) {
            if (command.is_read() && !failed.exchange(true))
                return machine::fault{machine::fault::abort};
            if (command.opcode == interrupted && !restarted.exchange(true))
                r.server().restart_link(0);
            return machine::fault{};
        });
        const u64 start = clock_ns();
        EXPECT_TRUE(striped.is_whole());
        EXPECT_LT(clock_ns() - start, 5 * NS_PER_SECOND);
        EXPECT_TRUE(restarted);
        r.disk(0).on_command(nullptr);
    }
}

TEST(DriveFirmware, AMemberThatTheHostFlashesItselfKeepsNoWriteInItsCache)
{
    guarded_volume v(RAID0);
    std::vector<u8> commands;
    v.disk(0).on_command([&](const machine::ata_command &command) {
        commands.push_back(command.opcode);
        return machine::fault{};
    });
    flash_as_host(0);
    EXPECT_EQ(commands, bytes(2, DOWNLOAD_MICROCODE)) << "a disk may drop the first piece when another command comes";
    v.disk(0).on_command(nullptr);

    EXPECT_TRUE(v.write(0, 64));
    v.cut_power();
    v.boot();
    EXPECT_TRUE(v.reads_back());
}

TEST(DriveFirmware, ADeferredDownloadThatTheDiskRefusedIsNotCompleted)
{
    rig r({.disks = 1});
    package_contents contents = update_for(0);
    for (package_command &command : contents.commands) {
        command.cdb[1] = 0x0E;
        command.acceptance = ACCEPT_ANYTHING;
    }
    schedule(0, contents);
    r.reload();
    ASSERT_TRUE(flashing_ends());
    EXPECT_EQ(state_of(0), PACKAGE_FAILED);
    EXPECT_EQ(revision_of(0), "TV01");
}

TEST(DriveFirmware, AListOnlyPackageIsPrintedAndNotSent)
{
    rig r({.disks = 1});
    package_contents contents = update_for(0);
    contents.descriptor.flags = PACKAGE_LIST_ONLY;
    schedule(0, contents);
    r.disk(0).on_command([](const machine::ata_command &command) {
        EXPECT_NE(command.opcode, DOWNLOAD_MICROCODE);
        return machine::fault{};
    });
    r.reload();
    ASSERT_TRUE(flashing_ends());
    EXPECT_TRUE(r.logged("0A3B07000000000100000"));
    EXPECT_EQ(std::pair(state_of(0), revision_of(0)), std::pair(u32{PACKAGE_COMPLETED}, std::string("TV01")));
}

// Each word of the package's head in turn, with its CRCs made to fit, on a member.
TEST(DriveFirmware, AForgedPackageHarmsNeitherAVolumeNorAnotherDisk)
{
    rig r({.disks = 6, .data_blocks = 1000});
    const filled_volume volume({.drives = {0, 1, 2, 3, 4}, .blocks = 400});
    std::vector<std::function<void(bytes &)>> forgeries;
    for (const size_t at :
         {0, 4, 12, 16, 24, 28, 36, 40, 44, 48, 92, 140, 144, 152, 168, 172, 192, 196, 200, 204, 212, 216, 224})
        for (const u32 value : {0xFFFFFFF0u, 0x100u})
            if (at != 140 || value != 0x100)
                forgeries.push_back([=](bytes &package) { store_le32(&package[at], value); });
    forgeries.push_back([](bytes &package) {
        std::ranges::copy(bytes{SCSI_WRITE_10, 0, 0, 0, 0, 0, 0, 0, 2, 0}, &package[228]);
    });

    const bytes microcode = machine::make_microcode("TV02", 2);
    while (!forgeries.empty()) {
        SCOPED_TRACE(forgeries.size());
        package_contents honest = host::download_in_pieces(5, microcode, "TV02");
        honest.state = PACKAGE_SCHEDULED;
        honest.descriptor.flags = PACKAGE_MAY_BE_SAME;
        schedule(5, honest);
        for (unsigned drive = 0; drive < 5 && !forgeries.empty(); drive++) {
            package_contents contents = host::download_in_pieces(drive, microcode, "TV02");
            contents.state = PACKAGE_SCHEDULED;
            bytes package = host::lay_out(contents);
            forgeries.back()(package);
            forgeries.pop_back();
            host::seal_package(package);
            r.disk(drive).poke(metadata_block(r.disk(drive), PACKAGE_AREA), package);
        }
        r.reload();
        ASSERT_TRUE(flashing_ends());
        for (unsigned drive = 0; drive < 5; drive++) {
            EXPECT_NE(state_of(drive), PACKAGE_COMPLETED) << drive;
            ASSERT_EQ(revision_of(drive), "TV01") << drive;
        }
        EXPECT_TRUE(state_of(5) == PACKAGE_SCHEDULED || (state_of(5) == PACKAGE_COMPLETED && revision_of(5) == "TV02"));
        EXPECT_TRUE(volume.is_whole());
    }
}

}  // namespace
}  // namespace tarvo::test
