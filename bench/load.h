// What every group of rows is written with: volumes, streams of commands, and a row of the table.
#pragma once
#include "bench/yardsticks.h"
#include "host/block_queue.h"
#include "host/management.h"
#include "machine/server.h"

namespace tarvo::bench {

using host::block_queue;
using host::raid_level;

constexpr unsigned DISKS = 4;
constexpr u64 DISK_BYTES = 512 * MiB;
constexpr size_t STRIP_BYTES = 128 * KiB;
constexpr unsigned DEPTH = 32;
constexpr size_t SMALL_BYTES = 4 * KiB;

// These throw.
void require(const host::outcome &result);
void await(const std::function<bool()> &condition);
void await_state(unsigned unit, volume_state_code state);

// The cache is on afterwards.
unsigned create(raid_level level, std::vector<unsigned> drives);

// Keeps `depth` commands outstanding; `block_of` places each.
void stream(unsigned unit, block_queue::direction direction, size_t command_bytes, u64 commands,
            const std::function<u64(u64)> &block_of, unsigned depth = DEPTH);

// In MiB/s of the host's data, over the whole volume, a row of strips at a time.
double sequential(unsigned unit, block_queue::direction direction, unsigned data_disks);

// Of the disk in bay 1, timed from the moment the controller says that it is rebuilding.
double rebuild_speed(machine::server &server, unsigned unit, machine::disk &disk, bool with_other_contents);

double mib_per_second(u64 bytes, const std::function<void()> &work);

void print_row(const char *what, double value, const char *unit, const char *beside, double yardstick,
               const char *goal = "");

}  // namespace tarvo::bench
