// Everything at once: volumes of every level under reads, writes and flushes from many threads, while disks are
// pulled and put back, sectors go bad, volumes come and go, the module is reloaded and the power is cut. No mishap
// goes beyond what its volume tolerates, so no command may fail and no byte be wrong. Most seeds have the cache on and
// change its settings meanwhile, and a third have a cache module that is smaller than their volumes.
#include <cstring>
#include <list>
#include <numeric>
#include <random>

#include "firmware/protocol/cache_areas.h"
#include "firmware/records/volumes/ris.h"
#include "platform/log.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/stored_record.h"
#include "tests/support/volume_ledger.h"

namespace tarvo::test {
namespace {

using host::raid_level;

constexpr unsigned BAYS = 10;
constexpr u64 VOLUMES_PER_DISK = 4;

struct run_plan {
    scheduler_mode mode;
    unsigned rounds;
    unsigned threads;
    unsigned operations;  // of each thread in a round, at least
    bool power_cuts;
};

// Drives that hold volumes together. Only one of them at a time is ever hurt.
struct drive_group {
    raid_level level;
    std::vector<unsigned> drives;
    std::list<volume_ledger> volumes;
    unsigned weak_drive = drives.front();
    std::vector<u64> bad_blocks;  // of the weak drive
    bool pulled = false;
    bool needs_rebuild = false;
};

class long_run {
public:
    long_run(const run_plan &plan, u64 seed)
        : plan_(plan), dice_(seed), has_module_(seed % 3 == 0), uses_cache_(has_module_ || seed % 4 != 0),
          rig_({.disks = BAYS,
                .data_blocks = VOLUMES_PER_DISK * blocks_per_member_,
                .seed = seed,
                .mode = plan.mode,
                .server = has_module_ ? SMALL_MODULE : machine::server_options{}})
    {
        for (unsigned bay = 0; bay < BAYS; bay++)
            disks_.push_back(&rig_.disk(bay));

        // Otherwise a line would be clean again before anything could happen to it.
        for (machine::disk *disk : disks_)
            disk->answer_late(has_module_ ? below(NS_PER_MS) : 0);
    }

    void run()
    {
        form_groups();
        host::set_cache({.on = uses_cache_});
        if (drive_caches_on_)
            use_drive_caches();
        for (unsigned round = 0; round < plan_.rounds && !testing::Test::HasFailure(); round++) {
            play_round();
            between_rounds();
        }

        // The last reads come from the disks.
        if (testing::Test::HasFailure())
            return;
        host::flush_cache(true);

        // What the rebuilds wrote shows only when another member is gone.
        for (drive_group &group : groups_) {
            if (testing::Test::HasFailure())
                return;
            heal(group);
            read_all(group);
            if (group.level != raid_level::raid0 && may_hurt(group)) {
                pull(group);
                read_all(group);
            }
        }
    }

private:
    u64 below(u64 bound) { return dice_() % bound; }
    bool one_in(u64 odds) { return below(odds) == 0; }

    void tell(const std::string &what) const { printk("long run: %s\n", what.c_str()); }

    void form_groups()
    {
        const std::pair<raid_level, unsigned> shapes[] = {
            {raid_level::raid0, 1},        {raid_level::raid0, 2}, {raid_level::raid1, 2}, {raid_level::raid1, 4},
            {raid_level::raid1_triple, 3}, {raid_level::raid5, 3}, {raid_level::raid5, 4}, {raid_level::raid5, 5},
        };
        std::vector<unsigned> free(BAYS);
        std::iota(free.begin(), free.end(), 0);
        std::ranges::shuffle(free, dice_);

        while (!free.empty()) {
            const auto [level, count] = shapes[below(count_of(shapes))];
            if (count > free.size())
                continue;
            groups_.push_back({level, {free.end() - count, free.end()}});
            free.resize(free.size() - count);
            create_volume(groups_.back());
        }
    }

    // Only with these on can a flush that is left out show.
    void use_drive_caches()
    {
        turn_drive_caches_on(rig_, disks_.size());
        tell("the drives' caches are on");
    }

    size_t volume_count() const
    {
        size_t count = 0;
        for (const drive_group &group : groups_)
            count += group.volumes.size();
        return count;
    }

    // ---- The load.

    // Chance seldom gives whole rows, and they take a road of their own.
    static void write_two_rows(volume_ledger &ledger, u64 anywhere)
    {
        const u64 row = (ledger.volume.members.size() - 1) * ledger.volume.strip_blocks;
        ledger.write(anywhere % (ledger.volume.blocks / row - 1) * row, 2 * row);
    }

    // It is read ahead of, or fills the module, and meets the other threads' reads and writes on its way.
    static void stream(volume_ledger &ledger, u64 block, u64 step, bool writes)
    {
        for (u64 commands = 0; commands < 12 && block + step <= ledger.volume.blocks; commands++, block += step)
            writes ? ledger.write(block, step) : ledger.read(block, step);
    }

    void work(const std::vector<volume_ledger *> &volumes, u64 seed, const std::atomic<bool> &mishap_over)
    {
        std::mt19937_64 dice(seed);
        for (unsigned done = 0; (done < plan_.operations || !mishap_over) && !testing::Test::HasFailure(); done++) {
            volume_ledger &ledger = *volumes[dice() % volumes.size()];
            const u64 count = 1 + dice() % (dice() % 8 ? 24 : 400);
            const u64 block = dice() % (ledger.volume.blocks - count + 1);
            const u64 choice = dice() % 16;
            operations_begun_++;
            if (choice == 0)
                ledger.flush();
            else if (choice == 1 && ledger.volume.level == raid_level::raid5)
                write_two_rows(ledger, dice());
            else if (choice == 2 && has_module_)
                stream(ledger, block, 1 + dice() % 200, true);
            else if (choice > 13)
                stream(ledger, block, 1 + dice() % 40, false);
            else if (choice < 9)
                ledger.write(block, count);
            else
                ledger.read(block, count);

            // A mishap may last seconds of the machine's time.
            if (done >= plan_.operations)
                msleep(20);
        }
    }

    void read_all(drive_group &group)
    {
        for (volume_ledger &ledger : group.volumes)
            ledger.read(0, ledger.volume.blocks);
    }

    // ---- Mishaps.

    void create_volume(drive_group &group)
    {
        const size_t copies = group.level == raid_level::raid1 ? 2 : group.level == raid_level::raid1_triple ? 3 : 1;
        const size_t data_drives = group.drives.size() / copies - (group.level == raid_level::raid5);
        const unsigned unit = host::create_volume({.level = group.level,
                                                   .drives = group.drives,
                                                   .strip_blocks = 16u << below(5),
                                                   .blocks = blocks_per_member_ * data_drives});
        tell("created U" + std::to_string(unit) + " of RAID " + level_name(group.level));
        group.volumes.emplace_back(*host::find_volume(unit), ++volumes_made_);
    }

    // Another drive may become the weak one once the last is whole again.
    bool may_hurt(drive_group &group)
    {
        if (group.pulled || group.needs_rebuild)
            return false;
        std::erase_if(group.bad_blocks, [&](u64 block) { return !disks_[group.weak_drive]->is_damaged(block); });
        if (group.bad_blocks.empty())
            group.weak_drive = group.drives[below(group.drives.size())];
        return true;
    }

    void damage(drive_group &group)
    {
        for (u64 count = 1 + below(3); count > 0; count--) {
            const u64 block = group.volumes.front().volume.offset + below(blocks_per_member_);
            tell("damaging block " + std::to_string(block) + " of D" + std::to_string(group.weak_drive));
            group.bad_blocks.push_back(block);
            group.volumes.front().note_block_lost(block);
            disks_[group.weak_drive]->damage(block);
        }
    }

    void pull(drive_group &group)
    {
        tell("pulling D" + std::to_string(group.weak_drive));
        for (volume_ledger &ledger : group.volumes)
            ledger.note_member_lost();
        group.pulled = group.needs_rebuild = true;
        rig_.pull(group.weak_drive);
    }

    void plug(drive_group &group, bool new_disk)
    {
        tell((new_disk ? "a new disk as D" : "putting back D") + std::to_string(group.weak_drive));
        if (new_disk) {
            disks_[group.weak_drive] = &rig_.new_disk();
            group.bad_blocks.clear();
        }
        group.pulled = false;
        rig_.plug(group.weak_drive, *disks_[group.weak_drive]);
    }

    bool is_whole(const drive_group &group) const
    {
        return host::identify_drive(group.weak_drive) &&
               std::ranges::all_of(group.volumes, [](const volume_ledger &it) {
                   return host::find_volume(it.volume.unit).value().state == VOL_OK;
               });
    }

    void heal(drive_group &group)
    {
        if (group.pulled)
            plug(group, one_in(2));
        if (!group.needs_rebuild)
            return;
        ASSERT_TRUE(eventually([&] { return is_whole(group); }, 300)) << "no rebuild of D" << group.weak_drive;
        group.needs_rebuild = false;
    }

    void mishap(drive_group &group, std::optional<unsigned> doomed_unit)
    {
        if (doomed_unit) {
            tell("deleting U" + std::to_string(*doomed_unit));
            host::delete_volume(*doomed_unit);
        } else if (group.pulled) {
            plug(group, one_in(2));
        } else if (!may_hurt(group)) {
            heal(group);
        } else if (group.level == raid_level::raid0 || one_in(4)) {
            if (group.volumes.size() < 2 && volume_count() < 10)
                create_volume(group);
        } else if (one_in(3)) {
            damage(group);
        } else {
            pull(group);
            ASSERT_TRUE(eventually([&] { return !host::identify_drive(group.weak_drive); }));
        }
    }

    // ---- The cache.

    host::cache_request some_settings()
    {
        constexpr cache_cfg_bits NEVER = CACHE_CFG_WITHOUT_BACKUP_POWER;
        if (one_in(2))
            return {};
        return {.uncached_units = one_in(3) ? below(1024) : 0,
                .cache_cfg_flags = u8(below(256) & below(256) & ~NEVER.bits),
                .more_cache_cfg_flags = u32(below(0x8000) & below(0x8000))};
    }

    void change_settings(const host::cache_request &settings, u64 off_ns)
    try {
        tell("switching the cache off and on");
        off_ns % 2 ? host::flush_cache(true) : host::set_cache({.on = false});
        sleep_ns(off_ns);
        host::set_cache(settings);
    } catch (const host::management_error &problem) {
        ADD_FAILURE() << problem.what();
    }

    // The other tunings let some writes through.
    bool every_write_is_posted() const
    {
        constexpr cache_cfg_bits SOME_GO_THROUGH = CACHE_CFG_NEVER_WAIT_FOR_LINES | CACHE_CFG_POST_ONLY_STREAMS;
        const cache_status_reply cache = host::sense_cache();
        return has_module_ && host::is_on(cache) && cache.extended_cache_disabled_unit_map == 0 &&
               !(cache.settings.cache_cfg_flags & SOME_GO_THROUGH.bits);
    }

    // The power can go only a few times in a run, but it could at any moment: the first block that a line's
    // stored map newly calls dirty must be there already. Simulated runs only, where nothing moves while this looks.
    void watch_module(const std::vector<volume_ledger *> &volumes, u64 last_operation)
    {
        constexpr u64 LINE = host::CACHE_LINE_BLOCKS;
        const std::span<u8> memory = rig_.server().module()->memory();
        const std::span entries(reinterpret_cast<const status_entry *>(&memory[sizeof(cache_configuration_area)]),
                                memory.size() / BLOCK_BYTES / LINE);
        std::vector<status_entry> seen(entries.begin(), entries.end());

        for (; operations_begun_ < last_operation && !testing::Test::HasFailure(); sleep_ns(20 * NS_PER_US)) {
            if (memcmp(seen.data(), entries.data(), entries.size_bytes()) == 0)
                continue;
            for (size_t line = 0; line < entries.size(); line++) {
                if (memcmp(&seen[line], &entries[line], sizeof(status_entry)) == 0)
                    continue;
                const u64 key = entries[line].line_key;
                const u32 fresh = entries[line].dirty_bits & ~std::exchange(seen[line], entries[line]).dirty_bits;
                const auto ledger = std::ranges::find(volumes, key >> LINE_KEY_UNIT_SHIFT,
                                                      [](const volume_ledger *it) { return it->volume.unit; });
                if (const u64 block = std::countl_zero(fresh); fresh != 0 && ledger != volumes.end())
                    (*ledger)->expect_possible(u32(key) * LINE + block,
                                               memory.subspan((line * LINE + block) * BLOCK_BYTES, BLOCK_BYTES));
            }
        }
    }

    void note_cache_drained()
    {
        for (drive_group &group : groups_)
            std::ranges::for_each(group.volumes, &volume_ledger::note_cache_drained);
    }

    // ---- Rounds.

    // Posted writes take so little time that a cut by the clock would hardly ever meet one.
    void await_operation(u64 number) const
    {
        while (operations_begun_ <= number && !testing::Test::HasFailure())
            sleep_ns(10 * NS_PER_US);
    }

    void play_round()
    {
        drive_group &group = groups_[below(groups_.size())];
        std::optional<unsigned> doomed_unit;
        if (group.volumes.size() > 1 && one_in(3)) {
            doomed_unit = group.volumes.back().volume.unit;
            group.volumes.pop_back();
        }

        // The group that is hurt gets half of the load.
        std::vector<volume_ledger *> volumes;
        for (drive_group &each : groups_) {
            for (volume_ledger &ledger : each.volumes)
                volumes.insert(volumes.end(), &each == &group ? groups_.size() : 1, &ledger);
        }

        const u64 usual_length_ns = plan_.operations * 500 * NS_PER_US;
        const u64 mishap_ns = below(usual_length_ns);
        const bool cuts = plan_.power_cuts && one_in(has_module_ ? 2 : 3);
        const u64 cut_ns = mishap_ns + below(usual_length_ns << below(4));
        const u64 last_operation = operations_begun_ + plan_.threads * plan_.operations;
        const u64 cut_operation = last_operation - 1 - below(plan_.threads * plan_.operations);
        const bool cuts_into_posting = has_module_ && !one_in(3);
        const bool settings_change = uses_cache_ && one_in(4);
        const bool all_posted = !settings_change && every_write_is_posted();
        const bool was_cut = rig_.run_until_power_cut([&] {
            std::atomic<bool> mishap_over{false};
            std::vector<thread> threads;
            for (unsigned i = 0; i < plan_.threads; i++)
                threads.emplace_back("load", [&, seed = dice_()] { work(volumes, seed, mishap_over); });
            if (has_module_ && plan_.mode == scheduler_mode::simulated)
                threads.emplace_back("watcher", [&] { watch_module(volumes, last_operation); });
            if (settings_change)
                threads.emplace_back("settings", [&, settings = some_settings(), pause_ns = below(usual_length_ns)] {
                    sleep_ns(pause_ns);
                    change_settings(settings, pause_ns / 3);
                });
            if (cuts)
                threads.emplace_back("power cut", [&] {
                    cuts_into_posting ? await_operation(cut_operation) : sleep_ns(cut_ns);
                    tell("cutting the power");
                    rig_.cut_power();
                });

            sleep_ns(mishap_ns);
            try {
                mishap(group, doomed_unit);
            } catch (const host::management_error &problem) {
                ADD_FAILURE() << problem.what();
            }
            mishap_over = true;
        });
        if (was_cut)
            recover_from_power_cut(all_posted);
    }

    void recover_from_power_cut(bool all_posted)
    {
        std::set<unsigned> known_units;
        for (drive_group &group : groups_) {
            for (volume_ledger &ledger : group.volumes) {
                known_units.insert(ledger.volume.unit);
                ledger.note_power_cut(
                    {drive_caches_on_, all_posted, has_module_ && (group.needs_rebuild || !group.bad_blocks.empty())});
                if (group.needs_rebuild)
                    ledger.note_member_lost();
                for (const u64 block : group.bad_blocks)
                    ledger.note_block_lost(block);
            }

            // Not a new disk: where it never saw the old one go, the controller rightly takes that for a mistake.
            if (group.pulled && one_in(3))
                plug(group, false);
        }
        rig_.restart();
        note_cache_drained();

        // One that was being created or deleted may be there or not.
        for (const host::volume_info &volume : host::list_volumes()) {
            if (!known_units.contains(volume.unit))
                host::delete_volume(volume.unit);
        }
        for (drive_group &group : groups_)
            read_all(group);
    }

    void between_rounds()
    {
        EXPECT_TRUE(cache_is_consistent(rig_));
        if (one_in(6)) {
            tell("reloading");
            rig_.reload();
            note_cache_drained();
        }
        if (plan_.mode == scheduler_mode::simulated && one_in(4))
            sleep_ns(below(10 * NS_PER_SECOND));

        for (drive_group &group : groups_) {
            for (volume_ledger &ledger : group.volumes) {
                if (!group.needs_rebuild)
                    ledger.forget_mended_rows([this](unsigned drive) { return disks_[drive]; });
            }
        }
    }

    const run_plan plan_;
    std::mt19937_64 dice_;
    const bool drive_caches_on_ = one_in(2);
    const bool has_module_;
    const bool uses_cache_;
    const u64 blocks_per_member_ = has_module_ ? 3072 : 1024;  // of one volume
    rig rig_;
    std::vector<machine::disk *> disks_;  // by bay, also while pulled
    std::deque<drive_group> groups_;
    u32 volumes_made_ = 0;
    std::atomic<u64> operations_begun_{0};
};

void run_seeds(const run_plan &plan, const std::vector<u64> &seeds)
{
    for (const u64 seed : seeds) {
        long_run(plan, seed).run();
        if (testing::Test::HasFailure())
            return;
    }
}

// In shares, so that a test runner can spread the seeds over its processors.
constexpr unsigned SHARES = 8;
using LongRun = testing::TestWithParam<unsigned>;

TEST_P(LongRun, SimulatedWithPowerCuts)
{
    std::vector<u64> share = seeds(4 * SHARES);
    std::erase_if(share, [](u64 seed) { return seed % SHARES != GetParam(); });
    run_seeds({scheduler_mode::simulated, 10, 6, 12, true}, share);
}

INSTANTIATE_TEST_SUITE_P(Shares, LongRun, testing::Range(0u, SHARES));

TEST(RealThreads, LongRun)
{
    run_seeds({scheduler_mode::real, 24, 12, 40, false}, seeds(1));
}

TEST(RealThreads, LongRunWithACacheModule)
{
    run_seeds({scheduler_mode::real, 12, 12, 40, false}, {3 * seeds(1)[0]});
}

}  // namespace
}  // namespace tarvo::test
