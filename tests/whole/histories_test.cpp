// Two things happen to a volume, the second right before or after any of the writes by which the controller notes the
// first. Then disks come back, in any order or never. What the host reads must be the latest data, and that must be
// within reach wherever the disks that are there have it.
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

constexpr layout SMALL_RAID5 = {"raid5", host::raid_level::raid5, 3, 2};

struct {
    layout shape;
    unsigned spares;
} constexpr LAYOUTS[] = {{RAID1, 0}, {RAID1, 1}, {TRIPLE_MIRROR, 0}, {SMALL_RAID5, 0}, {RAID10, 0}};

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

struct beginning {
    layout shape;
    unsigned spares;
    host_habit habit;
    int first;

    unsigned disks() const { return shape.drives + spares; }
};

void PrintTo(const beginning &it, std::ostream *out)
{
    *out << it.shape.name << (it.spares ? "_spared_" : "_") << HABITS[it.habit] << "_" << name_of(it.first);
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

class history {
public:
    history(const beginning &begun, const continuation &it, u64 seed)
        : begun_(begun), it_(it), row_blocks_(STRIP_BLOCKS * begun.shape.data_drives),
          rig_({.disks = begun.disks(), .data_blocks = 1024, .seed = seed}), there_(drive_bit(begun.disks()) - 1)
    {}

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
            const thread writer("writer", [this] { keep_writing(); });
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
        if (begun_.habit == LATE && !is_off && is_served())
            write(1);
        if (!is_off)
            note_who_serves();
        if (begun_.first >= 0 && counts_as_left_behind(is_off))
            latest_ &= ~drive_bit(unsigned(begun_.first));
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
        }
    }

    void judge()
    {
        if (is_served_or_accepted())
            return check_data();
        if (!has_latest_data())
            return;

        // What is plugged in after a start may have later data than that has found, and then it takes another.
        EXPECT_TRUE(it_.at_start != 0 && !it_.later.empty()) << "out of reach until a start";
        rig_.reload();
        if (is_served_or_accepted())
            check_data();
        else
            ADD_FAILURE() << "the data is out of reach";
    }

private:
    static bool is_served()
    {
        const auto volume = host::find_volume(0);
        return volume && !host::is_down(*volume);
    }

    // As the program does it without `force`.
    static bool is_served_or_accepted()
    {
        if (const auto volume = host::find_volume(0);
            volume && volume->state == VOL_FAILED && host::can_be_accepted(*volume))
            host::accept_media(0);
        return is_served();
    }

    void create()
    {
        std::vector<unsigned> members(begun_.shape.drives), spares(begun_.spares, begun_.shape.drives);
        std::iota(members.begin(), members.end(), 0);
        host::create_volume({.level = begun_.shape.level,
                             .drives = members,
                             .strip_blocks = STRIP_BLOCKS,
                             .blocks = ROWS * row_blocks_,
                             .spares = spares,
                             .alter = never_scan});
        for (unsigned row = 0; row < ROWS; row++)
            write(row);
        msleep(100);
        if (begun_.habit == FRESH)
            rig_.reload();
        latest_ = host::to_mask(members);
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

    bytes contents(unsigned row) const { return random_blocks(row_blocks_, versions_[row] * ROWS + row); }

    bool write(unsigned row)
    {
        versions_[row]++;
        is_torn_[row] = true;  // should the power be cut
        if (!host::write_blocks(0, row * row_blocks_, contents(row)))
            return false;
        is_torn_[row] = false;
        latest_ &= there_;
        return true;
    }

    void keep_writing()
    {
        for (unsigned i = 0; begun_.habit == BUSY && !is_over_ && is_served() && write(1 + i % (ROWS - 1)); i++)
            msleep(std::min(1 + i / 8, 100u));
    }

    // The volume goes on without those that are absent. A spare or a returned member has everything once it is whole.
    void note_who_serves()
    {
        const auto volume = host::find_volume(0);
        if (!volume || host::is_down(*volume))
            return;
        latest_ &= there_;
        if (volume->state == VOL_OK)
            latest_ |= there_ & (host::to_mask(volume->members) | host::to_mask(volume->active_spares)) &
                       ~host::to_mask(volume->failed_drives);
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

    void start()
    {
        it_.starts_after_cut() ? rig_.cut_power() : rig_.unload();
        for (const unsigned disk : bits_in(there_ & ~it_.at_start))
            rig_.pull(disk);
        for (const unsigned disk : bits_in(it_.at_start & ~there_))
            rig_.plug(disk, rig_.disk(disk));
        there_ = it_.at_start;
        old_half_alone_ = !(there_ & latest_);
        it_.starts_after_cut() ? rig_.restart() : rig_.load();
        if (old_half_alone_ && is_served()) {
            latest_ = 0;  // the old half is believed, also when others come
            return;
        }
        if (begun_.habit == BUSY && is_served())
            write(2);
        note_who_serves();
    }

    bool has_latest_data() const
    {
        u32 parts = 0;
        for (const unsigned disk : bits_in(there_ & latest_))
            parts |= drive_bit(begun_.shape.has_parity() ? disk : disk % begun_.shape.data_drives);
        return count_bits(parts) >= begun_.shape.data_drives;
    }

    // An old half that is started alone is believed, and a write that is cut off can leave wrong parity or a torn
    // sector.
    void check_data()
    {
        const bool may_be_old = old_half_alone_ && !(there_ & latest_);
        for (unsigned row = 0; row < ROWS; row++)
            EXPECT_TRUE(may_be_old || is_torn_[row] || volume_holds(0, row * row_blocks_, contents(row)));
    }

    const beginning begun_;
    const continuation it_;
    const u64 row_blocks_;
    rig rig_;
    std::atomic<u32> there_, latest_{0};  // disks: in their bays, and those that have missed no write
    std::atomic<unsigned> writes_{0}, copies_on_[MAX_DRIVES] = {};  // of records, since the first thing happened
    std::atomic<bool> is_armed_{false}, has_struck_{false}, is_over_{false};
    bool old_half_alone_ = false, was_quiet_ = false;
    u64 versions_[ROWS] = {};
    bool is_torn_[ROWS] = {};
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

// At most one disk is away that hadn't left before.
void add_comebacks(std::vector<continuation> &all, const beginning &begun, continuation it)
{
    u32 out = 0;
    for (const int event : {begun.first, it.second})
        out |= event >= 0 ? drive_bit(unsigned(event)) : 0;
    const u32 disks = drive_bit(begun.disks()) - 1;
    for (it.at_start = it.second == POWER_CUT; it.at_start <= disks; it.at_start++) {
        const u32 missing = it.at_start != 0 ? disks & ~it.at_start : out;
        if (count_bits(missing) > 2 || count_bits(missing & ~out) > 1)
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
    for (const auto &[shape, spares] : LAYOUTS)
        for (const host_habit habit : {IDLE, BUSY, LATE, FRESH})
            for (int first = RELOAD; first < int(shape.drives + spares); first++)
                all.push_back({shape, spares, habit, first});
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
