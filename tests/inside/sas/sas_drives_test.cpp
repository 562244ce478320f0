// SAS disks and tapes: how they are started, identified and set up, and the rules for their write caches.
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/board/nvram/local_nvram.h"
#include "firmware/drives/drive/drive_cache.h"
#include "firmware/drives/drive/internal_command.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/records/io_path.h"
#include "firmware/records/requests/logical_pool.h"
#include "firmware/records/volumes/ris.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/filled_volume.h"
#include "tests/support/management_calls.h"

namespace tarvo::test {
namespace {

constexpr u64 SECOND = NS_PER_SECOND;

// Eight disks, of which phy 2 is spinning already, phy 4 refuses to start and phy 6 would need an
// hour. The other stopped ones must come up in pairs, and the two bad ones must not keep the rest
// from being found.
TEST(SasDrives, StoppedDrivesStartTwoAtATimeAndThoseThatDoNotAreLeftOut)
{
    in_own_process([] {
        sas_disk disks[8];
        sas_port port;
        for (unsigned phy = 0; phy < 8; phy++) {
            disks[phy].started = phy == 2;
            port.attach(disks[phy], phy);
        }
        disks[4].script = answering(SCSI_START_STOP_UNIT, sas_answer::check(INTERNAL_FAILURE));
        disks[6].spin_up_ns = 3600 * SECOND;
        rig r(NO_SATA_DISKS);
        // The summary is logged when discovery is over, so the results below are final.
        ASSERT_TRUE(r.wait_for_log("Discovered Devices Summary"));

        // Bits 4 and 6 are clear, for the two disks that did not start.
        EXPECT_EQ(controller_identity().drive_present_map, 0b10101111u);
        EXPECT_EQ(drive_identity(4).last_failure_reason, 22);
        EXPECT_EQ(drive_identity(6).last_failure_reason, 22);
        EXPECT_TRUE(r.logged("Drive D004 failed to respond to spinup command"));
        EXPECT_TRUE(r.logged("Drive D006 failed to complete spinup"));
        EXPECT_TRUE(r.logged("Total TUR time taken = 45"));

        // Held to the end of the test, so the histories of the disks can't change while they are
        // compared.
        interrupts_off lock;
        EXPECT_TRUE(disks[2].received(SCSI_START_STOP_UNIT).empty());
        std::vector<u64> starts;
        // Phy 2 is left out because it needed no start. The call to at throws if one of the others
        // was never started.
        for (const unsigned phy : {0, 1, 3, 4, 5, 6, 7})
            starts.push_back(disks[phy].received(SCSI_START_STOP_UNIT).at(0).time_ns);
        // The starts are those of phys 0, 1, 3, 4, 5, 6 and 7. An even index begins a new pair and
        // must come at least 1.99 seconds after the one before; an odd index must follow sooner.
        // So phy 3, at index 2, waits, and phy 4, at index 3, goes with it.
        for (size_t i = 1; i < starts.size(); i++)
            EXPECT_EQ(starts[i] - starts[i - 1] >= 199 * SECOND / 100, i % 2 == 0) << "start " << i;
    });
}

TEST(SasDrives, ADiskIsSetUpForRaidAndServesAVolume)
{
    in_own_process([] {
        sas_disk plain, own_brand;
        plain.vendor = "OTHER";
        // The blanks in front are dropped from the drive's key name below, and the one inside
        // becomes an underscore.
        plain.serial_number = "   PADDED 1";
        // That is 12,884,901,888 blocks, more than a 32-bit block number can reach, so this disk
        // needs the long forms of the capacity and transfer commands.
        own_brand.blocks = u64{3} << 32;
        bytes &vendor_page = own_brand.vpd_pages[0xD0] = bytes(56);
        // The offsets are counted from the start of the whole page, but the disk stores it without
        // its four-byte header, hence the - 4.
        vendor_page[21 - 4] = 48;
        vendor_page[53 - 4] = 0x02;
        sas_port port;
        port.attach(plain, 0);
        port.attach(own_brand, 1);
        rig r(NO_SATA_DISKS);

        // Checks the saved values, not just the current ones, because those are what a disk comes
        // back with after its power has been off.
        for (sas_disk *disk : {&plain, &own_brand}) {
            interrupts_off lock;
            EXPECT_EQ(disk->mode(0x08).saved[2], 0x00) << "write cache off";
            EXPECT_EQ(disk->mode(0x01).saved[2], 0xC4) << "recovered errors reported";
            EXPECT_EQ(disk->mode(0x1C).saved[3], 0x04) << "predicted failures reported";
            EXPECT_EQ(disk->mode(0x19).saved[2], 0x16) << "meaning of the ready LED";
            // Only the large disk is expected to use descriptor sense. The fixed format has just
            // 32 bits for the block number of an error, too few for this disk.
            EXPECT_EQ(disk->mode(0x0A).saved[2], disk == &own_brand ? 0x04 : 0x00) << "descriptor sense";
        }

        const identify_physical_drive_reply first = drive_identity(0), second = drive_identity(1);
        EXPECT_EQ(text_of(first.drive_key_name), "QV_HDD_SAS________GB_10K_SCRIPTED_DISK____PADDED_1____________");
        EXPECT_EQ(first.phy_count, 2);
        EXPECT_EQ(load_be64(first.wwn), plain.address);
        // The cache was on when the disk arrived, and setting it up turned it off. The flag keeps
        // the earlier state, which can no longer be seen on the disk.
        EXPECT_EQ(first.more_flags, IDP_SMART_SUPPORTED | IDP_WRITE_CACHE_WAS_ON);
        EXPECT_EQ(first.yet_more_flags, 0);
        EXPECT_EQ(second.yet_more_flags, IDP_WRITE_CACHE_CHANGEABLE);
        EXPECT_EQ(second.total_blocks, own_brand.blocks);
        EXPECT_EQ(second.support_bits, IDP_DEFERRED_DOWNLOAD);
        EXPECT_EQ(first.current_qdepth_limit, 0xFFFB);
        EXPECT_EQ(second.current_qdepth_limit, 44);
        EXPECT_EQ(drive_params[1].qdepth_limit, 32);
        EXPECT_EQ(drive_params[1].wce_queue_depth_limit, 24);
        EXPECT_EQ(drive_params[1].max_link_rate, 11);
        EXPECT_EQ(drive_params[1].ext_inq_support_flags.bits, 0x0C);
        EXPECT_TRUE(drive_params[1].naa_vendor_match);

        const filled_volume volume({.level = host::raid_level::raid0, .drives = {0, 1}});
        EXPECT_TRUE(volume.is_whole());
        // This block lies in the reserved area at the end of the disk, past the 32-bit limit. A
        // truncated address would have put the write somewhere else.
        EXPECT_TRUE(locked([&] { return own_brand.written.contains(own_brand.blocks - RESERVED_BLOCKS + 2048); }));
    });
}

// Each row has a disk of its own, and all are discovered together, so a defect that disturbed its
// neighbours would show in their rows.
TEST(SasDrives, EachDefectOfADiskHasItsOwnConsequence)
{
    // A way to spoil a disk, and what the controller must then report about it. The defaults
    // describe a disk that is served as usual: no failure reason and the serial number S. A block
    // count of 0 means that the capacity is not checked.
    struct defect {
        const char *name;
        std::function<void(sas_disk &)> make;
        u8 flags;
        u8 reason = 0;
        const char *serial_number = "S";
        u64 blocks = 0;
    };
    // Makes a defect in which one opcode gets a bad answer. The values are captured by copy, since
    // the script runs long after this call has returned. The small default size means that the
    // short capacity command is enough, unless a row asks for more.
    const auto fails = [](u8 opcode, sas_answer answer, u64 blocks = 100000) {
        return [=](sas_disk &disk) {
            disk.blocks = blocks;
            disk.script = answering(opcode, answer);
        };
    };
    const sas_answer broken = sas_answer::check(INTERNAL_FAILURE);
    // Too large for the short capacity command, which can report no last block above 0xFFFFFFFF.
    const u64 huge = u64{5} << 32;
    // The rows on long capacity belong together. An error matters only to a disk that needs the
    // command: the huge one is left out and the small one served. A huge disk that does not know
    // the command at all is still served, but only up to 1 << 32 blocks. For a disk that is
    // refused over its size, alignment or capacity, the serial number field carries the reason as
    // text.
    const defect defects[] = {
        {"long blocks", [](sas_disk &disk) { disk.block_bytes = 520; }, IDP_NON_DISK, 26, "INVALID BLOCK SIZE"},
        {"misaligned", [](sas_disk &disk) { disk.lowest_aligned_block = 1; }, IDP_NON_DISK, 26,
         "INVALID PBLOCK ALIGNMENT"},
        {"no long capacity, and needs it", fails(SCSI_SERVICE_ACTION_IN, broken, huge), 0, 25,
         "READ_CAPACITY_16 FAILED"},
        {"no long capacity, and is small", fails(SCSI_SERVICE_ACTION_IN, broken), IDP_PRESENT, 0, "S", 100000},
        {"knows no long capacity", fails(SCSI_SERVICE_ACTION_IN, sas_answer::check(UNKNOWN_OPCODE), huge), IDP_PRESENT,
         0, "S", u64{1} << 32},
        {"refuses its mode pages", fails(SCSI_MODE_SENSE_6, broken), IDP_PRESENT},
        {"garbles its mode pages", fails(SCSI_MODE_SENSE_6, {.transport_error = IOP_PARITY_ERROR}), 0, 35},
        {"has no sense", fails(SCSI_REQUEST_SENSE, broken), 0, 21, ""},
        {"has an empty serial number", [](sas_disk &disk) { disk.serial_number = ""; }, 0, 34, ""},
        {"announces endless pages", fails(SCSI_LOG_SENSE, {.data = bytes(4096, 0xFF)}), IDP_PRESENT},
    };

    in_own_process([&] {
        sas_disk disks[count_of(defects)];
        sas_port port;
        for (unsigned phy = 0; phy < count_of(defects); phy++) {
            // Set before the defect is made, so that a row can replace the serial number.
            disks[phy].serial_number = "S";
            defects[phy].make(disks[phy]);
            port.attach(disks[phy], phy);
        }
        rig r(NO_SATA_DISKS);

        for (unsigned drive = 0; const defect &expected : defects) {
            // Read before the next line advances the drive number, so both lines speak of the same
            // disk.
            const bool cache_is_on = locked([&] { return disks[drive].write_cache_enabled(); });
            const identify_physical_drive_reply found = drive_identity(drive++);
            // For a disk that is served, the reported cache state must match the real one, even
            // where the mode pages could not be read. Rows with other flags are exempt.
            EXPECT_TRUE(expected.flags != IDP_PRESENT || bool(found.yet_more_flags & IDP_WRITE_CACHE_ON) == cache_is_on)
                << expected.name;
            EXPECT_EQ(found.physical_drive_flags, expected.flags) << expected.name;
            EXPECT_EQ(found.last_failure_reason, expected.reason) << expected.name;
            EXPECT_EQ(text_of(found.serial_number), expected.serial_number) << expected.name;
            EXPECT_TRUE(expected.blocks == 0 || found.total_blocks == expected.blocks) << expected.name;
        }
    });
}

// Three disks of one model, of which the first has newer firmware than the other two. Both old
// ones are flagged, but only the first of them is marked as the first of its model, and the host
// gets one event rather than two.
TEST(SasDrives, OldFirmwareIsFlaggedAndTheHostToldOnceForEachModel)
{
    in_own_process([] {
        sas_disk disks[3];
        sas_port port;
        for (unsigned phy = 0; phy < 3; phy++) {
            disks[phy].product = "QVS0600FBDSR";
            disks[phy].revision = phy == 0 ? "QVD3" : "QVD2";
            port.attach(disks[phy], phy);
        }
        rig r(NO_SATA_DISKS);

        // Masks out the two flags under test, so other bits in the field do not matter.
        const u16 flags = IDP_FW_UPDATE_NEEDED | IDP_FIRST_OF_MODEL_TO_UPDATE;
        EXPECT_EQ(drive_identity(0).extra_flags & flags, 0);
        EXPECT_EQ(drive_identity(1).extra_flags & flags, flags);
        EXPECT_EQ(drive_identity(2).extra_flags & flags, IDP_FW_UPDATE_NEEDED);
        EXPECT_EQ(take_events(EVENT_DRIVE_FIRMWARE_TOO_OLD).size(), 1u);
        EXPECT_TRUE(r.logged("** 2 DEVICE(S) NEED THEIR FIRMWARE TO BE UPDATED!"));
    });
}

TEST(SasDrives, TheWriteCacheIsOnOnlyByRequestOrWhileTheDriveIsRebuilt)
{
    in_own_process([] {
        sas_disk disks[3], replacement;
        disks[2].product = "QVS0600F";  // whose old firmware loses cached data
        sas_port port;
        for (unsigned phy = 0; phy < 3; phy++)
            port.attach(disks[phy], phy);
        rig r(NO_SATA_DISKS);
        const filled_volume volume({.level = host::raid_level::raid1_triple, .drives = {0, 1, 2}});
        save_the_record();  // the save that follows a first write flushes too

        // Stores the setting, applies it to the drives and returns what the disks themselves say,
        // not what the firmware believes. MAX_DRIVES in place of a drive number means all of them.
        const auto caches_with = [&](drive_cfg_bits flags) {
            global_ris->ctlr.drive_cfg_flags = flags;
            in_task([] { configure_drive_cache(MAX_DRIVES, nullptr); });
            interrupts_off lock;
            return std::vector<bool>{disks[0].write_cache_enabled(), disks[1].write_cache_enabled(),
                                     disks[2].write_cache_enabled()};
        };
        EXPECT_EQ(caches_with(DRIVE_CFG_WRITE_CACHE_ON), (std::vector{true, true, false}));

        // One drive that can't flush is not made up for by the next that can.
        in_task([&] {
            locked(
                [&] { disks[0].script = answering(SCSI_SYNCHRONIZE_CACHE_10, sas_answer::check(INTERNAL_FAILURE)); });
            // Drive 0 fails to flush and drive 1 succeeds, and the overall result must still be a
            // failure. Drive 2 is not asked, because its cache stayed off.
            EXPECT_EQ(synchronize_drive_cache(MAX_DRIVES, 0, 0), STATUS_FAILED);
            interrupts_off lock;
            EXPECT_EQ(disks[1].received(SCSI_SYNCHRONIZE_CACHE_10).size(), 1u);
            EXPECT_TRUE(disks[2].received(SCSI_SYNCHRONIZE_CACHE_10).empty());
            disks[0].script = nullptr;  // the save that follows a lost write would fail a drive that never flushes
        });
        EXPECT_EQ(caches_with({}), (std::vector{false, false, false}));

        bool cached_a_write = false, flushed_since = false;
        // Watches the rebuild without changing it: returning no answer lets the disk reply as
        // usual. Only writes below block 384 count, which leaves out the record at the end of the
        // disk. Each such write clears flushed_since and a flush sets it, so at the end it tells
        // whether a flush came after the last one.
        replacement.script = [&](const sas_command &command) {
            if (command.opcode() == SCSI_WRITE_10 && load_be32(&command.cdb[2]) < 384) {
                cached_a_write |= replacement.write_cache_enabled();
                flushed_since = false;
            }
            flushed_since |= command.opcode() == SCSI_SYNCHRONIZE_CACHE_10;
            return std::nullopt;
        };
        port.detach(disks[1]);
        // The loss has to be noticed before the replacement goes in, so that the new disk is
        // rebuilt as a newcomer.
        ASSERT_TRUE(reaches_state(0, VOL_DEGRADED));
        port.attach(replacement, 1);
        ASSERT_TRUE(reaches_state(0, VOL_OK));
        EXPECT_TRUE(locked([&] { return cached_a_write && flushed_since; }));
        // The cache may be turned off a little after the volume reports that it is whole, so this
        // is polled.
        EXPECT_TRUE(eventually([&] { return locked([&] { return !replacement.write_cache_enabled(); }); }));
    });
}

TEST(SasDrives, ADriveThatWasStoppedIsStartedByTheNextCommandThatNeedsIt)
{
    in_own_process([] {
        sas_disk disks[3];
        // A slow start, so the host's read below has to be held for 20 seconds rather than failed.
        disks[0].spin_up_ns = 20 * SECOND;
        sas_port port;
        for (unsigned phy = 0; phy < 3; phy++)
            port.attach(disks[phy], phy);
        rig r(NO_SATA_DISKS);
        const auto is_started = [&](unsigned drive) { return locked([&] { return disks[drive].started; }); };

        in_task([] {
            for (unsigned drive = 0; drive < 3; drive++)
                EXPECT_EQ(RequestDriveSpinUpOrDown(drive, false, nullptr, nullptr), STATUS_GOOD);
            // TEST UNIT READY reports that the drive is stopped but does not start it, as the
            // check of drive 0 below confirms.
            EXPECT_NE(test_unit_ready(0, nullptr), STATUS_GOOD);
        });
        EXPECT_TRUE(drive_identity(0).extra_flags & IDP_SPUN_DOWN);
        EXPECT_FALSE(is_started(0));

        // By a command of the host's, by one of the firmware's, and in vain.
        EXPECT_TRUE(
            ok(host::ciss(host::drive_lun(0), {.cdb = {SCSI_READ_10, 0, 0, 0, 0, 0, 0, 0, 1, 0}, .in_bytes = 512})));
        // The firmware's own request for the serial number page has to start drive 1 before it can
        // be answered.
        in_task([] { EXPECT_EQ(GetInquiryData(1, get_thread_logical(), 0x80, nullptr, nullptr, 44), STATUS_GOOD); });
        EXPECT_TRUE(is_started(1));
        locked([&] { disks[2].script = answering(SCSI_START_STOP_UNIT, sas_answer::check(INTERNAL_FAILURE)); });
        in_task([] { EXPECT_NE(RequestDriveSpinUpOrDown(2, true, nullptr, nullptr), STATUS_GOOD); });
        // Drive 0 is done, while drive 2, which refused each start, stays in the state of spinning
        // up.
        EXPECT_EQ(drive_params[0].drive_spin_state, DRIVE_SPINNING);
        EXPECT_EQ(drive_params[2].drive_spin_state, DRIVE_SPINNING_UP);

        // Byte 1 of the command holds the immediate bit, which asks the disk to answer before the
        // motion is over. The stop and the first start set it, and the two further attempts wait
        // for the result.
        std::vector<u8> immediate;
        for (const sas_command &command : locked([&] { return disks[2].received(SCSI_START_STOP_UNIT); }))
            immediate.push_back(command.cdb[1]);
        EXPECT_EQ(immediate, (bytes{1, 1, 0, 0})) << "the stop, then three starts";

        // Unloading has to stop the drives that were started again. Drive 2 is not checked, since
        // its starts failed.
        r.unload();
        EXPECT_FALSE(disks[0].started || disks[1].started);
    });
}

TEST(SasDrives, ATapeIsSetUpAndDescribedEvenWhileItIsBusy)
{
    in_own_process([] {
        sas_tape tape;
        tape.luns = 2;
        sas_port port;
        // The rig is up before the tape is attached, so the tape comes in by hot plug and the host
        // is sent an event for it.
        rig r(NO_SATA_DISKS);
        port.attach(tape, 5);
        wait_for_hot_plug();

        EXPECT_EQ(take_events(EVENT_DEVICE_INSERTED).size(), 1u);
        EXPECT_EQ(drive_identity(5).lun_count, 2);
        EXPECT_EQ(locked([&] { return tape.mode(0x18).current[2]; }), 0x16) << "transport layer retries";

        const bytes reply = host::bmic_read(BMIC_TAPE_INQ, 802, {.drive = 5}).data;
        ASSERT_EQ(reply.size(), 802u);
        EXPECT_EQ(load_le32(&reply[0]), 3u);
        EXPECT_EQ(std::string(&reply[30], &reply[43]), "SCRIPTED TAPE");
        // Read as a C string, so the check also needs the zero byte after the serial number.
        EXPECT_EQ(reinterpret_cast<const char *>(&reply[284]), tape.serial_number);
        EXPECT_EQ(bytes(&reply[536], &reply[540]), (bytes{4, 2, 0x24, 5})) << "why the third page is missing";

        constexpr u8 REWIND = 0x01;
        // From here the tape loses each command. The query below must still return the same bytes
        // as before, which it can do only from what was kept when the tape was set up.
        locked([&] { tape.script = [](const sas_command &) { return sas_answer{.lost = true}; }; });
        thread rewinding("rewind", [] {
            EXPECT_FALSE(host::ciss(host::drive_lun(5), {.cdb = {REWIND, 0, 0, 0, 0, 0}}));
        });
        // Makes sure that the rewind has reached the tape, so that the tape is really busy when
        // the query is sent.
        ASSERT_TRUE(eventually([&] { return locked([&] { return !tape.received(REWIND).empty(); }); }));
        EXPECT_EQ(host::bmic_read(BMIC_TAPE_INQ, 802, {.drive = 5}).data, reply);

        // The removal ends the rewind with an error. It has to come before the join, which waits
        // for that command.
        port.detach(tape);
        rewinding.join();
        wait_for_hot_plug();
        EXPECT_EQ(take_events(EVENT_DEVICE_REMOVED).size(), 1u);
        // With the tape gone the same query must fail with sense data and not go on serving the
        // old description.
        EXPECT_EQ(host::bmic_read(BMIC_TAPE_INQ, 802, {.drive = 5}).sense_code(), 0x053A00u);
    });
}

TEST(SasDrives, OutsideRaidModeAScanResetsTheDisksAndLeavesTheirSettingsToTheHost)
{
    in_own_process([] {
        sas_disk disk, sanitizing;
        sas_tape tape;
        sas_port port;
        rig r({.disks = 1});

        // Hot plug is held back, so the devices attached next are left for the scan, which runs
        // after the mode has been changed.
        disable_hot_plug_events = HOT_PLUG_SUSPENDED;
        // This sense data says that the disk is not ready because a sanitize is in progress.
        sanitizing.script = answering(SCSI_TEST_UNIT_READY, sas_answer::check(0x02041B));
        sanitizing.spin_up_ns = 0;
        port.attach(disk, 1);
        port.attach(tape, 2);
        port.attach(sanitizing, 3);
        wait_for_hot_plug();
        IoPathVars.all_connectors_raid = 0;
        IoPathVars.all_connectors_hba = 1;
        // The scan has to run in the firmware's own task context, and after both switches are set,
        // since they decide how it treats the disks.
        in_task([] { EXPECT_TRUE(scan_devices()); });

        EXPECT_TRUE(r.logged("PALResetDevice: D000"));
        // Only the ordinary disk is reset. The tape is spared, and so is the disk that is busy
        // sanitizing.
        EXPECT_EQ(locked([&] { return std::tuple(disk.resets, tape.resets, sanitizing.resets); }),
                  std::tuple(1u, 0u, 0u));
        // In RAID mode setup turns the write cache off. Here it stays on, as the disk had it.
        EXPECT_TRUE(locked([&] { return disk.write_cache_enabled(); }));
        EXPECT_EQ(drive_identity(1).support_bits, IDP_EXPOSED_TO_HOST);
        EXPECT_PRED2(contains, r.console("show devices"), ",HBA  ,SFF,10K\n");

        const identify_controller_reply controller = controller_identity();
        EXPECT_EQ(controller.more_ctlr_flags, 0xE0);
        EXPECT_EQ(controller.capabilities, 0x42005200u);
        // No drive may go into a volume in this mode, so the limit is reported as zero.
        EXPECT_EQ(controller.max_drives_per_logical, 0);
        EXPECT_TRUE(controller.yet_more_ctlr_flags & IDC_RESTRICTED);
    });
}

TEST(SasDrives, AnSspInitiatorAsksANewDiskWhoItIsAndNothingElse)
{
    in_own_process([] {
        sas_disk disk;
        // A stopped disk would tempt the controller to start it, and the check of the history
        // below would catch that.
        disk.started = false;
        sas_port port;
        rig r(NO_SATA_DISKS);
        IoPathVars.all_connectors_raid = 0;
        IoPathVars.all_connectors_hba = 1;
        // Sets one bit and keeps the others. Like the mode switches, it has to be set before the
        // disk arrives.
        local_nvram_contents.more_nvram_flags |= MORE_NVRAM_SSP_INITIATOR;

        port.attach(disk, 1);
        wait_for_hot_plug();
        in_task([] { EXPECT_TRUE(scan_devices()); });

        EXPECT_EQ(take_events(EVENT_DRIVE_INSERTED).size(), 1u);
        interrupts_off lock;
        // The number of INQUIRY commands equals the length of the whole history, so nothing else
        // was sent: no start, no mode page, no read.
        EXPECT_EQ(disk.received(SCSI_INQUIRY).size(), disk.history.size());
        EXPECT_EQ(disk.resets, 0u);
    });
}

}  // namespace
}  // namespace tarvo::test
