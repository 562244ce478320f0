// Expanders, enclosure processors, and the links between them.
#include "firmware/bkgnd/discovery/discovery.h"
#include "firmware/board/hw/board/board_info.h"
#include "firmware/drives/drive/link_errors.h"
#include "firmware/drives/drive/spin.h"
#include "firmware/ports/pal/links/expander_events.h"
#include "firmware/ports/pal/links/phy_settings.h"
#include "firmware/ports/pal/task_management.h"
#include "firmware/records/drives/boxes.h"
#include "firmware/records/drives/device_table.h"
#include "firmware/runtime/resource/xrram.h"
#include "machine/atapi_drive.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/enclosure_processor.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

// An expander with two disks and an enclosure processor, hot-plugged into a running controller.
struct shelf {
    // Disks sit on phys 1 and 2 and the processor on phy 7, which the tests below rely on when
    // they name a phy.
    sas_expander expander;
    sas_disk disks[2];
    enclosure_processor processor;

    void plug_into(sas_port &port, unsigned phy)
    {
        // The expander goes first, as the others hang on it. The numbers from index_of() are used
        // only after the wait, when the firmware has taken the devices in.
        port.attach(expander, phy);
        port.attach(disks[0], expander, 1);
        port.attach(disks[1], expander, 2);
        port.attach(processor, expander, 7);
        wait_for_hot_plug();
    }
};

TEST(SasTopology, AnExpanderOrEnclosureFoundAtStartDisablesEveryDevice)
{
    for (const bool expander_found : {true, false}) {
        in_own_process([&] {
            sas_expander expander;
            enclosure_processor processor;
            sas_port port;
            // Attached before the rig starts, so that discovery at start meets the device. The
            // cast gives both branches the common base type.
            port.attach(expander_found ? static_cast<sas_device &>(expander) : processor, 4);
            rig r({.disks = 2});

            EXPECT_TRUE(r.logged("Disabled all devices because an expander was detected"));
            const identify_controller_reply controller = controller_identity();
            // Even the two SATA disks, which have nothing to do with the expander, must be missing
            // from the maps.
            EXPECT_EQ(controller.drive_present_map | controller.non_disk_map, 0u);
            EXPECT_EQ(controller.yet_more_swapped_cables, IDC_EXPANDER_FOUND);
            EXPECT_FALSE(host::ciss(host::drive_lun(0), {.cdb = {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}}));
            EXPECT_FALSE(is_device_discovery_complete());
        });
    }
}

TEST(SasTopology, AShelfThatIsPluggedInIsIdentifiedServesAVolumeAndLeavesAgain)
{
    in_own_process([] {
        shelf box;
        box.expander.link_rate = 9;
        box.expander.phys[5].vacant = true;
        box.processor.product = "ENQAA";
        // The tail begins at byte 36 of the inquiry data, hence the subtraction.
        box.processor.inquiry_tail[52 - 36] = 0x01;
        box.processor.inquiry_tail[54 - 36] = 0x05;
        // Four bytes of header with the total length, 24, then records whose second byte is their
        // size less one: 7 for 8 bytes, 3 for 4. So 4 + 8 + 4 + 8 = 24. The versions 1.20 and 0.09
        // must turn up in the report.
        box.processor.buffers[0xD0] = {0,    0, 0, 24, 0x10, 7, 8, 0, '1', '.', '2', '0',
                                       0x11, 3, 0, 0,  0x10, 7, 9, 1, '0', '.', '0', '9'};
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 0);

        const u32 expander = port.index_of(box.expander), processor = port.index_of(box.processor);
        const u32 first = port.index_of(box.disks[0]), second = port.index_of(box.disks[1]);
        const identify_controller_reply controller = controller_identity();
        EXPECT_EQ(controller.drive_present_map, 1u << first | 1u << second);
        EXPECT_EQ(controller.non_disk_map, 1u << expander | 1u << processor);
        EXPECT_EQ(controller.expander_count, 1);

        const identify_physical_drive_reply described = drive_identity(expander);
        EXPECT_EQ(text_of(described.model), "SCRIPTED EXP");
        // One entry for each phy: the controller on phy 0, disks on 1 and 2, the processor on 7,
        // and 255 where nothing is attached, the vacant phy 5 included.
        EXPECT_EQ(bytes(described.attached_type, described.attached_type + 8), (bytes{7, 2, 2, 255, 255, 255, 255, 6}));
        EXPECT_EQ(described.attached_index[2], second);
        EXPECT_EQ(drive_identity(second).far_side_phys[0], 2);
        EXPECT_EQ(pal_expander(expander).BoxID, box.expander.enclosure_id);
        EXPECT_EQ(pal_expander(expander).PhyConnInfo[2].physical_link, 2);
        EXPECT_TRUE(pal_device(processor).Flags.has(DEV_FLAG_SEP_LOG));
        // A reference, so that the checks after the removal read the same record again.
        const box_record &record = sas_enclosure[described.box_index];
        EXPECT_EQ(record.exp_dev_index[0], expander);

        const std::string report = r.console("show devices");
        for (const char *part : {",Exp  ORVEXA  ,SCRIPTED EXP    ,0001 ", ",MIO_SUPPORT,VC_SUPPORT\n", "  IOM  ",
                                 " 1.20\n", " 0.09,FW not current \n", ",9AA00V0A\n"})
            EXPECT_PRED2(contains, report, part);
        EXPECT_PRED2(contains, r.console("drive show_phy_rates"),
                     "Phy Rate: 6GB/s, Rate Limited:yes by 3GB/s, Type: SAS");
        // One letter for each phy, from phy 0: S for the uplink, D for the others, and V at place
        // 5 for the vacant one.
        EXPECT_PRED2(contains, r.console("phy show_info"), "Routing   : SDDDDVDD\n");
        EXPECT_PRED2(contains, r.console("show dev_path_detail " + std::to_string(first)),
                     "P1I -> Box 01, IOM1 (D026) -> D0");
        // Device 26 is the expander, shown as D026 above. The "D0" before the number fits an index
        // of two digits.
        EXPECT_PRED2(contains, r.console("show attached_device_info device=26 phy=2"),
                     "is D0" + std::to_string(second));

        const filled_volume volume({.level = host::raid_level::raid1, .drives = {first, second}});
        EXPECT_TRUE(volume.is_whole());

        port.detach(box.expander);
        wait_for_hot_plug();
        const identify_controller_reply after = controller_identity();
        EXPECT_EQ(after.drive_present_map | after.non_disk_map, 0u);
        EXPECT_EQ(record.num_expanders, 0);
        EXPECT_EQ(record.exp_dev_index[0], 0);

        // Another phy of the controller this time: the disk must get its old number back all the
        // same.
        box.plug_into(port, 1);
        EXPECT_EQ(port.index_of(box.disks[1]), second);
    });
}

TEST(SasTopology, NoDeviceThatIsPluggedInWaitsForTransferMemory)
{
    in_own_process([] {
        shelf box;
        box.processor.product = "ENQAA";
        machine::atapi_drive optical;
        sas_port port;
        rig r(NO_SATA_DISKS);

        // As host writes do while all drive I/O waits for a removal, which is handled after these arrivals.
        std::vector<xrram_desc *> held;
        // Free memory may lie in several pieces, so the largest is taken again and again until
        // none is left. The no-wait call keeps this loop from blocking on memory that it holds
        // itself.
        while (XRRAM_Largest() != 0)
            XRRAM_Alloc_No_Wait(XRRAM_Largest(), &held.emplace_back());

        r.plug(4, r.new_disk());
        r.plug(5, optical);
        box.plug_into(port, 0);
        // Checked while the memory is still held; after the release, a device that had waited for
        // it would pass too.
        EXPECT_TRUE(eventually([] { return drive_params[4].hot_added && drive_params[5].hot_added; }));
        std::ranges::for_each(held, XRRAM_Free);
    });
}

TEST(SasTopology, ADiskThatTakesOverAMembersHandleWhileEventsAreHeldGetsNoneOfItsIo)
{
    in_own_process([] {
        shelf box;
        sas_disk stranger;
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 0);
        const u32 member = port.index_of(box.disks[0]);
        const filled_volume volume({.drives = {member}});

        // Set before the swap, so that the firmware has not dealt with the removal when the
        // stranger appears under the same number. The assertion below makes sure of that number,
        // without which the test would prove nothing.
        disable_hot_plug_events = HOT_PLUG_SUSPENDED;
        port.detach(box.disks[0]);
        port.attach(stranger, box.expander, 1);
        wait_for_hot_plug();
        ASSERT_EQ(port.index_of(stranger), member);

        // A bus reset lets go whatever else has kept the drives from their I/O.
        thread writer("writer", [] { EXPECT_FALSE(ok(host::write_blocks(0, 0, random_blocks(8, 2)))); });
        // Gives the write time to get under way before the reset.
        msleep(100);
        in_task([] { (void)PAL_API_ResetAllPorts(0); });
        msleep(15000);
        // Background work is enabled before the join, so that the held events can be handled and
        // the write can come to its end, which is a failure: the volume's only member is gone.
        EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        writer.join();

        EXPECT_TRUE(locked([&] { return stranger.written.empty() && box.disks[1].written.empty(); }));
    });
}

TEST(SasTopology, ADiskThatReplacesAMemberOnOneOfItsPathsWhileEventsAreHeldGetsNoneOfItsIo)
{
    in_own_process([] {
        sas_expander left, right;
        // Two expanders of one enclosure: the same enclosure id, but addresses of their own.
        right.enclosure_id = left.enclosure_id;
        right.address = left.address + 0x10;
        sas_disk disk, stranger;
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(left, 0);
        port.attach(right, 4);
        port.attach(disk, left, 3);
        port.attach(disk, right, 3);
        wait_for_hot_plug();
        filled_volume volume({.drives = {port.index_of(disk)}});

        disable_hot_plug_events = HOT_PLUG_SUSPENDED;
        // Both steps under one lock, so the firmware can't see the phy empty in between. Only path
        // 0 changes hands; the disk stays reachable through the right expander.
        locked([&] {
            port.detach(disk, 0);
            port.attach(stranger, left, 3);
        });
        // Writes new contents while the stranger sits on the old path. They must all go by the
        // other one, and the volume is checked again once the held events are let in.
        volume.refill(2);
        EXPECT_TRUE(volume.is_whole());
        EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
        EXPECT_TRUE(locked([&] { return stranger.written.empty(); }));
        EXPECT_TRUE(volume.is_whole());
    });
}

TEST(SasTopology, AFakedBroadcastHoldsAShelfsIoUntilItsEndIsFakedToo)
{
    in_own_process([] {
        shelf box;
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 0);
        filled_volume volume({.drives = {port.index_of(box.disks[0])}});
        // The plain command runs in a thread and is refused there; the "!" in front makes it run
        // where it is allowed.
        EXPECT_PRED2(contains, r.console("test broadcast_expander exp=26 start=1"), "not allowed in thread context");

        r.console("!test broadcast_expander exp=26 start=1");
        // The write needs a thread of its own, because it does not return until the end of the
        // broadcast is faked.
        thread writer("writer", [&] { volume.refill(2); });
        msleep(2000);
        EXPECT_FALSE(writer.finished());

        r.console("!test broadcast_expander exp=26 start=0");
        msleep(2000);
        EXPECT_TRUE(writer.finished());
        writer.join();
        EXPECT_TRUE(volume.is_whole());
    });
}

TEST(SasTopology, ExpandersOfEachKindAreReadInTheirOwnWay)
{
    in_own_process([] {
        sas_expander old_backplane, zoned, sas_switch;
        old_backplane.long_responses = false;
        old_backplane.product = "SRVQB";
        old_backplane.enclosure_id = 0x3000000000000001;
        // Read back below as physical link 41, one more than the element index. In the shelf test
        // above, phy 2 gives link 2.
        old_backplane.phys[3].element_index = 40;
        zoned.zoning = true;
        zoned.phys[2] = {.connector_type = 0x21, .vacant = true};
        sas_switch.product = "SWITCH 6G";
        sas_switch.phys[4].connector_name = "7X";
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(old_backplane, 0);
        port.attach(sas_switch, 8);
        port.attach(zoned, 4);
        wait_for_hot_plug();

        // Held to the end of the block, so that the tables can't change between the checks.
        interrupts_off lock;
        const u32 backplane = port.index_of(old_backplane), the_switch = port.index_of(sas_switch);
        EXPECT_EQ(pal_expander(backplane).PhyConnInfo[3].physical_link, 41);
        EXPECT_FALSE(pal_device(backplane).Flags.has(DEV_FLAG_OWN_BOX_ID));

        EXPECT_TRUE(PALMGR.Flags.has(PALMGR_ZONING));
        EXPECT_EQ(pal_expander(port.index_of(zoned)).PhyRouteAttr[2], ROUTE_VACANT);
        EXPECT_EQ(pal_expander(port.index_of(zoned)).PhyConnInfo[2].type, 0x21);

        // Masking with both flags and comparing with one also proves that the other is clear.
        EXPECT_EQ(pal_device(the_switch).Flags & (DEV_FLAG_SWITCH_EXPANDER | DEV_FLAG_OWN_BOX_ID),
                  DEV_FLAG_SWITCH_EXPANDER);
        EXPECT_STREQ(pal_expander(the_switch).PhyConnName[4], "P7X");
        EXPECT_EQ(pal_expander(the_switch).MappedPhyCount, 0);
        EXPECT_EQ(drive_params[the_switch].box_index, NO_BOX);
    });
}

TEST(SasTopology, ABoardThatNamesItsSwitchesGivesADiskTheSwitchsConnector)
{
    in_own_process([] {
        sas_expander sas_switch;
        sas_switch.product = "SWITCH 6G";
        sas_switch.phys[4].connector_name = "7X";
        sas_disk disk;
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(sas_switch, 8);
        port.attach(disk, sas_switch, 4);
        wait_for_hot_plug();

        const u32 drive = port.index_of(disk);
        // Without the switch's own name, the connector follows from the controller phy: in these
        // tests phy 0 gives 1I, phy 4 gives 2I and phy 8 gives 3I.
        EXPECT_EQ(text_of(drive_identity(drive).path_connector_name[0]), "P3I");
        // Changed while running, which works because the name is made up anew for each identify
        // request.
        info.reports_switch_connector = true;
        EXPECT_EQ(text_of(drive_identity(drive).path_connector_name[0]), "P7X");
        EXPECT_EQ(text_of(drive_identity(drive).path_connector[0]), "7X");
    });
}

TEST(SasTopology, ASpinUpThatTheExpanderHoldsBackIsFreedByALinkReset)
{
    in_own_process([] {
        shelf box;
        box.expander.component_vendor = "ZEKORANT";
        box.expander.component_id = 0x8005;
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 0);

        // Both disks are stopped, but only the second waits for the expander's notify, so the
        // first serves as the control: it must start without a reset of its link.
        locked([&] {
            box.disks[0].started = box.disks[1].started = false;
            box.disks[1].waits_for_notify = true;
        });
        in_task([&] {
            for (const sas_disk &disk : box.disks)
                EXPECT_EQ(RequestDriveSpinUpOrDown(port.index_of(disk), true, nullptr, nullptr), STATUS_GOOD);
        });
        // Phy 1 keeps 0 resets and phy 2 gets exactly 1.
        EXPECT_EQ(locked([&] { return std::pair(box.expander.phys[1].link_resets, box.expander.phys[2].link_resets); }),
                  std::pair(0u, 1u));
    });
}

TEST(SasTopology, ADisabledConnectorIsLookedUpInTheEnclosureAndReported)
{
    in_own_process([] {
        shelf box;
        // Marks connector element 2 only, which belongs to phy 2. Losing phy 1 must therefore
        // bring no report.
        box.processor.shelf->elements(SAS_CONNECTOR).status[2] = 0x42000000;
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 0);
        const auto reports_after_losing = [&](u8 phy) {
            // Only the event is made up; the disk stays attached, so the same phy can be "lost"
            // again and again.
            PAL_API_ForwardPhyEvent(port.index_of(box.expander), phy, PHY_EVENT_LINK_DOWN);
            wait_for_hot_plug();
            // Taking the events removes them, so each call counts its own. The location in them
            // must start with a digit and a letter, as in 1I.
            const std::vector<event_notify_record> events = take_events(EVENT_EXPANDER_PHY_DISABLED);
            for (const event_notify_record &event : events)
                EXPECT_TRUE(isdigit(event.fields[0]) && isalpha(event.fields[1])) << event.text;
            return events.size();
        };

        EXPECT_EQ(reports_after_losing(1), 0u);
        EXPECT_EQ(reports_after_losing(2), 1u);

        // What an earlier page has left in the buffer is not an element.
        locked([&] { box.processor.diagnostic_pages[2] = bytes(8); });
        EXPECT_EQ(reports_after_losing(2), 0u);
        // The configuration page describes the elements of the status page. With a length that is
        // refused, nothing can be looked up, and so nothing is reported.
        locked([&] { box.processor.diagnostic_pages[1] = bytes(5000); });
        EXPECT_EQ(reports_after_losing(2), 0u);
        EXPECT_TRUE(r.logged("Invalid config page length: 5000"));
    });
}

TEST(SasTopology, TheHostReachesAnExpanderOnlyWithAnSmpRequestThatFitsItsBuffer)
{
    in_own_process([] {
        shelf box;
        // With no unit attention waiting, the diagnostic request at the end gets its data at once.
        box.processor.unit_attention = 0;
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 0);

        const auto send = [](u64 address, u32 request_bytes, size_t buffer_bytes) {
            bytes buffer(buffer_bytes);
            // The address lies big-endian at byte 32, the request length little-endian at 40, and
            // the SMP request itself starts at 44: frame type 0x40, function 0x91 (PHY CONTROL),
            // phy 3, operation 1 (link reset). Its effect can thus be counted on phy 3.
            store_be64(&buffer[32], address);
            store_le32(&buffer[40], request_bytes);
            buffer[44] = 0x40;
            buffer[45] = 0x91;
            buffer[44 + 9] = 3;
            buffer[44 + 10] = 1;
            host::command command{.cdb = {SCSI_BMIC_DATA_OUT, 0, 0, 0, 0, 23, BMIC_CSMI_PASS_THRU, 0, 0, 0},
                                  .out = buffer};
            // Bytes 7 and 8 of the CDB hold the transfer length, big-endian.
            store_be16(&command.cdb[7], u16(buffer_bytes));
            return host::ciss(host::CONTROLLER_LUN, command);
        };

        // The request that succeeds further down has 40 bytes in a buffer of 2096. Here the buffer
        // is one byte short, then the request is too long, then the address belongs to no
        // expander, and last the SMP bytes are sent as a plain CDB.
        EXPECT_FALSE(send(box.expander.address, 40, 2095));
        EXPECT_FALSE(send(box.expander.address, 1029, 2096));
        EXPECT_FALSE(send(box.expander.address + 1, 40, 2096));
        EXPECT_FALSE(send(box.disks[0].address, 6, 2096));
        EXPECT_FALSE(send(box.processor.address, 17, 2096));
        EXPECT_FALSE(host::ciss(host::drive_lun(port.index_of(box.expander)), {.cdb = {0x40, 0x91, 0, 0, 0, 0}}));
        // The refused requests must not have reached the expander either.
        EXPECT_EQ(locked([&] { return box.expander.phys[3].link_resets; }), 0u);

        EXPECT_TRUE(ok(send(box.expander.address, 40, 2096)));
        EXPECT_EQ(locked([&] { return box.expander.phys[3].link_resets; }), 1u);

        // CDB byte 1 asks for a page by its code, byte 2 names page 0, and bytes 3 and 4 give room
        // for 64 bytes.
        const host::reply pages =
            host::ciss(host::drive_lun(port.index_of(box.processor)),
                       {.cdb = {SCSI_RECEIVE_DIAGNOSTIC_RESULTS, 1, 0, 0, 64, 0}, .in_bytes = 64});
        EXPECT_EQ(pages.data, box.processor.page(0));
    });
}

TEST(SasTopology, ADriveWithTwoPathsStaysWhenOneGoes)
{
    in_own_process([] {
        sas_expander left, right;
        right.enclosure_id = left.enclosure_id;
        right.address = left.address + 0x10;
        sas_disk disk;
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(left, 0);
        port.attach(right, 4);
        port.attach(disk, left, 3);
        wait_for_hot_plug();
        // Attached after the drive is known, so this must add a path to it and not a second drive.
        port.attach(disk, right, 3);
        wait_for_hot_plug();

        const u32 drive = port.index_of(disk);
        const identify_physical_drive_reply both = drive_identity(drive);
        EXPECT_EQ(both.path_present_map, 0b11);
        EXPECT_EQ(text_of(both.path_connector[0]) + text_of(both.path_connector[1]), "1I2I");
        const u32 redundant = IDC_SOME_DRIVE_MULTIPATH | IDC_EVERY_DRIVE_MULTIPATH | IDC_COMMON_REDUNDANT_PATHS;
        // All three flags must be set, which a test for nonzero would not show.
        EXPECT_EQ(controller_identity().yet_more_ctlr_flags & redundant, redundant);

        for (const u8 path : {0, 1}) {
            host::lun_address lun = host::drive_lun(drive);
            // Byte 5 of the address chooses the path: 0x80 for path 0, 0x81 for path 1. The disk
            // notes the port on which the command came in.
            lun[5] = 0x80 | path;
            EXPECT_TRUE(ok(host::ciss(lun, {.cdb = {SCSI_TEST_UNIT_READY, 0, 0, 0, 0, 0}})));
            EXPECT_EQ(locked([&] { return disk.received(SCSI_TEST_UNIT_READY).back().port; }), path);
        }

        // RAID 0 on a single drive has no redundancy, so the data can only come by the path that
        // is left. The active path is the one taken away, which forces a switch.
        const filled_volume volume({.level = host::raid_level::raid0, .drives = {drive}});
        port.detach(disk, both.active_path_number);
        wait_for_hot_plug();
        EXPECT_TRUE(volume.is_whole());
        EXPECT_EQ(take_events(EVENT_DRIVE_PATH_REMOVED).size(), 1u);
        EXPECT_EQ(controller_identity().yet_more_ctlr_flags & redundant, 0u);
    });
}

TEST(SasTopology, AnExpanderWithTwoUplinksServesWhileEitherIsThere)
{
    in_own_process([] {
        sas_expander expander;
        // Makes phy 1 an uplink like phy 0, so the disks start at phy 2.
        expander.phys[1] = expander.phys[0];
        sas_disk disks[2];
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(expander, 0);
        port.attach(expander, 4);
        for (unsigned bay = 2; bay < 4; bay++)
            port.attach(disks[bay - 2], expander, bay);
        wait_for_hot_plug();
        const u32 first = port.index_of(disks[0]);
        EXPECT_EQ(port.index_of(disks[1]), first + 1);
        EXPECT_EQ(drive_identity(first).path_present_map, 0b11);
        EXPECT_EQ(controller_identity().drive_present_map, 0b11u << first);
        filled_volume volume({.drives = {first, first + 1}});

        for (unsigned round = 0; round < 6; round++) {
            const unsigned uplink = round % 2;
            // Each round writes with another seed, so blocks left over from an earlier round would
            // show.
            thread writer("writer", [&] { volume.refill(2 + round); });
            // The uplink goes 0 to 2500 microseconds after the writer starts, to hit the write at
            // different points.
            udelay(500 * round);
            port.detach(expander, uplink);
            writer.join();
            EXPECT_TRUE(volume.is_whole()) << round;
            wait_for_hot_plug();
            // With uplink 1 gone only path 0 is left, 0b01; with uplink 0 gone, 0b10.
            EXPECT_EQ(drive_identity(first).path_present_map, uplink ? 0b01 : 0b10) << round;
            // Uplink 0 returns to controller phy 0 and uplink 1 to phy 4, as at the start.
            port.attach(expander, 4 * uplink);
            wait_for_hot_plug();
            EXPECT_EQ(drive_identity(first).path_present_map, 0b11) << round;
        }
        EXPECT_TRUE(take_events(EVENT_DRIVE_FAILED).empty());
    });
}

TEST(SasTopology, NoRequestIsSentThroughAnExpanderThatReconfiguresItself)
{
    enum { UPPER, LOWER };
    // Times count from the start of the course and must rise, as the wait is an unsigned
    // difference.
    struct step {
        unsigned at_ms;
        int expander;
        unsigned lasts_ms;
    };
    // Upper alone, then overlaps in both orders, then one inside the other: lower is away from 0
    // to 4000 ms and upper from 500 to 1500, so its return must not let I/O through to lower.
    const std::vector<step> courses[] = {
        {{0, UPPER, 3000}},
        {{0, UPPER, 2000}, {500, LOWER, 4000}},
        {{0, LOWER, 2000}, {500, UPPER, 4000}},
        {{0, LOWER, 4000}, {500, UPPER, 1000}},
    };
    for (const unsigned uplinks : {1, 2}) {
        for (const std::vector<step> &course : courses) {
            in_own_process([&] {
                sas_expander expanders[2];
                expanders[UPPER].phys[1] = expanders[LOWER].phys[1] = expanders[UPPER].phys[0];
                // Another expander hangs on phy 7, so its addresses are routed by table.
                expanders[UPPER].phys[7].routing = sas_expander::TABLE;
                sas_disk disks[2];
                sas_port port;
                rig r(NO_SATA_DISKS);
                for (unsigned uplink = 0; uplink < uplinks; uplink++)
                    port.attach(expanders[UPPER], 4 * uplink);
                port.attach(expanders[LOWER], expanders[UPPER], 7);
                port.attach(disks[0], expanders[UPPER], 2);
                port.attach(disks[1], expanders[LOWER], 2);
                wait_for_hot_plug();
                filled_volume volumes[] = {filled_volume({.drives = {port.index_of(disks[0])}}),
                                           filled_volume({.drives = {port.index_of(disks[1])}})};

                std::atomic<bool> stop{false};
                const auto keep_writing = [&](filled_volume &volume) {
                    // Pauses between writes, and looks at the flag after each pause.
                    for (u64 seed = 2; !stop; seed++, msleep(200))
                        volume.refill(seed);
                };
                thread writers[] = {thread("upper", [&] { keep_writing(volumes[0]); }),
                                    thread("lower", [&] { keep_writing(volumes[1]); })};
                unsigned now_ms = 0;
                for (const step &each : course) {
                    // Sleeps for the time since the previous step: 0, then 500 - 0 = 500 ms.
                    msleep(each.at_ms - std::exchange(now_ms, each.at_ms));
                    port.reconfigure(expanders[each.expander], each.lasts_ms * NS_PER_MS);
                }
                // The longest reconfiguration ends 4000 ms after the last step, which leaves 2
                // seconds for writes that were held back.
                msleep(6000);
                stop = true;
                for (thread &writer : writers)
                    writer.join();
                EXPECT_EQ(port.sent_while_cut_off, 0u);
                for (const filled_volume &volume : volumes)
                    EXPECT_TRUE(volume.is_whole());
            });
        }
    }
}

TEST(SasTopology, AnExpanderThatLeavesWhileItReconfiguresItselfHoldsNothingUpBehindAnother)
{
    in_own_process([] {
        sas_expander above[2], below;
        for (sas_expander &each : above)
            each.phys[7].routing = sas_expander::TABLE;
        below.phys[1] = below.phys[0];
        sas_disk disk;
        sas_port port;
        rig r(NO_SATA_DISKS);
        for (unsigned n = 0; n < 2; n++) {
            port.attach(above[n], 4 * n);
            port.attach(below, above[n], 7);
        }
        port.attach(disk, below, 2);
        wait_for_hot_plug();
        filled_volume volume({.drives = {port.index_of(disk)}});
        // Lasts 1000 seconds, far beyond the test, so the first expander can only cease to matter
        // by leaving.
        port.reconfigure(above[0], 1000 * NS_PER_SECOND);
        // Must get through by the second expander while the first is busy.
        volume.refill(2);
        // Now both ways to the disk are closed, and the writer has to wait.
        port.reconfigure(above[1], 3 * NS_PER_SECOND);
        const thread writer("writer", [&] { volume.refill(3); });
        msleep(1000);
        port.detach(above[0]);
        msleep(1000);
        // About 2 of the second expander's 3 seconds have passed: the removal of the first must
        // not let the write go early.
        EXPECT_FALSE(writer.finished());
        EXPECT_EQ(port.sent_while_cut_off, 0u);
        // 20 seconds are plenty for the second expander but far too few for the first one's 1000,
        // so a wait tied to the removed expander would fail here.
        EXPECT_TRUE(eventually([&] { return writer.finished(); }, 20));
    });
}

// ---- Link errors

TEST(LinkErrors, ANoisyLinkIsReportedEverMoreRarely)
{
    in_own_process([] {
        shelf box;
        sas_port port;
        rig r(NO_SATA_DISKS);
        box.plug_into(port, 3);

        const auto reports = [&] {
            // Runs one check and takes its events, so every call counts from the check before.
            in_task([] { check_all_phy_DWORD_errors(nullptr, nullptr); });
            return take_events(EVENT_DEVICE_PHY_ERRORS).size();
        };
        EXPECT_EQ(reports(), 0u);

        struct step {
            int rise;
            bool reported;
        };
        // Where the limit grows, it doubles from 500: the controller reports at 501, then needs
        // 600 + 401 = 1001 more, then over 2000. A fall sets a new base: after -1000 the full 2001
        // is counted, though the counter is only 1001 above its last report. The expander's limits
        // stay at 10 and 500, and that for reset problems at 5.
        const struct {
            const char *name;
            // A reference to the live counter in the device, not a copy.
            u32 &counter;
            std::vector<step> steps;
        } links[] = {
            {"controller",
             port.counters[3].invalid_dwords,
             {{500, 0}, {1, 1}, {600, 0}, {401, 1}, {-1000, 0}, {2001, 1}}},
            {"expander, upstream", box.expander.phys[0].counters.disparity_errors, {{10, 0}, {1, 1}, {11, 1}, {-5, 0}}},
            {"expander, bay", box.expander.phys[1].counters.invalid_dwords, {{500, 0}, {1, 1}, {501, 1}}},
            {"drive", box.disks[0].counters[0].disparity_errors, {{501, 1}, {1000, 0}, {1, 1}, {-1502, 0}, {2001, 1}}},
            {"drive, lost sync", box.disks[0].counters[0].losses_of_sync, {{501, 1}, {501, 0}}},
            {"drive, reset problems", box.disks[1].counters[0].reset_problems, {{5, 0}, {1, 1}, {6, 1}}},
            {"drive, the port without a path", box.disks[1].counters[1].invalid_dwords, {{9000, 0}}},
        };
        for (const auto &link : links) {
            for (const step &each : link.steps) {
                // A negative rise wraps in unsigned arithmetic and so lowers the counter.
                locked([&] { link.counter += each.rise; });
                EXPECT_EQ(reports(), each.reported) << link.name << ", rise " << each.rise;
            }
        }
        const std::string shown = r.console("phy show_info");
        EXPECT_PRED2(contains, shown, "Link Errors   : **\n");
        EXPECT_PRED2(contains, shown, "SAS device phy errors: D010 p0, D011 p0, \n");

        // Errors that took more than a day to gather are forgotten.
        locked([&] {
            box.disks[1].counters[0].invalid_dwords += 501;
            // Moves the last check back 25 hours, just over the day that the errors may take.
            active_path(pal_device(port.index_of(box.disks[1]))).LastErrorCheckTime[0] -= 25 * 3600 * TICKS_PER_SECOND;
        });
        EXPECT_EQ(reports(), 0u);

        // A reset makes errors of its own, which are not held against the link.
        EXPECT_TRUE(ok(host::bmic_write(BMIC_RESET_DEVICE, bytes{0, u8(port.index_of(box.disks[0])), 0, 0})));
        // Raises the counters at both ends of the link that was reset: the disk's and its expander
        // phy's.
        locked([&] {
            box.disks[0].counters[0].losses_of_sync += 90000, box.expander.phys[1].counters.invalid_dwords += 900;
        });
        EXPECT_EQ(reports(), 0u);

        // Lengths and counts that reach beyond the page.
        locked([&] { box.disks[0].log_pages[0x18] = bytes(9000, 0xFF); });
        EXPECT_EQ(reports(), 0u);
    });
}

TEST(LinkErrors, ASataDiskIsJudgedByItsCrcErrors)
{
    in_own_process([] {
        sas_disk disk;
        disk.become_sata();
        u32 crc_errors = 1000;
        disk.script = [&](const sas_command &command) -> std::optional<sas_answer> {
            // Answers only READ LOG EXT (0x2F) for the device statistics log (0x04) and leaves the
            // rest to the disk. The opcode is tested first, as only this 16-byte CDB has a byte
            // 14.
            if (command.opcode() != SCSI_ATA_PASS_THROUGH_16 || command.cdb[14] != 0x2F || command.cdb[8] != 0x04)
                return std::nullopt;
            bytes page(512);
            // One answer serves both as the list of pages, with one entry naming page 6, and as
            // page 6 itself. The flags 0xC0, which mark the counter as supported and valid, are
            // set only for the latter.
            page[8] = 1;
            page[9] = 6;
            store_le32(&page[24], crc_errors);
            page[31] = command.cdb[10] == 6 ? 0xC0 : 0;
            return sas_answer{page};
        };
        sas_port port;
        port.attach(disk, 0);
        rig r(NO_SATA_DISKS);

        // The first report needs more than 50 new errors, the next more than 100; the 1000 from
        // before the start don't count.
        for (const auto &[rise, reported] : {std::pair(50, false), {1, true}, {100, false}, {1, true}}) {
            locked([&] { crc_errors += rise; });
            EXPECT_EQ(contains(r.console("phy check_errors"), "num_interface_crc_errors"), reported) << crc_errors;
        }
    });
}

TEST(PhySettings, OnlyAPhyWithoutALinkCanBeTurnedOn)
{
    in_own_process([] {
        sas_port port;
        rig r({.disks = 2});
        // Makes the phys count as switched off, so that the commands have something to turn on.
        PALRoot[0].PhyEnable = 0;

        EXPECT_PRED2(contains, r.console("phy show_bandwidth"), "Useful SAS Phy bandwidth = 996MB/s");
        EXPECT_PRED2(contains, r.console("phy enable_index 1 1"), "PAL_API_SetAdapterPhy call failed (0x80000000)");
        EXPECT_PRED2(contains, r.console("phy enable_index 10 1"), "must be 0-9");
        // Bits 4, 5 and 15, of which 15 lies beyond the phys 0-9. Two settings must go out, for 4
        // and for 5, and the repeated request for phy 5 must add none.
        r.console("phy enable_map 0x8030");
        EXPECT_PRED2(contains, r.console("phy enable_index 5 1"), "It is already on!");

        interrupts_off lock;
        ASSERT_EQ(port.phy_settings.size(), 2u);
        EXPECT_EQ(port.phy_settings[1].phy_map, 0x20u);
        EXPECT_EQ(port.phy_settings[1].control, 0x6700);
    });
}

}  // namespace
}  // namespace tarvo::test
