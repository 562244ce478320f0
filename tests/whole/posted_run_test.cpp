// Posted writes in a cache module, while their disks are away or used on another server, refuse writes or are pulled,
// and while the power fails in flushes, in restores and in the starts after them. Each block has one of the versions
// that it may have by then, and a volume whose latest disks are all there is served.
#include <algorithm>
#include <cstring>
#include <random>

#include "firmware/base/bit_set.h"
#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/driver_calls.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"
#include "tests/whole/disk_sets.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using versions = std::vector<u32>;

constexpr unsigned DISKS = 6;
constexpr unsigned BAYS = 10;
constexpr unsigned STARTS = 16;
constexpr u64 BLOCKS = 160;
constexpr u64 PHYSICAL_BLOCKS = 8;  // of the larger sectors
constexpr u64 LINE_BLOCKS = 32;     // of the cache

struct stamp {
    u32 volume;
    u32 version;
    u64 block;
};

bytes contents(stamp of)
{
    bytes data = random_blocks(1, u64{of.volume} << 48 ^ u64{of.version} << 16 ^ of.block);
    memcpy(data.data(), &of, sizeof of);
    return data;
}

constexpr u32 ANYTHING = 0;
constexpr int NO_MODULE = -1;

struct block_state {
    versions present{ANYTHING};  // with what the module holds
    versions on_disk{ANYTHING};  // where that is away
};

struct posted_volume {
    u32 number;
    bytes identifier;
    raid_level level;
    disk_set members;       // also those that have been replaced
    disk_set newest;        // those that had its latest data when they were last looked at
    disk_set posted_for;    // those that served it when its holder was last there
    bool in_doubt = false;  // since then one may have missed something
    disk_set misled = 0;    // a start that was cut may have told them that it runs without a member
    std::vector<block_state> blocks{BLOCKS};
    u32 last_version = 0;
    int holder = NO_MODULE;        // the module that may have some of it
    bool may_be_dirty = false;     // there, so that the next start with it writes to the disks
    bool may_be_outdated = false;  // its disks have got a record elsewhere that says that they have been written
    bool may_be_given_up = false;  // the host has done something that costs it what the module holds
    bool went_down = false;
    bool has_waited = false;      // for absent disks, since it last ran
    bool may_be_deleted = false;  // the power has cut the command
};

class posted_run {
public:
    explicit posted_run(u64 seed) : dice_(seed), disks_(seed) {}

    void run()
    {
        start_first();
        for (unsigned start = 0; start < STARTS && !testing::Test::HasFailure(); start++) {
            SCOPED_TRACE(story_);
            look_at_volumes();
            if (testing::Test::HasFailure())
                return;
            live();
            start_somewhere();
        }
    }

    unsigned served = 0;

private:
    u64 pick(u64 count) { return dice_() % count; }
    bool one_in(u64 odds) { return pick(odds) == 0; }

    disk_set disks_in(const std::vector<unsigned> &drives) const { return test::disks_in(drives, bays_); }

    disk_set serving(const host::volume_info &info) const
    {
        return (disks_in(info.members) | disks_in(info.active_spares)) & ~disks_in(info.failed_drives);
    }

    disk_set present() const { return set_of(bays_); }

    // All disks that the volume needs are here.
    bool is_due(const posted_volume &volume) const { return !(volume.newest & ~present()); }

    std::optional<host::volume_info> find(const posted_volume &volume) const
    {
        return find_volume_by(volume.identifier);
    }

    // ---- The volumes.

    void create(raid_level level, std::vector<unsigned> drives, u64 offset = 0)
    {
        const unsigned unit = host::create_volume(
            {.level = level, .drives = drives, .strip_blocks = 16, .blocks = BLOCKS, .offset = offset});
        const u32 number = ++last_number_;
        story_ += " +" + std::to_string(number) + ":" + host::level_name(level) + "@";
        for (unsigned drive : drives)
            story_ += bays_[drive];
        const disk_set disks = disks_in(drives);
        volumes_.push_back({number, identifier_of(unit), level, disks, disks, disks});
        if (refusal_.disk != 0)
            volumes_.back().went_down = volumes_.back().in_doubt = true;
        for (u64 block = 0; block < BLOCKS; block += 32)
            write(volumes_.back(), unit, block, 32);
    }

    void start_first()
    {
        bays_ = "abcdef....";
        disks_.start(bays_, {.cache_module = SMALL_MODULE.cache_module});
        create(raid_level::raid0, {0});
        create(raid_level::raid1, {1, 2});
        create(raid_level::raid0, {3, 4});
        if (one_in(2))
            create(raid_level::raid0, {5});
        if (one_in(2))
            create(one_in(2) ? raid_level::raid0 : raid_level::raid1, {1, 2}, 512);
        host::set_cache(HOLDING_DIRTY_LINES);
    }

    // From then on the data in any other module is out of date.
    void note_first_write(posted_volume &volume)
    {
        if (volume.holder != NO_MODULE && volume.holder != module_)
            for (block_state &block : volume.blocks)
                block.present = block.on_disk;
        volume.holder = module_;
        volume.may_be_dirty = module_ != NO_MODULE;
        note_write_for_others();
    }

    // By the record a write to one volume is a write to all of them, for modules that are elsewhere.
    void note_write_for_others()
    {
        for (posted_volume &other : volumes_)
            other.may_be_outdated |= other.holder != module_ && (other.newest & present());
    }

    void note_restore()
    {
        for (posted_volume &volume : volumes_)
            if (module_ != NO_MODULE && volume.holder == module_ && volume.may_be_dirty && (volume.newest & present()))
                note_write_for_others();
    }

    bool write(posted_volume &volume, unsigned unit, u64 first, u64 count, bool forced = false)
    {
        note_first_write(volume);
        const u32 version = ++volume.last_version;
        host::command command{cdb_10(SCSI_WRITE_10, u32(first), u16(count)), 0, {}};
        command.cdb[1] = forced ? 0x08 : 0;
        for (u64 block = first; block < first + count; block++) {
            const bytes data = contents({volume.number, version, block});
            command.out.insert(command.out.end(), data.begin(), data.end());
            volume.blocks[block].present.push_back(version);
            volume.blocks[block].on_disk.push_back(version);
        }
        const bool written = bool(host::scsi(unit, command));
        if (written)
            for (u64 block = first; block < first + count; block++)
                volume.blocks[block].present = {version};
        return written;
    }

    // Where the power has met a disk in the midst of a sector, the host writes again what was there. The module writes
    // whole lines if it can, and may be elsewhere now. What the volume has never written may have been torn under an
    // older one.
    bytes read(posted_volume &volume, unsigned unit)
    {
        bytes data(BLOCKS * machine::SECTOR_BYTES), sector(PHYSICAL_BLOCKS * machine::SECTOR_BYTES);
        if (host::read_blocks(unit, 0, data))
            return data;
        for (u64 first = 0; first < BLOCKS; first += PHYSICAL_BLOCKS) {
            if (host::read_blocks(unit, first, sector))
                continue;
            const std::span<const block_state> line(&volume.blocks[first - first % LINE_BLOCKS], LINE_BLOCKS);
            const auto may_be_torn = [](const block_state &block) {
                return block.on_disk.size() > 1 || block.on_disk.front() == ANYTHING;
            };
            EXPECT_TRUE(std::ranges::any_of(line, may_be_torn)) << "unreadable block " << first;
            EXPECT_TRUE(write(volume, unit, first, PHYSICAL_BLOCKS));
        }
        EXPECT_TRUE(ok(host::read_blocks(unit, 0, data)));
        return data;
    }

    static testing::AssertionResult fits(const posted_volume &volume, const bytes &data, versions block_state::*allowed)
    {
        for (u64 number = 0; number < BLOCKS; number++) {
            const versions &some = volume.blocks[number].*allowed;
            const std::span<const u8> block = blocks_of(data, number, 1);
            if (std::ranges::none_of(some, [&](u32 version) {
                    return version == ANYTHING || same_blocks(block, contents({volume.number, version, number}));
                })) {
                stamp found;
                memcpy(&found, block.data(), sizeof found);
                return testing::AssertionFailure()
                       << "block " << number << " is version " << found.version << " of volume " << found.volume
                       << ", and should be one of " << testing::PrintToString(some);
            }
        }
        return testing::AssertionSuccess();
    }

    void check(posted_volume &volume, unsigned unit)
    {
        const bytes data = read(volume, unit);
        const auto as_on_disk = fits(volume, data, &block_state::on_disk);
        if (volume.holder != NO_MODULE && volume.holder != module_) {
            EXPECT_TRUE(as_on_disk);
            return;
        }

        const auto complete = fits(volume, data, &block_state::present);
        EXPECT_TRUE(complete || ((volume.may_be_outdated || volume.may_be_given_up) && as_on_disk))
            << complete.message();
        if (!complete)
            for (block_state &block : volume.blocks)
                block.present = block.on_disk;
        volume.may_be_outdated = volume.may_be_given_up = false;
    }

    // What a command has left that the power has cut.
    void sort_out_cut_changes()
    {
        std::erase_if(volumes_, [&](const posted_volume &volume) {
            return volume.may_be_deleted && !(volume.newest & ~present()) && !find(volume);
        });
        for (const host::volume_info &info : host::list_volumes())
            if (std::ranges::none_of(volumes_, [&](const posted_volume &volume) {
                    return volume.identifier == identifier_of(info.unit);
                })) {
                story_ += " x" + std::to_string(info.unit);
                EXPECT_NO_THROW(host::delete_volume(info.unit));
            }
    }

    // The volume was rebuilt on a server without the module, and has since lost all disks that the module knows it by.
    // So the module can't tell whether these disks have gone their own way, and a person has to accept them.
    static bool is_left_to_strangers(const posted_volume &volume)
    {
        return volume.may_be_dirty && !(volume.newest & volume.posted_for);
    }

    void look_at_volumes()
    {
        sort_out_cut_changes();
        for (posted_volume &volume : volumes_) {
            SCOPED_TRACE(testing::Message() << "volume " << volume.number);
            auto info = find(volume);
            const bool due = is_due(volume);
            if (due && info && info->state == VOL_FAILED) {
                // The power may have cut a save before the volume had to wait, and the one that told its disks that all
                // are back. Then one may look like an old image of itself, and a person has to accept it.
                const bool may_look_old = volume.has_waited && start_was_cut_;
                EXPECT_TRUE(volume.went_down || volume.may_be_given_up || may_look_old || is_left_to_strangers(volume))
                    << "it is FAILED";
                story_ += " accept " + std::to_string(volume.number);
                EXPECT_NO_THROW(host::accept_media(info->unit));
                info = find(volume);
            }
            const bool is_there = info && is_served(info->state);
            if (!is_there) {
                EXPECT_FALSE(due) << "it is " << (info ? info->state_name() : "gone");
                continue;
            }
            served++;
            volume.went_down = volume.has_waited = false;
            check(volume, info->unit);
        }
        settle();
    }

    void settle()
    {
        msleep(300);
        EXPECT_TRUE(eventually([] {
            return std::ranges::none_of(host::list_volumes(), [](const host::volume_info &info) {
                return info.state == VOL_NEEDS_REBUILD || info.state == VOL_REBUILDING;
            });
        }));
        msleep(300);
        note_members();
    }

    void note_members()
    {
        for (posted_volume &volume : volumes_)
            if (const auto info = find(volume); info && is_served(info->state)) {
                volume.newest = serving(*info);
                volume.members |= volume.newest;
                volume.misled &= ~present();
                if (volume.holder == module_)
                    volume.posted_for = volume.newest;
                volume.in_doubt = info->state == VOL_NEEDS_REBUILD || info->state == VOL_REBUILDING ||
                                  (refusal_.disk && (volume.members & 1u << (refusal_.disk - 'a')));
            }
    }

    // ---- While the controller runs.

    void post_some(posted_volume &volume, unsigned unit)
    {
        for (u64 writes = 1 + pick(12); writes > 0; writes--) {
            const u64 first = pick(BLOCKS);
            const bool written = write(volume, unit, first, 1 + pick(std::min<u64>(BLOCKS - first, 50)), one_in(8));
            if (!written) {
                const auto now = find(volume);
                EXPECT_TRUE(now && !is_served(now->state)) << "a write failed";
                return;
            }
        }
    }

    void flush()
    {
        story_ += " flush";
        try {
            host::flush_cache(one_in(4));
        } catch (const host::management_error &) {
            story_ += "-";
            return;
        }
        for (posted_volume &volume : volumes_)
            if (const auto info = find(volume);
                info && is_served(info->state) && (volume.holder == module_ || volume.holder == NO_MODULE)) {
                volume.may_be_dirty = false;
                for (block_state &block : volume.blocks)
                    block.on_disk = block.present;
            }
    }

    void configure_cache()
    {
        const bool on = !one_in(3);
        story_ += on ? " on" : " off";
        note_loss();
        try {
            host::set_cache({.on = on, .more_cache_cfg_flags = one_in(3) ? 0u : FLUSH_ONLY_ON_DEMAND.bits});
        } catch (const host::management_error &) {
            story_ += "-";
        }
    }

    // The host is about to change the cache or the configuration while data waits. A volume may also fail meanwhile,
    // and the power may go when the data has been given up.
    void note_loss()
    {
        for (posted_volume &volume : volumes_)
            if (const auto info = find(volume); volume.went_down || !(info && is_served(info->state)))
                volume.may_be_given_up |= module_ != NO_MODULE && volume.holder == module_;
    }

    void replace_volume(size_t number, const host::volume_info &info)
    {
        if (info.state != VOL_OK)
            return;
        story_ += " -" + std::to_string(volumes_[number].number);
        volumes_[number].may_be_deleted = true;
        note_loss();
        const raid_level level = volumes_[number].level;
        try {
            host::delete_volume(info.unit);
        } catch (const host::management_error &) {
            story_ += "-";
            volumes_[number].may_be_deleted = false;
            return;
        }
        volumes_.erase(volumes_.begin() + number);
        try {
            create(level, info.members, info.offset);
        } catch (const host::configuration_refused &) {
            story_ += "-";
            EXPECT_TRUE(has_mishap_);  // its disk has been failed meanwhile
        }
    }

    // Only one disk has a mishap at a time, and the next start has all disks where they were.
    void note_mishap(char name)
    {
        has_mishap_ = true;
        bays_before_mishap_ = bays_;
        const disk_set disk = 1u << (name - 'a');
        for (posted_volume &volume : volumes_) {
            volume.went_down |= (volume.newest & disk) && (volume.level == raid_level::raid0 || volume.newest == disk);
            volume.in_doubt |= (volume.members & disk) != 0;
        }
    }

    void pull_a_disk()
    {
        const unsigned bay = pick(BAYS);
        if (bays_[bay] == '.' || has_mishap_)
            return;
        const char name = bays_[bay];
        story_ += std::string(" pull ") + name;
        note_mishap(name);
        disks_->pull(bay);
        bays_[bay] = '.';
        msleep(1000 + pick(3000));
        if (one_in(2))
            return;
        story_ += std::string(" plug ") + name;
        disks_->plug(bay, disks_[name]);
        bays_[bay] = name;
        msleep(1000 + pick(10'000));
        settle();
    }

    // For a while, or until the next start.
    void refuse_writes()
    {
        const unsigned bay = pick(BAYS);
        if (bays_[bay] == '.' || has_mishap_)
            return;
        using enum machine::fault::kind_type;
        constexpr machine::fault::kind_type KINDS[] = {abort, unreadable, device_fault, no_reason, lost};
        story_ += std::string(" refuse ") + bays_[bay];
        note_mishap(bays_[bay]);
        refusal_ = {bays_[bay], pick(BLOCKS), KINDS[pick(std::size(KINDS))], one_in(2) ? pick(10) : ~0u};
    }

    machine::fault refusal_of(char name, const machine::ata_command &command)
    {
        if (name != refusal_.disk || !command.is_write() || !command.touches(refusal_.block) || refusal_.times == 0)
            return {};
        refusal_.times--;
        return {.kind = refusal_.kind, .only_blocks = 0};
    }

    void do_something()
    {
        if (volumes_.empty())
            return;
        const size_t number = pick(volumes_.size());
        const auto info = find(volumes_[number]);
        const u64 deed = pick(12);
        if (deed == 0)
            flush();
        else if (deed == 1)
            configure_cache();
        else if (deed == 2 && info)
            replace_volume(number, *info);
        else if (deed == 3)
            pull_a_disk();
        else if (deed == 4)
            refuse_writes();
        else if (info && is_served(info->state))
            post_some(volumes_[number], info->unit);
    }

    // The power goes in the disks' write with some number, or after all deeds.
    bool run_until_cut(rig &r, u64 writes, const std::function<void()> &work)
    {
        std::atomic<u64> left = writes;
        for (char name = 'a'; name < char('a' + DISKS); name++)
            disks_[name].on_command([&, name](const machine::ata_command &command) {
                const bool now = command.is_write() && left-- == 0;
                if (const machine::fault refused = refusal_of(name, command); !now && refused.kind)
                    return refused;
                return now ? machine::fault{.only_blocks = command.blocks() / 2, .after = [&r] { r.cut_power(); }}
                           : machine::fault{};
            });
        const bool cut = r.run_until_power_cut(work);
        for (char name = 'a'; name < char('a' + DISKS); name++)
            disks_[name].on_command({});
        refusal_ = {};
        story_ += cut ? " cut" : "";
        return cut;
    }

    void live()
    {
        has_mishap_ = false;
        run_until_cut(*disks_.operator->(), pick(200), [&] {
            for (u64 deeds = pick(8); deeds > 0 && !testing::Test::HasFailure(); deeds--)
                do_something();
            note_members();
            disks_->cut_power();
        });
    }

    // ---- The starts.

    // The disks of a volume that went down stay where they are until the host has accepted it.
    bool some_went_down() const
    {
        return std::ranges::any_of(volumes_,
                                   [this](const posted_volume &volume) { return volume.went_down && is_due(volume); });
    }

    // No copy of a mirror may run without the other, and then the other without it, nor look as if it had.
    bool is_fair(disk_set dealt) const
    {
        return std::ranges::all_of(volumes_, [=](const posted_volume &volume) {
            return volume.level != raid_level::raid1 || !(dealt & volume.members) ||
                   (volume.in_doubt || (volume.misled & dealt) ? !(volume.members & ~dealt)
                                                               : (dealt & volume.newest) != 0);
        });
    }

    void deal_disks()
    {
        if (is_moving_ || one_in(6)) {
            if (!std::exchange(is_moving_, true))
                std::ranges::shuffle(home_bays_, dice_);
            bays_ = home_bays_;
            return;
        }
        do {
            bays_ = home_bays_;
            const u64 absence = pick(3) * 25;
            for (char &name : bays_)
                if (pick(100) < absence)
                    name = '.';
        } while (!is_fair(present()));
    }

    void start_somewhere()
    {
        start_was_cut_ = false;
        for (bool last = false; !last;) {
            last = !one_in(3);
            if (has_mishap_)
                bays_ = bays_before_mishap_;
            if (!some_went_down())
                deal_disks();
            disks_.stop();
            if (!some_went_down()) {
                if (one_in(10)) {
                    disks_.exchange_cache_modules({}, OTHER_NVRAM);
                    std::swap(modules_[0], modules_[1]);
                }
                server_ = one_in(4) ? 1 - server_ : server_;
                module_ = one_in(6) ? NO_MODULE : modules_[server_];
            }
            machine_choice choice{.nvram = server_};
            if (module_ != NO_MODULE)
                choice.cache_module = SMALL_MODULE.cache_module;
            story_ += "\n[" + bays_ + "] server " + std::to_string(server_) + " module " + std::to_string(module_);
            note_restore();
            choice.load = false;
            for (posted_volume &volume : volumes_) {
                volume.in_doubt |= (volume.members & present()) != 0;
                volume.has_waited |= !is_due(volume);
            }
            rig &r = disks_.start(bays_, choice);
            if (!last) {
                start_was_cut_ = true;
                for (posted_volume &volume : volumes_)
                    volume.misled |= volume.members & ~present() ? present() : 0;
                run_until_cut(r, pick(20), [&] {
                    r.load();
                    msleep(pick(300));
                });
                continue;
            }
            r.load();
            is_moving_ = false;
        }
    }

    std::mt19937_64 dice_;
    travelling_disks disks_;
    std::vector<posted_volume> volumes_;
    u32 last_number_ = 0;
    std::string bays_;
    std::string home_bays_ = "abcdef....";
    std::string bays_before_mishap_;
    std::string story_;
    struct {
        char disk = 0;
        u64 block = 0;
        machine::fault::kind_type kind{};
        u64 times = 0;
    } refusal_;
    bool has_mishap_ = false;
    bool start_was_cut_ = false;
    bool is_moving_ = false;  // no start has ended yet with the disks in these bays
    unsigned server_ = 0;
    int module_ = 0;
    int modules_[2] = {0, 1};  // by server
};

TEST(PostedRun, SimulatedWithPowerCuts)
{
    unsigned served = 0;
    for (const u64 seed : seeds(3)) {
        posted_run run(seed);
        run.run();
        ASSERT_FALSE(testing::Test::HasFailure()) << command_to_repeat(seed);
        served += run.served;
    }
    EXPECT_GT(served, 0u);
}

}  // namespace
}  // namespace tarvo::test
