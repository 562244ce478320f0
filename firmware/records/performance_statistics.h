// Performance statistics: what the I/O path counts while IoPathVars.pms_running is set.
#pragma once
#include "firmware/base/records.h"
#include "firmware/base/shared.h"
#include "firmware/protocol/bmic/performance_record.h"

namespace tarvo {

struct host_part;

// Every context counts without a lock.
using pms_volume_data = pms_volume_layout<shared<u32>>;
using pms_drive_data = pms_drive_layout<shared<u32>>;
using pms_counters = pms_layout<shared<u32>>;

extern pms_counters pms_record;
extern shared<u32> pms_latency_wraps;     // of command_latency; those of the other sums are in `ldd` and `pdd`
extern shared<u32> pms_timer_interrupts;  // the samples in the sums
extern shared<u32> pms_last_tick_time;    // on the fine timer

// Any context. A host read or write arrives; a host command, its logical request, or a drive request ends.
void pms_count_logicals(const logical_request *lreq);
void pms_calculate_cmdlist_latency(const host_part *host);
void pms_calculate_logical_latency(const logical_request *lreq);
void pms_calculate_physical_latency(const preq_struct *preq);

// Any context. Raises one of a volume's counters, if the statistics are running.
void pms_count(unsigned unit, shared<u32> pms_volume_data::*counter, u32 amount = 1);

void pms_clear();

// When the volumes have changed.
void pms_update_vol_flags();

// The firmware shares its processors with the host, and can't tell how busy they are.
constexpr u32 pms_calculate_percent_busy()
{
    return PMS_NOT_MEASURED;
}

}  // namespace tarvo
