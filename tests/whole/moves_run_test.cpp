// Volumes that are moved from layout to layout, while disks are pulled, refuse commands, are exchanged or away at a
// start, or go to other bays or another server, and while the power fails in moves, in saves and in the starts after
// them. Whatever a volume gives is right. Once all disks are back it gives everything, unless more were lost at one
// time than its layouts bear.
#include <cstring>
#include <random>

#include "host/cache.h"
#include "host/repair.h"
#include "tests/support/moving_volume.h"
#include "tests/support/travelling_disks.h"
#include "tests/whole/disk_sets.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using machine::SECTOR_BYTES;

constexpr unsigned DISKS = 6;
constexpr unsigned STARTS = 10;
constexpr u64 BLOCKS = 7000;
constexpr u64 AREA_BLOCKS = 8192;  // of one volume, on every disk
constexpr u64 DATA_BLOCKS = 3 * AREA_BLOCKS;
constexpr u64 PHYSICAL_BLOCKS = 8;  // of the larger sectors

// Beside an unreadable block a rebuild copies up to 2048 blocks one by one, and the slowest disks take 36 ms for each.
constexpr double LONGEST_REBUILD_S = 600;

struct stamp {
    u32 volume;
    u32 version;
    u64 block;
};

bytes contents(stamp of)
{
    bytes data(SECTOR_BYTES);
    u64 word = (u64{of.volume} << 24 | of.version) << 24 | of.block;
    for (size_t at = 0; at < data.size(); at += sizeof word) {
        word = word * 6364136223846793005 + 1442695040888963407;
        store_le64(&data[at], word);
    }
    memcpy(data.data(), &of, sizeof of);
    return data;
}

struct moved_volume {
    u64 area;
    u32 number = 0;
    bytes identifier{};
    std::vector<u32> oldest{};  // version of each block that a read may return; 0 is anything
    std::vector<u32> newest{};

    // Since the volume was last seen whole.
    bool is_redundant = false;  // in all its layouts
    disk_set members = 0;       // of all its layouts
    disk_set missed = 0;        // those of them that it has been without
    bool may_be_lost = false;
};

class moves_run {
public:
    explicit moves_run(u64 seed) : dice_(seed), disks_(seed, DATA_BLOCKS), has_parity_(one_in(2)) {}

    void run()
    {
        start().load();
        for (u64 number = 0, count = 2 + pick(2); number < count; number++)
            create(volumes_.emplace_back(moved_volume{.area = number * AREA_BLOCKS}));
        for (unsigned starts = 0; starts < STARTS && !failed(); starts++) {
            live();
            stop();
            start_again();
            SCOPED_TRACE(story_);
            look_at_volumes();
            if (all_are_here() && one_in(2))
                rest();
        }
    }

private:
    static bool failed() { return testing::Test::HasFailure(); }
    u64 pick(u64 count) { return dice_() % count; }
    bool one_in(u64 odds) { return pick(odds) == 0; }

    template <typename Command>
    bool is_accepted(Command command)
    {
        try {
            command();
            return true;
        } catch (const host::management_error &) {
            story_ += "-";
            return false;
        }
    }

    // ---- The volumes.

    static std::optional<host::volume_info> find(const moved_volume &volume)
    {
        return find_volume_by(volume.identifier);
    }

    disk_set disks_in(const std::vector<unsigned> &drives) const { return test::disks_in(drives, bays_); }

    host::volume_request any_layout(const moved_volume &volume)
    {
        constexpr std::pair<raid_level, unsigned> SHAPES[] = {
            {raid_level::raid0, 1}, {raid_level::raid0, 2},        {raid_level::raid0, 3}, {raid_level::raid1, 2},
            {raid_level::raid1, 4}, {raid_level::raid1_triple, 3}, {raid_level::raid5, 3}, {raid_level::raid5, 5}};
        const auto [level, count] = SHAPES[pick(has_parity_ ? 8 : 6)];
        std::vector<unsigned> drives(DISKS);
        std::iota(drives.begin(), drives.end(), 0);
        std::ranges::shuffle(drives, dice_);
        drives.resize(count);
        story_ += std::string(":raid") + host::level_name(level) + "/";
        for (unsigned drive : drives)
            story_ += bays_[drive];
        return {.level = level,
                .drives = drives,
                .strip_blocks = 64u << pick(4),
                .blocks = BLOCKS,
                .offset = volume.area + pick(3) * 512};
    }

    void create(moved_volume &volume)
    {
        story_ += " +" + std::to_string(++last_number_);
        const host::volume_request request = any_layout(volume);
        const unsigned unit = host::create_volume(request);
        volume = {.area = volume.area,
                  .number = last_number_,
                  .identifier = identifier_of(unit),
                  .oldest = std::vector<u32>(BLOCKS),
                  .newest = std::vector<u32>(BLOCKS),
                  .is_redundant = request.level != raid_level::raid0,
                  .members = disks_in(request.drives)};
        const u64 filled = one_in(2) ? BLOCKS : pick(BLOCKS);
        for (u64 block = 0; block < filled; block += 1000)
            write(volume, unit, block, 1000);
    }

    void replace(moved_volume &volume)
    {
        story_ += " -" + std::to_string(volume.number);
        if (const auto info = find(volume))
            host::delete_volume(info->unit);
        create(volume);
    }

    // Not every layout can follow another on the same disks.
    void move(moved_volume &volume)
    {
        for (unsigned tries = 4; tries > 0; tries--)
            if (const auto info = find(volume); !info || !is_served(info->state) || try_to_move(volume, *info))
                return;
    }

    // The end of a grown volume is cleared in rows that may hold other blocks, too. A cut there costs a RAID 5 that
    // lacks a disk some of these.
    bool try_to_move(moved_volume &volume, const host::volume_info &info)
    {
        story_ += " " + std::to_string(volume.number);
        const host::volume_request next = any_layout(volume);
        const u64 blocks = !has_parity_ && one_in(4) ? BLOCKS + 100 : info.blocks;
        const bool was_redundant = volume.is_redundant;
        const disk_set members_before = volume.members;
        volume.is_redundant &= next.level != raid_level::raid0;
        volume.members |= disks_in(next.drives);
        witnesses_ = 0;
        const bool accepted = is_accepted([&] {
            host::change_volume(info.unit, {next.level, next.drives, next.strip_blocks, next.offset, blocks});
        });
        if (!accepted && !volume.may_be_lost) {
            volume.is_redundant = was_redundant;
            volume.members = members_before;
        }
        note_witnesses();
        return accepted;
    }

    // ---- What is on them.

    void write(moved_volume &volume, unsigned unit, u64 first, u64 count)
    {
        bytes data;
        for (u64 block = first; block < first + count; block++) {
            const bytes sector = contents({volume.number, ++volume.newest[block], block});
            data.insert(data.end(), sector.begin(), sector.end());
        }
        if (host::write_blocks(unit, first, data))
            std::copy_n(&volume.newest[first], count, &volume.oldest[first]);
    }

    static void check(const moved_volume &volume, u64 block, std::span<const u8> data)
    {
        stamp found;
        memcpy(&found, data.data(), sizeof found);
        const u32 oldest = volume.oldest[block], newest = volume.newest[block];
        EXPECT_TRUE(oldest == 0 || (found.version >= oldest && found.version <= newest &&
                                    same_blocks(data, contents({volume.number, found.version, block}))))
            << "block " << block << " of volume " << volume.number << " should be version " << oldest << " to "
            << newest << ", but calls itself version " << found.version << " of block " << found.block << " of volume "
            << found.volume;
    }

    static bool read(const moved_volume &volume, unsigned unit, u64 first, u64 count)
    {
        bytes data(count * SECTOR_BYTES);
        if (!host::read_blocks(unit, first, data))
            return false;
        for (u64 i = 0; i < count && !failed(); i++)
            check(volume, first + i, std::span(data).subspan(i * SECTOR_BYTES, SECTOR_BYTES));
        return true;
    }

    // Blocks that were being written when the power went may be unreadable: a disk may have been in the midst of one.
    static bool is_readable(const moved_volume &volume, unsigned unit)
    {
        if (read(volume, unit, 0, BLOCKS))
            return true;
        for (u64 block = 0; block < BLOCKS; block++)
            if (!read(volume, unit, block, 1) && volume.oldest[block] != 0 &&
                volume.oldest[block] == volume.newest[block])
                return false;
        return true;
    }

    void use_volumes_for(u64 ms)
    {
        const u64 end = clock_ns() + ms * NS_PER_MS;
        while (clock_ns() < end && !failed()) {
            moved_volume &volume = volumes_[pick(volumes_.size())];
            const u64 count = PHYSICAL_BLOCKS * (1 + pick(one_in(4) ? 50 : 3));
            const u64 first = pick((BLOCKS - count) / PHYSICAL_BLOCKS + 1) * PHYSICAL_BLOCKS;
            if (const auto info = find(volume); info && one_in(3))
                read(volume, info->unit, first, count);
            else if (info)
                write(volume, info->unit, first, count);
            sleep_ns(pick(12 * NS_PER_MS));
        }
    }

    // ---- While the controller runs.

    bool all_are_here() const { return bays_ == home_; }

    void note_loss(char name)
    {
        for (moved_volume &volume : volumes_) {
            const disk_set disk = volume.members & set_of({&name, 1});
            volume.missed |= disk;
            volume.may_be_lost |= disk && (!volume.is_redundant || std::popcount(volume.missed) > 1);
        }
    }

    // While more than one is away none fails, or hardly any volume would be left to look at.
    std::optional<unsigned> any_disk()
    {
        const unsigned bay = pick(DISKS);
        return bays_[bay] != '.' && std::ranges::count(bays_, '.') < 2 ? std::optional(bay) : std::nullopt;
    }

    void lose_disk_during(unsigned bay, u64 commands, const std::function<void()> &work)
    {
        const char name = bays_[bay];
        std::atomic<u64> left = commands;
        disks_[name].on_command([&](const machine::ata_command &) {
            if (left-- == 0)
                disks_->pull(bay);
            return machine::fault{};
        });
        work();
        disks_[name].on_command({});
        if (!disks_->server().device(bay))
            note_pull(bay);
    }

    void note_pull(unsigned bay)
    {
        story_ += std::string(" pull ") + bays_[bay];
        note_loss(bays_[bay]);
        bays_[bay] = '.';
    }

    void put_blank_disk_into(unsigned bay)
    {
        const char name = ++last_disk_;
        note_loss(home_[bay]);
        for (moved_volume &volume : volumes_)
            if (volume.members & set_of(home_.substr(bay, 1)))
                volume.members |= set_of({&name, 1});
        home_[bay] = name;
        bays_have_changed_ = true;
    }

    // A blank one isn't put in the place of a disk that a volume waits for: that can keep all others from being served.
    void plug_a_disk()
    {
        const size_t bay = bays_.find('.');
        if (bay == bays_.npos)
            return;
        if (one_in(4) && std::ranges::none_of(host::list_volumes(), host::is_down))
            put_blank_disk_into(bay);
        bays_[bay] = home_[bay];
        story_ += std::string(" plug ") + bays_[bay];
        disks_->plug(bay, disks_[bays_[bay]]);
        is_disturbed_ = true;
    }

    void refuse_commands(unsigned bay)
    {
        using enum machine::fault::kind_type;
        constexpr machine::fault::kind_type KINDS[] = {abort, unreadable, device_fault, no_reason, lost};
        const auto kind = KINDS[pick(std::size(KINDS))];
        const bool writes = one_in(2);
        const u64 first = pick(DATA_BLOCKS), end = first + (one_in(2) ? 1 : AREA_BLOCKS);
        std::atomic<u64> left = one_in(2) ? pick(10) : ~u64{0};
        story_ += std::string(writes ? " refuse writes " : " refuse reads ") + bays_[bay];
        note_loss(bays_[bay]);
        is_disturbed_ = true;
        disks_[bays_[bay]].on_command([&](const machine::ata_command &command) {
            const bool is_meant = (writes ? command.is_write() : command.is_read()) && command.lba < end &&
                                  command.lba + command.blocks() > first;
            if (!is_meant || left == 0)
                return machine::fault{};
            left--;
            return machine::fault{.kind = kind, .only_blocks = 0};
        });
        use_volumes_for(pick(4000));
        disks_[bays_[bay]].on_command({});
    }

    void do_something()
    {
        moved_volume &volume = volumes_[pick(volumes_.size())];
        const auto bay = any_disk();
        const u64 deed = pick(14);
        if (deed < 5)
            move(volume);
        else if (deed < 7)
            use_volumes_for(pick(2000));
        else if (deed == 7 && bay)
            lose_disk_during(*bay, pick(60), [&] { use_volumes_for(pick(2000)); });
        else if (deed == 8 && bay)
            refuse_commands(*bay);
        else if (deed == 9)
            plug_a_disk();
        else if (deed == 10 && all_are_here() && !is_disturbed_)
            replace(volume);
        else if (deed == 11)
            is_accepted([&] { host::set_cache({.on = !one_in(4)}); });
        else
            msleep(one_in(2) ? pick(20'000) : pick(300));
    }

    void live()
    {
        SCOPED_TRACE(story_);
        for (u64 deeds = 1 + pick(5); deeds > 0 && !failed(); deeds--)
            do_something();
    }

    // ---- The power goes, and comes back.

    // In some command of the disks, or some write of a record. False when there are fewer.
    bool run_until_cut(const std::function<void()> &work)
    {
        const bool of_record = one_in(3);
        std::atomic<u64> left = pick(of_record ? 14 : one_in(2) ? 80 : 300);
        const u64 halves = pick(3);
        const auto hook = [&, halves](const machine::ata_command &command) {
            const bool counts = !of_record || (command.is_write() && command.lba >= DATA_BLOCKS &&
                                               command.blocks() >= stored_record::BLOCKS);
            if (!counts || left-- != 0)
                return machine::fault{};
            return machine::fault{.only_blocks = u32(command.blocks() * halves / 2),
                                  .after = [this] { disks_->cut_power(); }};
        };
        for (char name : home_)
            disks_[name].on_command(hook);
        const bool cut = disks_->run_until_power_cut(work);
        for (char name : home_)
            disks_[name].on_command({});
        story_ += cut ? " cut" : "";
        return cut;
    }

    // A row of RAID 5 that the host writes past the cache may lose its parity in a cut.
    void stop()
    {
        note_witnesses();
        if (one_in(4)) {
            disks_->unload();
        } else {
            if (has_parity_)
                is_accepted([] { host::flush_cache(); });
            run_until_cut([&] {
                if (one_in(2))
                    move(volumes_[pick(volumes_.size())]);
                has_parity_ ? msleep(3000) : use_volumes_for(3000);
            });
        }
        disks_->cut_power();
        change_disks();
    }

    // The witnesses are the disks that get every save. When all of them are away, nobody can tell a former member from
    // a current one.
    void note_witnesses()
    {
        witnesses_ = 0;
        for (const host::volume_info &info : host::list_volumes())
            if (is_served(info.state))
                witnesses_ |= disks_in(info.members) & ~disks_in(info.failed_drives);
    }

    void change_disks()
    {
        const unsigned bay = pick(DISKS);
        if (!all_are_here() && one_in(2)) {
            bays_ = home_;
            is_disturbed_ = true;
        } else if (!is_disturbed_ && one_in(2)) {
            std::string fewer = bays_;
            for (u64 count = 1 + pick(3); count > 0; count--)
                fewer[pick(DISKS)] = '.';
            if (set_of(fewer) & witnesses_)
                bays_ = fewer;
        } else if (all_are_here() && std::ranges::none_of(volumes_, &moved_volume::missed)) {
            if (one_in(5) && (witnesses_ & ~set_of(home_.substr(bay, 1))))
                put_blank_disk_into(bay);
            else
                std::swap(home_[bay], home_[pick(DISKS)]);
            bays_ = home_;
            is_disturbed_ = bays_have_changed_ = true;
        }
    }

    rig &start()
    {
        disks_.stop();
        for (moved_volume &volume : volumes_)
            volume.missed |= volume.members & ~set_of(bays_) & set_of(home_);
        if (one_in(6)) {
            disks_.exchange_cache_modules({}, OTHER_NVRAM);
            server_ = 1 - server_;
        }
        story_ += "\n[" + bays_ + "] server " + std::to_string(server_);
        const u64 delay = pick(4) * pick(4) * 4 * NS_PER_MS;
        for (char name : home_)
            disks_[name].answer_late(delay);
        return disks_.start(bays_,
                            {.nvram = server_, .load = false, .cache_module = {{.bytes = LENDING_MODULE_BYTES}}});
    }

    // False when the power has gone again.
    bool load(rig &r)
    {
        if (one_in(2)) {
            return !run_until_cut([&] {
                r.load();
                msleep(500);
            });
        }
        if (const auto bay = any_disk(); bay && !bays_have_changed_ && one_in(4))
            lose_disk_during(*bay, pick(120), [&] { r.load(); });
        else
            r.load();
        return true;
    }

    void start_again()
    {
        while (!load(start())) {
            disks_->cut_power();
            if (one_in(3))
                change_disks();
        }
        is_disturbed_ = bays_have_changed_ = false;
    }

    void look_at_volumes()
    {
        // A disk that was away or out of service has heard of no deletion.
        for (const host::volume_info &info : host::list_volumes()) {
            const bool is_known = std::ranges::count(volumes_, identifier_of(info.unit), &moved_volume::identifier);
            EXPECT_NO_THROW(is_known ? void() : host::delete_volume(info.unit));
        }
    }

    // ---- All disks are there.

    void rest()
    {
        story_ += " rest";
        msleep(1000);
        for (moved_volume &volume : volumes_) {
            const auto info = find(volume);
            if (info && !host::is_down(*info))
                continue;
            ASSERT_TRUE(info || volume.may_be_lost) << "volume " << volume.number << " is gone";
            volume.may_be_lost ? replace(volume) : host::accept_media(info->unit);
        }
        const auto all_are_ok = [] {
            return std::ranges::all_of(host::list_volumes(), [](const auto &info) { return info.state == VOL_OK; });
        };
        EXPECT_TRUE(eventually(all_are_ok, LONGEST_REBUILD_S));
        for (moved_volume &volume : volumes_) {
            const auto info = find(volume);
            const bool is_whole = info && info->state == VOL_OK && is_readable(volume, info->unit);
            EXPECT_TRUE(is_whole || volume.may_be_lost) << "volume " << volume.number;
            if (failed())
                return;
            if (!is_whole)
                replace(volume);
            volume.is_redundant = find(volume)->level != raid_level::raid0;
            volume.members = disks_in(find(volume)->members);
            volume.missed = 0;
            volume.may_be_lost = false;
        }
        if (one_in(3))
            expect_redundancy();
    }

    void expect_redundancy()
    {
        const unsigned bay = pick(DISKS);
        disks_->pull(bay);
        note_pull(bay);
        msleep(3000);
        for (const moved_volume &volume : volumes_)
            EXPECT_TRUE(volume.may_be_lost || is_readable(volume, find(volume)->unit)) << "volume " << volume.number;
    }

    std::mt19937_64 dice_;
    travelling_disks disks_;
    const bool has_parity_;
    std::vector<moved_volume> volumes_;
    u32 last_number_ = 0;
    std::string home_ = "abcdef";  // by bay
    std::string bays_ = home_;     // the same, without those that are away
    char last_disk_ = 'f';
    unsigned server_ = 0;
    disk_set witnesses_ = 0;
    bool is_disturbed_ = false;       // a disk has come back or failed since the last start
    bool bays_have_changed_ = false;  // another has taken its bay since then
    std::string story_;
};

TEST(MovesRun, SimulatedWithPowerCuts)
{
    for (const u64 seed : seeds(1)) {
        moves_run(seed).run();
        ASSERT_FALSE(HasFailure()) << command_to_repeat(seed);
    }
}

}  // namespace
}  // namespace tarvo::test
