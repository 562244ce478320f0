// What the console reports by itself from time to time, once it has been asked to.
#include "firmware/commands/cli/watchers.h"

#include <algorithm>
#include <utility>

#include "firmware/board/hal_varkel/hal.h"
#include "firmware/cache/status/cache_check.h"
#include "firmware/commands/cli/requests/queue_display.h"
#include "firmware/records/io_path.h"
#include "firmware/records/performance_statistics.h"
#include "firmware/runtime/resource/console_output.h"

namespace tarvo {

// Runs the console's periodic reports, each switched on by a shared setting that is 0 when off.
// cli_run_watchers tests the settings on each call and starts the matching report. The parameter
// trial is served by bump_when_due, which checks the timer, prints what has happened since its
// last report and raises the parameter by one. The previous counter readings are kept between
// calls so that differences can be formed.
shared<u32> cli_queue_watch_threshold;
shared<u32> cli_bump_interval;
shared<u32> *cli_bump_address;
const char *cli_bump_description = "";

namespace {

// Under the global lock.
u32 cli_last_bump_time;
u32 cli_prev_logical_io_completed;
u64 cli_prev_pms_latency;

struct latencies {
    u32 average;
    u32 longest_read;
    u32 longest_write;
};

latencies latencies_since_last_bump(u32 commands)
{
    const u64 total = u64{pms_latency_wraps} << 32 | pms_record.command_latency;
    // The previous total is replaced before the early return below. Otherwise a later average
    // would charge the latency of several intervals to the commands of one.
    const u64 spent = total - std::exchange(cli_prev_pms_latency, total);
    if (!IoPathVars.pms_running || commands == 0)
        return {};

    // The average covers the interval, so 1200 ticks over 100 commands give 12. The maxima are
    // taken over all volumes as the statistics hold them, and nothing here resets them.
    latencies result = {.average = static_cast<u32>(spent / commands)};
    for (const pms_volume_data &volume : pms_record.VolumeData) {
        result.longest_read = std::max(result.longest_read, volume.VOL_max_read_latency.get());
        result.longest_write = std::max(result.longest_write, volume.VOL_max_write_latency.get());
    }
    return result;
}

void bump_when_due()
{
    interrupts_off lock;
    const u32 now = HAL_API_Timer_ReadLPTimer();
    // The unsigned difference stays right when the timer wraps. The product is formed in 64 bits
    // so that a long interval can't overflow.
    if (now - cli_last_bump_time < u64{cli_bump_interval} * LP_TIMER_PER_SECOND)
        return;
    cli_last_bump_time = now;
    if (!cli_bump_address)
        return;

    const u32 completed = IoPathVars.logical_io_completed;
    // This also survives a wrap: from 0xFFFFFFFB to 5 makes 10 commands.
    const u32 commands = completed - std::exchange(cli_prev_logical_io_completed, completed);
    const latencies latency = latencies_since_last_bump(commands);
    const u32 most_outstanding = IoPathVars.pms_running ? pms_record.max_outstanding_comm_lists.get() : 0;
    UART_Print(0, "$$bump$$ [%s]=0x%X: Cmds:max=%u,outst=%u,cmpl=%u, Lat:avg=%u,maxR=%u,maxW=%u; [%s]++\n",
               cli_bump_description, cli_bump_address->get(), most_outstanding, IoPathVars.cmds.get(), commands,
               latency.average, latency.longest_read, latency.longest_write, cli_bump_description);
    // Raised only after printing, so the line shows the value under which its figures were
    // gathered.
    ++*cli_bump_address;
}

}  // namespace

void cli_run_watchers()
{
    if (cli_queue_watch_threshold != 0)
        cli_queue_watch();
    if (cli_bump_interval != 0)
        bump_when_due();
    if (cli_cache_watch_interval != 0)
        cli_cache_watch();
}

}  // namespace tarvo
