#include "bench/yardsticks.h"

#include <ctime>
#include <sched.h>
#include <thread>
#include <unistd.h>

#include "host/dma_buffer.h"
#include "platform/kernel.h"
#include "platform/log.h"

namespace tarvo::bench {
namespace {

constexpr int RUNS = 5;
constexpr size_t COPY_CALL_BYTES = 1 * MiB;

double seconds_of(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return now.tv_sec + now.tv_nsec * 1e-9;
}

void transfer(const machine::disk &disk, way direction, u8 *memory, size_t bytes, u64 offset)
{
    const int file = disk.image().descriptor();
    const ssize_t done =
        direction == way::read ? pread(file, memory, bytes, offset) : pwrite(file, memory, bytes, offset);
    if (done != ssize_t(bytes))
        panic("a plain transfer failed");
}

void stay_on_one_processor(unsigned number)
{
    cpu_set_t allowed;
    sched_getaffinity(getpid(), sizeof allowed, &allowed);
    std::vector<int> processors;
    for (int processor = 0; processor < CPU_SETSIZE; processor++) {
        if (CPU_ISSET(processor, &allowed))
            processors.push_back(processor);
    }

    cpu_set_t chosen{};
    CPU_SET(processors.at(number % processors.size()), &chosen);
    if (sched_setaffinity(0, sizeof chosen, &chosen) != 0)
        panic("a thread can't be kept on one processor");
}

}  // namespace

double real_seconds()
{
    return seconds_of(CLOCK_MONOTONIC);
}

cost measure(const std::function<void()> &work)
{
    cost best{1e9, 1e9};
    for (int run = 0; run < RUNS; run++) {
        const cost before{seconds_of(CLOCK_MONOTONIC), seconds_of(CLOCK_PROCESS_CPUTIME_ID)};
        work();
        best.seconds = std::min(best.seconds, seconds_of(CLOCK_MONOTONIC) - before.seconds);
        best.processor_seconds =
            std::min(best.processor_seconds, seconds_of(CLOCK_PROCESS_CPUTIME_ID) - before.processor_seconds);
    }
    return best;
}

void plain_transfer(const disk_list &disks, way direction, u64 bytes, size_t call_bytes, size_t memory_bytes)
{
    const size_t calls_in_memory = std::max<size_t>(memory_bytes / disks.size() / call_bytes, 1);
    const host::dma_buffer memory(disks.size() * calls_in_memory * call_bytes);

    std::vector<std::jthread> threads;
    for (size_t i = 0; i < disks.size(); i++) {
        threads.emplace_back([&, i] {
            stay_on_one_processor(i);
            for (u64 call = 0; call < bytes / call_bytes; call++) {
                u8 *place = memory.data() + (i * calls_in_memory + call % calls_in_memory) * call_bytes;
                transfer(*disks[i], direction, place, call_bytes, call * call_bytes);
            }
        });
    }
}

void plain_copy(const disk_list &disks, unsigned from, unsigned to, u64 bytes)
{
    const host::dma_buffer memory(COPY_CALL_BYTES);
    const std::jthread copier([&] {
        stay_on_one_processor(to);
        for (u64 offset = 0; offset < bytes; offset += COPY_CALL_BYTES) {
            transfer(*disks[from], way::read, memory.data(), COPY_CALL_BYTES, offset);
            transfer(*disks[to], way::write, memory.data(), COPY_CALL_BYTES, offset);
        }
    });
}

void plain_scattered(const disk_list &disks, calls_per_command calls, u64 span_bytes, size_t call_bytes,
                     unsigned commands, std::mt19937_64 &dice)
{
    const host::dma_buffer memory(call_bytes);
    for (unsigned command = 0; command < commands; command++) {
        const u64 first = dice() % disks.size();
        const u64 offset = dice() % (span_bytes / call_bytes) * call_bytes;
        for (unsigned i = 0; i < calls.reads; i++)
            transfer(*disks[(first + i) % disks.size()], way::read, memory.data(), call_bytes, offset);
        for (unsigned i = 0; i < calls.writes; i++)
            transfer(*disks[(first + i) % disks.size()], way::write, memory.data(), call_bytes, offset);
    }
}

}  // namespace tarvo::bench
