// A mirror's disks leave one after the other under load, and come back in any order, also over starts and power cuts.
// Whenever the controller takes the volume back, by itself or when the host accepts it, that has its latest data.
#include <set>

#include "host/cache.h"
#include "host/repair.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/guarded_volume.h"

namespace tarvo::test {
namespace {

constexpr layout MIRRORS[] = {RAID1, RAID10, TRIPLE_MIRROR};

class accept_run {
public:
    explicit accept_run(u64 seed)
        : volume_(MIRRORS[seed % 3], {.seed = seed,
                                      .spares = unsigned(seed / 3 % 2),
                                      .blocks_per_drive = 512,
                                      .scans = seed / 6 % 2 != 0,
                                      .server = seed / 12 % 2 ? SMALL_MODULE : machine::server_options{}}),
          bays_(volume_.shape.drives + unsigned(seed / 3 % 2))
    {
        if (seed / 12 % 2)
            host::set_cache(pick(2) ? HOLDING_DIRTY_LINES : host::cache_request{});
        volume_.allow_errors();
    }

    void run()
    {
        for (bool goes_on = true; goes_on && rounds_ < 3 && !testing::Test::HasFailure(); rounds_++) {
            volume_.start_load();
            lose_disks();
            if (pick(5) < 2)
                restart();
            while (!out_.empty() && !(has_failed() && pick(4) == 0)) {
                plug_one();
                pause();
            }
            msleep(25'000);
            goes_on = !has_failed() || accept();
            volume_.stop_load();
            EXPECT_TRUE(!goes_on || volume_.reads_back());
            while (!out_.empty())
                plug_one();
            msleep(60'000);
        }
        EXPECT_TRUE(has_failed() || volume_.reads_back());
        if (testing::Test::HasFailure())
            ADD_FAILURE() << volume_.shape.name << story_;
    }

private:
    u64 pick(u64 count) { return volume_.pick(count); }
    bool has_failed() { return volume_.info().state == VOL_FAILED; }

    void pause()
    {
        constexpr unsigned PAUSES_MS[] = {0, 0, 5, 100, 1000, 11'000, 30'000};
        volume_.hurry_load(20);
        msleep(PAUSES_MS[pick(std::size(PAUSES_MS))] + unsigned(pick(20)));
    }

    void plug_one()
    {
        const unsigned bay = *std::next(out_.begin(), long(pick(out_.size())));
        story_ += " +" + std::to_string(bay);
        volume_.plug(bay, volume_.disk(bay));
        out_.erase(bay);
    }

    void lose_disks()
    {
        for (unsigned i = 0; i < 12 && !has_failed(); i++) {
            pause();
            const unsigned bay = unsigned(pick(bays_));
            if (!out_.empty() && pick(4) == 0) {
                plug_one();
            } else if (out_.insert(bay).second) {
                story_ += " -" + std::to_string(bay);
                volume_.pull(bay);
            }
        }
        pause();
    }

    // With all disks: an old half that is started alone is believed.
    void restart()
    {
        const bool cut = pick(2);
        story_ += cut ? " cut" : " unload";
        volume_.stop_load();
        cut ? volume_.cut_power() : volume_.unload();
        while (!out_.empty())
            plug_one();
        cut ? volume_.boot() : volume_.load();
        volume_.start_load();
    }

    // False if the data is lost, or only on a disk that is out.
    bool accept()
    {
        if (host::sense_unit_status(0).cache_data_lost || !host::can_be_accepted(volume_.info()))
            return false;
        story_ += " accepted";
        host::accept_media(0);
        return true;
    }

    guarded_volume volume_;
    const unsigned bays_;
    std::set<unsigned> out_;
    std::string story_;
    unsigned rounds_ = 0;
};

TEST(AcceptRun, SimulatedWithPowerCuts)
{
    for (const u64 seed : seeds(10)) {
        accept_run(seed).run();
        ASSERT_FALSE(testing::Test::HasFailure()) << command_to_repeat(seed);
    }
}

}  // namespace
}  // namespace tarvo::test
