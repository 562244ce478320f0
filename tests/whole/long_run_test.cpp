// Everything at once, on each of the boards: volumes of every level under reads, writes and flushes from many threads,
// while disks are pulled and put back, sectors go bad, volumes come, go and are moved into other layouts, errands are
// run (errands.h), the module is reloaded and the power is cut. No mishap goes beyond what its volumes tolerate, so no
// command may fail and no byte be wrong.
//
// Most seeds have the cache on and change its settings meanwhile. Half have a cache module: one that is smaller than
// their volumes, or one that can lend the memory that a move needs.
#include <cstring>
#include <list>
#include <numeric>

#include "firmware/protocol/cache_areas.h"
#include "firmware/records/volumes/ris.h"
#include "host/boxes.h"
#include "platform/log.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/carriers.h"
#include "tests/support/drive_queries.h"
#include "tests/support/health_queries.h"
#include "tests/support/moving_volume.h"
#include "tests/support/parity_scan.h"
#include "tests/support/stored_record.h"
#include "tests/support/window_calls.h"
#include "tests/whole/errands.h"

namespace tarvo::test {
namespace {

using host::raid_level;
using machine::board;

constexpr size_t MOST_VOLUMES = 10;
constexpr u64 VOLUMES_PER_DISK = 3;
constexpr u64 BUSY_STRIPS = 6;        // at the start of a volume, where half of the commands begin
constexpr u64 BUSY_BLOCKS = 16;       // of each, so that they meet in the parity too
constexpr u64 LONGEST_COMMAND = 256;  // in blocks, that every board takes
constexpr u64 LEEWAY_BLOCKS = 256;    // beside each volume, so that a move can go either way

struct run_plan {
    scheduler_mode mode;
    unsigned rounds;
    unsigned threads;
    unsigned operations;  // of each thread in a round, at least
    bool power_cuts;
};

struct shape {
    raid_level level;
    unsigned drives;
    unsigned data_drives;
};

constexpr shape SHAPES[] = {
    {raid_level::raid0, 1, 1},        {raid_level::raid0, 2, 2}, {raid_level::raid1, 2, 1}, {raid_level::raid1, 4, 2},
    {raid_level::raid1_triple, 3, 1}, {raid_level::raid5, 3, 2}, {raid_level::raid5, 4, 3}, {raid_level::raid5, 5, 4},
};

// Drives that hold volumes together. Only one of them at a time is ever hurt.
struct drive_group {
    std::vector<unsigned> drives;
    bool tolerant;  // none of its volumes is ever of RAID 0
    std::list<volume_ledger> volumes;
    unsigned weak_drive = drives.front();
    std::vector<u64> bad_blocks;  // of the weak drive
    bool pulled = false;
    bool needs_rebuild = false;
    u64 plugged_ns = 0;  // when the weak drive last got a disk
    u64 rebuilt_ns = 0;  // when the last rebuild ended

    // The disk that the weak drive's present one has replaced.
    machine::disk *former_disk = nullptr;
    std::vector<u64> its_bad_blocks;

    bool is_whole() const { return !pulled && !needs_rebuild; }
};

class long_run {
public:
    long_run(const run_plan &plan, u64 seed)
        : plan_(plan), dice_(seed), has_module_(seed % 2 == 0), lends_memory_(seed % 4 == 0),
          uses_cache_(has_module_ || seed % 8 != 1), rig_(machine_for(seed)), loose_disk_(rig_.disk(bays_ - 1))
    {
        for (unsigned bay = 0; bay < bays_; bay++)
            disks_.push_back(&rig_.disk(bay));

        // With fast disks a line would be clean again, and a row whole, before anything could happen to it.
        for (machine::disk *disk : disks_)
            disk->answer_late(has_module_ || one_in(2) ? below(NS_PER_MS) : 0);
    }

    void run()
    {
        rig_.server().management().set_controller_slot(controller_identity().pci_slot);
        form_groups();
        if (one_in(2))
            scan_at_once();
        host::set_cache({.on = uses_cache_});
        if (drive_caches_on_)
            use_drive_caches();
        for (unsigned round = 0; round < plan_.rounds && !testing::Test::HasFailure(); round++) {
            play_round();
            between_rounds();
        }
        if (!testing::Test::HasFailure())
            take_stock();
    }

private:
    u64 below(u64 bound) { return dice_() % bound; }
    bool one_in(u64 odds) { return below(odds) == 0; }

    void tell(const std::string &what) const { printk("long run: %s\n", what.c_str()); }

    rig_options machine_for(u64 seed)
    {
        machine::server_options server{.kind = board_};
        server.firmware.sampling_control = POLL_EVERY_TICK;
        if (has_module_)
            server.cache_module = {.bytes = lends_memory_ ? LENDING_MODULE_BYTES : SMALL_MODULE.cache_module->bytes};
        return {.disks = bays_,
                .data_blocks = VOLUMES_PER_DISK * place_blocks_,
                .seed = seed,
                .mode = plan_.mode,
                .server = server};
    }

    // One disk stays without a volume, and in some seeds another is every volume's spare.
    void form_groups()
    {
        std::vector<unsigned> free(bays_ - 1 - spares_.size());
        std::iota(free.begin(), free.end(), 0);
        std::ranges::shuffle(free, dice_);

        while (!free.empty()) {
            const size_t usual = lends_memory_ ? 3 + below(3) : 1 + below(5);
            const size_t count = std::min(groups_.empty() ? 5 : usual, free.size());
            groups_.push_back({{free.end() - count, free.end()}, count > 1 && !one_in(4)});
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

    std::vector<volume_ledger *> all_volumes()
    {
        std::vector<volume_ledger *> all;
        for (drive_group &group : groups_)
            for (volume_ledger &ledger : group.volumes)
                all.push_back(&ledger);
        return all;
    }

    // ---- The load.

    // Chance seldom gives whole rows, and they take a road of their own.
    static void write_two_rows(volume_ledger &ledger, u64 anywhere)
    {
        const u64 row = (ledger.volume.members.size() - 1) * ledger.volume.strip_blocks;
        if (const u64 rows = ledger.volume.blocks / row; rows >= 2)
            ledger.write(anywhere % (rows - 1) * row, 2 * row);
    }

    // A stream is read ahead of, or fills the module, and meets the other threads' reads and writes on its way.
    static void stream(volume_ledger &ledger, u64 block, u64 step, bool writes)
    {
        for (u64 commands = 0; commands < 12 && block + step <= ledger.volume.blocks; commands++, block += step)
            writes ? ledger.write(block, step) : ledger.read(block, step);
    }

    static u64 any_start(const host::volume_info &volume, u64 room, std::mt19937_64 &dice)
    {
        if (dice() % 2)
            return dice() % room;
        return (dice() % BUSY_STRIPS * volume.strip_blocks + dice() % BUSY_BLOCKS) % room;
    }

    void work(const std::vector<volume_ledger *> &volumes, u64 seed, const std::atomic<bool> &mishap_over)
    {
        std::mt19937_64 dice(seed);
        for (unsigned done = 0; (done < plan_.operations || !mishap_over) && !testing::Test::HasFailure(); done++) {
            volume_ledger &ledger = *volumes[dice() % volumes.size()];
            const u64 count = 1 + dice() % (dice() % 8 ? 24 : 400);
            const u64 block = any_start(ledger.volume, ledger.volume.blocks - count + 1, dice);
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
            else if (choice == 9)
                ledger.write_to_media(block, std::min(count, LONGEST_COMMAND));
            else
                ledger.read(block, count);

            // A mishap may last seconds of the machine's time. Single commands would seldom meet in it.
            if (done >= plan_.operations && done % 8 == 0)
                msleep(160);
        }
    }

    void read_all(drive_group &group)
    {
        for (volume_ledger &ledger : group.volumes)
            ledger.read(0, ledger.volume.blocks);
    }

    // ---- Mishaps.

    struct mishap {
        const char *what;
        unsigned weight;
        bool (long_run::*can_happen)(const drive_group &) const;
        void (long_run::*happen)(drive_group &);
        bool takes_cache_memory = false;  // so that writes go past it meanwhile
    };

    static constexpr auto mishaps()
    {
        return std::to_array<mishap>({
            {"nothing", 1, &long_run::always, &long_run::do_nothing},
            {"a volume is created", 4, &long_run::has_room, &long_run::create_volume},
            {"a volume is deleted", 4, &long_run::has_volume_to_spare, &long_run::delete_volume},
            {"a volume is moved", 8, &long_run::may_move, &long_run::move_volume, true},
            {"a disk stumbles", 4, &long_run::always, &long_run::stumble},
            {"sectors go bad", 4, &long_run::may_be_hurt, &long_run::damage},
            {"a disk is pulled", 8, &long_run::may_be_hurt, &long_run::pull_and_wait},
            {"a disk is exchanged", 8, &long_run::may_be_hurt, &long_run::exchange},
            {"a disk is plugged", 16, &long_run::is_pulled, &long_run::plug_one},
            {"a rebuild ends", 16, &long_run::is_rebuilding, &long_run::heal},
        });
    }

    const mishap &any_mishap(const drive_group &group)
    {
        static constexpr auto ALL = mishaps();
        const auto weight = [&](const mishap &it) { return (this->*it.can_happen)(group) ? it.weight : 0; };
        unsigned sum = 0;
        for (const mishap &it : ALL)
            sum += weight(it);
        u64 left = below(sum);
        for (const mishap &it : ALL) {
            if (left < weight(it))
                return it;
            left -= weight(it);
        }
        return ALL[0];
    }

    bool always(const drive_group &) const { return true; }
    bool is_pulled(const drive_group &group) const { return group.pulled; }
    bool is_rebuilding(const drive_group &group) const { return !group.pulled && group.needs_rebuild; }
    bool has_volume_to_spare(const drive_group &group) const
    {
        return group.volumes.size() > 1 && !group.volumes.back().is_being_moved();
    }
    // RAID 0 has no second copy for a bad sector that nobody has written since.
    bool takes_new_layouts(const drive_group &group) const
    {
        return group.is_whole() && (group.tolerant || !has_unreadable_sector(group));
    }
    bool has_room(const drive_group &group) const
    {
        const size_t volumes =
            std::accumulate(groups_.begin(), groups_.end(), size_t{0},
                            [](size_t sum, const drive_group &it) { return sum + it.volumes.size(); });
        return takes_new_layouts(group) && group.volumes.size() < VOLUMES_PER_DISK && volumes < MOST_VOLUMES;
    }
    bool may_move(const drive_group &group) const { return lends_memory_ && takes_new_layouts(group); }

    // A power cut may have spoiled a sector of the parity beside what was being written. Nothing protects that row
    // before it has been scanned, so no other disk may be lost.
    bool may_be_hurt(const drive_group &group) const
    {
        return group.is_whole() && std::ranges::all_of(group.volumes, &volume_ledger::is_redundant) &&
               std::ranges::none_of(group.drives, [&](unsigned drive) {
                   return drive != group.weak_drive && has_unreadable_sector(drive);
               });
    }

    void do_nothing(drive_group &) {}

    struct layout {
        raid_level level;
        std::vector<unsigned> drives;
        u64 most_blocks;
    };

    layout any_layout(const drive_group &group)
    {
        for (;;) {
            const shape &it = SHAPES[below(count_of(SHAPES))];
            if (it.drives > group.drives.size() || (group.tolerant && it.level == raid_level::raid0))
                continue;
            std::vector<unsigned> drives = group.drives;
            std::ranges::shuffle(drives, dice_);
            drives.resize(it.drives);
            return {it.level, drives, blocks_per_member_ * it.data_drives};
        }
    }

    u32 any_strip() { return 4u << below(8); }

    // Half of them end somewhere in a row.
    u64 any_size(u64 most_blocks) { return most_blocks - below(2) * below(200); }

    u64 offset_in(u64 place) { return place * place_blocks_ + below(3) * LEEWAY_BLOCKS / 2; }
    u64 place_of(const volume_ledger &ledger) const { return ledger.volume.offset / place_blocks_; }

    void create_volume(drive_group &group)
    {
        u64 place = 0;
        while (std::ranges::count(group.volumes, place, [this](const volume_ledger &it) { return place_of(it); }))
            place++;

        // A volume that may be moved needs room to grow, and has to fit on fewer drives.
        const layout made = any_layout(group);
        const unsigned unit =
            host::create_volume({.level = made.level,
                                 .drives = made.drives,
                                 .strip_blocks = any_strip(),
                                 .blocks = any_size(made.most_blocks >> (lends_memory_ ? below(3) : 0)),
                                 .spares = made.level == raid_level::raid0 ? std::vector<unsigned>{} : spares_,
                                 .offset = offset_in(place)});
        tell("created U" + std::to_string(unit) + " of RAID " + level_name(made.level));
        group.volumes.emplace_back(*host::find_volume(unit), ++volumes_made_);
    }

    // play_round() has taken it from the group, so that nobody uses it any more.
    void delete_volume(drive_group &) { host::delete_volume(doomed_.front().volume.unit); }

    // Many a move stays where it is, so that it writes over what it reads.
    void move_volume(drive_group &group)
    {
        volume_ledger &ledger = *std::next(group.volumes.begin(), below(group.volumes.size()));
        const host::volume_info &now = ledger.volume;
        const bool is_striped = now.blocks > now.blocks_per_drive;
        const layout next = is_striped && one_in(2) ? layout{now.level, now.members, now.blocks} : any_layout(group);
        if (ledger.is_being_moved() || next.most_blocks < now.blocks)
            return;
        try {
            host::change_volume(now.unit,
                                {.level = next.level,
                                 .drives = next.drives,
                                 .strip_blocks = any_strip(),
                                 .offset = one_in(3) ? offset_in(place_of(ledger)) : now.offset,
                                 .blocks = one_in(2) ? std::max(any_size(next.most_blocks), now.blocks) : now.blocks});
            tell("moving U" + std::to_string(now.unit) + " to RAID " + level_name(next.level));
        } catch (const host::configuration_refused &) {
            EXPECT_TRUE(rig_.logged("can't be transformed"));
        }
    }

    // Another drive may become the weak one once the last is whole again.
    void choose_weak_drive(drive_group &group)
    {
        std::erase_if(group.bad_blocks, [&](u64 block) { return !disks_[group.weak_drive]->is_damaged(block); });
        if (group.is_whole() && group.bad_blocks.empty())
            group.weak_drive = group.drives[below(group.drives.size())];
    }

    // One command of a disk fails. The host must not notice, not even where no other disk has the data.
    void stumble(drive_group &group)
    {
        using machine::fault;
        constexpr fault::kind_type KINDS[] = {fault::none, fault::abort, fault::link_error, fault::overflow,
                                              fault::lost};
        machine::disk &disk = *disks_[group.drives[below(group.drives.size())]];
        const auto countdown = std::make_shared<std::atomic<int>>(below(40));
        disk.on_command([&disk, countdown, kind = KINDS[below(count_of(KINDS))]](const machine::ata_command &command) {
            if (!(command.is_read() || command.is_write()) || (*countdown)-- != 0)
                return fault{};
            if (kind == fault::none)
                disk.go_silent(machine::sata_device::silence::until_reset);
            return fault{kind};
        });
    }

    void damage(drive_group &group)
    {
        for (u64 count = 1 + below(3); count > 0; count--) {
            const host::volume_info &volume = std::next(group.volumes.begin(), below(group.volumes.size()))->volume;
            const u64 block = volume.offset + below(volume.blocks_per_drive);
            tell("damaging block " + std::to_string(block) + " of D" + std::to_string(group.weak_drive));
            group.bad_blocks.push_back(block);
            for (volume_ledger &ledger : group.volumes)
                ledger.note_block_lost(group.weak_drive, block);
            disks_[group.weak_drive]->damage(block);
        }
    }

    void pull(drive_group &group)
    {
        tell("pulling D" + std::to_string(group.weak_drive));
        for (volume_ledger &ledger : group.volumes)
            ledger.note_member_lost(group.weak_drive);
        group.pulled = group.needs_rebuild = true;
        group.former_disk = nullptr;
        rig_.pull(group.weak_drive);
    }

    void pull_and_wait(drive_group &group)
    {
        pull(group);
        ASSERT_TRUE(eventually([&] { return !host::identify_drive(group.weak_drive); }));
    }

    void plug(drive_group &group, bool new_disk)
    {
        tell((new_disk ? "a new disk as D" : "putting back D") + std::to_string(group.weak_drive));
        group.former_disk = new_disk ? std::exchange(disks_[group.weak_drive], &rig_.new_disk()) : nullptr;
        if (new_disk)
            group.its_bad_blocks = std::exchange(group.bad_blocks, {});
        group.pulled = false;
        group.plugged_ns = clock_ns();

        // A late disk is rebuilt slowly, so that the host writes meanwhile.
        disks_[group.weak_drive]->answer_late(below(20 * NS_PER_MS));
        rig_.plug(group.weak_drive, *disks_[group.weak_drive]);
    }

    void plug_one(drive_group &group) { plug(group, one_in(2)); }

    // What was meant for the old disk may still be under way.
    void exchange(drive_group &group)
    {
        // A disk that loses its power in the very millisecond of its reset isn't missed, nor is what it had in its
        // cache.
        const bool back_at_once = !(drive_caches_on_ && disks_are_reset_) && one_in(2);
        back_at_once ? pull(group) : pull_and_wait(group);
        sleep_ns(below(NS_PER_SECOND >> below(12)));
        plug(group, !back_at_once && one_in(2));
    }

    bool is_served(const drive_group &group, bool may_be_moving) const
    {
        return host::identify_drive(group.weak_drive) &&
               std::ranges::all_of(group.volumes, [=](const volume_ledger &it) {
                   const host::volume_info now = host::find_volume(it.volume.unit).value();
                   const bool moving = now.state == VOL_NEEDS_EXPAND || now.state == VOL_EXPANDING;
                   return (now.state == VOL_OK && now.active_spares.empty()) || (may_be_moving && moving);
               });
    }

    // Also waits for volumes that are being moved.
    void heal(drive_group &group)
    {
        if (group.pulled)
            plug_one(group);
        ASSERT_TRUE(eventually([&] { return is_served(group, false); }, 600)) << "no rebuild of D" << group.weak_drive;
        group.needs_rebuild = false;
        group.rebuilt_ns = clock_ns();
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

    // The command rightly fails when a disk leaves that is flushing its own cache.
    static void drain_cache()
    try {
        host::flush_cache(true);
    } catch (const host::management_error &) {
        host::flush_cache(true);
    }

    void change_settings(const host::cache_request &settings, u64 off_ns)
    try {
        tell("switching the cache off and on");
        off_ns % 2 ? drain_cache() : host::set_cache({.on = false});
        sleep_ns(off_ns);
        host::set_cache(settings);
    } catch (const host::management_error &problem) {
        ADD_FAILURE() << problem.what();
    }

    // Two of the cache's settings let some writes go past it.
    bool every_write_is_posted() const
    {
        constexpr cache_cfg_bits SOME_GO_THROUGH = CACHE_CFG_NEVER_WAIT_FOR_LINES | CACHE_CFG_POST_ONLY_STREAMS;
        const cache_status_reply cache = host::sense_cache();
        return has_module_ && host::is_on(cache) && cache.extended_cache_disabled_unit_map == 0 &&
               !(cache.settings.cache_cfg_flags & SOME_GO_THROUGH.bits);
    }

    // While the cache is emptied, writes go through.
    unsigned times_drained() const { return times_logged(rig_, "cease_cache_activity"); }

    // The power can go only a few times in a run, but it could at any moment: the first block that a line's
    // stored map newly calls dirty must be there already. Simulated runs only, where nothing moves while this looks.
    // The maps of a large module take so long to compare that it is looked at less often.
    void watch_module(const std::vector<volume_ledger *> &volumes, u64 last_operation)
    {
        constexpr u64 LINE = host::CACHE_LINE_BLOCKS;
        const std::span<u8> memory = rig_.server().module()->memory();
        const std::span entries(reinterpret_cast<const status_entry *>(&memory[sizeof(cache_configuration_area)]),
                                memory.size() / BLOCK_BYTES / LINE);
        std::vector<status_entry> seen(entries.begin(), entries.end());
        const u64 pause_ns = (lends_memory_ ? 100 : 20) * NS_PER_US;

        for (; operations_begun_ < last_operation && !testing::Test::HasFailure(); sleep_ns(pause_ns)) {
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

    // It has emptied the cache, and told all disks of those that are new.
    void note_start()
    {
        std::ranges::for_each(all_volumes(), &volume_ledger::note_cache_drained);
        for (drive_group &group : groups_)
            group.former_disk = nullptr;
    }

    // ---- Rounds.

    // Posted writes take so little time that a cut by the clock would hardly ever meet one.
    void await_operation(u64 number) const
    {
        while (operations_begun_ <= number && !testing::Test::HasFailure())
            sleep_ns(10 * NS_PER_US);
    }

    // A cut at any moment would rarely meet the steps of a move, which may take seconds to begin, or never do.
    void await_checkpoints(u64 count)
    {
        constexpr u64 LIMIT_NS = 10 * NS_PER_SECOND;
        const std::span<u8> memory = rig_.server().module()->memory();
        const std::span progress = reinterpret_cast<cache_configuration_area *>(memory.data())->expansion_progress[1];
        const u64 deadline = clock_ns() + LIMIT_NS;
        for (u64 pause_ns = NS_PER_MS; count > 0 && clock_ns() < deadline; count--, pause_ns = 10 * NS_PER_US) {
            const bytes seen(progress.begin(), progress.end());
            while (std::ranges::equal(seen, progress) && clock_ns() < deadline)
                sleep_ns(pause_ns);
        }
    }

    void play_round()
    {
        drive_group &group = groups_[below(groups_.size())];
        drive_group &other = groups_[below(groups_.size())];
        choose_weak_drive(group);
        choose_weak_drive(other);
        const mishap &coming = any_mishap(group);
        if (coming.happen == &long_run::delete_volume)
            doomed_.splice(doomed_.end(), group.volumes, std::prev(group.volumes.end()));
        std::vector<const errand *> errands(below(3));
        std::ranges::generate(errands, [&] { return &any_errand(dice_); });
        disks_are_reset_ = std::ranges::any_of(errands, &errand::resets_disks);

        // The group that is hurt gets half of the load, and then one of its volumes half of all.
        std::vector<volume_ledger *> volumes = all_volumes();
        errand_scene scene{rig_, volumes, bays_ - 1, loose_disk_, std::mt19937_64(dice_())};
        for (volume_ledger &ledger : group.volumes)
            volumes.insert(volumes.end(), groups_.size() - 1, &ledger);
        volumes.insert(volumes.end(), volumes.size(), &*std::next(group.volumes.begin(), below(group.volumes.size())));

        const u64 usual_length_ns = plan_.operations * 500 * NS_PER_US;
        const u64 mishap_ns = below(usual_length_ns);
        const bool cuts = plan_.power_cuts && one_in(has_module_ ? 2 : 3);
        const u64 cut_ns = mishap_ns + below(usual_length_ns << below(errands.empty() ? 4 : 10));
        const u64 last_operation = operations_begun_ + plan_.threads * plan_.operations;
        const u64 cut_operation = last_operation - 1 - below(plan_.threads * plan_.operations);
        const bool cuts_into_posting = has_module_ && !one_in(3);
        const bool moves =
            coming.happen == &long_run::move_volume || std::ranges::any_of(volumes, &volume_ledger::is_being_moved);
        const u64 cut_checkpoint = moves && !one_in(3) ? 1 + below(16) : 0;
        const bool settings_change = uses_cache_ && one_in(4);
        const bool stumbles_too = one_in(2);
        const bool loses_disk_too = &other != &group && may_be_hurt(other) && one_in(3);
        const bool memory_is_free = !coming.takes_cache_memory &&
                                    std::ranges::none_of(errands, &errand::takes_cache_memory) &&
                                    std::ranges::none_of(volumes, &volume_ledger::is_being_moved);
        const bool all_posted = !settings_change && memory_is_free && every_write_is_posted();
        const unsigned drains_before = times_drained();
        const bool was_cut = rig_.run_until_power_cut([&] {
            std::atomic<bool> all_over{false};
            std::vector<thread> threads;
            for (unsigned i = 0; i < plan_.threads; i++)
                threads.emplace_back("load", [&, seed = dice_()] { work(volumes, seed, all_over); });
            if (has_module_ && memory_is_free && plan_.mode == scheduler_mode::simulated)
                threads.emplace_back("watcher", [&] { watch_module(volumes, last_operation); });
            if (settings_change)
                threads.emplace_back("settings", [&, settings = some_settings(), pause_ns = below(usual_length_ns)] {
                    sleep_ns(pause_ns);
                    change_settings(settings, pause_ns / 3);
                });
            if (cuts)
                threads.emplace_back("power cut", [&, step_ns = below(2 * NS_PER_MS)] {
                    if (cut_checkpoint != 0) {
                        await_checkpoints(cut_checkpoint);
                        sleep_ns(step_ns);
                    } else {
                        cuts_into_posting ? await_operation(cut_operation) : sleep_ns(cut_ns);
                    }
                    tell("cutting the power");
                    rig_.cut_power();
                });

            thread others("errands", [&] {
                for (const errand *it : errands)
                    carry_out(it->what, [&] { it->run(scene); });
            });
            sleep_ns(mishap_ns);
            if (stumbles_too)
                stumble(group);
            if (loses_disk_too)
                pull(other);
            carry_out(coming.what, [&] { (this->*coming.happen)(group); });
            others.join();
            all_over = true;
        });
        doomed_.clear();
        if (was_cut)
            recover_from_power_cut(all_posted && times_drained() == drains_before);
    }

    void carry_out(const char *what, const std::function<void()> &deed) const
    try {
        tell(what);
        deed();
    } catch (const host::management_error &problem) {
        ADD_FAILURE() << what << ": " << problem.what();
    }

    void recover_from_power_cut(bool all_posted)
    {
        const u64 cut_ns = clock_ns();
        std::set<unsigned> known_units;
        std::set<const drive_group *> spoiled;  // the surface scan may soon have made their sectors readable
        for (drive_group &group : groups_) {
            for (volume_ledger &ledger : group.volumes) {
                known_units.insert(ledger.volume.unit);
                ledger.note_power_cut(
                    {drive_caches_on_, all_posted, has_module_ && (group.needs_rebuild || !group.bad_blocks.empty())});
            }

            // The old disk comes back, and not a new one: if no other has been told that the old one has gone, the
            // controller rightly takes a new one for a mistake. A reset holds all disks back for some seconds.
            const u64 save_ns = (disks_are_reset_ ? 10 : 1) * NS_PER_SECOND;
            if (group.pulled && one_in(3))
                plug(group, false);
            if (group.former_disk && cut_ns - group.plugged_ns < save_ns) {
                rig_.pull(group.weak_drive);
                disks_[group.weak_drive] = group.former_disk;
                group.bad_blocks = group.its_bad_blocks;
                plug(group, false);
            }
            if (has_unreadable_sector(group))
                spoiled.insert(&group);
        }
        rig_.restart();
        note_start();

        // A volume that was being created or deleted may be there or not.
        for (const host::volume_info &volume : host::list_volumes()) {
            if (!known_units.contains(volume.unit))
                host::delete_volume(volume.unit);
        }

        // A rebuild whose end the disks have not been told of goes on.
        for (drive_group &group : groups_)
            if (group.is_whole() && cut_ns - group.rebuilt_ns < NS_PER_SECOND)
                group.needs_rebuild = !is_served(group, true);
        look_at_volumes();
        for (drive_group &group : groups_) {
            for (volume_ledger &ledger : group.volumes) {
                if (group.needs_rebuild)
                    ledger.note_member_lost(group.weak_drive);
                for (const u64 block : group.bad_blocks)
                    ledger.note_block_lost(group.weak_drive, block);
                if (spoiled.contains(&group))
                    ledger.write_cut_blocks_again();
            }
            read_all(group);
        }
    }

    bool has_unreadable_sector(unsigned drive) const
    {
        return disks_[drive]->is_damaged(0, disks_[drive]->blocks() - RESERVED_BLOCKS);
    }

    bool has_unreadable_sector(const drive_group &group) const
    {
        return std::ranges::any_of(group.drives, [this](unsigned drive) { return has_unreadable_sector(drive); });
    }

    // A group whose disks are all there must have all its volumes, whatever has happened to the others.
    void look_at_volumes()
    {
        for (drive_group &group : groups_) {
            EXPECT_TRUE(!group.is_whole() || is_served(group, true)) << "the volumes on D" << group.weak_drive;
            for (volume_ledger &ledger : group.volumes)
                ledger.describe(host::find_volume(ledger.volume.unit).value());
        }
    }

    void between_rounds()
    {
        look_at_volumes();
        EXPECT_TRUE(cache_is_consistent(rig_));
        if (one_in(6)) {
            tell("reloading");
            rig_.reload();
            note_start();
        }
        if (plan_.mode == scheduler_mode::simulated && one_in(4))
            sleep_ns(below(10 * NS_PER_SECOND));

        const bool is_drained = !has_module_ || one_in(4);
        if (has_module_ && is_drained)
            host::flush_cache();
        for (drive_group &group : groups_) {
            for (volume_ledger &ledger : group.volumes) {
                const auto disk_of = [this](unsigned drive) { return disks_[drive]; };
                if (group.is_whole())
                    ledger.forget_mended_rows(disk_of);
                if (group.is_whole() && group.bad_blocks.empty() && is_drained)
                    ledger.expect_redundancy(disk_of);
            }
        }
    }

    // The last reads come from the disks. What the rebuilds wrote shows only when another member is gone.
    void take_stock()
    {
        host::flush_cache(true);
        for (drive_group &group : groups_)
            heal(group);
        look_at_volumes();
        check_bays();
        for (drive_group &group : groups_) {
            if (testing::Test::HasFailure())
                return;
            read_all(group);
            choose_weak_drive(group);
            if (may_be_hurt(group)) {
                pull(group);
                read_all(group);
            }
        }
    }

    void check_bays()
    {
        if (board_ == board::lone_ahci6)
            return;
        host::locate_drive(0, 0);
        std::map<unsigned, int> expected;
        for (const volume_ledger *ledger : all_volumes())
            for (const unsigned member : ledger->volume.members)
                expected[member] |=
                    ONLINE | (board_ == board::eight_port && !ledger->is_redundant() ? DO_NOT_REMOVE : DARK);

        // A disk that has yet to stumble may keep the background task until it is reset.
        for (const auto &[bay, leds] : expected)
            EXPECT_TRUE(bays_come_to_show(rig_, {leds}, bay, 60)) << "D" << bay;
    }

    const run_plan plan_;
    std::mt19937_64 dice_;
    const bool drive_caches_on_ = one_in(2);
    bool disks_are_reset_ = false;
    const bool has_module_;
    const bool lends_memory_;
    const bool uses_cache_;
    const board board_ = one_in(2)                  ? board::split_6_4
                         : has_module_ || one_in(2) ? board::eight_port
                                                    : board::lone_ahci6;
    const unsigned bays_ = machine::bays_of(board_);
    const bool has_spare_ = !lends_memory_ && board_ != board::lone_ahci6 && one_in(2);
    const std::vector<unsigned> spares_ = std::vector<unsigned>(has_spare_, bays_ - 2);
    const u64 blocks_per_member_ = has_module_ ? 3072 : 1024;  // of one volume
    const u64 place_blocks_ = blocks_per_member_ + LEEWAY_BLOCKS;
    rig rig_;
    machine::disk &loose_disk_;           // in the last bay
    std::vector<machine::disk *> disks_;  // by bay, also while pulled
    std::deque<drive_group> groups_;
    std::list<volume_ledger> doomed_;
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

constexpr unsigned SHARES = 8;
using LongRun = testing::TestWithParam<unsigned>;

TEST_P(LongRun, SimulatedWithPowerCuts)
{
    run_seeds({scheduler_mode::simulated, 10, 6, 12, true}, share_of_seeds(4, GetParam(), SHARES));
}

INSTANTIATE_TEST_SUITE_P(Shares, LongRun, testing::Range(0u, SHARES));

TEST(RealThreads, LongRun)
{
    run_seeds({scheduler_mode::real, 24, 12, 40, false}, seeds(1));
}

TEST(RealThreads, LongRunWithACacheModule)
{
    run_seeds({scheduler_mode::real, 12, 12, 40, false}, {2 * seeds(1)[0]});
}

}  // namespace
}  // namespace tarvo::test
