#include "bench/expansion_rows.h"

#include "bench/load.h"
#include "host/expansion.h"
#include "host/module_path.h"

namespace tarvo::bench {
namespace {

// In MiB/s of the volume's data, timed as the rebuild is.
double move_speed(unsigned unit, raid_level level, std::vector<unsigned> drives)
{
    host::change_volume(unit, {.level = level, .drives = drives, .blocks = DISK_BYTES / BLOCK_BYTES});
    await_state(unit, VOL_EXPANDING);
    const u64 start = clock_ns();
    await_state(unit, VOL_OK);
    return double(DISK_BYTES) / MiB * NS_PER_SECOND / (clock_ns() - start);
}

}  // namespace

void expansion_rows(const disk_list &disks)
{
    machine::server server({.cache_module = machine::cache_module_options{}});
    for (unsigned bay = 0; bay < DISKS; bay++)
        server.plug(bay, *disks[bay]);
    server.power_on();
    kernel_start();
    require({load_module(host::module_path())});

    // Neither job touches what has never been written.
    const unsigned unit = create(raid_level::raid1, {0, 1});
    sequential(unit, block_queue::writing, 1);
    const double rebuild = rebuild_speed(server, unit, *disks[1], true);

    const char *beside = "RAID 1, rebuild of another disk";
    print_row("RAID 1 into 5, move", move_speed(unit, raid_level::raid5, {0, 1, 2, 3}), "MiB/s", beside, rebuild,
              ">= 0.5");
    print_row("RAID 5 into 0, move", move_speed(unit, raid_level::raid0, {0, 1, 2, 3}), "MiB/s", beside, rebuild,
              ">= 0.5");
    print_row("RAID 0 into 1, move", move_speed(unit, raid_level::raid1, {0, 1}), "MiB/s", beside, rebuild, ">= 0.5");

    host::delete_volume(unit);
    require({unload_module()});
    kernel_stop();
}

}  // namespace tarvo::bench
