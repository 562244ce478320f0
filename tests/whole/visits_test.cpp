// Some of a volume's disks leave, one after the other, and another machine is started with them, while their own may go
// on without them. Or that happens to copies of their images, which are put back later. Then disks come back, in any
// order or never. What the host reads must be the latest data of one line of writes, never old and new mixed, and that
// must be within reach wherever the disks that are there have it.
//
// `./test long` goes through all such histories, and `./test` through some of each beginning.
#include <map>
#include <numeric>
#include <set>

#include "firmware/base/bit_set.h"
#include "host/repair.h"
#include "tests/support/guarded_volume.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"
#include "tests/whole/disk_sets.h"

namespace tarvo::test {
namespace {

struct household {
    const char *name;
    layout shape;
    std::vector<std::string> travellers;  // the choices, each in the order in which they leave
    unsigned spares = 0;
    bool has_neighbour = false;  // a volume on a disk of its own

    std::string disks() const { return std::string("abcd").substr(0, shape.drives + spares); }
};

const household HOUSEHOLDS[] = {
    {"raid1", RAID1, {"a", "b", "ab", "ba"}},
    {"raid1_beside_another", RAID1, {"a", "b", "ab", "ba"}, 0, true},
    {"raid1_spared", RAID1, {"a", "ab", "ac", "ca"}, 1},
    {"triple", TRIPLE_MIRROR, {"a", "ab", "ba"}},
    {"raid5", SMALL_RAID5, {"a", "ab", "cba"}},
    {"raid10", RAID10, {"a", "ab", "ac"}},
};

// When the host writes at home, and what happens to the disks elsewhere.
enum habit { NEVER, BEFORE, AFTER };
enum visit { UNTOUCHED, STARTED, MOVED, WRITTEN };
constexpr const char *HABITS[] = {"idle", "written_before", "written_after"};
constexpr const char *VISITS[] = {"untouched", "started", "started_in_other_bays", "written"};

struct beginning {
    household home;
    habit writes;
    visit there;
};

void PrintTo(const beginning &it, std::ostream *out)
{
    *out << it.home.name << "_" << HABITS[it.writes] << "_" << VISITS[it.there];
}

struct journey {
    std::string travellers;
    bool are_copies;
    std::string at_start;  // the disks that a start finds then. Empty: there is none
    std::string later;     // plugged in one after the other
};

void PrintTo(const journey &it, std::ostream *out)
{
    *out << (it.are_copies ? "copies of " : "away: ") << it.travellers;
    if (!it.at_start.empty())
        *out << "; start with " << it.at_start;
    for (const char disk : it.later)
        *out << "; " << disk << " comes";
}

// What has happened to a volume, a letter for each write and for each change of the disks that serve it. Those of the
// other machine are small. One past has gone on from another if it begins with that.
using past = std::string;

past until_last_write(const past &it)
{
    return it.substr(0, it.find_last_of("Ww") + 1);
}

constexpr unsigned STRIP_BLOCKS = 16, ROWS = 6, QUIET_MS = 2000;
constexpr char NEIGHBOUR = 'e';

class history {
public:
    history(const beginning &begun, const journey &it, u64 seed)
        : begun_(begun), it_(it), row_blocks_(STRIP_BLOCKS * begun.home.shape.data_drives), away_(seed), home_(seed)
    {}

    // There can be only one machine at a time. So the disks leave and make their visit, and then all is told again from
    // the same seed, up to their return.
    void tell()
    {
        let_them_leave();
        const std::vector<bytes> left = machine_->contents(it_.travellers);
        if (begun_.there != UNTOUCHED)
            visit_another_machine();
        machine_->stop();
        const std::map<char, memory> visited = std::exchange(disks_, {});

        machine_ = &home_;
        let_them_leave();
        ASSERT_TRUE(machine_->contents(it_.travellers) == left) << "the same seed has told another story";
        if (it_.are_copies) {
            start(begun_.home.disks());
            if (begun_.writes == AFTER)
                write();
        }
        for (const char disk : it_.travellers)
            disks_[disk] = visited.at(disk);
        have_travelled_ = true;
        come_back();
        judge();
    }

private:
    // ---- What happens.

    void let_them_leave()
    {
        create();
        start(begun_.home.disks());
        if (begun_.writes == BEFORE)
            write();
        if (it_.are_copies)
            return machine_->stop();
        for (const char disk : it_.travellers) {
            (*machine_)->pull(bay_of(disk));
            std::erase(there_, disk);
            msleep(QUIET_MS);
            look();
            if (begun_.writes == AFTER)
                write();
        }
    }

    void create()
    {
        there_ = begun_.home.disks();
        machine_->start(begun_.home.has_neighbour ? "ab..e" : there_);
        std::vector<unsigned> members(begun_.home.shape.drives), spares(begun_.home.spares, begun_.home.shape.drives);
        std::iota(members.begin(), members.end(), 0);
        identifier_ = identifier_of(host::create_volume({.level = begun_.home.shape.level,
                                                         .drives = members,
                                                         .strip_blocks = STRIP_BLOCKS,
                                                         .blocks = ROWS * row_blocks_,
                                                         .spares = spares,
                                                         .alter = never_scan}));
        if (begun_.home.has_neighbour)
            const filled_volume neighbours({.drives = {bay_of(NEIGHBOUR)}});
        past_ = "-";
        is_served_ = true;
        write();
    }

    void visit_another_machine()
    {
        is_elsewhere_ = true;
        start(it_.travellers);
        if (begun_.there == WRITTEN) {
            accept();
            write();
        }
        is_elsewhere_ = false;
    }

    void come_back()
    {
        if (!it_.at_start.empty())
            start(it_.at_start);
        for (const char disk : it_.later) {
            // A running volume takes what is plugged in for a new disk. The program asks the host first.
            if (is_served_)
                disks_.erase(disk);
            there_ += disk;
            (*machine_)->plug(bay_of(disk), image_of(disk));
            std::ignore = eventually([=, this] { return host::identify_drive(bay_of(disk)).has_value(); }, 20);
            msleep(QUIET_MS);
            look();
        }
    }

    void start(const std::string &disks)
    {
        past_.clear();
        is_served_ = false;
        there_ = disks;
        if (begun_.home.has_neighbour && !is_elsewhere_ && disks.find(NEIGHBOUR) == disks.npos)
            there_ += NEIGHBOUR;
        machine_->start("", {.nvram = is_elsewhere_, .load = false});
        for (const char disk : there_)
            (*machine_)->plug(bay_of(disk), image_of(disk));
        (*machine_)->load();
        msleep(QUIET_MS);
        look();
    }

    unsigned bay_of(char disk) const { return unsigned(disk - 'a') + (is_elsewhere_ && begun_.there == MOVED); }

    machine::disk &image_of(char disk)
    {
        const bool has_travelled = have_travelled_ && it_.travellers.find(disk) != it_.travellers.npos;
        return (has_travelled ? away_ : *machine_)[disk];
    }

    // ---- What the host does and sees.

    bytes contents(const past &of, unsigned row) const
    {
        return random_blocks(row_blocks_, std::hash<past>()(until_last_write(of)) % 1'000'000 * ROWS + row);
    }

    bool holds_data_of(const past &it, unsigned unit) const
    {
        for (unsigned row = 0; row < ROWS; row++)
            if (!volume_holds(unit, row * row_blocks_, contents(it, row)))
                return false;
        return true;
    }

    void write()
    {
        if (!is_served_)
            return;
        const host::volume_info volume = find_volume_by(identifier_).value();
        past_ += is_elsewhere_ ? 'w' : 'W';
        for (unsigned row = 0; row < ROWS; row++)
            EXPECT_TRUE(ok(host::write_blocks(volume.unit, row * row_blocks_, contents(past_, row))));
        note_who_serves(volume);
    }

    // As the program does it without `force`.
    void accept()
    {
        const auto volume = find_volume_by(identifier_);
        if (!volume || volume->state != VOL_FAILED || !host::can_be_accepted(*volume))
            return;
        host::accept_media(volume->unit);
        look();
    }

    void look()
    {
        const auto volume = find_volume_by(identifier_);
        const bool was_served = std::exchange(is_served_, volume && is_served(volume->state));
        if (!is_served_)
            return volume ? tell_outdated(*volume) : void();
        if (!was_served)
            find_past(volume->unit);
        EXPECT_TRUE(holds_data_of(past_, volume->unit)) << "old and new data are mixed";
        note_who_serves(*volume);
    }

    // ---- What is known of the past.

    struct memory {
        past heard;     // by the record on the disk
        bool has_data;  // of that
    };

    // The volume must have gone on from the latest data of which any disk has heard. Only a side that has been parted
    // from the others, and has none of its data here, can wait.
    void find_past(unsigned unit)
    {
        past_ = "-";
        for (const char disk : there_)
            if (const auto &[heard, has_data] = disks_[disk];
                has_data && heard.size() > past_.size() && holds_data_of(heard, unit))
                past_ = heard;
        for (const char disk : there_) {
            const auto &[heard, has_data] = disks_[disk];
            EXPECT_TRUE(past_.starts_with(until_last_write(heard)) || (!heard.starts_with(past_) && !has_data))
                << disk << " has heard of " << heard << ", and the volume is served with " << past_;
        }
    }

    std::string disks_in(u32 bays) const
    {
        std::string disks = there_;
        std::erase_if(disks, [&](char disk) { return !(bays & drive_bit(bay_of(disk))); });
        return disks;
    }

    static u32 bays_of(const host::volume_info &it) { return host::to_mask(it.members) | host::to_mask(it.spares); }

    void note_who_serves(const host::volume_info &it)
    {
        const std::string serving = disks_in((host::to_mask(it.members) | host::to_mask(it.active_spares)) &
                                             ~host::to_mask(it.failed_drives) & ~host::to_mask(it.drives_to_rebuild));
        const char change = char((is_elsewhere_ ? 'a' : 'A') + set_of(serving));
        if (past_[past_.find_last_not_of("Ww")] != change)
            past_ += change;
        for (const char disk : disks_in(bays_of(it) | drive_bit(bay_of(NEIGHBOUR))))
            disks_[disk] = {past_, serving.find(disk) != serving.npos};
    }

    // A controller tells the disks of a failed volume which of them aren't the latest, if it knows.
    void tell_outdated(const host::volume_info &volume)
    {
        for (const char disk : there_)
            if (const past &it = disks_[disk].heard; past_.empty() && std::ranges::all_of(there_, [&](char other) {
                                                         return it.starts_with(disks_[other].heard);
                                                     }))
                past_ = it;
        for (const char disk : disks_in(bays_of(volume)))
            if (const past heard = disks_[disk].heard; heard != past_ && past_.starts_with(heard))
                disks_[disk] = {past_, false};
    }

    // ---- What must hold in the end.

    // What is plugged in after a start may have later data than that has found, and then it takes another.
    bool is_within_reach()
    {
        accept();
        if (!is_served_) {
            start(there_);
            accept();
        }
        if (!is_served_)
            return false;
        write();
        start(there_);
        EXPECT_TRUE(is_served_) << "the next start has lost it";
        return true;
    }

    // When sides have gone on without each other, all but one have to be taken out. A disk that has left counts as
    // behind, written or not: its record can't say. And a side that was only served is refused when another was
    // written.
    void judge()
    {
        if (is_within_reach())
            return;
        const std::string all = there_;
        std::set<past> sides;
        for (const char disk : all)
            sides.insert(disks_[disk].heard);
        for (const past &side : sides) {
            there_ = all;
            const bool is_outdated = std::ranges::any_of(sides, [&](const past &other) {
                const past data = until_last_write(side);
                return other != side &&
                       (other.starts_with(side) || (other.starts_with(data) && until_last_write(other) != data));
            });
            if (is_outdated || !suffice(side))
                continue;
            std::erase_if(there_, [&](char disk) { return !side.starts_with(disks_[disk].heard); });
            if (there_ != all)
                start(there_);
            EXPECT_TRUE(there_ != all && is_within_reach()) << "out of reach: " << side;
        }
    }

    bool suffice(const past &side)
    {
        const layout &shape = begun_.home.shape;
        u32 parts = 0;
        for (const char disk : there_)
            if (disks_[disk].heard == side && disks_[disk].has_data)
                parts |= drive_bit(unsigned(disk - 'a') % (shape.has_parity() ? shape.drives : shape.data_drives));
        return count_bits(parts) >= shape.data_drives;
    }

    const beginning begun_;
    const journey it_;
    const u64 row_blocks_;
    travelling_disks away_, home_;
    travelling_disks *machine_ = &away_;
    bool is_elsewhere_ = false, have_travelled_ = false, is_served_ = false;
    bytes identifier_;
    std::string there_;  // the disks in their bays
    past past_;          // of the volume, as far as this start knows
    std::map<char, memory> disks_;
};

// Every order of every choice from the disks.
std::vector<std::string> orders_of(const std::string &disks)
{
    std::vector<std::string> all{""};
    for (const char first : disks) {
        std::string others = disks;
        std::erase(others, first);
        for (const std::string &rest : orders_of(others))
            all.push_back(first + rest);
    }
    return all;
}

// A start finds all disks but two at most, and at least one of those that were away comes back.
std::vector<journey> journeys_of(const beginning &begun)
{
    const std::string disks = begun.home.disks();
    std::vector<journey> all;
    for (const std::string &travellers : begun.home.travellers) {
        if (std::ranges::is_sorted(travellers) && travellers != disks)
            all.push_back({travellers, true, disks, ""});
        for (const std::string &at_start : orders_of(disks)) {
            if (!std::ranges::is_sorted(at_start) || (!at_start.empty() && at_start.size() + 2 < disks.size()))
                continue;
            std::string out = at_start.empty() ? travellers : disks;
            std::erase_if(out, [&](char disk) { return at_start.find(disk) != at_start.npos; });
            for (const std::string &later : orders_of(out))
                if ((at_start + later).find_first_of(travellers) != std::string::npos)
                    all.push_back({travellers, false, at_start, later});
        }
    }
    return all;
}

std::vector<beginning> all_beginnings()
{
    std::vector<beginning> all;
    for (const household &home : HOUSEHOLDS)
        for (const habit writes : {NEVER, BEFORE, AFTER})
            for (const visit there : {UNTOUCHED, STARTED, MOVED, WRITTEN})
                all.push_back({home, writes, there});
    return all;
}

class VisitHistories : public testing::TestWithParam<beginning> {};

TEST_P(VisitHistories, SimulatedWithPowerCuts)
{
    const std::vector<journey> all = journeys_of(GetParam());
    for (const u64 seed : seeds(2)) {
        if (seed > all.size() || HasFailure())
            break;
        constexpr u64 STRIDE = 7919;  // a prime, so that the first few are of all kinds
        const journey &it = all[seed * STRIDE % all.size()];
        SCOPED_TRACE(testing::PrintToString(it));
        history(GetParam(), it, seed).tell();
    }
}

INSTANTIATE_TEST_SUITE_P(All, VisitHistories, testing::ValuesIn(all_beginnings()), testing::PrintToStringParamName());

}  // namespace
}  // namespace tarvo::test
