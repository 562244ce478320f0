// Management commands that carry a console line, a CSMI request or a command for the port driver.
#include "firmware/protocol/bmic/csmi.h"
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

using machine::board;

TEST(Carried, AConsoleLineRunsAndTheNextWaitsForIt)
{
    rig r({.disks = 0});
    const auto send = [](std::string_view line) {
        return host::bmic_write(BMIC_CLI_PASS_THRU, bytes(line.begin(), line.end()));
    };
    EXPECT_TRUE(ok(send("uart delay 17\n")));
    EXPECT_EQ(send("uart delay 18\n").command_status, CMD_INVALID);
    EXPECT_TRUE(r.wait_for_log("uart delay=17"));

    EXPECT_TRUE(eventually([&] { return bool(send("uart delay 19\n" + std::string(2000, ' '))); }));
    EXPECT_TRUE(r.wait_for_log("uart delay=19"));
    EXPECT_FALSE(r.logged("delay=18"));
}

TEST(Carried, CsmiDescribesThePhysAndSaysWhatItDoesNotDo)
{
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        guarded_volume v(RAID5, {.server = polled_server(kind)});
        v.server().management().set_controller_slot(controller_identity().pci_slot);
        v.start_load();

        const bytes answer = csmi(v, CSMI_GET_PHY_INFO, bytes(2080, 0xEE));
        const auto &info = *reinterpret_cast<const csmi_phy_info *>(answer.data());
        EXPECT_EQ(info.header.return_code, CSMI_SUCCESS);
        ASSERT_GE(info.phy_count, v.server().bays());
        for (u8 phy = 0; phy < info.phy_count; phy++) {
            const bool linked = phy < 4;
            EXPECT_EQ(info.phy[phy].port, phy);
            EXPECT_EQ(info.phy[phy].attached.target_protocols, linked ? 5 : 0) << +phy;
            EXPECT_EQ(info.phy[phy].negotiated_link_rate >= 8, linked) << +phy;
            EXPECT_TRUE(!linked || info.phy[phy].attached.sas_address == load_be64(drive_identity(phy).wwn));
        }
        EXPECT_EQ(csmi(v, 0xCC770014, bytes(2080, 0xEE)), answer);
        EXPECT_EQ(csmi(v, CSMI_GET_PHY_INFO, bytes(100, 0xEE)), bytes(answer.begin(), answer.begin() + 100));

        // The AHCI driver keeps no signature of its disks.
        const struct {
            u32 code;
            u8 phy;
            u32 result;
        } cases[] = {{26, 3, 2010}, {0xCC770020, 0, 2010},
                     {26, 5, 2009}, {26, info.phy_count, 2002},
                     {22, 1, 0},    {22, 5, 0},
                     {21, 0, 2},    {0xCC770018, 0, 2},
                     {25, 0, 2},    {22, 255, 2002},
                     {27, 0, 2}};
        for (const auto &[code, phy, result] : cases) {
            bytes request(52);
            request[28] = phy;
            request = csmi(v, code, request);
            EXPECT_EQ(load_le32(&request[20]), result) << code << " of phy " << +phy;
            EXPECT_EQ(request[28], phy);
        }
        v.stop_load();
    }
}

TEST(Carried, ACommandForThePortDriverFailsWithoutReachingADisk)
{
    for (const board kind : {board::split_6_4, board::eight_port, board::lone_ahci6}) {
        guarded_volume v(RAID0, {.server = polled_server(kind)});
        v.server().management().set_controller_slot(controller_identity().pci_slot);
        v.start_load();

        host::command command = {bmic_cdb(CISS_BMIC_WRITE, BMIC_PAL_PASS_THRU, 0, 512), 0, bytes(512)};
        command.cdb.resize(16);
        const host::reply answer = host::ciss({}, command);
        EXPECT_FALSE(answer);
        EXPECT_NE(answer.command_status, CMD_INVALID);

        CommandList_struct too_long = window_command(v, {}, command);
        too_long.CdbLength = 17;
        EXPECT_EQ(through_window(v, too_long).error_info.CommandStatus, CMD_INVALID);
        command.cdb[11] = 1;
        EXPECT_EQ(host::ciss({}, command).command_status, CMD_INVALID);

        EXPECT_EQ(host::bmic_read(BMIC_GET_SENSE_DATA, 1088).data, bytes(1088));
        v.stop_load();
        EXPECT_TRUE(v.reads_back());
    }
}

}  // namespace
}  // namespace tarvo::test
