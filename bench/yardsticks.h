// What the system stands on, measured plainly, and the one way in which everything here is measured.
#pragma once
#include <functional>
#include <vector>

#include "machine/disk.h"

namespace tarvo::bench {

using disk_list = std::vector<machine::disk *>;

struct cost {
    double seconds;
    double processor_seconds;  // of all threads
};

// The best of a few runs: whatever else the machine does can only add to a time.
cost measure(const std::function<void()> &work);

// Keeps the calling thread on the processor that serves image `number`. A virtual machine's processors can differ by
// a third, and the slowest image sets the pace: so a disk and its yardstick must work on the same one.
void stay_on_processor_of_image(unsigned number);

// A thread for each image moves `bytes` from its start, in calls of `call_bytes`, through as much memory as the
// volume's commands have in flight.
enum class way { read, write };
void plain_transfer(const disk_list &disks, way direction, u64 bytes, size_t call_bytes, size_t memory_bytes);

// One thread, on the processor of the image that it writes.
void plain_copy(const disk_list &disks, unsigned from, unsigned to, u64 bytes);

// Hands each of `count` requests through as many threads as a command passes (the sender, the parser, one for each
// disk, the interrupt), `depth` at once. With disks it reads `request_bytes` at a random place of one of them;
// without, the parser answers.
void skeleton_requests(const disk_list &disks, u64 span_bytes, size_t request_bytes, unsigned depth, unsigned count);

}  // namespace tarvo::bench
