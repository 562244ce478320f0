// One sick part stops nobody else. Whatever the host asks for beside it, and however long that takes, the reads and
// writes of other volumes go on.
#include <list>

#include "firmware/protocol/bmic/surface_status_reply.h"
#include "host/drive_firmware.h"
#include "host/erase.h"
#include "host/expansion.h"
#include "machine/microcode.h"
#include "tests/support/cache_traffic.h"
#include "tests/support/management_calls.h"
#include "tests/support/moving_volume.h"

namespace tarvo::test {
namespace {

using enum host::raid_level;
using machine::ata_command;
using machine::fault;

constexpr u64 LONGEST_NS = NS_PER_SECOND;

// A volume of each level, used all the time.
class bystanders {
public:
    bystanders()
    {
        for (const host::raid_level level : {raid0, raid1, raid5})
            volumes_.emplace_back(host::volume_request{.level = level,
                                                       .drives = level == raid5 ? std::vector<unsigned>{0, 1, 2}
                                                                                : std::vector<unsigned>{0, 1}});
    }

    void start()
    {
        for (const filled_volume &volume : volumes_)
            users_.emplace_back("user", [this, &volume] { use(volume); });
    }

    ~bystanders()
    {
        stop_ = true;
        for (thread &user : users_)
            user.join();
    }

    // The longest read or write since the last call, once those that are under way have ended.
    u64 longest_ns()
    {
        const u64 until = rounds_ + 2 * users_.size();
        EXPECT_TRUE(eventually([&] { return rounds_ >= until; }, 600));
        return longest_.exchange(0);
    }

private:
    void use(const filled_volume &volume)
    {
        bytes eight(8 * BLOCK_BYTES);
        for (u64 block = 0; !stop_; block = (block + 8) % 384, rounds_++) {
            const u64 start = clock_ns();
            EXPECT_TRUE(ok(host::read_blocks(volume.unit, block, eight)));
            EXPECT_TRUE(ok(host::write_blocks(volume.unit, block, eight)));
            const u64 taken = clock_ns() - start;
            for (u64 longest = longest_; taken > longest && !longest_.compare_exchange_weak(longest, taken);) {
            }
            msleep(50);
        }
    }

    std::list<filled_volume> volumes_;
    std::list<thread> users_;
    std::atomic<bool> stop_{false};
    std::atomic<u64> rounds_{0}, longest_{0};
};

// The volume that commands are about lies on 3 and 4, the part that is sick is among 5 to 8, and 9 is free.
constexpr u8 TARGET = 0;

struct sick_part {
    const char *name;
    void (*fall_ill)(rig &r);
    bool (*is_still_ill)(rig &r) = nullptr;  // for one that can get well by itself
    void (*before_each_request)() = nullptr;
};

bool is_in_service(rig &)
{
    return host::identify_drive(8).has_value();
}

bool has_bad_patch(rig &r)
{
    return r.disk(5).is_damaged(4000, 1000);
}

// Each block of a long patch takes its disk a second to fail.
void spoil(machine::disk &disk)
{
    disk.damage(4000, 1000);
    disk.on_command([&disk](const ata_command &command) {
        const bool slow = command.is_read() && disk.is_damaged(command.lba, command.blocks());
        return slow ? fault{.kind = fault::unreadable, .delay_ns = NS_PER_SECOND} : fault{};
    });
}

unsigned create_written(host::volume_request request)
{
    const unsigned unit = host::create_volume(request);
    const u64 blocks = host::find_volume(unit)->blocks;
    for (u64 block = 0; block < blocks; block += 2048)
        EXPECT_TRUE(ok(host::write_blocks(unit, block, random_blocks(std::min<u64>(2048, blocks - block), block))));
    return unit;
}

const sick_part PARTS[] = {
    {"a silent disk", [](rig &r) { r.disk(8).go_silent(machine::sata_device::silence::for_good); }, is_in_service},
    {"a disk that only identifies itself",
     [](rig &r) {
         r.disk(8).on_command([](const ata_command &command) {
             return command.opcode == machine::ata::IDENTIFY_DEVICE ? fault{} : fault{.kind = fault::lost};
         });
     },
     is_in_service},
    {"a late disk", [](rig &r) { r.disk(8).answer_late(5 * NS_PER_SECOND); }, is_in_service},
    {"a late disk of a volume",
     [](rig &r) {
         create_written({.level = raid1, .drives = {7, 8}});
         r.disk(8).answer_late(5 * NS_PER_SECOND);
     },
     is_in_service},
    {"a late disk whose data is in the cache",
     [](rig &r) {
         host::set_cache(HOLDING_DIRTY_LINES);
         create_written({.drives = {8}});
         r.disk(8).answer_late(5 * NS_PER_SECOND);
     },
     is_in_service, [] { EXPECT_TRUE(ok(host::write_blocks(4, 0, random_blocks(8, 1)))); }},
    {"a scan over a bad patch",
     [](rig &r) {
         create_written({.level = raid5, .drives = {5, 6, 7}});
         spoil(r.disk(5));
         const surface_delay_request at_once{1, 0};
         EXPECT_TRUE(ok(host::bmic_write(BMIC_SET_SURFACE_DELAY, bytes_of(at_once))));
         msleep(60'000);
     },
     has_bad_patch},
    {"a rebuild from a bad patch",
     [](rig &r) {
         const unsigned unit = create_written({.level = raid1, .drives = {5, 6}});
         r.pull(6);
         EXPECT_TRUE(reaches_state(unit, VOL_DEGRADED));
         spoil(r.disk(5));
         r.plug(6, r.new_disk());
         EXPECT_TRUE(reaches_state(unit, VOL_REBUILDING));
         msleep(30'000);
     },
     has_bad_patch},
    {"a move of a bad patch",
     [](rig &r) {
         const unsigned unit = create_written({.drives = {5, 6}});
         EXPECT_TRUE(ok(host::flush_volume(unit)));
         spoil(r.disk(5));
         host::change_volume(unit, {.drives = std::vector<unsigned>{5, 6, 7}});
         msleep(10'000);
     },
     [](rig &r) { return has_bad_patch(r) && is_being_transformed(4); }},
    {"a disk that gets new firmware",
     [](rig &r) {
         host::package_contents package = host::download_in_pieces(8, machine::make_microcode("TV02", 300), "TV02");
         package.state = PACKAGE_SCHEDULED;
         EXPECT_TRUE(ok(host::write_package(8, host::lay_out(package))));
         r.disk(8).on_command([](const ata_command &command) {
             const bool slow = command.opcode == machine::ata::DOWNLOAD_MICROCODE;
             return fault{.delay_ns = slow ? 20 * NS_PER_SECOND : 0};
         });
         r.reload();
         EXPECT_TRUE(eventually([] {
             const auto status = host::bmic_read(BMIC_SENSE_DRIVE_FW_STATUS, BLOCK_BYTES).as<package_status>();
             return (status.summary & PACKAGES_FLASHING_NOW) != 0;
         }));
     },
     // The first pause cuts it short.
     [](rig &) { return host::identify_drive(8)->firmware_revision != "TV02"; }},
    {"an NVRAM that holds the clock of its bus",
     [](rig &r) {
         r.server().controller_function()->misbehave(machine::LOCAL_NVRAM, {.delay_ns = 6 * NS_PER_SECOND});
     }},
};

struct request {
    const char *name;
    std::function<void()> send;
};

const request REQUESTS[] = {
    {"label",
     [] {
         (void)host::bmic_write(BMIC_LABEL_UNIT, bytes_of(label_unit_request{1, "x"}), {TARGET});
     }},
    {"create", [] { host::create_volume({.drives = {9}, .unit = 9}); }},
    {"first read",
     [] {
         bytes eight(8 * BLOCK_BYTES);
         EXPECT_TRUE(ok(host::read_blocks(9, 0, eight)));
     }},
    {"first write", [] { EXPECT_TRUE(ok(host::write_blocks(9, 0, random_blocks(8, 1)))); }},
    {"delete", [] { host::delete_volume(9); }},
    {"erase", [] { EXPECT_TRUE(ok(host::start_erase(9))); }},
    {"stop the erase", [] { EXPECT_TRUE(ok(host::stop_or_clear_erase(9))); }},
    {"split", [] { EXPECT_TRUE(ok(change_mirror(TARGET, 8, SPLIT_MIRROR, FT_RAID0, 0b01000))); }},
    {"join", [] { EXPECT_TRUE(ok(change_mirror(TARGET, 8, JOIN_MIRROR, FT_RAID1, 0b11000))); }},
    {"spare",
     [] {
         config_buffer buffer = host::sense_configuration(TARGET);
         buffer.extended_spare_assignment_map = 1u << 9;
         host::set_configuration(TARGET, buffer);
     }},
    {"renumber",
     [] {
         EXPECT_TRUE(ok(renumber({{TARGET, 8}, {8, TARGET}})));
     }},
    {"number back",
     [] {
         EXPECT_TRUE(ok(renumber({{TARGET, 8}, {8, TARGET}})));
     }},
    {"pause", [] { EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_DISABLE, {}))); }},
    {"resume", [] { EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {}))); }},
    {"fail a disk", [] { host::fail_drive(3); }},
    {"delete the volume of a failed disk", [] { host::delete_volume(TARGET); }},
    {"flush", [] { EXPECT_TRUE(ok(host::flush_volume(1))); }},
    {"set the cache", [] { host::set_cache(HOLDING_DIRTY_LINES); }},
};

// It waits until the disk has answered, or is out of service.
const request LAST_REQUEST = {"firmware status",
                              [] { (void)host::bmic_read(BMIC_SENSE_DRIVE_FW_STATUS, BLOCK_BYTES, {.drive = 8}); }};

TEST(OneSickPart, StopsNoReadOrWriteOfAnotherVolumeWhateverTheHostAsksFor)
{
    for (const sick_part &part : PARTS) {
        SCOPED_TRACE(part.name);
        rig r({.disks = 10, .data_blocks = 20000, .server = {.cache_module = {{.bytes = LENDING_MODULE_BYTES}}}});
        ASSERT_EQ(host::create_volume({.level = raid1, .drives = {3, 4}}), TARGET);
        bystanders others;
        part.fall_ill(r);
        others.start();
        const auto expect_others_go_on = [&](const request &request) {
            if (part.before_each_request)
                part.before_each_request();
            const u64 start = clock_ns();
            request.send();
            const u64 taken = clock_ns() - start;
            EXPECT_LE(others.longest_ns(), LONGEST_NS) << request.name << " took " << taken / NS_PER_MS << " ms";
        };
        for (const request &request : REQUESTS)
            expect_others_go_on(request);
        EXPECT_TRUE(!part.is_still_ill || part.is_still_ill(r));
        expect_others_go_on(LAST_REQUEST);
    }
}

// A hundred together need more memory than there is.
void flood_with_writes(unsigned unit, u64 count = 100)
{
    std::list<thread> writers;
    for (u64 i = 0; i < count; i++)
        writers.emplace_back("writer",
                             [=] { EXPECT_TRUE(ok(host::write_blocks(unit, i * 300, random_blocks(1000, i)))); });
}

// The writes to the sick disk keep their memory until that answers.
TEST(OneSickPart, LeavesMemoryToOthersThoughItsVolumeIsFlooded)
{
    rig r({.disks = 6, .data_blocks = 20000});
    bystanders others;
    const unsigned sick = create_written({.level = raid5, .drives = {3, 4, 5}});
    const unsigned sound = create_written({.level = raid5, .drives = {0, 1, 2}});
    others.start();
    r.disk(5).answer_late(5 * NS_PER_SECOND);
    {
        const thread beside("flood", [=] { flood_with_writes(sick); });
        msleep(500);
        const u64 start = clock_ns();
        flood_with_writes(sound);
        EXPECT_LE(clock_ns() - start, 4 * LONGEST_NS);
    }
    EXPECT_LE(others.longest_ns(), LONGEST_NS);
}

// None of its volumes has many writes out, but all of them would take all memory. The healthy volume needs as much of
// it for a row as any.
TEST(OneSickPart, LeavesMemoryToOthersThoughSeveralVolumesAreFlooded)
{
    rig r({.disks = 10, .data_blocks = 20000});
    bystanders others;
    const unsigned sound = create_written({.level = raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 1024});
    std::vector<unsigned> sick;
    for (unsigned i = 0; i < 6; i++)
        sick.push_back(create_written(
            {.level = raid5, .drives = {4, 5, 6, 7, 8, 9}, .strip_blocks = 1024, .blocks = 2 * 5 * 1024}));
    others.start();
    r.disk(9).answer_late(5 * NS_PER_SECOND);
    std::list<thread> floods;
    for (const unsigned unit : sick)
        floods.emplace_back("flood", [=] { flood_with_writes(unit, 20); });
    msleep(500);
    const u64 start = clock_ns();
    flood_with_writes(sound, 10);
    EXPECT_LE(clock_ns() - start, LONGEST_NS);
    EXPECT_LE(others.longest_ns(), LONGEST_NS);
    r.disk(9).answer_late(0);
}

// With strips this short, a long read without one of the disks takes nearly all requests to disks that there are. The
// host sends three at once, and the shortest finds enough until another takes them.
TEST(OneSickPart, HasLongReadsLeaveMemoryToShorterOnes)
{
    rig r({.disks = 4, .data_blocks = 1536});
    const unsigned unit = create_written({.level = raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 4});
    r.pull(1);
    for (const unsigned late : {0, 2, 3})
        r.disk(late).answer_late(NS_PER_MS);
    bytes all(host::find_volume(unit)->blocks * BLOCK_BYTES);
    for (unsigned times = 0; times < 10; times++)
        EXPECT_TRUE(ok(host::read_blocks(unit, 0, all)));
}

// A write to a part of a volume that was never written waits until all drives know of it, also those of other volumes.
TEST(OneSickPart, StopsNoWriteToTheOtherPartsOfAVolumeMeanwhile)
{
    rig r({.disks = 5, .data_blocks = 20000});
    create_written({.level = raid1, .drives = {3, 4}});
    const unsigned unit = host::create_volume({.level = raid5, .drives = {0, 1, 2}});
    flood_with_writes(unit);
    r.disk(4).answer_late(5 * NS_PER_SECOND);
    const thread beside("first write", [=] { EXPECT_TRUE(ok(host::write_blocks(unit, 39000, random_blocks(8, 1)))); });
    msleep(500);
    const u64 start = clock_ns();
    flood_with_writes(unit);
    EXPECT_LE(clock_ns() - start, LONGEST_NS);
}

// All disks are healthy, but there is never a moment without short reads. With such short strips a long request takes
// much of the memory.
TEST(LongRequest, EndsBesideShortOnesThatFollowEachOther)
{
    for (const host::raid_level level : {raid0, raid1, raid5}) {
        SCOPED_TRACE(static_cast<int>(level));
        rig r({.disks = 4, .data_blocks = 20000});
        const unsigned unit =
            create_written({.level = level,
                            .drives = level == raid1 ? std::vector<unsigned>{0, 1} : std::vector<unsigned>{0, 1, 2, 3},
                            .strip_blocks = 8});
        for (const unsigned disk : {0, 1, 2, 3})
            r.disk(disk).answer_late(NS_PER_MS);
        std::atomic<bool> ended{false};
        std::list<thread> readers;
        for (unsigned i = 0; i < 4; i++)
            readers.emplace_back("reader", [&] {
                bytes eight(8 * BLOCK_BYTES);
                for (const u64 start = clock_ns(); !ended && clock_ns() - start < 10 * LONGEST_NS;)
                    EXPECT_TRUE(ok(host::read_blocks(unit, 0, eight)));
            });
        msleep(100);
        const u64 start = clock_ns();
        bytes many(2000 * BLOCK_BYTES);
        EXPECT_TRUE(ok(host::read_blocks(unit, 0, many)));
        EXPECT_TRUE(ok(host::write_blocks(unit, 0, many)));
        EXPECT_LE(clock_ns() - start, LONGEST_NS);
        ended = true;
    }
}

// The writes to either volume need more memory than there is.
TEST(LongRequest, TakesTurnsWithThoseToAnotherVolume)
{
    constexpr unsigned EACH = 20;
    for (const u64 seed : seeds(1)) {
        SCOPED_TRACE(command_to_repeat(seed));
        rig r({.disks = 4, .data_blocks = 20000, .seed = seed});
        for (unsigned i = 0; i < 2; i++)
            create_written({.level = raid5, .drives = {0, 1, 2, 3}, .strip_blocks = 8, .blocks = 24000});
        for (const unsigned disk : {0, 1, 2, 3})
            r.disk(disk).answer_late(50 * NS_PER_MS);
        std::atomic<unsigned> written[2] = {};
        std::list<thread> writers;
        for (unsigned i = 0; i < 2 * EACH; i++)
            writers.emplace_back("writer", [&, i] {
                EXPECT_TRUE(ok(host::write_blocks(i % 2, i * 500, random_blocks(1000, i))));
                ++written[i % 2];
            });
        EXPECT_TRUE(eventually([&] { return written[0] == EACH || written[1] == EACH; }));
        EXPECT_GE(std::min<unsigned>(written[0], written[1]), EACH / 2);  // whose turn it is is partly chance
    }
}

// Each row is longer than all memory for parity, of which this volume needs none.
TEST(LongStrips, SlowNoVolumeWithoutParityDown)
{
    rig r({.disks = 4, .data_blocks = 32768});
    const unsigned unit = host::create_volume({.drives = {0, 1, 2, 3}, .strip_blocks = 32768});
    const bytes eight = random_blocks(8, 1);
    EXPECT_TRUE(ok(host::write_blocks(unit, 0, eight)));
    r.disk(0).answer_late(NS_PER_MS);
    std::list<thread> writers;
    const u64 start = clock_ns();
    for (u64 i = 0; i < 32; i++)
        writers.emplace_back("writer", [&, i] {
            for (unsigned times = 0; times < 50; times++)
                EXPECT_TRUE(ok(host::write_blocks(unit, i * 8, eight)));
        });
    writers.clear();
    EXPECT_LE(clock_ns() - start, LONGEST_NS);
}

// The scan that ends a hold on hot-plug events waits for each disk that it asks: one has come, one is in no volume.
TEST(OneSickPart, StopsNoOtherVolumeWhileDisksAreLookedForAgain)
{
    constexpr u8 HOT_PLUG_TOO = 1;
    rig r({.disks = 10, .data_blocks = 20000});
    const unsigned unit = create_written({.level = raid1, .drives = {5, 6}});
    create_written({.level = raid1, .drives = {7, 8}});
    bystanders others;
    others.start();
    for (const unsigned late : {6, 8, 9})
        r.disk(late).answer_late(5 * NS_PER_SECOND);

    EXPECT_TRUE(ok(host::ciss({}, {{CISS_BMIC_WRITE, 0, 0, 0, 0, HOT_PLUG_TOO, BMIC_BKGND_DISABLE}})));
    r.pull(6);
    msleep(1000);
    r.plug(6, r.disk(6));
    msleep(1000);
    EXPECT_TRUE(ok(host::bmic_write(BMIC_BKGND_ENABLE, {})));
    EXPECT_LE(others.longest_ns(), LONGEST_NS);
    EXPECT_EQ(host::find_volume(unit)->state, VOL_OK);
}

}  // namespace
}  // namespace tarvo::test
