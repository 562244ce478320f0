#include "bench/statistics.h"

#include <algorithm>
#include <random>

#include "bench/load.h"
#include "firmware/base/limits.h"
#include "firmware/protocol/bmic/opcodes.h"
#include "host/transport.h"

namespace tarvo::bench {
namespace {

constexpr unsigned COMMANDS = 50000;
constexpr unsigned ROUNDS = 15;

double thousands_a_second(unsigned unit, u8 statistics_command)
{
    std::mt19937_64 dice;
    const auto anywhere = [&](u64) {
        return dice() % (DISKS * DISK_BYTES / SMALL_BYTES) * (SMALL_BYTES / BLOCK_BYTES);
    };
    require(host::bmic_read(statistics_command, 0));
    return COMMANDS / measure([&] { stream(unit, block_queue::reading, SMALL_BYTES, COMMANDS, anywhere); }).seconds /
           1000;
}

double median(std::vector<double> values)
{
    std::ranges::sort(values);
    return values[values.size() / 2];
}

}  // namespace

// The two take turns, so that whatever else the machine does meets both alike.
void statistics_rows()
{
    const unsigned unit = create(raid_level::raid0, {0, 1, 2, 3});
    std::vector<double> running, stopped;
    for (unsigned round = 0; round < ROUNDS; round++) {
        running.push_back(thousands_a_second(unit, BMIC_PMS_START));
        stopped.push_back(thousands_a_second(unit, BMIC_PMS_STOP));
    }
    host::delete_volume(unit);
    print_row("RAID 0, 4 KiB reads, statistics on", median(running), "k/s", "the same with them off", median(stopped),
              ">= 0.9");
}

}  // namespace tarvo::bench
