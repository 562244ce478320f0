// A host that orders whatever comes to its mind, while disks fail, announce their failure and are replaced, and with
// starts in between. It may be refused, but every volume that it hasn't given up keeps its data and stays in service.
#include <random>
#include <set>

#include "firmware/records/volumes/controller_flags.h"
#include "host/cache.h"
#include "host/expansion.h"
#include "host/repair.h"
#include "platform/log.h"
#include "tests/support/management_calls.h"
#include "tests/support/moving_volume.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using host::to_mask;
using host::volume_info;

constexpr unsigned DISKS = 8;
// One bit for each drive number, 0xFF for eight. Complements of drive masks are cut to it, or they
// would name drives that have no bay.
constexpr u32 ALL_DRIVES = (1u << DISKS) - 1;
constexpr u64 DATA_BLOCKS = 4096;
constexpr unsigned DEEDS = 30;
constexpr size_t MOST_VOLUMES = 5;
constexpr double LONGEST_REBUILD_S = 600;  // of all volumes, one after the other, onto slow disks

struct managed_volume : filled_volume {
    using filled_volume::filled_volume;

    std::string name() const { return "U" + std::to_string(unit); }
    // Taken from the data that the test expects, not from the controller, so a volume that came
    // back with another size would show.
    u64 blocks() const { return data.size() / machine::SECTOR_BYTES; }
    volume_info info() const { return host::find_volume(unit).value(); }

    // Set by each accepted move. can_do_without reads it only while the volume is being moved, so
    // what a finished move left here has no effect.
    bool is_moved_safely = true;  // both its layouts are redundant
};

// Keeps its own record of the volumes and their data beside the controller's, and changes it only
// after an order was accepted. After each deed use_volumes compares the two. Choices come from the
// seeded dice, so a seed repeats its run.
class management_run {
public:
    explicit management_run(u64 seed) : dice_(seed), r_(machine_for(seed)) {}

    void run()
    {
        for (unsigned drive = 0; drive < DISKS; drive++)
            fill_with_anything(r_.disk(drive));
        // any_volume divides by the number of volumes, so there must be one before the first deed.
        // Later delete_any leaves at least two, join leaves one, and split gives up a half only
        // after it has added one.
        create_volume();
        create_volume();
        if (one_in(2))
            r_.console("set drive_cfg_flags " + std::to_string(DRIVE_CFG_PREDICTIVE_SPARES.bits));
        if (one_in(2))
            host::set_cache({.on = false});

        // Stops at the first failure, so that the story ends with the deed that led to it.
        for (unsigned done = 0; done < DEEDS && !failed(); done++) {
            do_something();
            // Up to a minute in which rebuilds and moves can get on. Without a pause the next deed
            // meets them in their midst.
            if (one_in(3))
                msleep(pick(60'000));
            use_volumes();
        }
        if (!failed())
            rest();
        if (failed())
            ADD_FAILURE() << "What was done:" << story_;
    }

private:
    static bool failed() { return testing::Test::HasFailure(); }
    // From 0 to count - 1. The count must not be 0.
    u64 pick(u64 count) { return dice_() % count; }
    bool one_in(u64 odds) { return pick(odds) == 0; }

    // Without the cache module no volume can be moved.
    static rig_options machine_for(u64 seed)
    {
        rig_options options{.disks = DISKS, .data_blocks = DATA_BLOCKS, .seed = seed};
        // Odd seeds get the module and even ones don't, so a row of seeds covers both machines.
        if (seed % 2)
            options.server.cache_module = {.bytes = LENDING_MODULE_BYTES};
        return options;
    }

    // What stands in a short list comes often.
    void do_something()
    {
        using run = management_run;
        const std::vector<void (run::*)()> lists[] = {
            {&run::lose_disk, &run::change_spares},
            {&run::replace_disk, &run::create_volume, &run::configure, &run::split},
            {&run::predict_failure, &run::start_again, &run::delete_any, &run::join, &run::move, &run::renumber_two}};
        // Each list has the same chance, then each deed in it: losing a disk comes up once in 6
        // times, replacing one once in 12, a move once in 18.
        const auto &list = lists[pick(std::size(lists))];
        (this->*list[pick(list.size())])();
    }

    // Also in the kernel's log, among what the controller says to it.
    void tell(const std::string &what)
    {
        story_ += "\n  " + what;
        printk("management run: %s\n", what.c_str());
    }

    // Tells the order before it is given, so that the log has it even if the command doesn't
    // return. Only a management_error counts as a refusal; any other exception leaves the run and
    // fails the test.
    bool is_accepted(const std::string &order, const std::function<void()> &command)
    {
        tell(order);
        try {
            command();
            return true;
        } catch (const host::management_error &) {
            story_ += ": refused";
            return false;
        }
    }

    static std::string names_of(const std::vector<unsigned> &drives)
    {
        std::string names;
        for (unsigned drive : drives)
            names += " D" + std::to_string(drive);
        return names;
    }

    // ---- The volumes.

    managed_volume &any_volume() { return volumes_[pick(volumes_.size())]; }

    // Asks the controller, not volumes_. The role is a pointer to the list wanted, either the
    // members or the spares.
    static u32 drives_of_all(std::vector<unsigned> volume_info::*role)
    {
        u32 drives = 0;
        for (const volume_info &volume : host::list_volumes())
            drives |= to_mask(volume.*role);
        return drives;
    }

    // Leaves out spares, but not members of other volumes, so volumes come to share drives. With
    // fewer drives left than the shape wants, the request goes out with those there are, and may
    // be refused.
    host::volume_request any_layout()
    {
        constexpr std::pair<host::raid_level, unsigned> SHAPES[] = {
            {raid0, 1}, {raid0, 2}, {raid1, 2}, {raid1, 4}, {raid1, 4}, {raid1_triple, 3}, {raid5, 3}, {raid5, 4}};
        const auto [level, count] = SHAPES[pick(std::size(SHAPES))];
        std::vector<unsigned> drives = host::to_list(drives_in_service() & ~drives_of_all(&volume_info::spares));
        std::ranges::shuffle(drives, dice_);
        drives.resize(std::min<size_t>(drives.size(), count));
        return {.level = level, .drives = drives, .blocks = 200 + pick(1000)};
    }

    static std::string text_of(const host::volume_request &layout)
    {
        return std::string("RAID ") + host::level_name(layout.level) + " on" + names_of(layout.drives);
    }

    // A new volume may have to wait for the space that another is moving out of.
    void create_volume()
    {
        if (volumes_.size() == MOST_VOLUMES || std::ranges::any_of(host::list_volumes(), host::is_being_moved))
            return;
        host::volume_request request = any_layout();
        if (one_in(4))
            request.alter = [](config_buffer &buffer) { buffer.more_unit_flags |= UNIT_ROAMING_SPARES; };
        // When the constructor throws, emplace_back leaves volumes_ as it was, so a refused volume
        // isn't recorded.
        is_accepted("create " + text_of(request), [&] { volumes_.emplace_back(request, dice_()); });
    }

    // The number is passed by value, because the record that it came from is erased here.
    void delete_volume(unsigned unit)
    {
        if (is_accepted("delete U" + std::to_string(unit), [=] { host::delete_volume(unit); }))
            std::erase_if(volumes_, [=](const managed_volume &it) { return it.unit == unit; });
    }

    void delete_any()
    {
        if (volumes_.size() > 2)
            delete_volume(any_volume().unit);
    }

    // Its parameters change, and often its size.
    void configure()
    {
        managed_volume &volume = any_volume();
        // No growth in a third of the cases, else 1 to 100 blocks, or now and then up to 2000.
        const u64 before = volume.blocks(), more = one_in(3) ? 0 : 1 + pick(one_in(3) ? 2000 : 100);
        if (!is_accepted("configure " + volume.name() + " with " + std::to_string(more) + " blocks more", [&] {
                config_buffer buffer = host::sense_configuration(volume.unit);
                buffer.configuration_signature = host::new_signature();
                buffer.configuration_flags |= CONFIG_ALLOW_ABSENT_DRIVES;
                buffer.operating_system = u16(dice_());
                buffer.big_blocks_on_volume = before + more;
                host::set_configuration(volume.unit, buffer);
            }))
            return;
        // The record must grow first, since write copies into it. The added blocks are then
        // written at once, so nothing is assumed about what the controller left in them.
        volume.data.resize((before + more) * machine::SECTOR_BYTES);
        write(volume, before, more);
    }

    void change_spares()
    {
        const volume_info volume = any_volume().info();
        std::vector<unsigned> spares = host::to_list(ALL_DRIVES & ~drives_of_all(&volume_info::members));
        // A drive that is a spare already stays with a chance of 2 in 3, another one joins with 1
        // in 4. The list replaces the former one and may be empty or name lost drives.
        std::erase_if(
            spares, [&](unsigned drive) { return std::ranges::count(volume.spares, drive) ? one_in(3) : !one_in(4); });
        is_accepted("spares of U" + std::to_string(volume.unit) + ":" + names_of(spares),
                    [&] { host::set_spares(volume.unit, spares); });
    }

    // Parity is no copy, so RAID 5 counts as 1 here, and can_do_without has to allow for it
    // separately.
    static unsigned copies_in(host::raid_level level) { return level == raid1 ? 2 : level == raid1_triple ? 3 : 1; }

    // With any of their spares.
    void ask_for_mirror(const managed_volume &volume, const managed_volume &other, split_up_bits operation,
                        unsigned copies, u32 members)
    {
        // The copies are those that the volume has after the operation. Joining a RAID 1 to a RAID
        // 0 makes 3, and two RAID 1 make 4, both n-way.
        const fault_tolerance_code level = copies == 1 ? FT_RAID0 : copies == 2 ? FT_RAID1 : FT_NWAY_MIRROR;
        const u32 spares = one_in(2) ? ~0u : u32(dice_());
        // change_mirror reports a refusal by its result. is_accepted knows only the exception.
        if (!change_mirror(u8(volume.unit), u8(other.unit), operation, level, members, spares))
            throw host::management_error("refused");
    }

    // Any copy of each part of the data may go, whatever the state of its drive.
    void split()
    {
        // A copy, as the push_back below may move the records while the number is still needed.
        const managed_volume volume = any_volume();
        const volume_info info = volume.info();
        const unsigned copies = copies_in(info.level), parts = unsigned(info.members.size()) / copies;
        if (copies == 1)
            return;
        std::vector<unsigned> leaving;
        // The members list one whole copy after the other. With four drives in RAID 1 there are 2
        // parts: part 0 is on members 0 and 2, part 1 on members 1 and 3. So members 2 and 1 may
        // leave together, but not 0 and 2.
        for (unsigned part = 0; part < parts; part++)
            leaving.push_back(info.members[part + pick(copies) * parts]);
        // Both halves hold the same data from here on, so the record is copied and only the number
        // differs, the lowest free one.
        managed_volume other = volume;
        for (other.unit = 0; host::find_volume(other.unit);)
            other.unit++;
        if (!is_accepted(volume.name() + " leaves" + names_of(leaving) + " to a new " + other.name(), [&] {
                ask_for_mirror(volume, other, SPLIT_MIRROR, copies - 1, to_mask(info.members) & ~to_mask(leaving));
            }))
            return;
        volumes_.push_back(other);

        // Of a volume that lacked drives one half may lack data, and is given up.
        if (info.failed_drives.empty() && info.drives_to_rebuild.empty())
            return;
        for (unsigned half : {volume.unit, other.unit})
            if (host::find_volume(half)->state == VOL_FAILED)
                return delete_volume(half);
    }

    // Volumes of the same size were one, most likely.
    void join()
    {
        managed_volume &volume = any_volume();
        const auto other = std::ranges::find_if(volumes_, [&](const managed_volume &it) {
            return it.unit != volume.unit && it.blocks() == volume.blocks();
        });
        if (other == volumes_.end())
            return;
        const volume_info info = volume.info(), others = other->info();
        const bool takes_number = one_in(2);
        if (!is_accepted(volume.name() + " takes in " + other->name() + (takes_number ? " and its number" : ""), [&] {
                ask_for_mirror(volume, *other, takes_number ? JOIN_MIRROR | JOIN_TAKES_NUMBER : JOIN_MIRROR,
                               copies_in(info.level) + copies_in(others.level),
                               to_mask(info.members) | to_mask(others.members));
            }))
            return;
        // Must come before the erase, which moves later records down and leaves both references
        // invalid. The data expected stays that of the volume that took the other in.
        if (takes_number)
            volume.unit = other->unit;
        volumes_.erase(other);
    }

    void move()
    {
        managed_volume &volume = any_volume();
        const host::volume_request next = any_layout();
        // Read before the order, as the level may be reported differently once the move has begun.
        const host::raid_level level = volume.info().level;
        if (is_accepted("move " + volume.name() + " to " + text_of(next), [&] {
                host::change_volume(volume.unit, {.level = next.level,
                                                  .drives = next.drives,
                                                  .strip_blocks = 16u << pick(3),
                                                  .blocks = volume.blocks()});
            }))
            volume.is_moved_safely = level != raid0 && next.level != raid0;
    }

    void renumber_two()
    {
        // Any two numbers, whether or not volumes have them. They may even be the same.
        const u8 one = u8(pick(MAX_CONFIGURED_UNITS)), other = u8(pick(MAX_CONFIGURED_UNITS));
        tell("U" + std::to_string(one) + " and U" + std::to_string(other) + " exchange their numbers");
        if (!renumber({{one, other}, {other, one}}))
            return tell("refused");
        // Each record is visited once, so with 1 and 4 a volume that went from 1 to 4 isn't turned
        // back.
        for (managed_volume &volume : volumes_)
            volume.unit = volume.unit == one ? other : volume.unit == other ? one : volume.unit;
    }

    // ---- What is on them.

    void write(managed_volume &volume, u64 first, u64 count)
    {
        const bytes data = random_blocks(count, dice_());
        EXPECT_TRUE(ok(host::write_blocks(volume.unit, first, data)));
        std::ranges::copy(data, &volume.data[first * machine::SECTOR_BYTES]);
    }

    void use_volumes()
    {
        for (const managed_volume &volume : volumes_) {
            const auto info = host::find_volume(volume.unit);
            EXPECT_TRUE(info && !host::is_down(*info))
                << volume.name() << " " << (info ? info->state_name() : "is gone");
            EXPECT_TRUE(volume_holds(volume.unit, 0, volume.data)) << volume.name();
        }
        managed_volume &volume = any_volume();
        const u64 count = 1 + pick(100);
        // Orders ask for at least 200 blocks and the count is at most 100, so the divisor can't
        // become 0 and the write ends inside the volume.
        if (!failed())
            write(volume, pick(volume.blocks() - count), count);
    }

    // ---- The disks.

    static u32 drives_in_service() { return to_mask(host::identify_controller().drives); }
    static std::vector<unsigned> lost_drives() { return host::to_list(ALL_DRIVES & ~drives_in_service()); }

    // As far as the controller says which drives have the data.
    static bool can_do_without(unsigned drive, const managed_volume &volume)
    {
        const volume_info info = volume.info();
        // During a move the maps below don't tell enough about two layouts, so the loss is allowed
        // only if both bear one and no other drive is missing.
        if (host::is_being_moved(info) && !(volume.is_moved_safely && lost_drives().empty()))
            return false;
        const unit_status_reply status = host::sense_unit_status(volume.unit);
        const u32 without_data = status.failed_map | status.rebuilding_map | 1u << drive;
        u32 served = to_mask(info.members) & ~without_data;
        // An active spare that has its data stands in for the member it replaces, so that member's
        // bit is set.
        for (unsigned spare : host::to_list(status.active_spare_map & ~without_data))
            served |= 1u << status.spare_replaces[spare];

        // Each part needs one drive that has it. With RAID 1 on D0 to D3, losing D0 leaves slots
        // 1, 2 and 3, thus both parts. If D2 is without data too, only part 1 is left and the
        // answer is no. RAID 5 may lack one part.
        const size_t parts = info.members.size() / copies_in(info.level);
        std::set<size_t> available;
        for (size_t slot = 0; slot < info.members.size(); slot++)
            if (served >> info.members[slot] & 1)
                available.insert(slot % parts);
        return available.size() + (info.level == raid5) >= parts;
    }

    // As one that has been in use elsewhere. On blank disks wrong parity may pass for right.
    void fill_with_anything(machine::disk &disk) { disk.poke(0, random_blocks(DATA_BLOCKS, dice_())); }

    void lose_disk()
    {
        const unsigned drive = unsigned(pick(DISKS));
        if (!(drives_in_service() >> drive & 1) ||
            !std::ranges::all_of(volumes_, [=](const managed_volume &it) { return can_do_without(drive, it); }))
            return;
        const bool is_pulled = one_in(2);
        tell((is_pulled ? "pull D" : "fail D") + std::to_string(drive));
        is_pulled ? r_.pull(drive) : host::fail_drive(drive);
        // Later deeds choose by the drives in service, so the controller must have noticed the
        // loss first.
        EXPECT_TRUE(eventually([=] { return !(drives_in_service() >> drive & 1); }));
    }

    void replace_disk()
    {
        const std::vector<unsigned> lost = lost_drives();
        if (lost.empty())
            return;
        const unsigned drive = lost[pick(lost.size())];
        tell("replace D" + std::to_string(drive));
        // A drive that was failed by order is still in its bay.
        r_.pull(drive);
        msleep(3000);
        machine::disk &disk = r_.new_disk();
        fill_with_anything(disk);
        disk.answer_late(one_in(2) ? pick(2000) * NS_PER_MS : 0);
        r_.plug(drive, disk);
        if (one_in(2))
            msleep(20'000);
    }

    void predict_failure()
    {
        const std::string drive = std::to_string(pick(DISKS));
        tell("D" + drive + " announces its failure");
        r_.console("test set_predict_fail_drive " + drive);
    }

    // A cut in the midst of a write may cost a degraded RAID 5 more than that.
    void start_again()
    {
        const bool is_cut = one_in(2);
        tell(is_cut ? "power cut" : "reload");
        // Done before both kinds of start, while the test has no write of its own under way.
        host::flush_cache();
        is_cut ? r_.restart() : r_.reload();
    }

    // All disks are there again, and any can go.
    void rest()
    {
        tell("rest");
        // replace_disk doesn't wait for the new disk to be in service, so the same bay may get
        // several before the loop ends.
        while (!lost_drives().empty())
            replace_disk();

        // A move may go on waiting for a member to be replaced that has announced its failure.
        const auto is_settled = [](const volume_info &it) {
            return it.state == VOL_OK || it.state == VOL_NEEDS_EXPAND;
        };
        EXPECT_TRUE(
            eventually([&] { return std::ranges::all_of(host::list_volumes(), is_settled); }, LONGEST_REBUILD_S));
        host::flush_cache(true);
        use_volumes();
        // Now the data must come from what the rebuilds wrote. A drive that holds part of a RAID 0
        // is spared, as lose_disk asks can_do_without.
        lose_disk();
        use_volumes();
    }

    std::mt19937_64 dice_;
    rig r_;
    // Adding or erasing a record can move the others, so a reference from any_volume is good only
    // until then.
    std::vector<managed_volume> volumes_;
    std::string story_;
};

TEST(ManagementRun, SimulatedWithPowerCuts)
{
    for (const u64 seed : seeds(7)) {
        management_run(seed).run();
        // The failure state belongs to the whole test, so a further seed would stop before its
        // first deed.
        ASSERT_FALSE(HasFailure()) << command_to_repeat(seed);
    }
}

}  // namespace
}  // namespace tarvo::test
