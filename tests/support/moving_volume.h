// A machine with the cache module, and volumes that the host keeps reading and writing while they are transformed.
#pragma once
#include <list>
#include <random>

#include "host/expansion.h"
#include "tests/support/management_calls.h"
#include "tests/support/volume_ledger.h"

namespace tarvo::test {

// The smallest that has memory to lend.
constexpr u32 LENDING_MODULE_BYTES = 136 * MiB;

inline bool is_being_transformed(unsigned unit)
{
    const volume_state_code state = host::sense_unit_status(unit).unit_status;
    return state == VOL_NEEDS_EXPAND || state == VOL_EXPANDING;
}

class moving_rig : public rig {
public:
    static constexpr u64 DATA_BLOCKS = 16384;

    explicit moving_rig(u64 seed = 0, unsigned disks = 6, scheduler_mode mode = default_mode())
        : rig({.disks = disks,
               .data_blocks = DATA_BLOCKS,
               .seed = seed,
               .mode = mode,
               .server = {.cache_module = {{.bytes = LENDING_MODULE_BYTES}}}}),
          dice_(seed)
    {}

    u64 pick(u64 count) { return dice_() % count; }

    // The first `filled` blocks are written; by default all of them.
    volume_ledger &add_volume(host::volume_request request, u64 filled = ~u64{0})
    {
        const unsigned unit = host::create_volume(request);
        volume_ledger &ledger = ledgers_.emplace_back(*host::find_volume(unit), ++volumes_made_);
        if (filled != 0)
            ledger.write(0, std::min(filled, ledger.volume.blocks));
        ledger.flush();
        return ledger;
    }

    // Reads and writes at random, from three threads, for as long as `go_on` says so.
    void keep_busy_while(const std::function<bool()> &go_on)
    {
        std::atomic<bool> stop{false};
        std::vector<thread> load;
        for (int i = 0; i < 3; i++)
            load.emplace_back("load", [this, &stop, seed = dice_()] { keep_busy(seed, stop); });
        EXPECT_TRUE(eventually([&] { return !go_on() || testing::Test::HasFailure(); }, 600));
        stop = true;
    }

    void finish_moves()
    {
        keep_busy_while([] {
            return std::ranges::any_of(host::list_volumes(),
                                       [](const auto &it) { return is_being_transformed(it.unit); });
        });
    }

    // After a cut. What was acknowledged counts without a flush, unless the drives were told to cache it.
    void boot(bool drive_caches_on = false)
    {
        restart();
        for (volume_ledger &ledger : ledgers_)
            ledger.note_power_cut({.drive_caches_on = drive_caches_on});
    }

    // Boots after a cut, and has the host write again what the cut has made unreadable.
    void boot_as_after_load(bool drive_caches_on)
    {
        const bool spoiled = has_unreadable_block(DATA_BLOCKS);
        boot(drive_caches_on);
        if (!spoiled)
            return;
        for (volume_ledger &ledger : ledgers_) {
            ledger.describe(*host::find_volume(ledger.volume.unit));
            ledger.write_cut_blocks_again();
        }
    }

    void check_every_block()
    {
        for (volume_ledger &ledger : ledgers_)
            ledger.read(0, ledger.volume.blocks);
    }

    // Gives the hook every command of the disks that touches their data areas, in the order of all of them.
    void on_data_command(const std::function<machine::fault(const machine::ata_command &, unsigned bay)> &hook)
    {
        for (unsigned bay = 0; bay < server().bays(); bay++) {
            if (machine::sata_device *device = server().device(bay)) {
                device->on_command([hook, bay](const machine::ata_command &command) {
                    const bool of_data = (command.is_read() || command.is_write()) && command.lba < DATA_BLOCKS;
                    return hook && of_data ? hook(command, bay) : machine::fault{};
                });
            }
        }
    }

    void slow_disks_down(u64 delay_ns)
    {
        for (unsigned bay = 0; bay < server().bays(); bay++)
            if (machine::sata_device *device = server().device(bay))
                device->answer_late(delay_ns);
    }

    std::list<volume_ledger> &ledgers() { return ledgers_; }

private:
    void keep_busy(u64 seed, const std::atomic<bool> &stop)
    {
        std::mt19937_64 dice(seed);
        while (!stop && !testing::Test::HasFailure()) {
            volume_ledger &ledger = *std::next(ledgers_.begin(), dice() % ledgers_.size());
            const u64 count = 1 + dice() % (dice() % 4 ? 24 : 400);
            const u64 block = dice() % (ledger.volume.blocks - count + 1);
            dice() % 3 ? ledger.write(block, count) : ledger.read(block, count);
            sleep_ns(dice() % (12 * NS_PER_MS));
        }
    }

    std::mt19937_64 dice_;
    std::list<volume_ledger> ledgers_;
    u32 volumes_made_ = 0;
};

}  // namespace tarvo::test
