// Starts from storage that somebody has forged: good records with odd numbers in them, under checksums that fit.
//
// A forger who writes the configuration record or the cache module's memory can say what he likes about the volumes,
// and the controller has only to survive him. Everything else that is stored may cost what it is for, but no data.
#include "firmware/protocol/cache_areas.h"
#include "firmware/protocol/drive_records.h"
#include "firmware/protocol/firmware_package.h"
#include "firmware/protocol/nvram/bootstrap_layout.h"
#include "firmware/protocol/nvram/nvram_layout.h"
#include "firmware/records/io_path.h"
#include "firmware/records/volumes/expand_progress.h"
#include "host/cache.h"
#include "host/drive_firmware.h"
#include "host/expansion.h"
#include "machine/microcode.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/carriers.h"
#include "tests/support/filled_volume.h"
#include "tests/support/moving_volume.h"
#include "tests/support/siege.h"
#include "tests/support/spoiler.h"
#include "tests/support/stored_record.h"

#include <cstring>
#include <numeric>

namespace tarvo::test {
namespace {

using machine::board;
using enum host::raid_level;

constexpr unsigned DISKS = 6;
constexpr u64 DATA_BLOCKS = 2048;

u32 crc_of(std::span<const u8> data)
{
    u32 crc = ~0u;
    for (const u8 byte : data) {
        crc ^= byte;
        for (int bit = 0; bit < 8; bit++)
            crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
}

void make_bytes_sum_to_zero(std::span<u8> data, size_t checksum)
{
    data[checksum] = 0;
    data[checksum] = static_cast<u8>(-std::accumulate(data.begin(), data.end(), 0));
}

class forger {
public:
    // With the module loaded, and the volumes made. What it forges counts from the next start on.
    forger(rig &r, u64 seed) : rig_(r), odd_(seed), good_record_(r.disk(0))
    {
        for (unsigned drive = 0; drive < DISKS; drive++)
            packages_.push_back(host::download_in_pieces(drive, machine::make_microcode("TV02", 2), "TV02"));
        if (companion())
            for (const machine::i2c_place place : nvrams())
                originals_.emplace_back(place, companion()->contents(place));
    }

    // The volumes have to outlive these. Returns what it was.
    const char *forge_something()
    {
        static constexpr std::pair<const char *, void (forger::*)()> FORGERIES[] = {
            {"monitor data", &forger::monitor_data},         {"per-drive record", &forger::drive_specific_record},
            {"firmware package", &forger::firmware_package}, {"local NVRAM", &forger::local_nvram},
            {"bootstrap NVRAM", &forger::bootstrap_nvram},   {"backplane NVRAM", &forger::backplane_nvram},
            {"module NVRAM", &forger::module_nvram},         {"module's description", &forger::module_spd},
            {"tray record", &forger::tray_record},           {"rest of the metadata", &forger::rest_of_metadata},
        };
        const auto &[name, forge] = FORGERIES[odd_.pick(std::size(FORGERIES))];
        (this->*forge)();
        return name;
    }

    const char *forge_configuration()
    {
        static constexpr std::pair<const char *, void (forger::*)()> FORGERIES[] = {
            {"configuration record", &forger::configuration_record},
            {"cache status", &forger::cache_status},
            {"checkpoint", &forger::checkpoint},
        };
        const auto &[name, forge] = FORGERIES[odd_.pick(std::size(FORGERIES))];
        (this->*forge)();
        return name;
    }

    void give_nvrams_back()
    {
        for (const auto &[place, contents] : originals_)
            companion()->overwrite(place, 0, contents);
    }

    u64 pick(u64 count) { return odd_.pick(count); }

private:
    machine::companion *companion() { return rig_.server().controller_function(); }

    std::vector<machine::i2c_place> nvrams()
    {
        std::vector<machine::i2c_place> places = {machine::LOCAL_NVRAM, machine::BOOTSTRAP_NVRAM};
        for (unsigned i = 0; i < machine::MAX_BACKPLANES; i++)
            places.push_back(machine::backplane_nvram_place(i));
        places.push_back(machine::MODULE_NVRAM);
        places.push_back(machine::MODULE_SPD);
        std::erase_if(places, [&](machine::i2c_place place) { return !companion()->has(place); });
        return places;
    }

    void spoil(std::span<u8> data)
    {
        for (u64 left = 1 + odd_.pick(5); left > 0; left--)
            odd_.spoil_number(data);
    }

    // ---- On a disk

    template <typename Forge>
    void change_metadata(u64 place, u64 blocks, Forge forge)
    {
        machine::disk &disk = rig_.disk(static_cast<unsigned>(odd_.pick(DISKS)));
        const u64 first = disk.blocks() - RESERVED_BLOCKS + place;
        bytes data = disk.peek(first, blocks);
        forge(data);
        disk.poke(first, data);
    }

    void monitor_data()
    {
        constexpr size_t SECOND_CRC = offsetof(monitor_block, extension_crc), END = 24024;
        change_metadata(25088, 47, [&](bytes &data) {
            spoil(std::span(data).subspan(12, odd_.chance(2) ? 60 : END - 12));
            store_be32(&data[0], crc_of({&data[4], &data[SECOND_CRC]}));
            store_be32(&data[SECOND_CRC], crc_of({&data[SECOND_CRC + 4], &data[END]}));
        });
    }

    void drive_specific_record()
    {
        change_metadata(25480, DRIVE_SPECIFIC_BLOCKS, [&](bytes &data) {
            auto &record = *reinterpret_cast<tarvo::drive_specific_record *>(data.data());
            record.header.magic = DRIVE_SPECIFIC_MAGIC;
            record.header.version = DRIVE_SPECIFIC_VERSION;
            record.header.valid_length = sizeof record;
            spoil({&data[12], sizeof record - 12});
            record.header.crc = crc_of({&data[4], sizeof record - 4});
        });
    }

    void firmware_package()
    {
        const auto drive = static_cast<unsigned>(odd_.pick(DISKS));
        host::package_contents contents = packages_[drive];
        contents.state = PACKAGE_SCHEDULED;
        contents.descriptor.flags = PACKAGE_MAY_BE_SAME | static_cast<u32>(odd_.pick(32));
        bytes package = host::lay_out(contents);
        if (!odd_.chance(4))
            spoil(std::span(package).subspan(odd_.chance(3) ? 0 : sizeof(package_front), 120));
        host::seal_package(package);
        machine::disk &disk = rig_.disk(drive);
        disk.poke(disk.blocks() - RESERVED_BLOCKS + 16384, package);
    }

    // What has no checksum, or isn't read back today.
    void rest_of_metadata()
    {
        change_metadata(25168, 400, [&](bytes &data) { spoil(data), spoil(data); });
    }

    // ---- On the board

    template <typename Forge>
    void change_nvram(machine::i2c_place place, Forge forge)
    {
        if (!companion() || !companion()->has(place))
            return;
        bytes data = companion()->contents(place);
        forge(data);
        companion()->overwrite(place, 0, data);
    }

    void local_nvram()
    {
        using image = local_nvram_image;
        constexpr size_t START = offsetof(image, format_major);
        change_nvram(machine::LOCAL_NVRAM, [&](bytes &data) {
            spoil(std::span(data).subspan(START, odd_.chance(2) ? 250 : 1610));
            make_bytes_sum_to_zero({&data[START], &data[offsetof(image, hal_checksum) + 1]},
                                   offsetof(image, hal_checksum) - START);
            make_bytes_sum_to_zero({&data[START], &data[offsetof(image, checksum) + 1]},
                                   offsetof(image, checksum) - START);
        });
    }

    void bootstrap_nvram()
    {
        change_nvram(machine::BOOTSTRAP_NVRAM, [&](bytes &data) {
            const std::span tables =
                std::span(data).subspan(BOOTSTRAP_BOOTLOADER_BYTES + BOOTSTRAP_WWID_BYTES,
                                        std::min<size_t>(BOOTSTRAP_PLATFORM_IMAGE_BYTES, data.size() - 264));
            spoil(tables.first(100));
            for (size_t at = 0; at + 3 < tables.size() && tables[at] != 0;) {
                const size_t length = std::min<size_t>(tables[at] * PLATFORM_TABLE_WORD_BYTES, tables.size() - at);
                make_bytes_sum_to_zero(tables.subspan(at, length), offsetof(platform_table_header, checksum));
                at += length;
            }
        });
    }

    void backplane_nvram()
    {
        const auto backplane = static_cast<unsigned>(odd_.pick(machine::MAX_BACKPLANES));
        change_nvram(machine::backplane_nvram_place(backplane), [&](bytes &data) {
            spoil(std::span(data).first(80));
            make_bytes_sum_to_zero({data.data(), 128}, 127);
        });
    }

    void module_nvram()
    {
        change_nvram(machine::MODULE_NVRAM, [&](bytes &data) {
            spoil(std::span(data).first(offsetof(cache_nvram_image, checksum)));
            make_bytes_sum_to_zero({data.data(), offsetof(cache_nvram_image, checksum) + 2},
                                   offsetof(cache_nvram_image, checksum) + 1);
        });
    }

    void module_spd()
    {
        change_nvram(machine::MODULE_SPD, [&](bytes &data) { spoil(data); });
    }

    void tray_record()
    {
        machine::sata_device &disk = rig_.disk(static_cast<unsigned>(odd_.pick(DISKS)));
        std::array<u8, 256> &tray = rig_.server().carrier_of(&disk).tray;
        spoil(tray);
        make_bytes_sum_to_zero({tray.data(), sizeof(VC_TRAY_DATA)}, sizeof(VC_TRAY_DATA) - 1);
    }

    // ---- What the volumes are

    void configuration_record()
    {
        stored_record record = good_record_;
        record.forge(odd_.dice());
        for (unsigned disk = 0; disk < DISKS; disk++) {
            record.set(stored_record::DRIVE_ID, disk);
            record.write_both_copies(rig_.disk(disk));
        }
    }

    std::span<u8> backed_memory()
    {
        return rig_.server().module() ? rig_.server().module()->memory() : std::span<u8>{};
    }

    void cache_status()
    {
        if (backed_memory().empty())
            return;
        const std::span entries(
            reinterpret_cast<status_entry *>(backed_memory().data() + sizeof(cache_configuration_area)), 200);
        for (u64 left = 1 + odd_.pick(4); left > 0; left--) {
            status_entry &entry = entries[odd_.pick(odd_.chance(2) ? 8 : entries.size())];
            if (odd_.chance(3))
                odd_.spoil_number({reinterpret_cast<u8 *>(&entry), sizeof entry});
            else
                entry = {odd_.pick(3) << LINE_KEY_UNIT_SHIFT | odd_.pick(90), static_cast<u32>(odd_.odd_value())};
        }
        if (odd_.chance(4))
            odd_.spoil_number(backed_memory().subspan(48, 8));
    }

    void checkpoint()
    {
        constexpr u32 PROGRESS_SUM = 0x12345678;
        if (backed_memory().empty())
            return;
        auto &area = *reinterpret_cast<cache_configuration_area *>(backed_memory().data());
        auto &progress = area.expansion_progress[0];
        spoil({progress, offsetof(expand_progress, config_signature)});
        const auto sum = [](const auto &record) {
            u32 total = 0;
            for (size_t at = 0; at < sizeof record; at += sizeof(u32))
                total += load_le32(&record[at]);
            return total;
        };
        constexpr size_t CHECKSUM = offsetof(expand_progress, checksum);
        store_le32(&progress[CHECKSUM], 0);
        store_le32(&progress[CHECKSUM], PROGRESS_SUM - sum(progress));
        memcpy(area.expansion_progress[1], progress, sizeof progress);

        if (odd_.chance(2))
            spoil(std::span(area.unreadable_blocks).subspan(4));
        store_le32(area.unreadable_blocks, load_le32(area.unreadable_blocks) - sum(area.unreadable_blocks));
    }

    rig &rig_;
    spoiler odd_;
    const stored_record good_record_;
    std::vector<host::package_contents> packages_;
    std::vector<std::pair<machine::i2c_place, std::vector<u8>>> originals_;
};

void use_whatever_is_there(bool write)
{
    (void)host::identify_controller();  // throws when nobody answers
    msleep(15'000);                     // a disk gets new firmware only while the host is quiet
    for (const auto &volume : host::list_volumes()) {
        bytes data(40 * machine::SECTOR_BYTES);
        std::ignore = host::read_blocks(volume.unit, 0, data);
        if (write)
            std::ignore = host::write_blocks(volume.unit, volume.blocks - std::min<u64>(volume.blocks, 40), data);
    }
    msleep(4000);
}

// Loads the module into a machine that is on, and works with it. It may stop itself only over preserved writes that
// can't be right, and must then start without them.
testing::AssertionResult works(
    rig &r, bool write, const std::function<void()> &use_further = [] {})
{
    r.clear_log();
    r.expect_lockup();
    const bool was_cut = r.run_until_power_cut([&] {
        std::atomic<bool> done{false};
        const thread user("user", [&] {
            EXPECT_EQ(load_module_under_test({}), "");
            EXPECT_NO_THROW(use_whatever_is_there(write));
            use_further();
            done = true;
        });
        if (!eventually([&] { return done || r.logged("LOCKUP: code="); }, 3600) || !done) {
            r.cut_power();
            msleep(1000);
        }
    });
    if (!was_cut)
        return testing::AssertionSuccess();
    if (!r.logged("LOCKUP: code=0x17"))
        return testing::AssertionFailure() << "the controller has locked up or hangs";
    r.restart();
    return testing::AssertionSuccess();
}

// Of every four the first two have a cache module. That of the first has room for moves, if wanted.
rig_options machine_for(u64 seed, bool with_moves)
{
    rig_options options{.disks = DISKS, .data_blocks = DATA_BLOCKS, .seed = seed};
    options.server.kind = seed % 4 == 3 ? board::lone_ahci6 : seed % 8 < 4 ? board::split_6_4 : board::eight_port;
    if (seed % 4 < 2)
        options.server.cache_module = {{.bytes = with_moves && seed % 4 == 0 ? LENDING_MODULE_BYTES : u32{8 * MiB}}};
    return options;
}

TEST(ForgedStorage, ThatDescribesNoVolumeCostsNoData)
{
    for (const u64 seed : seeds(5)) {
        SCOPED_TRACE(command_to_repeat(seed));
        rig r(machine_for(seed, false));
        const filled_volume parity({.level = raid5, .drives = {0, 1, 2}}), mirror({.level = raid1, .drives = {3, 4}});
        forger source(r, seed);
        for (unsigned round = 0; round < 4 && !HasFailure(); round++) {
            r.restart(false);
            std::string forged;
            for (u64 left = 1 + source.pick(3); left > 0; left--)
                forged += std::string(" ") + source.forge_something();
            SCOPED_TRACE("forged:" + forged);
            ASSERT_TRUE(works(r, false));
        }
        r.restart(false);
        source.give_nvrams_back();
        ASSERT_TRUE(works(r, false));
        EXPECT_TRUE(parity.is_whole());
        EXPECT_TRUE(mirror.is_whole());
    }
}

// Leaves the machine off. The cache module holds the only copy of some writes, and a move has got anywhere.
void interrupt_everything(rig &r, filled_volume &volume, filled_volume &moved, bool moves, int write)
{
    std::atomic<int> left = write;
    const bool was_cut = r.run_until_power_cut([&] {
        if (r.server().module()) {
            host::set_cache(HOLDING_DIRTY_LINES);
            volume.refill(2);
        }
        if (moves) {
            r.disk(3).on_command([&](const machine::ata_command &command) {
                const bool now = command.is_write() && command.lba < DATA_BLOCKS && left-- == 0;
                return machine::fault{.after = now ? [&r] { r.cut_power(); } : std::function<void()>{}};
            });
            host::change_volume(moved.unit, {.level = raid0, .blocks = moved.data.size() / machine::SECTOR_BYTES});
            msleep(20000);
        }
        r.cut_power();
    });
    EXPECT_TRUE(was_cut);
    r.disk(3).on_command({});
}

TEST(ForgedStorage, ThatDescribesTheVolumesNeverCrashesOrHangsTheController)
{
    for (const u64 seed : seeds(8)) {
        SCOPED_TRACE(command_to_repeat(seed));
        rig r(machine_for(seed, true));
        filled_volume parity({.level = raid5, .drives = {0, 1, 2}});
        filled_volume mirror({.level = raid1, .drives = {3, 4}, .blocks = 1500});
        forger source(r, seed);
        command_generator commands(seed, {.unit = 31}, 1);  // there is none that has to be kept
        interrupt_everything(r, parity, mirror, seed % 4 == 0, static_cast<int>(source.pick(8)));
        for (unsigned round = 0; round < 2 && !HasFailure(); round++) {
            r.restart(false);
            std::string forged;
            for (u64 left = 1 + source.pick(3); left > 0; left--)
                forged += std::string(" ") + (source.pick(4) ? source.forge_configuration() : source.forge_something());
            SCOPED_TRACE("forged:" + forged);
            ASSERT_TRUE(works(r, true, [&] {
                // The volumes may now be larger than their disks, and scanning them would take days.
                std::ignore = host::bmic_write(BMIC_SET_DIAGS_OPTIONS, bytes_of(le32{DIAGS_NO_SURFACE_ANALYSIS.bits}));
                siege(r, nullptr, commands).send_bursts(1);
            }));
        }
    }
}

}  // namespace
}  // namespace tarvo::test
