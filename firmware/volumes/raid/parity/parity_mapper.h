// Reads and writes of parity volumes.
#pragma once
#include "firmware/base/shared.h"
#include "firmware/volumes/raid/common/raid_api.h"

namespace tarvo {

extern shared<u32> parity_mapper_requests;
extern shared<u32> parity_degraded_read_optimization_hits;

void parity_mapper(logical_request *lreq, logical_data *ld);
drive_extent_map no_req_parity_mapper(const logical_data *ld, u64 block, u32 count);

}  // namespace tarvo
