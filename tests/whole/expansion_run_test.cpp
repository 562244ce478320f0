// Transformation after transformation of two volumes under load, while the power is cut, the module is reloaded and
// members are lost and replaced. No mishap goes beyond what both layouts tolerate, so no command may fail and no byte
// be wrong.
#include "tests/support/moving_volume.h"
#include "tests/support/stored_record.h"

namespace tarvo::test {
namespace {

using host::raid_level;

constexpr unsigned BAYS = 6;
constexpr u64 BLOCKS = 7000;
constexpr u64 AREA_BLOCKS = moving_rig::DATA_BLOCKS / 2;

class expansion_run {
public:
    expansion_run(u64 seed, scheduler_mode mode) : r_(seed, BAYS, mode), simulated_(mode == scheduler_mode::simulated)
    {}

    void run(unsigned rounds)
    {
        for (u64 offset : {u64{0}, AREA_BLOCKS}) {
            host::volume_request request = any_layout();
            request.offset = offset + 512;
            r_.add_volume(request, r_.pick(2) ? BLOCKS : r_.pick(BLOCKS));
        }

        // The cache is on from the second start.
        drive_caches_on_ ? turn_all_drive_caches_on() : r_.reload();
        r_.slow_disks_down(simulated_ ? r_.pick(3) * NS_PER_MS : 0);
        for (unsigned round = 0; round < rounds && !testing::Test::HasFailure(); round++) {
            SCOPED_TRACE(testing::Message() << "round " << round);
            transform_both();
            r_.check_every_block();
        }
    }

private:
    // A drive takes the setting from its configuration record, so every drive gets one from a volume that is deleted
    // again.
    void turn_all_drive_caches_on()
    {
        const unsigned unit =
            host::create_volume({.drives = {0, 1, 2, 3, 4, 5}, .strip_blocks = 16, .blocks = 96, .offset = 16368});
        turn_drive_caches_on(r_, BAYS);
        host::delete_volume(unit);
    }

    host::volume_request any_layout()
    {
        constexpr std::pair<raid_level, unsigned> SHAPES[] = {{raid_level::raid0, 1}, {raid_level::raid0, 3},
                                                              {raid_level::raid1, 2}, {raid_level::raid1, 4},
                                                              {raid_level::raid5, 3}, {raid_level::raid1_triple, 3},
                                                              {raid_level::raid5, 5}, {raid_level::raid1_triple, 6}};
        const auto [level, count] = SHAPES[r_.pick(std::size(SHAPES))];
        std::vector<unsigned> drives(BAYS);
        std::iota(drives.begin(), drives.end(), 0);
        std::ranges::shuffle(drives, std::mt19937_64(r_.pick(1000)));
        drives.resize(count);
        return {.level = level, .drives = drives, .strip_blocks = 64u << r_.pick(4), .blocks = BLOCKS};
    }

    // Returns whether both of the volume's layouts are redundant.
    bool queue_a_move(unsigned unit)
    {
        const host::volume_info now = *host::find_volume(unit);
        const host::volume_request next = any_layout();
        try {
            host::change_volume(
                unit, {next.level, next.drives, next.strip_blocks, unit * AREA_BLOCKS + r_.pick(3) * 512, BLOCKS});
        } catch (const host::configuration_refused &) {
            EXPECT_TRUE(r_.logged("overwritten before it is moved"));
            return queue_a_move(unit);
        }
        return now.level != raid_level::raid0 && next.level != raid_level::raid0;
    }

    void load_for_a_while()
    {
        const u64 end = clock_ns() + r_.pick(150 * NS_PER_MS);
        r_.keep_busy_while([end] { return clock_ns() < end; });
    }

    void cut_the_power()
    {
        std::atomic<int> commands_left = int(r_.pick(150));
        r_.on_data_command([&](const machine::ata_command &command, unsigned) {
            const auto cut = [this] { r_.cut_power(); };
            return commands_left-- == 0 ? machine::fault{.only_blocks = command.blocks() / 2, .after = cut}
                                        : machine::fault{};
        });
        // The module may keep what the host writes over and over for as long as it does so.
        const u64 end = clock_ns() + 20 * NS_PER_SECOND;
        const bool was_cut = r_.run_until_power_cut([&] { r_.keep_busy_while([end] { return clock_ns() < end; }); });
        r_.on_data_command({});
        if (was_cut)
            r_.boot_as_after_load(drive_caches_on_);
        parity_may_be_torn_ = true;
    }

    void transform_both()
    {
        // A row of RAID 5 that was cut is unprotected until a move has made its parity anew.
        const bool parity_is_whole = !std::exchange(parity_may_be_torn_, false);
        r_.clear_log();
        const bool first_is_redundant = queue_a_move(0);
        load_for_a_while();
        const bool redundant = queue_a_move(1) && first_is_redundant;

        if (redundant && parity_is_whole && r_.pick(3) != 0)
            return lose_a_drive();
        for (u64 mishaps = r_.pick(3); mishaps > 0 && !testing::Test::HasFailure(); mishaps--) {
            load_for_a_while();
            simulated_ &&r_.pick(4) != 0 ? cut_the_power() : r_.reload();
        }
        r_.finish_moves();
    }

    void lose_a_drive()
    {
        const unsigned bay = r_.pick(BAYS);
        load_for_a_while();
        r_.pull(bay);
        r_.finish_moves();
        r_.check_every_block();

        r_.plug(bay, r_.new_disk());
        EXPECT_TRUE(eventually([bay] { return host::identify_drive(bay).has_value(); }));
        for (unsigned unit : {0, 1})
            EXPECT_TRUE(reaches_state(unit, VOL_OK));
    }

    moving_rig r_;
    const bool simulated_;
    const bool drive_caches_on_ = r_.pick(3) == 0;
    bool parity_may_be_torn_ = false;
};

TEST(ExpansionRun, SimulatedWithPowerCuts)
{
    for (const u64 seed : seeds(2)) {
        expansion_run(seed, scheduler_mode::simulated).run(6);
        ASSERT_FALSE(HasFailure());
    }
}

TEST(RealThreads, ExpansionRun)
{
    for (const u64 seed : seeds(1))
        expansion_run(seed, scheduler_mode::real).run(4);
}

}  // namespace
}  // namespace tarvo::test
