// The console's views of drives and ports.
#include "tests/support/drive_queries.h"
#include "tests/support/filled_volume.h"

namespace tarvo::test {
namespace {

// An answer is only a fragment that the reply must contain, so a changed layout around it passes.
// With two disks the drives are 0 and 1: 2 is a valid number without a drive, and 32 lies outside
// the table. 4294967296 is 2^32, which would turn into the existing drive 0 if it were cut to 32
// bits.
TEST(DriveConsole, RecordsAreShownAndIndexesOutsideTheTablesRefused)
{
    rig r({.disks = 2, .data_blocks = 1024});
    const std::pair<const char *, const char *> answers[] = {
        {"drive show_drive_params all", "D001:\n"},
        {"drive show_drive_params 4294967296", "Invalid drive specified"},
        {"drive show_temp", " D001  "},
        {"drive is_attached 1", "D001 is direct-attached."},
        {"drive is_attached 2", "drive is not present"},
        {"drive is_attached 32", "drive is not valid"},
        {"drive clear_errlog 32", "Not a valid drive number"},
        {"drive show_errlog 32", "Drive Error Log, D001"},
        {"drive show_errlog first", "'first' is not a number"},
        {"show palmgr", "  D001\n"},
        {"show pal_device_info 29", "DevPresStatus"},
        {"show pal_device_info 30", "D030 is not valid."},
        {"show dev_paths", "D001"},
        {"show attached_device_info device=0xFFFE phy=1", "attached device is D001"},
        {"show attached_device_info device=0xFFFE phy=4000", "attached device not found"},
        {"show attached_device_info device=40", "Usage:"},
        {"phy throttled", "Phy rates are not throttled"},
        {"phy test_error 32 0", "Invalid expander and/or phy"},
        {"phy test_error 1 0", "invalid expander index"},
    };
    for (const auto &[command, answer] : answers)
        EXPECT_PRED2(contains, r.console(command), answer) << command;
}

TEST(DriveConsole, TheErrorLogKeepsTheLast64ErrorsInOrderUntilItIsCleared)
{
    rig r({.disks = 1, .data_blocks = 1024});
    // Clearing first makes the count of 70 below stand for this test's errors alone.
    r.console("drive clear_errlog 0");
    // Blocks 0x100 to 0x145 can't be read, which makes 70, and from 0x146 on the disk answers
    // normally.
    r.disk(0).on_command([](const machine::ata_command &command) {
        return machine::fault{command.lba - 0x100 < 70 ? machine::fault::unreadable : machine::fault::none};
    });
    // Bytes 2 to 5 of the command hold the block, highest byte first, so 1 and block give 0x100 +
    // block. Each read asks for one block and has to fail.
    for (u8 block = 0; block < 70; block++)
        EXPECT_FALSE(
            host::ciss(host::drive_lun(0), {.cdb = {SCSI_READ_10, 0, 0, 0, 1, block, 0, 0, 1, 0}, .in_bytes = 512}));

    const std::string log = r.console("drive show_errlog 0");
    EXPECT_PRED2(contains, log, "Errors logged    = 70\n");
    // The count goes on to 70 though only 64 entries are kept, so the six oldest, 0x100 to 0x105,
    // are gone and 0x106 is the first left.
    EXPECT_FALSE(contains(log, " 00000105 "));
    // A missing 0x106 makes find return npos, the largest value, and fails this line. A missing
    // 0x145 would let it pass, which is why the next line looks for that one by itself.
    EXPECT_LT(log.find(" 00000106 "), log.find(" 00000145 "));
    EXPECT_PRED2(contains, log, " 00000145 ");

    r.console("drive clear_errlog 0");
    EXPECT_PRED2(contains, r.console("drive show_errlog 0"), "Errors logged    = 0\n");
}

// A disk beyond 2 TiB sends its sense data in the other format.
TEST(DriveConsole, AnUnreadableBlockIsReportedAsFatalAndItsSenseDataOnlyOnRequest)
{
    for (const bool verbose : {false, true}) {
        // 5 << 30 blocks of 512 bytes are 2.5 TiB, so the verbose round is also the one with the
        // large disk.
        rig r({.disks = 1, .data_blocks = verbose ? u64{5} << 30 : 1024});
        const filled_volume volume({.drives = {0}});
        r.console("set verbose_failure " + std::to_string(verbose));
        // Cleared after the setup, so that the lines looked for below come from the one failing
        // read.
        r.clear_log();
        const u64 block = verbose ? 0 : 300;
        r.disk(0).damage(block);
        EXPECT_FALSE(volume_holds(0, block, std::span(volume.data).subspan(block * 512, 512)));
        EXPECT_EQ(r.logged("CC Sense Data--"), verbose);
        EXPECT_TRUE(r.logged("Fatal PR="));
        EXPECT_FALSE(r.logged("Recovered PR="));
        EXPECT_TRUE(r.logged("tttmo=20 s"));
    }
}

}  // namespace
}  // namespace tarvo::test
