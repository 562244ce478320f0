// Two things happen to a volume, the second right before or after any of the writes by which the controller notes the
// first. Then disks come back, in any order or never. What the host reads must be the latest data, and that must be
// within reach wherever the disks that are there have it. The same holds for each of two volumes that share disks.
//
// `./test long` goes through all such histories, and `./test` through some of each beginning.
#include <numeric>

#include "firmware/base/bit_set.h"
#include "host/repair.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

struct arrangement {
    layout shape;
    unsigned spares = 0;
    layout beside = {};  // another volume, from the first disk on too

    bool is_shared() const { return beside.drives != 0; }
    unsigned disks() const { return std::max(shape.drives + spares, beside.drives); }
};
constexpr arrangement ARRANGEMENTS[] = {{RAID1},       {RAID1, 1}, {TRIPLE_MIRROR},
                                        {SMALL_RAID5}, {RAID10},   {RAID1, 0, SMALL_RAID5}};

enum host_habit {
    IDLE,
    BUSY,
    LATE,   // writes once, when both things have happened
    FRESH,  // has not written since a start
};
constexpr const char *HABITS[] = {"idle", "busy", "late", "fresh"};

// What happens: a disk leaves, by its number, or one of these.
enum event { POWER_CUT = -1, RELOAD = -2, NOTHING = -3 };

std::string name_of(int event)
{
    return event == POWER_CUT ? "power_cut" : event == RELOAD ? "reload" : "loses_" + std::to_string(event);
}

struct beginning : arrangement {
    host_habit habit;
    int first;
};

void PrintTo(const beginning &it, std::ostream *out)
{
    *out << it.shape.name << (it.spares ? "_spared_" : "_");
    if (it.is_shared())
        *out << "beside_" << it.beside.name << "_";
    *out << HABITS[it.habit] << "_" << name_of(it.first);
}

struct continuation {
    int second = NOTHING;
    unsigned moment = ~0u;        // two for each write of a record: before it and after it. Or when all is quiet again
    u32 at_start = 0;             // the disks that a start finds then. 0: there is none
    std::vector<unsigned> later;  // plugged in one after the other

    // A controller that is still on is stopped in order or not, in turn.
    bool starts_after_cut() const { return second == POWER_CUT || moment % 2 != 0; }
};

void PrintTo(const continuation &it, std::ostream *out)
{
    *out << (it.moment % 2 ? "after" : "before") << " record write " << it.moment / 2 << ": " << name_of(it.second);
    if (it.at_start != 0)
        *out << (it.starts_after_cut() ? "; power cut, start with" : "; unload, load with");
    for (const unsigned disk : bits_in(it.at_start))
        *out << " " << disk;
    for (const unsigned disk : it.later)
        *out << "; " << disk << " comes";
}

constexpr unsigned STRIP_BLOCKS = 16, ROWS = 6, QUIET_MS = 2000;

// What a volume has to hold, and which disks have that.
class watched_volume {
public:
    watched_volume(const layout &shape, unsigned spares, const std::atomic<u32> &there)
        : shape_(shape), spares_(spares), row_blocks_(STRIP_BLOCKS * shape.data_drives), there_(there)
    {}

    void create()
    {
        std::vector<unsigned> members(shape_.drives), spares(spares_, shape_.drives);
        std::iota(members.begin(), members.end(), 0);
        unit_ = host::create_volume({.level = shape_.level,
                                     .drives = members,
                                     .strip_blocks = STRIP_BLOCKS,
                                     .blocks = ROWS * row_blocks_,
                                     .spares = spares,
                                     .alter = never_scan});
        for (unsigned row = 0; row < ROWS; row++)
            write(row);
        latest_ = host::to_mask(members);
    }

    bool is_served() const
    {
        const auto volume = host::find_volume(unit_);
        return volume && !host::is_down(*volume);
    }

    // As the program does it without `force`.
    bool is_served_or_accepted()
    {
        const auto volume = host::find_volume(unit_);
        if (!volume || volume->state != VOL_FAILED || !host::can_be_accepted(*volume))
            return is_served();
        host::accept_media(unit_);
        was_accepted_ = true;
        note_who_serves();
        return is_served();
    }

    bool write(unsigned row)
    {
        versions_[row]++;
        is_torn_[row] = true;  // should the power be cut
        if (!host::write_blocks(unit_, row * row_blocks_, contents(row)))
            return false;
        is_torn_[row] = false;
        latest_ &= there_;
        return true;
    }

    // The volume goes on without those that are absent. A spare or a returned member has everything once it is whole.
    void note_who_serves()
    {
        const auto volume = host::find_volume(unit_);
        if (!volume || host::is_down(*volume))
            return;
        latest_ &= there_;
        if (is_old_half_alone())
            return;  // it is believed, also when others come
        if (volume->state == VOL_OK)
            latest_ |= there_ & (host::to_mask(volume->members) | host::to_mask(volume->active_spares)) &
                       ~host::to_mask(volume->failed_drives);
    }

    void leave_behind(unsigned disk) { latest_ &= ~drive_bit(disk); }

    // A start with an old half, and with no disk that knows of later data.
    void note_start(bool knows_all) { starts_with_old_half_ = !knows_all && !(there_ & latest_); }
    bool is_old_half_alone() const { return starts_with_old_half_ && !(there_ & latest_); }

    bool was_accepted() const { return was_accepted_; }

    bool has_latest_data() const
    {
        u32 parts = 0;
        for (const unsigned disk : bits_in(there_ & latest_))
            parts |= drive_bit(shape_.has_parity() ? disk : disk % shape_.data_drives);
        return count_bits(parts) >= shape_.data_drives;
    }

    // An old half that is started alone is believed, and a write that is cut off can leave wrong parity or a torn
    // sector.
    void check_data() const
    {
        for (unsigned row = 0; row < ROWS; row++)
            EXPECT_TRUE(is_old_half_alone() || is_torn_[row] || volume_holds(unit_, row * row_blocks_, contents(row)))
                << "unit " << unit_;
    }

private:
    bytes contents(unsigned row) const
    {
        return random_blocks(row_blocks_, (versions_[row] * ROWS + row) * MAX_UNITS + unit_);
    }

    const layout shape_;
    const unsigned spares_;
    const u64 row_blocks_;
    const std::atomic<u32> &there_;
    std::atomic<u32> latest_{0};  // disks that have missed no write
    unsigned unit_ = 0;
    bool starts_with_old_half_ = false, was_accepted_ = false;
    u64 versions_[ROWS] = {};
    bool is_torn_[ROWS] = {};
};

class history {
public:
    history(const beginning &begun, const continuation &it, u64 seed)
        : begun_(begun), it_(it), rig_({.disks = begun.disks(), .data_blocks = 1024, .seed = seed}),
          there_(drive_bit(begun.disks()) - 1)
    {
        volumes_.emplace_back(begun.shape, begun.spares, there_);
        if (begun.is_shared())
            volumes_.emplace_back(begun.beside, 0, there_);
    }

    // Returns how many records the controller has written until the second thing happened.
    unsigned let_both_happen()
    {
        create();
        if (begun_.first == POWER_CUT)
            rig_.restart(false);
        const bool is_off = rig_.run_until_power_cut([this] {
            const bool disk_leaves = begun_.first >= 0;
            is_armed_ = !disk_leaves;
            if (!disk_leaves)
                begun_.first == POWER_CUT ? rig_.load() : rig_.reload();
            std::vector<thread> writers;
            for (watched_volume &each : volumes_)
                writers.emplace_back("writer", [this, &each] { keep_writing(each); });
            if (disk_leaves) {
                msleep(20);
                is_armed_ = true;
                happen(begun_.first);
            }
            msleep(QUIET_MS);
            if (!has_struck_.exchange(true)) {
                was_quiet_ = true;
                happen(it_.second);
                msleep(QUIET_MS);
            }
            is_over_ = true;
        });
        is_armed_ = false;
        told_all_ = is_off ? 0 : there_.load();
        for (watched_volume &each : volumes_) {
            if (begun_.habit == LATE && !is_off && each.is_served())
                each.write(1);
            if (!is_off)
                each.note_who_serves();
            if (begun_.first >= 0 && counts_as_left_behind(is_off))
                each.leave_behind(unsigned(begun_.first));
        }
        return writes_;
    }

    void let_disks_come_back()
    {
        if (it_.at_start != 0)
            start();
        for (const unsigned disk : it_.later) {
            there_ |= drive_bit(disk);
            rig_.plug(disk, rig_.disk(disk));
            std::ignore = eventually([disk] { return host::identify_drive(disk).has_value(); }, 20);
            msleep(QUIET_MS);
            // In turn the first volume, the second or none is put to use before the next disk comes.
            if (const unsigned chosen = it_.moment / 2 % 3; disk != it_.later.back() && chosen < volumes_.size())
                use(volumes_[chosen]);
        }
    }

    void judge()
    {
        bool needs_start = false;  // also to see that what was accepted lasts
        for (watched_volume &each : volumes_) {
            if (each.is_served_or_accepted()) {
                each.check_data();
                needs_start |= each.was_accepted();
            } else if (each.has_latest_data()) {
                // What is plugged in after a start may have later data than that has found, and then it takes another.
                EXPECT_TRUE(it_.at_start != 0 && !it_.later.empty() && !start_knows_all())
                    << "out of reach until a start";
                needs_start = true;
            }
        }
        if (!needs_start)
            return;

        rig_.reload();
        for (watched_volume &each : volumes_) {
            if (each.is_served_or_accepted())
                each.check_data();
            else if (each.has_latest_data())
                ADD_FAILURE() << "the data is out of reach";
        }
    }

private:
    void create()
    {
        for (watched_volume &each : volumes_)
            each.create();
        msleep(100);
        if (begun_.habit == FRESH)
            rig_.reload();
        for (unsigned disk = 0; disk < begun_.disks(); disk++)
            rig_.disk(disk).on_command(
                [this, disk](const machine::ata_command &command) { return at_command(command, disk); });
    }

    machine::fault at_command(const machine::ata_command &command, unsigned disk)
    {
        const bool writes_record = command.is_write() && command.blocks() >= stored_record::BLOCKS;
        if (!is_armed_ || !writes_record)
            return {};
        const bool is_time = !has_struck_ && writes_++ == it_.moment / 2 && !has_struck_.exchange(true);
        if (is_time && it_.moment % 2 == 0)
            happen(it_.second);
        return {.after = [=, this] {
            copies_on_[disk]++;
            if (is_time && it_.moment % 2 != 0)
                happen(it_.second);
        }};
    }

    void happen(int event)
    {
        if (event == POWER_CUT)
            return rig_.cut_power();
        if (event < 0)
            return;
        there_ &= ~drive_bit(unsigned(event));
        rig_.pull(unsigned(event));
    }

    void keep_writing(watched_volume &it)
    {
        for (unsigned i = 0; begun_.habit == BUSY && !is_over_ && it.is_served() && it.write(1 + i % (ROWS - 1)); i++)
            msleep(std::min(1 + i / 8, 100u));
    }

    // Whether the others may have been written without the disk that left first, for all that can be known. A
    // controller that was still telling the second disk of that, and has stayed on, knows that they were not, and so
    // does any disk that it could tell.
    bool counts_as_left_behind(bool is_off) const
    {
        return is_off || was_quiet_ || copies_on_[it_.second] >= 2 ||
               (it_.at_start != 0 &&
                !(it_.at_start & ~(drive_bit(unsigned(begun_.first)) | drive_bit(unsigned(it_.second)))));
    }

    // Whether the start has found a disk that the controller could tell everything.
    bool start_knows_all() const { return it_.at_start & told_all_; }

    void start()
    {
        it_.starts_after_cut() ? rig_.cut_power() : rig_.unload();
        for (const unsigned disk : bits_in(there_ & ~it_.at_start))
            rig_.pull(disk);
        for (const unsigned disk : bits_in(it_.at_start & ~there_))
            rig_.plug(disk, rig_.disk(disk));
        there_ = it_.at_start;
        for (watched_volume &each : volumes_)
            each.note_start(start_knows_all());
        it_.starts_after_cut() ? rig_.restart() : rig_.load();
        for (watched_volume &each : volumes_) {
            if (begun_.habit == BUSY && !each.is_old_half_alone() && each.is_served())
                each.write(2);
            each.note_who_serves();
        }
    }

    void use(watched_volume &it)
    {
        if (!it.is_served_or_accepted())
            return;
        it.check_data();
        if (begun_.habit != IDLE)
            it.write(3);
        it.note_who_serves();
        msleep(QUIET_MS);
    }

    const beginning begun_;
    const continuation it_;
    rig rig_;
    std::deque<watched_volume> volumes_;
    std::atomic<u32> there_;                                        // disks in their bays
    std::atomic<unsigned> writes_{0}, copies_on_[MAX_DRIVES] = {};  // of records, since the first thing happened
    std::atomic<bool> is_armed_{false}, has_struck_{false}, is_over_{false};
    bool was_quiet_ = false;
    u32 told_all_ = 0;  // disks that were there to the end
};

// Every order of every choice from the disks.
std::vector<std::vector<unsigned>> orders_of(u32 disks)
{
    std::vector<std::vector<unsigned>> all{{}};
    for (const unsigned first : bits_in(disks))
        for (std::vector<unsigned> &rest : orders_of(disks & ~drive_bit(first))) {
            rest.insert(rest.begin(), first);
            all.push_back(rest);
        }
    return all;
}

// At most one disk is away that hadn't left before, and none where two volumes share them.
void add_comebacks(std::vector<continuation> &all, const beginning &begun, continuation it)
{
    u32 out = 0;
    for (const int event : {begun.first, it.second})
        out |= event >= 0 ? drive_bit(unsigned(event)) : 0;
    const u32 disks = drive_bit(begun.disks()) - 1;
    const unsigned others_away = begun.is_shared() ? 0 : 1;
    for (it.at_start = it.second == POWER_CUT; it.at_start <= disks; it.at_start++) {
        const u32 missing = it.at_start != 0 ? disks & ~it.at_start : out;
        if (count_bits(missing) > 2 || count_bits(missing & ~out) > others_away)
            continue;
        for (const std::vector<unsigned> &later : orders_of(missing)) {
            it.later = later;
            all.push_back(it);
        }
    }
}

std::vector<continuation> continuations_of(const beginning &begun)
{
    const unsigned writes = history(begun, {}, 0).let_both_happen();
    std::vector<continuation> all;
    for (int second = POWER_CUT; second < int(begun.disks()); second++)
        for (unsigned moment = 0; moment <= 2 * writes && (second < 0 || second != begun.first); moment++)
            add_comebacks(all, begun, {.second = second, .moment = moment});
    return all;
}

std::vector<beginning> all_beginnings()
{
    std::vector<beginning> all;
    for (const arrangement &each : ARRANGEMENTS)
        for (const host_habit habit : {IDLE, BUSY, LATE, FRESH})
            for (int first = RELOAD; first < int(each.disks()); first++)
                all.push_back({each, habit, first});
    return all;
}

class Histories : public testing::TestWithParam<beginning> {};

TEST_P(Histories, SimulatedWithPowerCuts)
{
    constexpr size_t LONG_RUN_FACTOR = 320;  // the TARVO_SEEDS of `./test long`
    const std::vector<continuation> all = continuations_of(GetParam());
    for (const u64 seed : seeds(unsigned(std::max<size_t>(8, all.size() / LONG_RUN_FACTOR + 1)))) {
        if (seed > all.size() || HasFailure())
            break;
        constexpr u64 STRIDE = 7919;  // a prime, so that the first few are of all kinds
        const continuation &it = all[seed * STRIDE % all.size()];
        SCOPED_TRACE(testing::PrintToString(it));
        history story(GetParam(), it, seed);
        story.let_both_happen();
        story.let_disks_come_back();
        story.judge();
    }
}

INSTANTIATE_TEST_SUITE_P(All, Histories, testing::ValuesIn(all_beginnings()), testing::PrintToStringParamName());

}  // namespace
}  // namespace tarvo::test
