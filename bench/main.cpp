// What the system costs beside what it stands on, in one table. The images lie in memory.
// Arguments name the groups of rows to run; without any, all run.
#include <cstring>
#include <fstream>
#include <unistd.h>
#include <utility>

#include "bench/cache_rows.h"
#include "bench/expansion_rows.h"
#include "bench/load.h"
#include "bench/small_commands.h"
#include "bench/statistics.h"
#include "firmware/base/limits.h"
#include "firmware/board/hal_varkel/xor.h"
#include "host/block_queue.h"
#include "host/management.h"
#include "host/module_path.h"
#include "machine/server.h"
#include "tests/support/plain_ahci_driver.h"

namespace tarvo::bench {
namespace {

std::vector<std::string> chosen_groups;

bool wanted(const std::string &group)
{
    return chosen_groups.empty() || std::ranges::count(chosen_groups, group);
}

// In MiB/s of all images together.
double plain(const disk_list &disks, way direction)
{
    return mib_per_second(disks.size() * DISK_BYTES, [&] {
        plain_transfer(disks, direction, DISK_BYTES, STRIP_BYTES, DEPTH * disks.size() * STRIP_BYTES);
    });
}

void memory_rows()
{
    constexpr size_t BYTES = 1 * MiB, REPEATS = 2000;
    std::vector<u8> source(BYTES, 1), destination(BYTES, 2);
    const auto speed = [&](void (*operation)(u8 *, const u8 *, size_t)) {
        return mib_per_second(BYTES * REPEATS, [&, operation] {
            for (size_t i = 0; i < REPEATS; i++) {
                operation(destination.data(), source.data(), BYTES);
                asm volatile("" ::: "memory");
            }
        });
    };
    print_row("XOR", speed(xor_into), "MiB/s", "memory copy",
              speed([](u8 *to, const u8 *from, size_t bytes) { memcpy(to, from, bytes); }), ">= 0.5");
}

void disk_model_rows(machine::disk &disk)
{
    test::plain_ahci_driver driver(disk);
    const double through_model = mib_per_second(DISK_BYTES, [&] {
        u32 blocks = STRIP_BYTES / BLOCK_BYTES;
        for (u64 block = 0; block < DISK_BYTES / BLOCK_BYTES; udelay(5)) {
            const u32 busy = driver.get(driver.SACT);
            for (unsigned slot = 0; slot < DEPTH && block < DISK_BYTES / BLOCK_BYTES; slot++) {
                if (!(busy & 1u << slot))
                    driver.issue(
                        slot, {machine::ata::READ_FPDMA_QUEUED, 0, u16(blocks), std::exchange(block, block + blocks)},
                        STRIP_BYTES);
            }
        }
        require({driver.settle() ? "" : "the disk failed a read"});
    });
    print_row("AHCI port and disk, reads", through_model, "MiB/s", "plain reads of the image",
              plain({&disk}, way::read));
}

// Returns the speed at which it serves the commands that RAID 5 will be read with.
double striped_rows(const disk_list &disks)
{
    const unsigned unit = create(raid_level::raid0, {0, 1, 2, 3});

    print_row("RAID 0, sequential reads", sequential(unit, block_queue::reading, DISKS), "MiB/s",
              "plain reads of the images", plain(disks, way::read), ">= 0.8");
    print_row("RAID 0, sequential writes", sequential(unit, block_queue::writing, DISKS), "MiB/s",
              "plain writes of the images", plain(disks, way::write));

    // With whole rows each part of a host buffer is always filled by the same disk, and stays in that processor's
    // cache. With three strips it moves from cache to cache, which is slower.
    const double reads = sequential(unit, block_queue::reading, DISKS - 1);
    print_row("RAID 0, reads of three strips", reads, "MiB/s", "plain reads of the images", plain(disks, way::read));
    host::delete_volume(unit);
    return reads;
}

void parity_rows(machine::server &server, const disk_list &disks, double striped_reads)
{
    const unsigned unit = create(raid_level::raid5, {0, 1, 2, 3});
    const double writes = sequential(unit, block_queue::writing, DISKS - 1) * DISKS / (DISKS - 1);
    const double reads = sequential(unit, block_queue::reading, DISKS - 1);
    print_row("RAID 5, full stripes with parity", writes, "MiB/s", "plain writes of as many bytes",
              plain(disks, way::write), ">= 0.6");
    print_row("RAID 5, sequential reads", reads, "MiB/s", "the same commands on RAID 0", striped_reads, "~ 1");

    server.pull(3);
    await_state(unit, VOL_DEGRADED);
    print_row("RAID 5, degraded reads", sequential(unit, block_queue::reading, DISKS - 1), "MiB/s", "healthy reads",
              reads);
    host::delete_volume(unit);
    server.plug(3, *disks[3]);
}

void mirror_rows(machine::server &server, const disk_list &disks)
{
    const unsigned unit = create(raid_level::raid1, {0, 1});
    print_row("RAID 1, writes of both copies", 2 * sequential(unit, block_queue::writing, 1), "MiB/s",
              "plain writes of as many bytes", plain({disks[0], disks[1]}, way::write));

    // A rebuild compares first, and writes only to a disk that turns out to differ.
    const double returned = rebuild_speed(server, unit, *disks[1], false);
    const double replaced = rebuild_speed(server, unit, *disks[1], true);
    host::delete_volume(unit);

    const double copy = mib_per_second(DISK_BYTES, [&] { plain_copy(disks, 0, 1, DISK_BYTES); });
    print_row("RAID 1, rebuild of another disk", replaced, "MiB/s", "plain copy from image to image", copy, ">= 0.5");
    print_row("RAID 1, rebuild of the same disk", returned, "MiB/s", "plain copy from image to image", copy, ">= 0.5");
}

double resident_mib()
{
    size_t pages = 0;
    std::ifstream("/proc/self/statm") >> pages >> pages;
    return double(pages) * sysconf(_SC_PAGESIZE) / MiB;
}

void controller_rows(const disk_list &disks)
{
    const double start = real_seconds();
    machine::server server({});
    for (unsigned bay = 0; bay < DISKS; bay++)
        server.plug(bay, *disks[bay]);
    server.power_on();
    kernel_start();
    require({load_module(host::module_path())});
    host::identify_controller();
    const double start_seconds = real_seconds() - start;
    const double resident = resident_mib();

    if (wanted("long")) {
        parity_rows(server, disks, striped_rows(disks));
        mirror_rows(server, disks);
    }
    if (wanted("small"))
        small_command_rows(disks);
    if (wanted("cache"))
        read_cache_rows(disks);
    if (wanted("statistics"))
        statistics_rows();
    printf("\n%.2f s from the start to the first command, with %.0f MiB of memory in use\n", start_seconds, resident);

    require({unload_module()});
    kernel_stop();
}

void run()
{
    scheduler time(scheduler_mode::real);
    set_log_sink([](int, std::string_view) {});
    machine_memory_power_on();

    std::deque<machine::disk> images;
    disk_list disks;
    for (unsigned i = 0; i < DISKS; i++) {
        const u64 blocks = DISK_BYTES / BLOCK_BYTES + METADATA_BLOCKS;
        disks.push_back(&images.emplace_back(machine::disk_image::in_memory(blocks, "BENCH" + std::to_string(i))));
    }
    plain_transfer(disks, way::write, DISK_BYTES, STRIP_BYTES, 0);  // a hole would read faster than data

    printf("%-36s %14s  %-43s  %5s  %s\n", "what", "", "beside", "ratio", "goal");
    controller_rows(disks);  // first, as it also tells how much memory the process has taken by then
    if (wanted("long")) {
        memory_rows();
        disk_model_rows(*disks[0]);
    }
    if (wanted("write-back"))
        write_back_rows(disks);
    if (wanted("expansion"))
        expansion_rows(disks);
}

}  // namespace
}  // namespace tarvo::bench

int main(int argc, char **argv)
{
    tarvo::bench::chosen_groups.assign(argv + 1, argv + argc);
    tarvo::bench::run();
}
