// Reads and writes of volumes, from the checks to the cache or the mapper of the RAID level.
#pragma once
#include "firmware/base/records.h"
#include "firmware/records/requests/handler_result.h"

namespace tarvo {

// HANDLER_FINISHED when the request was refused, else HANDLER_IN_FLIGHT.
handler_result logical_read_write(logical_request *lreq);

// The rest of it, for a request that was put aside when it had only to be mapped. This waits for memory.
void map_to_drives(logical_request *lreq);

// Parse task, between two commands. Empties the cache if that has been asked for and it can be drained, and lets it
// come back on. Until then the host's requests pass it by.
void serve_cache_invalidation();

}  // namespace tarvo
