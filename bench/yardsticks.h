// What the system stands on, measured plainly, and the one way in which everything here is measured.
#pragma once
#include <functional>
#include <random>
#include <vector>

#include "machine/disk.h"

namespace tarvo::bench {

using disk_list = std::vector<machine::disk *>;

struct cost {
    double seconds;
    double processor_seconds;  // of all threads
};

// By the machine's own clock: the kernel's jumps over the waits of a start.
double real_seconds();

// The best of a few runs: whatever else the machine does can only add to a time.
cost measure(const std::function<void()> &work);

// A thread for each image, on a processor of its own, moves `bytes` from its start, in calls of `call_bytes`, through
// as much memory as the volume's commands have in flight.
enum class way { read, write };
void plain_transfer(const disk_list &disks, way direction, u64 bytes, size_t call_bytes, size_t memory_bytes);

// One thread, on one processor.
void plain_copy(const disk_list &disks, unsigned from, unsigned to, u64 bytes);

// One thread. For each command it reads, and then writes, the same random place of neighbouring images.
struct calls_per_command {
    unsigned reads;
    unsigned writes;
};
void plain_scattered(const disk_list &disks, calls_per_command calls, u64 span_bytes, size_t call_bytes,
                     unsigned commands, std::mt19937_64 &dice);

}  // namespace tarvo::bench
