// A volume whose every block is known, a host that keeps reading and writing it, and a look behind the controller's
// back at what the disks hold. For tests in which disks misbehave.
#pragma once
#include <mutex>
#include <optional>

#include "firmware/protocol/events.h"
#include "host/management.h"
#include "tests/support/rig.h"

namespace tarvo::test {

struct layout {
    const char *name;
    host::raid_level level;
    unsigned drives;
    unsigned data_drives;

    bool has_parity() const { return level == host::raid_level::raid5; }
};

constexpr layout RAID0 = {"raid0", host::raid_level::raid0, 2, 2};
constexpr layout RAID1 = {"raid1", host::raid_level::raid1, 2, 1};
constexpr layout RAID10 = {"raid10", host::raid_level::raid1, 4, 2};
constexpr layout TRIPLE_MIRROR = {"triple", host::raid_level::raid1_triple, 3, 1};
constexpr layout RAID5 = {"raid5", host::raid_level::raid5, 4, 3};
constexpr layout SMALL_RAID5 = {"raid5", host::raid_level::raid5, 3, 2};

// For suites that are instantiated with REDUNDANT_LAYOUTS.
using layout_test = testing::TestWithParam<layout>;
void PrintTo(const layout &shape, std::ostream *out);
#define REDUNDANT_LAYOUTS testing::Values(RAID1, RAID10, TRIPLE_MIRROR, RAID5), testing::PrintToStringParamName()

constexpr u32 MEDIUM_ERROR_SENSE_KEY = 0x03;

struct volume_options {
    u64 seed = 0;
    unsigned spares = 0;          // in the bays behind the members
    u64 blocks_per_drive = 1024;  // a rebuild takes up to 2,048 at a time
    bool filled = true;
    bool scans = false;  // off, so that the surface scan doesn't mend what a test is about
    machine::disk_traits traits{.volatile_write_cache = true};
    std::function<void(config_buffer &)> alter;
    machine::server_options server;
};

// Unit 0, on the first bays.
class guarded_volume : public rig {
public:
    static constexpr unsigned STRIP = 16;

    guarded_volume(const layout &shape, volume_options options = {});
    ~guarded_volume();

    const layout shape;
    const u64 blocks_per_drive;
    u64 blocks() const { return blocks_per_drive * shape.data_drives; }

    // From the seed. For the test's own thread.
    u64 pick(u64 count);

    // ---- The host. A write that was not answered may have left the old data or the new.

    testing::AssertionResult write(u64 block, u64 count = 1);
    testing::AssertionResult reads_back(u64 block, u64 count = 1);
    testing::AssertionResult reads_back() { return reads_back(0, blocks()); }
    u32 sense_key_of_reading(u64 block);

    // Several threads read, check and write at random, and no request may fail. They take their time unless hurried.
    void start_load();
    void hurry_load(unsigned requests);  // from any thread, or a disk's hook
    void run_load(unsigned requests);    // the same, and waits for them
    void stop_load();

    // From now on requests may fail, but a read that succeeds must still be right.
    void allow_errors(bool allowed = true) { errors_allowed_ = allowed; }

    // After a power cut: boots, and writes again what was not answered, as a file system would.
    void boot();

    // ---- The controller.

    host::volume_info info() { return host::find_volume(0).value(); }
    testing::AssertionResult reaches(volume_state_code state, double seconds = 600);
    testing::AssertionResult reaches_state_with_spare();
    u8 failure_reason(unsigned drive);
    unsigned count_events(event_id event);
    void set_surface_delay(u16 tenths);

    // ---- The disks.

    machine::disk &in_bay(unsigned bay);

    struct place {
        unsigned bay;
        u64 block;
    };

    // Where the block's present data stands on the disks that are plugged in.
    std::vector<place> places_of(u64 block);

    // The copies are equal, or the parity fits: any one disk can go.
    testing::AssertionResult is_redundant();

    // Gives the hook every read and write of the volume's area on the disk, with their count from 0.
    using data_hook = std::function<machine::fault(const machine::ata_command &, unsigned number)>;
    void on_data_command(machine::disk &disk, data_hook hook);

private:
    struct block_state {
        u32 oldest = 0;  // of the versions that it may hold; 0 is that of a block never written
        u32 newest = 0;
        bool claimed = false;
    };

    bool claim(u64 block, u64 count);
    void release(u64 block, u64 count);
    void keep_busy(u64 seed);

    std::mutex lock_;
    std::vector<block_state> blocks_;
    u64 random_;

    std::vector<thread> load_;
    wait_queue_head_t load_wakeups_;
    std::atomic<bool> stopping_{false};
    std::atomic<bool> errors_allowed_{false};
    std::atomic<int> hurried_{0};
    std::atomic<unsigned> requests_done_{0};
};

// On a disk with physical blocks of eight: this one is unreadable, and since the disk has to read what lies beside a
// write, it also refuses one of a part of it.
void refuse_writes_of_part(machine::disk &disk, u64 bad_sector);

}  // namespace tarvo::test
