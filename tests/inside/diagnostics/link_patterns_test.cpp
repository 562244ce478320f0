// What the link tests put on the wire, and over which paths.
#include "firmware/records/drives/device_table.h"
#include "firmware/records/io_path.h"
#include "tests/inside/sas_rig.h"
#include "tests/support/diagnostic_calls.h"

namespace tarvo::test {
namespace {

using dwords = std::vector<u32>;

// The sum is block 81888. The first test compares the sixteen blocks from here, 8192 bytes, on a
// SATA and on a SAS disk.
constexpr u64 LINK_TEST_BLOCK = 16384 + 65504;
constexpr u32 D10_2 = 0x4A4A4A4A;

// The standard's x^16 + x^15 + x^13 + x^4 + 1, as a recurrence on the bits that go out, from its first sixteen on.
dwords scrambling(size_t count)
{
    // The list stays sixteen bits ahead of the output: pass n appends bit n + 16 and packs bit n,
    // lowest bit of a dword first. The seed is therefore the low half of the first dword,
    // 0xC2D2768D.
    std::vector<bool> bits;
    for (unsigned i = 0; i < 16; i++)
        bits.push_back(0x768D >> i & 1);
    dwords sequence(count);
    for (size_t n = 0; n < 32 * count; n++) {
        bits.push_back(bits[n + 15] ^ bits[n + 13] ^ bits[n + 4] ^ bits[n]);
        sequence[n / 32] |= u32{bits[n]} << n % 32;
    }
    return sequence;
}

// The jitter pattern as it has to look after scrambling, in two halves of 41 + 2 + 12 + 1 = 56
// dwords, so 112 in all.
dwords jtpat()
{
    dwords pattern;
    for (const auto &[low, turn, high, end] : {std::array<u32, 4>{0x7E7E7E74, 0x7EABB5B5, 0xB5B5B5B5, 0xB55E4A7E},
                                               {0x7E7E7E6B, 0x7E544A4A, D10_2, 0x4ABEB57E}}) {
        pattern.insert(pattern.end(), 41, 0x7E7E7E7E);
        pattern.insert(pattern.end(), {low, turn});
        pattern.insert(pattern.end(), 12, high);
        pattern.push_back(end);
    }
    return pattern;
}

void expect_on_the_wire(u16 pattern, const dwords &payload, size_t header_dwords)
{
    // The scrambler has run over the header before the payload begins, so payload dword i meets
    // sequence dword header_dwords + i.
    const dwords sequence = scrambling(header_dwords + payload.size()), jitter = jtpat();
    for (size_t i = 0; i < payload.size(); i++) {
        const u32 wire = payload[i] ^ sequence[header_dwords + i];
        // Pattern 1 repeats the jitter dwords through the whole frame, while 4 and 16 have them
        // once, in dwords 0 to 111. From dword 112 on, pattern 4 must repeat its last payload
        // dword. Only pattern 2 comes to the last branch at dword 0, where it expects zero and
        // does not look at payload[i - 1].
        if (pattern == 1 || ((pattern == 4 || pattern == 16) && i < jitter.size()))
            ASSERT_EQ(wire, jitter[i % jitter.size()]) << i;
        else if (pattern == 8 || pattern == 16)
            ASSERT_EQ(wire, D10_2) << i;
        else  // the wire has the scrambler's own noise
            ASSERT_EQ(payload[i], pattern == 2 ? 0 : payload[i - 1]) << i;
    }
}

TEST(LinkPatterns, AreTheStandardsOnceTheLinkHasScrambledThem)
{
    // The generator is checked against known dwords first, because every comparison below rests on
    // it.
    ASSERT_EQ(scrambling(4), (dwords{0xC2D2768D, 0x1F26B368, 0xA508436C, 0x3452D354}));
    in_own_process([] {
        sas_disk disk;
        sas_port port;
        port.attach(disk, 2);
        rig r({.disks = 1});

        for (const u16 pattern : {1, 2, 4, 8, 16}) {
            SCOPED_TRACE(pattern);
            ASSERT_EQ(result_of({12, pattern}).error, 0);

            // On SATA all 2048 dwords are compared as one frame behind a single header dword, and
            // are loaded in little-endian order.
            const bytes sata = r.disk(0).peek(LINK_TEST_BLOCK, 16);
            dwords frame;
            for (size_t at = 0; at < sata.size(); at += 4)
                frame.push_back(load_le32(&sata[at]));
            expect_on_the_wire(pattern, frame, 1);

            interrupts_off lock;
            // On SAS two blocks make a frame of 256 dwords, loaded in big-endian order, and the
            // sequence starts anew with each frame behind six header dwords. Offset 516, for
            // example, is byte 4 of the second block.
            for (u64 first = LINK_TEST_BLOCK; first < LINK_TEST_BLOCK + 16; first += 2) {
                frame.clear();
                for (size_t at = 0; at < 1024; at += 4)
                    frame.push_back(load_be32(&disk.written.at(first + at / 512)[at % 512]));
                expect_on_the_wire(pattern, frame, 6);
            }
        }
    });
}

TEST(LinkPatterns, GoOverEveryPathOfALargeDiskAndLeaveTheActiveOneAsItWas)
{
    in_own_process([] {
        sas_disk disk;
        // 5 * 2^30 blocks are more than 2^32, so the end of the disk is out of reach for a 10-byte
        // READ.
        disk.blocks = u64{5} << 30;
        sas_expander left, right;
        // Both expanders report one enclosure but have addresses of their own, and the same disk
        // hangs on each.
        right.enclosure_id = left.enclosure_id;
        right.address = left.address + 0x10;
        sas_port port;
        rig r(NO_SATA_DISKS);
        port.attach(left, 0);
        port.attach(right, 4);
        for (sas_expander *parent : {&left, &right}) {
            port.attach(disk, *parent, 3);
            wait_for_hot_plug();
        }
        const PALDeviceInfo &device = pal_device(port.index_of(disk));
        // A copy, whereas device is a reference and shows the path as it is at each later check.
        const u8 active = device.ActivePath;
        EXPECT_EQ(result_of({12, 8}).error, 0);
        EXPECT_EQ(device.ActivePath, active);

        locked([&] {
            disk.script = [&](const sas_command &command) -> std::optional<sas_answer> {
                // Only a read near the end of the disk that comes through port 1 goes wrong. It
                // gets 8188 bytes, four short of sixteen blocks.
                const bool is_hit = command.opcode() == SCSI_READ_16 && command.port == 1 &&
                                    load_be64(&command.cdb[2]) == disk.blocks - 32;
                return is_hit ? std::optional(sas_answer{.data = bytes(8188)}) : std::nullopt;
            };
        });
        EXPECT_EQ(result_of({12, 2}).error, 135);
        EXPECT_TRUE(r.logged("] path = 2 "));
        // The path has to be put back after a failure too, not just after a good run.
        EXPECT_EQ(device.ActivePath, active);
    });
}

// Every start is in RAID mode, so the mode is changed behind the firmware's back.
TEST(LinkPatterns, AreNotWrittenToADiskThatIsNotInRaidMode)
{
    in_own_process([] {
        rig r({.disks = 1});
        IoPathVars.all_connectors_raid = 0;
        IoPathVars.all_connectors_hba = 1;
        // Blocks from 64 before the test's first to 31 after it, so a write that strays a little
        // is seen as well.
        const bytes before = r.disk(0).peek(LINK_TEST_BLOCK - 64, 96);
        EXPECT_EQ(errors_of({{8, 2}, {12, 1}}), (std::vector{132, 132}));
        EXPECT_EQ(r.disk(0).peek(LINK_TEST_BLOCK - 64, 96), before);
    });
}

}  // namespace
}  // namespace tarvo::test
