#include "bench/load.h"

#include "firmware/base/limits.h"
#include "host/cache.h"
#include "host/dma_buffer.h"

namespace tarvo::bench {

void require(const host::outcome &result)
{
    if (!result)
        throw std::runtime_error(result.error);
}

void print_row(const char *what, double value, const char *unit, const char *beside, double yardstick, const char *goal)
{
    printf("%-36s %8.*f %-5s  %-34s %8.*f  %5.2f  %s\n", what, value < 100 ? 2 : 0, value, unit, beside,
           yardstick < 100 ? 2 : 0, yardstick, value / yardstick, goal);
    fflush(stdout);
}

double rebuild_speed(machine::server &server, unsigned unit, machine::disk &disk, bool with_other_contents)
{
    server.pull(1);
    await_state(unit, VOL_DEGRADED);
    const std::vector<u8> other(MiB, 0xA5);
    for (u64 offset = 0; with_other_contents && offset < DISK_BYTES; offset += MiB)
        disk.poke(offset / BLOCK_BYTES, other);

    server.plug(1, disk);
    await_state(unit, VOL_REBUILDING);
    const u64 start = clock_ns();
    await_state(unit, VOL_OK);
    return double(DISK_BYTES) / MiB * NS_PER_SECOND / (clock_ns() - start);
}

double mib_per_second(u64 bytes, const std::function<void()> &work)
{
    return double(bytes) / MiB / measure(work).seconds;
}

void stream(unsigned unit, block_queue::direction direction, size_t command_bytes, u64 commands,
            const std::function<u64(u64)> &block_of, unsigned depth)
{
    const host::dma_buffer memory(depth * command_bytes);
    block_queue queue(unit);
    for (u64 sent = 0; sent < commands || queue.outstanding(); sent++) {
        const block_queue::finished free = sent < depth ? block_queue::finished{{}, sent} : queue.wait();
        require(free);
        if (sent < commands)
            queue.submit(direction, block_of(sent), memory.span().subspan(free.tag * command_bytes, command_bytes),
                         free.tag);
    }
}

double sequential(unsigned unit, block_queue::direction direction, unsigned data_disks)
{
    const size_t command_bytes = data_disks * STRIP_BYTES;
    return mib_per_second(data_disks * DISK_BYTES, [=] {
        stream(unit, direction, command_bytes, DISK_BYTES / STRIP_BYTES,
               [=](u64 n) { return n * command_bytes / BLOCK_BYTES; });
    });
}

void await(const std::function<bool()> &condition)
{
    const u64 deadline = clock_ns() + 300 * NS_PER_SECOND;
    for (; !condition(); msleep(2)) {
        if (clock_ns() > deadline)
            throw std::runtime_error("the controller never got there");
    }
}

void await_state(unsigned unit, volume_state_code state)
{
    await([=] { return host::find_volume(unit).value().state == state; });
}

unsigned create(raid_level level, std::vector<unsigned> drives)
{
    const unsigned unit =
        host::create_volume({.level = level, .drives = std::move(drives), .strip_blocks = STRIP_BYTES / BLOCK_BYTES});
    host::set_cache();
    return unit;
}

}  // namespace tarvo::bench
