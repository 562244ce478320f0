// CSMI with SAS devices on the controller's phys.
#include "firmware/protocol/bmic/csmi.h"
#include "firmware/records/drives/device_table.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/window_calls.h"

namespace tarvo::test {
namespace {

// Each CSMI answer comes back as raw bytes that are read at fixed offsets. The disk on phy 2 is
// attached before the rig is made, while the expander on phy 4 and the disk behind it are plugged
// in afterwards, so the first query has to wait until hot plug has settled.
TEST(Csmi, ItDescribesSasLinksCountsTheirErrorsAndCarriesSmp)
{
    in_own_process([] {
        sas_disk disk, behind;
        sas_expander expander;
        sas_port port;
        port.attach(disk, 2);
        rig r({.disks = 1, .server = polled_server()});
        port.attach(expander, 4);
        port.attach(behind, expander, 1);
        wait_for_hot_plug();

        const bytes answer = csmi(r, CSMI_GET_PHY_INFO, bytes(2080));
        const auto &phy = reinterpret_cast<const csmi_phy_info *>(answer.data())->phy;
        const auto attached = [&](unsigned number) {
            const csmi_identify &far = phy[number].attached;
            return std::tuple<int, int, u64>(far.device_type, far.target_protocols, far.sas_address);
        };
        EXPECT_EQ(attached(1), std::tuple(0, 0, u64{0}));
        EXPECT_EQ(attached(2), std::tuple(0x10, 8, disk.address));
        EXPECT_EQ(attached(4), std::tuple(0x20, 2, expander.address));
        EXPECT_EQ(phy[2].negotiated_link_rate, disk.link_rate);

        bytes request(52);
        // Byte 28 selects the phy, here and in the link error request: 2 is the SAS disk, which
        // has no SATA signature to give.
        request[28] = 2;
        EXPECT_EQ(load_le32(&csmi(r, CSMI_GET_SATA_SIGNATURE, request)[20]), CSMI_NO_SATA_DEVICE);
        // Four different counts, so that swapped fields would show. Bytes 28 to 47 of the answer
        // are five little-endian words: the phy number 2, then 1, 2, 3 and 4.
        locked([&] { port.counters[2] = {1, 2, 3, 4}; });
        const bytes errors = csmi(r, CSMI_GET_LINK_ERRORS, request);
        EXPECT_EQ(bytes(&errors[28], &errors[48]), (bytes{2, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 0, 0, 0, 4, 0, 0, 0}));

        locked([] { pal_device(0).SATA_Signature[0] = 0x34; });
        request[28] = 0;
        const bytes signature = csmi(r, CSMI_GET_SATA_SIGNATURE, request);
        EXPECT_EQ(load_le32(&signature[20]), CSMI_SUCCESS);
        EXPECT_EQ(signature[32], 0x34);

        // REPORT GENERAL, under the full control code.
        bytes smp(2096);
        // The address goes in big-endian, the number after it little-endian. Byte 45 stays zero,
        // which is the SMP function code of REPORT GENERAL.
        store_be64(&smp[32], expander.address);
        store_le32(&smp[40], 4);
        smp[44] = 0x40;
        smp = csmi(r, csmi_full_code(CSMI_SMP_PASS_THROUGH), smp);
        EXPECT_EQ(smp[1072], 0x41);
        EXPECT_EQ(smp[1072 + 9], expander.phys.size());
    });
}

}  // namespace
}  // namespace tarvo::test
