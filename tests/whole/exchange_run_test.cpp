// Disks leave, return and are exchanged while volumes are written, degraded or rebuilt, and the power fails in the
// saves of all that. Each start finds some of the disks, in whatever bays, beside strangers. A volume gives its last
// acknowledged data or an error, also when the host has accepted what is there.
#include <random>

#include "host/repair.h"
#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"
#include "tests/whole/disk_sets.h"

namespace tarvo::test {
namespace {

using host::raid_level;

// Six of the ten disks, 'a' to 'f', are in the seven bays at first. The others, 'g' to 'j', are
// strangers until plug_a_disk() draws them.
constexpr unsigned DISKS = 10;
constexpr unsigned BAYS = 7;
constexpr unsigned STARTS = 20;
constexpr u64 BLOCKS = 192;

// The model of one volume. write() keeps what it must read as, and observe() which disks hold
// that; from both, check_volumes() knows when to ask for an accept and what a read may give.
struct exchanged_volume {
    bytes identifier;
    raid_level level;
    bytes data;                     // as last acknowledged
    std::vector<bytes> unanswered;  // as it would be with the writes since then
    disk_set latest = 0;            // the disks that served it last
    disk_set ever = 0;              // those that have served it at any time
    bool is_down = false;           // so that it can't go on without them
    bool has_gone_on = false;       // with others, by a record that some disks may have got
};

// One run: create the volumes, then stop, start with other disks in the bays, check, and do a few
// random deeds, STARTS times over. Character n of bays_ is the disk in bay n. It must follow each
// pull and plug, since disk sets are worked out through it.
class exchange_run {
public:
    explicit exchange_run(u64 seed) : dice_(seed), disks_(seed) {}

    void run()
    {
        create_volumes(1 + pick(3));
        for (unsigned start = 0; start < STARTS && !testing::Test::HasFailure(); start++) {
            stop();
            start_somewhere();
            check_volumes();
            for (u64 deeds = pick(5); deeds > 0 && !testing::Test::HasFailure(); deeds--)
                do_something();
        }
        if (testing::Test::HasFailure())
            ADD_FAILURE() << story_;
    }

    // Counts the reads tried by verify(), so that the test can tell a run whose volumes were never
    // up.
    unsigned served = 0;

private:
    u64 pick(u64 count) { return dice_() % count; }

    // ---- The volumes.

    void create_volumes(u64 count)
    {
        bays_ = "abcdef.";
        disks_.start(bays_);
        for (unsigned number = 0; number < count; number++) {
            constexpr raid_level LEVELS[] = {raid_level::raid5, raid_level::raid5, raid_level::raid1,
                                             raid_level::raid1_triple};
            const raid_level level = LEVELS[pick(std::size(LEVELS))];
            std::vector<unsigned> drives{0, 1, 2};
            if (level == raid_level::raid1)
                drives.pop_back();
            // The second volume may take drives 2 to 4 instead and then shares at most 'c' with
            // the first. Drive 5 is never a member, so it is free to be the spare.
            if (number == 1 && pick(2))
                for (unsigned &drive : drives)
                    drive += 2;
            // Offsets of 0, 256 and 512 lie further apart than the 192 blocks of a volume, so
            // volumes can share drives without overlapping.
            host::volume_request request{
                .level = level, .drives = drives, .strip_blocks = 16, .blocks = BLOCKS, .offset = number * 256};
            if (pick(3) != 0)
                request.spares = {5};
            const bool spares_roam = pick(5) == 0;
            request.alter = [=](config_buffer &buffer) {
                never_scan(buffer);
                if (spares_roam)
                    buffer.more_unit_flags = UNIT_ROAMING_SPARES;
            };
            const unsigned unit = host::create_volume(request);
            volumes_.push_back({identifier_of(unit), level, bytes(BLOCKS * machine::SECTOR_BYTES)});
            story_ += std::string(" +raid") + host::level_name(level) + "/" + bays_[drives[0]] +
                      (request.spares.empty() ? "" : "+f") + (spares_roam ? "r" : "");
            write(volumes_.back(), 0, BLOCKS);
        }
    }

    std::optional<host::volume_info> find_served(const exchanged_volume &volume)
    {
        const auto info = find_volume_by(volume.identifier);
        return info && is_served(info->state) ? info : std::nullopt;
    }

    // The disks that hold the volume's data in full: a failed drive may have missed writes, and
    // one to be rebuilt hasn't got them yet.
    disk_set serving(const host::volume_info &info) const
    {
        return (disks_in(info.members, bays_) | disks_in(info.active_spares, bays_)) &
               ~disks_in(info.failed_drives, bays_) & ~disks_in(info.drives_to_rebuild, bays_);
    }

    static bool suffices(const exchanged_volume &volume, disk_set disks)
    {
        return std::popcount(disks) >= (volume.level == raid_level::raid5 ? 2 : 1);
    }

    // The end of a rebuild may not be on the disks yet.
    void observe()
    {
        const bool was_rebuilt = disks_->logged("Ending rebuild");
        for (exchanged_volume &volume : volumes_) {
            const auto info = find_served(volume);
            // A volume that isn't served keeps its latest and ever as they were, for these are the
            // disks it has to come back with.
            volume.is_down = !info;
            if (info && suffices(volume, serving(*info))) {
                volume.latest = serving(*info);
                volume.ever |= volume.latest;
                // Assigned, not or-ed, so that stop() can clear the log, wait and observe again to
                // take the mark back. The log is not searched by volume, so one ended rebuild
                // marks each volume that is served.
                volume.has_gone_on = was_rebuilt;
            }
        }
    }

    void stop()
    {
        observe();
        disks_->clear_log();
        msleep(300);  // what has ended by now is on the disks then
        observe();
        pick(4) ? disks_->cut_power() : disks_->unload();
        // Looks at the log once more, for a rebuild that ended after the last observe().
        note_stop();
    }

    // Nothing has been written since observe(), but the record may say that a volume runs on other disks now.
    void note_stop()
    {
        for (exchanged_volume &volume : volumes_)
            volume.has_gone_on |=
                !volume.is_down && (disks_->logged("Ending rebuild") || (volume.latest & ~set_of(bays_)));
    }

    void write(exchanged_volume &volume, u64 first, u64 count)
    {
        const auto info = find_served(volume);
        if (!info)
            return;
        bytes next = volume.data;
        const bytes fresh = random_blocks(count, dice_());
        std::ranges::copy(fresh, next.begin() + long(first * machine::SECTOR_BYTES));
        // Noted before it is sent: if the command fails, its blocks may still have reached the
        // disks, so either content is allowed.
        volume.unanswered.push_back(next);
        const bool done = bool(host::write_blocks(info->unit, first, fresh));
        story_ += (done ? " w" : " w?") + std::to_string(&volume - volumes_.data());
        if (done) {
            volume.data = next;
            volume.unanswered.clear();
            observe();
        }
    }

    void verify(const exchanged_volume &volume, unsigned unit)
    {
        served++;
        bytes data(volume.data.size());
        const host::outcome result = host::read_blocks(unit, 0, data);
        // An error is excused only when the volume is no longer served; one that is served must be
        // readable.
        if (!result && !find_served(volume))
            return;  // a disk that it needs was just being pulled
        EXPECT_TRUE(ok(result));
        // Compared block by block, as a write that was cut off may be on the disks in part: of 40
        // blocks, 10 may be new and 30 old.
        for (size_t at = 0; at < data.size(); at += machine::SECTOR_BYTES) {
            const auto agrees = [&](const bytes &other) {
                return memcmp(&data[at], &other[at], machine::SECTOR_BYTES) == 0;
            };
            if (!agrees(volume.data) && std::ranges::none_of(volume.unanswered, agrees)) {
                ADD_FAILURE() << "volume " << &volume - volumes_.data() << " has wrong data in block "
                              << at / machine::SECTOR_BYTES;
                return;
            }
        }
    }

    // ---- The starts.

    // Nobody can tell that former members are stale when none of the latest is beside them.
    bool is_fair(disk_set present) const
    {
        return std::ranges::all_of(volumes_, [=](const auto &volume) { return (volume.latest & present) != 0; });
    }

    std::string deal_disks()
    {
        disk_set latest = 0;
        for (const exchanged_volume &volume : volumes_)
            latest |= volume.latest;
        std::string dealt = bays_;
        // Latest disks are away in 0, 20 or 40 of 100 draws, at the same rate for all of them in
        // one deal; others in 50.
        const u64 absence = pick(3) * 20;
        for (char name = 'a'; name < char('a' + DISKS); name++) {
            const bool is_latest = latest & set_of({&name, 1});
            if (pick(100) < (is_latest ? absence : 50)) {
                std::ranges::replace(dealt, name, '.');
            } else if (dealt.find(name) == dealt.npos && (is_latest || (name < next_ && pick(2)))) {
                // A disk goes to its own bay if that is empty, 'c' to bay 2, else to the first
                // empty one; 'h' to 'j' have no bay of their own. With no bay free it stays out.
                const size_t home = size_t(name - 'a');
                const size_t free = home < BAYS && dealt[home] == '.' ? home : dealt.find('.');
                if (free != dealt.npos)
                    dealt[free] = name;
            }
        }
        if (pick(5) == 0)
            std::ranges::shuffle(dealt, dice_);
        return is_fair(set_of(dealt)) ? dealt : deal_disks();
    }

    bool run_until_cut_save(const std::function<void()> &work)
    {
        const u32 blocks_taken = pick(3) == 0 ? u32(pick(stored_record::BLOCKS)) : 0;
        const bool cut = disks_.run_until_cut_save(int(pick(12)), work, blocks_taken);
        if (cut)
            note_stop();
        story_ += cut ? " cut" : " not cut";
        return cut;
    }

    void start_somewhere()
    {
        // Three times in four the start loads at once and the loop ends. Otherwise the load runs
        // with a save to be cut, and if that happens the machine is down and the disks are dealt
        // again.
        for (bool cut = true; cut;) {
            bays_ = deal_disks();
            const machine_choice choice{.nvram = pick(5) == 0, .load = pick(4) != 0};
            story_ += "\n[" + bays_ + (choice.nvram ? "]'" : "]");
            disks_.start(bays_, choice);
            cut = !choice.load && run_until_cut_save([&] { disks_->load(); });
        }
    }

    void check_volumes()
    {
        for (exchanged_volume &volume : volumes_) {
            const auto info = find_volume_by(volume.identifier);
            story_ += std::string(" ") + (info ? info->state_name() : "gone");
            if (info)
                accept_if_complete(volume, *info);
            if (const auto now = find_served(volume))
                verify(volume, now->unit);
        }
        observe();
        // Blocks of an unanswered write may hold old or new data. Writing the whole volume anew
        // settles them, so that later checks are exact.
        for (exchanged_volume &volume : volumes_)
            if (!volume.unanswered.empty())
                write(volume, 0, BLOCKS);
    }

    // The controller's `accept` takes a new disk in a member's place, but no member that has missed writes. It refuses
    // when the data is on a disk in another bay, or when a lost member has yet to be replaced.
    void accept_if_complete(const exchanged_volume &volume, const host::volume_info &info)
    {
        const disk_set in_place = (disks_in(info.members, bays_) | disks_in(info.active_spares, bays_)) &
                                  ~disks_in(info.failed_drives, bays_);
        // Accepting is tried only when the volume has failed, each of its latest disks is in some
        // bay and no disk in a member's place is a stranger to it. With latest disks 'a', 'b' and
        // 'c' and the bays "ab.d...", 'c' is missing and nothing is asked.
        if (info.state != VOL_FAILED || volume.has_gone_on || (volume.latest & ~set_of(bays_)) ||
            (in_place & ~volume.ever))
            return;
        const bool done = bool(host::bmic_write(BMIC_ACCEPT_MEDIA, {}, {.unit = u8(info.unit)}));
        story_ += done ? " accepted" : " not accepted";
    }

    // ---- Between the starts.

    bool survives_without(disk_set gone)
    {
        return std::ranges::all_of(volumes_, [&](const exchanged_volume &volume) {
            const auto info = find_served(volume);
            return !info || !(serving(*info) & gone) || suffices(volume, serving(*info) & ~gone);
        });
    }

    void pull_a_disk()
    {
        const unsigned bay = unsigned(pick(BAYS));
        const disk_set gone = disks_in({bay}, bays_);
        // An empty bay gives no disk and ends the deed. A pull that would bring a volume down is
        // let through one time in three.
        if (!gone || (!survives_without(gone) && pick(3) != 0))
            return;
        story_ += std::string(" -") + bays_[bay];
        // Before bays_ changes, as serving() finds the disk's name through it.
        observe();
        bays_[bay] = '.';
        disks_->pull(bay);
        msleep(unsigned(pick(2) * pick(3000)));
        if (pick(3) != 0) {
            EXPECT_TRUE(eventually([&] { return !host::identify_drive(bay); }));
        }
        // A volume that goes on without the disk may take writes that the disk misses, so it no
        // longer counts as latest. Where the others don't suffice it stays, as the volume needs it
        // to come back.
        for (exchanged_volume &volume : volumes_)
            if (find_served(volume) && suffices(volume, volume.latest & ~gone))
                volume.latest &= ~gone;
    }

    void plug_a_disk()
    {
        unsigned bay = unsigned(pick(BAYS));
        // One time in four, while there are any left, the next stranger, which counts as known
        // from then on even if it finds no bay below; else one of the known disks.
        const char name = pick(4) == 0 && next_ < char('a' + DISKS) ? next_++ : char('a' + pick(u64(next_ - 'a')));
        if (const unsigned home = unsigned(name - 'a'); pick(2) && home < BAYS && bays_[home] == '.')
            bay = home;
        if (bays_[bay] != '.' || bays_.find(name) != bays_.npos)
            return;
        story_ += std::string(" +") + name + "@" + std::to_string(bay);
        disks_->plug(bay, disks_[name]);
        bays_[bay] = name;
    }

    void rest()
    {
        constexpr unsigned PAUSES_MS[] = {1, 20, 300, 5'000, 10'000, 10'200, 11'000, 40'000};
        const unsigned pause = PAUSES_MS[pick(std::size(PAUSES_MS))];
        story_ += " " + std::to_string(pause) + "ms";
        msleep(pause);
        observe();
    }

    void exchange_until_cut_save()
    {
        const bool cut = run_until_cut_save([&] {
            pick(3) ? pull_a_disk() : plug_a_disk();
            rest();
            plug_a_disk();
            rest();
        });
        if (cut) {
            start_somewhere();
            check_volumes();
        }
    }

    void do_something()
    {
        // Of 13 draws: 1 cut save, 3 pulls, 3 plugs, 2 rests, 3 writes and 1 check.
        const u64 deed = pick(13);
        if (deed == 12) {
            check_volumes();
        } else if (deed == 0) {
            exchange_until_cut_save();
        } else if (deed < 4) {
            pull_a_disk();
        } else if (deed < 7) {
            plug_a_disk();
        } else if (deed < 9) {
            rest();
        } else {
            // The range ends inside the volume: from block 180 only 12 are left, so the count is 1
            // to 12; further from the end it is 1 to 40.
            const u64 first = pick(BLOCKS);
            write(volumes_[pick(volumes_.size())], first, 1 + pick(std::min<u64>(BLOCKS - first, 40)));
        }
    }

    std::mt19937_64 dice_;
    travelling_disks disks_;
    std::vector<exchanged_volume> volumes_;
    std::string bays_;
    std::string story_;
    char next_ = 'g';
};

TEST(ExchangeRun, SimulatedWithPowerCuts)
{
    for (const u64 seed : seeds(2)) {
        exchange_run run(seed);
        run.run();
        ASSERT_FALSE(testing::Test::HasFailure()) << command_to_repeat(seed);
        EXPECT_GT(run.served, 0u);
    }
}

}  // namespace
}  // namespace tarvo::test
