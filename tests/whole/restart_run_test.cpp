// Start after start with members absent, stale and in other bays, beside blank disks, on other boards and with other
// NVRAMs. A volume gives its last acknowledged data or an error, and is served when all its newest members are there.
// A deleted one stays away.
#include <random>

#include "firmware/base/bit_set.h"
#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"
#include "tests/whole/disk_sets.h"

namespace tarvo::test {
namespace {

using host::raid_level;

constexpr unsigned DISKS = 10;
constexpr unsigned STARTS = 24;
constexpr u64 BLOCKS = 192;
constexpr size_t MOST_VOLUMES = 4;

// Posted writes are in the module, so the disks always come back to its server. They may visit another, where the power
// goes before anything is written.
const machine_choice WITH_MODULE{.cache_module = SMALL_MODULE.cache_module};

// A record has the last 14 sets of drives that have served a volume, and a start with a rebuild adds two.
constexpr unsigned STARTS_IN_RECORD = 7;

struct modelled_volume {
    bytes identifier;
    unsigned data_drives;
    bytes data;          // as last acknowledged
    disk_set newest;     // its members when it last ran
    disk_set witnesses;  // those that have been there at every start that may have run it since
    disk_set ever;
    disk_set heard[DISKS]{};           // who served it by the record that each disk got last
    disk_set heard_if_saved[DISKS]{};  // the same, if a save that was cut since has reached it
    unsigned heard_at[DISKS]{};        // at which start each disk got that record
    disk_set displaced = 0;            // by a cut save, so that a blank disk may get their places
    bool given_away = false;   // a newest member has lost its place to another disk, or its data to another volume
    bool went_down = false;    // under way, so the host has to take it back
    bool looks_older = false;  // than it is: a member was away, and the save on its return was cut
};

class restart_run {
public:
    explicit restart_run(u64 seed, bool saves_are_cut = false)
        : dice_(seed), disks_(seed), has_module_(seed % 3 == 0), saves_are_cut_(saves_are_cut)
    {}

    void run()
    {
        create_arrays();
        for (unsigned start = 0; start < STARTS && !testing::Test::HasFailure(); start++) {
            start_somewhere();
            SCOPED_TRACE(story_);
            check_volumes();
            if (a_change_was_cut_)
                return;
            for (u64 deeds = pick(4); deeds > 0 && !refused() && !testing::Test::HasFailure(); deeds--)
                do_something();
            if (saves_are_cut_ && !refused())
                pick(8) ? cut_the_loss_of_a_disk() : cut_a_configuration_change();
            else if (pick(2))
                disks_->cut_power();
        }
    }

    unsigned served = 0;

private:
    u64 pick(u64 count) { return dice_() % count; }

    // ---- The volumes.

    void create(raid_level level, const std::vector<unsigned> &drives, const std::vector<unsigned> &spares, u64 offset)
    {
        const unsigned copies = level == raid_level::raid1 ? 2 : level == raid_level::raid1_triple ? 3 : 1;
        const unsigned unit = host::create_volume({.level = level,
                                                   .drives = drives,
                                                   .strip_blocks = 16,
                                                   .blocks = BLOCKS,
                                                   .spares = spares,
                                                   .offset = offset});
        volumes_.push_back({identifier_of(unit), unsigned(drives.size() / copies - (level == raid_level::raid5))});
        story_ += " +" + std::to_string(volumes_.size() - 1) + ":raid" + host::level_name(level) + "/";
        for (unsigned drive : drives)
            story_ += bays_[drive];
        write(volumes_.back(), unit);
    }

    raid_level any_level_for(size_t drives)
    {
        for (;;) {
            const raid_level level{int(pick(4))};
            if (level == raid_level::raid0 || (level == raid_level::raid1   ? drives % 2 == 0
                                               : level == raid_level::raid5 ? drives >= 3
                                                                            : drives == 3))
                return level;
        }
    }

    void create_array(unsigned first, unsigned count, const std::vector<unsigned> &spares)
    {
        std::vector<unsigned> drives(count);
        std::iota(drives.begin(), drives.end(), first);
        for (u64 number = 0, volumes = 1 + (pick(3) == 0); number < volumes; number++) {
            const raid_level level = any_level_for(count);
            create(level, drives, level == raid_level::raid0 ? std::vector<unsigned>{} : spares, number * 256);
        }
        note_save();
    }

    // With a module each array has a configuration of its own, in which its volumes have the same numbers.
    void create_arrays()
    {
        const unsigned first = 2 + pick(3), second = 1 + pick(5 - first);
        const std::vector<unsigned> spares(pick(2), 5);
        bays_ =
            has_module_ ? std::string("abcd").substr(0, first) + std::string(5 - first, '.') + "f...." : "abcdef....";
        disks_.start(bays_, has_module_ ? WITH_MODULE : machine_choice{});
        create_array(0, first, spares);
        if (has_module_) {
            host::set_cache(HOLDING_DIRTY_LINES);
            bays_ = std::string(first, '.') + std::string("abcde").substr(first) + ".....";
            disks_.start(bays_, WITH_MODULE);
        }
        create_array(first, second, has_module_ ? std::vector<unsigned>{} : spares);
        if (has_module_)
            host::set_cache(HOLDING_DIRTY_LINES);
    }

    // Beside a volume that is served, on its drives.
    void create_another(const host::volume_info &info)
    {
        if (volumes_.size() == MOST_VOLUMES || !info.failed_drives.empty() || !info.active_spares.empty())
            return;
        create(raid_level::raid0, info.members, {}, 256 * (volumes_.size() - 1));
    }

    std::optional<host::volume_info> find(const modelled_volume &volume) { return find_volume_by(volume.identifier); }

    disk_set disks_in(const std::vector<unsigned> &drives) { return test::disks_in(drives, bays_); }

    disk_set serving(const host::volume_info &info)
    {
        return (disks_in(info.members) | disks_in(info.active_spares)) & ~disks_in(info.failed_drives);
    }

    bool runs_on_its_members(const host::volume_info &info)
    {
        return info.state == VOL_OK && info.failed_drives.empty() && serving(info) == disks_in(info.members);
    }

    void note_members(modelled_volume &volume, const host::volume_info &info)
    {
        volume.witnesses = volume.newest = serving(info);
        volume.ever |= volume.newest | disks_in(info.spares);
        volume.displaced = 0;
        volume.given_away = volume.went_down = volume.looks_older = false;
    }

    void write(modelled_volume &volume, unsigned unit)
    {
        volume.data = random_blocks(BLOCKS, dice_());
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, volume.data)));
        note_members(volume, *host::find_volume(unit));
    }

    // Lets spares step in, rebuilds end and the disks hear of it, and notes who serves what then.
    void settle()
    {
        msleep(300);
        EXPECT_TRUE(eventually([] {
            return std::ranges::none_of(host::list_volumes(), [](const host::volume_info &info) {
                return info.state == VOL_NEEDS_REBUILD || info.state == VOL_REBUILDING;
            });
        }));
        msleep(300);

        disk_set joined = 0;
        for (modelled_volume &volume : volumes_)
            if (const auto info = find(volume); info && is_served(info->state)) {
                joined |= serving(*info) & ~volume.ever;
                note_members(volume, *info);
            }
        for (modelled_volume &volume : volumes_) {
            const auto info = find(volume);
            if (!info || !is_served(info->state))
                volume.given_away |= (volume.newest & joined) != 0;
            if (info && info->state == VOL_FAILED)
                volume.given_away |= (needed_by_others(volume) & serving(*info) & ~volume.newest) != 0;
        }

        if (!refused())
            note_save();
    }

    void note_save()
    {
        in_last_save_ = configured_disks();
        for (modelled_volume &volume : volumes_)
            for (unsigned disk : bits_in(in_last_save_)) {
                volume.heard[disk] = volume.newest;
                volume.heard_if_saved[disk] = 0;
                volume.heard_at[disk] = starts_;
            }
    }

    // The disks that get every save. When a volume is down, its newest members may have lost their places to other
    // disks, and a disk that merely stands in such a place gets none. Nor does such a member that stands in another
    // volume's place.
    disk_set configured_disks()
    {
        disk_set disks = 0, misplaced = 0;
        for (const modelled_volume &volume : volumes_) {
            const auto info = find(volume);
            if (!info)
                continue;
            const disk_set places = disks_in(info->members) | disks_in(info->spares);
            if (is_served(info->state)) {
                disks |= places & ~disks_in(info->failed_drives);
            } else {
                disks |= volume.given_away ? 0 : places & volume.newest;
                misplaced |= volume.newest & set_of(bays_) & ~places;
            }
        }
        left_alone_ |= misplaced;
        return disks & ~misplaced;
    }

    disk_set needed_by_others(const modelled_volume &volume)
    {
        disk_set disks = 0;
        for (const modelled_volume &other : volumes_)
            if (const auto info = find(other); info && &other != &volume)
                disks |= disks_in(info->spares) | (other.newest & set_of(bays_));
        return disks;
    }

    bool refused()
    {
        return std::ranges::any_of(host::list_volumes(), [](const auto &it) { return it.state == VOL_WRONG_REPLACE; });
    }

    disk_set all_newest() const
    {
        disk_set disks = 0;
        for (const modelled_volume &volume : volumes_)
            disks |= volume.newest;
        return disks;
    }

    // ---- The starts.

    // A volume that went down under way is only taken back with all its disks where they were, by the very next start.
    bool some_went_down() const { return std::ranges::any_of(volumes_, &modelled_volume::went_down); }

    // Nobody can tell that former members are stale when none of the newest is beside them.
    bool is_fair(disk_set present) const
    {
        const auto can_be_judged = [present](const modelled_volume &volume) {
            return (present & volume.witnesses) || unsigned(std::popcount(present & volume.ever)) < volume.data_drives;
        };
        return std::ranges::all_of(volumes_, can_be_judged) && std::ranges::all_of(deleted_, can_be_judged);
    }

    // A disk may have heard last that a volume runs on others than the newest. When none of the newest was among them,
    // both may have gone on, for all that anybody can tell without the others. The same is true of a disk that has been
    // away for so long that the record no longer knows the drives with which it served.
    bool can_look_divided(disk_set present) const
    {
        for (const modelled_volume &volume : volumes_) {
            if (volume.looks_older)
                return true;
            for (unsigned disk : bits_in(present))
                for (const disk_set heard : {volume.heard[disk], volume.heard_if_saved[disk]})
                    if (heard && (!(heard & volume.newest) || starts_ - volume.heard_at[disk] > STARTS_IN_RECORD))
                        return true;
        }
        return false;
    }

    std::string deal_disks(unsigned bays)
    {
        std::string dealt = bays_;
        const u64 absence = pick(3) * 25;
        for (char name = 'a'; name < char('a' + DISKS); name++) {
            const bool newest = all_newest() & set_of({&name, 1});
            const size_t bay = dealt.find(name);
            if (pick(100) < (newest ? absence : 70)) {
                std::ranges::replace(dealt, name, '.');
            } else if (bay == dealt.npos) {
                const size_t free = dealt.find('.');
                if (free != dealt.npos)
                    dealt[free] = name;
            }
        }
        if (dealt.find_first_not_of('.', bays) != dealt.npos || pick(4) == 0)
            std::erase(dealt, '.');
        if (dealt.find_first_not_of('.', bays) != dealt.npos)
            return deal_disks(bays);
        dealt.resize(bays, '.');
        if (pick(3) == 0)
            std::ranges::shuffle(dealt, dice_);
        dealt.resize(DISKS, '.');
        return is_fair(set_of(dealt)) ? dealt : deal_disks(bays);
    }

    bool run_until_cut_save(int writes, const std::function<void()> &work)
    {
        const bool cut = disks_.run_until_cut_save(writes, work);
        story_ += cut ? " cut" : " not cut";
        return cut;
    }

    // A save that was cut may have reached any of the disks that are there.
    void note_cut_save()
    {
        a_save_was_cut_ = true;
        for (modelled_volume &volume : volumes_) {
            const disk_set present = set_of(bays_);
            volume.looks_older |= volume.newest & present & ~in_last_save_;
            if (unsigned(std::popcount(present & volume.newest)) >= volume.data_drives &&
                (present & volume.witnesses)) {
                volume.witnesses &= present;

                // A disk that joins only now has heard nothing before, and counts as one that knew of the newest
                // members.
                for (unsigned disk : bits_in(present))
                    if (const disk_set heard = volume.heard[disk] ? volume.heard[disk] : volume.newest; heard & present)
                        volume.heard[disk] = heard & present;
                for (unsigned disk : bits_in(present))
                    volume.heard_if_saved[disk] = volume.newest & present;
            }
            volume.displaced |= volume.newest & ~present;
            volume.given_away |= (volume.newest & ~present) && (present & ~volume.newest) &&
                                 std::ranges::any_of(volumes_, [&](const modelled_volume &other) {
                                     return &other != &volume && (other.ever & volume.ever);
                                 });
        }
    }

    void cut_the_load_short(machine_choice choice)
    {
        const bool is_visit = has_module_ && !choice.cache_module;
        choice.load = false;
        rig &r = disks_.start(bays_, choice);
        if (run_until_cut_save(int(pick(5)), [&] { r.load(); }) || is_visit)
            note_cut_save();
        else
            settle();
    }

    machine_choice any_machine()
    {
        const unsigned nvram = pick(4) == 0;
        return {nvram, machine::board(pick(3) == 0 ? pick(3) : 0)};
    }

    void start_somewhere()
    {
        for (bool last = false; !last;) {
            machine_choice choice = has_module_ ? WITH_MODULE : any_machine();
            starts_++;
            bays_ = some_went_down() ? bays_before_pull_ : deal_disks(machine::bays_of(choice.board));
            last = pick(6) != 0 || some_went_down();
            if (has_module_ && !last && pick(2))
                choice = OTHER_NVRAM;
            story_ += "\n[" + bays_ + "] board " + std::to_string(int(choice.board)) + " NVRAM " +
                      std::to_string(choice.nvram);
            if (last)
                disks_.start(bays_, choice);
            else
                cut_the_load_short(choice);
        }
    }

    void check_volumes()
    {
        // A disk in the place of an absent member can look like the wrong one replaced, which holds everything back.
        const disk_set present = set_of(bays_);
        if (refused()) {
            disk_set known = 0;
            for (const modelled_volume &volume : volumes_)
                known |= volume.given_away ? 0 : volume.newest & ~volume.displaced;

            // With a module each array has its own configuration, and a disk of one can stand in another's place.
            EXPECT_TRUE(has_module_ || a_change_was_cut_ || ((present & ~known) && (all_newest() & ~present)) ||
                        can_look_divided(present))
                << "refused without a cause";
            return;
        }

        // A deletion that was cut may have cost the disks that heard of an earlier one their records.
        for (const modelled_volume &volume : a_change_was_cut_ ? std::vector<modelled_volume>{} : deleted_) {
            const auto info = find(volume);
            const bool is_served_again = info && is_served(info->state) && !(serving(*info) & left_alone_);
            EXPECT_FALSE(info && ((present & volume.witnesses) || is_served_again)) << "a deleted one is back";
        }

        for (modelled_volume &volume : volumes_) {
            SCOPED_TRACE(testing::Message() << "volume " << &volume - volumes_.data());
            auto info = find(volume);

            // A volume of another configuration is left out while its disks stand where this one lacks a member.
            const bool is_left_out = has_module_ && !info;
            const bool due = !(volume.newest & ~present) && !volume.given_away && !is_left_out;

            // A drive that a cut save missed on its return can look like an old image of itself later on.
            if (due && info && info->state == VOL_FAILED && (a_save_was_cut_ || volume.went_down)) {
                EXPECT_NO_THROW(host::accept_media(info->unit));
                info = find(volume);
            }
            const bool is_there = info && is_served(info->state);
            served += is_there;
            if (is_there)
                EXPECT_TRUE(volume_holds(info->unit, 0, volume.data));
            else
                EXPECT_FALSE(due) << "it is " << (info ? info->state_name() : "gone");
        }
        settle();
    }

    // ---- Between the starts.

    bool survives_without(unsigned bay)
    {
        return std::ranges::none_of(host::list_volumes(), [&](const host::volume_info &info) {
            const disk_set left = serving(info) & ~disks_in({bay});
            const unsigned members = info.members.size();
            return is_served(info.state) && left != serving(info) &&
                   (info.level == raid_level::raid0 || unsigned(std::popcount(serving(info))) < members);
        });
    }

    // The disk is gone, and every volume has taken note.
    bool is_missed(unsigned bay)
    {
        return !host::identify_drive(bay) && std::ranges::none_of(host::list_volumes(), [=](const auto &info) {
            return is_served(info.state) && std::ranges::count(info.members, bay) &&
                   !std::ranges::count(info.failed_drives, bay);
        });
    }

    void pull_a_disk()
    {
        const unsigned bay = pick(DISKS);

        // A volume that goes down gives its spares up, and what they held.
        const bool may_take_one_down = has_module_ && std::ranges::none_of(host::list_volumes(), [](const auto &info) {
                                           return !info.active_spares.empty();
                                       });
        if (bays_[bay] == '.' || !(may_take_one_down || survives_without(bay)))
            return;
        story_ += std::string(" pull ") + bays_[bay];
        const disk_set present = set_of(bays_);
        if (!some_went_down())
            bays_before_pull_ = bays_;
        disks_->pull(bay);
        bays_[bay] = '.';
        EXPECT_TRUE(eventually([&] { return is_missed(bay); }));
        for (modelled_volume &volume : volumes_)
            if (const auto info = find(volume); info && info->state == VOL_FAILED && !(volume.newest & ~present))
                volume.went_down = has_module_;
    }

    // The power goes while the others hear that a disk has left, or that its replacement is being built.
    void cut_the_loss_of_a_disk()
    {
        const unsigned bay = pick(DISKS);
        if (!(set_of(bays_.substr(bay, 1)) & all_newest()) || some_went_down() || !survives_without(bay))
            return;
        story_ += std::string(" pull ") + bays_[bay];
        bays_[bay] = '.';
        if (run_until_cut_save(int(pick(8)), [&] {
                disks_->pull(bay);
                msleep(10'000);
            }))
            note_cut_save();
        else
            settle();
    }

    void replace_a_member(const host::volume_info &info)
    {
        const char name = char('a' + pick(DISKS));
        if (some_went_down() || info.failed_drives.empty() || ((all_newest() | set_of(bays_)) & set_of({&name, 1})))
            return;
        const unsigned bay = info.failed_drives[0];
        if (bay >= disks_->server().bays() || bays_[bay] != '.')
            return;
        story_ += std::string(" plug ") + name + "@" + std::to_string(bay);
        disks_->plug(bay, disks_[name]);
        bays_[bay] = name;
        EXPECT_TRUE(eventually([&] { return host::identify_drive(bay).has_value(); }));
    }

    // Another parameter gives the configuration another signature.
    void change_a_parameter(const host::volume_info &info)
    {
        config_buffer buffer = host::sense_configuration(info.unit);
        buffer.configuration_signature = u32(dice_());
        buffer.operating_system = u16(dice_());
        story_ += " change";
        if (runs_on_its_members(info))
            host::set_configuration(info.unit, buffer);
    }

    // While all its members are there, so that whatever else has a copy is a former member.
    void put_another_in_place_of(size_t number, const host::volume_info &info)
    {
        if (!runs_on_its_members(info))
            return;
        modelled_volume volume = volumes_[number];
        volumes_.erase(volumes_.begin() + number);
        story_ += " -" + std::to_string(number);
        host::delete_volume(info.unit);
        create(any_level_for(info.members.size()), info.members, {}, info.offset);
        volume.witnesses = configured_disks();
        deleted_.push_back(volume);
    }

    // The power is cut while one volume is deleted or created. The other volumes must stay as they are. What is left of
    // this one can come back with any disk, so the run ends with the next start.
    void cut_a_configuration_change()
    {
        const size_t number = pick(volumes_.size());
        const auto info = find(volumes_[number]);
        if (has_module_ || volumes_.size() == 1 || !info || !runs_on_its_members(*info))
            return;

        const bool created = pick(2);
        story_ += (created ? " + beside " : " -") + std::to_string(number);
        std::vector<unsigned> drives = info->members;
        disk_set in_places = all_newest();
        for (const host::volume_info &other : host::list_volumes())
            in_places |= disks_in(other.members) | disks_in(other.spares);
        for (unsigned bay = 0; bay < bays_.size(); bay++)
            if (set_of(bays_.substr(bay, 1)) & ~in_places)
                drives.push_back(bay);
        if (!created)
            volumes_.erase(volumes_.begin() + number);
        a_change_was_cut_ = run_until_cut_save(int(pick(12)), [&] {
            if (created)
                host::create_volume({.drives = drives, .strip_blocks = 16, .blocks = BLOCKS, .offset = 768});
            else
                host::delete_volume(info->unit);
            disks_->cut_power();
        });
        note_cut_save();
    }

    void do_something()
    {
        const size_t number = pick(volumes_.size());
        const auto info = find(volumes_[number]);
        const u64 deed = pick(6);
        if (deed == 0) {
            pull_a_disk();
        } else if (deed == 1 && info) {
            story_ += " save";
            EXPECT_TRUE(ok(host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "x"}), {u8(info->unit)})));
        } else if (deed == 2 && info && is_served(info->state)) {
            change_a_parameter(*info);
        } else if (deed == 3 && info && !has_module_) {
            put_another_in_place_of(number, *info);
        } else if (deed == 5 && info && has_module_ && is_served(info->state)) {
            create_another(*info);
        } else if (info && is_served(info->state)) {
            replace_a_member(*info);
        }
        settle();

        for (modelled_volume &volume : volumes_)
            if (const auto now = find(volume); now && is_served(now->state))
                write(volume, now->unit);
    }

    std::mt19937_64 dice_;
    travelling_disks disks_;
    std::vector<modelled_volume> volumes_;
    std::vector<modelled_volume> deleted_;
    std::string bays_;
    std::string bays_before_pull_;
    std::string story_;
    unsigned starts_ = 0;
    disk_set in_last_save_ = 0;
    disk_set left_alone_ = 0;  // at some time, so that they have missed saves
    bool a_save_was_cut_ = false;
    bool a_change_was_cut_ = false;
    const bool has_module_;
    const bool saves_are_cut_;
};

constexpr unsigned SHARES = 3;

void run_seeds(unsigned share, bool saves_are_cut)
{
    unsigned served = 0;
    for (const u64 seed : share_of_seeds(2, share, SHARES)) {
        restart_run run(seed, saves_are_cut);
        run.run();
        ASSERT_FALSE(testing::Test::HasFailure()) << command_to_repeat(seed);
        served += run.served;
    }
    EXPECT_GT(served, 0u);
}

using RestartRun = testing::TestWithParam<unsigned>;

TEST_P(RestartRun, SimulatedWithPowerCuts)
{
    run_seeds(GetParam(), false);
}

TEST_P(RestartRun, SimulatedWithPowerCutsUnderWay)
{
    run_seeds(GetParam(), true);
}

INSTANTIATE_TEST_SUITE_P(Shares, RestartRun, testing::Range(0u, SHARES));

}  // namespace
}  // namespace tarvo::test
