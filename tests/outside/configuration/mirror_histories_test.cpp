// The disks of a mirror part, go on alone, with spares or with new disks, and come home. Whatever has happened to them,
// the volume shows the latest write that any of them has, or nothing if two of them have gone different ways.
#include <map>

#include "tests/support/management_calls.h"
#include "tests/support/travelling_disks.h"

namespace tarvo::test {
namespace {

constexpr u64 DATA_BLOCKS = 64;

class mirror_history {
public:
    explicit mirror_history(u64 seed) : random_(seed), disks_(seed) {}

    void begin()
    {
        const bool triple = chance(20), spared = chance(75);
        disks_.start("abcd");
        host::create_volume({.level = triple ? host::raid_level::raid1_triple : host::raid_level::raid1,
                             .drives = triple ? std::vector{0u, 1u, 2u} : std::vector{0u, 1u},
                             .strip_blocks = 16,
                             .blocks = DATA_BLOCKS,
                             .spares = spared ? std::vector{3u} : std::vector<unsigned>{},
                             .alter = never_scan});
        story_ = triple ? "triple" : "pair";
        story_ += spared ? " with spare d: " : ": ";
        write();
        if (chance(30))
            part();
        stop();
    }

    void go_on()
    {
        const std::string bays = choose_bays();
        const std::map<char, u64> before = versions_of(bays);
        const unsigned nvram = random_() % 2;
        story_ += "| " + bays + (nvram ? "' " : " ");
        disks_.start(bays, {.nvram = nvram});
        in_bay_ = bays;

        // The disks' versions are a line, or they part somewhere.
        u64 latest = 0;
        bool parted = false;
        for (const auto &[name, version] : before)
            if (follows(version, latest))
                latest = version;
        for (const auto &[name, version] : before)
            parted |= !follows(latest, version);

        const u64 shown = version_shown();
        if (shown != 0) {
            EXPECT_FALSE(parted) << "served although they have gone different ways\n" << story_;
            EXPECT_EQ(shown, latest) << "old data\n" << story_;
            story_ += "=" + std::to_string(shown) + " ";
            for (unsigned act = random_() % 3; act > 0; act--)
                chance(60) ? write() : part();
        } else {
            story_ += parted ? "refused " : "nothing ";
        }
        settle();
        stop();
        for (const auto &[name, version] : before) {
            EXPECT_TRUE(follows(version_on(name), version)) << name << " has lost " << version << "\n" << story_;
            if (!has_record(name)) {
                const std::map<char, u64> kept = versions_of(std::string("abcdefghij").substr(0, next_ - 'a'));
                EXPECT_TRUE(std::ranges::any_of(kept, [&](const auto &disk) { return follows(disk.second, version); }))
                    << name << " has left the volume with the only copy of " << version << "\n"
                    << story_;
            }
        }
    }

private:
    bool chance(unsigned percent) { return random_() % 100 < percent; }

    // A disk is mostly found where it was.
    std::string choose_bays()
    {
        std::string bays = "....";
        for (char name = 'a'; name < next_; name++) {
            if (!chance(45))
                continue;
            const unsigned home = (name - 'a') % bays.size();
            const unsigned bay = chance(85) ? home : random_() % bays.size();
            if (bays[bay] == '.')
                bays[bay] = name;
        }
        return bays == "...." ? "a..." : bays;
    }

    void write()
    {
        const u64 version = parents_.size();
        const u64 parent = version_shown();
        if (host::write_blocks(0, 0, contents(version)) && host::flush_volume(0)) {
            parents_.push_back(parent);
            story_ += "w" + std::to_string(version) + " ";
        }
    }

    // A disk is pulled, and perhaps a new one takes its place.
    void part()
    {
        const unsigned bay = random_() % 4;
        if (in_bay_[bay] == '.')
            return;
        disks_->pull(bay);
        story_ += "-" + std::string(1, in_bay_[bay]) + " ";
        EXPECT_TRUE(eventually([=] { return !host::identify_drive(bay); }));
        in_bay_[bay] = '.';
        if (chance(40) && next_ < 'j') {
            in_bay_[bay] = next_++;
            disks_->plug(bay, disks_[in_bay_[bay]]);
            story_ += "+" + std::string(1, in_bay_[bay]) + " ";
        }
        settle();
    }

    void settle()
    {
        msleep(30'000);
        EXPECT_TRUE(eventually([] {
            const auto volume = host::find_volume(0);
            return !volume || (volume->state != VOL_REBUILDING && volume->state != VOL_NEEDS_REBUILD);
        })) << story_;
    }

    void stop() { disks_.stop(); }

    // The version is in every block.
    static bytes contents(u64 version)
    {
        bytes data(DATA_BLOCKS * machine::SECTOR_BYTES);
        for (size_t at = 0; at < data.size(); at += machine::SECTOR_BYTES)
            store_be64(&data[at], version);
        return data;
    }

    u64 version_shown()
    {
        bytes data(DATA_BLOCKS * machine::SECTOR_BYTES);
        return host::find_volume(0) && host::read_blocks(0, 0, data) ? load_be64(data.data()) : 0;
    }

    u64 version_on(char name) { return load_be64(disks_[name].peek(0, 1).data()); }

    bool has_record(char name) { return !stored_record(disks_[name]).is_blank(); }

    // Of those that belong to the volume. One that another has replaced for good loses its record, not its data.
    std::map<char, u64> versions_of(const std::string &names)
    {
        std::map<char, u64> versions;
        for (const char name : names)
            if (name != '.' && has_record(name) && version_on(name) != 0)
                versions[name] = version_on(name);
        return versions;
    }

    // `later` was written over `earlier`, or is the same.
    bool follows(u64 later, u64 earlier) const
    {
        while (later > earlier)
            later = parents_[later];
        return later == earlier;
    }

    std::mt19937_64 random_;
    travelling_disks disks_;
    std::string in_bay_ = "abcd";
    char next_ = 'e';
    std::vector<u64> parents_ = {0};
    std::string story_;
};

TEST(MirrorHistories, ShowTheLatestWriteOrNothing)
{
    for (const u64 seed : seeds(6)) {
        SCOPED_TRACE(command_to_repeat(seed));
        mirror_history history(seed);
        history.begin();
        for (int start = 0; start < 16 && !testing::Test::HasFailure(); start++)
            history.go_on();
    }
}

}  // namespace
}  // namespace tarvo::test
