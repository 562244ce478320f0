// Performance statistics: what the I/O path counts while IoPathVars.pms_running is set.
#pragma once
#include "firmware/base/limits.h"
#include "firmware/base/records.h"
#include "firmware/base/shared.h"

namespace tarvo {

struct host_part;

struct pms_drive_data {
    shared<u32> PHYS_read_requests;
    shared<u32> PHYS_write_requests;
    shared<u32> PHYS_max_queue_depth;
};

struct pms_volume_data {
    shared<u32> VOL_max_read_latency;
    shared<u32> VOL_max_write_latency;
};

// The counters that the I/O path raises itself. Times are in ticks of the fine timer.
struct pms_counters {
    shared<u32> percent_active;  // the time during which host commands were outstanding
    shared<u32> max_outstanding_comm_lists;
    shared<u32> percent_waiting_for_dma;
    shared<u32> command_latency;  // the sum over all host commands
    pms_volume_data VolumeData[MAX_UNITS];
    pms_drive_data PhysicalDriveData[MAX_DRIVES];
};

extern pms_counters pms_record;
extern shared<u32> pms_latency_wraps;  // of command_latency

void pms_count_logicals(const logical_request *lreq);
void pms_calculate_cmdlist_latency(const host_part *host);
void pms_calculate_logical_latency(const logical_request *lreq);
void pms_calculate_physical_latency(const preq_struct *preq);

// When the highest unit in use has changed.
void pms_update_vol_flags();

}  // namespace tarvo
