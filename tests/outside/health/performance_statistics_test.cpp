// The performance statistics count what the host has sent.
#include "firmware/protocol/bmic/performance_record.h"
#include "tests/support/health_queries.h"

namespace tarvo::test {
namespace {

// Compares the performance statistics with traffic that is known exactly. The first test sends a
// few commands of chosen place and length and looks for them in the totals, the volume and the
// drive, in each version of the reply that the parameter selects; the second delays one disk and
// checks the times. Statistics can be read only between a start and a stop, and a second start is
// refused.
constexpr u32 FULL = PMS_READ_LONGER | PMS_READ_LONGEST;
// A tick is 10 microseconds, so a delay of 200 ms is 20000 ticks.
constexpr u32 FINE_TICKS_PER_MS = 100;

host::reply read_statistics(u32 parameter)
{
    return host::bmic_read(BMIC_PMS_READ, sizeof(pms_reply), {.parameter = parameter});
}

// One command, however long.
void transfer(unsigned unit, u8 opcode, u32 block, u16 count)
{
    host::command command{bytes(10)};
    command.cdb[0] = opcode;
    store_be32(&command.cdb[2], block);
    store_be16(&command.cdb[7], count);
    // A read states how many bytes it expects, and a write brings that many zeros along.
    if (opcode == SCSI_READ_10)
        command.in_bytes = count * BLOCK_BYTES;
    else
        command.out.resize(count * BLOCK_BYTES);
    EXPECT_TRUE(ok(host::scsi(unit, command)));
}

TEST(PerformanceStatistics, CountExactlyWhatWasSentInEveryVersion)
{
    for (const machine::board board : ALL_BOARDS) {
        rig r({.server = {.kind = board}});
        EXPECT_TRUE(is_refused(host::bmic_read(BMIC_PMS_START, 0))) << "without a volume";
        const filled_volume other({.drives = {0}});
        const unsigned unit = host::create_volume({.drives = {1, 2}, .strip_blocks = 16, .blocks = 4096});
        let_seconds_pass(1);
        EXPECT_TRUE(is_refused(read_statistics(0)));
        ASSERT_TRUE(ok(host::bmic_read(BMIC_PMS_START, 0)));
        EXPECT_TRUE(is_refused(host::bmic_read(BMIC_PMS_START, 0)));

        transfer(unit, SCSI_WRITE_10, 0, 1);
        transfer(unit, SCSI_WRITE_10, 1, 2);
        transfer(unit, SCSI_WRITE_10, 1039, 2);  // across two strips
        // 4064 is 254 strips of 16, so this read starts on a boundary and is not counted as
        // unaligned, though 17 blocks cannot fit into one strip.
        transfer(unit, SCSI_READ_10, 4064, 17);

        const auto all = read_statistics(FULL).as<pms_reply>();
        const pms_volume_reply &volume = all.VolumeData[unit];
        EXPECT_EQ(all.command_count, 5u) << "with the start that was refused";
        EXPECT_EQ(all.logical_request_count, 5u);
        EXPECT_EQ(all.volume_mask, 0b11u);
        EXPECT_EQ(volume.VOL_flags, 9u << 1 | 1);
        EXPECT_EQ(volume.VOL_sectors_written, 5u);
        EXPECT_EQ(volume.VOL_unaligned_writes, 1u);
        EXPECT_EQ(volume.VOL_unaligned_reads, 0u);
        // The second write continues the first; only the one at 1039 jumps.
        EXPECT_EQ(volume.VOL_non_seq_writes, 1u);
        // Sizes are sorted by powers of two, rounded up: one block goes to slot 0, two blocks to
        // slot 1, and 17 blocks, up to 32, to slot 5.
        EXPECT_EQ(volume.VOL_write_reqs_by_size[1], 2u);
        EXPECT_EQ(volume.VOL_read_reqs_by_size[5], 1u);
        // The volume's 4096 blocks make eight zones of 512, so block 1039 falls into zone 2 and
        // block 4064 into zone 7.
        EXPECT_EQ(volume.VOL_write_reqs_by_lba_zone[2], 1u);
        EXPECT_EQ(volume.VOL_read_reqs_by_lba_zone[7], 1u);
        EXPECT_EQ(all.VolumeData[other.unit].VOL_logical_writes, 0u);
        EXPECT_GT(all.free_physical_reqs, 900u) << "before the first sample";

        // The offsets fit together: 64 volumes of 64 bytes after byte 88 end at 4184, where 32
        // drives of 52 bytes begin and end at 5848.
        const struct {
            u32 parameter, version, length, volumes_at, volume_bytes, drives_at;
        } versions[] = {{0, 105, 5848, 88, 64, 4184},
                        {PMS_READ_LONGEST, 105, 5848, 88, 64, 4184},
                        {PMS_READ_LONGER, 109, 7912, 104, 96, 6248},
                        {FULL, 110, 22248, 104, 320, 20584}};
        for (const auto &each : versions) {
            for (const u32 raw : {0u, u32{PMS_READ_RAW}}) {
                const bytes reply = read_statistics(each.parameter | raw).data;
                const auto word = [&](size_t at) { return load_le32(&reply.at(at)); };
                EXPECT_EQ(std::tuple(word(4), word(72), word(80), word(84)),
                          std::tuple(each.version, each.length, each.volumes_at, each.drives_at));
                const size_t volume_at = each.volumes_at + unit * each.volume_bytes, drive_at = each.drives_at + 52;
                EXPECT_EQ(std::tuple(word(volume_at), word(volume_at + 4), word(volume_at + 24)), std::tuple(3, 1, 17));
                // This is drive 1, the second entry of 52 bytes. It holds the even strips, so it
                // gets all three writes, with one block of the last, and one part of the read.
                EXPECT_EQ(std::tuple(word(drive_at), word(drive_at + 4), word(drive_at + 24)), std::tuple(1, 3, 3));
            }
        }

        EXPECT_EQ(read_statistics(FULL | PMS_READ_CLEAR).as<pms_reply>().VolumeData[unit].VOL_logical_writes, 3u);
        // The reply that clears still carries the old counts, and the next one starts from zero.
        EXPECT_EQ(read_statistics(FULL).as<pms_reply>().VolumeData[unit].VOL_logical_writes, 0u);
        EXPECT_TRUE(contains(r.console("show pms"), "pms_running = 1"));
        EXPECT_TRUE(ok(host::bmic_read(BMIC_PMS_STOP, 0)));
        EXPECT_TRUE(is_refused(read_statistics(0)));
    }
}

TEST(PerformanceStatistics, ALateDiskShowsInItsLatencyAndARequestThatIsRepeatedCountsOnce)
{
    constexpr u32 LATE_MS = 200, READS = 10;
    guarded_volume v(RAID5);
    let_seconds_pass(1);
    ASSERT_TRUE(ok(host::bmic_read(BMIC_PMS_START, 0)));
    const guarded_volume::place place = v.places_of(0).at(0);
    v.in_bay(place.bay).answer_late(LATE_MS * NS_PER_SECOND / 1000);
    for (unsigned i = 0; i < READS; i++) {
        EXPECT_TRUE(v.reads_back(0));
        // This strip lies on another disk, so half of the reads are late, which halves the
        // volume's average but not its maximum.
        EXPECT_TRUE(v.reads_back(v.STRIP));
    }
    let_seconds_pass(2);

    const auto averaged = read_statistics(FULL).as<pms_reply>();
    // Clears as well, so that the write at the end is counted alone.
    const auto raw = read_statistics(FULL | PMS_READ_RAW | PMS_READ_CLEAR).as<pms_reply>();
    constexpr double LATE = LATE_MS * FINE_TICKS_PER_MS;
    EXPECT_NEAR(averaged.PhysicalDriveData[place.bay].PHYS_avg_request_latency, LATE, LATE / 20);
    // The raw figure is the sum divided by 128: ten reads of 20000 ticks give about 1562.
    EXPECT_NEAR(raw.PhysicalDriveData[place.bay].PHYS_avg_request_latency * 128, READS * LATE, LATE);
    // The timer goes in steps of 10 ms, and one may fall into any read.
    EXPECT_LE(averaged.PhysicalDriveData[v.places_of(v.STRIP)[0].bay].PHYS_max_request_latency, 10 * FINE_TICKS_PER_MS);
    EXPECT_NEAR(averaged.VolumeData[0].VOL_avg_read_latency, LATE / 2, LATE / 20);
    EXPECT_NEAR(averaged.VolumeData[0].VOL_max_read_latency, LATE, LATE / 20);
    // Ten late reads take two seconds and the pause adds two: 40 tenths of a second, active for
    // 500 thousandths of them.
    EXPECT_NEAR(averaged.sample_interval, 40, 2);
    EXPECT_NEAR(averaged.percent_active, 500, 30);
    EXPECT_NEAR(raw.free_logical_reqs, 4 * averaged.free_logical_reqs, 10);

    // A write that must read a bad block first is executed again.
    const guarded_volume::place neighbour = v.places_of(v.STRIP).at(0);
    v.in_bay(neighbour.bay).damage(neighbour.block);
    EXPECT_TRUE(v.write(0));
    const pms_volume_reply volume = read_statistics(FULL).as<pms_reply>().VolumeData[0];
    EXPECT_EQ(volume.VOL_logical_writes, 1u);
    EXPECT_EQ(volume.VOL_write_reqs_by_size[0], 1u);
}

}  // namespace
}  // namespace tarvo::test
