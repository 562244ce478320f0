#include "bench/cache_rows.h"

#include <cstring>

#include "bench/load.h"
#include "firmware/base/limits.h"
#include "firmware/records/volumes/controller_flags.h"
#include "host/cache.h"
#include "host/module_path.h"
#include "machine/server.h"

namespace tarvo::bench {
namespace {

using enum block_queue::direction;

constexpr u64 LATE_NS = NS_PER_MS;
constexpr u64 ROW_BYTES = (DISKS - 1) * STRIP_BYTES;  // of RAID 5
constexpr u64 MODULE_BYTES = machine::cache_module_options{}.bytes;

std::mt19937_64 dice;

// Goes on from run to run of a measurement, so that no run finds what the last has left in the cache.
struct load {
    unsigned unit;
    block_queue::direction direction;
    size_t command_bytes;
    u64 commands;
    u64 span_bytes;
    bool scattered = false;
    unsigned depth = DEPTH;
    u64 sent = 0;

    void operator()()
    {
        const auto block_of = [&](u64) {
            return (scattered ? dice() : sent++) % (span_bytes / command_bytes) * (command_bytes / BLOCK_BYTES);
        };
        stream(unit, direction, command_bytes, commands, block_of, depth);
    }

    double per_second(const cost &taken) const { return commands / taken.seconds; }
    double mib_per_second(const cost &taken) const { return per_second(taken) * command_bytes / MiB; }
    double processor_us(const cost &taken) const { return taken.processor_seconds * 1e6 / commands; }
};

cost with_cache(bool on, load &work)
{
    host::flush_cache(!on);
    return measure(std::ref(work));
}

void answer_late(const disk_list &disks, u64 delay_ns)
{
    for (machine::disk *disk : disks)
        disk->answer_late(delay_ns);
}

// As with the cache's own copies, there is more data than the processor's caches hold.
double memory_copy_speed()
{
    std::vector<u8> from(MODULE_BYTES, 1), to(MODULE_BYTES, 2);
    return mib_per_second(MODULE_BYTES, [&] {
        memcpy(to.data(), from.data(), MODULE_BYTES);
        asm volatile("" ::: "memory");
    });
}

// ---- Reads.

void passing_row(const char *what, load work)
{
    const cost off = with_cache(false, work);
    const cost on = with_cache(true, work);
    print_row(what, work.mib_per_second(on), "MiB/s", "with the cache off", work.mib_per_second(off), ">= 0.95");
    if (work.scattered && work.direction == reading)
        print_row("  processor time of each", work.processor_us(on), "us", "with the cache off", work.processor_us(off),
                  "<= 1.1");
}

void passing_rows(const char *level, unsigned unit, unsigned data_disks)
{
    const u64 bytes = data_disks * DISK_BYTES;
    const auto name = [&](const char *what) { return std::string("Cache, ") + level + ", " + what; };
    passing_row(name("long writes").c_str(),
                {unit, writing, data_disks * STRIP_BYTES, DISK_BYTES / STRIP_BYTES, bytes});
    if (data_disks > 1)
        passing_row(name("long reads").c_str(),
                    {unit, reading, data_disks * STRIP_BYTES, DISK_BYTES / STRIP_BYTES, bytes});
    passing_row(name("4 KiB writes").c_str(), {unit, writing, SMALL_BYTES, 100000, bytes, true});
    passing_row(name("4 KiB reads").c_str(), {unit, reading, SMALL_BYTES, 100000, bytes, true});
}

void hit_row(unsigned unit)
{
    constexpr u64 CACHED_BYTES = 8 * MiB;
    load hits{unit, reading, SMALL_BYTES, 100000, CACHED_BYTES, true};
    const cost off = with_cache(false, hits);
    host::flush_cache(false);
    load{unit, reading, 16 * KiB, 2 * CACHED_BYTES / (16 * KiB), 2 * CACHED_BYTES, false, 1}();
    print_row("Cache, processor time of a 4 KiB hit", hits.processor_us(measure(std::ref(hits))), "us",
              "a read from an image in memory", hits.processor_us(off), "<= 1");
}

void read_ahead_rows(const disk_list &disks, unsigned unit)
{
    load small{unit, reading, 16 * KiB, 500, DISKS * DISK_BYTES, false, 1};
    answer_late(disks, LATE_NS);
    const double without = small.mib_per_second(with_cache(false, small));
    small.commands *= 20;
    print_row("Cache, 16 KiB stream, disks 1 ms late", small.mib_per_second(with_cache(true, small)), "MiB/s",
              "with the cache off", without, ">= 10");
    answer_late(disks, 0);

    load medium{unit, reading, 64 * KiB, 16384, DISKS * DISK_BYTES, false, 4};
    const double direct = medium.mib_per_second(with_cache(false, medium));
    const double copied = medium.mib_per_second(with_cache(true, medium));
    print_row("Cache, 64 KiB stream, 4 at once", copied, "MiB/s", "one thread copying 256 MiB", memory_copy_speed(),
              ">= 0.5");
    print_row("  the same", copied, "MiB/s", "with the cache off", direct);
}

// ---- Writes.

// A row that has been read was not written as a full stripe.
struct write_traffic {
    u64 commands;
    u64 rows_read;
};

write_traffic traffic_of(const disk_list &disks, load &work)
{
    std::atomic<u64> commands{0};
    std::vector<std::atomic<bool>> was_read(DISK_BYTES / STRIP_BYTES);
    for (machine::disk *disk : disks)
        disk->on_command([&](const machine::ata_command &command) {
            if ((command.is_read() || command.is_write()) && command.lba < DISK_BYTES / BLOCK_BYTES) {
                commands++;
                if (command.is_read())
                    was_read[command.lba * BLOCK_BYTES / STRIP_BYTES] = true;
            }
            return machine::fault{};
        });
    work();
    host::flush_cache();
    for (machine::disk *disk : disks)
        disk->on_command(nullptr);
    return {commands, static_cast<u64>(std::count(was_read.begin(), was_read.end(), true))};
}

void posted_row(const disk_list &disks, unsigned unit)
{
    load small{unit, writing, SMALL_BYTES, 300, (DISKS - 1) * DISK_BYTES, true, 1};
    answer_late(disks, LATE_NS);
    const double through = small.per_second(with_cache(false, small));
    small.commands = 2000;
    print_row("Write-back, 4 KiB, disks 1 ms late", small.per_second(with_cache(true, small)) / 1000, "k/s",
              "write-through", through / 1000, ">= 20");
    answer_late(disks, 0);
}

void coalescing_rows(const disk_list &disks, unsigned unit)
{
    constexpr u64 BYTES = 4 * MODULE_BYTES;
    load small{unit, writing, SMALL_BYTES, BYTES / SMALL_BYTES, BYTES};
    host::flush_cache(true);
    const write_traffic through = traffic_of(disks, small);
    const write_traffic posted = traffic_of(disks, small);

    print_row("Write-back, 4 KiB stream: disk commands", posted.commands / 1000.0, "k", "write-through",
              through.commands / 1000.0, "<= 0.02");
    print_row("  of it in full stripes", double(BYTES - std::min(BYTES, posted.rows_read * ROW_BYTES)) / MiB, "MiB",
              "all of it", double(BYTES) / MiB, ">= 0.95");
}

void small_write_row(unsigned unit)
{
    load small{unit, writing, SMALL_BYTES, 100'000, (DISKS - 1) * DISK_BYTES};
    const double through = small.per_second(with_cache(false, small));
    host::flush_cache(false);
    const double posted = small.per_second(measure([&] { small(), host::flush_cache(); }));
    print_row("Write-back, 4 KiB stream and the drain", posted / 1000, "k/s", "write-through", through / 1000);
}

void long_write_rows(unsigned unit)
{
    load rows{unit, writing, ROW_BYTES, DISK_BYTES / STRIP_BYTES, (DISKS - 1) * DISK_BYTES};
    const double through = rows.mib_per_second(with_cache(false, rows));
    host::flush_cache(false);
    const double posted = rows.mib_per_second(measure([&] { rows(), host::flush_cache(); }));
    print_row("Write-back, long writes and the drain", posted, "MiB/s", "one thread copying 256 MiB",
              memory_copy_speed(), ">= 0.5");
    print_row("  the same", posted, "MiB/s", "write-through", through);
}

// Leaves half of the lines dirty.
void waiting_row(unsigned unit)
{
    const auto idle_ms = [] { return measure([] { msleep(500); }).processor_seconds * 2000; };
    host::set_cache({.more_cache_cfg_flags = FLUSH_ONLY_ON_DEMAND.bits});
    const double empty = idle_ms();
    load{unit, writing, ROW_BYTES, MODULE_BYTES / 2 / ROW_BYTES, MODULE_BYTES}();
    print_row("Write-back, a second with lines waiting", idle_ms(), "ms", "processor time with none", empty, "~ 1");
}

double seconds_to_first_command(machine::server &server)
{
    const double start = real_seconds();
    server.power_on();
    kernel_start();
    require({load_module(host::module_path())});
    host::identify_controller();
    return real_seconds() - start;
}

}  // namespace

void read_cache_rows(const disk_list &disks)
{
    unsigned unit = create(raid_level::raid0, {0, 1, 2, 3});
    passing_rows("RAID 0", unit, DISKS);
    hit_row(unit);
    read_ahead_rows(disks, unit);
    host::delete_volume(unit);

    unit = create(raid_level::raid1, {0, 1});
    passing_rows("RAID 1", unit, 1);
    host::delete_volume(unit);

    unit = create(raid_level::raid5, {0, 1, 2, 3});
    passing_rows("RAID 5", unit, DISKS - 1);
    host::delete_volume(unit);
}

void write_back_rows(const disk_list &disks)
{
    machine::server server({.cache_module = machine::cache_module_options{}});
    for (unsigned bay = 0; bay < DISKS; bay++)
        server.plug(bay, *disks[bay]);
    const double first_start = seconds_to_first_command(server);

    // A scan would count among the disks' reads.
    const unsigned unit = host::create_volume(
        {.level = raid_level::raid5,
         .drives = {0, 1, 2, 3},
         .strip_blocks = STRIP_BYTES / BLOCK_BYTES,
         .alter = [](config_buffer &buffer) { buffer.surface_analysis_control = SURFACE_NEVER_SCAN; }});
    host::set_cache();
    posted_row(disks, unit);
    coalescing_rows(disks, unit);
    small_write_row(unit);
    long_write_rows(unit);
    waiting_row(unit);

    server.lose_power();
    kernel_crash();
    printf("With a module, %.2f s to the first command, and %.2f s after a power cut with 128 MiB dirty (goal: 2)\n",
           first_start, seconds_to_first_command(server));
    host::delete_volume(unit);
    require({unload_module()});
    kernel_stop();
}

}  // namespace tarvo::bench
