// For tests of the cache: a small module, volumes of every level, and a count of what reaches the disks.
#pragma once
#include "firmware/records/volumes/controller_flags.h"
#include "host/cache.h"
#include "tests/support/volume_model.h"

namespace tarvo::test {

inline const machine::server_options SMALL_MODULE = {.cache_module = {{.bytes = 8 * MiB}}};

// Dirty lines stay where they are until somebody needs them written.
constexpr host::cache_request HOLDING_DIRTY_LINES = {.more_cache_cfg_flags = FLUSH_ONLY_ON_DEMAND.bits};

struct volume_shape {
    const char *name;
    host::raid_level level;
    unsigned drives;
    bool direct = false;

    host::volume_request request(u64 blocks, unsigned strip_blocks) const
    {
        return {.level = level,
                .drives = first_drives(drives),
                .strip_blocks = strip_blocks,
                .blocks = blocks,
                .direct = direct,
                .alter = [](config_buffer &buffer) { buffer.surface_analysis_control = SURFACE_NEVER_SCAN; }};
    }
};

inline void PrintTo(const volume_shape &shape, std::ostream *out)
{
    *out << shape.name;
}

inline const volume_shape EVERY_SHAPE[] = {
    {"raid0", host::raid_level::raid0, 3},
    {"raid1", host::raid_level::raid1, 2},
    {"raid10", host::raid_level::raid1, 4},
    {"triple", host::raid_level::raid1_triple, 3},
    {"raid5", host::raid_level::raid5, 4},
    {"direct", host::raid_level::raid0, 1, true},
    {"directMirror", host::raid_level::raid1, 2, true},
};

// The reads and writes of the first disks outside their metadata areas, for as long as it lives.
class disk_traffic {
public:
    struct count {
        std::atomic<u64> commands{0};
        std::atomic<u64> blocks{0};
    };

    disk_traffic(rig &r, unsigned disks) : rig_(r), disks_(disks)
    {
        for (unsigned number = 0; number < disks; number++) {
            const u64 data_blocks = r.disk(number).blocks() - RESERVED_BLOCKS;
            r.disk(number).on_command([=, this](const machine::ata_command &command) {
                if ((command.is_read() || command.is_write()) && command.lba < data_blocks)
                    note(command);
                return machine::fault{};
            });
        }
    }

    ~disk_traffic()
    {
        for (unsigned number = 0; number < disks_; number++)
            rig_.disk(number).on_command(nullptr);
    }

    count reads;
    count writes;
    std::atomic<u64> end{0};  // behind the highest block

private:
    void note(const machine::ata_command &command)
    {
        count &kind = command.is_read() ? reads : writes;
        kind.commands++;
        kind.blocks += command.blocks();
        end = std::max(end.load(), command.lba + command.blocks());
    }

    rig &rig_;
    const unsigned disks_;
};

inline std::span<const u8> blocks_of(const bytes &data, u64 block, u64 count)
{
    return std::span(data).subspan(block * machine::SECTOR_BYTES, count * machine::SECTOR_BYTES);
}

// Reads [first, end) in small commands, one after the other. `data` is the whole volume's.
inline testing::AssertionResult streams(unsigned unit, const bytes &data, u64 first, u64 end, u64 step)
{
    for (u64 block = first; block < end; block += step)
        if (auto same = volume_holds(unit, block, blocks_of(data, block, std::min(step, end - block))); !same)
            return same << " (in the read of block " << block << ")";
    return testing::AssertionSuccess();
}

inline testing::AssertionResult cache_is_consistent(rig &r)
{
    const std::string answer = r.console("show cache_check");
    if (answer.find("***") == answer.npos &&
        (answer.find("Checking") == answer.npos || answer.find("OK") != answer.npos))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << answer;
}

}  // namespace tarvo::test
