// Disks that send wrong numbers about themselves, with the checksums that these need.
#include "firmware/protocol/devices/scsi.h"
#include "tests/support/filled_volume.h"
#include "tests/support/spoiler.h"

#include <cstring>

namespace tarvo::test {
namespace {

class odd_disk : public machine::disk {
public:
    explicit odd_disk(u64 seed)
        : disk(machine::disk_image::in_memory(RESERVED_BLOCKS + 1000, "ODD" + std::to_string(seed))), odd_(seed)
    {}

    machine::ata_result execute(const machine::ata_command &command, machine::dma_list memory, u32 only_blocks) override
    {
        const machine::ata_result result = disk::execute(command, memory, only_blocks);
        if (command.is_read() || command.is_write() || result.transferred != machine::SECTOR_BYTES || odd_.chance(3))
            return result;

        machine::sector data;
        copy(memory, data, [](u8 *theirs, u8 *ours, size_t bytes) { memcpy(ours, theirs, bytes); });
        for (u64 left = 1 + odd_.pick(6); left > 0; left--)
            odd_.spoil_number(data);
        if (!odd_.chance(4))
            machine::seal(data);
        copy(memory, data, [](u8 *theirs, u8 *ours, size_t bytes) { memcpy(theirs, ours, bytes); });
        return result;
    }

private:
    template <typename Copy>
    static void copy(machine::dma_list memory, machine::sector &data, Copy piece)
    {
        size_t done = 0;
        for (const iovec &part : memory) {
            const size_t bytes = std::min(part.iov_len, data.size() - done);
            piece(static_cast<u8 *>(part.iov_base), &data[done], bytes);
            done += bytes;
        }
    }

    spoiler odd_;
};

void ask_all_there_is_to_ask(unsigned drive)
{
    for (const auto &[opcode, pages] : std::initializer_list<std::pair<u8, std::vector<u8>>>{
             {SCSI_INQUIRY, {0x00, 0x80, 0x83, 0x86, 0x89, 0xB0, 0xB1, 0xB2}},
             {SCSI_LOG_SENSE, {0x00, 0x02, 0x0D, 0x0E, 0x10, 0x11, 0x15, 0x2F}},
             {SCSI_MODE_SENSE_10, {0x01, 0x08, 0x0A, 0x1C, 0x3F}},
             {SCSI_READ_CAPACITY_10, {0}}}) {
        for (const u8 page : pages) {
            const bytes cdb =
                opcode == SCSI_INQUIRY ? bytes{opcode, 1, page, 2, 0, 0} : bytes{opcode, 0, page, 0, 0, 0, 0, 2, 0, 0};
            std::ignore = host::ciss(host::drive_lun(drive), {cdb, 512});
        }
    }
    std::ignore = host::identify_drive(drive);
}

TEST(OddDisks, NeitherStopTheControllerNorHarmAVolume)
{
    constexpr unsigned ODD_BAY = 4;
    for (const u64 seed : seeds(6)) {
        SCOPED_TRACE(command_to_repeat(seed));
        odd_disk odd(seed);
        rig r({.disks = 3, .seed = seed});
        const filled_volume kept({.level = host::raid_level::raid5, .drives = {0, 1, 2}});
        for (unsigned round = 0; round < 8; round++) {
            r.plug(ODD_BAY, odd);
            msleep(10'000);
            if (round % 2)
                r.reload();
            ask_all_there_is_to_ask(ODD_BAY);
            try {
                const unsigned other = host::create_volume({.drives = {ODD_BAY}, .strip_blocks = 16, .blocks = 384});
                std::ignore = host::write_blocks(other, 0, random_blocks(384, seed));
                std::ignore = host::flush_volume(other);
                msleep(60'000);
                host::delete_volume(other);
            } catch (const host::management_error &) {
                // The odd disk may have made itself useless.
            }
            r.pull(ODD_BAY);
            msleep(10'000);
        }
        EXPECT_TRUE(kept.is_whole());
    }
}

}  // namespace
}  // namespace tarvo::test
